#include "core/files/FileSys.h"
#include "crypto/bigint/ZelvaneMp.h"
#include "json/ClsJsonObject.h"
#include "pki/algorithms/ClsRsa.h"
#include "pki/token/ClsPkcs11.h"
#include "publickey/rsa/Rsa2.h"
#include "publickey/rsa/rsa_key.h"
#include "support/SystemStandIns.h"
#include "windows/crypto/WindowsFixture.h"
#include "windows/platform/VendorLibrary.h"

using namespace cryptoki;

namespace {

enum Object : Ulong { kCertObject = 1, kKeyObject };

// What the module below is like, and what has happened to it.
struct Token {
    DataBuffer cert = Bytes(derOf(parseCert(file("rsa.pem")).get()));
    _zvPublicKey key;
    bool isLoggedIn = false, hasCert = true, signs = true;
    int logins = 0, openSessions = 0;
    Ulong wantedClass = 0;
} * token;

Ulong getSlotList(Byte, Ulong* slots, Ulong* count) {
    if (slots) *slots = 7;
    return *count = 1, kOk;
}

Ulong openSession(Ulong slot, Ulong, void*, void*, Ulong* session) {
    ++token->openSessions;
    return *session = 70, slot == 7 ? kOk : kTokenNotPresent;
}

Ulong login(Ulong, Ulong, const void* pin, Ulong n) {
    ++token->logins;
    token->isLoggedIn = std::string(static_cast<const char*>(pin), n) == "1234";
    return token->isLoggedIn ? kOk : kPinIncorrect;
}

Ulong findObjects(Ulong, Ulong* objects, Ulong, Ulong* count) {
    *objects = token->wantedClass == kCertificate ? kCertObject : kKeyObject;
    return *count = token->wantedClass == kCertificate ? token->hasCert : token->isLoggedIn, kOk;
}

Ulong getAttributeValue(Ulong, Ulong object, Attribute* wanted, Ulong) {
    DataBuffer value;
    if (object == kCertObject && wanted->type == kValue) value.append(token->cert);
    if (object == kKeyObject && wanted->type == kModulus)
        ZelvaneMp::mpint_to_db(token->key.getRsaKey_careful()->n, value);
    if (value.empty()) return kAttributeTypeInvalid;
    if (wanted->value) memcpy(wanted->value, value.getData2(), value.getSize());
    return wanted->length = value.getSize(), kOk;
}

Ulong sign(Ulong, const Byte* data, Ulong n, Byte* out, Ulong* size) {
    LogNull log;
    DataBuffer signature;
    if (!token->isLoggedIn) return kUserNotLoggedIn;
    if (!token->signs) return kFunctionFailed;
    Rsa2::signSslSig(data, n, *token->key.getRsaKey_careful(), signature, log);
    memcpy(out, signature.getData2(), signature.getSize());
    return *size = signature.getSize(), kOk;
}

// A vendor's module in the system's directory. The file is empty: its functions are those above.
class VendorModules : public WindowsFixture {
  protected:
    VendorModules() {
        token = &m_token;
        keyObject("rsa")->toPrivateKey(m_token.key);
        appendSystemPath("asepkcs.dll", m_path);
        EXPECT_TRUE(FileSys::writeFileUtf8(m_path.getString(), "", 0, nullptr));
    }
    ~VendorModules() override {
        EXPECT_EQ(m_token.openSessions, 0);
        FileSys::deleteFileUtf8(m_path.getString(), nullptr);
    }

    // In one call with one PIN.
    bool loads(ClsCert& cert, const char* selector, const char* pin = "1234") {
        m_token.logins = 0;
        cert.put_SmartCardPin(X(pin));
        return cert.LoadFromSmartcard(X(selector));
    }

    Token m_token;

  private:
    StringBuffer m_path;
    const StandInLibrary m_library{"asepkcs.dll", StandInLibrary::kPresent};
    const StandInFunction m_functions[12] = {
        {"C_Initialize", +[](InitializeArgs* args) -> Ulong { return args->flags == kOsLockingOk ? kOk : kCantLock; }},
        {"C_GetInfo", +[](Info*) -> Ulong { return kOk; }},
        {"C_GetSlotList", getSlotList},
        {"C_OpenSession", openSession},
        {"C_CloseSession", +[](Ulong) -> Ulong { return --token->openSessions, token->isLoggedIn = false, kOk; }},
        {"C_Login", login},
        {"C_FindObjectsInit",
         +[](Ulong, Attribute* wanted, Ulong) -> Ulong {
             return token->wantedClass = *static_cast<Ulong*>(wanted->value), kOk;
         }},
        {"C_FindObjects", findObjects},
        {"C_FindObjectsFinal", +[](Ulong) -> Ulong { return kOk; }},
        {"C_GetAttributeValue", getAttributeValue},
        {"C_SignInit",
         +[](Ulong, Mechanism* how, Ulong key) -> Ulong {
             return how->type == kRsaPkcs && key == kKeyObject ? kOk : kFunctionFailed;
         }},
        {"C_Sign", sign}};
};

TEST_F(VendorModules, ServeTheCardsOfTheirProviders) {
    {
        ClsCert cert;
        ASSERT_TRUE(loads(cert, "Athena ASECard Crypto CSP")) << lastErrorText(cert);
        ClsRsa rsa;
        DataBuffer signature;
        EXPECT_TRUE(rsa.SetX509Cert(cert, true)) << lastErrorText(rsa);
        EXPECT_TRUE(rsa.SignBytes(Bytes("content"), X("sha256"), signature)) << lastErrorText(rsa);
        EXPECT_EQ(toHex(signature), toHex(file("sha256.sig")));
    }
    ClsCert cert;
    EXPECT_FALSE(loads(cert, ""));
    EXPECT_EQ(m_token.logins, 0);
    ksp.providers.push_back(L"Athena ASECard Key Storage Provider");
    EXPECT_TRUE(loads(cert, "")) << lastErrorText(cert);
}

TEST_F(VendorModules, LeaveSigningToWindowsWhenTheyFailButNotAfterAWrongPin) {
    const Ref<ClsCert> held = installWithCngKey("rsa");
    ClsCert cert;
    ASSERT_TRUE(loads(cert, "Athena ASECard Crypto CSP")) << lastErrorText(cert);
    ClsRsa rsa;
    EXPECT_TRUE(rsa.SetX509Cert(cert, true));
    const auto signature = [&rsa] {
        DataBuffer out;
        return rsa.SignBytes(Bytes("content"), X("sha256"), out) ? toHex(out) : "";
    };
    ksp.pin = L"1234";
    m_token.signs = false;
    EXPECT_EQ(signature(), toHex(file("sha256.sig")));
    m_token.isLoggedIn = false;
    cert.put_SmartCardPin(X("4321"));
    EXPECT_EQ(signature(), "");
    EXPECT_EQ(ksp.pinsSeen, 1);
}

TEST_F(VendorModules, EndTheSearchWhenTheyHaveAnswered) {
    ClsCert cert;
    EXPECT_FALSE(loads(cert, "Athena ASECard Crypto CSP", "4321"));
    EXPECT_EQ(m_token.logins, 1);
    m_token.hasCert = false;
    EXPECT_FALSE(loads(cert, "Athena ASECard Crypto CSP"));
    EXPECT_FALSE(has(lastErrorText(cert), "msCng_chooseSmartcardCsp")) << lastErrorText(cert);
    cert.put_UncommonOptions(X("NoPkcs11"));
    EXPECT_FALSE(loads(cert, "Athena ASECard Crypto CSP"));
    EXPECT_EQ(m_token.logins, 0);
}

// A path that leads nowhere leaves the name, which isn't looked for where anybody may have left a file.
TEST_F(VendorModules, AreLoadedFromSafePlacesOnly) {
    const StandInLibrary planted("planted.dll", StandInLibrary::kPresent);
    for (const bool isInstalled : {true, false}) {
        ClsPkcs11 module;
        module.put_SharedLibPath(X(isInstalled ? "C:\\missing\\asepkcs.dll" : "C:\\missing\\planted.dll"));
        EXPECT_EQ(module.Initialize(), isInstalled) << lastErrorText(module);
    }
}

TEST_F(VendorModules, AreListedOnce) {
    ClsJsonObject list;
    XString text;
    EXPECT_TRUE(ClsPkcs11().Discover(true, list));
    EXPECT_TRUE(list.Emit(text));
    EXPECT_STREQ(text.getUtf8(), R"({"pkcs11":[{"descrip":"Athena Smartcard System ASE Card","dll":"asepkcs.dll"}]})");
}

}  // namespace
