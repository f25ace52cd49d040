// Signing with a key that isn't in memory.
#include "core/buffers/DataBuffer.h"
#include "core/log/FailWith.h"
#include "crypto/hash/_zvHash.h"
#include "net/tls/certs/TlsCredentials.h"
#include "pki/token/ClsPkcs11.h"

// Appends what TlsSignatureScheme::sign would. Only RSA certificates are linked to a key on their token.
bool TlsCredentials::signOnToken(const TlsSignatureScheme& scheme, TlsBytes digest, DataBuffer& signature,
                                 LogBase& log) const {
    LogContextExitor context(log, "certVerify_pkcs11");
    if (log.hasOption("NoPkcs11")) return failWith(log, "NoPkcs11 present in UncommonOptions");
    if (scheme.keyType != _zvPublicKey::kRsa) return failWith(log, "Only RSA keys sign on a token.");
    ClsPkcs11::Signing how{scheme.isPss ? ClsPkcs11::kPss : ClsPkcs11::kDigestInfo, scheme.hashId};
    if (scheme.hashId == _zvHash::idTlsShaMd5) how.padding = ClsPkcs11::kBare;
    DataBuffer data, value;
    return data.append(digest.data, digest.size) && ClsPkcs11::signWithCert(*m_leaf, how, data, value, log) &&
           signature.append(value);
}
