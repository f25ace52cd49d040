/*
 * Holds one ASN.1 AlgorithmIdentifier and converts it between three forms: the encoded SEQUENCE,
 * plain fields, and the settings of a working cipher. m_oid is the switch throughout: the choosing
 * and loading methods set it with the fields of its family, and the writing and using methods
 * branch on it to pick the fields that count. An object is therefore filled first, by a choosing
 * or a loading method, and only then written or turned into a cipher. Writing is not purely a
 * read: an empty digest OID or unfit RC2 values are replaced in the object, so what is encrypted
 * afterwards has to use the fields as they then stand.
 */
#include "pki/pkcs/AlgorithmIdentifier.h"

#include <algorithm>
#include <new>

#include "asn1/Asn1Build.h"
#include "asn1/Asn1Owner.h"
#include "asn1/Oid.h"
#include "core/log/LogContextExitor.h"
#include "core/log/LogNull.h"
#include "crypto/cipher/_zvCrypt.h"
#include "crypto/CryptDefs.h"
#include "crypto/hash/_zvHash.h"
#include "crypto/random/ZelvaneRand.h"
#include "json/ClsJsonObject.h"
#include "pki/pkcs/PbeSchemes.h"

static constexpr char kMgf1Oid[] = "1.2.840.113549.1.1.8", kSha256WithRsaOid[] = "1.2.840.113549.1.1.11",
                      kGostOid[] = "1.2.643.2.2.9";
static constexpr unsigned int kRc2IvSize = 8;

namespace {
// Joins an OID to the cipher id and key length it implies, plus the names under which it shows in
// the log and in the JSON record.
struct ContentCipher {
    const char* oid;
    const char* logName;
    const char* jsonName;
    int cipherId;
    int keyBits;  // 0: the identifier's
};
}  // namespace

// getByAlgorithmIdentifier accepts just these content ciphers. The RC2 and RC4 OIDs fix no key
// length, so their 0 makes m_keyBits count instead.
static constexpr ContentCipher kContentCiphers[] = {
    {kAes128CbcOid, "AES128_CBC", "aes", _zvCrypt::kAes, 128},
    {kAes192CbcOid, "AES192_CBC", "aes", _zvCrypt::kAes, 192},
    {kAes256CbcOid, "AES256_CBC", "aes", _zvCrypt::kAes, 256},
    {AlgorithmIdentifier::kAes256GcmOid, "AES256_GCM", "aes-gcm", _zvCrypt::kAes, 256},
    {kTripleDesCbcOid, "DES3_CBC", "3des", _zvCrypt::kDes, 168},
    {kDesCbcOid, "DES", "des", _zvCrypt::kDes, 40},
    {kRc2CbcOid, "RC2_CBC", "rc2", _zvCrypt::kRc2, 0},
    {AlgorithmIdentifier::kRc4Oid, "ARC4", "arc4", _zvCrypt::kArc4, 0},
};

// AES and DES in CBC mode.
static bool hasIvAsParameter(const StringBuffer& oid) {
    // RC2 has a row in the PBES2 table too, but its IV sits in a SEQUENCE beside a version number.
    // Without the exclusion its parameters would be read and written as a bare OCTET STRING.
    return !oid.equals(kRc2CbcOid) && Pbes2Cipher::byOid(oid.getString());
}

AlgorithmIdentifier* AlgorithmIdentifier::createNewObject() { return new (std::nothrow) AlgorithmIdentifier; }

int AlgorithmIdentifier::heapUsage() {
    return m_oid.heapUsage() + m_salt.heapUsage() + m_gcmNonce.heapUsage() + m_pbes2CipherOid.heapUsage() +
           m_pbes2PrfOid.heapUsage() + m_iv.heapUsage() + m_oaepLabel.heapUsage();
}

// ---- Choosing ----

bool AlgorithmIdentifier::fillAlgorithmIdentifier(int cipher, int keyBits, LogBase& log) {
    switch (cipher) {
        case _zvCrypt::kAes:
            m_oid.setString(aesCbcOidOf(keyBits));
            // The lookup cannot be null here, because aesCbcOidOf answers with one of three OIDs
            // that all have a PBES2 row. A request for 160 bits gets the AES-192 OID, whose 24
            // bytes make m_keyBits 192.
            m_keyBits = 8 * Pbes2Cipher::byOid(m_oid.getString())->keySize;
            break;
        case _zvCrypt::kDes:
            // There are two outcomes only: up to 40 bits gives the DES OID, and anything above,
            // even 56, gives triple DES with 192.
            m_keyBits = keyBits <= 40 ? 40 : 192;
            m_oid.setString(keyBits <= 40 ? kDesCbcOid : kTripleDesCbcOid);
            break;
        case _zvCrypt::kRc2:
            // The trip to a version number and back rounds to a length that can be written: 40
            // stays 40, while 100 has no number of its own and becomes 128.
            m_keyBits = rc2BitsOfVersion(rc2VersionOfBits(std::min(keyBits, 128)));  // others know no longer keys
            m_oid.setString(kRc2CbcOid);
            break;
        case _zvCrypt::kArc4:
            m_keyBits = keyBits;
            m_oid.setString(kRc4Oid);
            break;
        default:
            log.LogError("Unsupported encryption algorithm for PKCS7.");
            log.LogDataLong("encryptionAlgId", cipher);
            return false;
    }
    // Salt and count belong to password schemes. Left over from an earlier use of the object, they
    // would still turn up in logAlgorithm.
    m_salt.clear();
    m_iterations = 0;
    m_iv.clear();
    // RC4 has no row in the PBES2 table, so it succeeds with an empty IV. The others draw as many
    // random bytes as their row says, 16 for AES and 8 for DES, triple DES and RC2.
    const Pbes2Cipher* cbc = Pbes2Cipher::byOid(m_oid.getString());
    return !cbc || ZelvaneRand::randomBytes2(cbc->ivSize, m_iv, log);
}

bool AlgorithmIdentifier::setPbeAlgorithm(const char* oid, const unsigned char* salt, int saltLen, int iterations) {
    m_iterations = iterations;
    m_salt.clear();
    // A length of zero or less leaves the salt empty and still succeeds. The count is stored as
    // given, without a range check.
    return m_oid.setString(oid) && (saltLen <= 0 || m_salt.append(salt, static_cast<unsigned int>(saltLen)));
}

// An unknown name stays, as identifiers do, and fails when the algorithm is written.
static const char* cipherOidOf(const StringBuffer& name) {
    int keyBits = 0;
    // The second call writes keyBits, where 0 means that the name gave no length. That picks
    // single DES over triple DES below, and 256 bits for AES. The answer may point into the given
    // name, so it must be copied before the name changes.
    const int id = CryptDefs::cmsCipher_strToInt(name.getString()), cipher = CryptDefs::cmsCipherOf(id, keyBits);
    if (cipher == _zvCrypt::kDes) return keyBits ? kTripleDesCbcOid : kDesCbcOid;
    if (cipher != _zvCrypt::kAes) return name.getString();
    return aesCbcOidOf(keyBits ? keyBits : 256);
}

static const char* prfOidOf(const StringBuffer& name) {
    // No name at all means SHA-256. Otherwise the hash is matched by the address of its
    // HashAlgorithm against the listed PRFs, and a name that matches none is handed back
    // unchanged.
    const int hashId = name.getSize() ? CryptDefs::hashAlg_strToInt(name.getString()) : int{_zvHash::idSha256};
    for (const char* oid : {kHmacSha1Oid, "1.2.840.113549.2.8", "1.2.840.113549.2.9", "1.2.840.113549.2.10",
                            "1.2.840.113549.2.11", "1.2.840.113549.2.5"}) {
        // Each OID in the list needs its row in the PRF table, since the result is used without a
        // null check.
        const Pbes2Prf* prf = Pbes2Prf::byOid(oid);
        if (prf->hash == _zvHash::algorithmOf(hashId)) return prf->oid;
    }
    return name.getString();
}

bool AlgorithmIdentifier::setPbes2Algorithm(const StringBuffer& cipher, const StringBuffer& prf, const DataBuffer& iv,
                                            const DataBuffer& salt, int iterations) {
    m_iv.copy(iv);
    if (!setPbeAlgorithm(kPbes2Oid, salt.getData2(), static_cast<int>(salt.getSize()), iterations) ||
        !m_pbes2CipherOid.setString(cipherOidOf(cipher)) || !m_pbes2PrfOid.setString(prfOidOf(prf)))
        return false;
    // A cipher without a row is no failure yet: m_keyBits becomes 0 and generatePbes2Parameters
    // refuses it later. For a known one a long IV is cut, so 16 bytes given for triple DES become
    // 8, but a short one is not filled up.
    const Pbes2Cipher* known = Pbes2Cipher::byOid(m_pbes2CipherOid.getString());
    m_keyBits = known ? 8 * known->keySize : 0;
    return !known || m_iv.getSize() <= known->ivSize || m_iv.resize(known->ivSize);
}

bool AlgorithmIdentifier::getHashAlgorithmOid(int hashId, StringBuffer& out) {
    // Cleared first, so that a hash without an OID leaves the result empty. Through
    // setHashAlgorithm that result is m_oid, which the digest writers fill with SHA-1 when it is
    // empty, so callers have to heed a false answer.
    out.clear();
    if (hashId == _zvHash::idGost) return out.append(kGostOid);
    Oid oid;
    if (!_zvHash::getPkcs1Oid(hashId, oid)) return false;
    oid.getString(out);
    return true;
}

const char* AlgorithmIdentifier::hmacOidToHashAlgName() const {
    const Pbes2Prf* prf = Pbes2Prf::byOid(m_pbes2PrfOid.getString());
    // The pointer leads either to a constant table or into m_pbes2PrfOid, and in the second case
    // holds only until that string changes.
    return prf ? prf->hashName : m_pbes2PrfOid.getString();
}

// ---- Reading ----

static void readOctets(const Asn1* node, DataBuffer& out) {
    // The buffer is emptied even when the node is missing or of another type, so nothing from an
    // earlier load stays behind.
    out.clear();
    if (node && node->isOctetString()) node->getAsnContent(out);
}

static int readHashId(const Asn1* algorithm) {
    StringBuffer oid;
    const Asn1* id = asnPartOf(algorithm, 0);
    const int hashId = id && id->GetOid(oid) ? _zvHash::oidToHashAlg(oid) : 0;
    // SHA-1 is the default of the RSA padding parameters, and it also stands in when the OID maps
    // to no hash id.
    return hashId ? hashId : _zvHash::idSha1;
}

bool AlgorithmIdentifier::loadAlgIdDer(const unsigned char* der, unsigned int length, LogBase& log) {
    unsigned int consumed;
    // The decoded tree is released on return, so the loaders copy what they keep into the fields.
    const Asn1Owner sequence(Asn1::DecodeToAsn(der, length, consumed, log));
    if (!sequence) log.LogError("Invalid ASN.1 for AlgorithmIdentifier");
    return sequence && loadAlgIdAsn(*sequence, log);
}

bool AlgorithmIdentifier::loadAlgIdAsn(const Asn1& sequence, LogBase& log) {
    LogContextExitor context(log, "AlgorithmIdentifier_load", log.m_verboseLogging);
    const Asn1 *id = sequence.getAsnPart(0), *params = sequence.getAsnPart(1);
    // An explicit NULL and missing parameters are different encodings of the same meaning. This
    // flag keeps them apart: it is true for the first only.
    m_paramsAreNull = params && params->getTag() == Asn1::kNull;
    m_oid.clear();
    if (!sequence.isSequence() || !id || !id->isOid() || !id->GetOid(m_oid)) {
        return failWith(log, "Invalid ASN.1 for AlgorithmIdentifier");
    }
    if (log.m_verboseLogging) log.LogDataSb("oid", m_oid);
    return loadParameters(params, log);
}

// Writes only the fields of the family that m_oid names; the rest keep their old values. RC2 alone
// can fail here, while an unknown OID succeeds with its parameters unread.
bool AlgorithmIdentifier::loadParameters(const Asn1* params, LogBase& log) {
    if (m_oid.equals(kRc2CbcOid)) return loadRc2(params, log);
    if (m_oid.equals(kRsaOaepOid) || m_oid.equals(kRsaPssOid)) {
        loadRsaPadding(params, log);
    } else if (hasIvAsParameter(m_oid)) {
        readOctets(params, m_iv);
        log.LogDataSb("encryptionAlgorithmOid", m_oid);
        log.LogDataHexDb("IV", m_iv);
    } else if (m_oid.equals(kRc4Oid)) {
        // An RC4 identifier carries no key length, so m_keyBits stays as it was, and
        // getByAlgorithmIdentifier will use that value.
        log.LogDataSb("encryptionAlgorithmOid", m_oid);
    } else if (m_oid.equals(kPbes2Oid)) {
        log.LogInfo("PBES2...");
        // The path runs through the key derivation at part 0, its parameters at part 1, and the
        // count at part 1 of those, after the salt. A missing count reads as 0.
        m_iterations = pbeNumberOf(asnPartOf(asnPartOf(asnPartOf(params, 0), 1), 1), 0);
    } else if (m_oid.beginsWith(kPkcs12PbeOidPrefix)) {
        log.LogInfo("PBE encryption.");
        readOctets(asnPartOf(params, 0), m_salt);
        m_iterations = pbeNumberOf(asnPartOf(params, 1), 0);
        log.LogDataHexDb("Salt", m_salt);
        log.LogDataLong("Iterations", m_iterations);
    } else if (m_oid.equals(kAes256GcmOid)) {
        loadGcm(params, log);
    }
    return true;
}

// { [0] hash, [1] { MGF1, hash }, [2] { label source, OCTET STRING } }: any of them may be missing.
void AlgorithmIdentifier::loadRsaPadding(const Asn1* params, LogBase& log) {
    // The tags are explicit: each wraps a complete element, which is the tagged node's first part.
    auto field = [params](unsigned int tag) { return asnPartOf(asnTaggedPartOf(params, tag), 0); };
    m_paddingHashId = readHashId(field(0));
    // Part 0 of the mask's identifier is the OID of the mask function, and part 1 is the
    // identifier of the hash that it uses.
    m_mgfHashId = readHashId(asnPartOf(field(1), 1));
    readOctets(asnPartOf(field(2), 1), m_oaepLabel);
    if (!log.m_verboseLogging) return;
    log.LogDataLong("pss_or_oaep_hashAlg", m_paddingHashId);
    log.LogDataLong("mgf_hashAlg", m_mgfHashId);
    if (m_oaepLabel.getSize()) log.LogDataHexDb("P", m_oaepLabel);
}

bool AlgorithmIdentifier::loadRc2(const Asn1* params, LogBase& log) {
    log.LogInfo("RC2_CBC");
    readOctets(asnPartOf(params, 1), m_iv);
    log.LogDataHexDb("IV", m_iv);
    // A version of 58 means 128 bits. A missing or unknown one gives 0, which makes the load fail
    // with m_keyBits unchanged, though the IV has been replaced by then.
    const int bits = rc2BitsOfVersion(pbeNumberOf(asnPartOf(params, 0), 0));
    if (bits) m_keyBits = bits;
    log.LogDataLong("KeyLength", m_keyBits);
    return bits != 0;
}

void AlgorithmIdentifier::loadGcm(const Asn1* params, LogBase& log) {
    constexpr int kDefaultIcvLength = 12;
    log.LogInfo("AES GCM.");
    readOctets(asnPartOf(params, 0), m_gcmNonce);
    // The tag length is 12 bytes when left out, as the GCM parameters of CMS define. It is kept
    // and logged, but getByAlgorithmIdentifier passes on just the nonce.
    m_gcmIcvLength = pbeNumberOf(asnPartOf(params, 1), kDefaultIcvLength);
    log.LogDataHexDb("nonce", m_gcmNonce);
    log.LogDataUint32("nonce_len", m_gcmNonce.getSize());
    log.LogDataLong("icvLen", m_gcmIcvLength);
}

// ---- Writing ----

Asn1* AlgorithmIdentifier::withDigestParts(Asn1* node, bool withNull) {
    // Takes over the node: it comes back filled, or is released and null is returned. The SHA-1
    // default stays in m_oid afterwards.
    if (!m_oid.getSize()) setHashAlgorithm(_zvHash::idSha1);
    if (appendOrRelease(node, Asn1::newOid(m_oid.getString())) && (!withNull || appendOrRelease(node, Asn1::newNull())))
        return node;
    if (node) node->decRefCount();
    return nullptr;
}

Asn1* AlgorithmIdentifier::generateDigestAsn(bool withNull) { return withDigestParts(Asn1::newSequence(), withNull); }

Asn1* AlgorithmIdentifier::generateDigestAsnCtx(unsigned int tag, bool withNull) {
    return withDigestParts(Asn1::newContextSpecificContructed(tag), withNull);
}

Asn1* AlgorithmIdentifier::generateRsaPssAsn(const char* hashOid, const char* maskHashOid, int saltLength) {
    // The hash identifiers here consist of the OID alone, unlike those of OAEP, which hashWithNull
    // gives a NULL parameter.
    Asn1* mask = sequenceOf({Asn1::newOid(kMgf1Oid), sequenceOf({Asn1::newOid(maskHashOid)})});
    return sequenceOf(
        {Asn1::newOid(kRsaPssOid), sequenceOf({taggedOf(0, {sequenceOf({Asn1::newOid(hashOid)})}), taggedOf(1, {mask}),
                                               taggedOf(2, {Asn1::newInteger(saltLength)})})});
}

static Asn1* hashWithNull(int hashId) {
    StringBuffer oid;
    if (!AlgorithmIdentifier::getHashAlgorithmOid(hashId, oid)) return nullptr;
    return sequenceOf({Asn1::newOid(oid.getString()), Asn1::newNull()});
}

Asn1* AlgorithmIdentifier::generatePbes2Parameters(LogBase& log) const {
    // Names that setPbes2Algorithm could not resolve are caught here. RC2 is refused as well,
    // because a bare IV cannot carry its version number.
    if (!hasIvAsParameter(m_pbes2CipherOid) || !Pbes2Prf::byOid(m_pbes2PrfOid.getString())) {
        log.LogError("Unsupported cipher or HMAC for PBES2.");
        log.LogDataSb("encOid", m_pbes2CipherOid);
        log.LogDataSb("hashOid", m_pbes2PrfOid);
        return nullptr;
    }
    Asn1* prf = sequenceOf({Asn1::newOid(m_pbes2PrfOid.getString()), Asn1::newNull()});
    // The optional key length of PBKDF2 is not written, so a reader derives as many bytes as the
    // cipher's own key has.
    return sequenceOf(
        {sequenceOf({Asn1::newOid(kPbkdf2Oid), sequenceOf({octetsOf(m_salt), Asn1::newInteger(m_iterations), prf})}),
         sequenceOf({Asn1::newOid(m_pbes2CipherOid.getString()), octetsOf(m_iv)})});
}

Asn1* AlgorithmIdentifier::generateRc2Parameters() {
    // An IV of the wrong size is replaced by a fresh one and m_keyBits is rounded to what the
    // version can say, so 100 becomes 128. Encryption must therefore use both values as they are
    // after this call.
    if (m_iv.getSize() != kRc2IvSize) {
        m_iv.clear();
        if (!ZelvaneRand::randomBytes(kRc2IvSize, m_iv)) return nullptr;
    }
    const int version = rc2VersionOfBits(m_keyBits);
    m_keyBits = rc2BitsOfVersion(version);
    return sequenceOf({Asn1::newInteger(version), octetsOf(m_iv)});
}

Asn1* AlgorithmIdentifier::generateEncryptAsn(LogBase& log) {
    LogContextExitor context(log, "generateEncryptAsn");
    // Helpers that fail hand their null in here as a part, so sequenceOf has to cope with null
    // parts.
    auto with = [this](Asn1* params) { return sequenceOf({Asn1::newOid(m_oid.getString()), params}); };
    if (m_oid.equals(kRsaOid) || m_oid.equals(kSha256WithRsaOid) || m_oid.equals(kRc4Oid)) return with(Asn1::newNull());
    if (m_oid.equals(kRsaOaepOid))
        return with(sequenceOf({taggedOf(0, {hashWithNull(m_paddingHashId)}),
                                taggedOf(1, {sequenceOf({Asn1::newOid(kMgf1Oid), hashWithNull(m_mgfHashId)})})}));
    if (hasIvAsParameter(m_oid)) return with(octetsOf(m_iv));
    if (m_oid.equals(kRc2CbcOid)) return with(generateRc2Parameters());
    if (m_oid.equals(kPbes2Oid)) return with(generatePbes2Parameters(log));
    if (m_oid.beginsWith(kPkcs12PbeOidPrefix))
        return with(sequenceOf({octetsOf(m_salt), Asn1::newInteger(m_iterations)}));
    log.LogError("Unrecognized encryption algorithm OID");
    log.LogDataSb("oid", m_oid);
    return nullptr;
}

// ---- Using ----

static void recordCipher(const char* name, int keyBits, LogBase& log) {
    ClsJsonObject* json = log.getLastJsonData2();
    if (!json) return;
    LogNull quiet;  // mostly there is none yet
    const int count = json->sizeOfArray("pkcs7.decrypt", quiet);
    // The index equals the number of entries, so the new one goes to the end: with two present it
    // becomes number 2, counting from 0. A missing array may give a negative size, which counts as
    // 0.
    log.setLastJsonI(count > 0 ? count : 0);
    log.updateLastJsonData("pkcs7.decrypt[i].alg.name", name);
    log.updateLastJsonInt("pkcs7.decrypt[i].alg.keySize", keyBits);
}

_zvCrypt* AlgorithmIdentifier::getByAlgorithmIdentifier(_zvSymSettings& settings, bool recordJson, LogBase& log) const {
    LogContextExitor context(log, "getByAlgorithmIdentifier", log.m_verboseLogging);
    log.LogDataSb("algId_oid", m_oid);
    // Cleared at once, because RC4 sets no IV below and one from an earlier use would otherwise
    // remain.
    settings.m_iv.clear();
    const ContentCipher* cipher = nullptr;
    for (const ContentCipher& row : kContentCiphers) {
        if (m_oid.equals(row.oid)) cipher = &row;
    }
    if (!cipher) {
        log.LogError("Unrecognized OID for symmetric encryption algorithm.");
        log.LogDataSb("oid", m_oid);
        return nullptr;
    }
    log.LogInfo(cipher->logName);
    if (!cipher->keyBits) log.LogDataLong("keyLength", m_keyBits);
    const bool isGcm = m_oid.equals(kAes256GcmOid);
    settings.m_keyLength = cipher->keyBits ? cipher->keyBits : m_keyBits;
    settings.m_cipherMode = isGcm ? _zvSymSettings::kGcm : _zvSymSettings::kCbc;
    settings.m_ignoreGcmTag = isGcm;  // an envelope has no field for it
    // The effective length is a separate RC2 setting that weakens the key schedule regardless of
    // how many key bytes there are. Here both come from m_keyBits.
    if (cipher->cipherId == _zvCrypt::kRc2) settings.m_rc2EffectiveKeyLength = static_cast<unsigned int>(m_keyBits);
    if (cipher->cipherId != _zvCrypt::kArc4) settings.setIV(isGcm ? m_gcmNonce : m_iv);
    if (recordJson) recordCipher(cipher->jsonName, settings.m_keyLength, log);
    return _zvCrypt::createNewCrypt(cipher->cipherId);
}

static void logHash(const char* tag, int hashId, LogBase& log) {
    StringBuffer name;
    _zvHash::hashName(hashId, name);
    log.LogDataSb(tag, name);
}

void AlgorithmIdentifier::logAlgorithm(LogBase& log) const {
    LogContextExitor context(log, "AlgorithmIdentifier");
    log.LogDataSb("oid", m_oid);
    if (m_iterations) log.LogDataLong("numIterations", m_iterations);
    if (m_salt.getSize()) log.LogDataHexDb("salt", m_salt);
    if (m_keyBits) log.LogDataLong("keyLengthInBits", m_keyBits);
    if (m_iv.getSize()) log.LogDataHexDb("iv", m_iv);
    // Zero and empty fields are skipped above, but the hash ids start out as SHA-1 and so cannot
    // show whether they were set. The OID decides instead.
    if (m_oid.equals(kRsaOaepOid) || m_oid.equals(kRsaPssOid)) logHash("rsaPaddingHashAlg", m_paddingHashId, log);
    if (m_oid.equals(kRsaOaepOid)) logHash("mgfHashAlg", m_mgfHashId, log);
}
