#include <future>

#include "net/socket/ClsSocket.h"
#include "pdf/PdfTest.h"
#include "pki/crypt/ClsCrypt2.h"
#include "windows/card/CardTest.h"
#include "xmlsig/create/ClsXmlDSigGen.h"
#include "xmlsig/verify/ClsXmlDSig.h"

namespace {

bool signsCms(ClsCert& cert, const char* scheme) {
    ClsCrypt2 signer, verifier;
    DataBuffer content, message;
    appendText(content, "content");
    signer.put_SigningAlg(x(scheme));
    signer.put_HashAlgorithm(x("sha256"));
    // The chain ends at the first failure, so a refused PIN never gets as far as the verifier.
    return signer.SetSigningCert(cert) && signer.SignBytes(content, message, nullptr) &&
           verifier.VerifyBytes(content, message);
}

bool signsXml(ClsCert& cert, const char* algorithm) {
    ClsXmlDSigGen signer;
    // The verifier is an object of its own and gets nothing but the XML text.
    ClsXmlDSig verifier;
    XString xml;
    signer.put_SigLocation(x("r"));
    signer.put_SigningAlg(x(algorithm));
    return signer.SetX509Cert(cert, true) && signer.AddSameDocRef(x(""), x("sha256"), x("EXCL_C14N"), x(""), x("")) &&
           signer.CreateXmlDSig(x("<r/>"), xml) && verifier.LoadSignature(xml) && verifier.VerifySignature(true);
}

bool signsPdf(ClsCert& cert, const char* options) {
    const TempDir folder;
    const string path = folder.path("signed.pdf");
    Pdf pdf(document());
    Json json(options);
    // What is judged is the file as read back from the disk; its folder goes away on return.
    return pdf.SetSigningCert(cert) && pdf.SignPdf(json, x(path), nullptr) &&
           Pdf(TempDir::read(path)).verdicts() == "1";
}

// Server and client run in one process. The server has to wait in a thread of its own, since the
// handshake needs both sides at once. The second parameter is unused and there only to fit the
// table.
bool provesTlsClient(ClsCert& cert, const char*) {
    constexpr int kPatientMs = 60000;
    const auto listener = make<ClsSocket>(), client = make<ClsSocket>();
    XString name;
    cert.get_SubjectDN(name);
    // The listener gets both certificates, because the card's one may be either of them.
    for (const char* root : {"rsa", "ec"}) listener->mergeSysCerts(*holder(root), listener->mlog());
    listener->put_ClientIpAddress(x("127.0.0.1"));
    EXPECT_TRUE(listener->AddSslAcceptableClientCaDn(name));
    EXPECT_TRUE(listener->InitSslServer(*holder("ec")));
    // Port 0 lets the system choose a free one, which get_ListenPort tells the client afterwards.
    EXPECT_TRUE(listener->BindAndListen(0, 5, nullptr));
    EXPECT_TRUE(client->SetSslClientCert(cert));
    auto accepted = std::async(std::launch::async,
                               [&] { return Ref<ClsSocket>(listener->AcceptNextConnection(kPatientMs, nullptr)); });
    client->put_RequireSslCertVerify(false);  // the client is judged here
    const bool connects = client->Connect(x("127.0.0.1"), listener->get_ListenPort(), true, kPatientMs, nullptr);
    listener->put_AbortCurrent(!connects);  // instead of waiting for the next client
    const Ref<ClsSocket> server = accepted.get();
    // A connection alone proves nothing, as it can come about without a certificate; the server
    // must have received one.
    return connects && server && Ref<ClsCert>(server->GetReceivedClientCert(0));
}

TEST_F(CardTest, EverySignerUsesTheCardAndAWrongPinCostsOneTry) {
    // PSS is a padding of RSA, so onlyRsa leaves such a row out for index 1, where the EC key is.
    const struct {
        bool (*signs)(ClsCert&, const char*);
        const char* option;
        bool onlyRsa = false;
    } cases[] = {{signsCms, "pkcs1"},     {signsCms, "pss", true}, {signsXml, ""},
                 {signsXml, "pss", true}, {signsPdf, "{}"},        {provesTlsClient, "", true}};
    logIn();
    import("rsa", 0, "kex");
    import("ec", 1, "sig");
    for (int index : {0, 1}) {
        for (const auto& c : cases) {
            if (c.onlyRsa && index == 1) continue;
            SCOPED_TRACE(std::to_string(index) + " " + c.option + " " + std::to_string(&c - cases));
            // Each round begins with a new context and a newly read certificate, so that no PIN
            // from the round before is left.
            ASSERT_TRUE(driver->DeleteContext()) << log();
            ASSERT_TRUE(acquire()) << log();
            ASSERT_TRUE(driver->GetCert(index, x(""), *found)) << log();
            // The card's own logins go too; with one still in place the wrong PIN might not be
            // noticed.
            card.loggedIn.clear();
            card.calls.clear();
            found->put_SmartCardPin(x("wrong"));
            EXPECT_FALSE(c.signs(*found, c.option));
            // Each round expects 2 after its one wrong PIN, so the count must be full again when
            // the next one begins.
            EXPECT_EQ(card.triesLeft, 2u);
            found->put_SmartCardPin(x(StandInCard::kPin));
            EXPECT_TRUE(c.signs(*found, c.option));
            // One login is the wrong PIN's and one the right one's. A signer that tried a refused
            // PIN again would make it three and use up the card's tries.
            EXPECT_EQ(card.calls["authenticate"], 2);
            EXPECT_EQ(card.calls["signData"], 1);
        }
    }
}

TEST_F(CardTest, AnAdministratorsLoginAllowsNoSignature) {
    logIn();
    import("rsa", 0, "kex");
    ASSERT_TRUE(driver->DeleteContext());
    ASSERT_TRUE(acquire());
    ASSERT_TRUE(driver->GetCert(0, x(""), *found));
    // Without this the user's login could still be there and hide what the administrator's is
    // worth.
    card.loggedIn.clear();
    EXPECT_EQ(driver->PinAuthenticate(x("admin"), x("admin")), 0);
    // The signature succeeds because the certificate brings the user's PIN along, although
    // somebody is logged in already.
    found->put_SmartCardPin(x(StandInCard::kPin));
    EXPECT_TRUE(signsCms(*found, "pkcs1"));
}

TEST_F(CardTest, SomeCardsWantThePinForEverySignature) {
    const StandInLibrary module("own.dll", StandInLibrary::kPresent);
    logIn();
    import("rsa", 0, "kex");
    // Both names are registered for the same ATR and make two signatures each. The first gets by
    // with one login, the second needs one for each signature.
    for (const auto& [name, logins] : {std::pair{"Not IDPrime MD", 1}, {"IDPrime MD 840", 2}}) {
        StandInCard::addType(name, card.atr, string(card.atr.size(), '\xFF'), L"own.dll");
        ASSERT_TRUE(driver->DeleteContext()) << log();
        ASSERT_TRUE(acquire()) << log();
        ASSERT_TRUE(driver->GetCert(0, x(""), *found)) << log();
        // Makes sure that the type just added is the one in force before its logins are counted.
        EXPECT_EQ(cardName(), name);
        card.calls.clear();
        found->put_SmartCardPin(x(StandInCard::kPin));
        EXPECT_TRUE(signsCms(*found, "pkcs1"));
        EXPECT_TRUE(signsCms(*found, "pkcs1"));
        EXPECT_EQ(card.calls["authenticate"], logins) << name;
    }
}

TEST_F(CardTest, ANewKeyDoesNotSignForTheOldCertificate) {
    logIn();
    import("rsa", 0, "kex");
    ASSERT_TRUE(driver->GetCert(0, x(""), *found));
    // The container has a new key now, while the certificate object still holds the old public
    // key. A signature made with it would fit no certificate, so the card must not even be asked.
    ASSERT_TRUE(driver->GenerateKey(0, x("kex"), x("rsa"), 1024, x("")));
    EXPECT_FALSE(signsCms(*found, "pkcs1"));
    EXPECT_EQ(card.calls["signData"], 0);
}

// A module asks for the padding without saying for which key.
TEST_F(CardTest, OneRsaSignatureIsMadeAtATime) {
    logIn();
    import("rsa", 0, "kex");
    import("rsa", 1, "sig");
    ASSERT_TRUE(driver->GetCert(0, x(""), *found));
    // A second driver and certificate, so that the two threads share no object of the library,
    // only the card.
    const auto second = make<ClsScMinidriver>();
    const auto other = make<ClsCert>();
    ASSERT_TRUE(second->AcquireContext(x(StandInCard::kReader)));
    ASSERT_TRUE(second->GetCert(1, x(""), *other));
    const auto signMany = [](ClsCert& cert, const char* scheme) {
        bool ok = true;
        for (int i = 0; i < 20; ++i) ok = ok && signsCms(cert, scheme);
        return ok;
    };
    // The threads use different paddings. If one got the other's, the check within signsCms would
    // fail.
    auto beside = std::async(std::launch::async, [&] { return signMany(*other, "pss"); });
    EXPECT_TRUE(signMany(*found, "pkcs1"));
    EXPECT_TRUE(beside.get());
}

using SlowCardTest = CardTest;

TEST_F(SlowCardTest, ASignerGivesUpWhenAnotherNeverEnds) {
    logIn();
    import("rsa", 0, "kex");
    ASSERT_TRUE(driver->GetCert(0, x(""), *found));
    const auto second = make<ClsScMinidriver>();
    const auto other = make<ClsCert>();
    ASSERT_TRUE(second->AcquireContext(x(StandInCard::kReader)));
    ASSERT_TRUE(second->GetCert(0, x(""), *other));
    std::promise<void> isSigning, mayEnd;
    // Runs within the first signature: it reports that the card is busy and then holds it there
    // until the test lets go.
    card.whileSigning = [&] {
        isSigning.set_value();
        mayEnd.get_future().wait();
    };
    auto first = std::async(std::launch::async, [&] { return signsCms(*found, "pkcs1"); });
    // Without this wait the second signer could come first and get stuck in the hook itself.
    isSigning.get_future().wait();
    ClsCrypt2 signer;
    DataBuffer content, message;
    appendText(content, "content");
    EXPECT_TRUE(signer.SetSigningCert(*other));
    EXPECT_FALSE(signer.SignBytes(content, message, nullptr));
    EXPECT_NE(lastErrorText(signer).find("Timed out in thread safety wait."), string::npos) << lastErrorText(signer);
    // The second signer gave up while waiting, before it reached the card.
    EXPECT_EQ(card.calls["signData"], 1);
    // The hook must be gone before the last signature, because a promise can be set only once.
    card.whileSigning = nullptr;
    mayEnd.set_value();
    EXPECT_TRUE(first.get());
    EXPECT_TRUE(signsCms(*other, "pkcs1"));
}

}  // namespace
