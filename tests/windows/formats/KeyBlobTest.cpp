#include <gtest/gtest.h>

#include "core/log/LogNull.h"
#include "core/strings/XString.h"
#include "publickey/_zvPublicKey.h"
#include "publickey/rsa/rsa_key.h"
#include "support/Hex.h"
#include "support/Mutations.h"
#include "support/TempDir.h"
#include "support/Texts.h"
#include "windows/formats/KeyBlob.h"

namespace {

std::string file(const std::string& name) { return TempDir::read(TEST_DATA_DIR "/windows/" + name); }

TEST(KeyBlob, AgreesWithOpenSslBothWays) {
    LogNull log;
    DataBuffer der, other, blob;
    rsa_key key;
    ASSERT_TRUE(KeyBlob::privateToDer(Bytes(file("private.blob")), der, log));
    ASSERT_TRUE(key.loadRsaDer(der, log));
    EXPECT_TRUE(KeyBlob::fromPrivateKey(key, KeyBlob::kExchange, blob));
    EXPECT_EQ(toHex(blob), toHex(file("private.blob")));
    EXPECT_TRUE(KeyBlob::fromPublicKey(key, KeyBlob::kExchange, blob));
    EXPECT_EQ(toHex(blob), toHex(file("public.blob")));
    EXPECT_FALSE(KeyBlob::privateToDer(blob, other, log));

    for (const char* name : {"plain.pvk", "strong.pvk"}) {
        EXPECT_TRUE(KeyBlob::pvkToDer(Bytes(file(name)), XString("secret"), other, log));
        EXPECT_EQ(toHex(other), toHex(der));
        EXPECT_EQ(KeyBlob::pvkToDer(Bytes(file(name)), XString("wrong"), other, log), *name == 'p');
    }
}

TEST(KeyBlob, SurvivesDamage) {
    LogNull log;
    for (const char* name : {"plain.pvk", "strong.pvk"}) {
        const std::string good = file(name);
        DataBuffer der;
        for (size_t size = 0; size < good.size(); size += size < 70 ? 1 : 37)
            EXPECT_FALSE(KeyBlob::pvkToDer(Bytes(good.substr(0, size)), XString("secret"), der, log));
        Mutations damaged(3000, "\xFF");
        damaged.m_mostlyInPlace = true;
        damaged.of({good},
                   [&](const std::string& bytes) { KeyBlob::pvkToDer(Bytes(bytes), XString("secret"), der, log); });
    }
}

}  // namespace
