/*
 * Verifies the signatures of a signed message and the time stamps on them. The content is read
 * once, through hashes that must be chosen beforehand from the message's list and from its
 * signers. Then the signers' message digests are compared, and after that the signatures are
 * checked with the keys of certificates from the repository. Findings gather in the message's
 * lists of certificates and times, in its time stamp, and in the log and the JSON report. A time
 * stamp token is a signed message too and takes the same path, with the running count of public
 * key work handed in and taken back.
 */
#include <new>

#include "core/base/InputLimits.h"
#include "core/log/LogContextExitor.h"
#include "core/streams/_zvMemoryDataSource.h"
#include "crypto/hash/_zvHash.h"
#include "pki/cms/_clsCades.h"
#include "pki/cms/CmsOid.h"
#include "pki/cms/ContentDigests.h"
#include "pki/cms/JsonReport.h"
#include "pki/cms/Pkcs7.h"
#include "pki/cms/Pkcs7_SignedData.h"
#include "pki/cms/signer/AttributeReport.h"
#include "pki/store/SystemCerts.h"
#include "pki/x509/Certificate.h"
#include "pki/x509/ZelvaneX509.h"
#include "pki/x509/ZelvaneX509Holder.h"
#include "publickey/curve25519/_zvEd25519Key.h"
#include "publickey/curve25519/_zvSignEd25519.h"
#include "publickey/dsa/_zvDsa.h"
#include "publickey/dsa/dsa_key.h"
#include "publickey/ec/_zvEccKey.h"
#include "publickey/rsa/Rsa2.h"
#include "publickey/rsa/rsa_key.h"

namespace {

constexpr char kUnknownHash[] = "A signature has a hash algorithm that isn't known here.";

// The hashes that signatures may have. Old messages have the weak ones, and go on being read.
struct SignatureHash {
    int id;
    // Goes into the report as it stands, into log sentences in capitals, and into the verbose log
    // with a suffix: "sha256" also gives "SHA256" and "sha256_hash".
    const char* name;
    bool stampsTime;  // a time stamp with this hash may stand for the data

    // Null when the hash isn't in kHashes, even if _zvHash has a number for it.
    static const SignatureHash* byOid(const StringBuffer& oid);
    // "Computing SHA256 message digest."
    StringBuffer sentence(const char* before, const char* after) const {
        StringBuffer upper(name), out;
        upper.toUpperCase();
        out.append3(before, upper.getString(), after);
        return out;
    }
};

// A hash that is added here is accepted for content, signatures and PSS masks alike, so stampsTime
// has to be decided with it. The order matters just for the verbose log.
constexpr SignatureHash kHashes[] = {
    {_zvHash::idSha1, "sha1", true},         {_zvHash::idMd5, "md5", false},
    {_zvHash::idMd2, "md2", false},          {_zvHash::idSha256, "sha256", true},
    {_zvHash::idSha384, "sha384", true},     {_zvHash::idSha512, "sha512", true},
    {_zvHash::idSha224, "sha224", true},     {_zvHash::idSha3_224, "sha3-224", true},
    {_zvHash::idSha3_256, "sha3-256", true}, {_zvHash::idSha3_384, "sha3-384", true},
    {_zvHash::idSha3_512, "sha3-512", true}, {_zvHash::idRipemd160, "ripemd160", false}};

const SignatureHash* SignatureHash::byOid(const StringBuffer& oid) {
    // Some signers name sha1WithRSAEncryption where they mean the hash.
    const int id = oid.equals("1.2.840.113549.1.1.5") ? _zvHash::idSha1 : _zvHash::oidToHashAlg(oid);
    for (const SignatureHash& hash : kHashes) {
        if (hash.id == id) return &hash;
    }
    return nullptr;
}

// Looks a signer's certificate up by its key identifier, or else by serial number and issuer. Null
// means not found, which verifySigner() passes over and canFindSigners() takes as a no.
ZelvaneX509* getSignerInfoCert(const CertificateId& id, SystemCerts& repository, LogBase& log) {
    LogContextExitor context(log, "getSignerInfoCert");
    // An identifier that finds nothing ends the search: issuer and serial number aren't tried
    // after it.
    if (id.subjectKeyId.getSize()) {
        log.LogInfo("Finding cert by the Subject Key Identifier...");
        log.LogDataSb("subjectKeyIdentifier", id.subjectKeyId);
        const Certificate* cert = repository.findBySubjectKeyId(id.subjectKeyId.getString(), log);
        return cert ? cert->getX509Ptr() : nullptr;
    }
    // Exactly one of the two issuer names goes to findX509(), the other is null. The full name
    // serves when there is no common name.
    const bool hasCN = id.issuerCN.getSize();
    if (!hasCN) log.LogInfo("Warning: Issuer CN is emtpy.");
    log.LogDataSb(hasCN ? "issuerCN" : "issuerDN", hasCN ? id.issuerCN : id.issuerDN);
    // An issuer alone would fit each certificate that he has issued, so without a serial number
    // there is nothing to look for.
    if (!id.serialNumber.getSize()) {
        log.LogInfo("Serial number is emtpy.");
        return nullptr;
    }
    log.LogDataSb("serialNum", id.serialNumber);
    return repository.findX509(id.serialNumber.getString(), hasCN ? id.issuerCN.getString() : nullptr,
                               hasCN ? nullptr : id.issuerDN.getString(), log);
}

// One signature, and the digest that it should be of: that of the signed attributes, or without them the content's.
struct SignatureCheck {
    const SignerInfo& signer;
    const _zvPublicKey& key;
    // Must be the hash that made the digest, because the digest's length is taken from it.
    int hashId;
    // Not owned. It has to hold as many bytes as hashLen(hashId) says, since no length comes with
    // it.
    const unsigned char* digest;

    // The kind of key decides before the signature's own parameters do. The unsigned digest
    // matters just for the last case, an RSA signature that isn't PSS; the other checks work on
    // the signature itself.
    bool holds(const DataBuffer& unsignedDigest, LogBase& log) const {
        if (key.isDsa() || key.isEcc()) return holdsForDsaOrEcc(log);
        return signer.isPss() ? holdsForPss(log) : holdsForV15(unsignedDigest, log);
    }

    bool holdsForDsaOrEcc(LogBase& log) const {
        const unsigned char* signature = signer.m_signature.getData2();
        const unsigned int n = signer.m_signature.getSize(), digestSize = _zvHash::hashLen(hashId);
        bool valid = false;
        // Two answers come back: whether the check could be made at all, and whether the signature
        // fits. Both must be true, and they are logged apart, so that a check that broke off
        // doesn't read as a wrong signature.
        const bool checked =
            key.isDsa()
                ? _zvDsa::verify_hash(signature, n, digest, digestSize, *key.getDsaKey_careful(), valid, log)
                : key.getEccKey_careful()->eccVerifyHash(signature, n, false, digest, digestSize, valid, log, 0);
        const char* outcome = valid ? "%s signature verified." : "%s signature is invalid.";
        if (!checked) outcome = "Failed to verify %s signature.";
        StringBuffer message;
        message.append_s(outcome, key.isDsa() ? "DSA" : "ECC");
        if (!signer.m_signedAttrs) message.appendChar('.');
        if (!checked || !valid) return failWith(log, message.getString());
        log.LogInfo(message.getString());
        return true;
    }

    bool holdsForPss(LogBase& log) const {
        const auto holdsWithMask = [&](int maskHash) {
            return Rsa2::verifyRsaPss(signer.m_signature.getData2(), signer.m_signature.getSize(), digest,
                                      _zvHash::hashLen(hashId), hashId, maskHash, *key.getRsaKey_careful(), log);
        };
        // Whoever leaves it out means SHA-1, or the hash of the signature.
        const SignatureHash* mask = SignatureHash::byOid(signer.m_maskGenHashAlg);
        // A mask hash that is named is the one that counts. Without a name there are two attempts:
        // a SHA-256 signature is tried with a SHA-256 mask first, then with SHA-1. A name that is
        // unknown doesn't get here, because signatureHolds() has refused it, so null does mean
        // that it was left out.
        if (!(mask ? holdsWithMask(mask->id) : holdsWithMask(hashId) || holdsWithMask(_zvHash::idSha1)))
            return failWith(log, signer.m_signedAttrs ? "RSASSA-PSS signature of authenticated attributes is invalid."
                                                      : "RSASSA-PSS signature validation failed.");
        if (signer.m_signedAttrs) log.LogInfo("RSASSA-PSS signature of authenticated attributes is valid.");
        return true;
    }

    // The key has already turned the signature back into a digest, in signatureHolds(); what
    // remains is to compare that with the one computed here.
    bool holdsForV15(const DataBuffer& unsignedDigest, LogBase& log) const {
        const unsigned int digestSize = _zvHash::hashLen(hashId);
        const bool equal = unsignedDigest.equals2(digest, digestSize);
        if (!signer.m_signedAttrs)
            return equal || failWith(log, "Calculated digest does not match the decrypted digest.");
        if (equal) {
            log.LogInfo("Digest of authenticated attributes DER matches.");
            return true;
        }
        // Both values are logged, so that a reader can tell a wrong key or hash from changed
        // attributes.
        log.LogError("Authenticated attributes DER digest does not match the decrypted digest.");
        log.LogDataHex("aaDigest", digest, digestSize);
        log.LogDataUint32("aaDigestSize", digestSize);
        log.LogDataHexDb("unsignedSignature", unsignedDigest);
        log.LogDataUint32("unsignedSignatureSize", unsignedDigest.getSize());
        return false;
    }
};

// It is over the signed attributes themselves, not over a digest of them.
bool ed25519Holds(const SignerInfo& signer, const _zvEd25519Key& key, LogBase& log) {
    // The verifying function gets no length for the signature, so the size must be checked before
    // the call: a shorter one would be read past its end.
    constexpr unsigned int kSignatureSize = 64;
    DataBuffer attributes;
    if (!signer.getSignedAttributes(attributes) || signer.m_signature.getSize() != kSignatureSize ||
        !_zvSignEd25519::ed25519_verify_signature(signer.m_signature.getData2(), attributes.getData2(),
                                                  attributes.getSize(), key.m_public.getData2()))
        return failWith(log, "Ed25519 signature is invalid.");
    log.LogInfo("Ed25519 signature verified.");
    return true;
}

// As InputLimits::kKeyWork counts it.
uint64_t workOf(const _zvPublicKey& key) {
    // The size is rounded up to units of 1024 bits and squared, as the cost of a multiplication
    // grows: 2048 bits give 2 * 2 = 4, and 2049 bits already 3 * 3 = 9.
    const uint64_t bits = key.getBitLength(), squares = (bits + 1023) / 1024 * ((bits + 1023) / 1024);
    // The exponent's length counts because it sets the number of multiplications. With 2048 bits
    // and the exponent 65537, which has 17 bits, the work is 4 * 17 = 68; an exponent as long as
    // the key would make it 4 * 2048 = 8192.
    if (key.isRsa()) return squares * static_cast<uint64_t>(key.getRsaKey_careful()->e.bitLength());
    // A DSA check raises two numbers to powers as long as q, hence the 2: 2048 bits with a q of
    // 256 bits cost 4 * 2 * 256 = 2048.
    if (key.isDsa()) return squares * 2 * static_cast<uint64_t>(key.getDsaKey_careful()->q.bitLength());
    // For the other kinds the key's length stands for the work, so a 256-bit elliptic curve key
    // costs 256.
    return bits;
}

}  // namespace

// One verification. No signature may be wrong: anybody can name somebody else as a signer, beside a good signature of
// his own. It goes on after one has failed, so that log and report describe them all. A signer whose certificate can't
// be found is passed over, unless he is the only one.
class Pkcs7_SignedData::Verifier {
  public:
    // Keeps references to all four, so they must outlive it. The report starts at the message's
    // own path, which keeps a token's findings apart from those of the message around it.
    Verifier(Pkcs7_SignedData& message, _clsCades& options, SystemCerts& repository, LogBase& log)
        : m_message(message),
          m_options(options),
          m_repository(repository),
          m_log(log),
          m_report(log, message.m_reportPath.getString()) {}

    bool verify(_zvDataSource& data);

  private:
    bool chooseDigests();
    void choose(const SignatureHash& hash);
    bool digestContent(_zvDataSource& data);
    bool digestMatches(const SignerInfo& signer) const;
    bool isTimestampOfData(const SignerInfo& signer, const SignatureHash& hash) const;
    void verifySigner(int index);
    bool mayCost(const _zvPublicKey& key);
    bool signatureHolds(const SignerInfo& signer, const _zvPublicKey& key, const JsonReport& report);
    bool recordSigner(ZelvaneX509& cert, const SignerInfo& signer);
    void fail(const char* cause);

    Pkcs7_SignedData& m_message;
    _clsCades& m_options;
    SystemCerts& m_repository;
    LogBase& m_log;
    const JsonReport m_report;
    ContentDigests m_digests;
    // Set by fail() and not taken back, so a later good signature can't make up for an earlier bad
    // one.
    bool m_hasFailed = false;
    // Unlike m_hasFailed this ends the loop over the signers at once, since going on is just what
    // would cost too much.
    bool m_costsTooMuch = false;
};

// The order is fixed: the hashes are chosen, the data runs through them, the digests are compared,
// and then come the signatures, which may need the content's digests.
bool Pkcs7_SignedData::Verifier::verify(_zvDataSource& data) {
    m_log.LogDataLong("numSigners", m_message.numSigners());
    m_log.LogDataLong("numDigestAlgorithms", m_message.m_digestAlgs.getSize());
    if (m_message.m_constructedOctets) m_report.putBool("useConstructedOctets", true);
    if (!chooseDigests() || !digestContent(data)) return false;

    bool digestsMatch = true;
    // Takes in signers whose certificates will turn out to be missing: their digests must match as
    // well. It goes on after a mismatch, so that the log shows the others.
    for (int i = 0; i < m_message.numSigners(); ++i) {
        if (!digestMatches(*m_message.signerAt(i))) digestsMatch = false;
    }
    if (!digestsMatch)
        fail(m_message.m_isDetached && m_digests.numBytes() == 0
                 ? "The signature is a detached one, which needs the content that was signed."
                 : "This isn't the content that was signed: it has been changed, or the signature belongs to another.");
    for (int i = 0; i < m_message.numSigners() && !m_costsTooMuch; ++i) verifySigner(i);
    if (m_costsTooMuch)
        return failWith(m_log, "There are more signatures, or larger keys, than any honest message has.");

    if (digestsMatch) m_log.LogInfo("All digests verified.");
    if (!digestsMatch) m_log.LogError("One more more digests did not match.");
    // Counts the signers that recordSigner() has noted, whether or not their signatures held. That
    // is why m_hasFailed is looked at separately.
    const int numFound = m_message.numSignerCerts();
    // With no signers both loops above have nothing to object to, so this is what keeps an
    // unsigned message from passing.
    if (m_message.numSigners() == 0)
        fail("Nobody has signed this message.");
    else if (numFound == 0)
        fail("The signer's certificate is missing: the message doesn't hold it, and it isn't known here.");
    if (m_hasFailed) return failWith(m_log, "Failed to verify signature.");
    // A gap that is left here comes from certificates that weren't found, because the other early
    // ways out of verifySigner() have led to a failure above. With three signers and two
    // certificates the result is true, with this warning.
    if (numFound < m_message.numSigners())
        m_log.LogData("warning", "A signer wasn't checked: the message doesn't hold his certificate.");
    return true;
}

// Notes a cause but stops nothing: the caller decides whether to go on, and one verification may
// log several causes.
void Pkcs7_SignedData::Verifier::fail(const char* cause) {
    m_hasFailed = true;
    m_log.LogData("cause", cause);
}

// The same hash can come from the message's list and again from its signers. Whether it is logged
// and reported is up to the answer of m_digests.choose().
void Pkcs7_SignedData::Verifier::choose(const SignatureHash& hash) {
    if (!m_digests.choose(hash.id)) return;
    m_log.LogInfo(hash.sentence("Computing ", " message digest.").getString());
    m_report.put("digestAlgorithms[]", hash.name);
}

// Must gather what the signers need before the data is read, since a hash that is missed can't be
// computed afterwards. False when a signer's message digest has an unknown hash; digestMatches()
// relies on that.
bool Pkcs7_SignedData::Verifier::chooseDigests() {
    for (int i = 0; i < m_message.m_digestAlgs.getSize(); ++i) {
        const StringBuffer& oid = *m_message.m_digestAlgs.sbAt(i);
        if (const SignatureHash* hash = SignatureHash::byOid(oid)) {
            choose(*hash);
            continue;
        }
        // An unknown hash in the message's list is reported by its identifier but fails nothing
        // yet, as perhaps no signer uses it.
        m_report.put("digestAlgorithms[]", oid.getString());
        m_log.LogError("Unsupported PKCS7 digest algorithm.");
        m_log.LogDataSb("digestOid", oid);
    }
    for (int i = 0; i < m_message.numSigners(); ++i) {
        const SignerInfo& signer = *m_message.signerAt(i);
        signer.logSignerInfoToJson(m_report.element("signerInfo", i));
        // Without a message digest there is nothing to compare, so this signer adds no hash. If he
        // has no signed attributes either, the hash of his signature must come from the message's
        // list or from another signer.
        if (signer.m_messageDigest.empty()) continue;
        const SignatureHash* hash = SignatureHash::byOid(signer.m_digestAlgOid);
        if (!hash) {
            m_log.LogInfo("Unrecognized sigInfo digest algorithm");
            m_log.LogDataSb("sigInfoDigestAlgOid", signer.m_digestAlgOid);
            fail(kUnknownHash);
            return false;
        }
        choose(*hash);
    }
    return true;
}

bool Pkcs7_SignedData::Verifier::digestContent(_zvDataSource& data) {
    if (!m_digests.read(data, m_log)) return failWith(m_log, "Failed to read the signed data.");
    m_log.LogDataInt64("numBytesDigested", static_cast<int64_t>(m_digests.numBytes()));
    for (const SignatureHash& hash : kHashes) {
        // The table holds hashes that weren't chosen too; they have no digest and are skipped.
        if (!m_log.m_verboseLogging || !m_digests.digest(hash.id)) continue;
        StringBuffer tag(hash.name);
        tag.append("_hash");
        m_log.LogDataHex(tag.getString(), m_digests.digest(hash.id), _zvHash::hashLen(hash.id));
    }
    return true;
}

// A signer without a digest is judged by his signature alone.
bool Pkcs7_SignedData::Verifier::digestMatches(const SignerInfo& signer) const {
    m_log.LogDataSb("signerDigestAlgOid", signer.m_digestAlgOid);
    m_log.LogDataUint32("messageDigestSize", signer.m_messageDigest.getSize());
    // True doesn't let him off: signatureHolds() checks his signature against the content's digest
    // or, if he has signed attributes, demands a message digest among them.
    if (signer.m_messageDigest.empty()) {
        m_log.LogInfo("SignerInfo message digest is empty.");
        return true;
    }
    // Can't be null here, because chooseDigests() has ended the verification for a signer with a
    // digest of an unknown hash.
    const SignatureHash& hash = *SignatureHash::byOid(signer.m_digestAlgOid);
    // There are two ways to match: the digest is that of the data, or the message is a time stamp
    // and the data is what it stamps.
    if (m_digests.equals(hash.id, signer.m_messageDigest) || isTimestampOfData(signer, hash)) return true;
    m_log.LogDataHex("computedHash", m_digests.digest(hash.id), _zvHash::hashLen(hash.id));
    m_log.LogDataHexDb("receivedHash", signer.m_messageDigest);
    return failWith(m_log, hash.sentence("", " message digest does not match.").getString());
}

// The signer has signed a TSTInfo, and that one names the data.
bool Pkcs7_SignedData::Verifier::isTimestampOfData(const SignerInfo& signer, const SignatureHash& hash) const {
    // Two links must hold. For a SHA-256 token of a document, the imprint must be the document's
    // SHA-256, and the signer's message digest the SHA-256 of the TSTInfo. Both links need the
    // same hash: an imprint with SHA-256 under a signer with SHA-512 doesn't match.
    const TstInfo info = m_message.tstInfo();
    const unsigned int digestSize = _zvHash::hashLen(hash.id);
    if (!hash.stampsTime || info.imprintHashId() != hash.id ||
        !info.imprint.contentEquals(m_digests.digest(hash.id), digestSize))
        return false;
    // Has to be computed here, since m_digests holds the digests of the data that was handed in,
    // not of the message's own content.
    Digest ofTstInfo;
    _zvHash::doHash(m_message.m_content.getData2(), m_message.m_content.getSize(), hash.id, ofTstInfo);
    return signer.m_messageDigest.equals2(ofTstInfo, digestSize);
}

void Pkcs7_SignedData::Verifier::verifySigner(int index) {
    LogContextExitor context(m_log, "Signer");
    const SignerInfo& signer = *m_message.signerAt(index);
    ZelvaneX509* cert = getSignerInfoCert(signer.m_cert, m_repository, m_log);
    if (!cert) {
        m_log.LogInfo("Cannot find the signing certificate.");
        // Not a failure yet: verify() sees the gap when it counts the certificates at the end.
        return;
    }
    _zvPublicKey key;
    if (!cert->loadPublicKey(key, m_log)) {
        m_log.LogError("Invalid public key DER.");
        return fail("The public key in a signer's certificate is of an unknown kind.");
    }
    // Comes before the key is put to use, so that one huge key can't cost its work first and be
    // refused later.
    if (!mayCost(key)) return;

    const JsonReport report = m_report.element("signerInfo", index);
    // Recorded before the signature is checked, so the lists also name signers whose signatures
    // turn out wrong. They say who was found, not who verified.
    if (!recordSigner(*cert, signer)) return fail("Memory is short.");
    if (!signatureHolds(signer, key, report))
        fail(
            "A signature doesn't fit its signer's certificate: it or what it signs has been changed, or another key "
            "has made it.");
    // Asked even when the signature has failed, so that both causes reach the log. A fitting key
    // isn't enough: the certificate must also agree with what the signer says of it.
    if (!signer.mayBelongTo(*cert))
        fail("A signer's certificate has been changed or exchanged: it isn't the one that the signature names.");
    const bool needsTimestamps = m_options.validateTimestampTokens();
    // Unsigned attributes are looked at if there are signed ones beside them, or if the options
    // ask for time stamps.
    if (!signer.m_unsignedAttrs || !(signer.m_signedAttrs || needsTimestamps)) return;
    // Stamps are examined and reported even when the options don't ask for them; then a bad one
    // has no effect on the result.
    const bool stampsHold = m_message.processUnsignedAttributes(signer, report, m_options, m_repository, m_log);
    if (needsTimestamps && !stampsHold) fail("The time stamp of a signature isn't valid.");
}

// The key's work is added before the comparison and stays in the total even if the key is refused.
// A total that just reaches the limit still passes.
bool Pkcs7_SignedData::Verifier::mayCost(const _zvPublicKey& key) {
    m_message.m_keyWork += workOf(key);
    m_costsTooMuch = m_message.m_keyWork > InputLimits::kKeyWork;
    return !m_costsTooMuch;
}

bool Pkcs7_SignedData::Verifier::signatureHolds(const SignerInfo& signer, const _zvPublicKey& key,
                                                const JsonReport& report) {
    StringBuffer digestOid(signer.m_pssHashAlg);
    DataBuffer unsignedDigest;
    // A PSS signature holds a salted encoding and not a plain digest, so there is nothing to take
    // out of it beforehand. Its hash is the one in its parameters, and unsignedDigest stays empty.
    if (!signer.isPss() && !signer.unsignSignature(key, digestOid, unsignedDigest, m_log)) {
        m_log.LogInfo("Failed to unsign digest.");
        return false;
    }
    if (key.isDsa() || key.isEcc())
        m_log.LogInfo(key.isDsa() ? "Verifying DSA signature..." : "Verifying ECC signature...");
    m_log.LogDataSb("digestOid", digestOid);

    LogContextExitor context(m_log, signer.m_signedAttrs ? "authenticatedAttributes" : "noAuthenticatedAttributes");
    // Reported before the signature is checked, so an attribute in the report doesn't mean that
    // its signature held.
    for (const BerSlice& element : signer.m_signedAttrs) {
        const CmsAttribute attribute(element);
        if (attribute) reportSignedAttribute(attribute, report.below("authAttr").belowOid(attribute.oid));
    }
    const SignatureHash* hash = SignatureHash::byOid(digestOid);
    // A mask hash that was left out counts as known, since holdsForPss() has its own rule for
    // that.
    const bool isMaskKnown = !signer.m_maskGenHashAlg.getSize() || SignatureHash::byOid(signer.m_maskGenHashAlg);
    if (!hash || !isMaskKnown) {
        m_log.LogError("Unrecognized signature digest OID");
        m_log.LogDataSb("digestOID", digestOid);
        fail(kUnknownHash);
        return false;
    }
    if (!signer.m_signedAttrs) {
        // Ed25519 signs the bytes themselves, and of the content just digests are kept once it has
        // been read.
        if (key.isEd25519())
            return failWith(m_log, "An Ed25519 signature can only be verified with authenticated attributes.");
        // Attributes and content are hashed and signed alike. A signature over somebody's
        // attributes would therefore also fit a message that has those bytes as its content and no
        // attributes of its own.
        if (m_digests.areOfSignedAttributes())
            return failWith(m_log, "The content are the signed attributes of another message.");
        // Null when neither the message's list nor a signer's message digest has named this hash.
        // The data has gone by, so it can't be computed now.
        const unsigned char* digest = m_digests.digest(hash->id);
        if (!digest) return failWith(m_log, "The signer's digest algorithm isn't among those of the message.");
        return SignatureCheck{signer, key, hash->id, digest}.holds(unsignedDigest, m_log);
    }
    // Otherwise nothing, or nothing certain, ties the signature to the content.
    if (!signer.hasOneDigest()) return failWith(m_log, "The authenticated attributes must have one message digest.");
    if (key.isEd25519()) return ed25519Holds(signer, *key.getEd25519Key_careful(), m_log);
    Digest digest;
    // The content is tied in by steps: digestMatches() has compared it with the message digest in
    // the attributes, and the signature covers the hash of those attributes. The two hashes may
    // differ, as one comes from the signer's digest algorithm and the other from the signature.
    signer.hashSignedAttributes(hash->id, digest);
    return SignatureCheck{signer, key, hash->id, digest}.holds(unsignedDigest, m_log);
}

bool Pkcs7_SignedData::Verifier::recordSigner(ZelvaneX509& cert, const SignerInfo& signer) {
    // Both lists must grow together, as one index serves for both. It isn't the signer's index: if
    // the second of three signers has no certificate, entry 1 belongs to the third.
    ExtPtrArray& certs = m_message.m_signerCerts;
    ExtPtrArraySb& times = m_message.m_signerTimes;
    if (!ZelvaneX509Holder::appendNewX509Holder(&cert, certs)) return false;
    if (times.appendString(signer.m_signingTime.getString())) return true;
    // Takes the certificate out again and frees its holder, or the lists would differ in length.
    ZelvaneObject::deleteObject(certs.pop());
    return false;
}

// Stricter than a verification, which can pass over a signer that it doesn't find. True for a
// message without signers; it says nothing about their signatures.
bool Pkcs7_SignedData::canFindSigners(SystemCerts& repository, LogBase& log) const {
    for (int i = 0; i < numSigners(); ++i) {
        if (!getSignerInfoCert(signerAt(i)->m_cert, repository, log)) return false;
    }
    return true;
}

bool Pkcs7_SignedData::verifyCmsSignature(_zvDataSource& data, _clsCades& options, SystemCerts& repository,
                                          LogBase& log) {
    LogContextExitor context(log, "verifySignature");
    // What an earlier run found must go first, because verify() counts these entries and would
    // take old certificates for found signers. m_keyWork stays, so a repeated verification goes on
    // counting.
    m_signerCerts.removeAllObjects();
    m_signerTimes.removeAllObjects();
    forgetTimestamp();
    return Verifier(*this, options, repository, log).verify(data);
}

bool Pkcs7_SignedData::verifyCmsSignedData(_clsCades& options, SystemCerts& repository, LogBase& log) {
    LogContextExitor context(log, "verifyOpaqueSignature");
    _zvMemoryDataSource source;
    // In a detached signature this is empty, so zero bytes are digested; if the digests then don't
    // match, verify() names the lack of content as the cause.
    source.initializeMemSource(reinterpret_cast<const char*>(m_content.getData2()), m_content.getSize());
    return verifyCmsSignature(source, options, repository, log);
}

// ---- Time stamps ----

bool Pkcs7_SignedData::processUnsignedAttributes(const SignerInfo& signer, const JsonReport& report, _clsCades& options,
                                                 SystemCerts& repository, LogBase& log) {
    LogContextExitor context(log, "unauthenticatedAttributes");
    // Stays true when there is no time stamp among the attributes. One bad stamp makes it false
    // for good, though the rest are still examined.
    bool stampsHold = true;
    for (const BerSlice& element : signer.m_unsignedAttrs) {
        const CmsAttribute attribute(element);
        if (!attribute) continue;
        const JsonReport place = report.below("unauthAttr").belowOid(attribute.oid);
        reportUnsignedAttribute(attribute, place);
        // A token is loaded with a path below this attribute's place, so its own stamps fail this
        // comparison: they are reported but not followed.
        if (!attribute.oid.equals(CmsOid::kTimestampToken) || !m_reportPath.equals(kReportPath)) continue;
        if (!validateTimestampToken(attribute.values.first(), signer, place, options, repository, log))
            stampsHold = false;
    }
    return stampsHold;
}

bool Pkcs7_SignedData::validateTimestampToken(const BerSlice& token, const SignerInfo& signer, const JsonReport& report,
                                              _clsCades& options, SystemCerts& repository, LogBase& log) {
    LogContextExitor context(log, "validateTimestampToken");
    // With several stamps m_timestampCms ends up as the last one examined, or null if that one
    // didn't hold.
    forgetTimestamp();
    m_timestampCms = new (std::nothrow) Pkcs7;
    if (!m_timestampCms || !m_timestampCms->loadToken(token, report.below("verify").path(), repository, log)) {
        forgetTimestamp();
        return false;
    }
    // The token goes on from the work done so far, and its total is taken back even if it isn't
    // sound. If it began at zero, a message with many tokens could spend the limit once for each.
    m_timestampCms->setKeyWork(m_keyWork);
    const bool isSound = m_timestampCms->verifyOwnContent(options, repository, log);
    m_keyWork = m_timestampCms->getKeyWork();
    // Read just from a token whose own signature held. It points into the token's content, so it
    // mustn't be used after forgetTimestamp().
    const TstInfo info = isSound ? m_timestampCms->getSignedData()->tstInfo() : TstInfo();
    // The token has to stamp this signer's signature value: a sound token that was made for
    // another signature is refused here.
    const bool validated = info.stamps(signer.m_signature);
    report.putBool("timestampSignatureVerified", validated);
    if (info) reportTstInfo(info, validated, report);
    if (validated) log.LogInfo("imprint hash is correctly equal to the hash of the signature.");
    if (isSound && !validated) log.LogError("imprint hash does not match the hash of the signature.");
    log.LogDataBool("timestampTokenValidated", validated);
    if (!validated) forgetTimestamp();  // its authority has nothing to do with this signature
    return validated;
}
