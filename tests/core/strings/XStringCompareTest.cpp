/*
 * Pins down how XString compares and searches text: checks at the beginning and end, substring and
 * word search, delimited extraction, equality, and matching without regard to case. The same text
 * is set from UTF-8, ANSI and wide characters, since the answer must not depend on the form a
 * string holds. Empty, null and cut-off arguments sit beside plain ones. Some tests declare an
 * AnsiCodePage object before their strings and keep it in scope through the checks.
 */
#include <gtest/gtest.h>

#include "core/strings/XString.h"
#include "support/AnsiCodePage.h"

namespace {

TEST(XStringCompare, BeginningsAndEnds) {
    XString x("Caf\xC3\xA9 au lait");
    EXPECT_TRUE(x.beginsWithUtf8("", false));
    EXPECT_FALSE(x.beginsWithUtf8(nullptr, false));
    EXPECT_TRUE(x.tailEqualsUtf8(nullptr));
    // The mark in front of the argument is skipped, so this asks for "Caf". The literal is split
    // because C, a and f are hex digits and would be read into the \xBF escape.
    EXPECT_TRUE(
        x.beginsWithUtf8("\xEF\xBB\xBF"
                         "Caf",
                         false));
    EXPECT_FALSE(x.beginsWithUtf8("caf", false));
    EXPECT_TRUE(x.beginsWithUtf8("caf", true));
    EXPECT_TRUE(x.endsWithUtf8("LAIT", true));
    EXPECT_FALSE(x.endsWithUtf8("LAIT", false));
    // The argument is the whole text with one more character in front, so it is too long to be a
    // tail.
    EXPECT_FALSE(x.endsWithUtf8("xCaf\xC3\xA9 au lait", true));
    EXPECT_TRUE(x.tailEqualsUtf8("lait"));
}

TEST(XStringCompare, FindsTexts) {
    XString x(
        "a\xF0\x9F\x98\x80"
        "b");
    EXPECT_EQ(2, x.indexOfUtf8("b"));  // in code points
    EXPECT_EQ(0, x.indexOfUtf8(""));
    EXPECT_EQ(-1, x.indexOfUtf8(nullptr));
    EXPECT_EQ(-1, x.indexOfUtf8("c"));
    EXPECT_TRUE(x.containsAnyOf(XString("xyb")));
    EXPECT_FALSE(x.containsAnyOf(XString("xyz")));
    EXPECT_FALSE(x.containsAnyOf(XString()));
    EXPECT_TRUE(XString("the cat sat").containsWord(XString("cat"), true, 1252));
    EXPECT_FALSE(XString("concatenate").containsWord(XString("cat"), true, 1252));
    // The match in котик is followed by и and the one in кота by а, both letters, so neither is a
    // whole word, though code page 1252 has no Cyrillic.
    EXPECT_FALSE(XString("котик, кота").containsWord(XString("кот"), true, 1252));
    EXPECT_TRUE(XString("котик, «КОТ»").containsWord(XString("кот"), false, 1252));

    XString out("old"), tagged("x<a>yz</a>");
    EXPECT_TRUE(tagged.getDelimited("<a>", "", "</a>", out));
    EXPECT_STREQ("yz", out.getUtf8());
    EXPECT_FALSE(tagged.getDelimited("<a>", nullptr, "</b>", out));
    EXPECT_TRUE(out.isEmpty());
    // The result goes into the string being searched: what lies between "<a>y" and the next "<" is
    // "z".
    EXPECT_TRUE(tagged.getDelimited("<a>", "y", "<", tagged));
    EXPECT_STREQ("z", tagged.getUtf8());
}

TEST(XStringCompare, EqualAcrossForms) {
    AnsiCodePage latin(1252);
    XString utf8("caf\xC3\xA9"), ansi, wide, other("cafe");
    ansi.setFromAnsi("caf\xE9");
    wide.setFromWideStr(L"caf\u00E9");
    for (XString* a : {&utf8, &ansi, &wide}) {
        for (XString* b : {&utf8, &ansi, &wide}) {
            EXPECT_TRUE(a->equalsX(*b));
            EXPECT_EQ(0, a->compareX(*b));
        }
        EXPECT_FALSE(a->equalsX(other));
        // é ranks above e in each form, as 0xC3 in UTF-8 and 0xE9 in ANSI or wide text, so the
        // sign is the same.
        EXPECT_LT(0, a->compareX(other));
    }
    EXPECT_TRUE(XString().equalsUtf8(nullptr));
    EXPECT_FALSE(utf8.equalsIgnoreCaseUsAscii("caf\xC3\xA9"));
    EXPECT_TRUE(other.equalsIgnoreCaseUsAscii("CAFE"));
}

TEST(XStringCompare, IgnoresCaseInEveryScript) {
    AnsiCodePage latin(1252);
    static const struct {
        const char *a, *b;
        bool equal;
    } cases[] = {
        {"Stra\xC3\x9F"
         "e",
         "stra\xC3\x9F"
         "E",
         true},
        {"STRASSE",
         "stra\xC3\x9F"
         "e",
         false},
        {"\xD0\x96\xC3\x89", "\xD0\xB6\xC3\xA9", true},
        {"GRÜẞE", "grüße", true},  // the capital is longer
        {"ᾍδης Ⅳ", "ᾅδης ⅳ", true},
        {"ΟΔΟΣ", "οδος", true},                           // another letter at the end of a word
        {"\xEF\xBD\xB1", "\xEF\xBD\xB1", true},           // begins as a byte-order mark does
        {"\xF0\x9F\x98\x80", "\xF0\x9F\x98\x81", false},  // the same first unit in UTF-16
        {"a\xC3", "a\xC3\xA9", false},                    // cut off
        {"ab", "abc", false},
        {"", "a", false},
    };
    for (const auto& c : cases) {
        XString a(c.a), b(c.b);
        EXPECT_EQ(c.equal, a.equalsIgnoreCaseUtf8(c.b)) << c.a;
        EXPECT_EQ(c.equal, b.equalsIgnoreCaseX(a)) << c.a;
        EXPECT_EQ(c.equal, a.equalsIgnoreCaseUtf16_xe(b.getUtf16_xe())) << c.a;
        EXPECT_EQ(c.equal, a.endsWithUtf8(c.b, true) && a.beginsWithUtf8(c.b, true)) << c.a;
    }
    EXPECT_FALSE(XString("a\x80").equalsIgnoreCaseUtf8("a\x81"));  // neither byte makes a character
}

TEST(XStringCompare, FindsWithoutCaseInEveryCodePage) {
    for (int codePage : {1252, 65001}) {
        AnsiCodePage ansi(codePage);
        EXPECT_TRUE(XString("caf\xC3\xA9").containsSubstringNoCaseUtf8("F\xC3\x89"));
        EXPECT_FALSE(XString("caf\xC3\xA9").containsSubstringNoCaseUtf8("e"));
        EXPECT_TRUE(XString("\xE6\x97\xA5\xE6\x9C\xAC").containsSubstringNoCaseUtf8("\xE6\x9C\xAC"));
        EXPECT_FALSE(XString("ab").containsSubstringNoCaseUtf8("a\xE6\x97\xA5\x62"));
        // C3 and E3 are the two cases of one letter in code page 1252, so folding single bytes
        // would find C3 82 inside E3 82 A2.
        EXPECT_FALSE(XString("\xE3\x82\xA2").containsSubstringNoCaseUtf8("\xC3\x82"));  // half of a character
    }
}

}  // namespace
