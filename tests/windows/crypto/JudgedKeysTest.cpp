/*
 * Makes signatures and TLS connections with keys that Windows or a card holds, and leaves CMS, XML
 * and PDF files for a judge outside the program. A test gets a certificate whose key is held
 * elsewhere and passes it to useEverywhere, which writes one file of a kind under the given name
 * and then connects to the server. The helpers don't verify what they sign; they just expect the
 * calls to succeed. TLS_PORT has to be set in the environment.
 */
#include "json/ClsJsonObject.h"
#include "net/socket/ClsSocket.h"
#include "pdf/ClsPdf.h"
#include "pki/algorithms/ClsRsa.h"
#include "pki/crypt/ClsCrypt2.h"
#include "support/StandInCard.h"
#include "windows/card/ClsScMinidriver.h"
#include "windows/crypto/WindowsFixture.h"
#include "xmlsig/create/ClsXmlDSigGen.h"

namespace {

// Started by judge.py, which has a TLS server, and judges the files that are left in the current folder.
class JudgedKeysPeer : public WindowsFixture {
  protected:
    static void write(const std::string& name, const DataBuffer& bytes) {
        EXPECT_TRUE(bytes.saveToFileUtf8(name.c_str(), nullptr)) << name;
    }

    static void signCms(ClsCert& cert, const std::string& name, const char* padding = "pkcs1") {
        ClsCrypt2 signer;
        DataBuffer signature;
        signer.put_HashAlgorithm(X("sha256"));
        signer.put_SigningAlg(X(padding));
        EXPECT_TRUE(signer.SetSigningCert(cert)) << lastErrorText(signer);
        EXPECT_TRUE(signer.SignBytes(Bytes("content"), signature, nullptr)) << lastErrorText(signer);
        write(name + ".p7s", signature);
    }

    static void useEverywhere(ClsCert& cert, const std::string& name) {
        signCms(cert, name);

        ClsXmlDSigGen xml;
        XString signedXml;
        xml.put_SigLocation(X("r"));
        // Puts the signer's certificate into the XML, so that the file can be verified by itself.
        xml.put_KeyInfoType(X("X509Data"));
        xml.put_X509Type(X("Certificate"));
        EXPECT_TRUE(xml.SetX509Cert(cert, true)) << lastErrorText(xml);
        EXPECT_TRUE(xml.AddSameDocRef(X(), X("sha256"), X("EXCL_C14N"), X(), X())) << lastErrorText(xml);
        EXPECT_TRUE(xml.CreateXmlDSig(X("<r/>"), signedXml)) << lastErrorText(xml);
        write(name + ".xml", Bytes(signedXml.getUtf8()));

        ClsPdf pdf;
        ClsJsonObject options;
        EXPECT_TRUE(pdf.LoadFile(X(TEST_DATA_DIR "/pdf/pdftex.pdf"))) << lastErrorText(pdf);
        EXPECT_TRUE(pdf.SetSigningCert(cert)) << lastErrorText(pdf);
        EXPECT_TRUE(pdf.SignPdf(options, X(name + ".pdf"), nullptr)) << lastErrorText(pdf);

        // The two versions sign differently: for RSA, TLS 1.0 signs an MD5 and a SHA-1 digest
        // together, while TLS 1.2 names the hash.
        for (const char* version : {"TLS 1.0", "TLS 1.2"}) connect(cert, version);
    }

    static void connect(ClsCert& cert, const char* version) {
        const Ref<ClsSocket> connection(ClsSocket::createNewCls());
        ClsSocket& client = *connection;
        XString answer;
        client.put_SslProtocol(X(version));
        client.put_RequireSslCertVerify(false);  // the client is judged here
        EXPECT_TRUE(client.SetSslClientCert(cert)) << version << lastErrorText(client);
        EXPECT_TRUE(client.Connect(X("127.0.0.1"), atoi(getenv("TLS_PORT")), true, 60000, nullptr))
            << version << lastErrorText(client);
        // The server sends the line back reversed. An answer proves more than the handshake: the
        // server went on talking to this client, and both sides have the same keys.
        EXPECT_TRUE(client.SendString(X("stressed\n"), nullptr)) << version << lastErrorText(client);
        // 10 is the line feed that ends the answer; it isn't part of the text compared below.
        EXPECT_TRUE(client.ReceiveStringUntilByte(10, answer, nullptr)) << version << lastErrorText(client);
        EXPECT_STREQ(answer.getUtf8(), "desserts");
    }
};

TEST_F(JudgedKeysPeer, OfCng) {
    const Ref<ClsCert> rsa = installWithCngKey("rsa");
    useEverywhere(*rsa, "rsa");
    // PSS is a padding of RSA, so the EC key has no such file.
    signCms(*rsa, "pss", "pss");
    useEverywhere(*installWithCngKey("ec"), "ec");
}

TEST_F(JudgedKeysPeer, OfCryptoApi) { useEverywhere(*installWithCapiKey(), "capi"); }

TEST_F(JudgedKeysPeer, OfACard) {
    StandInCard card;
    card.loggedIn = {1};
    const Ref<ClsScMinidriver> driver(ClsScMinidriver::createNewCls());
    ASSERT_TRUE(driver->AcquireContext(X(StandInCard::kReader)));
    for (const char* name : {"rsa", "ec"}) {
        const Ref<ClsCert> cert = certObject(file(name + std::string(".pem")));
        // The private key is set just so that ImportCert can bring it to the card. GetCert then
        // loads the same object from there, and what follows is signed by the card.
        ASSERT_TRUE(cert->SetPrivateKey(*keyObject(name))) << lastErrorText(*driver);
        // Both keys go to the same place on the card, so the work with one has to be done before
        // the next is imported.
        ASSERT_TRUE(driver->ImportCert(*cert, 0, X("sig"), X("user"))) << lastErrorText(*driver);
        ASSERT_TRUE(driver->GetCert(0, X("sig"), *cert)) << lastErrorText(*driver);
        useEverywhere(*cert, std::string("card-") + name);
        if (*name == 'r') signCms(*cert, "card-pss", "pss");
    }
}

TEST_F(JudgedKeysPeer, OfWindowsWhenTheCardFailsButNotAfterAWrongPin) {
    auto signature = [](ClsCert& cert) {
        ClsRsa rsa;
        DataBuffer out;
        return rsa.SetX509Cert(cert, true) && rsa.SignBytes(Bytes("content"), X("sha256"), out) ? toHex(out) : "";
    };
    const std::string expected = toHex(file("sha256.sig"));
    // Windows keeps the key after this temporary object is gone. It is the key that the failing
    // card is replaced with below.
    EXPECT_EQ(signature(*installWithCngKey("rsa")), expected);

    StandInCard card;
    card.loggedIn = {1};
    const Ref<ClsScMinidriver> driver(ClsScMinidriver::createNewCls());
    const Ref<ClsCert> cert = certObject(file("rsa.pem"));
    ASSERT_TRUE(driver->AcquireContext(X(StandInCard::kReader))) << lastErrorText(*driver);
    ASSERT_TRUE(cert->SetPrivateKey(*keyObject("rsa"))) << lastErrorText(*driver);
    ASSERT_TRUE(driver->ImportCert(*cert, 0, X("sig"), X("user"))) << lastErrorText(*driver);
    ASSERT_TRUE(driver->GetCert(0, X("sig"), *cert)) << lastErrorText(*driver);
    // From here on the card can't sign, so the files and the signature have to come from the key
    // in Windows.
    card.failingFunction = "signData";
    useEverywhere(*cert, "failed-card");
    EXPECT_EQ(signature(*cert), expected);

    // Makes Windows ask for a PIN as well, so that turning to it after the card's refusal would be
    // counted in pinsSeen.
    ksp.pin = L"1234";
    cert->put_SmartCardPin(X("wrong"));
    ASSERT_TRUE(driver->DeleteContext());
    ASSERT_TRUE(driver->AcquireContext(X(StandInCard::kReader)));
    // With the login gone the card needs the PIN again and refuses it. The same wrong PIN must not
    // go on to Windows, where it could cost another try.
    card.loggedIn.clear();
    EXPECT_EQ(signature(*cert), "");
    EXPECT_EQ(ksp.pinsSeen, 0);
}

}  // namespace
