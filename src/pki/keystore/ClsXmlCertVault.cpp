#include "pki/keystore/ClsXmlCertVault.h"

#include <new>

#include "core/base/_clsPairLock.h"
#include "core/base/ClsRef.h"
#include "core/base/MethodCall.h"
#include "core/log/LogNull.h"
#include "pki/cert/ClsCert.h"
#include "pki/cert/ClsCertChain.h"
#include "pki/keystore/ClsPfx.h"
#include "pki/store/CertMgr.h"
#include "pki/x509/Certificate.h"
#include "pki/x509/CertificateHolder.h"

ClsXmlCertVault* ClsXmlCertVault::createNewCls() { return new (std::nothrow) ClsXmlCertVault; }

template <class Work>
bool ClsXmlCertVault::run(const char* method, Work work) {
    MethodCall call(*this, method);
    CertMgr* vault = m_vault.getCreateCertMgr();
    return call.ends(vault && work(*vault));
}

CertMgr* ClsXmlCertVault::getCertMgr() const {
    CritSecExitor lock(this);
    return m_vault.getCertMgrPtr();
}

void ClsXmlCertVault::get_MasterPassword(XString& out) {
    CritSecExitor lock(this);
    LogNull quiet;
    out.setSecureX(true);
    out.clear();
    if (CertMgr* vault = m_vault.getCreateCertMgr()) vault->getMasterPassword(out.getUtf8Sb_rw(), quiet);
}

void ClsXmlCertVault::put_MasterPassword(const XString& password) {
    CritSecExitor lock(this);
    LogNull quiet;
    if (CertMgr* vault = m_vault.getCreateCertMgr()) vault->setMasterPassword(password.getUtf8(), quiet);
}

bool ClsXmlCertVault::decode(const XString& encoded, const XString& encoding, DataBuffer& out) {
    out.m_secure = true;
    out.appendEncoded(encoded.getUtf8(), encoding.getUtf8(), m_log);
    if (!out.empty()) return true;
    m_log.LogDataX("encoding", encoding);
    return failWith(m_log, "0 bytes after decoding..");
}

// ---- Certificates ----

bool ClsXmlCertVault::addCertificate(Certificate* cert, LogBase& log) {
    CritSecExitor lock(this);
    LogContextExitor context(log, "addCertificate_1");
    CertMgr* vault = m_vault.getCreateCertMgr();
    const bool ok = vault && vault->importCertificate(cert, log);
    if (log.m_verboseLogging) log.LogDataBool("success", ok);
    return ok;
}

// What a loader has returned.
bool ClsXmlCertVault::addNew(Certificate* cert) {
    const auto owner = ClsRef<Certificate>::sharing(cert);
    return addCertificate(cert, m_log);
}

bool ClsXmlCertVault::AddCert(ClsCert& cert) {
    const ClsRef<Certificate> shared(cert.shareCertificate());
    return run("AddCert", [&](CertMgr&) {
        return shared ? addCertificate(shared.get(), m_log) : failWith(m_log, "No certificate");
    });
}

bool ClsXmlCertVault::AddCertChain(ClsCertChain& chain) {
    return run("AddCertChain", [&](CertMgr&) {
        ExtPtrArray holders;
        holders.m_ownsObjects = true;
        bool ok = chain.copyToChain(holders);
        m_log.LogDataLong("numCerts", holders.getSize());
        for (int i = 0; i < holders.getSize(); ++i)
            ok = addCertificate(CertificateHolder::getNthCert(holders, i, m_log), m_log) && ok;
        return ok;
    });
}

bool ClsXmlCertVault::AddCertBinary(const DataBuffer& data) {
    return run("AddCertBinary",
               [&](CertMgr&) { return addNew(Certificate::createFromBinaryDetectFmt(data, nullptr, m_log)); });
}

bool ClsXmlCertVault::AddCertString(const XString& text) {
    return run("AddCertString", [&](CertMgr&) {
        const auto* bytes = reinterpret_cast<const unsigned char*>(text.getUtf8());
        return addNew(Certificate::createFromBinary2(bytes, text.getSizeUtf8(), nullptr, m_log));
    });
}

bool ClsXmlCertVault::AddCertEncoded(const XString& encoded, const XString& encoding) {
    return run("AddCertEncoded", [&](CertMgr&) {
        DataBuffer data;
        return decode(encoded, encoding, data) && addNew(Certificate::createFromBinaryDetectFmt(data, nullptr, m_log));
    });
}

bool ClsXmlCertVault::AddCertFile(const XString& path) {
    return run("AddCertFile", [&](CertMgr&) {
        m_log.LogDataX("path", path);
        return addNew(Certificate::createFromFile2(path.getUtf8(), nullptr, m_log));
    });
}

// ---- PEM and PFX ----

bool ClsXmlCertVault::AddPemFile(const XString& path, const XString& password) {
    return run("AddPemFile",
               [&](CertMgr& vault) { return vault.importPemFile2(path, password.getUtf8(), nullptr, m_log); });
}

// The PFX object doesn't keep its password, so the vault notes none.
bool ClsXmlCertVault::AddPfx(ClsPfx& pfx) {
    const _clsPairLock lock(*this, pfx);
    return run("AddPfx",
               [&](CertMgr& vault) { return vault.importPkcs12(pfx.getPkcs12_careful(), "", nullptr, m_log); });
}

bool ClsXmlCertVault::AddPfxBinary(const DataBuffer& data, const XString& password) {
    return run("AddPfxBinary",
               [&](CertMgr& vault) { return vault.importPfxData(data, password.getUtf8(), nullptr, m_log); });
}

bool ClsXmlCertVault::AddPfxEncoded(const XString& encoded, const XString& encoding, const XString& password) {
    return run("AddPfxEncoded", [&](CertMgr& vault) {
        DataBuffer data;
        return decode(encoded, encoding, data) && vault.importPfxData(data, password.getUtf8(), nullptr, m_log);
    });
}

bool ClsXmlCertVault::AddPfxFile(const XString& path, const XString& password) {
    return run("AddPfxFile", [&](CertMgr& vault) {
        m_log.LogDataX("path", path);
        return vault.importPfxFile2(path.getUtf8(), password.getUtf8(), nullptr, m_log);
    });
}

// ---- XML ----

bool ClsXmlCertVault::getXml(XString& out, LogBase& log) const {
    CritSecExitor lock(this);
    out.clear();
    const CertMgr* vault = m_vault.getCreateCertMgr();
    return vault && vault->getXml(out, log);
}

bool ClsXmlCertVault::_toString(XString& out) const {
    LogNull quiet;
    return getXml(out, quiet);
}

bool ClsXmlCertVault::GetXml(XString& out) {
    return run("GetXml", [&](CertMgr&) { return getXml(out, m_log); });
}

bool ClsXmlCertVault::SaveXml(const XString& path) {
    return run("SaveXml", [&](CertMgr& vault) { return vault.saveXmlFile(path, m_log); });
}

bool ClsXmlCertVault::LoadXml(const XString& xml) {
    return run("LoadXml", [&](CertMgr& vault) { return vault.loadXml(xml, m_log); });
}

bool ClsXmlCertVault::LoadXmlFile(const XString& path) {
    return run("LoadXmlFile", [&](CertMgr& vault) {
        m_log.LogDataX("path", path);
        return vault.loadXmlFile(path.getUtf8(), m_log);
    });
}
