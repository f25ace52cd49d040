/*
 * Checks a small printf and scanf that work on addresses. The formatter gets an array of pointers
 * and picks the type from the conversion letter, so letter and variable have to agree. The scanner
 * stores through up to three pointers and returns how many it stored.
 */
#include <gtest/gtest.h>

#include <string>

#include "core/strings/parse/_zvStdio.h"
#include "core/strings/StringBuffer.h"

namespace {

TEST(Stdio, Formats) {
    const int minus = -42;
    const unsigned int big = 48879, small = 255;
    const unsigned short year = 2024, month = 3;
    const unsigned char byte = 192;
    const char* text = "abcdefghij";
    // A width also cuts: %2u writes 48 of 48879. Without a leading zero it pads nothing. Both %q
    // and %% use up an argument, which is why the number stands third in that row. A conversion
    // without an argument writes nothing.
    static const struct {
        const char* format;
        unsigned int cap;
        const void* args[3];
        const char* expected;
    } cases[] = {
        {"%04w-%02w-%02w", 64, {&year, &month, &month}, "2024-03-03"},
        {"%b.%b|0x%x", 64, {&byte, &byte, &small}, "192.192|0xff"},
        {"%X %u %d", 64, {&big, &big, &minus}, "BEEF 48879 -42"},
        {"%2u|%7u|%07u", 64, {&big, &big, &big}, "48|48879|0048879"},
        {"abcdefg", 5, {}, "abcd"},
        {"%s", 4, {text}, "abc"},
        {"%s!", 4, {text}, "abc"},
        {"<%3s>", 64, {text}, "<abc>"},
        {"%", 64, {}, ""},
        {"%q%%%d", 64, {text, text, &minus}, "q%-42"},
        {"%99999999999u", 6, {&big}, "48879"},
        {"%099999999999u", 6, {&big}, "00000"},
        {"a%d%d%d%d", 64, {&minus, &minus, &minus}, "a-42-42-42"},  // one conversion too many
    };
    for (const auto& c : cases) {
        // The additional byte lies behind the capacity and must stay '#'. The terminator counts as
        // part of the capacity, so 5 leaves room for "abcd".
        std::string buffer(c.cap + 1, '#');
        _zvStdio::_zvSprintf(&buffer[0], c.cap, c.format, 3, c.args);
        EXPECT_STREQ(c.expected, buffer.c_str()) << c.format;
        EXPECT_EQ('#', buffer[c.cap]) << c.format;
    }
}

TEST(Stdio, ScansNumbers) {
    // Reading stops at the first thing that doesn't fit, and -1 marks what wasn't stored. A blank
    // in the format skips any white space, here " \r\n". Octal 17 is 15, and %4x takes the single
    // digit that is left.
    static const struct {
        const char *input, *format;
        int stored;
        int values[3];
    } cases[] = {
        {"20240309", "%04d%02d%02d", 3, {2024, 3, 9}},
        {"12:30", "%d:%d:%d", 2, {12, 30, -1}},
        {"x 5", "%d", 0, {-1, -1, -1}},
        {"a \r\n-7,ff", "a %d,%x", 2, {-7, 255, -1}},
        {"17 1", "%o%4x%d", 2, {15, 1, -1}},  // the field reaches past the end
        {"5", "%d%", 1, {5, -1, -1}},
        {"5", "%q", 0, {-1, -1, -1}},
    };
    for (const auto& c : cases) {
        int v[] = {-1, -1, -1};
        EXPECT_EQ(c.stored, _zvStdio::_zvSscanf3(c.input, c.format, &v[0], &v[1], &v[2])) << c.format;
        for (int i = 0; i < 3; i++) EXPECT_EQ(c.values[i], v[i]) << c.format << " " << i;
    }
}

TEST(Stdio, ScansTexts) {
    StringBuffer a, b("old");
    unsigned char byte = 0;
    // %s ends at the blank, and %2s after two characters, which leaves the 7 for %b. The old text
    // of b is replaced, not continued.
    EXPECT_EQ(3, _zvStdio::_zvSscanf3("abc de7x", "%s %2s%b", &a, &b, &byte));
    EXPECT_STREQ("abc", a.getString());
    EXPECT_STREQ("de", b.getString());
    EXPECT_EQ(7, byte);
}

}  // namespace
