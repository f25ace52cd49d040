/*
 * Tests ClsPkcs11 and the signing built on it against SoftHSM, with openssl and pkcs11-tool as the
 * judges. SoftToken makes one token with two RSA keys and their certificates on first use, and the
 * tests of the fixture share it; one that changes its PIN or objects has to put them back. The
 * fixture loads the module and opens a session for each test, useCert then hands a certificate
 * with its token key to the RSA object, and closing the session ends the login. The last test
 * needs no token and checks the table that leads from a card's ATR to its modules.
 */
#include <thread>
#include <vector>

#include "core/containers/ExtPtrArraySb.h"
#include "core/log/LogNull.h"
#include "core/streams/_zvMemoryDataSource.h"
#include "crypto/hash/_zvHash.h"
#include "json/ClsJsonObject.h"
#include "net/tls/certs/TlsCredentials.h"
#include "peers/PeerServer.h"
#include "peers/TestCa.h"
#include "pki/algorithms/ClsRsa.h"
#include "pki/cert/ClsCert.h"
#include "pki/cert/SharedCertChain.h"
#include "pki/cms/_clsCades.h"
#include "pki/cms/Pkcs7.h"
#include "pki/keys/KeyTest.h"
#include "pki/token/ClsPkcs11.h"
#include "pki/x509/Certificate.h"
#include "pki/x509/CertificateHolder.h"
#include "xmlsig/create/ClsXmlDSigGen.h"
#include "xmlsig/verify/ClsXmlDSig.h"

using std::string;

namespace {

const string kModule = "/usr/lib/softhsm/libsofthsm2.so";

// One token for the whole program, since a module reads its settings once. It has two certificates with one subject.
struct SoftToken {
    // The module and the tools both find the token through SOFTHSM2_CONF, so it must be set before
    // either runs. The ids 01 and 02 tie each certificate to its private key.
    SoftToken() {
        const string settings = folder.write("softhsm2.conf", "directories.tokendir = " + folder.dir() + "\n");
        setenv("SOFTHSM2_CONF", settings.c_str(), 1);
        run("softhsm2-util --init-token --free --label test --pin pin:1234 --so-pin 567890");
        CertOrder order;
        order.key = "RSA";
        for (const string id : {"01", "02"}) {
            certs.push_back(&TestCa::shared().issue(order));
            run("softhsm2-util --import " + certs.back()->keyFile + " --token test --label k --pin pin:1234 --id " +
                id);
            write(*certs.back(), id);
        }
    }
    void write(const TestCert& cert, const string& id) {
        tool("--write-object " + folder.write("cert.der", cert.der()) + " --type cert --id " + id);
    }
    // Made at the first call and kept until the program ends, so that its folder outlasts the
    // tests.
    static SoftToken& get() {
        static SoftToken token;
        return token;
    }
    static string run(const string& command) {
        string output;
        EXPECT_EQ(runCommand(command + " 2>&1", &output), 0) << command << "\n" << output;
        return output;
    }
    // The unpacked tool needs the libraries unpacked with it. The shell expands no * in an
    // assignment, hence the echo.
    static string tool(const string& options) {
        const string root = PeerServer::unpacked();
        return run("LD_LIBRARY_PATH=$(echo " + root + "/usr/lib/*-linux-gnu) " + root +
                   "/usr/bin/pkcs11-tool --module " + kModule + " " + options);
    }

    TempDir folder;
    std::vector<const TestCert*> certs;
};

// Goes on one character after each hit, so overlapping ones count too: aa is twice in aaa.
int count(const string& text, const string& part) {
    int n = 0;
    for (size_t at = text.find(part); at != text.npos; at = text.find(part, at + 1)) n++;
    return n;
}

class SlowPkcs11Peer : public testing::Test {
  protected:
    void SetUp() override {
        token->put_SharedLibPath(Text(kModule));
        ASSERT_TRUE(token->Initialize()) << lastErrorText(*token);
        ASSERT_TRUE(token->OpenSession(-1, true)) << lastErrorText(*token);
    }
    // The login ends with the last session, so the next test starts without one.
    void TearDown() override { token->CloseSession(); }

    // Looks for the serial number because the subjects are the same. The name is given with a
    // space and a capital, which the search has to overlook. An ASSERT in here leaves only this
    // function, not the test.
    void useCert(const TestCert& wanted) {
        ASSERT_TRUE(token->FindCert(Text(" Serial"), Text(wanted.serial), *cert)) << lastErrorText(*token);
        ASSERT_TRUE(rsa->SetX509Cert(*cert, true)) << lastErrorText(*rsa);
        // openssl expects the most significant byte first.
        rsa->put_LittleEndian(false);
    }
    // Checks with the private key file, from which openssl takes the public part. The text is
    // always data, so callers have to sign just that.
    bool opensslVerifies(const TestCert& signer, const string& options, const Bytes& signature) {
        TempDir dir;
        string output;
        return runCommand("openssl dgst " + options + " -prverify " + signer.keyFile + " -signature " +
                              dir.write("sig", signature.str()) + " " + dir.write("data", "data") + " 2>&1",
                          &output) == 0;
    }

    // Comes first, since the settings must be in the environment before the module is loaded.
    SoftToken& soft = SoftToken::get();
    const Text pin{"pin:1234"};
    Owned<ClsPkcs11> token{ClsPkcs11::createNewCls()};
    Owned<ClsCert> cert{ClsCert::createNewCls()};
    Owned<ClsRsa> rsa{ClsRsa::createNewCls()};
    LogNull log;
};

TEST_F(SlowPkcs11Peer, DiscoveryAgreesWithPkcs11Tool) {
    Owned<ClsJsonObject> json(ClsJsonObject::createNewCls());
    ASSERT_TRUE(token->Discover(true, *json)) << lastErrorText(*token);
    const auto at = [&](const string& path) {
        Text value;
        EXPECT_TRUE(json->StringOf(Text(path), value)) << path;
        return value.str();
    };
    const string theirs = SoftToken::tool("-I -L"), ours = "slot[0].token.";
    // The colon before and the line end after a value make it match as a whole.
    for (const string& line :
         {at("libraryDescription") + " (ver " + at("libraryVersion.major") + "." + at("libraryVersion.minor") + ")",
          ": " + at("slot[0].slotDescription") + "\n", ": " + at(ours + "serialNumber") + "\n",
          ": " + at(ours + "minPinLen") + "/" + at(ours + "maxPinLen") + "\n"})
        EXPECT_TRUE(has(theirs, line)) << line << theirs;
    EXPECT_EQ(at(ours + "label"), "test");
    EXPECT_EQ(at(ours + "freePublicMemory"), "-1");
    EXPECT_EQ(at(ours + "flags[1]"), "CKF_LOGIN_REQUIRED");
    EXPECT_TRUE(has(at(ours + "mechanism"), "\"CKM_SHA256_RSA_PKCS_PSS\""));
    const string mechanisms = SoftToken::tool("-M");
    EXPECT_EQ(json->SizeOfArray(Text(ours + "mechanism")), count(mechanisms, "\n  "));
    EXPECT_TRUE(
        has(mechanisms, " RSA-PKCS, keySize={" + at(ours + "rsa.minKeySize") + "," + at(ours + "rsa.maxKeySize")));
}

TEST_F(SlowPkcs11Peer, EachCertificateSignsWithItsOwnKeyUntilTheSessionCloses) {
    ASSERT_TRUE(token->FindAllCerts());
    EXPECT_EQ(token->get_NumCerts(), 2);
    EXPECT_FALSE(token->FindCert(Text("privateKey"), Text(), *cert));  // keys show only after the login
    // Fetched before the login, it still has to show its key after it without being fetched again.
    const Owned<ClsCert> early(ClsCert::createNewCls());
    ASSERT_TRUE(token->GetCert(0, *early));
    EXPECT_FALSE(early->HasPrivateKey());
    ASSERT_TRUE(token->Login(1, pin)) << lastErrorText(*token);
    EXPECT_TRUE(early->HasPrivateKey());
    EXPECT_TRUE(token->FindCert(Text("privateKey"), Text(), *cert)) << lastErrorText(*token);
    EXPECT_FALSE(token->GetCert(2, *cert));
    // Names of fields are taken in either case, values are not.
    EXPECT_FALSE(token->FindCert(Text("subjectCN"), Text("LOCALHOST"), *cert));
    EXPECT_TRUE(token->FindCert(Text("subjectCN"), Text("localhost"), *cert));

    Bytes signature;
    // Both certificates have one subject, so a key chosen by that would fail at one of the two
    // signers.
    for (const TestCert* signer : soft.certs) {
        useCert(*signer);
        for (const bool pss : {false, true}) {
            for (const string hash : {"sha1", "sha256", "sha384", "sha512"}) {
                rsa->put_OaepPadding(pss);
                ASSERT_TRUE(rsa->SignBytes(Bytes("data"), Text(hash), signature)) << lastErrorText(*rsa);
                // With these options openssl accepts only a salt as long as the hash.
                const string padding = pss ? " -sigopt rsa_padding_mode:pss -sigopt rsa_pss_saltlen:digest" : "";
                EXPECT_TRUE(opensslVerifies(*signer, "-" + hash + padding, signature)) << hash << padding;
            }
        }
    }
    ASSERT_TRUE(token->FindAllCerts());  // the signer's certificate is no longer in the list
    ASSERT_TRUE(token->CloseSession());
    EXPECT_FALSE(cert->HasPrivateKey());
    EXPECT_FALSE(rsa->SignBytes(Bytes("data"), Text("sha256"), signature));
}

TEST_F(SlowPkcs11Peer, SignsXml) {
    ASSERT_TRUE(token->Login(1, pin));
    useCert(*soft.certs[1]);
    ClsXmlDSigGen generator;
    generator.put_SigLocation(Text("r"));
    generator.put_KeyInfoType(Text("X509Data"));
    generator.AddSameDocRef(Text(), Text("sha256"), Text("EXCL_C14N"), Text(), Text());
    ASSERT_TRUE(generator.SetX509Cert(*cert, true));
    for (const char* padding : {"PKCS1-v1_5", "RSASSA-PSS"}) {
        generator.put_SigningAlg(Text(padding));
        Text xml;
        ASSERT_TRUE(generator.CreateXmlDSig(Text("<r/>"), xml)) << lastErrorText(generator);
        // It is given no key and has to take it from the X509Data of the signature.
        ClsXmlDSig verifier;
        EXPECT_TRUE(verifier.LoadSignature(xml)) << lastErrorText(verifier);
        EXPECT_TRUE(verifier.VerifySignature(true)) << lastErrorText(verifier);
    }
}

TEST_F(SlowPkcs11Peer, LogsInOnlyWithTheRightPin) {
    const struct {
        // In PKCS #11 0 is the security officer and 1 the user.
        int userType;
        const char* pin;
        bool ok;
    } cases[] = {{1, "wrong:", false},
                 {1, "{}", false},
                 {1, R"({"so":"567890"})", false},
                 {1, R"({"user":"wrong"})", false},
                 {1, R"({"so":"x","user":"pin:1234"})", true},
                 {0, R"({"SO":"567890","user":"x"})", true},
                 {5, "pin:1234", true}};
    // A PIN in the form of JSON has to have a member for the user type: so alone doesn't log a
    // user in, while a wrong value for the other type does no harm. Neither PIN may get into the
    // log. The logout also shows whether there was a login and clears the way for the next case.
    for (const auto& c : cases) {
        EXPECT_EQ(token->Login(c.userType, Text(c.pin)), c.ok) << c.pin;
        EXPECT_FALSE(has(lastErrorText(*token), "pin:1234"));
        EXPECT_FALSE(has(lastErrorText(*token), "567890"));
        EXPECT_EQ(token->Logout(), c.ok) << c.pin;
    }
}

TEST_F(SlowPkcs11Peer, PinsChange) {
    ASSERT_TRUE(token->Login(1, pin));
    ASSERT_TRUE(token->SetPin(pin, Text("other")));
    ASSERT_TRUE(token->Logout());
    EXPECT_FALSE(token->Login(1, pin));
    EXPECT_TRUE(has(lastErrorText(*token), "CKR_PIN_INCORRECT"));
    // The officer sets the user's PIN without knowing the changed one. The token is shared, so the
    // old PIN has to be back for the other tests.
    ASSERT_TRUE(token->Login(0, Text("567890")));
    ASSERT_TRUE(token->InitPin(pin));
    ASSERT_TRUE(token->Logout());
    EXPECT_TRUE(token->Login(1, pin));
}

TEST_F(SlowPkcs11Peer, SigningLogsInAgainAndAWrongPinCostsOneLogin) {
    ASSERT_TRUE(token->Login(1, pin));
    useCert(*soft.certs[0]);
    ASSERT_TRUE(token->Logout());
    Bytes signature;
    // The certificate remembers the PIN, and signing uses it when the token has been logged out.
    cert->put_SmartCardPin(pin);
    EXPECT_TRUE(rsa->SignBytes(Bytes("data"), Text("sha256"), signature)) << lastErrorText(*rsa);
    ASSERT_TRUE(token->Logout());
    cert->put_SmartCardPin(Text("wrong"));
    EXPECT_FALSE(rsa->SignBytes(Bytes("data"), Text("sha256"), signature));
    // A token may lock after a few wrong PINs, so the refusal must be the only call that fails,
    // and signing isn't even begun.
    EXPECT_EQ(count(lastErrorText(*rsa), "pkcs11_error_code"), 1) << lastErrorText(*rsa);
    EXPECT_FALSE(has(lastErrorText(*rsa), "C_SignInit"));
}

TEST(Pkcs11, AFileThatIsNoModuleIsRefused) {
    const TempDir dir;
    Owned<ClsPkcs11> token(ClsPkcs11::createNewCls());
    // A library that loads but lacks C_Initialize; the text file further down fails at loading
    // already.
    token->put_SharedLibPath(Text("libc.so.6"));
    EXPECT_FALSE(token->Initialize());
    EXPECT_TRUE(has(lastErrorText(*token), "Function not found\n")) << lastErrorText(*token);
    EXPECT_TRUE(has(lastErrorText(*token), "functionName: C_Initialize")) << lastErrorText(*token);
    token->put_SharedLibPath(Text(dir.write("module.so", "text")));
    EXPECT_FALSE(token->Initialize());
    for (const char* part :
         {"Failed to load PKCS11 shared library.", "dlerror: ", "cause: Failed to load PKCS11 shared "})
        EXPECT_TRUE(has(lastErrorText(*token), part)) << lastErrorText(*token);
}

TEST_F(SlowPkcs11Peer, ASecondObjectSharesTheLogin) {
    ASSERT_TRUE(token->Login(1, pin));
    Owned<ClsPkcs11> second(ClsPkcs11::createNewCls());
    second->put_SharedLibPath(Text(kModule));
    ASSERT_TRUE(second->Initialize());
    ASSERT_TRUE(second->OpenSession(-1, false));
    // A login belongs to the whole program, so the module would answer that the user is already
    // logged in. That has to count as success.
    ASSERT_TRUE(second->Login(1, pin));
    EXPECT_TRUE(second->FindCert(Text(), Text(), *cert));
    EXPECT_TRUE(second->CloseSession());
}

TEST_F(SlowPkcs11Peer, EightThreadsSignAtOnce) {
    ASSERT_TRUE(token->Login(1, pin));
    useCert(*soft.certs[0]);
    const auto sign = [&](char filler) {
        LogNull quiet;
        Bytes signature;
        EXPECT_TRUE(ClsPkcs11::signWithCert(*cert->getCertificateDoNotDelete(), {ClsPkcs11::kBare, 1},
                                            Bytes(string(32, filler)), signature, quiet));
        return signature.str();
    };
    std::vector<std::thread> threads;
    for (char filler = 'a'; filler < 'a' + 8; filler++) {
        // The expected signature is made before the thread starts. Each thread signs a text of its
        // own, so calls that got mixed up between threads would give another result than expected.
        // The signature must have no random part for this.
        threads.emplace_back([&, filler, expected = sign(filler)] {
            for (int i = 0; i < 10; i++) EXPECT_EQ(sign(filler), expected);
        });
    }
    for (std::thread& thread : threads) thread.join();
}

TEST_F(SlowPkcs11Peer, ACertificateObjectSearchesModulesAndStopsAtAWrongPin) {
    ExtPtrArraySb paths;
    paths.m_ownsObjects = true;
    // A path that doesn't exist, the module and the same module spelled in another way.
    paths.splitAndAppend(("/dev/null/nowhere/module.so|" + kModule + "|/usr/lib/softhsm/./libsofthsm2.so").c_str(),
                         "|");
    // Runs the search inside a context of the log, so that the cause written when the context
    // closes can be checked.
    const auto logOf = [&](ClsCert::TokenSearch result) {
        _zvLogger lines;
        lines.EnterContext("search", false);
        EXPECT_EQ(cert->loadFromPkcs11Lib2(paths, "privateKey", "", lines), result);
        lines.LeaveContext();
        StringBuffer text;
        lines.getText(text);
        return string(text.getString());
    };
    cert->put_SmartCardPin(Text("wrong"));
    string text = logOf(ClsCert::kPinRefused);
    // Two paths lead to the token, yet the wrong PIN may be tried only once.
    EXPECT_EQ(count(text, "pkcs11_error_code"), 1);
    EXPECT_TRUE(has(text, "cause: C_Login failed. (CKR_PIN_INCORRECT)\n  --search")) << text;

    cert->put_SmartCardPin(pin);
    text = logOf(ClsCert::kFound);
    // The first path still fails, but a search that succeeds in the end must name no cause.
    EXPECT_TRUE(has(text, "Success. Using PKCS11.") && !has(text, "cause: ")) << text;
    EXPECT_EQ(cert->loadFromPkcs11Lib2(paths, "subjectCN", "nobody", log), ClsCert::kCertNotPresent);
    const Owned<ClsJsonObject> slots(ClsJsonObject::createNewCls());
    ASSERT_TRUE(token->Discover(true, *slots));
    Text withoutPin;  // the module always has an empty token, too
    ASSERT_TRUE(slots->StringOf(Text("slot[1].slotDescription"), withoutPin));
    // Confined to the slot of the empty token, the search ignores the certificates in the other.
    EXPECT_EQ(cert->loadFromPkcs11Lib2(paths, "", "", log, withoutPin.getUtf8()), ClsCert::kNoToken);
    EXPECT_EQ(cert->loadFromPkcs11Lib2(paths, "", "", log, "Reader 0"), ClsCert::kFound);
    ASSERT_EQ(cert->loadFromPkcs11Lib2(paths, "serial", soft.certs[1]->serial.c_str(), log), ClsCert::kFound);
    EXPECT_FALSE(cert->get_PrivateKeyExportable());
    Bytes signature;
    ASSERT_TRUE(rsa->SetX509Cert(*cert, true));
    rsa->put_LittleEndian(false);
    ASSERT_TRUE(rsa->SignBytes(Bytes("data"), Text("sha256"), signature));
    EXPECT_TRUE(opensslVerifies(*soft.certs[1], "-sha256", signature));
}

TEST_F(SlowPkcs11Peer, OnlyATokenThatMayHaveTheCertificateGetsThePin) {
    ASSERT_TRUE(token->CloseSession());  // a login would last as long
    ExtPtrArraySb paths;
    paths.m_ownsObjects = true;
    paths.appendString(kModule.c_str());
    const auto load = [&](const char* withPin, const char* name) {
        const Owned<ClsCert> loaded(ClsCert::createNewCls());
        loaded->put_SmartCardPin(Text(withPin));
        return loaded->loadFromPkcs11Lib2(paths, "subjectCN", name, log);
    };
    // The token shows its certificates without a login and nobody isn't among them, so the PIN
    // isn't sent. For localhost it is.
    EXPECT_EQ(load("wrong", "nobody"), ClsCert::kCertNotPresent);
    EXPECT_EQ(load("wrong", "localhost"), ClsCert::kPinRefused);
    EXPECT_EQ(load("pin:1234", "localhost"), ClsCert::kFound);
    EXPECT_EQ(load("wrong", "localhost"), ClsCert::kPinRefused);  // the searches before have left no login

    for (const char* id : {"01", "02"}) SoftToken::tool(string("--delete-object --type cert --id ") + id);
    // With no certificate in sight, the token may be hiding some until the login, so the PIN has
    // to be tried.
    EXPECT_EQ(load("wrong", "nobody"), ClsCert::kPinRefused);
    soft.write(TestCa::shared().root(), "03");
    EXPECT_EQ(load("wrong", "nobody"), ClsCert::kPinRefused);  // some show only an authority's before the login
    SoftToken::tool("--delete-object --type cert --id 03");
    // The tests share the token, so its certificates go back under the ids of their keys.
    soft.write(*soft.certs[0], "01");
    soft.write(*soft.certs[1], "02");
}

TEST_F(SlowPkcs11Peer, SignsCmsThatOpensslVerifies) {
    ASSERT_TRUE(token->Login(1, pin));
    useCert(*soft.certs[1]);
    ExtPtrArray signers;
    signers.m_ownsObjects = true;
    ASSERT_TRUE(CertificateHolder::appendNewCertHolder(cert->getCertificateDoNotDelete(), signers, log));
    for (const bool pss : {false, true}) {
        // Made anew for each message, since signing reads the source to its end.
        _zvMemoryDataSource source;
        source.initializeMemSource("data", 4);
        _clsCades options;
        Bytes message;
        ASSERT_TRUE(Pkcs7::createPkcs7Signature(source, Bytes(), {_zvHash::idSha256, false, pss, false, false}, options,
                                                signers, *cert->getSystemCertsPtr(), message, log));
        // -noverify leaves out only the check of the signer's certificate; the signature is still
        // verified. openssl gets no separate content, so the message has to carry it.
        SoftToken::run("openssl cms -verify -noverify -inform DER -in " + soft.folder.write("cms", message.str()));
    }
}

TEST_F(SlowPkcs11Peer, SignsForTlsWhatAPeerWouldVerify) {
    ASSERT_TRUE(token->Login(1, pin));
    useCert(*soft.certs[0]);
    SharedCertChain* chain = SharedCertChain::createWithRefcount1(cert->getCertChain(false, log));
    ASSERT_TRUE(chain);
    TlsCredentials credentials(chain, log);
    EXPECT_TRUE(credentials.loadKey(log));
    // Covers both paddings: 0x0401 is rsa_pkcs1_sha256 and 0x0805 rsa_pss_rsae_sha384.
    for (const TlsSignatureScheme* scheme : {&TlsSignatureScheme::impliedBy(_zvPublicKey::kRsa),
                                             TlsSignatureScheme::find(0x0401), TlsSignatureScheme::find(0x0805)}) {
        DataBuffer digest, signature;
        EXPECT_TRUE(scheme->digest(TlsBytes::ofText("data"), digest)) << scheme->code;
        EXPECT_TRUE(credentials.sign(*scheme, digest, signature, log)) << scheme->code;
        EXPECT_TRUE(scheme->verify(credentials.key(), digest, signature, log)) << scheme->code;
    }
    chain->decRefCount();
}

TEST(CardDataPeer, NamesTheModulesOfACard) {
    const struct {
        const char* atr;
        int numPaths;
        const char* firstPath;
        bool readOnly;
    } cases[] = {{" 3b7f960000006a444e4965200101550410039000 ", 5, "/usr/lib/x86_64-linux-gnu/opensc-pkcs11.so", true},
                 {"3BD595FF8091FE1FC38073C8211385", 2, "/usr/lib/x64-athena/libASEP11.so", false},
                 // of a family that shares a record
                 {"3B9F958131FE9F006646530501001171DF000046000055", 5, "/usr/lib/libcastle.so.1.0.0", false},
                 {"3B00", 0, nullptr, false}};
    LogNull log;
    Owned<ClsJsonObject> cards(ClsJsonObject::createNewCls());
    ASSERT_TRUE(ClsPkcs11::GetCardDataJson(*cards, log));
    // A lookup has to overlook spaces and small letters. For an unknown ATR it fails with no
    // paths, so strAt gives null, and it still has to set readOnly, which starts without a value.
    for (const auto& c : cases) {
        StringBuffer name;
        bool readOnly;
        ExtPtrArraySb paths;
        EXPECT_EQ(ClsPkcs11::CardDataLookupAtr(*cards, c.atr, name, readOnly, paths, log), c.numPaths > 0) << c.atr;
        EXPECT_EQ(paths.getSize(), c.numPaths);
        EXPECT_STREQ(paths.strAt(0), c.firstPath);
        EXPECT_EQ(readOnly, c.readOnly);
    }

    const int count = cards->SizeOfArray(Text("cards"));
    EXPECT_GT(count, 0);
    for (int i = 0; i < count; i++) {
        Text atr, wanted;
        cards->put_I(i);
        EXPECT_TRUE(cards->StringOf(Text("cards[i].atr"), atr) && cards->StringOf(Text("cards[i].name"), wanted));
        StringBuffer name;
        bool readOnly;
        ExtPtrArraySb paths;
        // Since a record can stand for a family, this also shows that no other record answers for
        // an ATR that has its own.
        EXPECT_TRUE(ClsPkcs11::CardDataLookupAtr(*cards, atr.getUtf8(), name, readOnly, paths, log)) << atr.str();
        EXPECT_EQ(name.getString(), wanted.str()) << atr.str();
    }
}

}  // namespace
