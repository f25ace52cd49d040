#include <gtest/gtest.h>

#include <functional>
#include <string>

#include "core/strings/StringBuffer.h"

// What the text operations do, each as: a text, the operation, the text afterwards and what the operation answered.

namespace {

struct Case {
    const char* text;
    std::function<long(StringBuffer&)> edit;
    const char* result;
    long answer;
};

void check(const std::vector<Case>& cases) {
    for (size_t i = 0; i < cases.size(); ++i) {
        SCOPED_TRACE("case " + std::to_string(i) + ": " + cases[i].text);
        StringBuffer sb(cases[i].text);
        EXPECT_EQ(cases[i].edit(sb), cases[i].answer);
        EXPECT_EQ(std::string(sb.getString(), sb.getSize()), cases[i].result);
        EXPECT_FALSE(sb.isNonTerminated());
    }
}

// For operations without an answer.
std::function<long(StringBuffer&)> call(void (StringBuffer::*operation)()) {
    return [operation](StringBuffer& sb) {
        (sb.*operation)();
        return 0;
    };
}

TEST(StringBufferText, Compares) {
    StringBuffer empty;
    StringBuffer sb("abcb");
    EXPECT_TRUE(empty.equals(nullptr));
    EXPECT_TRUE(empty.equals(""));
    EXPECT_TRUE(empty.equalsIgnoreCase(""));
    EXPECT_FALSE(empty.equalsIgnoreCase2("", 0));
    EXPECT_TRUE(empty.equalsIgnoreCase2(nullptr, 0));
    EXPECT_TRUE(sb.beginsWith(""));
    EXPECT_TRUE(sb.beginsWith("ab"));
    EXPECT_FALSE(sb.beginsWith("abcbx"));
    EXPECT_FALSE(sb.beginsWith(nullptr));
    EXPECT_TRUE(sb.beginsWithIgnoreCaseN("ABx", 2));
    EXPECT_FALSE(sb.beginsWithN("abx", 3));
    EXPECT_TRUE(sb.endsWith(""));
    EXPECT_TRUE(sb.endsWith("cb"));
    EXPECT_FALSE(sb.endsWith("xabcb"));
    EXPECT_FALSE(sb.endsWith(nullptr));
    EXPECT_TRUE(sb.endsWithIgnoreCase("CB"));
    EXPECT_LT(sb.compare("abd"), 0);
    // Whole texts fold ASCII letters only, searches also Latin-1 letters.
    StringBuffer latin1("\xC4");
    EXPECT_FALSE(latin1.equalsIgnoreCase("\xE4"));
    EXPECT_TRUE(latin1.containsSubstringNoCase("\xE4"));
}

TEST(StringBufferText, Searches) {
    StringBuffer sb("abcb");
    EXPECT_EQ(sb.indexOf("b"), 1);
    EXPECT_EQ(sb.indexOfNoCase("B"), 1);
    EXPECT_EQ(sb.indexOf("x"), -1);
    EXPECT_EQ(sb.indexOf(nullptr), -1);
    EXPECT_EQ(sb.findLastChar('b') - sb.getString(), 3);
    EXPECT_EQ(sb.countCharOccurances('b'), 2u);
    EXPECT_TRUE(sb.containsAnyOf("xyc"));
    EXPECT_FALSE(sb.containsAnyOf("xyz"));
    EXPECT_FALSE(sb.containsChar(0));
    EXPECT_FALSE(sb.containsCharInRange('\x80', '\xFF'));
    EXPECT_TRUE(StringBuffer("a\x90").containsCharInRange('\x80', '\xFF'));
}

TEST(StringBufferText, ExtractsAndCuts) {
    StringBuffer out;
    StringBuffer rest;
    auto into = [&out](auto get) {
        return [&out, get](StringBuffer& sb) {
            out.clear();
            return long{get(sb)};
        };
    };
    struct {
        Case edit;
        const char* extracted;
    } cases[] = {
        {{"a/b/c", into([&](auto& sb) { return sb.getBefore("/", true, out); }), "b/c", 1}, "a"},
        {{"abc", into([&](auto& sb) { return sb.getBefore("x", true, out); }), "", 0}, "abc"},
        {{"abc", into([&](auto& sb) { return sb.getBefore("", false, out); }), "abc", 0}, "abc"},
        {{"aaa", into([&](auto& sb) { return sb.getAfterFinal("aa", true, out); }), "", 1}, "a"},
        {{"x<a>y</a>", into([&](auto& sb) { return sb.getBetween("<a>", "</a>", out); }), "x<a>y</a>", 1}, "y"},
        {{"x|y|z", into([&](auto& sb) { return sb.getDelimited("|", "|", true, out); }), "x|y|z", 1}, "|y|"},
        {{"x|y", into([&](auto& sb) { return sb.getDelimited("|", "|", false, out); }), "x|y", 0}, ""},
        {{"t/h; charset=utf-8; x=y", into([&](auto& sb) { return sb.getNamedValue(" charset ", out); }),
          "t/h; charset=utf-8; x=y", 1},
         "utf-8"},
        {{"a/b/c", into([&](auto& sb) { return sb.pop('/', out); }), "a/b", 1}, "c"},
        {{"abc", into([&](auto& sb) { return sb.pop('/', out); }), "abc", 0}, ""},
        {{"k=v=w", into([&](auto& sb) { return sb.separate('=', out, rest); }), "k=v=w", 1}, "k"},
    };
    for (auto& c : cases) {
        check({c.edit});
        EXPECT_STREQ(out.getString(), c.extracted) << c.edit.text;
    }
    EXPECT_STREQ(rest.getString(), "v=w");

    unsigned int offset = 9;
    out.clear();
    EXPECT_TRUE(StringBuffer("xxabcd").copyUntil("cd", 2, offset, out));
    EXPECT_EQ(offset, 2u);
    EXPECT_STREQ(out.getString(), "ab");

    check({
        {"ab--cd", [](auto& sb) { return sb.chopAtSubstr("--", true); }, "ab--", 1},
        {"ab--cd", [](auto& sb) { return sb.chopAtSubstr("--", false); }, "ab", 1},
        {"a.b.c", [](auto& sb) { return sb.chopAtLastChar('.'); }, "a.b", 1},
        {"a.b.c", [](auto& sb) { return sb.trimAfter('.', true), 0; }, "a.b", 0},
        {"a.b.c", [](auto& sb) { return sb.trimAfter('.', false), 0; }, "a.b.", 0},
        {"a.b.c", [](auto& sb) { return sb.trimBefore('.', false); }, ".b.c", 1},
        {"a--b", [](auto& sb) { return sb.removeBefore("--", true); }, "b", 1},
        {"a--", [](auto& sb) { return sb.removeBefore("--", true); }, "", 1},
    });
}

TEST(StringBufferText, Replaces) {
    check({
        {"axb", [](auto& sb) { return sb.replaceFirstOccurance("x", nullptr, false); }, "axb", 1},
        {"aXbx", [](auto& sb) { return sb.replaceFirstOccurance("x", "long", true); }, "alongbx", 1},
        {"ab", [](auto& sb) { return sb.replaceFirstOccurance("b", "", false); }, "a", 1},
        {"aaa", [](auto& sb) { return sb.replaceLastOccurance("aa", "X"); }, "Xa", 1},
        {"a/b/c", [](auto& sb) { return sb.replaceAfterFinal("/", ""); }, "a/b/", 1},
        {"a/b/c", [](auto& sb) { return sb.replaceAfterFinal("/", "xyz"); }, "a/b/xyz", 1},
        {"a/b/", [](auto& sb) { return sb.replaceAfterFinal("/", "xyz"); }, "a/b/xyz", 1},
        {"aaaa", [](auto& sb) { return sb.replaceAllOccurances("aa", "b"); }, "bb", 2},
        {"aaa", [](auto& sb) { return sb.replaceAllOccurances("aa", "b"); }, "ba", 1},
        {"aXbx", [](auto& sb) { return sb.replaceAllOccurancesNoCase("x", nullptr); }, "ab", 2},
        {"abc", [](auto& sb) { return sb.replaceAllOccurances("", "b"); }, "abc", 0},
        {"abab", [](auto& sb) { return sb.replaceAllOccurances("b", sb.getString()); }, "aababaabab", 2},
        {"a\r\nb\rc\r\n", [](auto& sb) { return sb.toLF(); }, "a\nb\rc\n", 2},
        {"x&euro;", [](auto& sb) { return sb.replaceAllWithUcharUtf8("&euro;", 0x80); }, "x\xE2\x82\xAC", 1},
        {"x&euro;", [](auto& sb) { return sb.replaceAllWithUcharUtf8("&euro;", 300); }, "x&euro;", 0},
        {"a,b:c,", [](auto& sb) { return sb.replaceChar5(",:;!?", ' '), 0; }, "a b c ", 0},
        {"a-b a-b-", [](auto& sb) { return sb.replaceCharInOccurances("a-b", '-', '+'); }, "a+b a+b-", 2},
    });
}

TEST(StringBufferText, ReplacesWholeWords) {
    check({
        {"a ab a_b a", [](auto& sb) { return sb.replaceAllWordOccurances("a", "X", false); }, "X ab a_b X", 2},
        {"xaa b a", [](auto& sb) { return sb.replaceFirstWordOccurance("a", "", false); }, "xaa b ", 1},
        {"a.b a b", [](auto& sb) { return sb.replaceAllWordOccurances("a", "X", true); }, "a.b X b", 1},
        {"A a", [](auto& sb) { return sb.replaceAllWordOccurancesNoCase("a", "long"); }, "long long", 2},
    });
}

TEST(StringBufferText, ReplacesBetweenMarkers) {
    auto between = [](bool drop) {
        return [drop](StringBuffer& sb) { return long{sb.replaceAllBetween("<x>", "</x>", "Y", drop)}; };
    };
    check({
        {"<x>1</x><x>2</x>", between(false), "<x>Y</x><x>2</x>", 1},
        {"a<x>1</x>b", between(true), "aYb", 1},
        {"a<x>1", between(true), "a<x>1", 0},
        {"1(1)1(11)1(1", [](auto& sb) { return sb.replaceAllOccurancesBetween("(", ")", "1", "two"); },
         "1(two)1(twotwo)1(1", 2},
        {"a/*b*/c/*d", [](auto& sb) { return sb.removeDelimited("/*", "*/", true); }, "ac/*d", 1},
        {"a<B>b</B>c<b></b>", [](auto& sb) { return sb.removeDelimited("<b>", "</b>", false); }, "ac", 1},
        {"ab", [](auto& sb) { return sb.removeDelimited("", "", false); }, "ab", 1},
    });
}

TEST(StringBufferText, Trims) {
    check({
        {" \t\r\n ", [](auto& sb) { return sb.trim2(); }, "", 5},
        {"\t a b\r\n", [](auto& sb) { return sb.trim2(); }, "a b", 4},
        {"\t a\n ", [](auto& sb) { return sb.trim(); }, "a\n", 3},
        {"--'a@b'*/", [](auto& sb) { return sb.trim3(); }, "a@b", 6},
        {" a\r\n\n", [](auto& sb) { return sb.trimTrailingCRLFs(); }, " a", 3},
        {" a \t\r\n b ", [](auto& sb) { return sb.trimInsideSpaces(); }, " a b ", 4},
        {"a/b\\c.txt", call(&StringBuffer::stripDirectory), "c.txt", 0},
        {"dir/", call(&StringBuffer::stripDirectory), "", 0},
    });
    // However long the path is, no directory survives.
    StringBuffer path;
    for (int i = 0; i < 2000; ++i) path.append("a/");
    path.append("../../x");
    path.stripDirectory();
    EXPECT_STREQ(path.getString(), "x");
}

TEST(StringBufferText, ChangesCase) {
    check({
        {"\xC0"
         "B1",
         call(&StringBuffer::toLowerCase),
         "\xE0"
         "b1",
         0},
        {"\xE9z\xDF", call(&StringBuffer::toUpperCase), "\xC9Z\xDF", 0},
        {"north-east wind", call(&StringBuffer::toProperCase), "North-East Wind", 0},
        {"mIXED", call(&StringBuffer::toProperCase), "MIXED", 0},
        {"", call(&StringBuffer::toLowerFirstChar), "", 0},
    });
}

TEST(StringBufferText, KnowsPluralForms) {
    const char* plurals[][2] = {
        {"box", "boxes"},    {"church", "churches"}, {"day", "days"}, {"city", "cities"}, {"leaf", "leaves"},
        {"knife", "knives"}, {"cat", "cats"},        {"bus", "bus"},  {"y", "ys"},        {"", ""}};
    for (auto& p : plurals) check({{p[0], call(&StringBuffer::pluralize), p[1], 0}});
    const char* singulars[][2] = {{"boxes", "box"},
                                  {"cities", "city"},
                                  {"wolves", "wolf"},
                                  {"knives", "knive"},
                                  {"sizes", "size"},
                                  {"quizzes", "quizz"},
                                  {"glass", "glass"},
                                  {"Always", "Always"},
                                  {"cats", "cat"},
                                  {"abs", "ab"},
                                  {"s", ""},
                                  {"gas", "gas"},
                                  {"matches", "match"},
                                  {"heroes", "heroes"},
                                  {"", ""}};
    for (auto& s : singulars) check({{s[0], call(&StringBuffer::unpluralize), s[1], 0}});
}

TEST(StringBufferText, Filters) {
    check({
        {"a,b,,c", [](auto& sb) { return sb.removeCharOccurances(','); }, "abc", 3},
        {"a,b,,c", [](auto& sb) { return sb.eliminateChar(',', 2), 0; }, "a,bc", 0},
        {"a\x01\t\x1F\r\n\x7F", [](auto& sb) { return sb.removeCtrl(); }, "a\t\r\n\x7F", 2},
        {" a b\r\n", [](auto& sb) { return sb.removeFws(); }, "ab", 2},
        {"a\xC3\xA9", call(&StringBuffer::drop8bitChars), "a", 0},
        {"<a b:c=1>", [](auto& sb) { return sb.removeInvalidXmlTagChars(); }, "ab:c1", 5},
        {"a\\b<c>.txt", [](auto& sb) { return sb.removeInvalidFilenameChars(); }, "a/bc.txt", 10},
        {"a-b\xC1\xDB", [](auto& sb) { return sb.toAlphaNumUsAscii(); }, "a0bA0", 5},
        {"a\\\\b\\nc\\", call(&StringBuffer::unescape), "a\\bnc", 0},
        {"a\r\nb", [](auto& sb) { return sb.toCRLF(); }, "a\r\nb", 0},
        {"a\nb\rc", [](auto& sb) { return sb.toCRLF(); }, "a\r\nb\r\nc", 2},
        {"a\nb\n", [](auto& sb) { return sb.indent(' ', 2), 0; }, "  a\n  b\n  ", 0},
    });
}

TEST(StringBufferText, Tests) {
    struct {
        const char* text;
        bool isNumber, isNumberWithDot, isSpace, isAscii, isAddress;
    } cases[] = {
        {"", true, true, true, true, true},       {"12", true, true, false, true, true},
        {"12.5", false, true, false, true, true}, {"1.2.3", false, false, false, true, true},
        {" \t", false, false, true, true, true},  {"12345678\xC3\xA9", false, false, false, false, false},
    };
    for (auto& c : cases) {
        SCOPED_TRACE(c.text);
        StringBuffer sb(c.text);
        EXPECT_EQ(sb.isDecimalNumber(false), c.isNumber);
        EXPECT_EQ(sb.isDecimalNumber(true), c.isNumberWithDot);
        EXPECT_EQ(sb.allWhitespace(), c.isSpace);
        EXPECT_EQ(sb.is7bit(0), c.isAscii);
        EXPECT_EQ(sb.isIpAddr(), c.isAddress);
    }
    EXPECT_TRUE(StringBuffer("12345678\xC3").is7bit(8));
}

}  // namespace
