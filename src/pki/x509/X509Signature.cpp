/*
 * Checks the signature of a signed object with a given public key. verifyX509Signature makes one
 * SignatureCheck, lets read() take the object apart, and goes on to withKey() only if that worked,
 * since the checks there use the fields that read() has filled. The type of the key picks the
 * check. Where the hash comes from differs: from the signature itself for PKCS #1 v1.5, from the
 * parameters for PSS, from the algorithm's identifier for DSA and ECDSA, while Ed25519 gets the
 * signed octets unhashed.
 */
#include "pki/x509/X509Signature.h"

#include "asn1/BerSlice.h"
#include "asn1/BerSliceXml.h"
#include "asn1/Der.h"
#include "core/buffers/DataBuffer.h"
#include "core/log/LogBase.h"
#include "core/strings/StringBuffer.h"
#include "crypto/hash/_zvHash.h"
#include "pki/x509/SignatureOids.h"
#include "pki/x509/X509Oids.h"
#include "publickey/_zvPublicKey.h"
#include "publickey/curve25519/_zvEd25519Key.h"
#include "publickey/curve25519/_zvSignEd25519.h"
#include "publickey/dsa/_zvDsa.h"
#include "publickey/ec/_zvEccKey.h"
#include "publickey/rsa/Rsa2.h"

namespace {

// Good for one object: read() first, then withKey(). m_hash stays empty until a check knows which
// hash to use.
class SignatureCheck {
  public:
    explicit SignatureCheck(LogBase& log) : m_log(log) {}

    bool read(const BerSlice& signedObject);
    bool withKey(const _zvPublicKey& key);

  private:
    bool withPkcs15(const rsa_key& key);
    bool withPss(const rsa_key& key);
    bool withDsa(const dsa_key& key);
    bool withEcdsa(const _zvEccKey& key);
    bool withEd25519(const _zvEd25519Key& key);
    bool readPssHash(const BerSlice& algorithm, int& hashId);
    bool hashNamed();
    // Covers the signed part with its tag and length, as that is what gets signed.
    void hash(int hashId) { _zvHash::doHash(m_signed.data(), m_signed.size(), hashId, m_hash); }
    bool fail(const char* message) { return failWith(m_log, message); }
    bool succeed(const char* message) {
        if (m_log.m_verboseLogging) m_log.LogInfo(message);
        return true;
    }

    LogBase& m_log;
    BerSlice m_signed, m_parameters;
    StringBuffer m_algorithm;
    DataBuffer m_signature, m_hash;
};

bool SignatureCheck::read(const BerSlice& signedObject) {
    m_signed = signedObject.first();
    const BerSlice algorithm = m_signed.next().as(BerSlice::kSequence);
    m_parameters = algorithm.part(1);
    if (!m_signed) return fail("Failed to get certificate DER.");
    const BerSlice signature = algorithm.next();
    // The first content octet of a BIT STRING counts its unused bits. Signatures are whole octets,
    // so it must be 0; it is read last, when getBits has shown that there is content.
    if (!signature.getBits(m_signature) || m_signature.empty() || *signature.content())
        return fail("Failed to get signature bytes.");
    if (!algorithm.first().getOid(m_algorithm)) return fail("Failed to get signature algorithm OID.");
    if (m_log.m_verboseLogging) m_log.LogDataSb("CertSignatureAlgorithmOid", m_algorithm);
    return true;
}

bool SignatureCheck::withKey(const _zvPublicKey& key) {
    if (key.isDsa()) return withDsa(*key.getDsaKey_careful());
    if (key.isEcc()) return withEcdsa(*key.getEccKey_careful());
    if (key.isEd25519()) return withEd25519(*key.getEd25519Key_careful());
    if (!key.isRsa()) return fail("Unrecognized public key type.");
    const rsa_key& rsa = *key.getRsaKey_careful();
    // An RSA key serves two schemes, so here the algorithm has to decide as well.
    return m_algorithm.equals(X509Oids::kRsaPss) ? withPss(rsa) : withPkcs15(rsa);
}

// The signature itself names its hash, also where its identifier isn't known here.
bool SignatureCheck::withPkcs15(const rsa_key& key) {
    DataBuffer digestInfo, embedded;
    if (!Rsa2::unsignSslSig(m_signature.getData2(), m_signature.getSize(), nullptr, 0, key, Rsa2::kPkcs15, 0,
                            digestInfo, m_log))
        return fail("Failed to unsign certificate signature.");
    const BerSlice info(digestInfo);
    if (!info) return fail("Failed to decode signature ASN.1.");
    int hashId;
    // hashId is what the recovered DigestInfo claims, and embedded the digest that goes with it.
    if (!Der::readDigestInfo(digestInfo.getData2(), digestInfo.getSize(), hashId, embedded)) {
        m_log.LogError("Failed to get digest and/or hash algorithm.");
        logAsXml("SignatureAsn", info, m_log);
        return false;
    }
    const int namedHash = SignatureOids::hashOf(m_algorithm);
    // A known algorithm must agree: 1.2.840.113549.1.1.11 names SHA-256, so a DigestInfo with
    // SHA-1 fails before anything is hashed. With an unknown one namedHash is 0 and the DigestInfo
    // alone counts.
    if (namedHash && namedHash != hashId) return fail("The signature has another hash than its algorithm.");
    hash(hashId);
    const bool valid = m_hash.equals(embedded);
    if (StringBuffer oid; m_log.m_verboseLogging && info.first().first().getOid(oid)) {
        m_log.LogDataSb("HashAlgorithmOid", oid);
        m_log.LogDataBool("signatureVerified", valid);
    }
    if (valid) return true;
    m_log.LogDataHexDb("computedHash", m_hash);
    m_log.LogDataHexDb("embeddedHash", embedded);
    return fail("Failed to verify certificate's signature.");
}

bool SignatureCheck::readPssHash(const BerSlice& algorithm, int& hashId) {
    StringBuffer oid;
    // Left out and unreadable differ: no element means SHA-1, while one whose OID can't be read
    // gives 0 and fails.
    hashId = !algorithm ? _zvHash::idSha1 : algorithm.first().getOid(oid) ? _zvHash::oidToHashAlg(oid) : 0;
    return hashId || fail("Failed to parse RSASSA-PSS params.");
}

// SEQUENCE { [0] hash, [1] SEQUENCE { MGF1, hash }, [2] salt length }; what is left out is SHA-1.
bool SignatureCheck::withPss(const rsa_key& key) {
    int hashId, maskHashId;
    // Hash and mask hash are read separately and may differ. With no parameters, both searches
    // come up empty and both become SHA-1.
    if (!readPssHash(m_parameters.find(BerSlice::constructedTag(0)).first(), hashId) ||
        !readPssHash(m_parameters.find(BerSlice::constructedTag(1)).first().part(1), maskHashId))
        return false;
    hash(hashId);
    return Rsa2::verifyRsaPss(m_signature.getData2(), m_signature.getSize(), m_hash.getData2(), m_hash.getSize(),
                              hashId, maskHashId, key, m_log) ||
           fail("Failed to unsign certificate signature.");
}

// DSA and ECDSA signatures carry just numbers and no name of a hash, so an unknown identifier is
// final here, unlike in withPkcs15.
bool SignatureCheck::hashNamed() {
    const int hashId = SignatureOids::hashOf(m_algorithm);
    if (hashId) hash(hashId);
    return hashId || fail("The algorithm of the signature isn't known.");
}

bool SignatureCheck::withDsa(const dsa_key& key) {
    if (!hashNamed()) return false;
    bool valid = false;
    // There are two answers: the return value says whether the check could be carried out, and
    // valid whether the signature fits. Success needs both.
    if (!_zvDsa::verify_hash(m_signature.getData2(), m_signature.getSize(), m_hash.getData2(), m_hash.getSize(), key,
                             valid, m_log))
        return fail("Failed to verify DSA signature.");
    return valid ? succeed("DSA signature verified.") : fail("DSA signature is invalid.");
}

bool SignatureCheck::withEcdsa(const _zvEccKey& key) {
    if (!hashNamed()) return false;
    bool valid = false;
    if (!key.eccVerifyHash(m_signature.getData2(), m_signature.getSize(), false, m_hash.getData2(), m_hash.getSize(),
                           valid, m_log, 0))
        return fail("Failed to verify ECC signature.");
    return valid ? succeed("ECC signature verified.") : fail("x509 ECC signature is invalid.");
}

// It has no hash of its own to name: the whole object is signed.
bool SignatureCheck::withEd25519(const _zvEd25519Key& key) {
    constexpr unsigned int kSignatureSize = 64;
    // The size is tested before the call, which gets only a pointer to the signature and couldn't
    // tell a short one.
    const bool valid = m_algorithm.equals(X509Oids::kEd25519) && m_signature.getSize() == kSignatureSize &&
                       _zvSignEd25519::ed25519_verify_signature(m_signature.getData2(), m_signed.data(),
                                                                m_signed.size(), key.m_public.getData2());
    return valid ? succeed("Ed25519 signature verified.") : fail("The Ed25519 signature is invalid.");
}

}  // namespace

bool verifyX509Signature(const BerSlice& signedObject, const _zvPublicKey& key, LogBase& log) {
    SignatureCheck check(log);
    if (key.isEcc()) log.LogDataUint32("modulusBitLen", key.getBitLength());
    return check.read(signedObject) && check.withKey(key);
}
