#include <gtest/gtest.h>

#include "core/strings/StringBuffer.h"

namespace {

const char kPlain[] = "The quick brown fox jumps over the lazy dog";
const char kObfuscated[] = "lGrGv1I3IRGvuC1dWWZVBh=FIbIwNByBdYmRZvIyoXJSHesVpdaG=ZHwqy5c";

// Texts that were scrambled long ago must still be readable.
TEST(StringBufferScramble, KeepsItsForm) {
    StringBuffer sb(kPlain);
    sb.scramble();
    EXPECT_STREQ(sb.getString(), "ebwuqTsjnkolf   h euve oitydrmzgcao xr op h");
    sb.unscramble();
    EXPECT_STREQ(sb.getString(), kPlain);
    sb.obfus();
    EXPECT_STREQ(sb.getString(), kObfuscated);
    sb.unobfus();
    EXPECT_STREQ(sb.getString(), kPlain);
}

TEST(StringBufferScramble, ReadsObfuscatedTexts) {
    StringBuffer sb("> ");
    EXPECT_TRUE(sb.appendObfus(kObfuscated));
    EXPECT_STREQ(sb.getString(), "> The quick brown fox jumps over the lazy dog");
    EXPECT_TRUE(sb.containsObfuscated(kObfuscated));
    EXPECT_TRUE(sb.containsObfuscated(""));
    EXPECT_FALSE(sb.containsObfuscated(nullptr));
    EXPECT_FALSE(StringBuffer("The").containsObfuscated(kObfuscated));
}

TEST(StringBufferScramble, LeavesShortTexts) {
    for (const char* text : {"", "a"}) {
        StringBuffer sb(text);
        sb.scramble();
        EXPECT_STREQ(sb.getString(), text);
    }
    StringBuffer empty;
    empty.obfus();
    EXPECT_EQ(empty.getSize(), 0u);
    empty.unobfus();
    EXPECT_EQ(empty.getSize(), 0u);
}

}  // namespace
