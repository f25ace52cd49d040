/*
 * Pins down edge values of the number, file pattern and TLS protocol name helpers. Each test calls
 * free functions directly and compares results. The pattern and protocol tests walk tables, so a
 * new case is one more row there.
 */
#include <gtest/gtest.h>

#include <climits>

#include "core/strings/chars/zv64.h"
#include "core/strings/names/FilePattern.h"
#include "core/strings/StringBuffer.h"
#include "net/tls/TlsProtocolNames.h"

namespace {

// Values that don't fit follow a different rule per target. The unsigned conversion saturates, so
// 4294967296 and -1 both give UINT_MAX, while the signed one gives 0. INT_MIN counts as not
// fitting, which leaves -2147483647 as the lowest result. DwordsToInt64 takes the low half first:
// 1 and 0xFFFFFFFF form 0xFFFFFFFF00000001, which is -4294967295.
TEST(Int64, NarrowsWithoutSurprise) {
    EXPECT_EQ(zv64::toUnsignedLong(-1), UINT_MAX);
    EXPECT_EQ(zv64::toUnsignedLong(4294967296), UINT_MAX);
    EXPECT_EQ(zv64::toUnsignedLong(4294967294), 4294967294u);
    EXPECT_EQ(zv64::toSignedInt(-2147483647), -2147483647);
    EXPECT_EQ(zv64::toSignedInt(INT_MIN), 0);
    EXPECT_EQ(zv64::toSignedInt(2147483648), 0);
    EXPECT_TRUE(zv64::TooBigForSigned32(-1));
    EXPECT_TRUE(zv64::TooBigForUnsigned32(-1));
    EXPECT_EQ(zv64::DwordsToInt64(1, 0xFFFFFFFF), -4294967295);
}

TEST(Int64, Texts) {
    // Room for 64 binary digits and the terminator, the longest text a 64-bit value needs in base
    // 2.
    char buf[65];
    // LLONG_MIN has no positive counterpart in 64 bits, so negating it first would overflow.
    EXPECT_STREQ(zv64::itoa(LLONG_MIN, buf, 10), "-9223372036854775808");
    EXPECT_STREQ(zv64::itoa(255, buf, 16), "ff");
    EXPECT_STREQ(zv64::itoa(0, buf, 8), "0");
    // Blanks on both sides are skipped: 6*64 + 4*8 + 4 = 420.
    EXPECT_EQ(zv64::fromOctalString("  0000644 "), 420);
    EXPECT_EQ(zv64::fromOctalString(""), 0);
    EXPECT_EQ(zv64::HexStrToInt64("123456789"), 0x123456789);
    // Eight F digits must stay positive and not be sign-extended from 32 bits.
    EXPECT_EQ(zv64::HexStrToInt64("0FFFFFFFF"), 0xFFFFFFFF);
    EXPECT_EQ(zv64::HexStrToInt64(" ff\r\n"), 255);
}

TEST(FilePattern, MeansWhatTheSystemSays) {
    // With the flag set, backslashes become slashes and a last part that is exactly "*.*" becomes
    // "*", because on Windows it also matches names without a dot. "a*.*" keeps its dot. With the
    // flag off the pattern comes back unchanged.
    const char* const onWindows[][2] = {{"*.*", "*"},
                                        {"*.txt", "*.txt"},
                                        {"a*.*", "a*.*"},
                                        {"dir\\*.*", "dir/*"},
                                        {"..\\dir/*.*", "../dir/*"},
                                        {"*\\private\\*", "*/private/*"},
                                        {"", ""}};
    for (const auto& [pattern, meaning] : onWindows) {
        EXPECT_STREQ(filePatternHere(pattern, true).getString(), meaning);
        EXPECT_STREQ(filePatternHere(pattern, false).getString(), pattern);
    }
    EXPECT_TRUE(matchesFilePattern("dir/a\\b", "dir/a\\*", true));  // there "\\" is a letter, or parts both
}

TEST(TlsProtocolNames, ReadBack) {
    // One buffer serves the whole loop, so protocolIntToStr has to replace the old name rather
    // than append to it.
    StringBuffer name;
    for (int code : {0, 30, 31, 32, 33, 34, 100, 111, 112, 330, 331, 332, 333, 334}) {
        protocolIntToStr(code, name);
        EXPECT_EQ(protocolStrToInt(name.getString()), code) << name.getString();
    }
    // The first entry names std::pair so that the list's element type can be deduced; the braced
    // ones convert to it. Case, blanks and underscores don't matter, and an empty text reads as 0,
    // but an unfamiliar suffix such as "+" gives kUnknownProtocol.
    for (const auto& [text, code] : {std::pair(" tls12ORHIGHER", 333),
                                     {"TLS 1.3 or lower", 34},
                                     {"TLSv1_2", 33},
                                     {"TLS 1.2 exact", 33},
                                     {"Default", 0},
                                     {"TLS", 0},
                                     {"auto", 0},
                                     {"", 0},
                                     {"TLS 1.2+", kUnknownProtocol},
                                     {"TLS 1.4 or higher", kUnknownProtocol}})
        EXPECT_EQ(protocolStrToInt(text), code) << text;
    // A code without a name is written as the default, so 99 would read back as 0.
    protocolIntToStr(99, name);
    EXPECT_STREQ(name.getString(), "DEFAULT");
}

}  // namespace
