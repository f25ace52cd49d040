/*
 * Brings the contents of a PFX into the repository: addPfxSource parses the data, and addPkcs12
 * adds the certificates one by one and picks the primary one.
 */
#include "core/log/LogContextExitor.h"
#include "pki/pkcs/Pkcs12.h"
#include "pki/store/SystemCerts.h"
#include "pki/x509/Certificate.h"
#include "pki/x509/CertificateHolder.h"

bool SystemCerts::addPfxSource(const DataBuffer& pfx, const char* password, CertificateHolder** primary, LogBase& log) {
    LogContextExitor context(log, "addPfxSource");
    if (primary) *primary = nullptr;
    if (pfx.empty()) return failWith(log, "The PFX data is empty.");
    Pkcs12 pkcs12;
    if (!pkcs12.pkcs12FromDb(pfx, password, log)) return failWith(log, "Failed to load and parse PCKS12.");
    return addPkcs12(pkcs12, primary, log);
}

bool SystemCerts::addPkcs12(Pkcs12& pkcs12, CertificateHolder** primary, LogBase& log) {
    LogContextExitor context(log, "addPkcs12");
    // Cleared before anything can fail, so that a caller never reads an old holder after false.
    if (primary) *primary = nullptr;
    log.LogDataLong("numCerts", pkcs12.get_NumCerts());
    Certificate* withKey = nullptr;
    for (int i = 0; i < pkcs12.get_NumCerts(); ++i) {
        Certificate* cert = pkcs12.getPkcs12Cert(i, log);
        if (!cert) continue;
        // Stops at the first failure, but what was added before it stays in the repository.
        if (!addCertificate(cert, log)) return failWith(log, "Failed to add certificate.");
        if (!withKey && cert->hasKnownPrivateKey(log)) withKey = cert;
    }
    // If only the certificates at 1 and 2 have keys, 1 is chosen; if none has, it is the one at 0.
    if (primary) *primary = CertificateHolder::createFromCert(withKey ? withKey : pkcs12.getPkcs12Cert(0, log), log);
    return true;
}
