/*
 * Converts text to the bytes of a named charset and back through ClsBase, and compares the results
 * with tables of names, texts and bytes. The outputs hold "old" beforehand, which shows that
 * xstringToDb replaces the content of its buffer while dbToXString appends to its string. A last
 * test follows secret input through a conversion that fails and reads the outcome from the log.
 */
#include <gtest/gtest.h>

#include <string>

#include "core/base/ClsBase.h"
#include "core/buffers/DataBuffer.h"
#include "core/codings/_clsEncode.h"
#include "core/log/LogNull.h"
#include "core/strings/StringBuffer.h"
#include "core/strings/XString.h"
#include "support/Hex.h"

namespace {

TEST(ClsBaseCharset, TextToBytes) {
    static const struct {
        const char* charset;
        const char* text;
        std::string bytes;
    } kCases[] = {
        {"utf-8", "\u20AC", "\xE2\x82\xAC"},
        {"bom:UTF-8", "a",
         "\xEF\xBB\xBF"
         "a"},
        {"bom-utf-8", "a",
         "\xEF\xBB\xBF"
         "a"},
        {"bom:no-bom-utf-8", "a", "a"},
        {"no-bom-utf-16", "a", std::string("a\0", 2)},
        {"bom:utf-16", "a",
         std::string("\xFF\xFE"
                     "a\0",
                     4)},
        {"ISO-8859-1", "\u20AC", "\x80"},  // as Windows-1252
        {"windows-1251", "\u0416", "\xC6"},
    };
    for (const auto& c : kCases) {
        LogNull log;
        DataBuffer out;
        out.appendStr("old");
        EXPECT_TRUE(ClsBase::xstringToDb(XString(c.charset), XString(c.text), out, log)) << c.charset;
        EXPECT_EQ(stringOf(out), c.bytes) << c.charset;
    }
}

TEST(ClsBaseCharset, BytesToText) {
    static const struct {
        const char* charset;
        const char* bytes;
        const char* text;
    } kCases[] = {
        {"windows-1252", "\x80", "old\u20AC"},
        {"iso-8859-1", "\x80\x81\xE9", "old\u20AC\xC2\x81\u00E9"},  // as it is written
        {"BOM:utf-8", "\xE2\x82\xAC", "old\u20AC"},
        {"shift_jis", "\x82\xA0", "old\u3042"},
    };
    // The buffer outlives the loop because the hex step below encodes what the last row left in
    // it, 82 A0. Another row at the end changes the text expected there.
    LogNull log;
    DataBuffer in;
    for (const auto& c : kCases) {
        in.clear();
        in.appendStr(c.bytes);
        XString out("old");
        EXPECT_TRUE(ClsBase::dbToXString(XString(c.charset), in, out, log)) << c.charset;
        EXPECT_STREQ(out.getUtf8(), c.text);
    }
    XString hex("old");
    EXPECT_TRUE(ClsBase::dbToXString_cp(_clsEncode::parseEncodingName("hex"), in, hex, log));
    EXPECT_STREQ(hex.getUtf8(), "old82A0");
}

// U+0416 has no place in ISO-8859-1, so the conversion must fail, and even then both the output
// buffer and the input string must be marked as secure.
TEST(ClsBaseCharset, SecretInputThatDoesNotFit) {
    _zvLogger log;
    log.EnterContext("Encrypt", true);
    DataBuffer out;
    XString in("a\u0416");
    EXPECT_FALSE(ClsBase::prepInputString2(XString("iso-8859-1"), in, out, true, true, log));
    EXPECT_TRUE(out.m_secure);
    EXPECT_TRUE(in.getSecureX());
    // The test never leaves the context "Encrypt" itself. The failing call has to do so, and then
    // this line stands behind "--Encrypt" at the same depth, not inside it.
    log.LogInfo("outside");
    StringBuffer text;
    log.getText(text);
    EXPECT_TRUE(text.containsSubstring("Character encoding conversion failed.\n    Charset: iso-8859-1\n"));
    EXPECT_TRUE(text.containsSubstring("Failed.\n    cause: The charset \"iso-8859-1\" lacks a character"));
    EXPECT_TRUE(text.containsSubstring("\n  --Encrypt\n  outside\n"));
}

}  // namespace
