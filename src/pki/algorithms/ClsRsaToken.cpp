// Signing and decrypting with a key that isn't in memory.

#include "core/base/ClsRef.h"
#include "pki/algorithms/ClsRsa.h"
#include "pki/cert/ClsCert.h"
#include "pki/system/SystemKeys.h"
#include "pki/token/CardKey.h"
#include "pki/token/ClsPkcs11.h"
#include "pki/x509/Certificate.h"

// Offers the work to CardKey, then SystemKeys, then ClsPkcs11. Whichever of the first two serves
// the certificate decides the result, so a failure there doesn't fall through to the next.
bool ClsRsa::signOnToken(const DataBuffer& digest, int hashId, ClsPkcs11::Padding padding, DataBuffer& out,
                         LogBase& log) {
    // The reference keeps the certificate alive through a slow token operation, even if the object
    // loads another meanwhile.
    const ClsRef<Certificate> cert(static_cast<ClsCert*>(m_signingCert)->shareCertificate());
    if (!cert) return failWith(log, "No cert.");
    const ClsPkcs11::Signing how{padding, hashId};
    if (CardKey::serves(*cert, log)) return CardKey::sign(*cert, how, CardKey::kDer, digest, out, log);
    if (SystemKeys::serves(*cert, log)) return SystemKeys::sign(*cert, how, digest, out, log);
    if (log.hasOption("NoPkcs11")) return false;
    LogContextExitor context(log, "rsa_pkcs11_sign");
    return ClsPkcs11::signWithCert(*cert, how, digest, out, log);
}

bool ClsRsa::decryptOnToken(const unsigned char* block, unsigned int n, DataBuffer& out, LogBase& log) const {
    const ClsRef<Certificate> cert(static_cast<ClsCert*>(m_signingCert)->shareCertificate());
    if (!cert || !SystemKeys::has(*cert, log)) return failWith(log, "A key on a token can't decrypt.");
    DataBuffer in, plain;
    // Marked before decrypt fills it, so that the flag is in force when the plaintext arrives.
    plain.m_secure = true;
    if (!in.append(block, n)) return false;
    // The block is const, so the byte order is changed in the copy.
    if (m_littleEndian) in.reverseBytes();
    return SystemKeys::decrypt(*cert, {m_oaepPadding, m_oaepHash}, in, plain, log) && out.append(plain);
}
