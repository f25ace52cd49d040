// Signing with a key that isn't in memory.
#include "core/buffers/DataBuffer.h"
#include "crypto/hash/_zvHash.h"
#include "net/tls/certs/TlsCredentials.h"
#include "pki/system/SystemKeys.h"
#include "pki/token/CardKey.h"
#include "pki/token/ClsPkcs11.h"

// Appends what TlsSignatureScheme::sign would. Through PKCS #11 only RSA certificates are linked to their key.
bool TlsCredentials::signOnToken(const TlsSignatureScheme& scheme, TlsBytes digest, DataBuffer& signature,
                                 LogBase& log) const {
    ClsPkcs11::Signing how{scheme.isPss ? ClsPkcs11::kPss : ClsPkcs11::kDigestInfo, scheme.hashId};
    // Before TLS 1.2, RSA signs the MD5 and SHA-1 digests together, 36 bytes, without a DigestInfo
    // around them.
    if (scheme.hashId == _zvHash::idTlsShaMd5) how.padding = ClsPkcs11::kBare;
    // The result is collected in value first, so signature gets nothing when signing fails.
    DataBuffer data, value;
    if (!data.append(digest.data, digest.size)) return false;
    // The first store that serves the certificate has the last word: if it fails to sign, the next
    // isn't tried.
    if (CardKey::serves(*m_leaf, log))
        return CardKey::sign(*m_leaf, how, CardKey::kDer, data, value, log) && signature.append(value);
    if (SystemKeys::serves(*m_leaf, log))
        return SystemKeys::sign(*m_leaf, how, data, value, log) && signature.append(value);

    LogContextExitor context(log, "certVerify_pkcs11");
    // Tested only here, so the option leaves cards and system keys in use.
    if (log.hasOption("NoPkcs11")) return failWith(log, "NoPkcs11 present in UncommonOptions");
    if (scheme.keyType != _zvPublicKey::kRsa) return failWith(log, "Only RSA keys sign on a token.");
    return ClsPkcs11::signWithCert(*m_leaf, how, data, value, log) && signature.append(value);
}
