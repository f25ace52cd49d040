// Signing with a key that isn't in memory.
#include "core/log/LogContextExitor.h"
#include "net/tls/certs/TlsCredentials.h"

// The signature is what TlsSignatureScheme::sign would give: RSA with PKCS #1 v1.5, over the bare digest where the hash
// is idTlsShaMd5; ECDSA as DER. The log's option "NoPkcs11" forbids the token.
bool TlsCredentials::signOnToken(const TlsSignatureScheme&, TlsBytes, DataBuffer&, LogBase& log) const {
    LogContextExitor context(log, "certVerify_pkcs11");
    log.LogError("Signing with a key on a token is not available yet.");
    return false;
}
