#include "pki/cert/CsrSigner.h"

#include <algorithm>

#include "asn1/Asn1.h"
#include "asn1/Asn1Build.h"
#include "asn1/BerSlice.h"
#include "core/log/FailWith.h"
#include "crypto/CryptDefs.h"
#include "crypto/hash/_zvHash.h"
#include "crypto/random/_zvPrngR250.h"
#include "pki/cms/DerFrame.h"
#include "pki/x509/X509Oids.h"
#include "publickey/_zvPublicKey.h"
#include "publickey/curve25519/_zvEd25519Key.h"
#include "publickey/curve25519/_zvSignEd25519.h"
#include "publickey/ec/_zvEccKey.h"
#include "publickey/rsa/Pkcs1.h"
#include "publickey/rsa/Rsa2.h"
#include "publickey/rsa/rsa_key.h"
#include "publickey/rsa/RsaExponent.h"

struct CsrSigner::Hash {
    int id;
    const char *oid, *withRsa, *withEcdsa;
};

const CsrSigner::Hash& CsrSigner::hashOf(int id) {
    static constexpr Hash kHashes[] = {
        {_zvHash::idSha256, "2.16.840.1.101.3.4.2.1", "1.2.840.113549.1.1.11", "1.2.840.10045.4.3.2"},
        {_zvHash::idSha384, "2.16.840.1.101.3.4.2.2", "1.2.840.113549.1.1.12", X509Oids::kEcdsaWithSha384},
        {_zvHash::idSha512, "2.16.840.1.101.3.4.2.3", "1.2.840.113549.1.1.13", X509Oids::kEcdsaWithSha512},
        {_zvHash::idSha224, "2.16.840.1.101.3.4.2.4", "1.2.840.113549.1.1.14", "1.2.840.10045.4.3.1"},
        {_zvHash::idSha1, "1.3.14.3.2.26", "1.2.840.113549.1.1.5", "1.2.840.10045.4.1"}};
    for (const Hash& hash : kHashes) {
        if (hash.id == id) return hash;
    }
    return kHashes[0];
}

bool CsrSigner::takesHash(int hashId, LogBase& log) {
    return CryptDefs::isHash(hashId, log) &&
           (hashOf(hashId).id == hashId || failWith(log, "Certificate requests are signed with SHA-1 or SHA-2."));
}

CsrSigner::CsrSigner(const _zvPublicKey& privateKey, int hashId, bool usePss, int mgfHashId)
    : m_key(privateKey), m_hash(hashOf(hashId)), m_mgfHash(hashOf(mgfHashId)), m_usePss(usePss && privateKey.isRsa()) {}

// All that a key of 2,048 bits has room for beside SHA-256, or what this one has.
int CsrSigner::saltLength() const {
    constexpr int kUsualLength = 222;
    const int blockSize = static_cast<int>((m_key.getBitLength() + 6) / 8);
    return std::clamp(blockSize - static_cast<int>(_zvHash::hashLen(m_hash.id)) - 2, 0, kUsualLength);
}

// A key for PSS has no parameters: with a NULL there, OpenSSL can't read it.
Asn1* CsrSigner::publicKeyInfo(LogBase& log) const {
    DataBuffer der;
    if (!m_key.toPubKeyDer(m_usePss, der, log)) {
        log.LogError("Failed to get public key DER.");
        return nullptr;
    }
    if (!m_usePss) return asnCopyOf(BerSlice(der));
    return sequenceOf(
        {sequenceOf({Asn1::newOid(X509Oids::kRsaPss)}), Asn1::newBitString(der.getData2(), der.getSize())});
}

Asn1* CsrSigner::signatureAlgorithm() const {
    constexpr char kMgf1[] = "1.2.840.113549.1.1.8";
    const auto bare = [](const char* oid) { return sequenceOf({Asn1::newOid(oid)}); };
    if (m_key.isEd25519()) return bare(X509Oids::kEd25519);
    if (m_key.isEcc()) return bare(m_hash.withEcdsa);
    if (!m_usePss) return sequenceOf({Asn1::newOid(m_hash.withRsa), Asn1::newNull()});
    return sequenceOf({Asn1::newOid(X509Oids::kRsaPss),
                       sequenceOf({taggedOf(0, {bare(m_hash.oid)}),
                                   taggedOf(1, {sequenceOf({Asn1::newOid(kMgf1), bare(m_mgfHash.oid)})}),
                                   taggedOf(2, {Asn1::newInteger(saltLength())})})});
}

bool CsrSigner::sign(const DataBuffer& requestInfo, DataBuffer& signature, LogBase& log) const {
    if (const _zvEd25519Key* key = m_key.getEd25519Key_careful()) {
        constexpr unsigned int kSignatureSize = 64;
        return signature.resize(kSignatureSize) &&
               _zvSignEd25519::ed25519_sign_2(signature.getData2(), requestInfo.getData2(), requestInfo.getSize(),
                                              key->m_private.getData2(), key->m_public.getData2());
    }
    DataBuffer hash;
    _zvHash::doHash(requestInfo.getData2(), requestInfo.getSize(), m_hash.id, hash);
    if (const _zvEccKey* key = m_key.getEccKey_careful()) {
        _zvPrngR250 random;
        return key->eccSignHash(hash.getData2(), hash.getSize(), random, true, signature, log);
    }
    const rsa_key& key = *m_key.getRsaKey_careful();
    if (!m_usePss)
        return Rsa2::padAndSignHash(hash.getData2(), hash.getSize(), Rsa2::kPkcs15, m_hash.id, 0, key,
                                    RsaExponent::kPrivate, signature, log);
    DataBuffer block;
    return Pkcs1::pss_encode(hash.getData2(), hash.getSize(), m_hash.id, saltLength(), key.get_ModulusBitLen(), block,
                             log, m_mgfHash.id) &&
           RsaExponent::exptmod(key, RsaExponent::kPrivate, block.getData2(), block.getSize(), signature, log);
}
