#include "pki/cert/ClsCertCall.h"
#include "pki/store/SystemCerts.h"
#include "pki/x509/ZelvaneX509.h"

// ---- Whether there is one ----

bool ClsCert::hasPrivateKey(LogBase& log) const {
    CritSecExitor lock(this);
    LogContextExitor context(log, "hasPrivateKey");
    return certOrLog(log, "No certificate loaded.") && m_cert->hasPrivateKey(log);
}

bool ClsCert::HasPrivateKey() {
    const Call cert(*this, "HasPrivateKey", "No certificate loaded.");
    const bool hasKey = cert && cert->hasPrivateKey(m_log);
    m_log.LogDataBool("hasKey", hasKey);
    return hasKey;
}

bool ClsCert::privateKeyExportable(LogBase& log) const {
    CritSecExitor lock(this);
    if (!certOrLog(log) || m_cert->hasPkcs11Session() || m_cert->hasScMinidriver()) return false;
    if (m_avoidWindowsPkAccess) return m_cert->hasPrivateKeyDer(log) || !m_cert->hasPrivateKey(log);
    return !m_cert->privateKeyNotExportable(log);
}

bool ClsCert::get_PrivateKeyExportable() {
    const Read cert(*this);
    const bool exportable = cert && privateKeyExportable(m_log);
    m_log.LogDataBool("exportable", exportable);
    return exportable;
}

// ---- Whether it fits ----

bool ClsCert::verifyKeyMatches(const _zvPublicKey& key, LogBase& log) const {
    CritSecExitor lock(this);
    if (!certOrLog(log, "No cert.")) return false;
    return m_cert->x509().isKeyOf(key, log) || failWith(log, "Cert's public key does not match the given key.");
}

bool ClsCert::verifyPublicMatchesPrivate(LogBase& log) const {
    CritSecExitor lock(this);
    if (!certOrLog(log, "No cert.")) return false;
    _zvPublicKey key;
    if (!m_cert->getPrivateKey(key))
        return m_cert->hasPrivateKey(log) || failWith(log, "There is no private key for the certificate.");
    if (m_cert->x509().isKeyOf(key, log)) {
        if (log.m_verboseLogging) log.LogInfo("The cert's public key matches the private key.");
        return true;
    }
    XString subject;
    m_cert->getSubjectDN(subject, log);
    log.LogDataX("subjectDN", subject);
    return failWith(log, "Cert's public key does not match the private key.");
}

// ---- Setting ----

bool ClsCert::setPrivateKey(const _zvPublicKey& key, LogBase& log) {
    CritSecExitor lock(this);
    if (!certOrLog(log)) return false;
    if (!key.isPrivateKey() || !m_cert->x509().isKeyOf(key, log))
        return failWith(log, "This is not the private key for this certificate.");
    if (!m_cert->setPrivateKeyFromObj(key, log)) return false;
    // The repository may have this certificate as another object, and others take their keys from there.
    if (SystemCerts* repository = getSystemCertsPtr()) repository->addCertificate(m_cert, log);
    return true;
}

bool ClsCert::SetPrivateKey(ClsPrivateKey& key) {
    const Call cert(*this, "SetPrivateKey");
    return cert.finish(cert && setPrivateKey(key, m_log));
}

bool ClsCert::SetPrivateKeyPem(const XString& pem) {
    const Call cert(*this, "SetPrivateKeyPem");
    _zvPublicKey key;
    if (cert && pem.isEmpty()) {
        cert->setPrivateKeyFromObj(key, m_log);  // none is left
        return cert.finish(failWith(m_log, "There is no key in an empty text."));
    }
    return cert.finish(cert && key.loadPem(true, pem, m_log) && setPrivateKey(key, m_log));
}

// ---- Exporting ----

bool ClsCert::GetPrivateKeyPem(XString& out) {
    const Call cert(*this, "GetPrivateKeyPem", out);
    out.setSecureX(true);
    return cert.finish(cert && cert->getPrivateKeyAsUnencryptedPEM_noCryptoAPI(out.getUtf8Sb_rw(), m_log));
}

ClsPrivateKey* ClsCert::ExportPrivateKey() {
    const Call cert(*this, "ExportPrivateKey");
    return cert.finish(cert ? exportPrivateKey(m_log) : nullptr);
}

ClsPublicKey* ClsCert::ExportPublicKey() {
    const Call cert(*this, "ExportPublicKey");
    return cert.finish(cert ? exportPublicKey(m_log) : nullptr);
}
