/*
 * Checks byte-level string helpers: wildcard and case-insensitive matching, searches within a
 * length, copying, and conversion between numbers and text. The tests call the helpers directly on
 * literals and small buffers, so the expected values are the contract at its edges: empty or null
 * input, ranges that end inside a text, and values at the limits of their type. They share no
 * data, but the test about the locale switches it for the whole process and sets it back to "C" at
 * its end.
 */
#include <gtest/gtest.h>

#include <climits>
#include <clocale>
#include <cstdlib>
#include <string>

#include "core/strings/chars/CStrings.h"
#include "support/Command.h"
#include "support/TempDir.h"

namespace {

TEST(CStrings, WildcardMatch) {
    // '*' is the wildcard, while '?' stands for itself. A star may take nothing, but the pieces
    // around it may not overlap: "abb" fits "a*b*b" with both stars empty, whereas "aba" fails
    // "ab*ba", which needs four characters. Without case, Ä and ä are equal as UTF-8, but not as
    // the single bytes \xC4 and \xE4. A null text fails even against "*".
    static const struct {
        const char *text, *pattern;
        bool caseSensitive, matches;
    } cases[] = {
        {"", "*", true, true},
        {"", "", true, true},
        {"a", "", true, false},
        {"", "a*", true, false},
        {"report.TXT", "*.txt", false, true},
        {"report.TXT", "*.txt", true, false},
        {"ÄPFEL", "*äpf*", false, true},
        {"ÄPFEL", "*äpf*", true, false},
        {"\xC4", "\xE4", false, false},   // no UTF-8
        {"\u212Ax", "k*", false, false},  // the Kelvin sign
        {"abcabc", "a*c", true, true},
        {"abcab", "a*c", true, false},
        {"ab", "a*b*b", true, false},
        {"abb", "a*b*b", true, true},
        {"aba", "ab*ba", true, false},
        {"xaaby", "*aab*", true, true},
        {"a?c", "a?c", true, true},
        {"abc", "a?c", true, false},
        {nullptr, "*", true, false},
        {"a", nullptr, true, false},
    };
    // The message is built only when a case fails, and gtest writes a null pointer as "(null)", so
    // the rows with null can be printed too.
    for (const auto& c : cases)
        EXPECT_EQ(wildcardMatch(c.text, c.pattern, c.caseSensitive), c.matches) << c.text << " by " << c.pattern;
}

TEST(CStrings, FoldedSearchAndOrder) {
    // The escape ends before 'r', which is no hex digit, so \xC4 is one byte at offset 4. Unlike
    // wildcardMatch, these helpers fold such single bytes. \xFF and \xDF also differ by 0x20 only,
    // but are no pair.
    const char* umlaut = "say \xC4rger";
    EXPECT_EQ(stristr(umlaut, "\xE4R"), umlaut + 4);
    EXPECT_EQ(stristr("aab", "AB"), std::string("ab"));
    EXPECT_EQ(stristr("ab", "abc"), nullptr);
    // An empty needle is found nowhere here, whereas zvStrStrN returns the start of the text for
    // it.
    EXPECT_EQ(stristr("ab", ""), nullptr);
    EXPECT_TRUE(zvStrEqualsIgnoreCase("\xE9t\xE9", "\xC9T\xC9"));
    EXPECT_FALSE(zvStrEqualsIgnoreCase("\xFF", "\xDF"));
    EXPECT_TRUE(zvStrEqualsIgnoreCaseN("abX", "ABy", 2));
    EXPECT_FALSE(zvStrEqualsIgnoreCaseN("ab", "abc", 3));
    // A text that begins the other one comes first. Where bytes differ, \xC4 sorts below 'B', not
    // above it as its unsigned value would.
    EXPECT_EQ(zvStrCompareNoCase("a", "a\xC4"), -1);
    EXPECT_EQ(zvStrCompareNoCase("B", "\xC4"), 1);
    EXPECT_LT(zvStrCmp("a", "a\xC4"), 0);
}

// Every place and length, so that each way through the blocks of the search is taken.
TEST(CStrings, FoldedSearchFindsEveryPlace) {
    const std::string needle = "aBcDeFgHiJkLmNoPqRsTuVwXyZ";
    for (size_t size : {1, 2, 3, 15, 16, 17, 26}) {
        // The letters of the needle are all different and the filling is '-', so the text has a
        // single place that can match.
        for (size_t place = 0; place < 300; ++place) {
            std::string text = std::string(place, '-') + needle.substr(0, size);
            std::string wanted = needle.substr(0, size);
            // Flips the case: 'a' is 0x61 and 'A' is 0x41. This works because the needle consists
            // of letters only.
            for (char& c : wanted) c ^= 0x20;
            ASSERT_EQ(stristr(text.c_str(), wanted.c_str()), text.c_str() + place) << size;
            // The last byte of the match is still in memory but outside the length, so it must not
            // count. Below, the same text is cut by its terminator instead.
            ASSERT_EQ(stristrN(text.c_str(), text.size() - 1, wanted.c_str()), nullptr) << size;
            text.pop_back();
            ASSERT_EQ(stristr(text.c_str(), wanted.c_str()), nullptr) << size;
        }
    }
}

TEST(CStrings, FoldedSearchInUtf16) {
    static const uint16_t text[] = {'x', 0x0416, 0x0436, 0x00E9, 'y'};
    // Both units are in the other case than in the text. Unit 1 matches the first one by folding
    // but is followed by U+0436, so the search must go on to unit 2.
    static const uint16_t wanted[] = {0x0436, 0x00C9};
    EXPECT_EQ(stristrU(text, 5, wanted, 2), text + 2);
    EXPECT_EQ(stristrU(text, 3, wanted, 2), nullptr);
    EXPECT_EQ(stristrU(text, 5, wanted, 0), nullptr);
}

TEST(CStrings, SearchesStayInTheirRange) {
    // The zero in the middle is data, and the searches that get a length must look behind it.
    const char data[] = "ab\0cd";
    EXPECT_EQ(zv_binstrstr(data, 5, "cd"), data + 3);
    EXPECT_EQ(zv_binstrstr(data, 4, "cd"), nullptr);
    EXPECT_EQ(zvStrStrN(data, "cd", 5), data + 3);
    EXPECT_EQ(zvStrStrN(data, "", 5), data);
    // The ';' stands earlier, yet the ',' is returned: the first character asked for has
    // precedence, not the leftmost one.
    EXPECT_EQ(zvStrChr2("a;b,c", ',', ';'), std::string(",c"));
}

TEST(CStrings, CopyFillsButAddsNoTerminator) {
    char buf[6] = "-----";
    zvStrNCpy(buf, "abcdef", 3);
    EXPECT_STREQ(buf, "abc--");
    // Writes 'x' and four zeros. The sixth byte is the terminator that buf has had from the start.
    zvStrNCpy(buf, "x", 5);
    EXPECT_EQ(memcmp(buf, "x\0\0\0\0", 6), 0);
}

// Turkish has another capital of "i", and a decimal comma.
TEST(CStrings, TheProgramsLocaleDoesNotMatter) {
#ifdef _WIN32
    const char* const turkish = "Turkish";
#else
    const char* const turkish = "tr_TR";
    TempDir locales;
    std::string make = "localedef -i tr_TR -f ISO-8859-9 " + locales.path("tr_TR");
    // glibc looks for locales in LOCPATH, so this must precede setlocale. The locale is built in
    // the temporary directory, and none has to be installed.
    setenv("LOCPATH", locales.dir().c_str(), 1);
    runCommand(make);
#endif
    if (!setlocale(LC_ALL, turkish)) GTEST_SKIP() << "no Turkish locale";
    EXPECT_EQ(zvStrICmp("TITLE", "title"), 0);
    EXPECT_NE(zvStrNICmp("\xC4", "\xE4", 1), 0);
    EXPECT_TRUE(wildcardMatch("A.GIF", "*.gif", false));
    // With a decimal comma, the C library's own conversion would stop at the point and give 1.
    EXPECT_EQ(zv_atof("1.5"), 1.5);
    char lowered[] = "TITLE";
    zv_toLowerCase(lowered);
    EXPECT_STREQ(lowered, "title");
    setlocale(LC_ALL, "C");
    unsetenv("LOCPATH");
}

TEST(CStrings, ReadsNumbers) {
    unsigned int used;
    // The count includes what is skipped: two blanks, the sign and four digits make 7.
    EXPECT_EQ(zvIntValue2(" \t-0042x", used), -42);
    EXPECT_EQ(used, 7u);
    // The limit counts digits without the sign, so two digits are read and three characters used.
    EXPECT_EQ(zvIntValueN("-123", 2, used), -12);
    EXPECT_EQ(used, 3u);
    EXPECT_EQ(zvIntValue("-2147483648"), INT_MIN);
    EXPECT_EQ(zvUIntValueN("-5", 2, used), 0u);
    EXPECT_EQ(zv_valHex("FFFFFFFF"), -1);
    // The field is three characters behind the blank. 'z' adds nothing to the value but belongs to
    // the field, so 4 are used.
    EXPECT_EQ(zv_valHexN2(" 1Fz9", 3, used), 0x1F);
    EXPECT_EQ(used, 4u);
    EXPECT_EQ(zv_valHexN2("A", 4, used), 10);
    EXPECT_EQ(used, 1u);

    const char* text = " \r\n12a";
    unsigned int value;
    // The second argument points to the last character, not behind it, and the result points
    // behind the last digit. Without a digit in the range the result is null.
    EXPECT_EQ(zvParseDecimalUInt32(text, text + 5, value), text + 5);
    EXPECT_EQ(value, 12u);
    EXPECT_EQ(zvParseDecimalUInt32(text, text + 2, value), nullptr);
    long long wide;
    const char* low = "-9223372036854775808";
    EXPECT_EQ(zvParseDecimalInt64(low, low + 19, wide), low + 20);
    EXPECT_EQ(wide, LLONG_MIN);
    EXPECT_EQ(zvParseDecimalInt64(low, low, wide), nullptr);
}

TEST(CStrings, WritesNumbers) {
    char buf[16];
    EXPECT_EQ(zv_int_to_str(INT_MIN, buf), 11u);
    EXPECT_STREQ(buf, "-2147483648");
    zv_0o(8, 4, buf);
    EXPECT_STREQ(buf, "0010");
    zv_0o(0, 0, buf);
    EXPECT_STREQ(buf, "0");
    // A width beyond the 11 octal digits of the largest value adds no zeros, so the result fits
    // the buffer.
    zv_0o(UINT_MAX, 99, buf);
    EXPECT_STREQ(buf, "37777777777");
    zv_x(0, buf);
    EXPECT_STREQ(buf, "0");
    zv_X(0x1A2B, buf);
    EXPECT_STREQ(buf, "1A2B");
    // Only the low four digits are written.
    zv_04x(0x12345, buf);
    EXPECT_STREQ(buf, "2345");
    unsigned char bytes[2];
    // With an odd number of digits the first one makes a byte of its own.
    zv_hexStringToBinary("aF0", 3, bytes);
    EXPECT_EQ(bytes[0], 0x0A);
    EXPECT_EQ(bytes[1], 0xF0);
}

}  // namespace
