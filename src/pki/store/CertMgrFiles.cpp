// What a vault takes from PFX and PEM files.

#include "core/log/LogNull.h"
#include "pki/keys/ClsPem.h"
#include "pki/pkcs/Pkcs12.h"
#include "pki/store/CertMgrEntry.h"
#include "pki/x509/Certificate.h"
#include "pki/x509/CertificateHolder.h"
#include "pki/x509/PrivateKeysById.h"
#include "xml/XmlHandle.h"

static const char kImportFailed[] = "Failed to import X.509 certificate...";

// ---- PFX ----

bool CertMgr::importPkcs12(Pkcs12& pkcs12, const char* password, CertificateHolder** primary, LogBase& log) {
    LogContextExitor context(log, "importPkcs12");
    if (primary) *primary = nullptr;
    PrivateKeysById keys;
    if (!keys.addAll(pkcs12, log)) return false;
    if (log.m_verboseLogging) log.LogDataLong("numPrivateKeys", pkcs12.get_NumPrivateKeys());
    CritSecExitor lock(this);
    const XmlHandle certs(newSource(password, log));
    if (!certs) return false;
    bool ok = true;
    for (int i = 0; i < pkcs12.get_NumCerts(); ++i) {
        const Certificate* cert = pkcs12.getPkcs12Cert(i, log);
        ok = cert && importZelvaneX509(*certs, cert->x509(), keys.keyOf(cert->x509(), log), log) && ok;
    }
    if (!ok) return failWith(log, kImportFailed);
    if (primary) *primary = CertificateHolder::createFromCert(pkcs12.getPrimaryCert(*this, log), log);
    log.LogInfo("PFX imported successfully.");
    return true;
}

bool CertMgr::importPfxData(const DataBuffer& pfx, const char* password, CertificateHolder** primary, LogBase& log) {
    if (primary) *primary = nullptr;
    Pkcs12 pkcs12;
    return pkcs12.pkcs12FromDb(pfx, password, log) && importPkcs12(pkcs12, password, primary, log);
}

bool CertMgr::importPfxFile2(const char* path, const char* password, CertificateHolder** primary, LogBase& log) {
    if (primary) *primary = nullptr;
    DataBuffer pfx;
    const bool ok = pfx.loadFileUtf8(path, &log) && importPfxData(pfx, password, primary, log);
    if (!ok) log.LogData("failedPath", path);
    return ok;
}

// ---- PEM ----

bool CertMgr::importPem(ClsPem& pem, const char* password, CertificateHolder** primary, LogBase& log) {
    PrivateKeysById keys;
    if (!keys.addAll(pem, log)) return false;
    if (!pem.get_NumCerts()) return failWith(log, "The PEM has no certificate, without which no private key is kept.");
    CritSecExitor lock(this);
    const XmlHandle certs(newSource(password, log));
    if (!certs) return false;
    int numWithKey = 0;
    Entry* lastWithKey = nullptr;
    for (int i = 0; i < pem.get_NumCerts(); ++i) {
        const Certificate* cert = pem.getCertificate(i, log);
        const _zvPublicKey* const key = cert ? keys.keyOf(cert->x509(), log) : nullptr;
        if (!cert || !importZelvaneX509(*certs, cert->x509(), key, log)) return failWith(log, kImportFailed);
        if (key) ++numWithKey;
        Entry* entry = primary ? lookUpCert(cert->x509(), log) : nullptr;
        if (entry && entry->hasPrivateKey()) lastWithKey = entry;
    }
    if (numWithKey < pem.get_NumPrivateKeys())
        log.LogData("warning", "A private key belongs to none of the certificates, and is left out.");
    if (primary) *primary = newHolder(lastWithKey, true, log);
    return true;
}

bool CertMgr::importPemText(const char* text, const char* password, CertificateHolder** primary, LogBase& log) {
    LogContextExitor context(log, "importPemFile");
    if (primary) *primary = nullptr;
    XBurnAfterUsing secret;
    secret.setFromUtf8(password);
    ClsPem pem;
    return pem.loadPem(text, secret, nullptr, log) && importPem(pem, password, primary, log);
}

bool CertMgr::importPemFile2(const XString& pemOrPath, const char* password, CertificateHolder** primary,
                             LogBase& log) {
    // Without a log: what is tried as a path may be a key in bare base64.
    XBurnAfterUsing contents;
    const bool isText = pemOrPath.containsSubstringUtf8("-----BEGIN");
    const bool isFile = !isText && contents.loadFileUtf8(pemOrPath.getUtf8(), "utf-8", nullptr);
    LogNull quiet(log);
    const bool isKnown = isText || isFile;
    if (importPemText(isFile ? contents.getUtf8() : pemOrPath.getUtf8(), password, primary, isKnown ? log : quiet))
        return true;
    if (isFile) log.LogDataX("failedPath", pemOrPath);
    if (isKnown) return false;
    return failWith(log, "This is neither PEM text nor a file that can be read.");
}
