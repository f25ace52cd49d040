#include <climits>
#include <set>

#include "pki/keys/ClsPrng.h"
#include "pki/keys/KeyTest.h"

namespace {

TEST(Prng, ASeedIsNeverAllThereIs) {
    ClsPrng one, same, unseeded, otherUnseeded;
    ASSERT_TRUE(one.AddEntropy(Text("616263"), Text("hex")));
    ASSERT_TRUE(same.AddEntropyBytes(Bytes("abc")));
    EXPECT_FALSE(unseeded.AddEntropyBytes(Bytes()));
    auto draw = [](ClsPrng& prng) {
        Text hex;
        EXPECT_TRUE(prng.GenRandom(16, Text("hex"), hex));
        return hex.str();
    };
    EXPECT_NE(draw(one), draw(same));
    ClsPrng imported, alsoImported;
    Text entropy;
    ASSERT_TRUE(one.ExportEntropy(entropy));
    ASSERT_TRUE(imported.ImportEntropy(entropy));
    ASSERT_TRUE(alsoImported.ImportEntropy(entropy));
    EXPECT_NE(draw(imported), draw(alsoImported));
    EXPECT_NE(draw(unseeded), draw(otherUnseeded));
    Bytes bytes;
    EXPECT_FALSE(one.GenRandomBytes(-1, bytes));
}

TEST(Prng, IntegersCoverTheirRange) {
    ClsPrng prng;
    std::set<int> seen;
    std::set<bool> signs;
    for (int i = 0; i < 500; ++i) {
        seen.insert(prng.RandomInt(2, -2));
        signs.insert(prng.RandomInt(INT_MIN, INT_MAX) < 0);
    }
    EXPECT_EQ(seen, (std::set<int>{-2, -1, 0, 1, 2}));
    EXPECT_EQ(signs.size(), 2u);
}

TEST(Prng, TextsKeepTheirRulesOrFail) {
    ClsPrng prng;
    Text out;
    ASSERT_TRUE(prng.RandomString(300, true, false, false, out));
    EXPECT_EQ(out.str().size(), 300u);
    EXPECT_EQ(out.str().find_first_not_of("0123456789"), std::string::npos);
    EXPECT_FALSE(prng.RandomString(1, false, false, false, out));
    for (int i = 0; i < 100; ++i) {
        ASSERT_TRUE(prng.RandomPassword(6, true, true, Text("#é"), Text("012345678"), out));
        const std::string password = out.str();
        EXPECT_EQ(password.size(), 6u);
        EXPECT_TRUE(has(password, "9")) << password;
        EXPECT_TRUE(has(password, "#")) << password;
        EXPECT_TRUE(out.is7bit()) << password;
        EXPECT_EQ(password.find_first_of("012345678"), std::string::npos);
    }
    EXPECT_FALSE(prng.RandomPassword(8, true, false, Text(), Text("0123456789"), out));
    EXPECT_FALSE(prng.RandomPassword(8, false, false, Text("#"), Text("#"), out));
    EXPECT_FALSE(prng.RandomPassword(5, false, false, Text(), Text(), out));
}

TEST(Prng, PushIdsSortAsTheyWereMade) {
    ClsPrng prngs[2];
    std::string last;
    for (int i = 0; i < 500; ++i) {
        Text id;
        ASSERT_TRUE(prngs[i % 2].FirebasePushId(id));
        ASSERT_EQ(id.str().size(), 20u);
        ASSERT_GT(id.str(), last);
        last = id.str();
    }
}

}  // namespace
