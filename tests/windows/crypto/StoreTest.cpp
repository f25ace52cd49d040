#include <set>

#include "json/ClsJsonObject.h"
#include "pki/cert/ClsCertStore.h"
#include "pki/keystore/ClsPfx.h"
#include "pki/store/SystemCerts.h"
#include "pki/system/SystemStores.h"
#include "windows/certstore/CardProviders.h"
#include "windows/certstore/ClsCreateCS.h"
#include "windows/crypto/WindowsFixture.h"

namespace {

using WindowsStores = WindowsFixture;

// Windows parses more of a certificate than we do, so these are a real one with other fields.
struct Forged {
    std::string serial{}, subject{};  // the content of an INTEGER and of a Name; empty: the model's
    std::string validity{}, extensions{}, model = "rsa.pem", keyOf{};

    std::string der() const {
        const std::string real = derOf(parseCert(file(model)).get());
        auto bytes = [](const BerSlice& slice) {
            return std::string(reinterpret_cast<const char*>(slice.data()), slice.size());
        };
        const BerSlice whole(bytesOf(real), real.size()), fields = whole.first();
        auto field = [&](int index, int tag, const std::string& own) {
            return own.empty() ? bytes(fields.part(index)) : tlv(tag, own);
        };
        const std::string key = bytes(parseCert(file(keyOf.empty() ? model : keyOf))->x509().publicKeyInfo());
        const std::string signedPart = bytes(fields.first()) + field(1, 2, serial) + bytes(fields.part(2)) +
                                       bytes(fields.part(3)) + field(4, 0x30, validity) + field(5, 0x30, subject) +
                                       key + field(7, 0xA3, extensions.empty() ? "" : tlv(0x30, extensions));
        return tlv(0x30, tlv(0x30, signedPart) + bytes(whole.part(1)) + bytes(whole.part(2)));
    }
};

std::string cn(const std::string& value) { return UnsignedCert::rdn("2.5.4.3", tlv(0x0C, value)); }
std::string org(const std::string& value) { return UnsignedCert::rdn("2.5.4.10", tlv(0x0C, value)); }
std::string mail(const std::string& value) { return UnsignedCert::rdn("1.2.840.113549.1.9.1", tlv(0x16, value)); }

std::string serialOf(ClsCert* found) {
    XString serial("none");
    if (const Ref<ClsCert> cert{found}) cert->get_SerialNumber(serial);
    return serial.getUtf8();
}

// The first test here: Wine reads the roots when the first chain is built, and never again.
TEST_F(WindowsStores, ARootsNameAloneEarnsNoTrust) {
    SystemStores::loadRoots();
    install("ROOT", context(file("copy.pem")));
    EXPECT_TRUE(certObject(file("copied.pem"))->get_TrustedRoot());
    for (const Forged& forged :
         {Forged{"", cn("Forged"), "", "", "copied.pem"}, Forged{"", "", "", "", "copy.pem", "rsa.pem"}})
        EXPECT_FALSE(certObject(forged.der())->get_TrustedRoot());
}

TEST_F(WindowsStores, SearchesGoByAttributesAndPreferWhatIsCurrent) {
    const std::string expired = tlv(0x17, "100101000000Z") + tlv(0x17, "110101000000Z");
    const std::string forServers = UnsignedCert::extension("2.5.29.37", tlv(0x30, tlv(6, fromHex("2b06010505070301"))));
    const std::string alternative = UnsignedCert::extension("2.5.29.17", tlv(0x30, tlv(0x81, "alt@example.com")));
    ClsCertStore store;
    ASSERT_TRUE(store.CreateMemoryStore());
    const Forged all[] = {{"\x01", cn("Bob"), expired},
                          {"\x02", cn("Bob") + org("Example, Inc.")},
                          {"\x03", cn("Bob"), expired},
                          {"\x04", cn("Old"), expired},
                          {"\x05", cn("Eve") + org("x, E=boss@example.com, y")},
                          {"\x06", cn("Server") + mail("ann@example.com"), "", forServers},
                          {"\x07", cn("Ann") + mail("Ann@Example.com"), expired},
                          {"\x08", org("Old"), "", alternative}};
    for (const Forged& cert : all) ASSERT_TRUE(store.AddCertificate(*certObject(cert.der()))) << lastErrorText(store);

    const struct {
        ClsCert* (ClsCertStore::*find)(const XString&);
        const char *value, *serial;
    } searches[] = {{&ClsCertStore::FindCertBySubjectCN, "Bob", "02"},
                    {&ClsCertStore::FindCertBySubjectCN, "Bo", "none"},
                    {&ClsCertStore::FindCertBySubjectO, "Example, Inc.", "02"},
                    {&ClsCertStore::FindCertBySubject, "Old", "04"},
                    {&ClsCertStore::FindCertBySubject, "boss@example.com", "none"},
                    {&ClsCertStore::FindCertForEmail, "boss@example.com", "none"},
                    {&ClsCertStore::FindCertBySubjectE, "ANN@example.com", "06"},
                    {&ClsCertStore::FindCertForEmail, "ann@example.com", "07"},
                    {&ClsCertStore::FindCertByRfc822Name, "ALT@example.com", "08"},
                    {&ClsCertStore::FindCertBySerial, " 0005 ", "05"},
                    {&ClsCertStore::FindCertByKeyContainer, "", "none"}};
    for (const auto& row : searches) EXPECT_EQ(serialOf((store.*row.find)(X(row.value))), row.serial) << row.value;

    std::set<std::string> listed;
    for (const int i : {0, 1, 2, 3, 7, 4, 5, 6, 6, 8, -1}) listed.insert(serialOf(store.GetCertificate(i)));
    EXPECT_EQ(listed.size(), 9u);
    EXPECT_EQ(store.get_NumEmailCerts(), 2);
    EXPECT_EQ(serialOf(store.GetEmailCert(2)), "none");
}

TEST_F(WindowsStores, FilesAndKeysOfTheRegistryKeepWhatChanges) {
    const TempDir dir;
    const Text path(dir.path("störe.sst"));
    const Ref<ClsCert> cert = installWithCngKey("rsa");
    ClsCreateCS factory;
    auto count = [](ClsCertStore* opened) { return opened ? Ref<ClsCertStore>(opened)->get_NumCertificates() : -1; };
    EXPECT_EQ(count(factory.OpenFileStore(path)), -1);
    ClsCertStore store;
    ASSERT_TRUE(store.CreateFileStore(path)) << lastErrorText(store);
    const size_t emptySize = TempDir::read(path.getUtf8()).size();
    EXPECT_TRUE(store.AddCertificate(*cert));
    const std::string der = derOf(cert->getCertificateDoNotDelete());
    EXPECT_TRUE(has(TempDir::read(path.getUtf8()), der));
    EXPECT_FALSE(store.OpenFileStore(X(dir.path("missing")), true));
    EXPECT_EQ(serialOf(store.FindCertByKeyContainer(X("rsa"))), serialOf(certObject(file("rsa.pem")).release()));

    // The certificate's context is that of MY, where it stays.
    EXPECT_TRUE(store.RemoveCertificate(*cert));
    EXPECT_EQ(serialOf(store.FindCertBySubjectCN(X(commonName(cert->getCertificateDoNotDelete())))), "none");
    EXPECT_FALSE(store.RemoveCertificate(*cert));
    EXPECT_EQ(TempDir::read(path.getUtf8()).size(), emptySize);
    EXPECT_TRUE(certObject(file("rsa.pem"))->get_HasKeyContainer());

    // Wine reads no file in which a certificate has properties, so this one is made by hand.
    const uint32_t head[] = {0, 0x54524543, 32, 1, uint32_t(der.size())};
    dir.write("störe.sst", std::string(reinterpret_cast<const char*>(head), sizeof head) + der + std::string(12, 0));
    EXPECT_EQ(count(factory.OpenFileStore(path)), 1);
    EXPECT_TRUE(store.OpenFileStore(path, false));
    EXPECT_TRUE(store.RemoveCertificate(*cert));
    EXPECT_EQ(count(factory.OpenFileStore(path)), 0);

    const XString key("Software/Zelvane Störe Test");
    EXPECT_EQ(count(factory.OpenRegistryStore(X("CurrentUser"), key)), -1);
    EXPECT_FALSE(store.CreateRegistryStore(X("HKCU"), key));
    EXPECT_TRUE(store.CreateRegistryStore(X(" currentuser"), key));
    EXPECT_TRUE(store.AddCertificate(*cert));
    store.dotNetDispose();
    EXPECT_EQ(count(factory.OpenRegistryStore(X("CurrentUser"), key)), 1);
    RegDeleteTreeW(HKEY_CURRENT_USER, L"Software\\Zelvane Störe Test");
    RegDeleteKeyW(HKEY_CURRENT_USER, L"Software\\Zelvane Störe Test");
}

TEST_F(WindowsStores, CertificatesAreLoadedFromThem) {
    const Ref<ClsCert> installed = installWithCngKey("rsa");
    XString serial, thumbprint, name;
    installed->get_SerialNumber(serial);
    installed->get_Sha1Thumbprint(thumbprint);
    const std::function<bool(ClsCert&)> loads[] = {
        [&](ClsCert& cert) { return cert.LoadByCommonName(X("Store Test rsa")); },
        [&](ClsCert& cert) { return cert.LoadByEmailAddress(X("RSA@store.test")); },
        [&](ClsCert& cert) { return cert.LoadByIssuerAndSerialNumber(X("Store Test Root"), serial); },
        [&](ClsCert& cert) { return cert.LoadBySubjectOid(X("2.5.4.3"), X("Store Test rsa")); },
        [&](ClsCert& cert) { return cert.LoadByThumbprint(thumbprint, X("hex")); }};
    for (const auto& load : loads) {
        ClsCert cert;
        ASSERT_TRUE(load(cert)) << lastErrorText(cert);
        cert.get_KeyContainerName(name);
        EXPECT_TRUE(name.equalsUtf8("rsa"));
        EXPECT_TRUE(cert.HasPrivateKey());
        EXPECT_FALSE(cert.get_PrivateKeyExportable());
    }
    EXPECT_FALSE(ClsCert().LoadByCommonName(X("Store Test")));

    ksp.keys[L"rsa"].exportPolicy = 1;
    const Ref<ClsCert> cert = certObject(file("rsa.pem"));
    cert->put_AvoidWindowsPkAccess(true);
    EXPECT_FALSE(Ref<ClsPrivateKey>(cert->ExportPrivateKey()));
    cert->put_AvoidWindowsPkAccess(false);
    EXPECT_TRUE(Ref<ClsPrivateKey>(cert->ExportPrivateKey())) << lastErrorText(*cert);
    DataBuffer exported;
    ClsPfx pfx;
    EXPECT_TRUE(cert->ExportToPfxData(X("secret"), false, exported));
    EXPECT_TRUE(pfx.LoadPfxBytes(exported, X("secret")));
    EXPECT_TRUE(pfx.GetSafeBagAttr(true, 0, X("keyContainerName"), name));
    EXPECT_STREQ(name.getUtf8(), "rsa");
}

TEST_F(WindowsStores, ALookAlikeGetsNeitherKeyNorTrust) {
    installWithCngKey("rsa");
    const Ref<Certificate> root = parseCert(file("root.pem"));
    auto isOwnRoot = [&](const Certificate& cert) {
        const Ref<SystemCerts> repository(SystemCerts::createNewRcObject());
        repository->incRefCount();
        StringBuffer keyId;
        cert.getSubjectKeyIdentifier(keyId, log);
        EXPECT_TRUE(repository->findBySubjectKeyId(keyId.getString(), log));
        return repository->isOwnRoot(cert.x509(), log);
    };
    install("ADDRESSBOOK", context(file("root.pem")));
    EXPECT_FALSE(isOwnRoot(*root));
    EXPECT_FALSE(certObject(file("rsa.pem"))->get_TrustedRoot());
    EXPECT_TRUE(certObject(file("rsa.pem"))->VerifySignature());  // the issuer is found

    install("TrustedPeople", context(Forged{"\x09", "", "", "", "root.pem", "ec.pem"}.der()));
    EXPECT_FALSE(isOwnRoot(*root));
    BYTE noPurposes[] = {0x30, 0};
    CRYPT_DATA_BLOB property = {sizeof noPurposes, noPurposes};
    const MsCertificate::Owner disabled = context(file("root.pem"));
    ASSERT_TRUE(WinCrypt32::CertSetCertificateContextProperty(disabled->view().context(), CERT_ENHKEY_USAGE_PROP_ID, 0,
                                                              &property));
    install("ROOT", disabled);
    EXPECT_FALSE(isOwnRoot(*root));
    open("ROOT")->remove(disabled->view().der(), log);
    install("ROOT", context(file("root.pem")));
    EXPECT_TRUE(isOwnRoot(*root));
    EXPECT_FALSE(isOwnRoot(*parseCert(Forged{"", "", "", "", "root.pem", "rsa.pem"}.der())));
    ZvSettings::m_trustSystemCaRoots = false;
    EXPECT_FALSE(isOwnRoot(*root));
    ZvSettings::m_trustSystemCaRoots = true;

    install("Disallowed", context(file("root.pem")));
    EXPECT_FALSE(isOwnRoot(*root));

    const Ref<ClsCert> forged = certObject(Forged{"", cn("Same serial and issuer")}.der());
    EXPECT_FALSE(forged->HasPrivateKey() || forged->get_HasKeyContainer());
}

TEST_F(WindowsStores, OfTwoIssuersWithOneNameTheSignerIsFound) {
    install("CA", context(file("root.pem")));
    install("ADDRESSBOOK", context(file("copy.pem")));
    EXPECT_TRUE(certObject(file("copied.pem"))->VerifySignature());
    EXPECT_TRUE(certObject(file("rsa.pem"))->VerifySignature());
}

TEST_F(WindowsStores, TheSystemsRootsAreThoseOfWindows) {
    const std::string der = systemRoots().at(3);
    const Ref<SystemCerts> repository(SystemCerts::createNewRcObject());
    repository->incRefCount();
    EXPECT_TRUE(repository->isOwnRoot(parseCert(der)->x509(), log));
    EXPECT_TRUE(certObject(der)->get_TrustedRoot());
}

TEST_F(WindowsStores, RevocationIsUnknownUnlessWindowsKnows) {
    const Ref<ClsCert> cert = certObject(file("rsa.pem"));
    const std::tuple<bool, DWORD, int> rows[] = {
        {true, 0, 0}, {false, 0, -1}, {false, CRYPT_E_REVOKED, 1}, {false, CRYPT_E_REVOCATION_OFFLINE, -1}};
    for (const auto& [answers, error, expected] : rows) {
        ksp.revocationAnswers = answers;
        ksp.revocationError = error;
        EXPECT_EQ(cert->CheckRevoked(), expected);
    }
    EXPECT_EQ(ClsCert().CheckRevoked(), -1);
}

TEST_F(WindowsStores, APfxIsSpreadOverThem) {
    ClsPfx pfx;
    ASSERT_TRUE(pfx.LoadPem(X(file("rsa.key") + file("rsa.pem") + file("root.pem")), X()));
    pfx.put_AlgorithmId(X("pbes2"));
    removeLater("MY", derOf(parseCert(file("rsa.pem")).get()));
    ASSERT_TRUE(pfx.ImportToWindows(true, false, false, true, true, X("my"), X("ca"), X("none"), X()))
        << lastErrorText(pfx);
    XString algorithmId;
    pfx.get_AlgorithmId(algorithmId);
    EXPECT_STREQ(algorithmId.getUtf8(), "pbes2");
    ASSERT_EQ(ksp.keys.size(), 1u);
    EXPECT_EQ(ksp.keys.begin()->second.exportPolicy, 2u);
    StringBuffer json;
    pfx.mlog().emitLastJsonData(json);
    EXPECT_TRUE(has(json.getString(), R"("type":"leaf","storeName":"my","imported":true)")) << json.getString();
    XString keyName;
    certObject(file("rsa.pem"))->get_KeyContainerName(keyName);
    EXPECT_EQ(keyName.getWideStr(), ksp.keys.begin()->first);
    EXPECT_TRUE(Ref<ClsPrivateKey>(certObject(file("rsa.pem"))->ExportPrivateKey()));
}

TEST_F(WindowsStores, ACardIsReachedThroughItsProvider) {
    const std::string windows = KeyStorage::kSmartCardProvider;
    ksp.providers.insert(ksp.providers.end(), {L"Safenet One", L"An ePass2003 Token", L"Safenet Two", L"YubiHSM KSP"});
    const std::pair<const char*, std::string> choices[] = {{"", "Safenet One"},
                                                           {"my SAFENET", "Safenet Two"},
                                                           {" safenet one ", "Safenet One"},
                                                           {"yubi", windows},
                                                           {"MyCard", windows}};
    for (const auto& [preferred, chosen] : choices) EXPECT_EQ(CardProviders::chooseForCng(preferred, log), chosen);
    EXPECT_EQ(CardProviders::chooseForCapi("", log), MS_SCARD_PROV_A);
    EXPECT_TRUE(CardProviders::isHardware("Luna KSP"));
    EXPECT_FALSE(CardProviders::isHardware("Lunar"));

    ClsCertStore store;
    ClsCert cert;
    EXPECT_FALSE(store.OpenSmartcard(X()) || cert.LoadFromSmartcard(X()));
    const CertificateStore::Owner card = CertificateStore::createMemoryStore(log);
    card->add(*context(file("root.pem")), CERT_STORE_ADD_NEW, log);
    card->add(*context(file("ec.pem"), L"ec", 0, L"Safenet One"), CERT_STORE_ADD_NEW, log);
    keyObject("ec")->toPrivateKey(ksp.keys[L"ec"].key);
    ksp.cardStore = card->handle();
    ksp.pin = L"1234";
    EXPECT_TRUE(store.OpenSmartcard(X())) << lastErrorText(store);
    EXPECT_EQ(store.get_NumCertificates(), 2) << lastErrorText(store);
    cert.put_SmartCardPin(X("1234"));
    EXPECT_FALSE(cert.LoadFromSmartcard(X("cn=store test ec")));
    EXPECT_TRUE(cert.LoadFromSmartcard(X("CN=Store Test ec"))) << lastErrorText(cert);
    EXPECT_EQ(cert.CheckSmartCardPin(), 1);
    EXPECT_EQ(cert.CheckSmartCardPin(), -1);
}

}  // namespace
