/*
 * Checks how the attributes of a safe bag pass between PEM text, DER and a cloned key, and how an
 * algorithm identifier carries cipher settings to its reader. pemOf and derOf turn one
 * SafeBagAttributes into its two output forms, so a test can set it once and compare both with
 * exact text or bytes. The cipher test writes DER from one object and loads it into a second, so
 * nothing but the encoding passes between them.
 */
#include "asn1/Asn1Build.h"
#include "core/log/LogNull.h"
#include "core/strings/StringPair.h"
#include "crypto/cipher/_zvCrypt.h"
#include "pki/keys/KeyTest.h"
#include "pki/pkcs/AlgorithmIdentifier.h"
#include "pki/pkcs/SafeBagAttributes.h"
#include "pki/pkcs/UnshroudedKey2.h"

namespace {

std::string pemOf(const SafeBagAttributes& attributes) {
    LogNull log;
    StringBuffer text;
    EXPECT_TRUE(attributes.exportPemBagAttributes(text, log));
    return text.getString();
}

std::string derOf(const SafeBagAttributes& attributes) {
    LogNull log;
    Bytes der;
    Asn1* set = Asn1::newSet();
    EXPECT_TRUE(attributes.addSafeBagAttrsToAsn(set, log));
    EXPECT_TRUE(encodeAndRelease(set, der, log));
    return der.str();
}

TEST(SafeBagAttributes, FromPemToPemAndDer) {
    const std::string lines =
        "Bag Attributes\r\n    localKeyID: 01 00\r\n    friendlyName: я: b\r\n"
        "    Microsoft Local Key set: <No Values>\r\n    1.2.3: A2 03\r\n";
    LogNull log;
    SafeBagAttributes attributes;
    // The extra lines must not show up in the exported text. The CSP name is kept but comes out in
    // the DER only, the name that is no dotted OID is dropped without failing the call, and 1.2.4
    // stands under Key Attributes, which are not the bag's.
    ASSERT_TRUE(attributes.setBagAttributes(
        (lines + " Microsoft CSP Name: P\n 1.2</oid><x>: 01\nKey Attributes\n 1.2.4: 10\n-----BEGIN").c_str(), log));
    EXPECT_EQ(pemOf(attributes), lines);
    // The outer length 5a is 90, the sum of five attributes of 25, 19, 19, 15 and 12 bytes. The
    // friendly name is cut from its label at the first colon, so its own colon survives in the
    // four UTF-16 units. <No Values> becomes an empty SET, 3100.
    EXPECT_EQ(toHex(derOf(attributes)), toHex(fromHex("315a 3017 06092a864886f70d010914 310a 1e08044f003a00200062"
                                                      "3011 06092b0601040182371101 3104 1e020050"
                                                      "3011 06092a864886f70d010915 3104 04020100"
                                                      "300d 06092b0601040182371102 3100 300a 06022a03 3104 0402a203")));
    Text value;
    // The lookup ignores case and gives the id as a big-endian number: 01 00 is 1 * 256 + 0.
    EXPECT_TRUE(attributes.getSafeBagAttribute(Text("LOCALKEYID"), value, log));
    EXPECT_EQ(value.str(), "256");
    EXPECT_FALSE(attributes.setBagAttributes("Bag Attributes: <No Attributes>\n-----BEGIN", log));
}

TEST(SafeBagAttributes, NamesBringNoBlocksIntoPem) {
    SafeBagAttributes attributes;
    attributes.friendlyName.append("a--b\n-----BEGIN CERTIFICATE-----");
    // The line break and the five dashes after it become six underscores and the closing dashes
    // five, so no line of the export can pass for a PEM boundary. The two dashes in a--b stay.
    EXPECT_EQ(pemOf(attributes), "Bag Attributes\r\n    friendlyName: a--b______BEGIN CERTIFICATE_____\r\n");
}

TEST(SafeBagAttributes, EnhancedKeyUsageReplacesItself) {
    LogNull log;
    SafeBagAttributes attributes;
    // The second call replaces codeSigning instead of adding to it. Names match in either case,
    // and the empty and the unknown entry are skipped while the call still succeeds.
    for (const char* usages : {"codeSigning", "SERVERAUTH,,1.2.3.4,bogus"})
        ASSERT_TRUE(attributes.setSafeBagAttribute(Text("enhancedKeyUsage"), Text(usages), Text(), log));
    const std::string usages = fromHex("300f 06082b06010505070301 06032a0304");
    EXPECT_EQ(derOf(attributes), fromHex("3123 3021 060a2b060104018237110309 3113 0411") + usages);
    ExtPtrArray pairs;
    pairs.m_ownsObjects = true;
    ASSERT_TRUE(SafeBagAttributes::decodedEnhancedKeyUsage(Bytes(usages), pairs, log));
    ASSERT_EQ(pairs.getSize(), 2);
    EXPECT_STREQ(static_cast<StringPair*>(pairs.elementAt(0))->getValue(), "serverAuth");
    EXPECT_STREQ(static_cast<StringPair*>(pairs.elementAt(1))->getValue(), "1.2.3.4");
}

TEST(UnshroudedKey, CloneHasTheAttributes) {
    LogNull log;
    UnshroudedKey2 entry;
    // Without a key there is nothing to derive an id from, so the call fails.
    EXPECT_FALSE(entry.generateLocalKeyId(log));
    ASSERT_TRUE(entry.key.loadAnyDer(Bytes(kEdPkcs8), log));
    ASSERT_TRUE(entry.generateLocalKeyId(log));
    const std::unique_ptr<UnshroudedKey2> clone(entry.cloneUnshroudedKey());
    // Loading a key clears the attributes of the entry. The clone still has its 16-byte id
    // afterwards, which shows that it holds a copy and doesn't share them.
    ASSERT_TRUE(entry.key.loadAnyDer(Bytes(kEdPkcs8), log));
    EXPECT_FALSE(entry.key.getBagAttrs().hasSafeBagAttrs());
    EXPECT_EQ(clone->key.getBagAttrs().localKeyId.getSize(), 16u);
}

// What the writer encrypts with is what a reader of the identifier decrypts with.
TEST(AlgorithmIdentifier, ContentCiphersComeBack) {
    // Key sizes are rounded to what the cipher can have: AES 129 goes up to 192, RC2 100 up to
    // 128, and RC2 256 down to 128. DES with 56 bits turns into Triple DES, written as 192 bits
    // with parity and read as 168 without.
    const struct {
        int cipher, asked, written, read;
    } cases[] = {
        {_zvCrypt::kAes, 129, 192, 192}, {_zvCrypt::kDes, 40, 40, 40},    {_zvCrypt::kDes, 56, 192, 168},
        {_zvCrypt::kRc2, 40, 40, 40},    {_zvCrypt::kRc2, 100, 128, 128}, {_zvCrypt::kRc2, 256, 128, 128},
    };
    LogNull log;
    for (const auto& c : cases) {
        AlgorithmIdentifier written, read;
        Bytes der;
        ASSERT_TRUE(written.fillAlgorithmIdentifier(c.cipher, c.asked, log));
        EXPECT_EQ(written.m_keyBits, c.written);
        ASSERT_TRUE(encodeAndRelease(written.generateEncryptAsn(log), der, log));
        ASSERT_TRUE(read.loadAlgIdDer(der.getData2(), der.getSize(), log));
        _zvSymSettings settings;
        const std::unique_ptr<_zvCrypt> crypt(read.getByAlgorithmIdentifier(settings, false, log));
        ASSERT_TRUE(crypt);
        EXPECT_EQ(settings.m_keyLength, c.read);
        EXPECT_EQ(written.m_iv.getSize(), crypt->m_blockSize);
        // Only the first block is compared, so the buffer in the settings may be longer than the
        // IV.
        EXPECT_TRUE(settings.m_iv.beginsWith(written.m_iv.getData2(), static_cast<int>(crypt->m_blockSize)));
    }
}

TEST(AlgorithmIdentifier, OaepFieldsGoByTheirTags) {
    // Field [0], the hash, is absent, so [1] comes first, and a reader going by position would
    // take the mask hash for it. The absent hash falls back to SHA-1, id 1, while the mask
    // generation names SHA-256, id 7.
    const std::string der = fromHex(
        "303a 06092a864886f70d010107 302d a11a 3018 06092a864886f70d010108 300b 0609608648016503040201"
        "a20f 300d 06082a864886f70d0101 04014c");
    LogNull log;
    AlgorithmIdentifier algorithm;
    ASSERT_TRUE(algorithm.loadAlgIdDer(bytesOf(der), static_cast<unsigned int>(der.size()), log));
    EXPECT_EQ(algorithm.m_paddingHashId, 1);
    EXPECT_EQ(algorithm.m_mgfHashId, 7);
    EXPECT_EQ(toHex(algorithm.m_oaepLabel), "4c");
}

}  // namespace
