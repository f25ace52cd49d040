/*
 * Checks the cursor that the parsers share and the class that sets quoted runs aside. A
 * ParseEngine holds a text and a position: captures and skips start at the position and move it,
 * so a result is both what was copied and where the cursor ends. ParamString replaces quoted runs
 * by numbered marks when its text is set, and expand puts them back into a copy.
 */
#include <gtest/gtest.h>

#include <functional>
#include <string>

#include "core/strings/parse/ParamString.h"
#include "core/strings/parse/ParseEngine.h"

namespace {

TEST(ParseEngine, CapturesUpToTheByteThatCounts) {
    using Capture = std::function<void(ParseEngine&, StringBuffer&)>;
    // The table refers to these objects, so they have to outlive it. Each one binds the delimiters
    // of its method.
    const Capture unquoted = [](ParseEngine& pe, StringBuffer& out) { pe.captureToNextUnquotedChar(';', out); };
    const Capture tag = [](ParseEngine& pe, StringBuffer& out) { pe.captureToEndOfHtmlTag('>', out); };
    const Capture unescaped = [](ParseEngine& pe, StringBuffer& out) { pe.captureToNextUnescapedChar(';', out); };
    const Capture noBackslash = [](ParseEngine& pe, StringBuffer& out) { pe.captureToNextSkipBackslash(";,", out); };
    const Capture two = [](ParseEngine& pe, StringBuffer& out) { pe.captureToNext2(",;x", out); };
    const Capture closing = [](ParseEngine& pe, StringBuffer& out) { pe.seekAndCopyToClosing('{', '}', 1, out); };
    const Capture copy = [](ParseEngine& pe, StringBuffer& out) { pe.seekAndCopy("</A>", out); };
    // The cursor stops on the delimiter, except that the last two methods take it along. A quote
    // that isn't closed protects nothing: a="b;c ends at the ';'. Between ESC $ B and ESC ( B the
    // bytes are halves of Japanese characters, so a quote or '>' there doesn't count. With two
    // backslashes before it, a ';' counts for captureToNextUnescapedChar but not for
    // captureToNextSkipBackslash.
    const struct {
        const char* text;
        const Capture& capture;
        const char *captured, *rest;
    } cases[] = {
        {"a=\"b;c\";d", unquoted, "a=\"b;c\"", ";d"},
        {"a='b\";c';d", unquoted, "a='b\";c'", ";d"},
        {"a=\"b;c", unquoted, "a=\"b", ";c"},
        {"abc", unquoted, "abc", ""},
        {"a t=\"\x1B$B\"x>\x1B(B\">z", tag, "a t=\"\x1B$B\"x>\x1B(B\"", ">z"},
        {"a t=\"\"\"\" u>z", tag, "a t=\"\"\"\" u", ">z"},
        {"a\\;b\\\\;c", unescaped, "a\\;b\\\\", ";c"},
        {"ab\\", unescaped, "ab\\", ""},
        {";x", noBackslash, "", ";x"},
        {"a\\;b\\\\;c,d", noBackslash, "a\\;b\\\\;c", ",d"},
        {"axb;c", two, "axb", ";c"},
        {"a{b}c}d", closing, "a{b}c}", "d"},
        {"a{b}c", closing, "a{b}c", ""},
        {"x</a>y", copy, "x</a>", "y"},
        {"xy", copy, "", "xy"},
    };
    for (const auto& c : cases) {
        ParseEngine pe(c.text);
        StringBuffer out;
        c.capture(pe, out);
        EXPECT_STREQ(c.captured, out.getString()) << c.text;
        EXPECT_STREQ(c.rest, pe.current()) << c.text;
    }
}

TEST(ParseEngine, TagsWithOpenQuotesStayFast) {
    const int count = 200000;
    std::string text;
    // Each tag has 8 bytes and a quote without a partner of its own. Searching the rest of the 1.6
    // million bytes at every tag would read about 160 billion.
    for (int i = 0; i < count; i++) text += "<a \"\x1B$B>";
    ParseEngine pe(text.c_str());
    int tags = 0;
    for (StringBuffer tag; !pe.atEnd(); tags++) {
        tag.weakClear();
        pe.captureToEndOfHtmlTag('>', tag);
        // Steps over the '>' on which the capture stops. Otherwise the next capture would take
        // nothing and the loop would never end.
        pe.consumeOneChar();
    }
    EXPECT_EQ(count, tags);
}

TEST(ParseEngine, SkipsAndSeeks) {
    ParseEngine pe("a(b)c)d");
    // The inner pair is skipped as a whole, so the cursor stops at the second ')'.
    EXPECT_TRUE(pe.skipUntilCloseParen());
    EXPECT_STREQ(")d", pe.current());
    pe.consumeOneChar();
    EXPECT_FALSE(pe.skipUntilCloseParen());
    EXPECT_TRUE(pe.atEnd());

    pe.setString("0042x-5");
    int value = -1;
    // Leading zeros don't make the number octal, which would give 34.
    EXPECT_TRUE(pe.captureInteger(value));
    EXPECT_EQ(42, value);
    EXPECT_EQ('x', pe.consumeOneChar());
    // Without a digit the value becomes 0 and the cursor stays. The sign is not read as part of an
    // integer.
    EXPECT_FALSE(pe.captureInteger(value));
    EXPECT_EQ(0, value);
    EXPECT_STREQ("-5", pe.current());

    pe.setString("ab;cd");
    EXPECT_TRUE(pe.lookaheadForChar('c', nullptr));
    EXPECT_FALSE(pe.lookaheadForChar('c', ";"));
    // The character that ends the search is checked first, so it can't be found itself.
    EXPECT_FALSE(pe.lookaheadForChar(';', ";"));
    // False means that the second character came first. Reaching the end, as with 'x' and 'y',
    // gives true.
    EXPECT_FALSE(pe.skipUntilChar2('c', ';'));
    EXPECT_TRUE(pe.skipUntilChar2(';', 'c'));
    EXPECT_TRUE(pe.skipUntilChar2('x', 'y'));
    EXPECT_TRUE(pe.atEnd());
    EXPECT_EQ(0, pe.consumeOneChar());

    pe.setString("one TWO two");
    EXPECT_FALSE(pe.seekAndSkipExact("three"));
    EXPECT_TRUE(pe.seekAndSkipExact("two"));
    EXPECT_TRUE(pe.atEnd());
    pe.setString("one TWO two");
    EXPECT_TRUE(pe.seekAndSkip("two"));
    EXPECT_STREQ(" two", pe.current());
    pe.getBuffer()->clear();  // an edit under the cursor
    // The position now lies behind the end of the emptied buffer, and the engine must notice that
    // by itself.
    EXPECT_TRUE(pe.atEnd());
    EXPECT_EQ(0, pe.skipUntilNotChar(' '));
}

TEST(ParamString, SetsQuotedRunsAsideAndPutsThemBack) {
    // Each run becomes <[[n]]>, numbered from 0. A line break ends an open run and is dropped, and
    // expanding adds the closing quote. In the last row the runs contain marks themselves: these
    // must not be expanded again, and a mark without a run stays as it is.
    static const struct {
        const char* text;
        bool escapes;
        const char *stored, *expanded;
        int runs;
    } cases[] = {
        {"a=\"x;y\";b=\"\"", false, "a=<[[0]]>;b=<[[1]]>", "a=\"x;y\";b=\"\"", 2},
        {"a=\"x\\\"y\"", true, "a=<[[0]]>", "a=\"x\"y\"", 1},
        {"a=\"x\\y\\", true, "a=<[[", "a=<[[", 0},
        {"a=\"x\ny", false, "a=<[[0]]>y", "a=\"x\"y", 1},
        {"a=\"", false, "a=<[[0]]>", "a=\"\"", 1},
        {"a=\"<[[1]]>\"\"<[[0]]>\"<[[7]]>", false, "a=<[[0]]><[[1]]><[[7]]>", "a=\"<[[1]]>\"\"<[[0]]>\"<[[7]]>", 2},
    };
    for (const auto& c : cases) {
        ParamString ps;
        ps.setString(c.text, c.escapes);
        EXPECT_STREQ(c.stored, ps.getString());
        EXPECT_EQ(c.runs, ps.getNumParams());
        StringBuffer text(ps.getString());
        ps.expand(text, true);
        EXPECT_STREQ(c.expanded, text.getString());
    }
}

}  // namespace
