/*
 * Turns the certificates and keys of a Pkcs12 into the bytes of one password-protected store.
 * Writer first settles one encryption algorithm, because the key bags and the encrypted group both
 * need it, then builds a group of certificate bags and a group of key bags. These are joined in
 * the output buffer, the MAC is taken over exactly those bytes, and only then does the outer
 * structure go around them. Methods that build ASN.1 hand back a node, or null after a failure.
 */
#include "asn1/Asn1Build.h"
#include "core/base/CritSecExitor.h"
#include "core/log/LogContextExitor.h"
#include "core/strings/names/Spelling.h"
#include "crypto/random/ZelvaneRand.h"
#include "pki/cms/CmsOid.h"
#include "pki/cms/DerFrame.h"
#include "pki/cms/Pkcs7_Data.h"
#include "pki/pkcs/AlgorithmIdentifier.h"
#include "pki/pkcs/PbeSchemes.h"
#include "pki/pkcs/Pkcs12.h"
#include "pki/pkcs/Pkcs12Format.h"
#include "pki/pkcs/UnshroudedKey2.h"
#include "pki/x509/Certificate.h"
#include "pki/x509/ZelvaneX509.h"

// The encryption and the MAC share this count, and both write it into the store, so a reader takes
// it from there.
static constexpr int kIterations = 2000;

// Keeps references to the contents and the log, so both must outlive it; pkcs12ToDb makes one as a
// temporary for a single write.
class Pkcs12::Writer {
  public:
    Writer(const Pkcs12& contents, const XString& password, LogBase& log)
        : m_contents(contents),
          m_log(log),
          m_password(password.getUtf8()),
          m_legacyOrder(log.hasOption("LegacyOrder")) {
        // Done once, before anything uses the password, so that the encryption and the MAC work
        // from the same text.
        removeNoTruncateSuffix(m_password.text);
    }

    bool write(DataBuffer& out);

  private:
    bool chooseAlgorithm();
    bool writeAuthenticatedSafe(DataBuffer& out);
    bool writeCertSafeContents(DataBuffer& out) const;
    bool writePrivateKeySafeContents(DataBuffer& out);
    Asn1* makeCertSafeBag(const Certificate& cert) const;
    Asn1* makePrivateKeySafeBag(const _zvPublicKey& key);
    Asn1* attributeSet(const SafeBagAttributes& attributes) const;
    Asn1* macData(const DataBuffer& authSafe) const;

    const Pkcs12& m_contents;
    LogBase& m_log;
    Pkcs7_EncryptedData::Password m_password;
    const bool m_legacyOrder;
    AlgorithmIdentifier m_algorithm;  // one for all that is encrypted
};

// A store with keys but no certificate is refused. After a failure out is empty, even if write had
// already put part of the structure there.
bool Pkcs12::pkcs12ToDb(const XString& password, DataBuffer& out, LogBase& log) const {
    LogContextExitor context(log, "pkcs12ToDb");
    out.clear();
    if (get_NumCerts() == 0) return failWith(log, "No certificates are contained within this PKCS12.");
    if (Writer(*this, password, log).write(out)) return true;
    out.clear();
    return false;
}

bool Pkcs12::Writer::write(DataBuffer& out) {
    if (!chooseAlgorithm()) return false;
    if (!writeAuthenticatedSafe(out)) return failWith(m_log, "Failed to write AuthenticatedSafe");
    // Must come before the frame changes out: the MAC covers the AuthenticatedSafe alone, without
    // the headers that are about to go around it.
    Asn1* mac = macData(out);
    DerFrame frame(out);
    // Works from the inside out: the octet string, the ContentInfo around it, then version 3 in
    // front and the MAC behind, all within one SEQUENCE.
    frame.wrapOctets(false).wrapContentInfo(CmsOid::kData).prepend(Asn1::newInteger(3)).append(mac);
    return frame.wrap(BerSlice::kSequence).finish();
}

bool Pkcs12::Writer::chooseAlgorithm() {
    constexpr unsigned int kSaltSize = 8, kLongestIv = 16;
    DataBuffer salt, iv;
    if (!ZelvaneRand::randomBytes2(kSaltSize, salt, m_log)) return false;
    const StringBuffer& name = m_contents.m_algorithmId;
    const bool isPbes2 = name.containsSubstringNoCase("pbes2");
    // The usual parts of a scheme's name are taken off and the rest is looked up. From
    // "pbeWithSHAAnd3_KeyTripleDES_CBC" that leaves the triple DES word. "sha1" goes before "sha",
    // which would otherwise leave a stray 1.
    Spelling cipher(name.getString());
    for (const char* part : {"pbe", "with", "sha1", "sha", "and", "3key", "cbc"}) cipher.take(part);
    static constexpr Spelling::Word kTripleDes[] = {{"", 1}, {"3des", 1}, {"tripledes", 1}, {"desede", 1}};
    // The older schemes of loaded files, which go by their identifiers, are replaced by the strongest of them.
    if (!isPbes2 && !cipher.find(kTripleDes, 0) && !PbeScheme::byOid(name.getString())) {
        m_log.LogDataSb("algorithmId", name);
        return failWith(m_log, "There is no such AlgorithmId. It is \"pbes2\" or \"pbeWithSHAAnd3_KeyTripleDES_CBC\".");
    }
    // Old systems import nothing stronger, so this is the default. The MAC always has SHA-1 for the same reason.
    if (!isPbes2) return m_algorithm.setPbeAlgorithm(kPkcs12TripleDesOid, salt.getData2(), kSaltSize, kIterations);
    // The IV is drawn at the longest size, 16 bytes, since the cipher is known here only by its
    // name.
    return ZelvaneRand::randomBytes2(kLongestIv, iv, m_log) &&
           m_algorithm.setPbes2Algorithm(m_contents.m_pbes2CryptAlg, m_contents.m_pbes2HmacAlg, iv, salt, kIterations);
}

// Has a salt of its own, apart from that of the encryption. Answers null if the random bytes, the
// MAC or the hash identifier fail.
Asn1* Pkcs12::Writer::macData(const DataBuffer& authSafe) const {
    constexpr unsigned int kSaltSize = 20;
    Pkcs12Mac mac;
    mac.iterations = kIterations;
    DataBuffer digest;
    AlgorithmIdentifier hash;
    if (!ZelvaneRand::randomBytes2(kSaltSize, mac.salt, m_log) || !mac.compute(m_password, authSafe, digest, m_log) ||
        !hash.setHashAlgorithm(mac.hashId))
        return nullptr;
    // A reader repeats the computation from these fields, so the salt and the count must be those
    // that compute has used.
    return sequenceOf({sequenceOf({hash.generateDigestAsn(false), octetsOf(digest)}), octetsOf(mac.salt),
                       Asn1::newInteger(kIterations)});
}

// One group of bags stands as it is, and the other behind it, encrypted. A group without bags is left out.
bool Pkcs12::Writer::writeAuthenticatedSafe(DataBuffer& out) {
    LogContextExitor context(m_log, "writeAuthenticatedSafe");
    DataBuffer certs, keys, encrypted;
    if (!writeCertSafeContents(certs)) return failWith(m_log, "Failed to create certificate SafeContents");
    if (!writePrivateKeySafeContents(keys)) return failWith(m_log, "Failed to create private key SafeContents");
    // Keys are already encrypted one by one in their bags, so by default their group can stay
    // plain while the certificates are hidden. LegacyOrder swaps the two, and the keys are then
    // encrypted twice.
    DataBuffer& plain = m_legacyOrder ? certs : keys;
    const DataBuffer& hidden = m_legacyOrder ? keys : certs;
    // createPkcs7Data wraps plain in place. Without private keys and in the default order, plain
    // is empty and the encrypted certificates stand alone.
    return (plain.empty() || Pkcs7_Data::createPkcs7Data(plain)) &&
           (hidden.empty() ||
            Pkcs7_EncryptedData::createPkcs7EncryptedData(m_password, m_algorithm, hidden, encrypted, m_log)) &&
           DerFrame(out).append(plain).append(encrypted).wrap(BerSlice::kSequence).finish();
}

bool Pkcs12::Writer::writeCertSafeContents(DataBuffer& out) const {
    LogContextExitor context(m_log, "writeCertSafeContents");
    DerFrame frame(out);
    const int count = m_contents.get_NumCerts();
    // LegacyOrder runs backwards: of three certificates, it writes number 2, then 1, then 0.
    for (int i = 0; i < count; ++i)
        frame.append(makeCertSafeBag(*m_contents.getPkcs12Cert(m_legacyOrder ? count - 1 - i : i, m_log)));
    return frame.wrap(BerSlice::kSequence).finish() || failWith(m_log, "Failed to create cert SafeBag");
}

bool Pkcs12::Writer::writePrivateKeySafeContents(DataBuffer& out) {
    LogContextExitor context(m_log, "writePrivateKeySafeContents");
    const int count = m_contents.get_NumPrivateKeys();
    m_log.LogDataLong("numPrivateKeySafeBags", count);
    DerFrame frame(out);
    for (int i = 0; i < count; ++i)
        frame.append(makePrivateKeySafeBag(m_contents.getUnshroudedKey_doNotDelete(i)->key));
    // Without keys out stays empty rather than holding an empty SEQUENCE, which is how
    // writeAuthenticatedSafe knows to leave the group out.
    return count == 0 || frame.wrap(BerSlice::kSequence).finish();
}

// The caller gets the reference to the new set. If the attributes can't be added, it is given back
// here and the answer is null.
Asn1* Pkcs12::Writer::attributeSet(const SafeBagAttributes& attributes) const {
    Asn1* set = Asn1::newSet();
    if (!set || attributes.addSafeBagAttrsToAsn(set, m_log)) return set;
    set->decRefCount();
    return nullptr;
}

Asn1* Pkcs12::Writer::makeCertSafeBag(const Certificate& cert) const {
    constexpr char kX509CertificateOid[] = "1.2.840.113549.1.9.22.1";
    // The inner [0] holds the certificate's DER as an octet string beside its type; the outer [0]
    // makes the pair the value of the bag.
    Asn1* value =
        taggedOf(0, {sequenceOf({Asn1::newOid(kX509CertificateOid), taggedOf(0, {octetsOf(cert.x509().der())})})});
    // Held until the bag is built, so the test for attributes and their reading fall under one
    // lock.
    CritSecExitor lock(&cert);
    if (!cert.m_bagAttrs.hasSafeBagAttrs()) return sequenceOf({Asn1::newOid(kCertBagOid), value});
    return sequenceOf({Asn1::newOid(kCertBagOid), value, attributeSet(cert.m_bagAttrs)});
}

Asn1* Pkcs12::Writer::makePrivateKeySafeBag(const _zvPublicKey& key) {
    LogContextExitor context(m_log, "makePrivateKeySafeBag");
    DataBuffer der, encrypted;
    if (!key.toPrivKeyDer(false, der, m_log)) {
        m_log.LogError("Failed to create PKCS8 formatted private key.");
        return nullptr;
    }
    // Needs the algorithm that chooseAlgorithm has set.
    if (!Pkcs7_EncryptedData::passwordEncryptData(m_algorithm, der, m_password, encrypted, m_log)) {
        m_log.LogError("Failed to encrypt PKCS8 private key.");
        return nullptr;
    }
    // The algorithm's parameters go in front of the ciphertext, taken from the same m_algorithm
    // that has just encrypted it.
    return sequenceOf({Asn1::newOid(kShroudedKeyBagOid),
                       taggedOf(0, {sequenceOf({m_algorithm.generateEncryptAsn(m_log), octetsOf(encrypted)})}),
                       attributeSet(key.getBagAttrs())});
}
