/*
 * Loads certificates by selector while a card with a minidriver, a provider of CryptoAPI and a
 * PKCS #11 module are all there, and checks which certificate comes back and which slot got the
 * PIN. The module is a table of small functions that share three variables with the test. The test
 * sets readsCard before each load, C_Login leaves its slot in loggedInSlot, and wantsCert carries
 * the kind of search from one function to the next.
 */
#include "core/files/FileSys.h"
#include "json/ClsJsonObject.h"
#include "pki/smartcard/ClsSCard.h"
#include "pki/token/Cryptoki.h"
#include "support/Hex.h"
#include "support/SystemStandIns.h"
#include "windows/card/CardTest.h"
// The system's headers come last.
#include "windows/capi/WinCrypt32.h"
#include "windows/platform/Registry.h"

using namespace cryptoki;

namespace {

// The slots are 6 and 7, so 0 means that the module got no PIN.
Ulong loggedInSlot;
bool readsCard = true;  // that in the second reader
// Also serves as the number of objects found: 1 in a search for certificates, 0 in one for
// anything else.
bool wantsCert;

// A PKCS #11 module for two readers, whose cards have the certificate "ec holder" and no key that it knows.
const StandInFunction kModule[] = {
    {"C_Initialize", +[](InitializeArgs*) -> Ulong { return kOk; }},
    {"C_GetInfo", +[](Info*) -> Ulong { return kOk; }},
    {"C_GetSlotList",
     +[](Byte withToken, Ulong* slots, Ulong* count) -> Ulong {
         // The list is null when the caller only wants to know how many slots there are.
         if (slots) slots[0] = 6, slots[1] = 7;
         // Without the second card a caller that asks for slots with a card gets 1 and ignores
         // slot 7; one that asks for all slots still gets 2.
         return *count = readsCard || !withToken ? 2 : 1, kOk;
     }},
    {"C_GetSlotInfo",
     +[](Ulong slot, SlotInfo* info) -> Ulong {
         // PKCS #11 fills its texts with spaces and ends them with no null, so just the 8
         // characters are copied.
         memset(info, ' ', sizeof *info);
         return memcpy(info->description, slot == 7 ? StandInCard::kReader : "Reader 1", 8), kOk;
     }},
    {"C_OpenSession",
     +[](Ulong slot, Ulong, void*, void*, Ulong* session) -> Ulong {
         // The slot's number becomes the session's handle, which lets C_Login tell where the PIN
         // went.
         return *session = slot, slot == 7 && !readsCard ? kTokenNotPresent : kOk;
     }},
    {"C_CloseSession", +[](Ulong) -> Ulong { return kOk; }},
    {"C_Login", +[](Ulong session, Ulong, const void*, Ulong) -> Ulong { return loggedInSlot = session, kOk; }},
    {"C_FindObjectsInit",
     +[](Ulong, Attribute* wanted, Ulong) -> Ulong {
         return wantsCert = *static_cast<Ulong*>(wanted->value) == kCertificate, kOk;
     }},
    {"C_FindObjects",
     +[](Ulong, Ulong* objects, Ulong, Ulong* count) -> Ulong { return *objects = 1, *count = wantsCert, kOk; }},
    {"C_FindObjectsFinal", +[](Ulong) -> Ulong { return kOk; }},
    {"C_GetAttributeValue", +[](Ulong, Ulong, Attribute* wanted, Ulong) -> Ulong {
         static const string der = derOf(parseCert(TempDir::read(TEST_DATA_DIR "/card/ec.pem")).get());
         if (wanted->type != kValue) return kAttributeTypeInvalid;
         // A null value asks for the length alone; the caller comes back with a buffer for the
         // bytes.
         if (wanted->value) der.copy(static_cast<char*>(wanted->value), der.size());
         return wanted->length = der.size(), kOk;
     }}};

// A provider of CryptoAPI that has no certificate, but sees whether the PIN is right.
const StandInFunction kSetPin(
    "CryptSetProvParam", +[](HCRYPTPROV, DWORD, const BYTE* pin, DWORD) -> BOOL {
        return !strcmp(reinterpret_cast<const char*>(pin), "1234") || Win32::fail(SCARD_W_WRONG_CHV);
    });
void addCardProvider() {
    const RegKeyOwner key(regOpenOrCreateKeyLocalMachine(
        "SOFTWARE/Microsoft/Cryptography/Defaults/Provider/Microsoft Base Smart Card Crypto Provider"));
    constexpr wchar_t kLibrary[] = L"rsaenh.dll";
    constexpr DWORD kType = PROV_RSA_FULL;
    // The size is in bytes and includes the null at the end, as REG_SZ wants it; sizeof of the
    // array gives both.
    RegSetValueExW(key, L"Image Path", 0, REG_SZ, reinterpret_cast<const BYTE*>(kLibrary), sizeof kLibrary);
    RegSetValueExW(key, L"Type", 0, REG_DWORD, reinterpret_cast<const BYTE*>(&kType), sizeof kType);
}

TEST_F(CardTest, AKnownCardsModuleIsAskedLast) {
    const StandInLibrary withoutCng("ncrypt.dll", StandInLibrary::kMissing);
    card.atr = fromHex("3B88800152745343778183206A");
    logIn();
    import("rsa", 0, "kex");
    // The context is given back, since the certificate objects below have to find the card by
    // themselves.
    driver->DeleteContext();
    addCardProvider();
    const auto readers = make<ClsJsonObject>();
    XString path;
    ASSERT_TRUE(make<ClsSCard>()->FindSmartcards(*readers));
    ASSERT_TRUE(readers->StringOf(x("reader[0].card.pkcs11_driver.possible[0]"), path));
    ASSERT_TRUE(FileSys::writeFileUtf8(path.getUtf8(), "", 0, nullptr)) << path.getUtf8();
    const StandInLibrary library(path.getUtf8(), StandInLibrary::kPresent);

    // The minidriver's card has only the RSA certificate, so the first two rows end there and slot
    // stays 0. The EC one is known only to the module, which then logs in at slot 7. With "4321"
    // CryptoAPI refuses the PIN first, and the module must not spend another try on it.
    const struct {
        const char *selector, *options, *name;
        Ulong slot;  // of the card that gets the PIN from the module
        bool readsCard = true;
        const char* pin = "1234";
    } cases[] = {{"", "", "rsa holder", 0},
                 {"cn=rsa holder", "", "rsa holder", 0},
                 {"cn=ec holder", "", "ec holder", 7},
                 {"cn=ec holder", "", "none", 0, false},  // the other card doesn't get it
                 {"", "NoScMinidriver", "none", 7},
                 {"", "NoScMinidriver", "none", 0, true, "4321"},  // one call costs one try
                 {"Some Card CSP", "NoScMinidriver", "none", 0}};
    for (const auto& c : cases) {
        // A new object for each row, so that neither PIN nor options carry over.
        found = make<ClsCert>();
        found->put_SmartCardPin(x(c.pin));
        found->put_UncommonOptions(x(c.options));
        loggedInSlot = 0;
        readsCard = c.readsCard;
        found->LoadFromSmartcard(x(c.selector));
        EXPECT_EQ(commonName(found->getCertificateDoNotDelete()), c.name) << c.selector << lastErrorText(*found);
        EXPECT_EQ(loggedInSlot, c.slot) << c.selector << lastErrorText(*found);
    }
    // Left behind, the file would make the module look installed to later tests.
    FileSys::deleteFileUtf8(path.getUtf8(), nullptr);
}

}  // namespace
