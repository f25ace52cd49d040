#include "pki/keystore/JksEntry.h"

#include <new>

#include "core/base/ClsRef.h"
#include "core/log/LogContextExitor.h"
#include "core/platform/Psdk.h"
#include "pki/cert/ClsCertChain.h"
#include "pki/keystore/JavaData.h"
#include "pki/x509/Certificate.h"
#include "pki/x509/CertificateHolder.h"
#include "pki/x509/ZelvaneX509.h"

JksEntry::JksEntry() : m_created(Psdk::getCurrentUnixTime() * 1000) {}

JksEntry* JksEntry::createByTag(unsigned int tag) {
    if (tag == kPrivateKey) return new (std::nothrow) JksPrivateKey;
    if (tag == kTrustedCert) return new (std::nothrow) JksTrustedCert;
    return tag == kSecretKey ? new (std::nothrow) JksSecretKey : nullptr;
}

// Of the certificate alone, without what came with it.
static bool appendCopy(const Certificate* cert, ExtPtrArray& holders, LogBase& log) {
    CertificateHolder* copy = cert ? CertificateHolder::createFromZelvaneX509(cert->getX509Ptr(), log) : nullptr;
    if (copy && holders.appendObject(copy)) return true;
    ZelvaneObject::deleteObject(copy);
    return false;
}

// `type` is null where the file has none.
static bool readCertificate(const DataBuffer& file, unsigned int& pos, StringBuffer* type, ExtPtrArray& holders,
                            LogBase& log) {
    if (type && !JavaData::parseUtf8(file, pos, *type, log)) return failWith(log, "Failed to parse cert type.");
    if (file.getSize() - pos < 4) return failWith(log, "Failed to parse cert size.");
    DataBuffer der;
    if (!JavaData::parseArray(file, pos, der)) return failWith(log, "Failed to get cert bytes.");
    const auto cert =
        ClsRef<Certificate>::sharing(Certificate::createFromDer2(der.getData2(), der.getSize(), nullptr, log));
    return CertificateHolder::appendNewCertHolder(cert.get(), holders, log);
}

static bool writeCertificate(const Certificate* cert, bool withType, const StringBuffer& type, DataBuffer& file) {
    return cert && (!withType || JavaData::appendUtf8(type.getSize() ? type : StringBuffer("X.509"), file)) &&
           JavaData::appendArray(cert->x509().der(), file);
}

bool JksTrustedCert::setCertificate(const Certificate& cert, LogBase& log) {
    m_cert.removeAllObjects();
    return appendCopy(&cert, m_cert, log);
}

ClsRef<Certificate> JksTrustedCert::newCertificate(LogBase& log) const {
    const Certificate* own = CertificateHolder::getNthCert(m_cert, 0, log);
    return ClsRef<Certificate>::sharing(own ? Certificate::createFromZelvaneX509_2(own->getX509Ptr()) : nullptr);
}

bool JksTrustedCert::read(const DataBuffer& file, unsigned int& pos, bool withTypes, LogBase& log) {
    LogContextExitor context(log, "trustedCertEntry");
    return readCertificate(file, pos, withTypes ? &m_type : nullptr, m_cert, log) ||
           failWith(log, "Failed to parse cert bytes.");
}

bool JksTrustedCert::write(bool withTypes, DataBuffer& file, LogBase& log) const {
    return writeCertificate(CertificateHolder::getNthCert(m_cert, 0, log), withTypes, m_type, file) ||
           failWith(log, "Failed to append trusted cert.");
}

bool JksPrivateKey::read(const DataBuffer& file, unsigned int& pos, bool withTypes, LogBase& log) {
    LogContextExitor context(log, "privateKeyEntry");
    if (file.getSize() - pos < 4) return failWith(log, "Failed to parse protected private key size.");
    if (!JavaData::parseArray(file, pos, m_protectedKey))
        return failWith(log, "Failed to get protected private key bytes.");
    unsigned int count;
    if (!file.parseUint32(pos, false, count)) return failWith(log, "Failed to parse num certs in private key's chain.");
    log.LogDataUint32("numCertsInChain", count);
    for (unsigned int i = 0; i < count; ++i) {
        StringBuffer type;
        if (!readCertificate(file, pos, withTypes ? &type : nullptr, m_chain, log))
            return failWith(log, "Failed to parse cert bytes.");
    }
    return true;
}

bool JksPrivateKey::write(bool withTypes, DataBuffer& file, LogBase& log) const {
    bool ok = !m_protectedKey.empty() && JavaData::appendArray(m_protectedKey, file) &&
              file.appendUint32_be(static_cast<unsigned int>(m_chain.getSize()));
    for (int i = 0; ok && i < m_chain.getSize(); ++i)
        ok = writeCertificate(CertificateHolder::getNthCert(m_chain, i, log), withTypes, StringBuffer(), file);
    return ok || failWith(log, "Failed to append private key.");
}

static bool appendCopies(const ExtPtrArray& from, ExtPtrArray& to, LogBase& log) {
    for (int i = 0; i < from.getSize(); ++i) {
        if (!appendCopy(CertificateHolder::getNthCert(from, i, log), to, log)) return false;
    }
    return true;
}

bool JksPrivateKey::setChain(const ClsCertChain& chain, LogBase& log) {
    ExtPtrArray shared;
    shared.m_ownsObjects = true;
    m_chain.removeAllObjects();
    return chain.copyToChain(shared) && appendCopies(shared, m_chain, log);
}

bool JksPrivateKey::getChain(ClsCertChain& out, LogBase& log) const {
    ExtPtrArray copies;
    copies.m_ownsObjects = true;
    return appendCopies(m_chain, copies, log) && out.injectChain(copies);
}
