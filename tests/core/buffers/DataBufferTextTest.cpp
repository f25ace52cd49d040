/*
 * Checks how DataBuffer handles its bytes as text, from hex output and guessing a code page to
 * converting, composing, stripping and replacing. Most tests walk a table of input and expected
 * output. Many rows go through edited(), which copies the input into a new buffer, lets a lambda
 * change it in place and returns what is left, so no row depends on another.
 */
#include <gtest/gtest.h>

#include <string>

#include "core/buffers/DataBuffer.h"
#include "core/log/LogNull.h"
#include "core/strings/XString.h"
#include "support/Hex.h"

// Taking int values lets one list mix letters with numbers above 0x7F, which would not fit a
// signed char, and zero bytes count toward the length.
static std::string bytes(std::initializer_list<int> values) { return std::string(values.begin(), values.end()); }

// Latin-1 text in 16-bit or 32-bit units.
static std::string wide(const std::string& s, int unitSize, bool bigEndian) {
    std::string out;
    for (char c : s) {
        std::string unit(unitSize, '\0');
        // The other bytes of the unit stay zero: 'a' becomes 00 61 in two big-endian bytes and 61
        // 00 00 00 in four little-endian ones.
        unit[bigEndian ? unitSize - 1 : 0] = c;
        out += unit;
    }
    return out;
}

// What an edit makes of the bytes.
template <typename Edit>
static std::string edited(const std::string& before, Edit edit) {
    DataBuffer b;
    b.append(before.data(), before.size());
    edit(b);
    return stringOf(b);
}

TEST(DataBufferText, HexLines) {
    DataBuffer b;
    b.append("\x01\xAB\xFF", 3);
    StringBuffer colons, lines, large;
    DataBuffer::toHexString2(b.getData2(), 3, true, colons);
    b.toHexLines(lines, 2);
    EXPECT_STREQ(colons.getString(), "01:AB:FF");
    EXPECT_STREQ(lines.getString(), "01AB\r\nFF\r\n");
    b.appendCharN(0x5A, 1000);
    b.toHexString(large);
    EXPECT_EQ(large.getSize(), 2006u);
    DataBuffer back;
    large.hexStringToBinary(back);
    EXPECT_TRUE(back.equals(b));
}

TEST(DataBufferText, ObviousCodePages) {
    const struct {
        std::string bytes;
        // The result wanted is codePage, with -1 where no code page is obvious; named is the
        // argument, 0 where a row leaves it out. It can change the answer: the same Japanese bytes
        // give 1200 with 0 or 65001, but -1 with 1252.
        int codePage, named = 0;
    } cases[] = {
        {wide("aaaaaaaaaa", 2, false), 1200},
        {wide("aaaaaaaaaa", 2, true), 1201},
        {wide(std::string(1000, 'a'), 2, true), 1201},
        {std::string(1000, 'a'), -1},
        {std::string(1000, 'a') + std::string(3, '\0'), -1},
        {"\xEF\xBB\xBF"
         "A",
         65001},
        {bytes({0xFF, 0xFE, 0, 0}), 12000},
        {bytes({0, 0, 0xFE, 0xFF}), 12001},
        {"", -1},
        // Names with zero bytes between them, as `find -print0` lists them
        {bytes({'a', 'b', 'c', 0, 'd', 'e', 'f', 0}), -1},
        {bytes({'h', 'e', 'l', 'l', 'o', 0, 'w', 'o', 'r', 'l', 'd', '\n'}), -1},
        {bytes({'c', 'a', 'f', 0xC3, 0xA9, 0, 'x', 0xE9, 'z', 0}), -1},
        // A zero byte for each empty text, as some databases export them
        {bytes({'K', 0xF6, 'l', 'n', ';', 0, ';', 0, '\r', '\n'}), -1},
        {"12;Green tea;" + bytes({0, ';', 0, ';', 0, ';', 0}) + ";12.50 \xA3\r\n", -1},
        {bytes({0x34, 4, 0x30, 4, ' ', 0, 0x1D, 4}), 1200},                                // Cyrillic
        {bytes({0x4F, 0x60, 0x59, 0x7D, 0x30, 0x02, 0, '\n'}), 1201},                      // Chinese
        {bytes({0x71, 0x67, 0xAC, 0x4E, ',', 0, '1', 0, '2', 0, '\n', 0}), 1200},          // Japanese
        {bytes({0xAC, 0xC0, 0xB7, 0xB9, 0, ',', 0xBD, 0x80, 0xC0, 0xB0, 0, '\n'}), 1201},  // Korean
        {bytes({0x71, 0x67, 0xAC, 0x4E, ',', 0, '1', 0, '2', 0, '\n', 0}), 1200, 65001},
        {bytes({0x71, 0x67, 0xAC, 0x4E, ',', 0, '1', 0, '2', 0, '\n', 0}), -1, 1252},
        {wide("Gr\xFC\xDF", 2, false), 1200, 1252},
        {wide("aa", 2, false) + std::string(4, '\0'), 1200},
        // Binary files: a picture's header, and packed data
        {bytes({0x89, 'P', 'N', 'G', '\r', '\n', 0x1A, '\n', 0, 0, 0, '\r', 'I', 'H', 'D', 'R'}), -1},
        {wide("aaaa", 2, false) + bytes({3, 0xDC, 4, 5}), -1},
    };
    for (auto& c : cases) {
        DataBuffer b;
        b.append(c.bytes.data(), c.bytes.size());
        // The row FF FE 00 00 also starts with the two-byte mark of UTF-16, so the four-byte mark
        // of UTF-32 has to be tried first.
        EXPECT_EQ(b.detectObviousCodePage(c.named), c.codePage) << c.bytes;
    }
}

TEST(DataBufferText, XmlBecomesUtf8) {
    LogNull log;
    const std::string plain = "<?xml version='1.0'?><a>\xE9</a>", utf8 = "<?xml version='1.0'?><a>\xC3\xA9</a>";
    const std::string latin = "<?xml version='1.0' encoding = 'ISO-8859-1' standalone=\"yes\"?>";
    // This declaration contradicts its own single-byte text, so it must not be believed: the bytes
    // after it are already UTF-8 and stay as they are.
    const std::string utf16 = "<?xml version='1.0' encoding='utf-16'?>";
    const std::string cases[][2] = {
        {"\xEF\xBB\xBF" + utf8, utf8},
        {"\xFF\xFE" + wide(plain, 2, false), utf8},
        {"\xFE\xFF" + wide(plain, 2, true), utf8},
        {wide(plain, 2, false), utf8},
        {wide(plain, 2, true), utf8},
        {wide(plain, 4, false), utf8},
        {wide(plain, 4, true), utf8},
        {latin + "\xE9", latin + "\xC3\xA9"},
        {utf16 + "\xC3\xA9", utf16 + "\xC3\xA9"},
        {"<?xml encoding='utf-16le'?>\xC3\xA9", "<?xml encoding='utf-16le'?>\xC3\xA9"},
        {"<a>\xE9</a>", "<a>\xC3\xA9</a>"},
    };
    for (auto& c : cases) {
        EXPECT_EQ(edited(c[0], [&log](DataBuffer& b) { EXPECT_TRUE(b.convertXmlToUtf8(log)); }), c[1]);
    }
}

TEST(DataBufferText, NamesTheXmlCharset) {
    const struct {
        const char* text;
        bool ok;
        const char* charset;
    } cases[] = {
        {"<?xml Encoding = \"UTF-8\"?>", true, "UTF-8"},
        {"<?xml encoding='x'?>", true, "x"},
        {"<?xml encoding=\"UTF-8?>", false, ""},
        {"<?xml encoding=\"\"?>", false, ""},
        {"<?xml?>", false, ""},
    };
    for (auto& c : cases) {
        // Starting with other text shows that the charset is replaced on success and emptied on
        // failure, be it an open quote, an empty value or no attribute.
        StringBuffer charset("before");
        EXPECT_EQ(DataBuffer::getXmlCharset2(c.text, charset), c.ok) << c.text;
        EXPECT_STREQ(charset.getString(), c.charset);
    }
}

TEST(DataBufferText, ComposesLetters) {
    // A letter and the mark after it become one character where Unicode has one, so e with CC 81
    // gives C3 A9. It has none for x with CC 8C, so those bytes stay. Some literals are split
    // because a hex escape swallows any hex digit that follows.
    const std::string cases[][2] = {
        {"caf"
         "e\xCC\x81",
         "caf\xC3\xA9"},
        {"Y\xCC\x88", "\xC5\xB8"},
        {"C\xCC\xA7"
         "A\xCC\x8A",
         "\xC3\x87\xC3\x85"},
        {"x\xCC\x8C", "x\xCC\x8C"},
        {"x\xCC\x81y", "x\xCC\x81y"},
        {"ae\xCC", "ae\xCC"},
    };
    for (auto& c : cases) {
        EXPECT_EQ(edited(c[0], [](DataBuffer& b) { b.consumeUtf8CombiningMarks(); }), c[1]);
    }
}

TEST(DataBufferText, StripsColorCodes) {
    const std::string query =
        "\x1B"
        "7\x1B[r\x1B[999;999H\x1B[6n\x1B"
        "8";
    // Length matters for color codes: with 20 characters between the bracket and the m the
    // sequence is removed, with 21 it stays, as the rows with 30 and 130 show. Sequences that are
    // cut off stay too.
    const std::string cases[][2] = {
        {"a\x1B[1;32mb\x1B[mc", "abc"},
        {"\x1B[?2004hmars01", "\x1B[?2004hmars01"},
        {"\x1B[1;38;2;100;200;30;44mx", "x"},
        {"\x1B[1;38;2;100;200;130;44mx", "\x1B[1;38;2;100;200;130;44mx"},
        {"x" + query + "y", "xy"},
        {"\x1B", "\x1B"},
        {"\x1B[", "\x1B["},
    };
    for (auto& c : cases) EXPECT_EQ(edited(c[0], [](DataBuffer& b) { b.stripTerminalColorCodes(); }), c[1]);
}

TEST(DataBufferText, FiltersBytesAndUnits) {
    EXPECT_EQ(edited(bytes({'A', 0, 'B', 0, 'C'}), [](DataBuffer& b) { b.dropNullBytes(); }), "ABC");
    EXPECT_EQ(edited(bytes({0xC3, 'A', 0, 'B', 0x80}), [](DataBuffer& b) { b.drop_non_usascii(); }), "AB");
    // Four units and half of a fifth: the odd byte shows what each call does with an incomplete
    // unit. Even the search for 'z', which finds nothing, drops it, while toUppercaseW keeps it.
    const std::string units = wide("abcb", 2, false) + "x";
    EXPECT_EQ(edited(units, [](DataBuffer& b) { EXPECT_TRUE(b.chopAtFirstCharW('b')); }), bytes({'a', 0, 0, 0}));
    EXPECT_EQ(edited(units, [](DataBuffer& b) { EXPECT_TRUE(b.chopAtLastCharW('b')); }),
              wide("abc", 2, false) + bytes({0, 0}));
    EXPECT_EQ(edited(units, [](DataBuffer& b) { EXPECT_FALSE(b.chopAtLastCharW('z')); }), wide("abcb", 2, false));
    EXPECT_EQ(edited(units, [](DataBuffer& b) { b.removeCharOccurancesW('b'); }), wide("ac", 2, false));
    EXPECT_EQ(edited(units, [](DataBuffer& b) { b.toUppercaseW(); }), wide("ABCB", 2, false) + "x");

    const struct {
        const char* text;
        bool bare;
    } lineEnds[] = {{"a\r\nb\r\n", false}, {"a\nb", true}, {"a\r", true}, {"a\r\r\n", true}, {"\r\n\n", true}};
    for (auto& c : lineEnds) {
        DataBuffer b;
        b.appendStr(c.text);
        EXPECT_EQ(b.containsBareCRLF(), c.bare) << c.text;
    }
}

TEST(DataBufferText, ReplacesInUtf16WithoutCase) {
    DataBuffer b;
    b.append(wide("one ONE", 2, false).data(), 14);
    // Both words match, which leaves "two two". The next call finds "two " just once, as the last
    // word has no space after it.
    EXPECT_EQ(b.replaceAllOccurancesUtf16NoCase(XString("One"), XString("two")), 2);
    EXPECT_EQ(b.replaceUnicodeString(XString("two "), XString("")), 1);
    EXPECT_EQ(stringOf(b), wide("two", 2, false));
}
