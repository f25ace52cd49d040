/*
 * Lets this test program play a card's CryptoAPI provider, and checks that certificates, stores
 * and RSA signing reach the card through Windows. CardCsp enters the program in the registry,
 * Windows calls the exported CP functions, and these act on the one object that the global card
 * points to. So card has to be set before such a call, which the fixture's constructor does.
 * Contexts, keys and hashes share one count of open handles, which must be back at zero when a
 * test ends.
 */
#include "crypto/hash/_zvHash.h"
#include "pki/algorithms/ClsRsa.h"
#include "pki/cert/ClsCertStore.h"
#include "publickey/rsa/Rsa2.h"
#include "support/SystemStandIns.h"
#include "windows/capi/CryptoSP.h"
#include "windows/crypto/WindowsFixture.h"
#include "windows/platform/Registry.h"

namespace {

constexpr char kName[] = "Zelvane Test Card CSP", kKeyName[] = "on the card";
constexpr char kProviders[] = "SOFTWARE/Microsoft/Cryptography/Defaults/Provider";

// A card that only a provider of CryptoAPI reaches. Windows finds it in the registry and loads the library that is
// named there, which is this very program: what it exports is below.
struct CardCsp {
    CardCsp() {
        const RegKeyOwner key(regOpenOrCreateKeyLocalMachine((std::string(kProviders) + "/" + kName).c_str()));
        const std::wstring program =
            Win32::textFrom([](wchar_t* text, DWORD size) { return GetModuleFileNameW(nullptr, text, size); });
        const DWORD type = PROV_RSA_FULL;
        // The size is in bytes and includes the closing zero: a path of 10 characters takes 2 * 10
        // + 2 = 22.
        RegSetValueExW(key, L"Image Path", 0, REG_SZ, reinterpret_cast<const BYTE*>(program.c_str()),
                       DWORD(2 * program.size() + 2));
        RegSetValueExW(key, L"Type", 0, REG_DWORD, reinterpret_cast<const BYTE*>(&type), sizeof type);
    }
    ~CardCsp() { RegDeleteTreeA(RegKeyOwner(regOpenOrCreateKeyLocalMachine(kProviders)), kName); }

    _zvPublicKey key;
    DataBuffer certificate;
    HCERTSTORE store = nullptr;  // copies are handed out
    bool isLoggedIn = false;
    int triesLeft = 3, openHandles = 0;
};
CardCsp* card;

// Keeps CryptoAPI's convention for sizes: the needed size is written in any case, a null buffer
// just asks for it, and too small a buffer is left alone. With 800 bytes to give and room for 500,
// size becomes 800 and the call fails, so the caller can come back with more room.
BOOL give(const void* value, size_t n, BYTE* to, DWORD* size) {
    const DWORD room = *size;
    *size = DWORD(n);
    if (to && room < n) return Win32::fail(ERROR_MORE_DATA);
    if (to) memcpy(to, value, n);
    return TRUE;
}

// The handle is the new count, so the first is 1 and not null. Numbers can repeat (open, open,
// close, open gives 1, 2, 2), which does no harm because nothing is looked up by them.
BOOL open(ULONG_PTR* handle) { return *handle = ULONG_PTR(++card->openHandles), TRUE; }
BOOL close() { return --card->openHandles, TRUE; }

}  // namespace

#define EXPORTED extern "C" __declspec(dllexport) BOOL WINAPI
// CryptoAPI finds a provider's functions by name when it loads the library, so these have to exist
// although they just fail.
#define UNUSED(name) \
    EXPORTED name() { return Win32::fail(NTE_BAD_TYPE); }

EXPORTED CPAcquireContext(HCRYPTPROV* provider, const char* container, DWORD, void*) {
    const bool isThere = !container || !*container || !strcmp(container, kKeyName);
    return isThere ? open(provider) : Win32::fail(NTE_BAD_KEYSET);
}
EXPORTED CPReleaseContext(HCRYPTPROV, DWORD) { return close(); }
EXPORTED CPGetProvParam(HCRYPTPROV, DWORD parameter, BYTE* to, DWORD* size, DWORD) {
    if (parameter == PP_NAME) return give(kName, sizeof kName, to, size);
    // Until a test sets the store, a caller has to get the certificate from the key, through
    // CPGetKeyParam.
    if (parameter != PP_USER_CERTSTORE || !card->store) return Win32::fail(NTE_BAD_TYPE);
    static const auto duplicate =
        reinterpret_cast<decltype(&CertDuplicateStore)>(systemFunction("crypt32.dll", "CertDuplicateStore"));
    // The duplicate has its own reference, so a caller that closes it leaves the test's store
    // open. What is given is the handle itself, not the store's content.
    const HCERTSTORE copy = duplicate(card->store);
    return give(&copy, sizeof copy, to, size);
}
EXPORTED CPSetProvParam(HCRYPTPROV, DWORD parameter, const char* pin, DWORD) {
    if (parameter != PP_SIGNATURE_PIN) return Win32::fail(NTE_BAD_TYPE);
    // With no tries left even the right PIN is refused. A wrong PIN also ends an earlier login,
    // and a right one doesn't bring back lost tries.
    card->isLoggedIn = card->triesLeft && !strcmp(pin, "1234");
    if (!card->isLoggedIn && card->triesLeft) --card->triesLeft;
    return card->isLoggedIn || Win32::fail(SCARD_W_WRONG_CHV);
}

EXPORTED CPGetUserKey(HCRYPTPROV, DWORD keySpec, HCRYPTKEY* key) {
    return keySpec == AT_KEYEXCHANGE ? open(key) : Win32::fail(NTE_NO_KEY);
}
EXPORTED CPDestroyKey(HCRYPTPROV, HCRYPTKEY) { return close(); }
EXPORTED CPGetKeyParam(HCRYPTPROV, HCRYPTKEY, DWORD parameter, BYTE* to, DWORD* size, DWORD) {
    if (parameter != KP_CERTIFICATE) return Win32::fail(NTE_BAD_TYPE);
    return give(card->certificate.getData2(), card->certificate.getSize(), to, size);
}

EXPORTED CPCreateHash(HCRYPTPROV, ALG_ID algorithm, HCRYPTKEY, DWORD, HCRYPTHASH* hash) {
    if (algorithm != CALG_SHA_256) return Win32::fail(NTE_BAD_ALGID);
    // A hash's handle is the address of its buffer, unlike the counted handles of contexts and
    // keys; CPDestroyHash frees it.
    ++card->openHandles;
    *hash = reinterpret_cast<HCRYPTHASH>(new DataBuffer);
    return TRUE;
}
EXPORTED CPDestroyHash(HCRYPTPROV, HCRYPTHASH hash) {
    delete reinterpret_cast<DataBuffer*>(hash);
    return close();
}
// CryptoAPI passes no length with HP_HASHVAL. The 32 bytes are those of SHA-256, the one algorithm
// that CPCreateHash lets through.
EXPORTED CPSetHashParam(HCRYPTPROV, HCRYPTHASH hash, DWORD parameter, const BYTE* digest, DWORD) {
    return parameter == HP_HASHVAL && reinterpret_cast<DataBuffer*>(hash)->append(digest, 32);
}
EXPORTED CPSignHash(HCRYPTPROV, HCRYPTHASH hash, DWORD, const wchar_t*, DWORD, BYTE* to, DWORD* size) {
    if (!card->isLoggedIn) return Win32::fail(SCARD_W_CARD_NOT_AUTHENTICATED);
    const DataBuffer& digest = *reinterpret_cast<DataBuffer*>(hash);
    DataBuffer signature;
    LogNull log;
    Rsa2::padAndSignHash(digest.getData2(), digest.getSize(), Rsa2::kPkcs15, _zvHash::idSha256, -1,
                         *card->key.getRsaKey_careful(), 1, signature, log);
    // CryptoAPI gives RSA signatures with the lowest byte first, Rsa2 with the highest first.
    signature.reverseBytes();
    return give(signature.getData2(), signature.getSize(), to, size);
}

UNUSED(CPDecrypt)
UNUSED(CPDeriveKey)
UNUSED(CPEncrypt)
UNUSED(CPExportKey)
UNUSED(CPGenKey)
UNUSED(CPGenRandom)
UNUSED(CPGetHashParam)
UNUSED(CPHashData)
UNUSED(CPHashSessionKey)
UNUSED(CPImportKey)
UNUSED(CPSetKeyParam)
UNUSED(CPVerifySignature)

namespace {

struct CardCspTest : WindowsFixture {
    CardCspTest() {
        card = &csp;
        keyObject("rsa")->toPrivateKey(csp.key);
        csp.certificate.append(Bytes(derOf(parseCert(file("rsa.pem")).get())));
    }
    // Runs after the test's own objects are gone but before csp is, so a handle they left open
    // shows here.
    ~CardCspTest() override { EXPECT_EQ(csp.openHandles, 0); }

    CardCsp csp;
};

TEST_F(CardCspTest, GivesItsCertificatesAndSignsAfterOnePin) {
    ClsCert cert;
    cert.put_SmartCardPin(X("1234"));
    ASSERT_TRUE(cert.LoadFromSmartcard(X(kName))) << lastErrorText(cert);
    EXPECT_FALSE(has(lastErrorText(cert), "cause:")) << lastErrorText(cert);
    EXPECT_EQ(commonName(cert.getCertificateDoNotDelete()), commonName(parseCert(file("rsa.pem")).get()));
    EXPECT_TRUE(csp.isLoggedIn);

    ClsCertStore store;
    const CertificateStore::Owner content = CertificateStore::createMemoryStore(log);
    content->add(*context(file("root.pem")), CERT_STORE_ADD_NEW, log);
    // CardCsp doesn't close this handle; content owns the store and must outlive its use.
    csp.store = content->handle();
    EXPECT_TRUE(store.OpenSmartcard(X(kName))) << lastErrorText(store);
    EXPECT_EQ(store.get_NumCertificates(), 1) << lastErrorText(store);

    // Windows copies a card's certificates into the user's store, with the name of the key.
    csp.isLoggedIn = false;
    install("MY", context(file("rsa.pem"), Win32::toWide(kKeyName), PROV_RSA_FULL, Win32::toWide(kName)));
    const auto sign = [](ClsCert& with) {
        ClsRsa rsa;
        DataBuffer signature;
        EXPECT_TRUE(rsa.SetX509Cert(with, true)) << lastErrorText(rsa);
        return rsa.SignBytes(Bytes("content"), X("sha256"), signature) ? toHex(signature) : "";
    };
    const Ref<ClsCert> installed = certObject(file("rsa.pem"));
    installed->put_SmartCardPin(X("4321"));
    EXPECT_EQ(sign(*installed), "");
    // One wrong PIN takes the tries from 3 to 2. A silent second attempt would leave 1.
    EXPECT_EQ(csp.triesLeft, 2);
    for (ClsCert* with : {installed.get(), &cert}) {
        // Logging out first makes both certificates present their own PIN: one was found through
        // the user's store, the other on the card.
        csp.isLoggedIn = false;
        with->put_SmartCardPin(X("1234"));
        EXPECT_EQ(sign(*with), toHex(file("sha256.sig")));
    }
}

}  // namespace
