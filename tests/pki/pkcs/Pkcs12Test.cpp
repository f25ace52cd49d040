/*
 * Tests reading and writing of PKCS #12 files against the openssl tool and against files put
 * together by hand. Pfx is a Pkcs12 with its own log, so a test can load a file, write it again
 * and look up in the log's JSON how the parts were laid out. The small builders nest from bag to
 * content info to whole file, which allows layouts and damage that openssl would not produce. The
 * last test feeds mutated files through the same load and write.
 */
#include "core/base/PasswordRounds.h"
#include "pki/cms/CmsOid.h"
#include "pki/cms/CmsTest.h"
#include "pki/pkcs/Pkcs12.h"
#include "pki/pkcs/Pkcs12Format.h"
#include "pki/pkcs/UnshroudedKey2.h"
#include "support/AnsiCodePage.h"
#include "support/Mutations.h"

using namespace cms;

namespace {

const string kLongPassword(40, 'p');
const char kPlain[] = "-keypbe NONE -certpbe NONE -nomac";

const TestCert& leaf() { return TestCa::shared().ecLeaf(); }

struct Pfx : Pkcs12 {
    bool load(const string& file, const string& password) {
        // The rounds of password hashing are counted against a budget that runs on until the next
        // beginCall. Without this line, a test with many loads could use it up and see good files
        // refused.
        PasswordRounds::beginCall();
        return pkcs12FromDb(Bytes(file), password.c_str(), log);
    }
    string write(const string& password) {
        DataBuffer out;
        pkcs12ToDb(XString(password.c_str()), out, log);
        return str(out);
    }
    // True only if the certificate at this index has a private key and that key matches its public
    // key, so a wrong pairing of keys and certificates counts as a failure too.
    bool hasOwnKey(int index) {
        _zvPublicKey key;
        const Certificate* cert = getPkcs12Cert(index, log);
        return cert && cert->getPrivateKey(key) && cert->x509().isKeyOf(key, log);
    }

    Log log;
};

string dataInfo(const string& content) { return der(0x30, oid(CmsOid::kData) + der(0xA0, der(0x04, content))); }
// A file is version 3 and a data content info holding the list of content infos. The MAC would be
// a third member, and it is optional.
string withoutMac(const string& contentInfos) { return der(0x30, der(0x02, "\3") + dataInfo(der(0x30, contentInfos))); }
string fileOfBags(const string& bags) { return withoutMac(dataInfo(der(0x30, bags))); }
// Goes from the file to its content info, into the [0] wrapper and to the OCTET STRING there,
// whose content is the exact run of bytes that the MAC covers.
string authSafeOf(const string& file) { return contentOf(slice(file).part(1).part(1).first()); }

string bag(const char* type, const string& value, const string& attributes = "") {
    return der(0x30, oid(type) + der(0xA0, value) + (attributes.empty() ? "" : der(0x31, attributes)));
}
string certBag(const string& cert, const string& attributes = "") {
    return bag(kCertBagOid, der(0x30, oid("1.2.840.113549.1.9.22.1") + der(0xA0, der(0x04, cert))), attributes);
}
string keyBag(const TestCert& cert, const string& attributes = "") {
    return bag(kKeyBagOid, openssl("pkcs8 -topk8 -nocrypt -outform DER", cert.keyPem()), attributes);
}

}  // namespace

TEST(Pkcs12Peer, WeReadOpenSsls) {
    // Code page 1252 has no Cyrillic letters, so the first two passwords work only if they aren't
    // converted through it.
    const AnsiCodePage western(1252);
    const struct {
        string password, options, algorithmId;
    } cases[] = {
        {"пароль", "-name Alice", "pbes2"},
        {"пароль", "-legacy", "pbeWithSHAAnd3_KeyTripleDES_CBC"},
        {"", "-legacy -keypbe PBE-SHA1-RC4-128 -certpbe PBE-SHA1-2DES -macalg sha512", "1.2.840.113549.1.12.1.1"},
        {kLongPassword, "-legacy", "pbeWithSHAAnd3_KeyTripleDES_CBC"},
        {"{x7}", "-keypbe NONE -certpbe NONE", "pbeWithSHAAnd3_KeyTripleDES_CBC"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.options);
        const string file = leaf().pfx(c.password, c.options);
        Pfx pfx;
        ASSERT_TRUE(pfx.load(file, c.password)) << pfx.log.text();
        EXPECT_EQ(pfx.get_NumCerts(), 3);
        EXPECT_TRUE(pfx.hasOwnKey(0));
        // The id is that of the key's scheme: in the third case the certificates use another one.
        // The last file encrypts nothing and still gives the Triple DES name. Its password starts
        // like JSON but isn't, and is taken literally.
        EXPECT_EQ(pfx.m_algorithmId.getString(), c.algorithmId);

        // What is written again opens there with the same password.
        const string pem = openssl("pkcs12 -nodes -passin 'pass:" + c.password + "'", pfx.write(c.password));
        EXPECT_NE(pem.find(leaf().pem()), string::npos) << pem;
        EXPECT_NE(pem.find(leaf().keyPem()), string::npos);
        EXPECT_EQ(pem.find("friendlyName: Alice") != string::npos, c.options == "-name Alice");

        // The object still holds the three certificates of the first load. A failed load must
        // leave it empty, not with the old content.
        EXPECT_FALSE(pfx.load(file, "x" + c.password));
        EXPECT_EQ(pfx.get_NumCerts() + pfx.get_NumPrivateKeys(), 0);
    }
}

TEST(Pkcs12Peer, LongPasswordsStayWhole) {
    Pfx pfx;
    // With neither encryption nor MAC in the file, the password plays no part.
    ASSERT_TRUE(pfx.load(leaf().pfx("", kPlain), "any"));
    const string whole = pfx.write(kLongPassword);
    EXPECT_EQ(openssl("pkcs12 -noout -passin pass:" + kLongPassword, whole), "");
    EXPECT_TRUE(pfx.load(whole, kLongPassword + ".NO_TRUNCATE_64"));
    EXPECT_TRUE(pfx.load(pfx.write(kLongPassword + ".NO_TRUNCATE_64"), kLongPassword));
    // This password shares the first 32 characters, which are 64 bytes in UTF-16. It would open
    // the file if either side cut passwords there.
    EXPECT_FALSE(pfx.load(whole, kLongPassword.substr(0, 32) + "other end"));
    // The MAC is gone here, so the encrypted parts themselves must open with the long password.
    // contentOf strips the outer SEQUENCE because withoutMac adds its own.
    EXPECT_TRUE(pfx.load(withoutMac(contentOf(slice(authSafeOf(whole)))), kLongPassword));
}

TEST(Pkcs12Peer, TheOrderOfTheGroups) {
    Pfx pfx;
    // An object with nothing loaded writes no file.
    EXPECT_EQ(pfx.write("pw"), "");
    ASSERT_TRUE(pfx.load(leaf().pfx("", kPlain), ""));
    for (const bool legacy : {false, true}) {
        pfx.log.setUncommonOptions(legacy ? "LegacyOrder" : "");
        Pfx back;
        ASSERT_TRUE(back.load(pfx.write("pw"), "pw"));
        EXPECT_EQ(back.log.json("authenticatedSafe.contentInfo[0].type"), "Data");
        EXPECT_EQ(back.log.json("authenticatedSafe.contentInfo[0].safeBag[0].type"),
                  legacy ? "certBag" : "pkcs8ShroudedKeyBag");
        // By default the key comes first and its certificate is at index 0. In the legacy order
        // the certificates come first, and the one with the key is the last of the three.
        EXPECT_TRUE(back.hasOwnKey(legacy ? 2 : 0));
    }
}

TEST(Pkcs12Peer, PasswordsInJson) {
    // The certificates under the password of the MAC, the key under another.
    Pfx pfx;
    const string certs = partAt(authSafeOf(leaf().pfx("outer")), {0}),
                 key = partAt(authSafeOf(leaf().pfx("inner")), {1});
    const string file = withoutMac(certs + key);
    EXPECT_TRUE(pfx.load(file, R"( {"integrity":"outer","privKeys":"inner"} )"));
    EXPECT_TRUE(pfx.hasOwnKey(0));
    // The key is under "inner", which isn't given, so the whole load fails although the
    // certificates could be opened.
    EXPECT_FALSE(pfx.load(file, R"({"integrity":"outer"})"));
    EXPECT_EQ(pfx.get_NumCerts(), 0);  // no part of it, which could be saved over the whole
    EXPECT_TRUE(pfx.load(file, R"({"integrity":"outer","skipPrivateKeys":"TRUE"})"));
    EXPECT_EQ(pfx.get_NumCerts(), 3);
    EXPECT_EQ(pfx.get_NumPrivateKeys(), 0);

    // Another salt in the MAC data makes the MAC wrong while the encrypted parts stay intact. The
    // MAC decides the result only when an integrity password is given.
    const string badMac = edited(leaf().pfx("pw"), {2, 1}, der(0x04, "salt"));
    EXPECT_FALSE(pfx.load(badMac, R"({"integrity":"pw","privKeys":"pw"})"));
    EXPECT_TRUE(pfx.load(badMac, R"({"privKeys":"pw"})"));
}

TEST(Pkcs12Peer, AnEmptyPasswordAlsoOpensWhatHasNone) {
    Pfx pfx;
    ASSERT_TRUE(pfx.load(leaf().pfx("", kPlain), ""));
    const string plain = leaf().pfx("", kPlain);
    Pkcs12Mac mac;
    DataBuffer digest;
    // A null password is hashed as no bytes at all, while an empty one still has its two-byte
    // terminator, so the two give different MACs.
    ASSERT_TRUE(mac.compute(Pkcs7_EncryptedData::Password(nullptr), Bytes(authSafeOf(plain)), digest, pfx.log));
    // The salt is empty and the iteration count is left out, which the standard defines as 1. The
    // digest has to be computed with the same values.
    const string macData =
        der(0x30, der(0x30, der(0x30, oid("1.3.14.3.2.26")) + der(0x04, str(digest))) + der(0x04, ""));
    const string file = der(0x30, contentOf(slice(plain)) + macData);
    EXPECT_TRUE(pfx.load(file, ""));
    EXPECT_TRUE(pfx.log.has("Retry with NULL password"));
    EXPECT_FALSE(pfx.load(file, "x"));
}

TEST(Pkcs12Peer, BagsOfOtherWriters) {
    const TestCert& second = TestCa::shared().rsaLeaf();
    // Both certificates and both keys carry this same id, so the id can't tell which key belongs
    // where. The pairs have to be found by comparing public keys.
    const string sameId = der(0x30, oid("1.2.840.113549.1.9.21") + der(0x31, der(0x04, fromHex("01000000"))));
    const string unknown = der(0x30, oid("1.2.3") + der(0x31, der(0x04, "kept")));
    Pfx pfx;
    ASSERT_TRUE(pfx.load(fileOfBags(certBag(leaf().der(), sameId + unknown) + certBag(second.der(), sameId) +
                                    keyBag(leaf(), sameId) + keyBag(second, sameId)),
                         ""));
    EXPECT_TRUE(pfx.hasOwnKey(0));
    EXPECT_TRUE(pfx.hasOwnKey(1));
    EXPECT_EQ(pfx.log.json("authenticatedSafe.contentInfo[0].safeBag[0].attrs.localKeyId"), "16777216");
    // An attribute with an unknown OID must survive loading and writing: the four bytes are "kept"
    // in hex.
    EXPECT_NE(openssl("pkcs12 -nokeys -passin pass:", pfx.write("")).find("1.2.3: 6B 65 70 74"), string::npos);

    // A certificate that can't be parsed is passed over, but a broken key bag fails the whole
    // load. A bare certificate in DER is accepted in place of a PKCS #12 file.
    EXPECT_TRUE(pfx.load(fileOfBags(certBag("junk") + certBag(leaf().der())), ""));
    EXPECT_FALSE(pfx.load(fileOfBags(bag(kKeyBagOid, der(0x30, "")) + certBag(leaf().der())), ""));
    EXPECT_TRUE(pfx.load(leaf().der(), "any"));
    EXPECT_EQ(pfx.get_NumCerts(), 1);

    // The iteration count is 2147483647. It has to be refused before the derivation starts, or the
    // test would hardly end.
    const string endless =
        der(0x30, oid(kPkcs12TripleDesOid) + der(0x30, der(0x04, "saltsalt") + der(0x02, fromHex("7fffffff"))));
    EXPECT_FALSE(pfx.load(fileOfBags(bag(kShroudedKeyBagOid, der(0x30, endless + der(0x04, "8 bytes.")))), ""));
}

TEST(SlowPkcs12Peer, SurvivesMutation) {
    // Without a MAC, damaged content may still load, so nothing is expected of the result. Writing
    // it again takes whatever was loaded through the encoder as well. The -noiter option keeps
    // each load cheap.
    Mutations(5000).of({leaf().pfx("pw", "-name n -CSP c -keypbe NONE -certpbe NONE -nomac"),
                        leaf().pfx("pw", "-nomac -noiter -legacy"), leaf().pfx("pw", "-nomac -noiter")},
                       [](const string& file) {
                           Pfx pfx;
                           if (pfx.load(file, "pw")) pfx.write("");
                       });
    // Under a MAC, what loads is what was written.
    Mutations(2500).of({leaf().pfx("pw", "-noiter -nomaciter")}, [](const string& file) {
        Pfx pfx;
        EXPECT_TRUE(!pfx.load(file, "pw") || (pfx.get_NumCerts() == 3 && pfx.hasOwnKey(0))) << toHex(file);
    });
}
