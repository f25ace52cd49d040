// Signing with a key that isn't in memory.
#include "core/log/LogContextExitor.h"
#include "pki/system/SystemKeys.h"
#include "pki/token/CardKey.h"
#include "pki/token/ClsPkcs11.h"
#include "pki/x509/Certificate.h"
#include "xmlsig/create/SignatureDraft.h"

// Asks the card, then the system's key store, then a PKCS #11 session. The first that serves the
// certificate decides: if it fails, the next is not tried.
bool SignatureDraft::signOnToken(Certificate& cert, const DataBuffer& digest, DataBuffer& signature) {
    // Only RSA-PSS gets its own padding mode; other kinds of key go with kDigestInfo.
    const ClsPkcs11::Signing how{m_kind == xmlsig::KeyKind::kRsaPss ? ClsPkcs11::kPss : ClsPkcs11::kDigestInfo,
                                 m_hashId, false};
    if (CardKey::serves(cert, m_log)) return CardKey::sign(cert, how, CardKey::kSideBySide, digest, signature, m_log);
    if (SystemKeys::serves(cert, m_log))
        return SystemKeys::sign(cert, how, digest, signature, m_log, SystemKeys::kSideBySide) ||
               failWith(m_log, "Failed to sign using CNG/Crypto API.");
    // No holder of the key was found; the caller gets false without a log entry from here.
    if (!cert.hasPkcs11Session()) return false;
    LogContextExitor context(m_log, "pkcs11_sign");
    return ClsPkcs11::signWithCert(cert, how, digest, signature, m_log) ||
           failWith(m_log, "Failed to sign using the PKCS11 session.");
}
