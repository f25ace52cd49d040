/*
 * Checks how StringBuffer converts its bytes between code pages, the ANSI code page, UTF-8 and
 * UTF-16. Expected values are spelled out as bytes, so the source file's own encoding plays no
 * part. Tests that depend on the ANSI code page create an AnsiCodePage for 1252 before they
 * convert anything.
 */
#include <gtest/gtest.h>

#include <string>

#include "core/buffers/DataBuffer.h"
#include "core/log/LogNull.h"
#include "core/strings/StringBuffer.h"
#include "support/AnsiCodePage.h"

namespace {

// Code page 65001 is UTF-8. Byte 0x82 is é in 437 and becomes C3 A9; the euro sign's three bytes
// shrink to 0x80 in 1252. A source of 0 leaves the bytes as they are, and an empty text converts
// successfully.
TEST(StringBufferConvert, ConvertsBetweenCodePages) {
    struct {
        int from, to;
        const char* text;
        const char* result;
    } cases[] = {
        {437, 65001, "a\x82", "a\xC3\xA9"},
        {437, 65001, "a", "a"},
        {65001, 1252, "\xE2\x82\xAC", "\x80"},
        // What claims to be ASCII is never looked at.
        {20127, 65001, "\x82", "\x82"},
        {0, 65001, "\x82", "\x82"},
        {1252, 65001, "", ""},
    };
    LogNull log;
    for (auto& c : cases) {
        StringBuffer sb(c.text);
        EXPECT_TRUE(sb.convertEncoding(c.from, c.to, log));
        EXPECT_STREQ(sb.getString(), c.result) << c.from << " to " << c.to;
    }
}

TEST(StringBufferConvert, ConvertsFromAndToAnsi) {
    AnsiCodePage western(1252);
    StringBuffer sb("\x80\xE9");
    EXPECT_TRUE(sb.convertFromAnsi(65001));
    EXPECT_STREQ(sb.getString(), "\xE2\x82\xAC\xC3\xA9");
    EXPECT_TRUE(sb.isValidUtf8());
    EXPECT_TRUE(sb.cvUtf8ToAnsi());
    EXPECT_STREQ(sb.getString(), "\x80\xE9");
    // 0x80 is a continuation byte in UTF-8 and can't begin a character, so the ANSI form fails the
    // check.
    EXPECT_FALSE(sb.isValidUtf8());
}

// The text is UTF-8, but the two characters are given as ANSI bytes, so both must be converted
// before the search. '\xE9' therefore matches the pair C3 A9, and '\x80' is written as three
// bytes.
TEST(StringBufferConvert, ReplacesAnsiCharactersInUtf8) {
    AnsiCodePage western(1252);
    struct {
        const char* text;
        char from, to;
        const char* result;
    } cases[] = {{"a\xC3\xA9", 'a', 'b', "b\xC3\xA9"},
                 {"a\xC3\xA9", '\xE9', 'b', "ab"},
                 {"az", 'a', '\x80', "\xE2\x82\xACz"},
                 {"ab", '\xC3', 'a', "ab"}};
    for (auto& c : cases) {
        StringBuffer sb(c.text);
        sb.replaceCharUtf8(c.from, c.to);
        EXPECT_STREQ(sb.getString(), c.result);
    }
}

TEST(StringBufferConvert, ConvertsToAndFromUtf16) {
    // Also a text that begins as a PDF file does is text.
    StringBuffer sb("%PDF-1.7\xC3\xA9");
    DataBuffer units;
    EXPECT_TRUE(sb.cvUtf8ToUnicode(units));
    // Eight ASCII characters and é make nine units of two bytes, with no byte order mark.
    EXPECT_EQ(units.getSize(), 18u);
    // The reader stops at a 16-bit zero, so two zero bytes are needed.
    units.appendCharN(0, 2);
    StringBuffer back("x");
    EXPECT_TRUE(back.appendNullTerminatedUnicodeAsUtf8(reinterpret_cast<const unsigned short*>(units.getData2())));
    EXPECT_STREQ(back.getString(), "x%PDF-1.7\xC3\xA9");
}

}  // namespace
