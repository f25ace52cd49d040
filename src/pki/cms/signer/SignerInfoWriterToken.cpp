// Signing with a key that isn't in memory.
#include "core/base/ClsRef.h"
#include "pki/cms/signer/SignerInfoWriter.h"
#include "pki/system/SystemKeys.h"
#include "pki/token/CardKey.h"
#include "pki/token/ClsPkcs11.h"
#include "pki/x509/Certificate.h"

// False also stands for a signer without a PKCS #11 session, so only true says something about the
// token.
bool SignerInfoWriter::tokenLacksPss(const Certificate& signer) {
    Certificate::TokenKey key;
    const ClsRef<ClsBase> session(signer.getPkcs11Session(key));
    return session && static_cast<ClsPkcs11*>(session.get())->doesNotSupportRsaPss();
}

// The digest is one of m_hashAlg; usesPss() chooses the padding.
bool SignerInfoWriter::signOnToken(Certificate& signer, int keyType, const DataBuffer& digest, DataBuffer& signature,
                                   LogBase& log) const {
    // The padding and the hash travel together, because the bare digest doesn't tell which
    // algorithm made it.
    const ClsPkcs11::Signing how{usesPss() ? ClsPkcs11::kPss : ClsPkcs11::kDigestInfo, m_hashAlg};
    // The first provider that serves the certificate decides: if its signing fails, the next one
    // isn't tried.
    if (CardKey::serves(signer, log)) return CardKey::sign(signer, how, CardKey::kDer, digest, signature, log);
    if (SystemKeys::serves(signer, log)) return SystemKeys::sign(signer, how, digest, signature, log);
    LogContextExitor context(log, "pkcs7_pkcs11_sign");
    // Concerns PKCS #11 alone. Keys of other types have had their chance with the two providers
    // above.
    if (keyType != _zvPublicKey::kRsa) return failWith(log, "Only RSA keys sign on a token.");
    return ClsPkcs11::signWithCert(signer, how, digest, signature, log);
}
