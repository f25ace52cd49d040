/*
 * Supplies the parts of a certificate request that differ by key: the public key's structure, the
 * algorithm identifier and the signature over the encoded request info. Each of these branches on
 * the kind of key, and the branches have to agree, because a verifier reads the algorithm from one
 * part to check another. The hashes and the choice of PSS are fixed at construction, which doesn't
 * check the hash id; takesHash is the separate test for that. The PSS parameters and the PSS
 * padding both get their salt length from one function, so the length announced is the length
 * used.
 */
#include "pki/cert/CsrSigner.h"

#include <algorithm>
#include <initializer_list>

#include "asn1/Asn1.h"
#include "asn1/Asn1Build.h"
#include "asn1/BerSlice.h"
#include "core/log/LogBase.h"
#include "crypto/CryptDefs.h"
#include "crypto/hash/_zvHash.h"
#include "crypto/random/_zvPrngR250.h"
#include "pki/cms/DerFrame.h"
#include "pki/pkcs/AlgorithmIdentifier.h"
#include "pki/x509/SignatureOids.h"
#include "pki/x509/X509Oids.h"
#include "publickey/_zvPublicKey.h"
#include "publickey/curve25519/_zvEd25519Key.h"
#include "publickey/curve25519/_zvSignEd25519.h"
#include "publickey/ec/_zvEccKey.h"
#include "publickey/rsa/Pkcs1.h"
#include "publickey/rsa/Rsa2.h"
#include "publickey/rsa/rsa_key.h"
#include "publickey/rsa/RsaExponent.h"

bool CsrSigner::takesHash(int hashId, LogBase& log) {
    if (!CryptDefs::isHash(hashId, log)) return false;
    for (const int known :
         {_zvHash::idSha256, _zvHash::idSha384, _zvHash::idSha512, _zvHash::idSha224, _zvHash::idSha1}) {
        if (hashId == known) return true;
    }
    return failWith(log, "Certificate requests are signed with SHA-1 or SHA-2.");
}

// PSS is dropped for a key that isn't RSA, so a set m_usePss implies RSA in the methods below.
CsrSigner::CsrSigner(const _zvPublicKey& privateKey, int hashId, bool usePss, int mgfHashId)
    : m_key(privateKey), m_hashId(hashId), m_mgfHashId(mgfHashId), m_usePss(usePss && privateKey.isRsa()) {}

// All that a key of 2,048 bits has room for beside SHA-256, or what this one has.
int CsrSigner::saltLength() const {
    constexpr int kUsualLength = 222;
    // Adding 6 before the division rounds (bits - 1) / 8 up, the size of a PSS block: 2,048 bits
    // give 256, and 1,025 bits give 128, one less than the modulus takes. With SHA-256 a 2,048-bit
    // key has 256 - 32 - 2 = 222 bytes for the salt, and a 1,024-bit key with SHA-512 has 128 - 64
    // - 2 = 62. A key too small for its hash comes out negative and is raised to 0.
    const int blockSize = static_cast<int>((m_key.getBitLength() + 6) / 8);
    return std::clamp(blockSize - static_cast<int>(_zvHash::hashLen(m_hashId)) - 2, 0, kUsualLength);
}

// A key for PSS has no parameters: with a NULL there, OpenSSL can't read it.
Asn1* CsrSigner::publicKeyInfo(LogBase& log) const {
    DataBuffer der;
    if (!m_key.toPubKeyDer(m_usePss, der, log)) {
        log.LogError("Failed to get public key DER.");
        return nullptr;
    }
    // Without PSS the DER is used as the complete structure; with PSS it becomes the content of
    // the BIT STRING under an identifier built here.
    if (!m_usePss) return asnCopyOf(BerSlice(der));
    return sequenceOf(
        {sequenceOf({Asn1::newOid(X509Oids::kRsaPss)}), Asn1::newBitString(der.getData2(), der.getSize())});
}

Asn1* CsrSigner::signatureAlgorithm() const {
    if (m_key.isEd25519()) return sequenceOf({Asn1::newOid(X509Oids::kEd25519)});
    if (m_usePss) {
        StringBuffer hashOid, maskHashOid;
        if (!AlgorithmIdentifier::getHashAlgorithmOid(m_hashId, hashOid) ||
            !AlgorithmIdentifier::getHashAlgorithmOid(m_mgfHashId, maskHashOid))
            return nullptr;
        return AlgorithmIdentifier::generateRsaPssAsn(hashOid.getString(), maskHashOid.getString(), saltLength());
    }
    // PKCS #1 v1.5 identifiers carry a NULL as parameters, while those of ECDSA leave the
    // parameters out.
    Asn1* const oid = Asn1::newOid(SignatureOids::of(m_key.getKeyType(), m_hashId));
    return m_key.isEcc() ? sequenceOf({oid}) : sequenceOf({oid, Asn1::newNull()});
}

bool CsrSigner::sign(const DataBuffer& requestInfo, DataBuffer& signature, LogBase& log) const {
    // Ed25519 comes before the hashing because it signs the whole request info and does its own
    // hashing; m_hashId plays no part.
    if (const _zvEd25519Key* key = m_key.getEd25519Key_careful()) {
        constexpr unsigned int kSignatureSize = 64;
        return signature.resize(kSignatureSize) &&
               _zvSignEd25519::ed25519_sign_2(signature.getData2(), requestInfo.getData2(), requestInfo.getSize(),
                                              key->m_private.getData2(), key->m_public.getData2());
    }
    DataBuffer hash;
    _zvHash::doHash(requestInfo.getData2(), requestInfo.getSize(), m_hashId, hash);
    if (const _zvEccKey* key = m_key.getEccKey_careful()) {
        _zvPrngR250 random;
        return key->eccSignHash(hash.getData2(), hash.getSize(), random, true, signature, log);
    }
    // The other two kinds have returned by now, so the key has to be RSA.
    const rsa_key& key = *m_key.getRsaKey_careful();
    if (!m_usePss)
        return Rsa2::padAndSignHash(hash.getData2(), hash.getSize(), Rsa2::kPkcs15, m_hashId, 0, key,
                                    RsaExponent::kPrivate, signature, log);
    DataBuffer block;
    // Padding and the private-key operation are separate steps here: the encoded block fills the
    // modulus and is then raised to the private exponent.
    return Pkcs1::pss_encode(hash.getData2(), hash.getSize(), m_hashId, saltLength(), key.get_ModulusBitLen(), block,
                             log, m_mgfHashId) &&
           RsaExponent::exptmod(key, RsaExponent::kPrivate, block.getData2(), block.getSize(), signature, log);
}
