#include "pki/cert/ClsCsr.h"
#include "pki/crypt/CryptTest.h"
#include "pki/keys/ClsPrivateKey.h"
#include "pki/keys/ClsPublicKey.h"
#include "support/Mutations.h"

namespace {

using Csr = Held<ClsCsr>;

string peerSays(const string& arguments) {
    string said;
    runCommand("openssl " + arguments + " 2>&1", &said);
    return said;
}

string newKey(const string& algorithm) { return peerSays("genpkey -algorithm " + algorithm); }
string newEcKey(const string& curve) { return newKey("EC -pkeyopt ec_paramgen_curve:" + curve); }

string generate(const Csr& csr, const string& keyPem) {
    const Held<ClsPrivateKey> key;
    XString pem;
    return key->LoadPem(Text(keyPem)) && csr->GenCsrPem(*key, pem) ? pem.getUtf8() : "failed";
}

void expectPeerReads(const string& pem, std::initializer_list<const char*> parts) {
    const TempDir dir;
    const string said = peerSays("req -verify -text -noout -nameopt sep_comma_plus_space -in " + dir.write("csr", pem));
    EXPECT_NE(said.find("verify OK"), string::npos) << said;
    for (const char* part : parts) EXPECT_NE(said.find(part), string::npos) << part << " in " << said;
}

}  // namespace

TEST(RequestPeer, VerifiesEachKindOfSignature) {
    const string rsa = TestCa::shared().rsaLeaf().keyPem();
    const struct {
        string key;
        const char* hash;
        bool pss;
        const char* shown;
    } cases[] = {{rsa, "SHA2-256", false, "sha256WithRSA"},
                 {rsa, "SHA1", false, "sha1WithRSA"},
                 {rsa, "none", false, "sha256WithRSA"},
                 {rsa, "SHA256", true, "Salt Length: 0xDE"},
                 {rsa, "SHA384", true, "Salt Length: 0xCE"},
                 {newEcKey("secp256k1"), "SHA1", true, "ecdsa-with-SHA256"},
                 {newEcKey("P-256"), "none", false, "ecdsa-with-SHA256"},
                 {newEcKey("P-384"), "SHA512", false, "ecdsa-with-SHA512"},
                 {newKey("ED25519"), "SHA256", false, "ED25519"}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.shown);
        const Csr csr;
        csr->put_CommonName("a"_x);
        csr->put_HashAlgorithm(Text(c.hash));
        csr->put_PssPadding(c.pss);
        const string pem = generate(csr, c.key);
        EXPECT_EQ(pem.find("-----BEGIN CERTIFICATE REQUEST-----\r\n"), 0u);
        expectPeerReads(pem, {c.shown});
        EXPECT_TRUE(csr->VerifyCsr());
        csr->put_CommonName("b"_x);
        EXPECT_FALSE(csr->VerifyCsr());
        csr->put_HashAlgorithm("sha265"_x);
        EXPECT_EQ(generate(csr, c.key) == "failed", string(c.shown) != "ED25519");
    }
}

TEST(RequestPeer, ReadsSubjectAndNames) {
    const string key = newEcKey("P-256");
    const Csr csr;
    csr->put_CommonName("old"_x);
    csr->put_Company("gone"_x);
    csr->put_Country("US "_x);
    csr->put_CommonName("a&b"_x);
    csr->put_Company("  "_x);
    EXPECT_TRUE(csr->SetSubjectField("2.5.4.11"_x, "R&D_1*@"_x, "printable"_x));
    EXPECT_FALSE(csr->SetSubjectField("no identifier"_x, "a"_x, ""_x));
    EXPECT_FALSE(csr->SetSubjectField("1.2.840.113549.1.9.1"_x, "j\xC3\xB6rg@a.test"_x, "IA5String"_x));
    for (const auto& [type, value] : {std::pair{" DNSName ", "a.test."},
                                      {"ipAddress", "10.0.0.01"},
                                      {"rfc822Name", "u@a.test"},
                                      {"uniformResourceIdentifier", "urn:a"},
                                      {"registeredId", "1.2.3.4"},
                                      {"directoryName", "CN=d"}})
        csr->AddSan(Text(type), Text(value));
    const string pem = generate(csr, key);
    expectPeerReads(
        pem, {"Subject: CN=a&b, C=US, OU=R&D_1*@\n",
              "DNS:a.test, IP Address:10.0.0.1, email:u@a.test, URI:urn:a, Registered ID:1.2.3.4, DirName:/CN=d"});
    XString names;
    EXPECT_TRUE(csr->LoadCsrPem(Text(pem)));
    EXPECT_TRUE(csr->GetSubjectField("2.5.29.17"_x, names));
    EXPECT_STREQ(names.getUtf8(), "a.test,10.0.0.1,u@a.test,urn:a,1.2.3.4");

    for (const auto& [type, value] : {std::pair{"ipaddress", "10.0.0"},
                                      {"ipaddress", "10.0.0.256"},
                                      {"ipaddress", "1.2.3.4.5"},
                                      {"dnsName", "größer.test"},
                                      {"dnsName", "a.test, b.test"},
                                      {"dnsName", "https://a.test/"},
                                      {"dnsName", "a.test:443"},
                                      {"dnsName", "a..test"},
                                      {"dnsName", ""},
                                      {"rfc822Name", "a.test"},
                                      {"uri", "a.test"},
                                      {"domain", "a.test"},
                                      {"othername", "a"}}) {
        const Csr bad;
        bad->AddSan(Text(type), Text(value));
        EXPECT_EQ(generate(bad, key), "failed") << value;
        EXPECT_EQ(bad.logged("Invalid IPv4 SAN address"), !strcmp(type, "ipaddress")) << value;
    }
    const Csr abroad;
    abroad->AddSan("dnsName"_x, " *.a-b.test "_x);
    abroad->put_Country("Deutschland"_x);
    EXPECT_EQ(generate(abroad, key), "failed");
    abroad->put_Country("de"_x);
    abroad->put_EmailAddress("jö@a.test"_x);
    EXPECT_EQ(generate(abroad, key), "failed");
    abroad->put_EmailAddress(""_x);
    expectPeerReads(generate(abroad, key), {"C=de", "DNS:*.a-b.test\n"});
}

TEST(RequestPeer, ItsRequestKeepsWhatIsNotChanged) {
    const TempDir dir;
    const string key = newEcKey("brainpoolP256r1"),
                 request = "req -new -key " + dir.write("key", key) +
                           " -addext keyUsage=digitalSignature -addext subjectAltName=critical,DNS:a.test,DNS:b.test";
    const Csr csr;
    XString text;
    csr->AddSan("dnsName"_x, "forgotten.test"_x);
    ASSERT_TRUE(csr->LoadCsrPem(Text(peerSays(request + " -newhdr -subj /CN=a"))));
    EXPECT_TRUE(csr->GetSubjectField("2.5.29.17"_x, text));
    EXPECT_STREQ(text.getUtf8(), "a.test,b.test");

    const string config = dir.write("config",
                                    "[req]\nprompt=no\nstring_mask=nombstr\ndistinguished_name=dn\nattributes=a\n[dn]"
                                    "\nCN=a_b\n[a]\nchallengePassword=word\n");
    const string pem = peerSays(request + " -config " + config);
    ASSERT_TRUE(csr->LoadCsrPem(Text(pem)));
    EXPECT_FALSE(csr->LoadCsrPem(Text(key)));
    csr->get_CommonName(text);
    EXPECT_STREQ(text.getUtf8(), "a_b");
    EXPECT_TRUE(csr->VerifyCsr());
    EXPECT_TRUE(csr->GetPublicKey(*Held<ClsPublicKey>()));
    csr->AddSan("dnsName"_x, "a.test"_x);
    csr->AddSan("dnsName"_x, "c.test"_x);
    for (int i = 0; i < 2; ++i)
        expectPeerReads(generate(csr, key), {":word", "Digital Signature", "  DNS:b.test, DNS:a.test, DNS:c.test\n"});

    const auto asPem = [](const string& der) {
        StringBuffer base64;
        Bytes(der).encodeDB("base64_mime", base64);
        return Text("-----BEGIN CERTIFICATE REQUEST-----\n" + string(base64.getString()) +
                    "\n-----END CERTIFICATE REQUEST-----\n");
    };
    const string der = openssl("req -outform DER", pem);
    EXPECT_FALSE(csr->LoadCsrPem(asPem(der.substr(0, 99))));
    EXPECT_TRUE(csr.logged("Failed to decode DER."));
    EXPECT_FALSE(csr->LoadCsrPem(asPem(openssl("ec -outform DER", key))));
    EXPECT_FALSE(csr.logged("Failed to decode DER."));
    string forged = der;
    forged[forged.find("a_b")] = 'b';
    ASSERT_TRUE(csr->LoadCsrPem(asPem(forged)));
    EXPECT_FALSE(csr->VerifyCsr());
    const string signedPart = cms::partAt(der, {0});
    Mutations(300).of({der}, [&](const string& damaged) {
        if (!csr->LoadCsrPem(asPem(damaged))) return;
        EXPECT_TRUE(!csr->VerifyCsr() || damaged.find(signedPart) != string::npos);
        csr->GetSubjectField("2.5.29.17"_x, text);
        csr->put_CommonName("b"_x);
        generate(csr, key);
    });
}
