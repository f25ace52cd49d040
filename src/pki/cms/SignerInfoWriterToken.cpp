/*
 * Ends every attempt to sign on a PKCS11 token in failure, so a caller gets no signature from
 * here. A key that isn't RSA is turned away first, with its own message in the log.
 */
#include "core/log/FailWith.h"
#include "core/log/LogContextExitor.h"
#include "pki/cms/SignerInfoWriter.h"
#include "pki/x509/Certificate.h"

bool SignerInfoWriter::tokenLacksPss(const Certificate&) { return false; }

// The digest is one of m_hashAlg; m_usePss chooses the padding.
bool SignerInfoWriter::signOnToken(Certificate&, int keyType, const DataBuffer&, DataBuffer&, LogBase& log) const {
    LogContextExitor context(log, "pkcs7_pkcs11_sign");
    if (keyType != _zvPublicKey::kRsa) return failWith(log, "Only RSA keys sign on a token.");
    log.LogError("Signing on a token is not available yet.");
    return failWith(log, "Failed to sign using the PKCS11 session.");
}
