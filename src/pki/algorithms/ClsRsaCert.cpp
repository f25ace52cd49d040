/*
 * Takes over the RSA key of a certificate. If the private key isn't wanted, or can't be exported,
 * just n and e go into m_key; in the second case a clone of the certificate is kept in
 * m_signingCert for private-key work on the token. An exportable private key is copied whole, and
 * no clone is kept.
 */
#include "core/base/MethodCall.h"
#include "pki/algorithms/ClsRsa.h"
#include "pki/cert/ClsCert.h"
#include "pki/x509/Certificate.h"

static bool copyPublicKey(ClsCert& cert, _zvPublicKey& out, LogBase& log) {
    const Certificate* certificate = cert.getCertificateDoNotDelete();
    if (!certificate) log.LogError("No cert.");
    return certificate && certificate->getCertPublicKey(out, log);
}

static bool hasPrivateKey(ClsCert& cert, LogBase& log) {
    LogContextExitor context(log, "checkIncomingCertForPrivateKey");
    if (cert.hasPrivateKey(log)) return true;
    return failWith(log, "Incoming certificate does not have a private key.");
}

bool ClsRsa::takePrivateKeyOfCert(ClsCert& cert, LogBase& log) {
    if (!hasPrivateKey(cert, log)) return false;
    _zvPublicKey key;
    if (cert.privateKeyExportable(log)) {
        if (cert.getCertificateDoNotDelete()->getPrivateKey(key)) return takeKey(key, kWholeKey, log);
        return failWith(log, "Cannot export the cert's private key.");
    }
    // The public key first: once the clone has the token's session, releasing it would close that.
    if (!copyPublicKey(cert, key, log) || !takeKey(key, kPublicPart, log)) return false;
    // takeKey has just released the former clone, so no reference is lost by this assignment.
    m_signingCert = cert.cloneClsCert(true, log);
    log.LogInfo(
        "The cert's private key is not exportable.  This is not an error (yet).  Will attempt to use CryptoAPI, "
        "ScMinidriver, or Pkcs11 to do the signing.");
    return m_signingCert != nullptr;
}

bool ClsRsa::SetX509Cert(ClsCert& cert, bool usePrivateKey) {
    MethodCall call(*this, "SetX509Cert");
    m_log.LogDataBool("usePrivateKey", usePrivateKey);
    releaseSigningCert();
    // Held to the end, so the checks and the key copies see the same certificate.
    CritSecExitor lock(&cert);
    if (usePrivateKey) return call.ends(takePrivateKeyOfCert(cert, m_log));
    _zvPublicKey key;
    return call.ends(copyPublicKey(cert, key, m_log) && takeKey(key, kPublicPart, m_log));
}
