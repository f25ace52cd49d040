#pragma once

#include <gtest/gtest.h>

#include "core/log/LogNull.h"
#include "objects/ClsStringTable.h"
#include "pki/cert/ClsCert.h"
#include "support/Certs.h"
#include "support/StandInCard.h"
#include "support/TempDir.h"
#include "support/Texts.h"
#include "windows/card/ClsScMinidriver.h"

using std::string;

// "rsa" or "ec", with its key.
inline Ref<ClsCert> holder(const string& kind) {
    auto cert = make<ClsCert>();
    EXPECT_TRUE(cert->LoadFromFile(x(TEST_DATA_DIR "/card/" + kind + ".pem")));
    return cert;
}

// A card in a reader, and the object that drives it.
class CardTest : public testing::Test {
  protected:
    // A certificate can keep the card open after the driver is gone, so both are released before
    // the handles are counted.
    ~CardTest() override {
        found.reset();
        driver.reset();
        EXPECT_EQ(card.openHandles, 0);
    }
    bool acquire() { return driver->AcquireContext(x(StandInCard::kReader)); }
    // A failed ASSERT leaves only this helper; the test that called it goes on.
    void logIn() {
        ASSERT_TRUE(acquire()) << log();
        ASSERT_EQ(driver->PinAuthenticate(x("user"), x(StandInCard::kPin)), 0) << log();
    }
    void import(const string& kind, int index, const char* keySpec) {
        ASSERT_TRUE(driver->ImportCert(*holder(kind), index, x(keySpec), x("user"))) << log();
    }
    string log() const { return lastErrorText(*driver); }
    bool logged(const char* text) const { return has(log(), text); }
    string cardName() const {
        XString name;
        driver->get_CardName(name);
        return name.getUtf8();
    }
    string certs(const char* part) {
        const auto table = make<ClsStringTable>();
        XString lines;
        // A word of its own, because an empty text means a card without certificates.
        if (!driver->ListCerts(x(part), *table)) return "failed";
        table->GetStrings(0, 0, false, lines);
        return lines.getUtf8();
    }

    // Declared first and so destroyed last, after the objects that use it.
    StandInCard card;
    Ref<ClsScMinidriver> driver = make<ClsScMinidriver>();
    Ref<ClsCert> found = make<ClsCert>();
    LogNull quiet;
};
