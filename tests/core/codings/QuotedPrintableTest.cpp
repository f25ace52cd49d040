/*
 * Checks quoted-printable text in both directions, including the variant for DKIM. Fixed cases pin
 * down which characters are escaped and where lines break, a long pseudo-random round trip checks
 * the line limit, and further cases show how malformed input is repaired. The helpers encode and
 * decode copy results by size, so zero bytes aren't lost in the comparison.
 */
#include <gtest/gtest.h>

#include <string>

#include "core/buffers/DataBuffer.h"
#include "core/codings/ContentCoding.h"
#include "core/strings/StringBuffer.h"

static std::string encode(const std::string& data, unsigned int lineLength = 76) {
    ContentCoding coding;
    coding.setLineLength(lineLength);
    StringBuffer out;
    coding.encodeQuotedPrintable(data.data(), data.size(), out);
    return std::string(out.getString(), out.getSize());
}

static std::string decode(const std::string& text, bool entities = false) {
    ContentCoding coding;
    coding.m_entityEscapes = entities;
    DataBuffer out;
    coding.decodeQuotedPrintable(text.data(), text.size(), out);
    return std::string(reinterpret_cast<const char*>(out.getData2()), out.getSize());
}

// White space is escaped only at the end of a line or of the data, a dot only at the start of a
// line, and "From " there loses its F to an escape. Only CRLF counts as a line break; a lone CR or
// LF is data. The last of the 76 columns is kept for the "=" of a soft break: after 73 letters an
// escape of 3 would reach column 76, so it moves to the next line. A soft break starts a line too,
// so the dot after 75 letters becomes =2E.
TEST(QuotedPrintable, Encodes) {
    const std::string a75(75, 'a'), a25(25, 'a');
    const std::string cases[][2] = {
        {"a \r\n", "a=20\r\n"},
        {"a b", "a b"},
        {"a ", "a=20"},
        {"From me", "=46rom me"},
        {"Fred", "Fred"},
        {".\r\n.a.", "=2E\r\n=2Ea."},
        {"a\nb\rc", "a=0Ab=0Dc"},
        {"=\xC3\xA9\x7F", "=3D=C3=A9=7F"},
        {a75 + a25, a75 + "=\r\n" + a25},
        {a75 + "\r\n", a75 + "\r\n"},
        {a75 + ".", a75 + "=\r\n=2E"},
        {a75.substr(2) + "=", a75.substr(2) + "=\r\n=3D"},
        {a75.substr(2) + " ", a75.substr(2) + "=\r\n=20"},
    };
    for (auto& c : cases) EXPECT_EQ(encode(c[0]), c[1]);
}

TEST(QuotedPrintable, RoundTripsWithinTheLineLength) {
    std::string data;
    // A fixed generator, so each run sees the same data. Every 50th step adds a real line break;
    // the others mix characters that need care at line edges with arbitrary bytes.
    for (unsigned int i = 0, x = 1; i < 30000; i++, x = x * 1664525 + 1013904223) {
        data += i % 50 == 0 ? "\r\n"
                : i % 3     ? std::string(1, "aF. =\t"[x >> 24 & 3])
                            : std::string(1, static_cast<char>(x >> 24));
    }
    for (unsigned int lineLength : {10u, 76u, 200u}) {
        const std::string text = encode(data, lineLength);
        EXPECT_EQ(decode(text), data);
        // Measures the text between breaks without the CRLF but with the "=" of a soft break.
        for (size_t start = 0, end; (end = text.find("\r\n", start)) != std::string::npos; start = end + 2) {
            ASSERT_LE(end - start, lineLength);
        }
    }
}

// White space after text is dropped at a line end, yet a line of nothing but spaces keeps them,
// and a lone LF becomes CRLF. An "=" without two hex digits stays, except at the very end.
// =FFFFFFE9 is one byte written as a negative 32-bit number and gives E9, whereas =FFFFFF has too
// few digits for that and gives FF followed by plain text. A raw zero byte ends the input.
TEST(QuotedPrintable, DecodesAndRepairs) {
    const std::string cases[][2] = {
        {"abc=\r\ndef", "abcdef"},
        {"abc= \t\r\ndef", "abcdef"},
        {"abc   \r\n", "abc\r\n"},
        {"a\n\n  \nb", "a\r\n\r\n  \r\nb"},
        {"a=4", "a=4"},
        {"=4a=4A", "JJ"},
        {"=G1=", "=G1"},
        {"=FFFFFFE9", "\xE9"},
        {"=FFFFFF",
         "\xFF"
         "FFFF"},
        {"\xC2\xBD \xC3\xA0\r\n", "\xC2\xBD \xC3\xA0\r\n"},  // raw UTF-8 stays whole
        {std::string("a\0b", 3), "a"},
        {"=0000E9;", std::string("\0", 1) + "00E9;"},
    };
    for (auto& c : cases) EXPECT_EQ(decode(c[0]), c[1]) << c[0];
    // With entities on, E9 becomes its decimal form 233. The shorter =000 isn't such an escape: it
    // gives a zero byte and then the character 0.
    EXPECT_EQ(decode("=0000E9;=000", true), std::string("&#233;\0", 7) + "0");
    DataBuffer out;
    EXPECT_FALSE(ContentCoding().decodeQuotedPrintable("", 0, out));
}

TEST(QuotedPrintable, DkimForm) {
    std::string data;
    // The cast wraps, so the data holds every byte value four times over.
    for (int i = 0; i < 1024; i++) data += static_cast<char>(i);
    StringBuffer text;
    DataBuffer back;
    ContentCoding().encodeDkimQuotedPrintable(data.data(), data.size(), text);
    // White space is skipped and an "=" without two hex digits is kept, so "= =3" gives "==3".
    ContentCoding::decodeDkimQuotedPrintable("= =3", 4, back);
    EXPECT_TRUE(back.equals2("==3", 3));
    back.clear();
    // Soft breaks aren't part of that form: what reads it drops the "=" with them.
    text.replaceAllOccurances("=\r\n", "");
    ContentCoding::decodeDkimQuotedPrintable(text.getString(), text.getSize(), back);
    EXPECT_TRUE(back.equals2(data.data(), data.size()));
    // A semicolon separates the tags of a DKIM header, so an unescaped one would cut the value
    // short.
    EXPECT_FALSE(text.containsChar(';'));
}
