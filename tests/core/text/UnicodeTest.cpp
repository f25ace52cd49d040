/*
 * Tests case mapping, Punycode, the choice of a charset and the counting of characters by script.
 * Most tests walk a table of inputs and expected results in one loop, and a value streamed into an
 * expectation names the row that failed. The last two tests go together: UnicodeInfo first
 * examines UTF-16 text, and only then are its counts read or a charset suggested from them.
 */
#include <gtest/gtest.h>

#include <string>

#include "core/buffers/DataBuffer.h"
#include "core/log/LogNull.h"
#include "core/strings/XString.h"
#include "core/text/_zvCharset.h"
#include "core/text/_zvPunyCode.h"
#include "core/text/CaseMapping.h"
#include "core/text/UnicodeInfo.h"

namespace {

TEST(CaseMapping, MapsSingleUnits) {
    struct Case {
        uint16_t from, lower, upper;
    };
    // Many rows are units whose mapping does not lead back. 0x130 lowers to i and 0x131 rises to
    // I, while 0x1E9E lowers to 0xDF, which itself has no single upper unit. 0xD83D is half of a
    // surrogate pair and has to come through unchanged.
    for (const Case& c : {Case{0, 0, 0},
                          {'I', 'i', 'I'},
                          {0xC9, 0xE9, 0xC9},
                          {0xDF, 0xDF, 0xDF},
                          {0xFF, 0xFF, 0x178},
                          {0xB5, 0xB5, 0x39C},
                          {0x130, 'i', 0x130},
                          {0x131, 0x131, 'I'},
                          {0x138, 0x138, 0x138},
                          {0x3A3, 0x3C3, 0x3A3},
                          {0x3C2, 0x3C2, 0x3A3},
                          {0x401, 0x451, 0x401},
                          {0x4C0, 0x4CF, 0x4C0},
                          {0x52E, 0x52F, 0x52E},
                          {0x1F80, 0x1F80, 0x1F88},
                          {0x1F88, 0x1F88, 0x1F88},
                          {0x2D00, 0x2D00, 0x10A0},
                          {0x24B6, 0x24B6, 0x24B6},
                          {0xD83D, 0xD83D, 0xD83D},
                          {0x1E9E, 0xDF, 0x1E9E},
                          {0xFF21, 0xFF41, 0xFF21}}) {
        EXPECT_EQ(CaseMapping::upperToLower(c.from), c.lower) << std::hex << c.from;
        EXPECT_EQ(CaseMapping::lowerToUpper(c.from), c.upper) << std::hex << c.from;
    }
    // The totals over all 65536 units catch a mapping that is lost or added anywhere outside the
    // table above.
    int numLower = 0, numUpper = 0;
    // The counter is an int because a uint16_t would wrap to 0 after 0xFFFF and the loop would not
    // end.
    for (int c = 0; c < 0x10000; ++c) {
        numLower += CaseMapping::upperToLower(static_cast<uint16_t>(c)) != c;
        numUpper += CaseMapping::lowerToUpper(static_cast<uint16_t>(c)) != c;
    }
    EXPECT_EQ(numLower, 849);
    EXPECT_EQ(numUpper, 883);
}

TEST(PunyCode, ConvertsBothWays) {
    struct Case {
        const char *text, *encoded;
    };
    // The last hyphen parts the ASCII characters from the encoded rest, so "abc" still gets one at
    // its end and "a-b-qh33b" splits after "a-b". Text without ASCII has no hyphen: U+0080 is the
    // first code point that needs encoding, its distance is 0, and 0 is written as "a".
    for (const Case& c : {Case{"bücher", "bcher-kva"},
                          {"例え", "r8jz45g"},
                          {"abc", "abc-"},
                          {"", ""},
                          {"\xC2\x80", "a"},
                          {"Pročprostěnemluvíčesky", "Proprostnemluvesky-uyb24dma41a"},
                          {"😀a-b", "a-b-qh33b"}}) {
        LogNull log;
        // The encoder appends to what the string holds, so the prefix stays in front. The decoder
        // is given the text without the prefix.
        XString in(c.text), encoded("xn--"), decoded;
        EXPECT_TRUE(_zvPunyCode::punyEncode(in, encoded, log));
        EXPECT_EQ(encoded.getUtf8(), std::string("xn--") + c.encoded);
        EXPECT_TRUE(_zvPunyCode::punyDecode(XString(c.encoded), decoded, log));
        EXPECT_STREQ(decoded.getUtf8(), c.text);
    }
    const std::string tooLong(200000, 'a');
    // "bcher-kv" lacks the final digit of "bcher-kva", so its number is unfinished. In
    // "99999999999" each 9 stands for 35, above the highest threshold of 26, so the number finds
    // no end. A failed call must leave the output as it was.
    for (const char* malformed : {tooLong.c_str(), "kva!", "bcher-kv", "-kva", "99999999999", "a-999999b", "é"}) {
        LogNull log;
        XString out("kept");
        EXPECT_FALSE(_zvPunyCode::punyDecode(XString(malformed), out, log)) << malformed;
        EXPECT_STREQ(out.getUtf8(), "kept");
    }
}

TEST(UnicodeInfo, SuggestsTheNarrowestCharset) {
    struct Case {
        const char *text, *preferred, *charset;
    };
    // A suggested charset need not hold every character: the snowman beside Hebrew still gives
    // iso-8859-8. Two scripts without a common charset lead to utf-8. A preferred charset wins
    // only if it suits the text, so windows-1252 is kept for "café" but not for Cyrillic, and an
    // unknown name counts for nothing.
    for (const Case& c : {Case{"", nullptr, ""},
                          {"plain", nullptr, ""},
                          {"café ’tis", nullptr, "iso-8859-1"},
                          {"é ş", nullptr, "iso-8859-2"},
                          {"ひらがな漢字", nullptr, "shift_jis"},
                          {"한국어漢字", nullptr, "ks_c_5601-1987"},
                          {"Ελλάδα 汉字", nullptr, "gb2312"},
                          {"Привет", nullptr, "iso-8859-5"},
                          {"עברית ☃", nullptr, "iso-8859-8"},
                          {"ไทย", nullptr, "windows-874"},
                          {"Привет Ελλάδα", nullptr, "utf-8"},
                          {"Ελλάδα é", nullptr, "utf-8"},
                          {"ひ한", nullptr, "utf-8"},
                          {"ğ", nullptr, "utf-8"},
                          {"café", "windows-1252", "windows-1252"},
                          {"Привет", "windows-1252", "iso-8859-5"},
                          {"café", "nonsense", "iso-8859-1"}}) {
        LogNull log;
        XString text(c.text);
        DataBuffer utf8;
        utf8.appendStr(c.text);
        UnicodeInfo info;
        // The size is in bytes, and two bytes make one unit.
        info.ExamineUnicode(text.getUtf16_xe(), static_cast<int>(text.getSizeUtf16() / 2));
        _zvCharset charset;
        // No row expects code page 1250, so a call that leaves the charset untouched cannot pass.
        charset.setByCodePage(1250);
        info.suggestCharset(charset, c.preferred, utf8, log);
        EXPECT_STREQ(charset.getName(), c.charset) << c.text;
    }
}

TEST(UnicodeInfo, CountsByScript) {
    const char16_t text[] = u"aé’Ł\u0105ğ\u0300\u0302ひ漢한Ωя\u3000\xD83D";
    UnicodeInfo info;
    // The terminating zero is not part of the text.
    info.ExamineUnicode(text, std::size(text) - 1);
    struct Case {
        int category, count;
    };
    // The counts add up to 13 for 15 units, so at least two units fall into none of the categories
    // listed. A category of -1 is answered with 0.
    for (const Case& c : {Case{UnicodeInfo::kAscii, 1},
                          {UnicodeInfo::kLatin1, 2},
                          {UnicodeInfo::kBaltic, 2},
                          {UnicodeInfo::kTurkish, 1},
                          {UnicodeInfo::kVietnamese, 1},
                          {UnicodeInfo::kJapanese, 1},
                          {UnicodeInfo::kChinese, 1},
                          {UnicodeInfo::kKorean, 1},
                          {UnicodeInfo::kGreek, 1},
                          {UnicodeInfo::kCyrillic, 1},
                          {UnicodeInfo::kUnknown, 1},
                          {29, 0},
                          {-1, 0}}) {
        EXPECT_EQ(info.GetCount(c.category), c.count) << c.category;
    }
    // Each call starts counting afresh, and null text counts as empty whatever its length: the one
    // ASCII character from before is gone.
    info.ExamineUnicode(nullptr, 7);
    EXPECT_EQ(info.GetCount(UnicodeInfo::kAscii), 0);
}

}  // namespace
