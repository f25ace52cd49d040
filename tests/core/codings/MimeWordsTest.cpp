/*
 * Checks how header text becomes RFC 2047 encoded words and how such words are read back. The
 * decoding tests go through toUtf8, which converts to UTF-8, while the folding and line break
 * tests encode through field, and several feed its output back to toUtf8. Expected values are
 * literal bytes, so a change in charset handling shows up as a difference in bytes. The last test
 * covers the related parameter form, in which a charset and percent escapes stand in the value
 * itself.
 */
#include <gtest/gtest.h>

#include <sstream>
#include <string>

#include "core/buffers/DataBuffer.h"
#include "core/codings/ContentCoding.h"
#include "core/log/LogNull.h"
#include "core/strings/StringBuffer.h"

// Decodes in place, so the text is both input and result. Both conversions go through C strings,
// which means that a zero byte in the value would end it early.
static std::string toUtf8(const std::string& value) {
    LogNull log;
    StringBuffer text(value.c_str());
    ContentCoding::QB_DecodeToUtf8(text, log);
    return text.getString();
}

TEST(MimeWords, DecodesHeaderValues) {
    // Neighbouring words of one charset are joined as bytes before conversion: kw== gives 93 and
    // +g== gives FA, which only together make one Shift_JIS character. The charset name is
    // compared without regard to case there. White space between two words vanishes, but stays
    // between a word and plain text. A byte that isn't valid UTF-8, such as a lone E9, is read as
    // the Latin letter, and 80 in ISO-8859-1 as the euro sign. Unfinished words stay as they are.
    // The \? keeps the compiler from seeing a trigraph.
    const char* const cases[][2] = {
        {"=?utf-8?B?YWJj?= =?utf-8?Q?d_e?=", "abcd e"},
        {"x =?utf-8?Q?a?=", "x a"},
        {"=?ISO-8859-1?Q?caf=E9?= \t", "caf\xC3\xA9"},
        {"=?8bit?q?caf=C3=A9?=", "caf\xC3\xA9"},
        {"=?shift_jis?B?k/o=?=", "\xE6\x97\xA5"},
        {"=?shift_jis?B?kw==?= =?Shift_JIS?B?+g==?=", "\xE6\x97\xA5"},
        {"=?iso-2022-jp?B?GyRCRg==?= =?iso-2022-jp?B?fBsoQg==?=", "\xE6\x97\xA5"},
        {"=?iso-2022-jp?B?GyRC?= =?iso-2022-jp?B?RnwbKEI=?= =?iso-2022-jp?Q?x?=", "\xE6\x97\xA5x"},
        {"=?utf-8?B?w6nD?= =?utf-8?B?qQ==?= =?utf-8?Q?=E9?=", "\xC3\xA9\xC3\xA9\xC3\xA9"},
        {"=?nosuch?Q?a=00b?=", "ab"},
        {"=?nosuch?Q?=E9t=E9?=", "\xC3\xA9t\xC3\xA9"},
        {"=?utf-8?Q?=E9t=E9?=", "\xC3\xA9t\xC3\xA9"},
        {"=?us-ascii?Q?=E9t=E9?=", "\xC3\xA9t\xC3\xA9"},
        {"=?iso-8859-1?Q?=80?=", "\xE2\x82\xAC"},
        {"=?euc-kr?B?jGM=?=", "\xEB\x98\xA0"},  // of Windows' larger Korean charset
        {"=?utf-8?Q?\?=a=?utf-8?Q?=41?=", "aA"},
        {"a=?b", "a=?b"},
        {"a=?utf-8?Q?b", "a=?utf-8?Q?b"},
        {"a=?utf-8?QQ?b?=", "a=?utf-8?QQ?b?="},
        {"a=?utf-8?", "a=?utf-8?"},
        {"a=?b =?utf-8?Q?c?=", "a=?b c"},
        {"", ""},
    };
    for (auto& c : cases) EXPECT_EQ(toUtf8(c[0]), c[1]) << c[0];

    DataBuffer raw;
    // This form leaves the bytes in the charset of the word: E9 isn't converted and the zero byte
    // survives, hence the explicit length of 5. White space before the text and after the word is
    // dropped.
    ContentCoding::QB_Decode("  x =?ISO-8859-1?Q?=E9=00?=  y", raw);
    EXPECT_TRUE(raw.equals2("x \xE9\0y", 5));
}

// Each call appends to the same buffer without a separator, so the three words stand back to back.
// An empty charset falls back to utf-8. A space becomes "_", which is why a real "_" has to be
// escaped, like "?" and "=". The comma is escaped only after m_encodeCommas is set. The byte E9 is
// written as it is, without a check that it fits the charset.
TEST(MimeWords, EncodesOneWord) {
    ContentCoding coding;
    StringBuffer out;
    coding.qEncodeData2("a b,c?_=\xE9", 9, "", out);
    coding.m_encodeCommas = true;
    coding.qEncodeData2("a,", 2, "x", out);
    ContentCoding::bEncodeData2("abc", 3, "utf-8", out);
    EXPECT_STREQ(out.getString(), "=?utf-8?Q?a_b,c=3F=5F=3D=E9?==?x?Q?a=2C?==?utf-8?B?YWJj?=");
}

// Encodes a value as B words if base64 is set, else as Q words. The value is passed with its
// length and has to be in the given charset already; tests that leave out code page and charset
// pass UTF-8 or ASCII.
static std::string field(bool base64, const std::string& value, int codePage = 0, const char* charset = nullptr) {
    ContentCoding coding;
    StringBuffer out;
    if (base64) {
        coding.bEncodeForMimeField(value.data(), value.size(), true, codePage, charset, out);
    } else {
        coding.qEncodeForMimeField(value.data(), value.size(), true, codePage, charset, out);
    }
    return out.getString();
}

// RFC 2047: 75 characters a word and 76 a line, and each word can be decoded by itself.
TEST(MimeWords, FoldsLongValues) {
    // One character in the bytes of its charset, and the UTF-8 it must decode to. The iso-2022-jp
    // one brings its own escape sequences, so a word cut inside it would start in the wrong mode.
    const struct {
        const char *character, *charset;
        int codePage;
        std::string utf8;
    } cases[] = {{"\xC3\xA9", "utf-8", 65001, "\xC3\xA9"},
                 {"\xF0\x9F\x98\x80", "utf-8", 65001, "\xF0\x9F\x98\x80"},
                 {"\xE9", "iso-8859-1", 28591, "\xC3\xA9"},
                 {"\x93\xFA", "shift_jis", 932, "\xE6\x97\xA5"},
                 {"\x1B$BF|\x1B(B", "iso-2022-jp", 50220, "\xE6\x97\xA5"}};
    for (const bool base64 : {true, false}) {
        for (const auto& c : cases) {
            // The single x puts the multi-byte characters at odd offsets, so a cut after an even
            // number of bytes would split one.
            std::string value = "x", expected = "x";
            for (int i = 0; i < 100; i++) value += c.character, expected += c.utf8;
            std::istringstream lines(field(base64, value, c.codePage, c.charset));
            std::string decoded;
            int numLines = 0;
            for (std::string line; std::getline(lines, line); ++numLines) {
                // getline removes only the LF, so the limit of 76 grows by one for the CR.
                EXPECT_LE(line.size(), 77u) << line;  // with the CR
                // Decoding line by line is what proves that no character is split between lines:
                // toUtf8 could otherwise join the halves. The last line may have no CR; find then
                // gives npos and substr takes the whole line.
                decoded += toUtf8(line.substr(0, line.find('\r')));
            }
            EXPECT_EQ(decoded, expected) << c.charset;
            // Fewer than 30 lines for 100 characters means more than three a line on average,
            // which rules out an encoder that meets the limits with one character per word.
            EXPECT_LT(numLines, 30);
        }
    }
    std::string accents;
    for (int i = 0; i < 100; i++) accents += "\xC3\xA9";
    // Text that begins like a PDF file must still come back unchanged, with its accents whole.
    const std::string pdf = "%PDF-1" + accents;
    EXPECT_EQ(toUtf8(field(true, pdf)), pdf);
    // A code page that can't be converted: one word, not nothing.
    EXPECT_EQ(field(true, std::string(100, '\xE9'), 9999, "x").substr(0, 6), "=?x?B?");
}

// A plain ASCII value of 900 characters passes unchanged; for 901 the test asks only that decoding
// restores it, so folding is allowed there. White space alone isn't encoded, and neither is a
// value whose line break is already a proper fold, CRLF followed by a space.
TEST(MimeWords, EncodesOnlyWhatMustBe) {
    EXPECT_EQ(field(true, std::string(900, 'a')), std::string(900, 'a'));
    EXPECT_EQ(toUtf8(field(true, std::string(901, 'a'))), std::string(901, 'a'));
    EXPECT_EQ(field(false, " \t"), " \t");
    EXPECT_EQ(field(true, "a\r\n b", 50220, "iso-2022-jp"), "a\r\n b");
}

// Nothing that a value holds may start another header field.
TEST(MimeWords, LineBreaksNeverGetThrough) {
    // Covers CRLF, a lone LF and a lone CR before text that would read as a new field. The values
    // with "?Q?" resemble encoded words without being any, so a mere search for that mark must not
    // let them pass as already encoded.
    for (const char* value : {"a\r\nBcc: b", "a\nBcc: b", "a\rBcc: b", "?Q?\r\nBcc: b", "?Q?\r\n b\r\n"}) {
        const StringBuffer text(value);
        StringBuffer qb;
        ContentCoding().qbEncodeData(value, text.getSize(), "utf-8", qb);
        for (const std::string& encoded : {field(true, value), field(false, value),
                                           field(true, value, 50220, "iso-2022-jp"), std::string(qb.getString())}) {
            // These values are too short to need folding, so a break in the output could only come
            // from the value.
            EXPECT_EQ(encoded.find_first_of("\r\n"), std::string::npos) << encoded;
        }
    }
    StringBuffer kept;
    // The counterpart: a complete encoded word followed by a proper fold is kept byte for byte.
    // The 17 is 13 for the word, 2 for CRLF and 2 for " b".
    ContentCoding().qbEncodeData("=?utf-8?Q?a?=\r\n b", 17, "utf-8", kept);
    EXPECT_STREQ(kept.getString(), "=?utf-8?Q?a?=\r\n b");
}

TEST(MimeWords, ParameterValues) {
    // The form is charset'language'text with percent escapes, where the language may be empty and
    // "+" stays a plus. Two apostrophes alone don't make it: "rock" is no charset, so that value
    // stays whole and the charset comes back empty. A charset that is found is reported in
    // lowercase.
    const char* const cases[][3] = {
        {"utf-8''%E2%82%AC", "\xE2\x82\xAC", "utf-8"},
        {"ISO-8859-1''%E9", "\xC3\xA9", "iso-8859-1"},
        {"utf-8''C++%20notes", "C++ notes", "utf-8"},
        {"iso-8859-1'en'%E9", "\xC3\xA9", "iso-8859-1"},
        {"rock'n'roll", "rock'n'roll", ""},
        {"plain", "plain", ""},
    };
    for (auto& c : cases) {
        LogNull log;
        StringBuffer out, charset;
        ContentCoding::decodeStarEncoded(c[0], nullptr, out, charset, log);
        EXPECT_STREQ(out.getString(), c[1]);
        EXPECT_STREQ(charset.getString(), c[2]);
    }
}
