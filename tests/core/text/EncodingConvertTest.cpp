/*
 * Feeds bytes of one code page to EncodingConvert and compares what comes out with known bytes or
 * with a second route to the same text. The convert helpers gather output, return value and
 * m_hadErrors in a Result, so that a table row can state the three at once. After the tables of
 * fixed cases come comparisons: fast ways with portable ones, a whole text with its characters,
 * random bytes between random pages. The CpuFeatures switches and what cleanupMemory drops belong
 * to the whole process, so a test that uses them has to reset the switches or join its threads
 * before it goes on.
 */
#include <gtest/gtest.h>

#include <cstdlib>
#include <string>
#include <thread>
#include <vector>

#include "core/buffers/DataBuffer.h"
#include "core/log/LogNull.h"
#include "core/platform/CpuFeatures.h"
#include "core/strings/StringBuffer.h"
#include "core/text/EncodingConvert.h"
#include "core/text/tables/CodePages.h"

namespace {

using Action = EncodingConvert::ErrorAction;

// The two flags are independent: \x81 from 1252 gives ok with hadErrors, 日 to 1252 gives neither
// ok nor a clean run, and the unknown page 5 fails without hadErrors.
struct Result {
    std::string bytes;
    bool ok;
    bool hadErrors;
    bool operator==(const Result& other) const {
        return bytes == other.bytes && ok == other.ok && hadErrors == other.hadErrors;
    }
};

// Shows a Result in gtest's failure messages. It has to stand in the namespace of Result for gtest
// to find it, and PrintToString escapes the bytes that a terminal can't show.
std::ostream& operator<<(std::ostream& out, const Result& result) {
    return out << testing::PrintToString(result.bytes) << (result.ok ? " ok" : " failed")
               << (result.hadErrors ? " with errors" : "");
}

constexpr bool kOk = true, kFailed = false, kClean = false, kErrors = true;

// Takes the converter by reference, so that the settings a test made on it apply. The output
// buffer is new for each call and holds nothing but this conversion, and m_hadErrors is read after
// EncConvert has returned.
Result convert(EncodingConvert& converter, int from, int to, const std::string& text) {
    DataBuffer out;
    LogNull log;
    const std::vector<unsigned char> bytes(text.begin(), text.end());  // nothing may be read behind them
    const bool ok = converter.EncConvert(from, to, bytes.data(), static_cast<unsigned int>(bytes.size()), out, log);
    return {std::string(reinterpret_cast<const char*>(out.getData2()), out.getSize()), ok, converter.m_hadErrors};
}

// Runs with default settings on a converter of its own, so calls share no converter, not even
// between threads.
Result convert(int from, int to, const std::string& text) {
    EncodingConvert converter;
    return convert(converter, from, to, text);
}

// The literal brings its length along, so "\0A"_s has two bytes. As a plain literal it would end
// at the first zero and be empty.
std::string operator""_s(const char* text, size_t n) { return std::string(text, n); }

// Writes the low byte first, as page 1200 wants it: € is 0x20AC and becomes AC 20. It stops at the
// first zero unit, so texts with zeros in them need the _s literal instead.
std::string utf16(const char16_t* text) {
    std::string bytes;
    for (; *text; ++text) bytes += {static_cast<char>(*text), static_cast<char>(*text >> 8)};
    return bytes;
}

// Rows can be checked by hand. 日 is U+65E5, whose bits in groups of six are 011001 011110 010100
// with two zeros as filling, which is 25, 30 and 20 or ZeU in base64. 😀 is U+1F600: less 0x10000
// that leaves 0xF600, so its halves are 0xD800 + 0x3D and 0xDC00 + 0x200, the D8 3D DE 00 of the
// 1201 rows.
TEST(EncodingConvert, ConvertsBetweenAllKindsOfPages) {
    struct Case {
        int from, to;
        std::string text;
        Result expected;
    };
    // One character for each UTF-8 length from one to four bytes, the last of which takes two
    // units in UTF-16. Both forms happen to be ten bytes long.
    const std::string utf8 = "Aé€😀", wide = utf16(u"Aé€😀");
    // The order of the bytes after a mark beats the page asked for: FE FF 00 41 read as 1200 is A,
    // though 1200 has the low byte first. Of the last two rows, the one that is %PDF-1.4 comes out
    // as it went in, while the shorter %PDF-1 is widened to UTF-16 as usual.
    for (const Case& c : std::vector<Case>{
             {65001, 1200, utf8, {wide, kOk, kClean}},
             {1200, 65001, wide, {utf8, kOk, kClean}},
             {65001, 1201, utf8, {"\0A\0\xE9\x20\xAC\xD8\x3D\xDE\x00"_s, kOk, kClean}},
             {1201, 1200, "\0A\0\xE9\x20\xAC\xD8\x3D\xDE\x00"_s, {wide, kOk, kClean}},
             {65001, 12000, "A😀", {"A\0\0\0\0\xF6\x01\0"_s, kOk, kClean}},
             {65006, 65001, "\0\0\0A\0\x01\xF6\0"_s, {"A😀", kOk, kClean}},
             {1252, 12001, "\x80", {"\0\0\x20\xAC"_s, kOk, kClean}},
             {65001, 65000, "A日", {"A+ZeU-", kOk, kClean}},
             {65000, 932, "A+ZeU-", {"A\x93\xFA", kOk, kClean}},
             {65001, 55000, "A€", {"A\x1B\x65", kOk, kClean}},
             {55000, 1252, "\x1B\x65\x02", {"\x80$", kOk, kClean}},
             {932, 936, "\x93\xFA\x96\x7B", {"\xC8\xD5\xB1\xBE", kOk, kClean}},
             {936, 52936, "~\xC8\xD5\nb", {"~~~{HU~}\nb", kOk, kClean}},
             {52936, 65001, "~~~{HU~}a~\nb\xC8\xD5", {"~日ab日", kOk, kClean}},
             {52936, 65001, "~xa~{H", {"a", kOk, kErrors}},
             {65001, 52936, "a日€", {"a~{HU~}", kFailed, kErrors}},
             {20932, 65001, "\x8F\xB0\xA1\x8E\xB1\xB0\xA1", {"丂ｱ亜", kOk, kClean}},
             {65001, 51932, "丂ｱ亜", {"\x8F\xB0\xA1\x8E\xB1\xB0\xA1", kOk, kClean}},
             {65001, 54936, "a€한😀", {"a\xA2\xE3\x83\x36\x84\x33\x94\x39\xFC\x36", kOk, kClean}},
             {54936, 65001, "a\xA2\xE3\x80\x83\x36\x84\x33\x94\x39\xFC\x36", {"a€€한😀", kOk, kClean}},
             {65001, 50222, "A日本\n", {"A\x1B$BF|K\\\x1B(B\n", kOk, kClean}},
             {50221, 65001, "\x1B$BF|K\\\x1B(B", {"日本", kOk, kClean}},
             {65001, 50225, "한", {"\x1B$)C\x0E\x47\x51", kOk, kClean}},
             {50225, 65001, "\x0E\x30\x21\x0F", {"가", kOk, kClean}},
             {37, 65001, "\xC1\xF1", {"A1", kOk, kClean}},

             // Byte-order marks are dropped and heeded, but for a copy.
             {65001, 1200, "\xEF\xBB\xBF", {"", kOk, kClean}},
             {65001, 65001, "\xEF\xBB\xBFx", {"\xEF\xBB\xBFx", kOk, kClean}},
             {1200, 65001, "\xFE\xFF\0A"_s, {"A", kOk, kClean}},
             {1200, 1201, "\xFE\xFF\0A"_s, {"\0A"_s, kOk, kClean}},
             {1201, 65001, "\xFF\xFE\xE9\0"_s, {"é", kOk, kClean}},
             {12000, 65001, "\0\0\xFE\xFF\0\0\0A"_s, {"A", kOk, kClean}},

             // What the target lacks fails, what the source doesn't define is only an error.
             {65001, 1252, "a日b", {"ab", kFailed, kErrors}},
             {1252,
              65001,
              "a\x81"
              "b",
              {"ab", kOk, kErrors}},
             {65001, 50225, "가\xEA\xB0\x82", {"\x1B$)C\x0E\x30\x21", kFailed, kErrors}},
             {65001, 1201, "a\xFF", {"\0a"_s, kOk, kErrors}},
             {20127, 65001, "a\xE9\0b"_s, {"ab", kOk, kErrors}},
             {65001, 55000, "日a\uFFFF", {"a", kFailed, kErrors}},
             {55000, 65001, "a\x80", {"a", kOk, kErrors}},
             {65001, 12000, "\xFFz", {"z\0\0\0"_s, kFailed, kErrors}},
             {12000, 65001, "\xFF\xFF\xFF\xFF", {"\uFFFD", kOk, kErrors}},
             {20127, 1252, "a\xE9", {"a\xE9", kOk, kClean}},

             // Ill-formed UTF-8 costs its own bytes only.
             {65001, 1200, "\xC0\xAF\x80o\xC3o\xE2\x82", {utf16(u"oo"), kOk, kErrors}},
             {65001, 1200, "\xED\xA0\xBD\xED\xB8\x80", {utf16(u"😀"), kOk, kClean}},

             // Zero units vanish in UTF-8, half units and lone surrogates leave a mark or count as errors.
             {1200, 65001, "a\0\0\0b\0"_s, {"ab", kOk, kClean}},
             {1200, 65001, "a\0b"_s, {"a", kFailed, kErrors}},
             {1201, 65001, "\0ab"_s, {"a", kOk, kErrors}},
             {1200,
              65001,
              "\0\xD8"
              "A\0"_s,
              {"\xEF\xBF\xBD"
               "A",
               kOk, kClean}},

             {1200, 1258, utf16(u"ẠấĂ"), {"A\xF2\xE2\xEC\xC3", kOk, kClean}},
             {1200, 1256, utf16(u"٣۳"), {"33", kOk, kClean}},
             {10004, 65001, "\xA0\xB1\xB2\x41", {"21 A", kOk, kClean}},
             {65001,
              20261,
              "é",
              {"\xC2"
               "e",
               kOk, kClean}},

             {0, 1252, "\xE9", {"\xE9", kOk, kClean}},
             {5, 65001, "a", {"", kFailed, kClean}},
             {65001, -1, "a", {"", kFailed, kClean}},
             {65001, 20000, "a", {"", kFailed, kClean}},
             {1252, 1200, "%PDF-1.4", {"%PDF-1.4", kOk, kClean}},
             {1252, 1200, "%PDF-1", {utf16(u"%PDF-1"), kOk, kClean}},
         }) {
        // The rows share this one line, so the message names the pages and the input. EXPECT lets
        // the rows after a failed one run too.
        EXPECT_EQ(convert(c.from, c.to, c.text), c.expected)
            << c.from << " to " << c.to << ": " << testing::PrintToString(c.text);
    }
}

// An escape holds the source's bytes in the order they have there, not the code point: € gives
// E282AC from UTF-8 but AC20 from 1200. It goes into 1201 as single bytes, while for 65000 its &#
// and ; become UTF-7 runs. kWidenByte takes the byte for a code point, so 0x81 turns into U+0081,
// which is C2 81 in UTF-8. An action without a meaning, 99, drops the byte.
TEST(EncodingConvert, ErrorActionsReplaceWhatHasNoCounterpart) {
    struct Case {
        int action, from, to;
        std::string text, expected;
        // Rows that don't name a page get 936, so 日 comes out as C8 D5, the same bytes that the
        // table above expects for it in 936.
        int alternate = 936;
    };
    // Puts the bad byte between two long runs of plain letters: 4001 bytes go in and the same 4001
    // must come out, with nothing lost or moved where the runs break off and start again.
    const std::string longText(2000, 'x');
    for (const Case& c : std::vector<Case>{
             // A byte without a meaning, on its way to UTF-8, UTF-16 and another page
             {Action::kSubstitute, 1252, 65001, "a\x81", "a<gone>"},
             {Action::kHexEscape, 1252, 65001, "a\x81", "a&#x81;"},
             {Action::kPassThrough, 1252, 65001, longText + "\x81" + longText, longText + "\x81" + longText},
             {Action::kWidenByte, 1252, 65001, "a\x81", "a\xC2\x81"},
             {Action::kHexEscape, 1252, 1201, "a\x81", "\0a&#x81;"_s},
             {Action::kHexEscape, 1252, 65000, "a\x81", "a+ACYAIw-x81+ADs-"},
             {Action::kHexEscape, 65001, 65000, "\xFFz", "+ACYAIw-xFF+ADs-z"},
             {99, 1252, 65001, "a\x81", "a"},
             {Action::kSubstitute, 932, 1251, "\x81\xAD.", "<gone>."},
             {Action::kHexEscape, 932, 65001, "\x81\xAD.", "&#x81AD;."},
             {Action::kHexEscape, 932, 65001, "\x81\r\n", "&#x81;\r\n"},
             {Action::kHexEscape, 65001, 1200, "\xC3(", "&#xC3;(\0"_s},
             {Action::kHexEscape, 65001, 1252, "\xE2\x82", "&#xE282;"},

             // A character that the target lacks: its bytes are those of the source
             {Action::kSubstitute, 65001, 1252, "a日b", "a<gone>b"},
             {Action::kHexEscape, 65001, 28591, "€", "&#xE282AC;"},
             {Action::kHexEscape, 65001, 28591, "😀", "&#xF09F9880;"},
             {Action::kHexEscape, 1200, 28591, utf16(u"€"), "&#xAC20;"},
             {Action::kPassThrough, 65001, 1252, "日", "日"},
             {Action::kPassThrough, 65001, 50220, "한z", "z"},  // raw bytes would take the next one along
             {Action::kAlternate, 65001, 1252, "日", "\xC8\xD5"},
             {Action::kAlternate, 65001, 1252, "😀", "😀", 65001},
             {Action::kHexEscape, 55000, 1252, "\x10", "&#x10;"},
             {Action::kHexEscape, 12001, 1252, "\0\x01\xF6\0"_s, "&#x0001F600;"},

             // A character that looks like a marker is text
             {Action::kSubstitute, 1200, 65001, utf16(u"\uEFFD\u0102"), "\xEE\xBF\xBD\xC4\x82"},
         }) {
        EncodingConvert converter;
        converter.setErrorAction(c.action);
        // The length goes along, and 6 is that of <gone> without its closing zero.
        converter.setDefBytes(reinterpret_cast<const unsigned char*>("<gone>"), 6);
        converter.setAltDestCodepage(c.alternate);
        // Only the bytes count here. Whether ok and hadErrors are set is left to the table of the
        // first test.
        EXPECT_EQ(convert(converter, c.from, c.to, c.text).bytes, c.expected)
            << "action " << c.action << ", " << c.from << " to " << c.to;
    }
}

// Each half of the pair becomes three bytes of its own: D83D is ED A0 BD and DE00 is ED B8 80. The
// setting holds from call to call, and it counts even from 65001 to 65001, so that way isn't a
// blind copy.
TEST(EncodingConvert, WritesPairsAsTwoSequencesOnRequest) {
    EncodingConvert converter;
    converter.m_allow4ByteUtf8 = false;
    const std::string split = "x\xED\xA0\xBD\xED\xB8\x80";
    EXPECT_EQ(convert(converter, 1200, 65001, utf16(u"x😀")).bytes, split);
    EXPECT_EQ(convert(converter, 65001, 65001, "x😀").bytes, split);
    EXPECT_EQ(convert(converter, 12000, 65001, "x\0\0\0\0\xF6\x01\0"_s).bytes, split);
}

TEST(EncodingConvert, FindsCharsetsByName) {
    EncodingConvert converter;
    // The calls below share this buffer and each appends to it, so their order decides what the
    // last check has to find.
    DataBuffer out;
    LogNull log;
    const unsigned char e[] = {0xE9};
    StringBuffer latin("ISO_8859-1"), utf8("utf-8"), unknown("no such charset");
    EXPECT_TRUE(converter.ChConvert(latin, utf8, e, 1, out, log));
    EXPECT_TRUE(converter.ChConvert3p(1252, "utf-16", e, 1, out, log));
    EXPECT_TRUE(converter.ChConvert3_withPreamble(1252, unknown, e, 1, out, log));  // taken for UTF-8
    EXPECT_FALSE(converter.ChConvert(latin, unknown, e, 1, out, log));
    // C3 A9 comes from the first call, E9 00 from the second, without a byte-order mark, and EF BB
    // BF C3 A9 from the one with a preamble. The failed call adds nothing, which makes nine bytes.
    // The length is needed because one of them is zero.
    EXPECT_TRUE(out.equals2("\xC3\xA9\xE9\0\xEF\xBB\xBF\xC3\xA9", 9));
}

// ---- The fast ways beside the plain ones ----

class Random {
  public:
    // Returns 0 to n - 1, and n must not be 0. The product wraps at 64 bits on purpose, and the
    // shift keeps the upper 31 bits, since the low bits of such a generator repeat after short
    // periods.
    unsigned int below(unsigned int n) {
        return static_cast<unsigned int>((m_state = m_state * 6364136223846793005u + 1442695040888963407u) >> 33) % n;
    }

  private:
    // A fixed start gives the same numbers in each run, so a failure can be repeated.
    uint64_t m_state = 1;
};

// Runs of characters of one length, with something ill-formed from time to time.
std::string randomUtf8(Random& random, size_t size) {
    // The first seven are well formed, and the 7 below counts on that order. The other seven are
    // half a pair, overlong forms, cut sequences and stray bytes.
    static const char* const characters[] = {
        "a",    "é",        "я",    "日",  "ก", "€", "😀", "\xED\xA0\x80", "\xC0\x80", "\xE0\x9F\xBF",
        "\xF8", "\xE3\x81", "\x80", "\xC3"};
    std::string text;
    // The last run may go beyond size, by less than the 160 bytes that 40 characters of four bytes
    // take. A size of 0 gives an empty text.
    while (text.size() < size) {
        // In 19 of 20 cases the choice is among the seven good ones, otherwise among all 14. So
        // about one run in 40 is ill-formed, and the stretches between are long enough for the
        // fast ways to get going.
        const char* c = characters[random.below(random.below(20) ? 7 : std::size(characters))];
        for (unsigned int n = random.below(40) + 1; n; --n) text += c;
    }
    return text;
}

TEST(EncodingConvert, FastAndPortableWaysAgree) {
    Random random;
    for (int round = 0; round < 500; ++round) {
        // Every tenth text may have up to 3000 bytes, the others up to 300.
        const std::string utf8 = randomUtf8(random, random.below(round % 10 ? 300 : 3000));
        for (int codePage : {1200, 932, 936, 1252}) {
            // These results, made with whatever the processor offers, are what the two slower
            // settings are measured against.
            const Result there = convert(65001, codePage, utf8), back = convert(codePage, 65001, there.bytes);
            CpuFeatures::forcePortable(true);
            EXPECT_EQ(convert(65001, codePage, utf8), there);
            EXPECT_EQ(convert(codePage, 65001, there.bytes), back);
            // The switches are global and must be back before the next page, or its first results
            // would come from the portable way too. EXPECT doesn't leave the function, so a
            // failure can't skip this.
            CpuFeatures::forcePortable(false);
            CpuFeatures::leaveOutAvx512(true);
            EXPECT_EQ(convert(65001, codePage, utf8), there);
            EXPECT_EQ(convert(codePage, 65001, there.bytes), back);
            CpuFeatures::leaveOutAvx512(false);
            if (utf8.find("\xED\xA0\x80") != std::string::npos) continue;  // half a pair doesn't come back
            // Compared with there and not with utf8, as characters that the page lacks, such as ก
            // in 1252, are already gone from there.
            EXPECT_EQ(convert(65001, codePage, back.bytes).bytes, there.bytes);
        }
    }
}

// A text as a whole is its characters one by one, wherever the blocks of the fast way begin and end.
TEST(EncodingConvert, ReadsATextAsItReadsItsCharacters) {
    Random random;
    for (int codePage : {932, 936, 949, 950, 1361, 10001, 20261, 51932, 51936, 51949}) {
        std::vector<std::pair<std::string, std::string>> singles, pairs;
        // Keeps a code if it reads without errors as exactly one UTF-16 unit of two bytes. That
        // leaves out bytes that read as two characters, and characters that need a pair.
        auto add = [codePage](const std::string& code, auto& characters) {
            const Result one = convert(codePage, 1200, code);
            if (one.hadErrors || one.bytes.size() != 2) return false;
            characters.emplace_back(code, one.bytes);
            return true;
        };
        for (int lead = 0; lead < 0x100; ++lead) {
            const std::string first(1, static_cast<char>(lead));
            // A byte that is a character by itself isn't tried as a lead. So no pair begins with a
            // single, and the codes can be strung together without being read in another way.
            if (add(first, singles)) continue;
            for (int trail = ' '; trail < 0x100; ++trail) add(first + static_cast<char>(trail), pairs);
        }
        std::string text, expected;
        // Even runs take pairs and odd ones singles, 0 to 19 at a time, so the two kinds meet at
        // ever different offsets.
        for (int run = 0; run < 3000; ++run) {
            const auto& characters = run % 2 ? singles : pairs;
            for (unsigned int n = random.below(20); n; --n) {
                const auto& [code, unit] = characters[random.below(static_cast<unsigned int>(characters.size()))];
                text += code;
                expected += unit;
            }
        }
        // Compares inside EXPECT_TRUE, so a failure prints the page and not two texts of tens of
        // thousands of bytes.
        EXPECT_TRUE(convert(codePage, 1200, text).bytes == expected) << codePage;
    }
}

TEST(EncodingConvert, AnyBytesConvertFromAnyPageToAnyOther) {
    std::vector<int> codePages = {1200,  1201,  12000, 12001, 50220, 50221, 50222, 50225,
                                  52936, 55000, 65000, 65001, 65005, 65006, 20000};
    for (int i = 0; i < numCodePageTexts; ++i) codePages.push_back(codePageTexts[i].codePage);
    Random random;
    auto anyPage = [&] { return codePages[random.below(static_cast<unsigned int>(codePages.size()))]; };
    // MUTATIONS sets the number of rounds for longer or shorter runs. Text that isn't a number
    // counts as 0 and runs none.
    const char* rounds = getenv("MUTATIONS");
    for (int round = rounds ? atoi(rounds) : 20000; round; --round) {
        std::string text(random.below(200), '\0');
        // Bytes start at 0, 64 or 128, so about a third of the texts have high bytes alone, which
        // lead to far more double-byte codes than an even mix.
        const unsigned int lowest = random.below(3) * 64;
        for (char& c : text) c = static_cast<char>(lowest + random.below(256 - lowest));
        EncodingConvert converter;
        converter.setErrorAction(static_cast<int>(random.below(9)));
        // Any length from none to the ten letters of the word.
        converter.setDefBytes(reinterpret_cast<const unsigned char*>("substitute"), static_cast<int>(random.below(11)));
        converter.setAltDestCodepage(random.below(2) ? anyPage() : 0);
        const int from = anyPage(), to = anyPage();
        // The result doesn't matter. The call just has to come back without reading or writing
        // where it shouldn't.
        convert(converter, from, to, text);

        // What a page reads without errors, it can write, but for those that read codes beyond the standard's.
        const Result utf8 = convert(from, 65001, text);
        // A new converter with default settings reads the text again, as the one above may have
        // replaced bad bytes.
        const bool isClean = utf8.ok && !utf8.hadErrors && from != 50225 && from != 52936 && from != 936;
        // Asks for success and not for the same bytes, since two codes may read as one character:
        // in 54936 both A2 E3 and 80 are €.
        EXPECT_TRUE(!isClean || convert(65001, from, utf8.bytes).ok) << from;
    }
}

// The memory isn't touched, so that it costs nothing.
TEST(EncodingConvert, StopsWhereTheLongestBufferEnds) {
    // Leaves room for 100 bytes, while the 60 letters need 120 in UTF-16. The conversion must fail
    // rather than let the 32-bit size wrap round.
    constexpr unsigned int kFull = UINT32_MAX - 100;
    const std::string text(60, 'a');
    for (const int to : {1200, 1201}) {
        DataBuffer out;
        LogNull log;
        if (!out.ensureBuffer(UINT32_MAX)) GTEST_SKIP() << "no room for 4 GB";
        out.setDataSize_CAUTION(kFull);
        EXPECT_FALSE(EncodingConvert().EncConvert(1252, to, reinterpret_cast<const unsigned char*>(text.data()),
                                                  static_cast<unsigned int>(text.size()), out, log));
        EXPECT_TRUE(out.isIncomplete());
    }
}

TEST(EncodingConvert, ThreadsBuildTablesTogether) {
    for (int round = 0; round < 20; ++round) {
        // Each round starts without tables, so the four threads may all find them absent. It comes
        // before the threads start and after those of the last round were joined, so no conversion
        // is running meanwhile.
        EncodingConvert::cleanupMemory();
        std::vector<std::thread> threads;
        for (int i = 0; i < 4; ++i) {
            threads.emplace_back([] { EXPECT_EQ(convert(932, 936, "\x93\xFA\x96\x7B").bytes, "\xC8\xD5\xB1\xBE"); });
        }
        for (std::thread& thread : threads) thread.join();
    }
}

}  // namespace
