/*
 * Presents our certificate chain in a handshake and signs with the key of its first certificate.
 * The constructor picks that leaf, and without one the object counts as empty. loadKey must
 * succeed before sign, because the key it leaves in m_key decides whether signing happens in
 * memory or on a token.
 */
#include "net/tls/certs/TlsCredentials.h"

#include "core/log/LogBase.h"
#include "crypto/hash/HashState.h"
#include "pki/cert/SharedCertChain.h"
#include "pki/x509/Certificate.h"
#include "pki/x509/ZelvaneX509.h"

TlsCredentials::TlsCredentials(const SharedCertChain* chain, LogBase& log)
    : m_chain(chain), m_leaf(chain && chain->get_NumCerts() > 0 ? chain->getCert_doNotDelete(0, log) : nullptr) {}

void TlsCredentials::writeCertificateList(TlsWriter& writer, LogBase& log) const {
    // With the option only the leaf goes out. A count of 0 still writes a list, whose length is
    // zero.
    const int count = isEmpty()                                               ? 0
                      : strstr(log.uncommonOptions(), "NoTlsClientCertChain") ? 1
                                                                              : m_chain->get_NumCerts();
    if (count && log.m_verboseTls) m_chain->logCertChain(log);
    if (log.m_verboseLogging || log.m_verboseTls) log.LogDataLong("numCerts", count);
    writer.nested(3, [&] {
        for (int i = 0; i < count; ++i) {
            if (const Certificate* cert = m_chain->getCert_doNotDelete(i, log)) writer.field(3, cert->x509().der());
        }
    });
}

void TlsCredentials::getDigest(DataBuffer& out) const {
    Digest digest;
    if (m_leaf && digestOf(kSha256, m_leaf->x509().der(), digest)) out.append(digest.bytes, kSha256.digestSize);
}

bool TlsCredentials::loadKey(LogBase& log) {
    if (!m_leaf) return false;
    if (m_leaf->fetchPrivateKey(log)) return m_leaf->getPrivateKey(m_key);
    // With only the public key in m_key, isPrivateKey is false and sign turns to the token.
    return m_leaf->hasPrivateKey(log) && m_leaf->x509().loadPublicKey(m_key, log);
}

bool TlsCredentials::sign(const TlsSignatureScheme& scheme, TlsBytes digest, DataBuffer& signature,
                          LogBase& log) const {
    return m_key.isPrivateKey() ? scheme.sign(m_key, digest, signature, log)
                                : signOnToken(scheme, digest, signature, log);
}
