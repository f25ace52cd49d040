/*
 * Checks the operations that change an XString or take pieces and values from it. The main test is
 * a table of edits, each run on the same text held in four different ways and compared as UTF-8,
 * so an edit that changes one form and leaves another stale shows up as a wrong result. The other
 * tests cover entities and multi-byte letters under several code pages, positions counted in
 * UTF-16 units, single characters by index, and numbers read from text. An AnsiCodePage object has
 * to be in scope before a string converts to or from ANSI, because byte values such as 0xE9 get
 * their meaning from it.
 */
#include <gtest/gtest.h>

#include <functional>
#include <string>

#include "core/strings/XString.h"
#include "support/AnsiCodePage.h"

namespace {

// Passes a UTF-16 literal as the byte pointer that the _xe methods take. The units stay in the
// machine's own byte order, and nothing is copied.
const unsigned char* units(const char16_t* p) { return reinterpret_cast<const unsigned char*>(p); }

TEST(XStringEdit, EachOperationGivesTheSameTextFromEveryForm) {
    AnsiCodePage latin(1252);
    using Edit = std::function<void(XString&)>;
    // The edits are captureless lambdas, so one static table serves all four forms. Hex escapes in
    // the texts are split from a following letter that could be read as another hex digit.
    static const struct {
        const char *name, *text;
        Edit edit;
        const char* expected;
    } cases[] = {
        {"trim", " \ta b\n ", [](XString& x) { x.trim(); }, "a b\n"},
        {"trim2", " \ta b\n ", [](XString& x) { x.trim2(); }, "a b"},
        {"trimInsideSpaces", "ü\ta\nb",
         [](XString& x) {
             // Makes a UTF-16 form exist before the trim. If the trim changed another form and
             // left this one stale, the old tab and line end would come back once 'b' is removed.
             x.getUtf16_xe();
             x.trimInsideSpaces();
             x.removeWideCharOccurances('b');
         },
         "ü a "},
        {"appendUtf8", "a", [](XString& x) { x.appendUtf8("\xEF\xBB\xBF\xC3\xA9"); }, "a\xC3\xA9"},
        {"appendAnsi", "a", [](XString& x) { x.appendAnsi("\xE9"); }, "a\xC3\xA9"},
        {"appendUsAscii", "a", [](XString& x) { x.appendUsAscii("b"); }, "ab"},
        {"prependAnsi", "a", [](XString& x) { x.prependAnsi("\xE9"); },
         "\xC3\xA9"
         "a"},
        {"appendInt", "a",
         [](XString& x) {
             x.appendInt(-7);
             // The largest 32-bit value; taken as signed it would be appended as -1.
             x.appendUint32(4294967295u);
         },
         "a-74294967295"},
        {"appendHexDataNoWS", "a", [](XString& x) { x.appendHexDataNoWS("\x01\xFF", 2); }, "a01FF"},
        {"appendX", "a",
         [](XString& x) {
             // The argument is the string being changed, so its text must be read whole before it
             // grows: "a" becomes "aa", not an endless or cut-off copy.
             x.appendX(x);
             x.appendX(XString("\xC3\xA9"));
         },
         "aa\xC3\xA9"},
        {"replaceFirst", "a.b.c", [](XString& x) { x.replaceFirstOccuranceUtf8(".", "-", false); }, "a-b.c"},
        {"replaceLast", "a.b.c", [](XString& x) { x.replaceLastOccuranceUtf8(".", "-"); }, "a.b-c"},
        {"chopAtSubstr", "a--b", [](XString& x) { x.chopAtSubstrUtf8("--", false); }, "a"},
        {"shortenBytes", "abc", [](XString& x) { x.shortenNumUtf8Bytes(2); }, "a"},
        {"shortenChars", "abc\xC3\xA9", [](XString& x) { x.shortenNumChars(2); }, "ab"},
        {"shortenCharsToNothing", "abc", [](XString& x) { x.shortenNumChars(7); }, ""},
        {"replaceAll", "a.b.c", [](XString& x) { x.replaceAllOccurancesUtf8(".", "", false); }, "abc"},
        {"replaceNoCase", "xAyA", [](XString& x) { x.replaceAllOccurancesUtf8("a", "b", true); }, "xbyb"},
        {"replaceNoCaseWide", "\xC3\x89t\xC3\xA9",
         [](XString& x) { x.replaceAllOccurancesUtf8("\xC3\xA9", "e", true); }, "ete"},
        {"replaceFirstNoCase", "\xE3\x82\xA2-\xC3\xA2-\xC3\x82",
         [](XString& x) { x.replaceFirstOccuranceUtf8("\xC3\x82", "\xC3\xA9", true); },
         "\xE3\x82\xA2-\xC3\xA9-\xC3\x82"},
        {"replaceWord", "a ab a", [](XString& x) { x.replaceAllWordOccurances("a", "\xC3\xA9", 1252); },
         "\xC3\xA9 ab \xC3\xA9"},
        {"toUpperCase", "\xC3\xA9t\xC3\xA9", [](XString& x) { x.toUpperCase(); }, "\xC3\x89T\xC3\x89"},
        {"toUpperCase", "8÷2ÿž", [](XString& x) { x.toUpperCase(); }, "8÷2ŸŽ"},
        {"toLowerCase", "STRAßE × Ž", [](XString& x) { x.toLowerCase(); }, "straße × ž"},
        {"toLowerCase", "ABC", [](XString& x) { x.toLowerCase(); }, "abc"},
        {"removeChar", "a-b\xC3\xA9-",
         [](XString& x) {
             x.removeCharOccurances('-');
             // A char argument is a byte in the ANSI code page. Under 1252, 0xE9 is é, which has
             // to go as a whole although it takes two bytes in UTF-8.
             x.removeCharOccurances('\xE9');
         },
         "ab"},
        {"removeWideChar",
         "a\xE2\x82\xAC"
         "b",
         [](XString& x) { x.removeWideCharOccurances(0x20AC); }, "ab"},
        {"replaceChar", "a-\xC3\xA9-",
         [](XString& x) {
             x.replaceChar('-', '_');
             x.replaceChar('\xE9', 'e');
         },
         "a_e_"},
        {"chopAtLastChar",
         "a\xC3\xA9"
         "b.c.d",
         [](XString& x) {
             x.chopAtLastChar('.');
             // There is no '?' in the text, so this call must leave the result of the one before
             // it alone.
             x.chopAtLastChar('?');
         },
         "a\xC3\xA9"
         "b.c"},
        {"chopAtWideChar",
         "a\xC3\xA9"
         "b",
         [](XString& x) { x.chopAtFirstChar('\xE9'); }, "a"},
        {"entityEncode", "<\xC3\xA9\xE6\x97\xA5>", [](XString& x) { x.entityEncode_A(); }, "&lt;&eacute;&#26085;&gt;"},
        {"entityDecode", "&lt;&eacute;&#26085;&#x1F600;", [](XString& x) { x.entityDecode(); },
         "<\xC3\xA9\xE6\x97\xA5\xF0\x9F\x98\x80"},
        {"entityDecode once", "&alpha;&amp;lt;&amp;#65;", [](XString& x) { x.entityDecode(); }, "\xCE\xB1&lt;&#65;"},
        {"xmlSpecial", "a<b",
         [](XString& x) {
             x.encodeXMLSpecial();
             x.decodeXMLSpecial();
             // Encoding again after decoding gives "a&lt;b" once more. Had the decoding done
             // nothing, the ampersand would be encoded too, giving "a&amp;lt;b".
             x.encodeXMLSpecial();
         },
         "a&lt;b"},
        {"urlDecode", "é%C3%A9", [](XString& x) { x.urlDecode("utf-8"); }, "éé"},
        {"qpDecode", "é=C3=A9", [](XString& x) { x.qpDecode("utf-8"); }, "éé"},
        {"removeChunk", "abcdef", [](XString& x) { x.removeChunk(2, 100); }, "ab"},
        {"removeChunkInside",
         "ab\xF0\x9F\x98\x80"
         "c",
         [](XString& x) { x.removeChunk(2, 2); }, "abc"},
        {"removeNothing", "ab",
         [](XString& x) {
             // Three ranges that take nothing: a start at the end of the text, a negative start,
             // and a count of zero.
             x.removeChunk(2, 1);
             x.removeChunk(-1, 1);
             x.removeChunk(0, 0);
         },
         "ab"},
        {"evenHex", "ABC",
         [](XString& x) {
             x.canonicalizeHexString();
             // The first call puts a 0 in front to make the number of digits even; the second
             // finds it even and must not add another.
             x.canonicalizeHexString();
         },
         "0ABC"},
    };
    for (const auto& c : cases) {
        // Form 0 keeps what setting UTF-8 and asking for ANSI leave behind, form 1 is set from
        // ANSI, form 2 also has UTF-16, and form 3 has UTF-16 alone.
        for (int form = 0; form < 4; form++) {
            XString x;
            x.setFromUtf8(c.text);
            std::string ansi = x.getAnsi();
            // The bytes were copied into a std::string, so the source isn't a buffer of the string
            // being set. Without a ready ANSI form the row runs on the text as set from UTF-8.
            if (form == 1 && x.getAnsiReady()) x.setFromAnsi(ansi.c_str());
            if (form == 2) x.getUtf16_xe();
            if (form == 3) {
                x.appendUtf16_xe(units(u"\u20AC"));  // leaves UTF-16 alone valid
                // The euro sign is one unit, so the last position is where it stands, even behind
                // a surrogate pair.
                x.removeChunk(static_cast<int>(x.getNumChars()) - 1, 1);
            }
            c.edit(x);
            EXPECT_STREQ(c.expected, x.getUtf8()) << c.name << " from form " << form;
        }
    }
}

TEST(XStringEdit, EntitiesHaveTheSameNamesInEachCodePage) {
    for (const int codePage : {1251, 1252, 932, 65001}) {
        const AnsiCodePage ansi(codePage);
        // Code page 1251 has П but no ü, and 1252 the reverse. The entity must come from the
        // character and not from its byte: П is U+041F, hence 1055.
        for (const auto& [text, expected] : {std::pair("ü€&", "&uuml;&euro;&amp;"), {"üП", "&uuml;&#1055;"}}) {
            XString x;
            x.setFromUtf8(text);
            x.entityEncode_A();
            EXPECT_STREQ(x.getUtf8(), expected) << codePage;
        }
    }
}

TEST(XStringEdit, AByteInsideALetterIsNoCharacter) {
    const AnsiCodePage japanese(932);  // the second byte of 表 is a backslash
    XString x("C:\\表示\\a");
    // Makes the ANSI form exist, where the second byte of 表 equals a backslash. A replacement byte
    // by byte would break the letter.
    x.getAnsi();
    x.replaceChar('\\', '/');
    EXPECT_STREQ(x.getUtf8(), "C:/表示/a");
    x.getAnsi();
    x.removeCharOccurances('\\');
    EXPECT_FALSE(x.chopAtFirstChar('\\'));
    EXPECT_STREQ(x.getUtf8(), "C:/表示/a");
}

TEST(XStringEdit, SubstringsCountUtf16Units) {
    // A negative index counts as 0, a count of -1 takes the rest, and a count that is too large
    // stops at the end. The emoji takes units 1 and 2, so "b" is at 3.
    static const struct {
        const char* text;
        int index, count;
        const char* expected;
    } cases[] = {
        {"abcdef", -5, 2, "ab"},
        {"abcdef", 4, -1, "ef"},
        {"abcdef", 4, 100, "ef"},
        {"abcdef", 6, 1, ""},
        {"abcdef", 1, 0, ""},
        {"a\xF0\x9F\x98\x80"
         "b",
         3, 1, "b"},
        {"", 0, 1, ""},
    };
    for (const auto& c : cases) {
        XString x(c.text), out("old");
        x.getSubstring(c.index, c.count, out);
        EXPECT_STREQ(c.expected, out.getUtf8()) << c.text << " " << c.index;
        EXPECT_STREQ(c.text, x.getUtf8());
    }
    XString x("abcdef"), out("x");
    // Units 1 and 2 move out of x and are added behind what out holds, whereas getSubstring
    // replaces the old content.
    x.extractChunk(1, 2, out);
    EXPECT_STREQ("adef", x.getUtf8());
    EXPECT_STREQ("xbc", out.getUtf8());
}

TEST(XStringEdit, ShorteningKeepsFormsOfOneByteACharacter) {
    AnsiCodePage latin(1252);
    XString x("abcdef");
    x.getAnsi();
    x.shortenNumChars(2);
    EXPECT_TRUE(x.getAnsiReady() && x.getUtf8Ready());
    EXPECT_STREQ("abcd", x.getAnsi());
    x.setFromUtf8("abcd\xC3\xA9");
    // é is one byte in ANSI but two in UTF-8, so characters and bytes no longer match. Both forms
    // are dropped here, and getUtf8() builds the text anew from the wide one.
    x.shortenNumChars(2);
    EXPECT_FALSE(x.getAnsiReady() || x.getUtf8Ready());
    EXPECT_STREQ("abc", x.getUtf8());
}

TEST(XStringEdit, CharactersByPosition) {
    AnsiCodePage latin(1252);
    XString x("a\xC3\xA9\xF0\x9F\x98\x80");
    EXPECT_EQ(0xE9, x.utf16CharAt(1));
    EXPECT_EQ(0xDE00, x.utf16CharAt(3));
    EXPECT_EQ(0x1F600, x.utf32CharAt(2));
    // Where wchar_t has two bytes, the last one is the second half of the surrogate pair; where it
    // has four, it is the whole character.
    EXPECT_EQ(sizeof(wchar_t) == 2 ? 0xDE00 : 0x1F600, x.lastWideChar());
    EXPECT_EQ('a', x.ansiCharAt(0));
    // The text has four units, so 4 is the first index past the end. Doubling 1 << 30 into a byte
    // offset would overflow a 32-bit int.
    for (int outside : {-1, 4, 1 << 30}) {
        EXPECT_EQ(0, x.utf16CharAt(outside));
        EXPECT_EQ(0, x.utf32CharAt(outside));
        EXPECT_EQ(0, x.ansiCharAt(outside));
    }
    EXPECT_EQ(0, XString().lastWideChar());
}

TEST(XStringEdit, PlainLettersForEuropeanOnes) {
    // An array and not a pointer to a literal, because the letters are replaced in place, one for
    // one.
    wchar_t text[] = L"\u00C5\u00E9\u00D6\u00F1 \u00DF\u00C6\u0150\u0151\u1EC6\u4E2D\u00FF";
    XString::replaceEuroAccented(text);
    EXPECT_EQ(std::wstring(L"AeOn \u00DF\u00C6\u0150oE\u4E2D\u00FF"), text);
}

TEST(XStringEdit, ValuesOfTheText) {
    EXPECT_EQ(-12, XString(" -12x").intValue());
    EXPECT_EQ(1.5, XString("1.5").doubleValue());
    EXPECT_TRUE(XString("\xC3\xA9").isValidUtf8());
    EXPECT_FALSE(XString("\xC3").isValidUtf8());
    // The only bad byte comes after 200000 plain ones, so the check has to reach the end of a long
    // text.
    XString big((std::string(200000, 'a') + "\xFF").c_str());
    EXPECT_FALSE(big.isValidUtf8());
    XString address;
    address.appendHexDataNoWS("\x01\x02\0\0", 4);
    // The hex digits are "01020000", read with the lowest byte first: 0x01 + 0x02 * 256 = 0x201.
    // Seven digits, or digits that aren't hex, give 0 below.
    EXPECT_EQ(0x201, address.toMemoryAddress());
    EXPECT_EQ(0, XString("0102000").toMemoryAddress());
    EXPECT_EQ(0, XString("0102zzzz").toMemoryAddress());
}

}  // namespace
