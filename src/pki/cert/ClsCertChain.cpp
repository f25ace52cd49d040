#include "pki/cert/ClsCertChain.h"

#include <memory>
#include <new>

#include "core/base/ClsRef.h"
#include "core/base/MethodCall.h"
#include "core/log/LogNull.h"
#include "json/ClsJsonObject.h"
#include "pki/cert/ClsCert.h"
#include "pki/store/SystemCerts.h"
#include "pki/store/TrustedRoots.h"
#include "pki/x509/Certificate.h"
#include "pki/x509/CertificateHolder.h"
#include "pki/x509/PathRules.h"
#include "pki/x509/PkiPath.h"
#include "pki/x509/ZelvaneX509.h"

ClsCertChain::ClsCertChain() {
    m_clsType = 4;
    m_holders.m_ownsObjects = true;
}

ClsCertChain* ClsCertChain::createNewCls() { return new (std::nothrow) ClsCertChain; }

// ---- Filling ----

ClsCertChain* ClsCertChain::constructCertChain(Certificate* start, SystemCerts& repository, bool mustReachRoot,
                                               bool includeRoot, LogBase& log) {
    LogContextExitor context(log, "constructCertChain");
    log.LogDataBool("bMustReachRoot", mustReachRoot);
    ClsCertChain* chain = start ? createNewCls() : nullptr;
    if (!chain) return nullptr;
    if (start->hasPkcs11Session()) log.LogInfo("Has PKCS11 session...");
    bool reachedRoot;
    bool ok = repository.buildCertChain(*start, includeRoot, true, chain->m_holders, reachedRoot, log);
    log.LogDataBool("completedChainToRoot", reachedRoot);
    if (mustReachRoot && !reachedRoot)
        ok = failWith(log, "The certificate of an issuer isn't here. UseCertVault gives more.");
    if (ok) log.LogDataLong("numCertsInChain", chain->get_NumCerts());
    if (ok && chain->get_NumCerts()) return chain;
    log.LogError("Failed to construct certificate chain.");
    chain->deleteSelf();
    return nullptr;
}

bool ClsCertChain::injectChain(ExtPtrArray& holders) {
    CritSecExitor lock(this);
    m_holders.removeAllObjects();
    return m_holders.transferPtrs(holders);
}

bool ClsCertChain::copyChain(const ExtPtrArray& holders) {
    CritSecExitor lock(this);
    m_holders.removeAllObjects();
    return CertificateHolder::copyCertHolders(holders, m_holders);
}

bool ClsCertChain::copyToChain(ExtPtrArray& holders) const {
    CritSecExitor lock(this);
    holders.removeAllObjects();
    return CertificateHolder::copyCertHolders(m_holders, holders);
}

bool ClsCertChain::appendEncoded(const StringBuffer& base64, LogBase& log) {
    const std::unique_ptr<CertificateHolder> holder(
        CertificateHolder::createFromBase64(base64.getString(), base64.getSize(), nullptr));
    Certificate* cert = holder ? holder->getCertPtr(log) : nullptr;
    if (!cert) return failWith(log, "Failed to parse cert at index.");
    if (XString subject; log.m_verboseLogging && cert->getSubjectDN(subject, log)) log.LogDataX("subjectDN", subject);
    CritSecExitor lock(this);
    return CertificateHolder::appendNewCertHolder(cert, m_holders, log);
}

bool ClsCertChain::loadX5C(ClsJsonObject& json, LogBase& log) {
    LogContextExitor context(log, "loadX5C");
    LogNull quiet;
    const int count = json.sizeOfArray("x5c", quiet);
    if (log.m_verboseLogging) log.LogDataLong("numCerts", count);
    for (int i = 0; i < count; ++i) {
        StringBuffer path, base64;
        path.append_d("x5c[%d]", i);
        if (json.sbOfPathUtf8(path.getString(), base64, quiet) ? appendEncoded(base64, log)
                                                               : failWith(log, "Failed to get cert at index."))
            continue;
        log.LogDataLong("index", i);
        return false;
    }
    return true;
}

bool ClsCertChain::LoadX5C(ClsJsonObject& json) {
    MethodCall call(*this, "LoadX5C");
    return call.ends(loadX5C(json, m_log));
}

// ---- Its certificates ----

int ClsCertChain::get_NumCerts() const {
    CritSecExitor lock(this);
    return m_holders.getSize();
}

Certificate* ClsCertChain::getCert_doNotDelete(int index, LogBase& log) const {
    CritSecExitor lock(this);
    return CertificateHolder::getNthCert(m_holders, index, log);
}

ClsCert* ClsCertChain::getCert(int index, LogBase& log) const {
    CritSecExitor lock(this);
    LogContextExitor context(log, "getCertInChain");
    return ClsCert::createFromCert(getCert_doNotDelete(index, log), log);
}

ClsCert* ClsCertChain::GetCert(int index) {
    MethodCall call(*this, "GetCert");
    ClsCert* cert = getCert(index, m_log);
    if (!cert) m_log.LogError("No certificate at the given index.");
    return call.ends(cert);
}

bool ClsCertChain::getCertBinary(int index, DataBuffer& out, LogBase& log) const {
    LogContextExitor context(log, "getCertBinary");
    out.clear();
    CritSecExitor lock(this);
    const Certificate* cert = getCert_doNotDelete(index, log);
    return cert && cert->getDEREncodedCert(out);
}

bool ClsCertChain::GetCertBinary(int index, DataBuffer& out) {
    MethodCall call(*this, "GetCertBinary");
    return call.ends(getCertBinary(index, out, m_log));
}

bool ClsCertChain::getPrivateKey2(int index, DataBuffer& der, Certificate** tokenCert, bool& onToken,
                                  LogBase& log) const {
    LogContextExitor context(log, "getPrivateKey");
    onToken = false;
    der.m_secure = true;
    der.secureClear();
    const ClsRef<Certificate> cert(shareCert(index, log));
    if (!cert) return false;
    if (cert->getPrivateKeyAsDER(der, onToken, log)) return true;
    if (onToken && tokenCert) *tokenCert = cert.get();
    return onToken && tokenCert;
}

bool ClsCertChain::getPrivateKey(int index, DataBuffer& der, LogBase& log) const {
    bool onToken;
    return getPrivateKey2(index, der, nullptr, onToken, log);
}

// With a reference for the caller, who then needs no lock.
Certificate* ClsCertChain::shareCert(int index, LogBase& log) const {
    CritSecExitor lock(this);
    Certificate* cert = getCert_doNotDelete(index, log);
    if (cert) cert->incRefCount();
    return cert;
}

// In the chain's order, though X.509 has the certificate itself last: the peers of callers take it so.
bool ClsCertChain::X509PKIPathv1(XString& out) {
    MethodCall call(*this, "X509PKIPathv1");
    out.clear();
    m_log.LogDataLong("numCerts", m_holders.getSize());
    if (!m_holders.getSize()) return failWith(m_log, "Certificate chain is empty.");
    DataBuffer all;
    for (int i = 0; i < m_holders.getSize(); ++i) {
        const Certificate* cert = getCert_doNotDelete(i, m_log);
        if (!cert) return failWith(m_log, "Failed to get X509 cert.");
        if (!cert->getDEREncodedCert(all)) return failWith(m_log, "Failed to get X509 cert DER.");
    }
    return appendPkiPath(all, out.getUtf8Sb_rw(), m_log);
}

// ---- Checks ----

int ClsCertChain::get_NumExpiredCerts() {
    const PropertyRead read(*this);
    int count = 0;
    for (int i = 0; i < m_holders.getSize(); ++i) {
        const Certificate* cert = getCert_doNotDelete(i, m_log);
        if (cert && cert->isCertExpired(m_log)) ++count;
    }
    return count;
}

bool ClsCertChain::get_ReachesRoot() const {
    CritSecExitor lock(this);
    LogNull quiet;
    const Certificate* last = lastCert(quiet);
    return last && last->x509().isRoot(quiet);
}

bool ClsCertChain::verifyCertSignatures(bool checkExpiry, LogBase& log) const {
    CritSecExitor lock(this);
    LogContextExitor context(log, "verifyCertSignatures");
    if (log.m_verboseLogging) log.LogDataLong("numCertsInChain", m_holders.getSize());
    std::vector<const ZelvaneX509*> path;
    for (int i = 0; i < m_holders.getSize(); ++i) {
        const Certificate* cert = getCert_doNotDelete(i, log);
        if (!cert) return failWith(log, "Failed to get X509 cert.");
        if (!cert->verifyCertSignature(getCert_doNotDelete(i + 1, log), log)) return false;
        if (checkExpiry && cert->isCertExpired(log)) return failWith(log, "Certificate is expired.");
        path.push_back(&cert->x509());
    }
    const PathFault fault = findPathFault(path, false, log);
    if (!fault.what) return !path.empty() || failWith(log, "There are no certificates in the chain.");
    XString subject;
    fault.cert->getDN(ZelvaneX509::kSubject, ZelvaneX509::kLabelled, subject, log);
    log.LogDataX("subjectDN", subject);
    StringBuffer message("The certificate ");
    message.append2(fault.what, ".");
    return failWith(log, message.getString());
}

bool ClsCertChain::VerifyCertSignatures() {
    MethodCall call(*this, "VerifyCertSignatures");
    return call.ends(verifyCertSignatures(false, m_log));
}

bool ClsCertChain::isRootTrusted(LogBase& log) const {
    CritSecExitor lock(this);
    const Certificate* last = lastCert(log);
    return last && TrustedRoots::contains(last->x509(), log);
}

// ---- Logs ----

void ClsCertChain::logCertChain(LogBase& log) const {
    CritSecExitor lock(this);
    LogContextExitor context(log, "certChain");
    if (!m_holders.getSize()) log.LogInfo("The certificate chain is empty..");
    LogNull quiet(log);
    for (int i = 0; i < m_holders.getSize() && !log.isDiscarding(); ++i) {
        const Certificate* cert = getCert_doNotDelete(i, log);
        if (XString subject; cert && cert->getSubjectDN(subject, quiet)) log.LogDataX("subjectDN", subject);
    }
}

void ClsCertChain::ljdCertChain(const char* prefix, LogBase& log) const {
    CritSecExitor lock(this);
    for (int i = 0; i < m_holders.getSize(); ++i) {
        const Certificate* cert = getCert_doNotDelete(i, log);
        if (!cert) continue;
        StringBuffer path(prefix);
        path.append_d(".clientCertChain[%d]", i);
        XString text;
        cert->getSubjectPart("CN", text, log);
        log.updateLastJsonData(path, "subject", text.getUtf8());
        cert->getSerialNumber(text, log);
        log.updateLastJsonData(path, "serial", text.getUtf8());
    }
}
