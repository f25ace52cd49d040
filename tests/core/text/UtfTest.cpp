/*
 * Tests the conversions between UTF-8, UTF-16, UTF-32, UTF-7 and the GSM alphabet of text
 * messages, and the two checks of UTF-8. Inputs are raw bytes, often malformed, and the tests pin
 * down both the returned flag and the output left behind by a failure. Where a form can be written
 * back, the result of reading goes into the writer and must give the first bytes again. One test
 * switches a global flag and has to restore it for the others.
 */
#include <gtest/gtest.h>

#include <string>

#include "core/buffers/DataBuffer.h"
#include "core/log/LogNull.h"
#include "core/strings/StringBuffer.h"
#include "core/text/_zvUtf.h"
#include "support/Hex.h"

namespace {

// Takes the length from the literal, so zeros inside the text are kept. A string made from a plain
// pointer would end at the first zero, which UTF-32 data has in nearly every unit.
std::string operator""_s(const char* text, size_t n) { return std::string(text, n); }

const unsigned char* bytes(const std::string& text) { return reinterpret_cast<const unsigned char*>(text.data()); }
unsigned int size(const std::string& text) { return static_cast<unsigned int>(text.size()); }

std::string utf16(const char16_t* text) {
    std::string result;
    // Low byte first, the order that the UTF-7 readers write. The loop ends at a zero unit, so an
    // expected text cannot contain one.
    for (; *text; ++text) result += {static_cast<char>(*text), static_cast<char>(*text >> 8)};
    return result;
}

TEST(Utf, TestsTheStructureOfUtf8) {
    // This check asks only whether each lead byte has its continuation bytes, so the surrogate ED
    // A0 80 passes. The 0xFF behind 200000 letters passes as well, because only a limited
    // beginning of a long text is read.
    for (const std::string& valid : {""_s, "a\x7F"_s, "\xEF\xBB\xBF"_s, "\xED\xA0\x80"_s, "\xF7\xBF\xBF\xBF"_s,
                                     std::string(200000, 'a') + "\xFF"}) {
        EXPECT_TRUE(_zvUtf::isValidUtf8(bytes(valid), size(valid))) << valid.substr(0, 20);
    }
    // In the longest text the lone lead byte has index 131071 and its wrong successor 131072; this
    // is still within the part that is read.
    for (const std::string& invalid : {"\xC3"_s, "\x80"_s, "\xE2\x82"_s, "\xF8\x80\x80\x80\x80"_s,
                                       "aaaaaaaaaaaaaaa\xC3z"_s, std::string(131071, 'a') + "\xC3z"}) {
        EXPECT_FALSE(_zvUtf::isValidUtf8(bytes(invalid), size(invalid))) << invalid.substr(0, 20);
    }
    // The last argument limits how many bytes are looked at: with 3, the 0xFF at index 3 goes
    // unseen. Null text passes whatever its length.
    EXPECT_TRUE(_zvUtf::isValidUtf8(bytes("abc\xFF"), 4, 3));
    EXPECT_TRUE(_zvUtf::isValidUtf8(nullptr, 5));
}

TEST(Utf, TestsUtf8AtEachPlaceOfALongText) {
    // kNone fails both checks, kStructure passes only the loose one and kWellFormed passes both.
    // The middle group has the right number of continuation bytes but is overlong, a surrogate or
    // above U+10FFFF.
    enum Kind { kNone, kStructure, kWellFormed };
    const std::pair<std::string, Kind> cases[] = {{"\xC3\xA9", kWellFormed},
                                                  {"\xED\x9F\xBF", kWellFormed},
                                                  {"\xF4\x8F\xBF\xBF", kWellFormed},
                                                  {"\xC3\xA9\xE2\x82\xAC", kWellFormed},
                                                  {"\xC1\xBF", kStructure},
                                                  {"\xE0\x9F\xBF", kStructure},
                                                  {"\xED\xA0\x80", kStructure},
                                                  {"\xF0\x8F\xBF\xBF", kStructure},
                                                  {"\xF4\x90\x80\x80", kStructure},
                                                  {"\xF5\x80\x80\x80", kStructure},
                                                  {"\xC3z", kNone},
                                                  {"\x80", kNone},
                                                  {"\xE2\x82z", kNone},
                                                  {"\xF0\x9F\x98z", kNone},
                                                  {"\xC3\xC3\xA9", kNone},
                                                  {"\xC3\xA9\xA9", kNone},
                                                  {"\xE2\xC3\xA9", kNone},
                                                  {"\xF8\x80\x80\x80\x80", kNone}};
    for (const auto& [sequence, kind] : cases) {
        // Moving the start through 140 places puts the sequence at every offset within blocks of
        // 16, 32 or 64 bytes, and also across the border of two blocks. The longest sequence ends
        // before index 144, so ASCII always follows and the text stays 200 bytes long.
        for (size_t at = 0; at < 140; ++at) {
            std::string text(200, 'a');
            text.replace(at, sequence.size(), sequence);
            EXPECT_EQ(kind != kNone, _zvUtf::isValidUtf8(bytes(text), size(text)))
                << ::testing::PrintToString(sequence) << at;
            EXPECT_EQ(kind == kWellFormed, _zvUtf::isWellFormedUtf8(bytes(text), size(text)))
                << ::testing::PrintToString(sequence) << at;
        }
    }
}

TEST(Utf, ConvertsToUtf32AndBack) {
    struct Case {
        std::string text, expected;
        bool ok;
    };
    // A failure does not empty the output: a bad first byte is passed over and the A behind it is
    // still converted. The literals are split because a hex escape would otherwise take the A as
    // one more digit.
    for (const Case& c : {Case{"A\xED\xA0\x80", "A\0\0\0\0\xD8\0\0"_s, true},
                          {"\xC0\x80", "", false},
                          {"\x80"
                           "A",
                           "A\0\0\0"_s, false},
                          {"A\xC3", "A\0\0\0"_s, false},
                          {"\xFF"
                           "A",
                           "A\0\0\0"_s, false},
                          {"\xF4\x90\x80\x80", "", false}}) {
        DataBuffer out;
        EXPECT_EQ(_zvUtf::utf8toUtf32(false, bytes(c.text), size(c.text), out), c.ok);
        EXPECT_EQ(stringOf(out), c.expected);
    }

    // The four characters take 1, 2, 3 and 4 bytes, so every length of sequence occurs in each
    // repetition.
    const std::string text = "Aé€😀";
    for (bool bigEndian : {false, true}) {
        std::string many;
        for (int i = 0; i < 100; ++i) many += text;
        DataBuffer wide, back;
        EXPECT_TRUE(_zvUtf::utf8toUtf32(bigEndian, bytes(many), size(many), wide));
        // Utf32ToUtf8 is not told a byte order, so the big-endian units are turned round before
        // they are read back.
        if (bigEndian) wide.byteSwap4321();
        wide.appendChar('x');  // an incomplete unit
        EXPECT_TRUE(_zvUtf::Utf32ToUtf8(wide, back));
        EXPECT_EQ(stringOf(back), many);
    }
}

TEST(Utf, WritesOneCodePoint) {
    struct Case {
        uint32_t codePoint;
        bool fourBytes;
        const char* expected;
    };
    // Without four-byte sequences, U+1F600 is split into the surrogates D83D and DE00 and each is
    // written in three bytes, which is why the buffer holds six. A lone surrogate or a number
    // beyond Unicode becomes U+FFFD, and the call still succeeds.
    for (const Case& c : {Case{0x1F600, true, "\xF0\x9F\x98\x80"},
                          {0x1F600, false, "\xED\xA0\xBD\xED\xB8\x80"},
                          {0x200000, true, "\xEF\xBF\xBD"},
                          {0xD800, true, "\xEF\xBF\xBD"}}) {
        char out[6];
        unsigned int n = 0;
        g_allow_4byte_utf8 = c.fourBytes;
        EXPECT_TRUE(_zvUtf::oneUtf32ToUtf8(c.codePoint, out, n));
        // The flag is global, so it is set back before the expectation and later tests find it on.
        g_allow_4byte_utf8 = true;
        EXPECT_EQ(std::string(out, n), c.expected);
    }
}

TEST(Utf, SplitsFourByteSequences) {
    // Starts as true to show that the call also clears it when the text needs no change.
    bool changed = true;
    StringBuffer text("é€");
    EXPECT_TRUE(_zvUtf::ensureModifiedUtf8(text, changed));
    EXPECT_FALSE(changed);
    // The emoji has to become two three-byte surrogates, while the lone lead byte is dropped and
    // the z behind it kept.
    text.append("😀\xF0z");
    EXPECT_TRUE(_zvUtf::ensureModifiedUtf8(text, changed));
    EXPECT_TRUE(changed);
    EXPECT_STREQ(text.getString(), "é€\xED\xA0\xBD\xED\xB8\x80z");

    unsigned char safe[20];
    // Only complete sequences are copied: the stray 80, C3 and FF and the unfinished E2 82
    // disappear. The result ends with a zero, for which the buffer needs room.
    _zvUtf::toObjcSafeUtf8(bytes("a\x80\xC3z\xC3\xA9\xFF\xE2\x82"), 9, safe);
    EXPECT_STREQ(reinterpret_cast<char*>(safe), "az\xC3\xA9");
}

TEST(Utf, ReadsAndWritesUtf7) {
    // kOneWay marks text that is read correctly but that the writer would spell differently, so it
    // is not written back.
    enum { kOneWay = 1, kImap = 2 };
    struct Case {
        std::string utf7;
        const char16_t* text;
        bool ok = true;
        int flags = 0;
    };
    // "AOk" carries 18 bits, the 16 of U+00E9 and two zero bits of padding. "AOl" ends in 01
    // instead, which the UTF-7 reader reports as an error although it has already written the é;
    // the IMAP reader lets it pass. "+A-" has only 6 bits, too few for a unit. Rows that fail
    // still compare the text read so far.
    for (const Case& c : {
             Case{"Hi Mom -+Jjo--+ACE-", u"Hi Mom -☺-!"},
             {"A+-B", u"A+B"},
             {"+AOk-.", u"é."},
             {"+2D3eAA-", u"😀"},
             {"+ZeVnLIqe", u"日本語", true, kOneWay},
             {"+AOl-", u"é", false},
             {"+AOkAA-", u"é", true, kOneWay},
             {"+,-", u",-", false},
             {"+A-", u"", false},
             {"a\x80", u"a\uFF80", false},
             {"~peter/mail/&U,BTFw-/&ZeVnLIqe-", u"~peter/mail/台北/日本語", true, kImap},
             {"A&-B", u"A&B", true, kImap},
             {"&AAk-", u"\t", true, kImap},
             {"&AOk&", u"é", true, kImap | kOneWay},
             {"&AOl", u"é", true, kImap | kOneWay},
             {"&AOk-&", u"é", false, kImap},
         }) {
        DataBuffer in, text, back;
        in.append(c.utf7.data(), size(c.utf7));
        const bool ok = c.flags & kImap ? _zvUtf::ImapUtf7ToUtf16_xe(in, text) : _zvUtf::Utf7ToUtf16_xe(in, text);
        EXPECT_EQ(ok, c.ok) << c.utf7;
        EXPECT_EQ(stringOf(text), utf16(c.text)) << c.utf7;
        if (!c.ok || c.flags & kOneWay) continue;
        text.appendChar('x');  // half a unit
        c.flags& kImap ? _zvUtf::ImapUtf16XEToUtf7(text, back) : _zvUtf::Utf16XEToUtf7(text, back);
        EXPECT_EQ(stringOf(back), c.utf7);
    }
}

TEST(Utf, ReadsAndWritesTextMessages) {
    LogNull log;
    DataBuffer all, text, back;
    for (int septet = 0; septet < 0x80; ++septet) {
        // 0x1B is the escape to the extension table and means nothing alone, so it is left out
        // here and added below in front of three extension characters.
        if (septet != 0x1B) all.appendChar(static_cast<unsigned char>(septet));
    }
    all.append("\x1B\x0A\x1B\x65\x1B\x3C", 6);
    _zvUtf::gsm_to_utf8(all.getData2(), all.getSize(), text, log);
    EXPECT_EQ(stringOf(text).substr(0, 5), "@£$¥"_s.substr(0, 5));
    // The form feed, the euro sign and the bracket take 1, 3 and 1 bytes, five together.
    EXPECT_EQ(stringOf(text).substr(text.getSize() - 5), "\f€[");
    _zvUtf::utf8_to_gsm(text.getData2(), text.getSize(), back, log);
    EXPECT_TRUE(back.equals(all));

    back.clear();
    // Characters outside the alphabet are replaced by a plain letter or left out, and so are
    // broken sequences. The bracket after the lone C3 survives, and the unfinished E2 at the end
    // must not be read past the length.
    const std::string odd = "ÀçÐ÷日\xC3(\x01\xE2";
    _zvUtf::utf8_to_gsm(bytes(odd), size(odd), back, log);
    EXPECT_EQ(stringOf(back), "AcY(");
    text.clear();
    // An escape before a character without an extension is dropped together with it, as are a byte
    // above 0x7F and an escape at the very end.
    _zvUtf::gsm_to_utf8(bytes("a\x1B"
                              "A\x80z\x1B"),
                        6, text, log);
    EXPECT_EQ(stringOf(text), "az");
}

}  // namespace
