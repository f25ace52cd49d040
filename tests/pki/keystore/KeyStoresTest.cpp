#include <filesystem>

#include "objects/ClsStringBuilder.h"
#include "pki/cert/ClsCert.h"
#include "pki/cert/ClsCertChain.h"
#include "pki/cms/CmsTest.h"
#include "pki/keys/ClsPrivateKey.h"
#include "pki/keystore/ClsJavaKeyStore.h"
#include "pki/keystore/ClsPfx.h"
#include "pki/keystore/ClsXmlCertVault.h"
#include "support/Mutations.h"
#include "support/Owned.h"
#include "support/Texts.h"

using namespace cms;

namespace {

using X = Text;

TestCa& ca() { return TestCa::shared(); }

string derOf(ClsCert* cert) { return cert ? str(owned(cert)->getCertificateDoNotDelete()->x509().der()) : "none"; }

string pemOf(ClsPrivateKey* key) {
    XString pem;
    if (key) owned(key)->GetPkcs8Pem(pem);
    return key ? openssl("pkey", pem.getUtf8()) : "none";
}

auto pfxOf(const TestCert& cert) {
    auto pfx = owned(ClsPfx::createNewCls());
    EXPECT_TRUE(pfx->LoadPfxBytes(Bytes(cert.pfx("pw")), X("pw")));
    return pfx;
}

auto certOf(const TestCert& cert, bool withKey = false) {
    auto object = owned(ClsCert::createNewCls());
    EXPECT_TRUE(object->LoadFromBinary(Bytes(cert.der())));
    EXPECT_TRUE(!withKey || object->SetPrivateKeyPem(X(cert.keyPem())));
    return object;
}

// Two keys with their chains and as trusted certificates, and a secret key.
auto fullStore(bool withSecretKey) {
    auto store = owned(ClsJavaKeyStore::createNewCls());
    EXPECT_TRUE(store->AddPfx(*pfxOf(ca().rsaLeaf()), X("Alice 😀"), X("keypass"))) << lastErrorText(*store);
    EXPECT_TRUE(store->AddPfx(*pfxOf(ca().ecLeaf()), X(), X("keypass")));
    EXPECT_TRUE(!withSecretKey ||
                store->AddSecretKey(X(string(32, 'a')), X("hex"), X(" AES "), X("Quo\"te"), X("keypass")));
    return store;
}

string fileOf(ClsJavaKeyStore& store, const string& password = "storepass") {
    DataBuffer file;
    EXPECT_TRUE(store.ToBinary(X(password), file));
    return str(file);
}

string keytool(const TempDir& dir, const string& arguments) {
    string said;
    EXPECT_EQ(
        runCommand("cd " + dir.dir() + " && keytool -J-Dfile.encoding=UTF-8 -noprompt " + arguments + " 2>&1", &said),
        0)
        << said;
    return said;
}

}  // namespace

// ---- PFX ----

TEST(PfxObjectPeer, IsBuiltFromObjectsAndOpensInOpenSsl) {
    auto source = pfxOf(ca().ecLeaf()), pfx = owned(ClsPfx::createNewCls());
    auto key = owned(source->GetPrivateKey(0));
    EXPECT_FALSE(pfx->AddPrivateKey(*key, *owned(ClsCertChain::createNewCls())));
    EXPECT_FALSE(pfx->AddPrivateKey(*key, *owned(certOf(ca().rsaLeaf())->GetCertChain())));
    EXPECT_FALSE(pfx->AddCert(*certOf(ca().rsaLeaf()), false));
    EXPECT_EQ(pfx->get_NumCerts(), 0);
    ASSERT_TRUE(pfx->AddCert(*owned(source->GetCert(0)), true)) << lastErrorText(*pfx);
    ASSERT_TRUE(pfx->AddCert(*owned(pfxOf(ca().rsaLeaf())->GetCert(0)), true));
    EXPECT_EQ(pfx->get_NumCerts(), 4);
    auto alone = owned(ClsPfx::createNewCls());
    EXPECT_TRUE(alone->AddCert(*certOf(ca().rsaLeaf(), true), true));
    EXPECT_NE(lastErrorText(*alone).find("warning: The chain isn't complete"), string::npos) << lastErrorText(*alone);

    XString id;
    ASSERT_TRUE(pfx->GetSafeBagAttr(true, 1, X("localKeyId"), id));
    EXPECT_EQ(derOf(pfx->FindCertByLocalKeyId(id, X("decimal"))), ca().rsaLeaf().der());
    EXPECT_EQ(derOf(pfx->FindCertByLocalKeyId(X("0102"), X("hex"))), "none");
    EXPECT_TRUE(pfx->SetSafeBagAttr(false, 0, X("localKeyId"), X("000102"), X("hex")));
    EXPECT_EQ(derOf(pfx->FindCertByLocalKeyId(X("258"), X("decimal"))), ca().ecLeaf().der());
    EXPECT_TRUE(pfx->SetSafeBagAttr(true, 0, X("friendlyName"), X("Alice"), X()));
    EXPECT_FALSE(pfx->SetSafeBagAttr(true, 2, X("friendlyName"), X("Nobody"), X()));

    pfx->put_AlgorithmId(X("PBES2"));
    pfx->put_Pbes2CryptAlg(X("3des"));
    DataBuffer file;
    ASSERT_TRUE(pfx->ToBinary(X("new"), file));
    const string pem = openssl("pkcs12 -nodes -passin pass:new", str(file));
    for (const string& part :
         {ca().ecLeaf().keyPem(), ca().rsaLeaf().keyPem(), ca().root().pem(), string("friendlyName: Alice")})
        EXPECT_NE(pem.find(part), string::npos) << pem;
    ASSERT_TRUE(source->LoadPfxBytes(file, X("new")));
    source->get_Pbes2CryptAlg(id);
    EXPECT_STREQ(id.getUtf8(), "3des-cbc");

    const string longPassword(40, 'p');
    for (const char* algorithm : {"", "PBE-SHA1-3DES", "pbes2"}) {
        pfx->put_AlgorithmId(X(algorithm));
        ASSERT_TRUE(pfx->ToBinary(X(longPassword), file));
        ASSERT_TRUE(source->LoadPfxBytes(file, X(longPassword)));
        EXPECT_EQ(openssl("pkcs12 -nodes -passin pass:" + longPassword, str(file)).find("failed"), string::npos);
    }
    for (const auto& [cipher, prf] : {std::pair{"aes256-gcm", "hmacWithSha256"}, {"aes256-cbc", "hmacWithSha265"}}) {
        pfx->put_Pbes2CryptAlg(X(cipher));
        pfx->put_Pbes2HmacAlg(X(prf));
        EXPECT_FALSE(pfx->ToBinary(X("new"), file)) << cipher;
    }
    pfx->put_AlgorithmId(X("aes256"));
    EXPECT_FALSE(pfx->ToBinary(X("new"), file));
}

// Earlier versions cut passwords of 32 characters and more, which no other program does.
TEST(PfxObject, OpensFilesUnderACutPassword) {
    const char file[] =
        "MIIDbwIBAzCCAysGCSqGSIb3DQEHAaCCAxwEggMYMIIDFDCB/gYJKoZIhvcNAQcBoIHwBIHtMIHqMIHnBgsqhkiG9w0BDAoBAqCBtDCBsTAc"
        "BgoqhkiG9w0BDAEDMA4ECCXgo024OQxwAgIH0ASBkNyrWxpkKhBVtHIPt6YTcYNAWlu5/c5ICnbWrxSDrmfUjMA2OK0MyicpN9zNjW7S1CZT"
        "FiErVSXg4oLC8C1YJr/7Bbi18bSCVOJMp772jZb30ePCxM0XDlH1XXg3CMIMiOcHzoXgd8GBFM1aQEdbNBocRgHv1PThA6LsqoFBc1rxtlYI"
        "zWgprkJY1YzBNz/feDEhMB8GCSqGSIb3DQEJFTESBBCUcEDPyOsqG78Q5GHZHJuVMIICDwYJKoZIhvcNAQcGoIICADCCAfwCAQAwggH1Bgkq"
        "hkiG9w0BBwEwHAYKKoZIhvcNAQwBAzAOBAgl4KNNuDkMcAICB9CAggHIWV26HBgL3J3SHgi5B1O5WBs96bY9RB5lOSoEawdMI3qgVb3GdgC/"
        "/rHcHJ/uW0zakjsvSb7wCJrQ3+rsPIbbdbqUNrHc3glr6OQmq5WaNFqMxxUpl4Sgwoq9mJ7wSMbk8ViJ/ZHgf/qGAEUVjljGaAO9GWXW9rmz"
        "cMZXysLUD4dPoFSIN43H20nXSbg4Ka7QD0X95yhO4PXs8+WasUufTSA84alEO2SF2ORGfiBNiCVJuR4D2leXm9raqHEdHCfQn4gm4GJC7Xu2"
        "Y4LSO4LFbZQQYigWGYXPUQIR5o+XqtPtqRx/qoFw7UKxXs+haydWo0NSdV2MVBnr6LncHEI6G13EHY2EM+WZT8V4csP6kijByYMY30QJQhGP"
        "ie5Z2cN5gIK4XGPGIvhGakZyzbBWUZMCME4YM+QMBH+ds7WE0IbUNf0v38M6RON35xfcwk2M2Ne95V/b+lX67KAzxfgBO84Izmt5s5pV192X"
        "hOWXOs8yCedtpTpGhzuEcnk5p/ueM0oh1JXtj1Sw8MWZfgbZfnr7egxL4tV8qPmVO7sBi1qlNiGQCBHsspdUJhPQij4bX5viHL+OrL+QXgBE"
        "h3sNrKHFSmnskz5bMDswHzAHBgUrDgMCGgQUBcGw66KsefiJgIX0937JPWjdPi4EFKKi+kbLNJ3SQAx1yORhuYqorJYIAgIH0A==";
    auto pfx = owned(ClsPfx::createNewCls());
    EXPECT_TRUE(pfx->LoadPfxEncoded(X(file), X("base64"), X(string(40, 'p')))) << lastErrorText(*pfx);
    EXPECT_EQ(pfx->get_NumPrivateKeys(), 1);
}

TEST(PfxObjectPeer, GoesToPemAndBack) {
    auto pfx = pfxOf(ca().rsaLeaf());
    XString pem, id, sameId, name;
    ASSERT_TRUE(pfx->SetSafeBagAttr(true, 0, X("localKeyId"), X("0102"), X("hex")));
    ASSERT_TRUE(pfx->SetSafeBagAttr(true, 0, X("friendlyName"), X("Alice"), X()));
    ASSERT_TRUE(pfx->SetSafeBagAttr(false, 0, X("friendlyName"), X("Alice's"), X()));
    ASSERT_TRUE(pfx->GetSafeBagAttr(true, 0, X("localKeyId"), id));
    EXPECT_FALSE(pfx->ToPemEx(true, false, false, true, X("aes265"), X("secret"), pem));
    ASSERT_TRUE(pfx->ToPemEx(true, false, false, true, X("aes128"), X("secret"), pem));
    EXPECT_EQ(openssl("pkey -passin pass:secret", pem.getUtf8()), ca().rsaLeaf().keyPem());
    ASSERT_TRUE(pfx->LoadPem(pem, X("secret"))) << lastErrorText(*pfx);
    EXPECT_EQ(pfx->get_NumCerts(), 1);
    EXPECT_EQ(pemOf(pfx->GetPrivateKey(0)), ca().rsaLeaf().keyPem());
    EXPECT_TRUE(pfx->GetSafeBagAttr(true, 0, X("localKeyId"), sameId));
    EXPECT_TRUE(sameId.equalsX(id));
    EXPECT_TRUE(pfx->GetSafeBagAttr(true, 0, X("friendlyName"), name));
    EXPECT_TRUE(name.equalsUtf8("Alice"));
    EXPECT_TRUE(pfx->GetSafeBagAttr(false, 0, X("friendlyName"), name));
    EXPECT_TRUE(name.equalsUtf8("Alice's"));
    EXPECT_FALSE(pfx->LoadPem(X(ca().root().pem()), X()));
    EXPECT_EQ(pfx->get_NumPrivateKeys(), 0);
    EXPECT_FALSE(pfx->LoadPem(X(ca().rsaLeaf().keyPem()), X()));
    EXPECT_NE(lastErrorText(*pfx).find("Failed to find/build certificate chain for a private key."), string::npos);
}

// ---- Java key stores ----

TEST(JavaKeyStore, TheDigestDecidesWhetherAFileLoads) {
    auto store = owned(ClsJavaKeyStore::createNewCls());
    EXPECT_EQ(fileOf(*store).size(), 32u);
    ASSERT_TRUE(store->AddSecretKey(X("01020304"), X("hex"), X("HmacSHA256"), X("k"), X("пароль")));
    EXPECT_FALSE(store->AddSecretKey(X("010203"), X("hex"), X("AES"), X("short"), X("pw")));
    EXPECT_NE(lastErrorText(*store).find("Invalid secret key."), string::npos);
    const string file = fileOf(*store, "pw"), cut = file.substr(0, file.size() - 20);
    const struct {
        const string& file;
        const char* password;
        bool verify, loads;
    } cases[] = {{file, "pw", true, true},   {file, "other", true, false},  {file, "", true, false},
                 {cut, "pw", true, false},   {file, "other", false, false}, {file, "", false, true},
                 {cut, "other", false, true}};
    for (const auto& c : cases) {
        store->put_VerifyKeyedDigest(c.verify);
        EXPECT_EQ(store->LoadBinary(X(c.password), Bytes(c.file)), c.loads) << &c - cases;
        EXPECT_EQ(store->get_NumSecretKeys(), c.loads ? 1 : 0);
    }
    XString key;
    EXPECT_FALSE(store->GetSecretKey(X(""), 0, X("hex"), key));
    EXPECT_TRUE(store->GetSecretKey(X("пароль"), 0, X("hex"), key));
    EXPECT_TRUE(key.equalsUtf8("01020304"));

    const struct {
        string data, sentence, cause;
        bool isPfx;
    } refused[] = {
        {file, "keyed digest verification failed.", "keyed digest verification failed: the password", false},
        {"abc", "Failed to parse magic number.", "The data are no Java key store. ZvPfxU loads", false},
        {fromHex("3003020103"), "Invalid JKS magic number.", "The data are no Java key store. ZvPfxU loads", false},
        {fromHex("3010 020103 300B 06092A864886F70D010701"), "Invalid JKS magic number.",
         "The data are no Java key store. ZvPfxU loads", true}};
    for (const auto& c : refused) {
        EXPECT_FALSE(store->LoadBinary(X("other"), Bytes(c.data)));
        const string log = lastErrorText(*store);
        EXPECT_NE(log.find(c.sentence), string::npos) << log;
        EXPECT_NE(log.find("cause: " + c.cause), string::npos) << log;
        EXPECT_EQ(log.find("This is actually a PFX file (not a Java KeyStore)") != string::npos, c.isPfx) << log;
    }
}

TEST(JavaKeyStorePeer, KeysNeedTheirChainsAndTheirPasswords) {
    auto store = owned(ClsJavaKeyStore::createNewCls());
    auto alone = certOf(ca().ecLeaf(), true);
    EXPECT_FALSE(store->AddPrivateKey(*alone, X(), X("pw")));
    EXPECT_NE(lastErrorText(*store).find("not completed to a root"), string::npos);
    auto vault = owned(ClsXmlCertVault::createNewCls());
    ASSERT_TRUE(vault->AddCert(*certOf(ca().intermediate())));
    ASSERT_TRUE(vault->AddCert(*certOf(ca().root())));
    ASSERT_TRUE(store->UseCertVault(*vault));
    ASSERT_TRUE(store->AddPrivateKey(*alone, X("My='Key"), X("pw")));

    auto chain = owned(store->FindCertChain(X("MYKEY"), false));
    ASSERT_TRUE(chain && chain->get_NumCerts() == 3);
    EXPECT_FALSE(owned(chain->GetCert(0))->HasPrivateKey());
    EXPECT_FALSE(store->FindCertChain(X("MYKEY"), true));
    EXPECT_FALSE(store->ChangePassword(0, X("other"), X("new")));
    ASSERT_TRUE(store->ChangePassword(0, X(" pw "), X("new ")));
    ASSERT_TRUE(store->ChangePassword(0, X("new "), X(" ")));
    ASSERT_TRUE(store->ChangePassword(0, X(" "), X("new")));
    EXPECT_EQ(pemOf(store->GetPrivateKey(X("pw"), 0)), "none");
    EXPECT_EQ(pemOf(store->FindPrivateKey(X("new"), X("mykey"), true)), ca().ecLeaf().keyPem());
    EXPECT_FALSE(store->RemoveEntry(3, 0));
    EXPECT_FALSE(store->RemoveEntry(2, 1));
    EXPECT_FALSE(store->SetAlias(2, 0, X(" ")));
    EXPECT_FALSE(owned(store->ToPfx(X("pw"))));  // it would be empty
    EXPECT_TRUE(owned(store->ToPfx(X("new"))));
    EXPECT_TRUE(store->RemoveEntry(2, 0));
    EXPECT_EQ(store->get_NumPrivateKeys(), 0);
}

TEST(JavaKeyStorePeer, ConvertsToOtherContainers) {
    auto store = fullStore(true);
    CertOrder stranger;
    stranger.selfSigned = true;
    ASSERT_TRUE(store->AddTrustedCert(*certOf(ca().issue(stranger)), X("stranger")));
    ASSERT_TRUE(store->ChangePassword(0, X("keypass"), X("other")));

    auto pfx = owned(store->ToPfx(X("keypass")));
    ASSERT_TRUE(pfx);
    EXPECT_EQ(pfx->get_NumPrivateKeys(), 1);
    EXPECT_EQ(pfx->get_NumCerts(), 5);
    XString alias, ofKey, ofCert, ofTrusted;
    EXPECT_TRUE(store->GetPrivateKeyAlias(1, alias));
    EXPECT_TRUE(pfx->GetSafeBagAttr(true, 0, X("friendlyName"), ofKey));
    EXPECT_TRUE(pfx->GetSafeBagAttr(false, 0, X("friendlyName"), ofCert));
    EXPECT_TRUE(pfx->GetSafeBagAttr(false, 4, X("friendlyName"), ofTrusted));
    EXPECT_FALSE(alias.isEmpty()) << ofKey.getUtf8();
    EXPECT_TRUE(ofKey.equalsX(alias)) << ofKey.getUtf8();
    EXPECT_TRUE(ofCert.equalsX(alias)) << ofKey.getUtf8();
    EXPECT_STREQ(ofTrusted.getUtf8(), "stranger");
    const TempDir dir;
    ASSERT_TRUE(pfx->ToFile(X("storepass"), X(dir.path("pfx"))));
    const string listed = keytool(dir, "-list -keystore pfx -storepass storepass");
    const string entry = listed.substr(std::min(listed.find("stranger, "), listed.size()));
    EXPECT_NE(entry.substr(0, entry.find('\n')).find("trustedCertEntry"), string::npos) << listed;
    EXPECT_EQ(owned(pfx->ToJavaKeyStore(X(), X("pw")))->get_NumPrivateKeys(), 1);
    auto pem = owned(store->ToPem(X("other")));
    ASSERT_TRUE(pem) << lastErrorText(*store);
    EXPECT_EQ(pemOf(owned(pem->ToJks(X("a"), X("pw")))->GetPrivateKey(X("pw"), 0)), ca().rsaLeaf().keyPem());

    ClsStringBuilder text;
    ASSERT_TRUE(store->ToJwkSet(X("keypass"), text));
    EXPECT_TRUE(text.m_str.endsWithUtf8(
        R"(]},{"kty":"oct","alg":"AES","k":"qqqqqqqqqqqqqqqqqqqqqg","kid":"quo\"te"}]})", false))
        << text.m_str.getUtf8();
    auto json = owned(ClsJsonObject::createNewCls());
    ASSERT_TRUE(json->LoadSb(text)) << lastErrorText(*store);
    ASSERT_TRUE(store->LoadJwkSet(X("pw"), *json)) << lastErrorText(*store);
    EXPECT_EQ(pemOf(store->FindPrivateKey(X("pw"), X("localhost"), true)), ca().ecLeaf().keyPem());
    EXPECT_EQ(store->get_NumTrustedCerts() + store->get_NumSecretKeys(), 2);
    EXPECT_FALSE(json->Load(X(R"({"keys":[{"kty":"OKP"}]})")) && store->LoadJwkSet(X("pw"), *json));
}

TEST(KeyFilesPeer, AreTheirOwnersAlone) {
    const TempDir dir;
    const auto modeAfter = [&](bool saved) {
        EXPECT_TRUE(saved);
        const auto mode = std::filesystem::status(dir.path("f")).permissions();
        std::filesystem::remove(dir.path("f"));
        return mode;
    };
    const X file(dir.path("f")), password("pw");
    const auto cert = certOf(ca().ecLeaf(), true);
    const auto key = owned(cert->ExportPrivateKey());
    const auto onlyOwner = std::filesystem::perms(0600);
    EXPECT_EQ(modeAfter(cert->ExportToPfxFile(file, password, false)), onlyOwner);
    EXPECT_EQ(modeAfter(key->SavePkcs8EncryptedFile(password, file)), onlyOwner);
    EXPECT_EQ(modeAfter(key->SavePkcs8EncryptedPemFile(password, file)), onlyOwner);
    EXPECT_EQ(modeAfter(pfxOf(ca().ecLeaf())->ToFile(password, file)), onlyOwner);
    EXPECT_EQ(modeAfter(fullStore(false)->ToFile(password, file)), onlyOwner);
}

TEST(SlowJavaKeyStorePeer, KeytoolOpensEveryEntry) {
    for (const bool jceks : {false, true}) {
        const TempDir dir;
        dir.write("ours", fileOf(*fullStore(jceks), "keypass"));
        const string said = keytool(
            dir, string("-importkeystore -srckeystore ours -srcstorepass keypass -srcstoretype ") +
                     (jceks ? "JCEKS" : "JKS") + " -destkeystore copy -deststoretype JCEKS -deststorepass keypass");
        // The two trusted certificates have the same subject.
        EXPECT_NE(said.find(string(jceks ? "5" : "4") + " entries successfully imported, 0 entries failed"),
                  string::npos)
            << said;

        // And we open what it has written, with its own protection.
        auto back = owned(ClsJavaKeyStore::createNewCls());
        ASSERT_TRUE(back->LoadFile(X("keypass"), X(dir.path("copy")))) << lastErrorText(*back);
        EXPECT_EQ(pemOf(back->FindPrivateKey(X("keypass"), X("alice 😀"), true)), ca().rsaLeaf().keyPem());
        XString key;
        EXPECT_EQ(
            back->GetSecretKey(X("keypass"), 0, X("hex"), key) && key.equalsIgnoreCaseUtf8(string(32, 'a').c_str()),
            jceks);
        EXPECT_EQ(toHex(fileOf(*back).substr(0, 4)), "cececece");
    }
}

TEST(SlowJavaKeyStorePeer, SurvivesMutation) {
    auto store = fullStore(true);
    store->put_VerifyKeyedDigest(false);
    Mutations(4000).of({fileOf(*store)}, [&store](const string& file) {
        ClsStringBuilder text;
        EXPECT_TRUE(store->LoadBinary(X(), Bytes(file)) ? store->ToJwkSet(X("keypass"), text)
                                                        : store->get_NumTrustedCerts() == 0);
    });
}
