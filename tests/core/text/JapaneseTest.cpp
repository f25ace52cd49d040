/*
 * Tests the stateful and double-byte conversions of Japanese and Korean directly, and then through
 * EncodingConvert against iconv. Small helpers turn strings into the pointer and length that the
 * converters take, and read the output buffer back as a string. The point in most tables is the
 * state: which escape or shift byte is in force, what a line end does to it, and what becomes of a
 * character that is cut short.
 */
#include <gtest/gtest.h>
#ifndef _WIN32
#include <iconv.h>
#endif

#include <string>

#include "core/buffers/DataBuffer.h"
#include "core/log/LogNull.h"
#include "core/text/EncodingConvert.h"
#include "core/text/Japanese.h"
#include "core/text/Korean.h"
#include "support/Hex.h"

namespace {

// Points into the string, which has to live as long as the pointer is used. A temporary is enough
// for an argument, since it lasts until the call is over.
const unsigned char* bytes(const std::string& text) { return reinterpret_cast<const unsigned char*>(text.data()); }
unsigned int size(const std::string& text) { return static_cast<unsigned int>(text.size()); }

std::string toIso2022(const std::string& shiftJis) {
    DataBuffer out;
    Japanese().ShiftJisToIso2022(bytes(shiftJis), size(shiftJis), out);
    return stringOf(out);
}

std::string fromIso2022(const std::string& text) {
    DataBuffer out;
    Japanese().Iso2022ToShiftJis(bytes(text), size(text), out);
    return stringOf(out);
}

TEST(Japanese, WritesIso2022) {
    // These two switch to the double-byte set and back to ASCII, and a line end has to stand in
    // ASCII, so they appear around each stretch. 93 FA is 46 7C there, or F|: (0x93 - 0x81) * 2 +
    // 0x21 is 0x45, one more as FA is at least 9F, and FA - 7E is 7C.
    const std::string in = "\x1B$B", back = "\x1B(B";
    struct Case {
        std::string shiftJis, expected;
    };
    // A voice mark melts into the kana before it where such a character exists: B6 DE is the one
    // code 25 2C. B6 DF has none, so it stays two, 25 2B and 21 2C. A lead byte at the very end is
    // dropped, but one before a space is copied.
    for (const Case& c : {
             Case{"A\x93\xFA\x96\x7B"
                  "B",
                  "A" + in + "F|K\\" + back + "B"},
             {"\x93\xFA\r\n\x96\x7B", in + "F|" + back + "\r\n" + in + "K\\" + back},
             {"\xB6\xDE\xCA\xDF\xB3\xDE", in + "\x25\x2C\x25\x51\x25\x74" + back},  // voiced katakana
             {"\xB6\xDF\xB1", in + "\x25\x2B\x21\x2C\x25\x22" + back},
             {"\xFA\x5C\xFA\x80\xFB\x40\xFC\x4B", in + "\x79\x21\x79\x44\x7A\x63\x7C\x6E" + back},
             {"\xFA\x40\xFA\x57", in + "\x7C\x71\x7C\x7E" + back},
             {"\xFA\x4A\xF0\x40", "\xFA\x4A\xF0\x40"},
             {"a\x93", "a"},
             {"\x93 a", "\x93 a"},
         }) {
        EXPECT_EQ(toIso2022(c.shiftJis), c.expected) << testing::PrintToString(c.shiftJis);
    }
}

TEST(Japanese, ReadsIso2022) {
    struct Case {
        std::string text, expected;
    };
    // Half-width kana can be announced by an escape or by 0E, and differ by the high bit: 31
    // becomes B1. A line end returns to ASCII without an escape, so the second F| stays text. 0F
    // is taken away where it ends a shift, and kept where none is open.
    for (const Case& c : {
             Case{"\x1B$@F|\x1B\x1B(Ja",
                  "\x93\xFA"
                  "a"},
             {"\x1B(I12\x1B(B3",
              "\xB1\xB2"
              "3"},
             {"\x0E"
              "12\x0F"
              "3\x0F",
              "\xB1\xB2"
              "3\x0F"},
             {"\x1B$BF|\nF|", "\x93\xFA\nF|"},
             {"\x1B$BF\x1B(Ba", "a"},  // the rest of a cut character
             {"\x1B$B\x7C\x7E\x7C\x7B\x79\x21\x1B(", "\xFA\x57\x81\xCA\xFA\x5C"},
             {"\x1B$B\x7C\xFF", "\xEE\x7D"},
             {"a\x1B", "a"},
         }) {
        EXPECT_EQ(fromIso2022(c.text), c.expected) << testing::PrintToString(c.text);
    }
}

TEST(Japanese, ConvertsToEucAndBack) {
    for (bool toFullWidth : {false, true}) {
        const std::string shiftJis = "a\x93\xFA\xB6\xDE";
        DataBuffer euc, back;
        Japanese().ShiftJisToEuc(bytes(shiftJis), size(shiftJis), euc, toFullWidth);
        // Half-width kana take the prefix 8E in EUC. Full width joins B6 DE into A5 AC, which is
        // 25 2C with the high bits set.
        EXPECT_EQ(stringOf(euc), toFullWidth ? "a\xC6\xFC\xA5\xAC" : "a\xC6\xFC\x8E\xB6\x8E\xDE");
        Japanese().EucToShiftJis(euc.getData2(), euc.getSize(), back, false);
        // Full width can't be undone: the two half-width codes are gone, and 83 4B comes back in
        // their place.
        EXPECT_EQ(stringOf(back), toFullWidth ? "a\x93\xFA\x83\x4B" : shiftJis);
    }
    DataBuffer out;
    const std::string euc = "\x8E\xCA\x8E\xDF\x8F\xB0\xA1";
    Japanese().EucToShiftJis(bytes(euc), size(euc), out, true);
    EXPECT_EQ(stringOf(out), "\x83\x70\x8F\x88\x9F");
}

TEST(Japanese, FindsDelimitersInAsciiParts) {
    struct Case {
        std::string text;
        int expected;  // -1 for none
    };
    // A semicolon, 3B, may be half of a double-byte character, so the search has to follow the
    // escapes. In the first row the ones at 5, 6 and 8 are skipped and the one at 12 is found.
    // Quoted ones don't count either, and a line end makes ASCII of what follows.
    for (const Case& c : {Case{"a=\x1B$B;;=;\x1B(B;", 12},
                          {"\";\"a;b", 4},
                          {"\x1B$B;;\n;", 6},
                          {"\x1B$B;;", -1},
                          {"\x1B(I;\x1B", -1}}) {
        const unsigned char* found = Japanese().findAsciiCharInIso2022(';', ',', bytes(c.text), size(c.text));
        // The search returns null when there is nothing to find, which becomes -1 here.
        EXPECT_EQ(found ? found - bytes(c.text) : -1, c.expected) << testing::PrintToString(c.text);
    }
}

TEST(Korean, ShiftsBetweenSevenBitSets) {
    DataBuffer out, back;
    EXPECT_TRUE(Korean().KscToIso2022(bytes("\xC7\xD1\na"), 4, out));
    // The header comes once, at the start. 0E and 0F enclose the Korean part, whose bytes lose
    // their high bit, C7 D1 becoming 47 51, and 0F comes before the line end.
    EXPECT_EQ(stringOf(out), "\x1B$)C\x0E\x47\x51\x0F\na");
    Korean().Iso2022ToKsc(out.getData2(), out.getSize(), back);
    EXPECT_EQ(stringOf(back), "\xC7\xD1\na");

    out.clear();
    EXPECT_FALSE(Korean().KscToIso2022(bytes("\x8D\x8A"
                                             "a\xC7"),
                                       4, out));
    // The pair without a counterpart and the cut lead byte are left out and make the call return
    // false. The header is there even though no Korean follows.
    EXPECT_EQ(stringOf(out), "\x1B$)Ca");
}

#ifndef _WIN32
// iconv reads what we write, and we read what it writes.
TEST(StatefulEncodings, AgreeWithIconv) {
    struct Case {
        int codePage;
        const char* charset;
        std::string text;
    };
    for (const Case& c : {Case{50220, "ISO-2022-JP", "日本語のテキスト, ASCII\n改行も。"},
                          {50225, "ISO-2022-KR", "한국어 텍스트, ASCII\n줄바꿈"},
                          {65000, "UTF-7", "Ünïcödé + 日本 & 😀!"}}) {
        LogNull log;
        DataBuffer ours;
        ASSERT_TRUE(EncodingConvert().EncConvert(65001, c.codePage, bytes(c.text), size(c.text), ours, log));
        // iconv_open takes the target first and the source second.
        iconv_t descriptor = iconv_open("UTF-8", c.charset);
        char buffer[200];
        char *in = reinterpret_cast<char*>(ours.getData2()), *end = buffer;
        size_t left = ours.getSize(), room = sizeof buffer;
        // Zero means that iconv converted the whole text and had to replace nothing.
        EXPECT_EQ(iconv(descriptor, &in, &left, &end, &room), 0u);
        iconv_close(descriptor);
        EXPECT_EQ(std::string(buffer, end), c.text);

        descriptor = iconv_open(c.charset, "UTF-8");
        // iconv wants a pointer to writable characters, hence the copy.
        std::string text = c.text;
        in = text.data();
        left = text.size();
        // The first call moved end and lowered room, so both start afresh.
        end = buffer;
        room = sizeof buffer;
        iconv(descriptor, &in, &left, &end, &room);
        // Without input, iconv writes what is needed to return to the initial state. The Japanese
        // text ends in a double-byte character, so its last escape would be missing otherwise.
        iconv(descriptor, nullptr, nullptr, &end, &room);
        iconv_close(descriptor);
        DataBuffer back;
        EXPECT_TRUE(EncodingConvert().EncConvert(c.codePage, 65001, reinterpret_cast<unsigned char*>(buffer),
                                                 static_cast<unsigned int>(end - buffer), back, log));
        EXPECT_EQ(stringOf(back), c.text);
    }
}
#endif

}  // namespace
