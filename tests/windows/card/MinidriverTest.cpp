#include <filesystem>

#include "json/ClsJsonObject.h"
#include "objects/ClsBinData.h"
#include "pki/algorithms/ClsRsa.h"
#include "pki/crypt/ClsCrypt2.h"
#include "pki/keys/ClsPublicKey.h"
#include "pki/smartcard/ClsSCard.h"
#include "publickey/ec/_zvEccKey.h"
#include "support/Hex.h"
#include "windows/card/CardTest.h"
#include "windows/platform/VendorLibrary.h"
// The system's header comes last.
#include "windows/card/CardTypes.h"
// The compiler's declaration of the card interface needs that of PC/SC.
#include <winscard.h>
// Then it can come.
#include <cardmod.h>

// As far as the compiler's own declaration goes.
#define SAME_PLACE(ours, theirs) static_assert(offsetof(cardmod::CardData, ours) == offsetof(CARD_DATA, theirs))
// The card module finds these fields by their offsets alone, so one in the wrong place would make
// the driver call another function or hand over the wrong value. A wrong size anywhere before a
// compared field moves that field and stops the build.
SAME_PLACE(cardName, pwszCardName);
SAME_PLACE(cache, pvCacheContext);
SAME_PLACE(card, hScard);
SAME_PLACE(deleteContainer, pfnCardDeleteContainer);
SAME_PLACE(authenticatePin, pfnCardAuthenticatePin);
SAME_PLACE(createFile, pfnCardCreateFile);
SAME_PLACE(queryFreeSpace, pfnCardQueryFreeSpace);
SAME_PLACE(signData, pfnCardSignData);
SAME_PLACE(getDhAgreement, pfnCspGetDHAgreement);
static_assert(offsetof(cardmod::SigningInfo, padding) == offsetof(CARD_SIGNING_INFO, dwPaddingType));
static_assert(offsetof(cardmod::ContainerInfo, exchangeKey) == offsetof(CONTAINER_INFO, pbKeyExPublicKey));

namespace {

string textOf(ClsJsonObject& json) {
    XString text;
    json.Emit(text);
    return text.getUtf8();
}

string nameIn(ClsCert& cert) { return commonName(cert.getCertificateDoNotDelete()); }

// Each test gets a new fixture and with it an empty JSON object.
struct Minidriver : CardTest {
    const Ref<ClsJsonObject> json = make<ClsJsonObject>();
};

TEST_F(Minidriver, FindsTheVersionThatTheModuleTakes) {
    // The driver asks for version 7 first and goes down, so version 5 takes three calls. A module
    // that tells its version when it refuses saves the step over 6, and two calls are enough.
    const struct {
        unsigned int version;
        bool tells;
        int calls;
    } cases[] = {{7, false, 1}, {6, false, 2}, {5, false, 3}, {5, true, 2}};
    for (const auto& c : cases) {
        card.version = c.version;
        card.tellsVersion = c.tells;
        card.calls.clear();
        logIn();
        EXPECT_EQ(card.calls["acquireContext"], c.calls);
        // A second context isn't opened while the first is held.
        EXPECT_FALSE(acquire());
        EXPECT_EQ(driver->get_MaxContainers(), 12);
        EXPECT_TRUE(driver->GenerateKey(0, x("kex"), x("ecc"), 384, x("")));
        // In the card interface 7 stands for an exchange key on the curve P-384, which comes from
        // "kex", "ecc" and 384 together.
        EXPECT_EQ(card.lastKeySpec, 7u);
        EXPECT_TRUE(driver->DeleteContext());
        // Without a context there is no number to give, and -1 says so.
        EXPECT_EQ(driver->get_MaxContainers(), -1);
        EXPECT_EQ(card.openHandles, 0);
    }
    // No context means no attempt at all: -2 is neither success, which is 0, nor a number of tries
    // left.
    EXPECT_EQ(driver->PinAuthenticate(x("user"), x("1")), -2);
    EXPECT_TRUE(logged("Must first AcquireContext."));

    card.isInserted = false;
    EXPECT_FALSE(acquire());
    EXPECT_TRUE(logged("No card is in the reader."));
    EXPECT_EQ(card.openHandles, 0);
}

TEST_F(Minidriver, TheDatabaseNamesTheModule) {
    const StandInLibrary module("own.dll", StandInLibrary::kPresent);
    StandInCard::addType("A longer one", "\x3B\x02\x14\x50\x01", "\xFF\xFF\xFF\xFF\xFF", L"missing.dll");
    // The mask says which bits count. In the third byte F0 keeps the upper half: 14 and 1F both
    // give 10 and match, while 24 gives 20 and doesn't. The blanks around the file name must not
    // get in the way.
    StandInCard::addType("Masked", "\x3B\x02\x1F\x50", "\xFF\xFF\xF0\xFF", L" own.dll ");
    StandInCard::addType("Without a module", "\x3B\x01", "\xFF\xFF", nullptr);
    const struct {
        string atr;
        const char* name;
    } cases[] = {{"\x3B\x02\x14\x50", "Masked"},
                 {"\x3B\x02\x24\x50", "Identity Device (NIST SP 800-73 [PIV])"},
                 {"\x3B\x01", "Without a module"},
                 {"\x3B\x02\x14\x50\x01", ""}};
    for (const auto& c : cases) {
        card.atr = c.atr;
        // The empty name marks the ATR whose module is missing; there the driver must fail and
        // report no name.
        EXPECT_EQ(acquire(), *c.name != 0) << log();
        EXPECT_EQ(cardName(), c.name);
        driver->DeleteContext();
    }

    // The same masked entry must also show up in the list of readers, with the blanks around the
    // module's name gone.
    card.atr = cases[0].atr;
    EXPECT_TRUE(make<ClsSCard>()->FindSmartcards(*json));
    EXPECT_NE(textOf(*json).find(R"("windows":{"miniDriver":"own.dll"})"), string::npos) << textOf(*json);
}

TEST(CardTypes, AKnownCardNeedsItsDriver) {
    LogNull log;
    CardType type;
    const StringBuffer atr("3B7F96000080318065B084413DF6120FFE829000");
    // The ATR is on the list, but as long as the driver's file isn't in the system's folder the
    // card counts as unknown.
    EXPECT_FALSE(checkKnownAtrs(atr, type, log));
    StringBuffer path;
    ASSERT_TRUE(appendSystemPath("AxaltoCM.dll", path));
    // An empty file is enough, as its content plays no part in the answer.
    fclose(fopen(path.getString(), "w"));
    EXPECT_TRUE(checkKnownAtrs(atr, type, log));
    remove(path.getString());
    EXPECT_STREQ(type.cardName.getString(), "IDPrime MD T=0");
    EXPECT_TRUE(type.dllFilename.equals(path));
}

// Where the system has no database of cards.
TEST_F(Minidriver, SomeCardsAreToldByTheirReader) {
    // In the first three rows "3B" is merely how an ATR begins and tells no card apart, so the
    // reader's name has to decide together with the driver that is installed.
    const struct {
        const char *driver, *reader, *atr, *name;
    } cases[] = {{"eps2003csp11.dll", "FS USB Token 0", "3B", "ePass2003"},
                 {"eps2003csp11.dll", "HYPERSECU USB Token 0", "3B", "ePass2003"},
                 {"HyperPKICsp11_2003.dll", "HYPERSECU USB Token 0", "3B", "ePass2003"},
                 {"DNIeCMx64.dll", "FS USB Token 0", "3B7F960000006A444E4965", "DNIeCM"}};
    for (const auto& c : cases) {
        CardType type;
        StringBuffer path;
        EXPECT_FALSE(checkKnownReaders(c.reader, c.atr, type, quiet)) << c.driver;
        ASSERT_TRUE(appendSystemPath(c.driver, path));
        fclose(fopen(path.getString(), "w"));
        EXPECT_TRUE(checkKnownReaders(c.reader, c.atr, type, quiet)) << c.driver;
        // This must also leave type as it was, since the name and path from the call before are
        // compared only afterwards.
        EXPECT_FALSE(checkKnownReaders("FS USB Token 1", "3B7F", type, quiet));
        EXPECT_TRUE(type.cardName.equals(c.name)) << c.driver;
        EXPECT_TRUE(type.dllFilename.equals(path)) << c.driver;
        // The last row goes through the driver as well, to show which source wins.
        if (&c == std::end(cases) - 1) {
            const StandInLibrary module(c.driver, StandInLibrary::kPresent);
            card.atr = fromHex(c.atr);
            EXPECT_TRUE(acquire());
            EXPECT_TRUE(cardName() != c.name);
            EXPECT_TRUE(driver->DeleteContext());
            // This takes the database of cards away. Before it the driver reports another name;
            // after it the library's own list has to do.
            RegDeleteTreeA(HKEY_LOCAL_MACHINE, "SOFTWARE");
            EXPECT_TRUE(acquire()) << log();
            EXPECT_EQ(cardName(), c.name);
        }
        remove(path.getString());
    }
}

TEST(VendorLibrary, IsNeverTakenFromTheCurrentDirectory) {
    const TempDir dir;
    StringBuffer real, reason;
    ASSERT_TRUE(appendSystemPath("version.dll", real));
    // A copy of a real library, so that a refusal can only be due to the place where it lies.
    dir.write("planted.dll", TempDir::read(real.getString()));
    const auto before = std::filesystem::current_path();
    const string path = getenv("PATH");
    std::filesystem::current_path(dir.dir());
    SharedLibrary library;
    // The current directory is on the path twice over, as "." and as the empty entries.
    SetEnvironmentVariableA("PATH", ".;;");
    EXPECT_FALSE(loadVendorLibrary(library, "planted.dll", reason));
    SetEnvironmentVariableA("PATH", dir.dir().c_str());
    // The same folder is accepted once the path names it in full, and the name may come without
    // its ending.
    EXPECT_TRUE(loadVendorLibrary(library, "planted", reason)) << reason.getString();
    SetEnvironmentVariableA("PATH", path.c_str());
    // The directory belongs to the whole process and must be changed back before the folder is
    // removed, which Windows refuses for a current one.
    std::filesystem::current_path(before);
}

TEST_F(Minidriver, SurvivesAModuleThatCrashes) {
    // The crash has to come back as a plain failure that leaves no context, so there is nothing to
    // delete either.
    card.crashingFunction = "acquireContext";
    EXPECT_FALSE(acquire());
    EXPECT_FALSE(driver->DeleteContext());
    card.crashingFunction = "readFile";
    // The same driver object must still be usable after the crash; this time the context is made
    // and only reading fails.
    logIn();
    EXPECT_EQ(certs(""), "failed");
    EXPECT_TRUE(logged("scardError: 0x1"));
}

TEST_F(Minidriver, Pins) {
    ASSERT_TRUE(acquire());
    // A text that begins with a brace but is no proper JSON is refused rather than sent to the
    // card as a PIN, which would cost a try. The count below confirms it.
    for (const char* broken : {R"({"user": "12)", R"({"user": 12:34})", "{user}"})
        EXPECT_FALSE(driver->multiPinAuthenticate(x(broken), quiet)) << broken;
    // An object without members asks for no login, and that succeeds.
    EXPECT_TRUE(driver->multiPinAuthenticate(x("{ }"), quiet));
    EXPECT_FALSE(driver->multiPinAuthenticate(x(R"( {"user": "wrong", "3": "333"})"), quiet));
    EXPECT_TRUE(driver->pinWasRefused());
    // The first refused PIN ends the list: the one for "3" isn't tried any more.
    EXPECT_EQ(card.calls["authenticate"], 1);
    // A text without braces is the user's PIN.
    EXPECT_TRUE(driver->multiPinAuthenticate(x(StandInCard::kPin), quiet));
    EXPECT_TRUE(driver->multiPinAuthenticate(x(R"({"3": "333", "Admin": "admin"})"), quiet));
    EXPECT_TRUE(driver->PinDeauthenticate(x("admin")));
    // 1 is the user and 3 the role given by its number. The administrator, logged in as "Admin" in
    // spite of the capital, is out again.
    EXPECT_EQ(card.loggedIn, (std::set<unsigned int>{1, 3}));

    EXPECT_EQ(driver->PinChange(x("3"), x("333"), x("S3CRET")), 0);
    // The log must not show a PIN, neither a new one nor, further down, one that was refused.
    EXPECT_FALSE(logged("S3CRET"));
    EXPECT_EQ(driver->PinAuthenticateHex(x("3"), x("533343524554")), 0);
    // A wrong PIN answers with the tries left, 2 and then 1. When none is left it is -1 and stays
    // so, because 0 means success.
    for (int expected : {2, 1, -1, -1}) EXPECT_EQ(driver->PinAuthenticate(x("role3"), x("S3CRET")), expected);
    EXPECT_FALSE(logged("S3CRET"));
}

TEST_F(Minidriver, Files) {
    logIn();
    const auto data = make<ClsBinData>();
    const auto names = make<ClsStringTable>();
    data->m_data.append("abc", 3);
    // A blank folder name is the root, as the key "/new" shows.
    EXPECT_TRUE(driver->WriteFile(x(" "), x("new"), *data));
    EXPECT_EQ(card.files["/new"], "abc");
    EXPECT_TRUE(driver->ReadFile(x(""), x("new"), *data));
    // Still 3 and not 6: reading replaces what the object held.
    EXPECT_EQ(data->m_data.getSize(), 3u);
    EXPECT_TRUE(driver->EnumFiles(x(""), *names));
    EXPECT_EQ(names->get_Count(), 1);
    // Without its container map the card simply lists no certificates, while asking for the map
    // itself fails.
    EXPECT_TRUE(driver->CardDeleteFile(x("mscp"), x("cmapfile")));
    EXPECT_EQ(certs(""), "");
    EXPECT_FALSE(driver->GetCspContainerMap(*json));
}

TEST_F(Minidriver, CertificatesAreImportedListedAndFound) {
    logIn();
    import("rsa", 10, "kex");
    // Makes the container of the next import the default one, which the map below shows at index
    // 2.
    driver->put_UncommonOptions(x("MakeDefaultContainer"));
    import("ec", 2, "sig");
    // The map has 86 bytes for each container and must reach to index 10, so 11 records are there.
    // The later import at index 2 doesn't shorten it.
    EXPECT_EQ(card.files["mscp/cmapfile"].size(), 11u * 86);
    // The index is in the file's name in hex, 10 as 0a. The bytes 1 and 0 in front mark a
    // compressed certificate.
    EXPECT_EQ(card.files["mscp/kxc0a"].substr(0, 2), string("\1\0", 2));
    // With 12 containers the indexes go from 0 to 11. 256 is tried because it would become 0 if it
    // were cut to a byte, and would then hit a real container.
    for (int outside : {-1, 12, 256}) EXPECT_FALSE(driver->GenerateKey(outside, x("sig"), x("ecc"), 256, x("")));
    EXPECT_EQ(card.keys.size(), 2u);

    ASSERT_TRUE(driver->DeleteContext());
    ASSERT_TRUE(acquire());
    // The order is that of the containers, 2 before 10, and not that of the imports.
    EXPECT_EQ(certs("cn"), "ec holder\nrsa holder\n");
    EXPECT_EQ(certs("issuerCN"), "0C2D:ec holder\n0A1B:rsa holder\n");
    ASSERT_TRUE(driver->GetCspContainerMap(*json));
    // Index 10 follows directly, so empty containers are left out.
    EXPECT_NE(textOf(*json).find(R"(}","default":true,"sigKeySizeBits":384,"kexKeySizeBits":0,"sigCert":{"serialNum":)"
                                 R"("0C2D","issuerCN":"ec holder","subjectCN":"ec holder"}},{"index":10,"guid":"{)"),
              string::npos)
        << textOf(*json);

    const struct {
        const char *part, *value, *name;
    } cases[] = {{"serial", "0a1b", "rsa holder"},
                 {"subjectCN", "ec holder", "ec holder"},
                 {"subjectCN", "EC holder", "none"},
                 {"policyOid", " 1.2.3.2587", "rsa holder"},
                 {"policyOid", "1.2.3.258", "none"}};
    for (const auto& c : cases) {
        found = make<ClsCert>();
        driver->FindCert(x(c.part), x(c.value), *found);
        EXPECT_EQ(nameIn(*found), c.name) << c.value;
    }
    // -1 leaves the container open; the one certificate for key exchange is found at 10.
    EXPECT_TRUE(driver->GetCert(-1, x("kex"), *found));
    EXPECT_EQ(nameIn(*found), "rsa holder");
    EXPECT_FALSE(found->get_PrivateKeyExportable());
    // The private key can't leave the card, so this certificate can't be imported into another
    // container.
    EXPECT_FALSE(driver->ImportCert(*found, 0, x("sig"), x("")));
    EXPECT_TRUE(driver->GetCert(2, x(""), *found));
    // 0 and 11 are empty, and 2 has only a signature key, which doesn't count when "kex" is asked
    // for.
    for (int none : {0, 2, 11}) EXPECT_FALSE(driver->GetCert(none, x("kex"), *found));
}

TEST_F(Minidriver, ACertificateObjectFindsTheCardByItself) {
    const StandInLibrary withoutCng("ncrypt.dll", StandInLibrary::kMissing),
        module("own.dll", StandInLibrary::kPresent);
    logIn();
    import("rsa", 0, "kex");
    import("ec", 1, "sig");
    driver->DeleteContext();
    // The certificate object knows nothing of the driver above and gets to the module through the
    // card's entry in the database.
    StandInCard::addType("Own", card.atr, string(card.atr.size(), '\xFF'), L"own.dll");
    EXPECT_FALSE(found->LoadFromSmartcard(x("cn=nobody")));
    for (const auto& [selector, name] : {std::pair{"", "rsa holder"}, {"CN=ec holder", "ec holder"}}) {
        EXPECT_TRUE(found->LoadFromSmartcard(x(selector))) << lastErrorText(*found);
        EXPECT_TRUE(found->HasPrivateKey()) << lastErrorText(*found);
        EXPECT_EQ(nameIn(*found), name);
    }
    // With minidrivers switched off and CNG missing, no other way to this card is left.
    found->put_UncommonOptions(x("NoScMinidriver"));
    EXPECT_FALSE(found->LoadFromSmartcard(x("")));
}

TEST_F(Minidriver, DeletingACertificateSparesItsNeighbour) {
    logIn();
    import("rsa", 0, "kex");
    import("ec", 0, "sig");
    // Both certificates are in container 0, one for each kind of key. When the card fails in the
    // middle, the certificate must still be found and listed afterwards.
    card.failingFunction = "enumFiles";
    EXPECT_FALSE(driver->DeleteCert(*holder("ec"), false));
    EXPECT_TRUE(driver->FindCert(x("cn"), x("ec holder"), *found));
    card.failingFunction = "deleteFile";
    EXPECT_FALSE(driver->DeleteCert(*holder("ec"), true));
    EXPECT_EQ(certs(""), "rsa holder\nec holder\n");

    card.failingFunction = "";
    // The certificate goes but the answer is false: its key shares the container with the
    // neighbour's and has to stay, so both keys are still counted.
    EXPECT_FALSE(driver->DeleteCert(*holder("ec"), true));
    EXPECT_EQ(certs(""), "rsa holder\n");
    EXPECT_EQ(card.keys.size(), 2u);
    EXPECT_TRUE(driver->DeleteCert(*holder("ec"), true));
    // With the last certificate gone nobody needs the container any more, and both keys go with
    // it.
    EXPECT_TRUE(driver->DeleteCert(*holder("rsa"), true));
    EXPECT_TRUE(card.keys.empty());
    // The record of container 0 is emptied, not cut off: 86 zero bytes remain.
    EXPECT_EQ(card.files, (std::map<string, string>{{"mscp/cmapfile", string(86, 0)}}));
}

TEST_F(Minidriver, SignsData) {
    logIn();
    import("rsa", 0, "sig");
    import("ec", 1, "kex");
    const auto data = make<ClsBinData>(), signature = make<ClsBinData>();
    data->m_data.append("data", 4);
    const auto rsa = make<ClsRsa>();
    ASSERT_TRUE(rsa->SetX509Cert(*holder("rsa"), false));
    for (const char* scheme : {"PSS", "PKCS"}) {
        for (const char* hash : {"sha1", "md5", "sha256", "sha512"}) {
            driver->put_RsaPaddingScheme(x(scheme));
            driver->put_RsaPaddingHash(x(hash));
            ASSERT_TRUE(driver->SignData(0, x("kex"), x(hash), *data, *signature)) << log();
            // The second letter tells "PSS" from "PKCS", so the verifier expects the padding that
            // the card was asked for.
            rsa->put_OaepPadding(scheme[1] == 'S');
            EXPECT_TRUE(rsa->VerifyBytes(data->m_data, x(hash), signature->m_data)) << scheme << hash;
        }
    }
    // The padding's hash is still sha512 from the last round and doesn't fit sha256.
    EXPECT_FALSE(driver->SignData(0, x("sig"), x("sha256"), *data, *signature));
    driver->put_RsaPaddingHash(x("sha3-256"));
    EXPECT_FALSE(driver->SignData(0, x("sig"), x("sha3-256"), *data, *signature));
    // Without a hash the data itself is padded and signed, so opening the signature gives back the
    // same four bytes.
    driver->put_RsaPaddingHash(x("none"));
    DataBuffer recovered;
    EXPECT_TRUE(driver->SignData(0, x("sig"), x(""), *data, *signature));
    EXPECT_TRUE(rsa->OpenSslVerifyBytes(signature->m_data, recovered));
    EXPECT_TRUE(recovered.equals(data->m_data));

    const auto sigKey = make<ClsPublicKey>(), kexKey = make<ClsPublicKey>();
    ASSERT_TRUE(driver->GetContainerKeys(1, *sigKey, *kexKey));
    _zvPublicKey key;
    ASSERT_TRUE(sigKey->copyTo(key, quiet));
    // Container 1 has just an exchange key. The missing signature key comes as an empty one and
    // not as a failure.
    ASSERT_TRUE(key.isEmpty());
    ASSERT_TRUE(kexKey->copyTo(key, quiet));
    ASSERT_TRUE(key.isEcc());
    // Modules may give the numbers of an ECDSA signature in reversed byte order. The driver has to
    // notice, so the signature must be valid in both rounds.
    for (bool reversed : {false, true}) {
        card.reversesEcdsa = reversed;
        ASSERT_TRUE(driver->SignData(1, x("kex"), x("none"), *data, *signature)) << log();
        bool valid = false;
        // No hash was made, so the four bytes of data are verified as if they were one.
        key.getEccKey_careful()->eccVerifyHash(signature->m_data.getData2(), signature->m_data.getSize(), true,
                                               data->m_data.getData2(), 4, valid, quiet, 0);
        EXPECT_TRUE(valid);
    }
}

TEST_F(Minidriver, ACertificateSignsOnItsCard) {
    logIn();
    import("rsa", 0, "kex");
    import("ec", 1, "sig");
    DataBuffer data, signature, content;
    data.append("data", 4);
    for (int index : {0, 1}) {
        card.loggedIn.clear();
        card.calls.clear();
        ASSERT_TRUE(driver->DeleteContext());
        ASSERT_TRUE(acquire());
        ASSERT_TRUE(driver->GetCert(index, x(""), *found));
        const auto signs = [&](const char* pin) {
            found->put_SmartCardPin(x(pin));
            const auto crypt = make<ClsCrypt2>();
            crypt->put_HashAlgorithm(x("sha256"));
            return crypt->SetSigningCert(*found) && crypt->OpaqueSignBytes2(data, signature);
        };
        EXPECT_FALSE(signs(""));
        EXPECT_FALSE(signs("wrong"));
        EXPECT_EQ(card.triesLeft, 2u);
        EXPECT_TRUE(signs(StandInCard::kPin));
        EXPECT_TRUE(signs(StandInCard::kPin));
        // One login is the wrong PIN's and one the first right one's. The empty PIN never reaches
        // the card, and the second signature makes use of the login that is there.
        EXPECT_EQ(card.calls["authenticate"], 2);
        EXPECT_TRUE(make<ClsCrypt2>()->OpaqueVerifyBytes(signature, content));
        EXPECT_TRUE(content.equals(data));
    }

    // The certificate keeps the card.
    ASSERT_TRUE(driver->GetCert(0, x(""), *found));
    driver.reset();
    const auto onCard = make<ClsRsa>(), inMemory = make<ClsRsa>();
    EXPECT_TRUE(onCard->SetX509Cert(*found, true));
    EXPECT_TRUE(onCard->SignBytes(data, x("sha256"), signature));
    EXPECT_TRUE(inMemory->SetX509Cert(*holder("rsa"), true));
    EXPECT_TRUE(inMemory->SignBytes(data, x("sha256"), content));
    // An RSA signature with PKCS #1 padding has nothing random in it, so card and memory must give
    // the same bytes for the same key.
    EXPECT_TRUE(signature.equals(content));
}

TEST_F(Minidriver, ReportsItsProperties) {
    ASSERT_TRUE(acquire());
    ASSERT_TRUE(driver->GetCardProperties(*json));
    // The whole text is compared, so a property that is added, dropped or moved shows up here.
    EXPECT_EQ(
        textOf(*json),
        R"({"bytesAvailable":5000,"containersAvailable":7,"maxKeyContainers":12,"capabilities":)"
        R"({"fCertificateCompression":false,"fKeyGen":true},"cacheMode":"session",)"
        R"("guid":"00112233-4455-6677-8899-aabbccddeeff","pins":["user","admin"],"pin":{"user":{"type":"regular",)"
        R"("purpose":"primaryCard","changePermission":["user"],"unblockPermission":["admin","role3"],)"
        R"("cachePolicy":"timed","policyInfo":"0000001e","flags":"00000000","acceptPlainTextPin":true,)"
        R"("generateSessionPin":false},"admin":{"type":"challenge/response","purpose":"unknown",)"
        R"("policyInfo":"00000000","flags":"00000001"}},"algorithms":["AES","RSA","ECDSA_P256"],)"
        R"("paddingSchemes":["block","pkcs1","pss"],"chainingModes":["CBC"]})");
    // A property that the card doesn't have is only logged and left out; the call fails when the
    // module refuses them altogether, as below.
    EXPECT_TRUE(logged("Unable to get CP_CARD_SERIAL_NO."));
    card.failingFunction = "getProperty";
    EXPECT_FALSE(driver->GetCardProperties(*json));
}

}  // namespace
