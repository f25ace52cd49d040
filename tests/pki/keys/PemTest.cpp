#include "peers/TestCa.h"
#include "pki/cert/ClsCert.h"
#include "pki/cert/ClsCertChain.h"
#include "pki/keys/ClsPem.h"
#include "pki/keys/ClsPrivateKey.h"
#include "pki/keys/KeyTest.h"
#include "pki/keys/PemCoder.h"

namespace {

const std::string kKey = pemBlock("PRIVATE KEY", kEdPkcs8);
const std::string kKeyBase64 = "MC4CAQAwBQYDK2VwBCIEIJ1hsZ3v/VpguoRK9JLsLMREScVpezJpGXA7rAMcrn9g";

std::string countsOf(const ClsPem& pem) {
    std::string counts;
    for (int n :
         {pem.get_NumPrivateKeys(), pem.get_NumPublicKeys(), pem.get_NumCerts(), pem.get_NumCsrs(), pem.get_NumCrls()})
        counts += std::to_string(n);
    return counts;
}

std::string occurrences(const std::string& text, const std::string& part) {
    int count = 0;
    for (size_t at = 0; (at = text.find(part, at)) != text.npos; ++at) ++count;
    return std::to_string(count);
}

TEST(Pem, BlocksAndWhatIsWrongWithThem) {
    const std::string publicKey = pemBlock("PUBLIC KEY", fromHex("302a300506032b6570032100" + kEdPublic));
    const struct {
        std::string text;
        bool ok;
        const char* counts;  // private keys, public keys, certificates, requests, lists
    } cases[] = {
        {"", false, "00000"},
        {kKeyBase64, true, "10000"},
        {"---- BEGIN private key ----\n" + kKeyBase64 + "\n-----END X-----" + publicKey, true, "11000"},
        {"-----BEGIN PRIVATE KEY-----" + kKeyBase64 + "-----END PRIVATE KEY-----", true, "10000"},
        {replaced(kKey, "\n", "\nComment: mine\n\n"), true, "10000"},
        {pemBlock("NEW CERTIFICATE REQUEST", "a") + pemBlock("X509 CRL", "b") + pemBlock("CERTIFICATE REQUEST", "c"),
         true, "00011"},
        {pemBlock("PRIVATE KEY", "junk") + publicKey, false, "01000"},
        {"-----BEGIN CERTIFICATE-----\n", false, "00000"},
        {kKey + "-----BEGIN CERTIFICATE-----\nAAAA", true, "10000"},
        {replaced(kKey, "KEY-----\n", "KEY ") + publicKey, false, "01000"},
        {publicKey + "-----BEGIN PUBLIC KEY-----\nAAAA\n" + publicKey, true, "02000"},
        {replaced(publicKey, "END PUBLIC KEY-----", "END PUBLIC KEY") + publicKey, true, "02000"},
        {replaced(kKey, "\n", "\nDEK-Info: ROT13,0011223344556677\n\n"), false, "00000"},
    };
    ClsPem pem;
    pem.put_VerboseLogging(true);
    for (const auto& c : cases) {
        EXPECT_EQ(pem.LoadPem(Text(c.text), Text(), nullptr), c.ok) << c.text;
        EXPECT_EQ(countsOf(pem), c.counts) << c.text;
        EXPECT_FALSE(has(lastErrorText(pem), kKeyBase64.substr(24, 8))) << lastErrorText(pem);
    }
    EXPECT_TRUE(pem.LoadPem(Text(pemBlock("DH PARAMETERS", "a") + kKey), Text(), nullptr));
    EXPECT_FALSE(has(lastErrorText(pem), "warning")) << lastErrorText(pem);
}

TEST(Pem, AttributesBelongToTheNextBlockAlone) {
    const std::string attributes =
        "Bag Attributes\r\n    friendlyName: first\r\nKey Attributes\r\n    X509v3 Key Usage: 10\r\n";
    const std::string written = "-----BEGIN PRIVATE KEY-----\r\n" + kKeyBase64 + "\r\n-----END PRIVATE KEY-----\r\n";
    ClsPem pem;
    Text out;
    ASSERT_TRUE(pem.LoadPem(Text(kKey + attributes + kKey + kKey), Text(), nullptr));
    ASSERT_TRUE(pem.ToPemEx(true, false, false, false, Text(), Text(), out));
    EXPECT_EQ(out.str(), written + attributes + written + written);
}

TEST(Pem, ItemsAsEncodedText) {
    ClsPem pem;
    Text out;
    EXPECT_FALSE(pem.AddItem(Text("key"), Text("base64"), Text(kKeyBase64)));
    EXPECT_FALSE(pem.AddItem(Text("certificate"), Text("base64"), Text(kKeyBase64)));
    ASSERT_TRUE(pem.AddItem(Text("publicKey"), Text("base64"), Text(kKeyBase64)));
    ASSERT_TRUE(pem.AddItem(Text("CSR"), Text("hex"), Text("616263")));
    ASSERT_TRUE(pem.GetEncodedItem(Text("csr"), Text(), Text("base64"), 0, out));
    EXPECT_EQ(out.str(), "YWJj");
    EXPECT_FALSE(pem.GetEncodedItem(Text("crl"), Text(), Text("hex"), 0, out));
    ASSERT_TRUE(pem.ToPem(out));
    EXPECT_FALSE(has(out.str(), "PRIVATE"));
    EXPECT_TRUE(has(out.str(), "-----BEGIN CERTIFICATE REQUEST-----\r\nYWJj\r\n-----END CERTIFICATE REQUEST-----\r\n"));
    EXPECT_FALSE(pem.RemovePrivateKey(-1));
}

TEST(SlowPemPeer, KeyWithItsChainBothWays) {
    const TestCert& leaf = TestCa::shared().rsaLeaf();
    Workshop shop;
    shop.write("pfx", leaf.pfx("word", "-name mine"));
    ClsPem pem;
    const Text text(shop.run("openssl pkcs12 -in pfx -passin pass:word -passout pass:other"));
    EXPECT_FALSE(pem.LoadPem(text, Text("word"), nullptr));
    ASSERT_TRUE(pem.LoadPem(text, Text("other"), nullptr));
    ASSERT_EQ(countsOf(pem), "10300");
    EXPECT_TRUE(Owned<ClsCert>(pem.GetCert(0))->HasPrivateKey());
    EXPECT_FALSE(Owned<ClsCert>(pem.GetCert(1))->HasPrivateKey());
    EXPECT_EQ(Owned<ClsCertChain>(pem.getPrivateKeyChain(0, pem.mlog()))->get_NumCerts(), 3);

    Text out;
    pem.put_PrivateKeyFormat(Text(" PKCS #1"));
    ASSERT_TRUE(pem.ToPemEx(true, false, false, true, Text("aes256"), Text("new"), out));
    EXPECT_TRUE(has(out.str(), "DEK-Info: DES-EDE3-CBC,"));
    EXPECT_EQ(occurrences(out.str(), "friendlyName: mine"), "2");
    EXPECT_EQ(occurrences(out.str(), "BEGIN CERTIFICATE"), "1");
    shop.write("ours", out.str());
    EXPECT_EQ(shop.run("openssl pkey -in ours -passin pass:new"), leaf.keyPem());
    EXPECT_EQ(shop.run("openssl x509 -in ours -passin pass:new -outform DER"), leaf.der());

    ClsPem other;
    ASSERT_TRUE(other.AddCert(*Owned<ClsCert>(pem.GetCert(0)), false));
    ASSERT_TRUE(other.RemoveCert(0));
    ASSERT_TRUE(other.AddPrivateKey2(*Owned<ClsPrivateKey>(pem.GetPrivateKey(0)),
                                     *Owned<ClsCertChain>(pem.getPrivateKeyChain(0, pem.mlog()))));
    EXPECT_EQ(countsOf(other), "10300");
}

TEST(SlowPemPeer, BundlesOfPkcs7) {
    const TestCert& leaf = TestCa::shared().ecLeaf();
    Workshop shop;
    const std::string der = shop.run("openssl crl2pkcs7 -nocrl -outform DER -certfile " + leaf.chainFile);
    ClsPem pem;
    Text out;
    ASSERT_TRUE(pem.LoadPem(Text(kKey + pemBlock("PKCS7", der)), Text(), nullptr));
    EXPECT_EQ(countsOf(pem), "10200");
    pem.put_AppendMode(true);
    ASSERT_TRUE(pem.LoadP7b(Bytes(der), nullptr));
    ASSERT_TRUE(pem.GetEncodedItem(Text("cert"), Text(), Text("hex"), 2, out));
    EXPECT_EQ(fromHex(out.str()), leaf.der());
    for (const char* label : {"PKCS7", "CERTIFICATE"}) {
        ClsPem other;
        EXPECT_TRUE(other.LoadP7b(Bytes(pemBlock(label, der)), nullptr));
        EXPECT_EQ(other.get_NumCerts(), 2);
        EXPECT_TRUE(other.LoadPem(Text(pemBlock(label, der)), Text(), nullptr));
        EXPECT_EQ(other.get_NumCerts(), 2);
    }
    for (const auto& [bytes, sentence] :
         {std::pair{der.substr(0, der.size() - 20), "Error converting DER to XML."},
          {"MII" + std::string(99, 'A'), "Error converting DER to XML."},
          {leaf.der(), "ASN.1 does not seem to be PKCS7 (p7b)\n"},
          {shop.run("openssl crl2pkcs7 -nocrl -outform DER"), "ASN.1 does not seem to be PKCS7 (p7b).\n"}}) {
        EXPECT_FALSE(pem.LoadP7b(Bytes(bytes), nullptr));
        EXPECT_TRUE(has(lastErrorText(pem), sentence)) << lastErrorText(pem);
    }
}

TEST(PemPeer, NamesBringNoBlocksOfTheirOwn) {
    Workshop shop;
    shop.run(
        "openssl req -x509 -newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes -keyout key -out cert "
        "-subj '/O=a/CN=\n-----BEGIN X-----'");
    ClsPem pem;
    Text out;
    ASSERT_TRUE(pem.LoadPemFile(Text(shop.path("cert")), Text(), nullptr));
    ASSERT_TRUE(pem.ToPemEx(true, false, false, false, Text(), Text(), out));
    EXPECT_TRUE(has(out.str(), "______BEGIN X_____")) << out.str();
    EXPECT_EQ(occurrences(out.str(), "-----BEGIN"), "1");
    EXPECT_FALSE(has(out.str(), "issuer="));
}

TEST(PemCoder, FirstBlockWithItsHeaderFields) {
    ClsPem owner;
    PemCoder coder;
    Text label, algorithm;
    Bytes iv, body;
    ASSERT_TRUE(coder.loadPemString(
        Text("x\n-----BEGIN A B-----\nProc-Type: 4,ENCRYPTED\ndek-info: DES-CBC,00FF\n\nYWJj\n-----END A-----\n" +
             kKey),
        owner.mlog()));
    coder.get_EncapsulationBoundaryMsg(label);
    coder.get_EncryptAlgorithm(algorithm);
    coder.get_IV(iv);
    EXPECT_TRUE(coder.isOpenSshEncrypted());
    EXPECT_TRUE(coder.getPemBody(body));
    EXPECT_EQ(label.str() + "|" + algorithm.str() + "|" + toHex(iv) + "|" + body.str(), "A B|DES-CBC|00ff|abc");
    for (const char* text : {"-----END A-----\n-----BEGIN", "-----END A-----\n-----BEGIN A-----\nYWJj",
                             "-----BEGIN A-----YWJj-----END A-----"})
        EXPECT_FALSE(coder.loadPemString(Text(text), owner.mlog())) << text;
}

}  // namespace
