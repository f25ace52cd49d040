#include "core/files/FileSys.h"
#include "json/ClsJsonObject.h"
#include "pki/smartcard/ClsSCard.h"
#include "pki/token/Cryptoki.h"
#include "support/Hex.h"
#include "support/SystemStandIns.h"
#include "windows/card/CardTest.h"

using namespace cryptoki;

namespace {

Ulong loggedInSlot;
bool readsCard = true;  // that in the second reader

// A PKCS #11 module for two readers, which shows no object on their cards.
const StandInFunction kModule[] = {
    {"C_Initialize", +[](InitializeArgs*) -> Ulong { return kOk; }},
    {"C_GetInfo", +[](Info*) -> Ulong { return kOk; }},
    {"C_GetSlotList",
     +[](Byte withToken, Ulong* slots, Ulong* count) -> Ulong {
         if (slots) slots[0] = 6, slots[1] = 7;
         return *count = readsCard || !withToken ? 2 : 1, kOk;
     }},
    {"C_GetSlotInfo",
     +[](Ulong slot, SlotInfo* info) -> Ulong {
         memset(info, ' ', sizeof *info);
         return memcpy(info->description, slot == 7 ? StandInCard::kReader : "Reader 1", 8), kOk;
     }},
    {"C_OpenSession",
     +[](Ulong slot, Ulong, void*, void*, Ulong* session) -> Ulong {
         return *session = slot, slot == 7 && !readsCard ? kTokenNotPresent : kOk;
     }},
    {"C_CloseSession", +[](Ulong) -> Ulong { return kOk; }},
    {"C_Login", +[](Ulong session, Ulong, const void*, Ulong) -> Ulong { return loggedInSlot = session, kOk; }},
    {"C_FindObjectsInit", +[](Ulong, Attribute*, Ulong) -> Ulong { return kOk; }},
    {"C_FindObjects", +[](Ulong, Ulong*, Ulong, Ulong* count) -> Ulong { return *count = 0, kOk; }},
    {"C_FindObjectsFinal", +[](Ulong) -> Ulong { return kOk; }},
    {"C_GetAttributeValue", +[](Ulong, Ulong, Attribute*, Ulong) -> Ulong { return kAttributeTypeInvalid; }}};

TEST_F(CardTest, AKnownCardsModuleIsAskedFirstAndHidesNoCertificate) {
    card.atr = fromHex("3B88800152745343778183206A");
    logIn();
    import("rsa", 0, "kex");
    driver->DeleteContext();
    const auto readers = make<ClsJsonObject>();
    XString path;
    ASSERT_TRUE(make<ClsSCard>()->FindSmartcards(*readers));
    ASSERT_TRUE(readers->StringOf(x("reader[0].card.pkcs11_driver.possible[0]"), path));
    ASSERT_TRUE(FileSys::writeFileUtf8(path.getUtf8(), "", 0, nullptr)) << path.getUtf8();
    const StandInLibrary library(path.getUtf8(), StandInLibrary::kPresent);

    found->put_SmartCardPin(x("1234"));
    EXPECT_TRUE(found->LoadFromSmartcard(x(""))) << lastErrorText(*found);
    EXPECT_EQ(loggedInSlot, 7u) << lastErrorText(*found);
    loggedInSlot = 0;
    readsCard = false;
    EXPECT_TRUE(found->LoadFromSmartcard(x("")));
    EXPECT_EQ(loggedInSlot, 0u) << lastErrorText(*found);  // the other card doesn't get the PIN
    FileSys::deleteFileUtf8(path.getUtf8(), nullptr);
}

}  // namespace
