#include <gtest/gtest.h>

#include <functional>
#include <string>

#include "core/containers/ExtPtrArraySb.h"
#include "core/strings/StringBuffer.h"

namespace {

struct Pieces : ExtPtrArraySb {
    Pieces() { m_ownsObjects = true; }
};

std::string joined(const ExtPtrArray& pieces) {
    std::string all;
    for (int i = 0; i < pieces.getSize(); ++i) {
        if (i) all += "|";
        all += static_cast<StringBuffer*>(pieces.elementAt(i))->getString();
    }
    return all;
}

template <class Split>
void expectPieces(const char* text, const char* pieces, int count, Split split) {
    SCOPED_TRACE(text);
    Pieces out;
    const StringBuffer whole(text);
    EXPECT_TRUE(split(whole, out));
    EXPECT_EQ(joined(out), pieces);
    EXPECT_EQ(out.getSize(), count);
}

TEST(StringBufferSplit, SplitsAtDelimiters) {
    auto split = [](bool quotes, bool escapes) {
        return [=](const StringBuffer& sb, ExtPtrArraySb& out) { return sb.split(out, ',', quotes, escapes); };
    };
    expectPieces("", "", 0, split(true, true));
    expectPieces("a,,b,", "a||b|", 4, split(false, false));
    expectPieces("a,\"b,c\",d", "a|\"b,c\"|d", 3, split(true, false));
    expectPieces("a\\,b,c\\", "a\\,b|c\\", 2, split(false, true));
    expectPieces(" a ,\tb", "a|b", 2, [](auto& sb, auto& out) { return sb.splitAndTrim(out, ',', false, false); });
    expectPieces("a;b,c", "a|b|c", 3, [](auto& sb, auto& out) { return sb.split2(out, ",;", false, false); });
    auto twoParts = [](auto& sb, auto& out) { return sb.splitUpToN(out, 2, ':', false, false); };
    expectPieces("k:v:w", "k|v:w", 2, twoParts);
    expectPieces("k:", "k|", 2, twoParts);
    expectPieces("k", "k", 1, twoParts);
}

TEST(StringBufferSplit, SplitsLines) {
    auto split = [](auto& sb, auto& out) { return sb.splitByLineEndings(out, true, false); };
    expectPieces("a\r\n\r\nb", "a||b", 3, split);
    expectPieces("a\rb\n", "a|b|", 3, split);
    expectPieces("a,\"b\nc\"\nd", "a,\"b\nc\"|d", 2, split);
}

TEST(StringBufferSplit, SplitsAtBoundaries) {
    auto split = [](const char* boundary, int most) {
        return [=](auto& sb, auto& out) { return sb.splitUsingBoundary(boundary, out, most); };
    };
    expectPieces("--a----b--", "a|b", 2, split("--", 0));
    expectPieces("a--b--c", "a|b", 2, split("--", 2));
    expectPieces("ab", "ab", 1, split("", 0));
    expectPieces("", "", 0, split("", 0));

    // What follows a zero byte in the boundary doesn't count.
    StringBuffer cut;
    cut.appendN("-\0-", 3);
    expectPieces("a-b-", "a|b", 2, [&](auto& sb, auto& out) { return sb.splitUsingBoundary(cut, out, 0); });
}

TEST(StringBufferSplit, Tokenizes) {
    auto split = [](auto& sb, auto& out) { return sb.tokenize(out, "("); };
    expectPieces("f(x) y ", "f|(|x)|y|", 5, split);
    expectPieces(" a\\ b \"c (d\" e", "a\\ b|\"c (d\"|e", 3, split);
    EXPECT_EQ(StringBuffer("  a  b").tokenCount(nullptr), 2u);
    EXPECT_EQ(StringBuffer("a(b( ").tokenCount("("), 2u);
}

TEST(StringBufferSplit, ReadsFields) {
    StringBuffer record("x,\"a\"\"b\",y\\,z,");
    struct {
        unsigned int n;
        bool found;
        const char* value;
    } cases[] = {{0, true, "x"}, {1, true, "a\"b"}, {2, true, "y,z"}, {3, true, ""}, {4, false, ""}};
    for (auto& c : cases) {
        StringBuffer out("old");
        EXPECT_EQ(record.getNthDelimited(c.n, ',', true, true, out), c.found);
        EXPECT_STREQ(out.getString(), c.value);
    }
    EXPECT_EQ(record.countColumns(',', true, true), 4u);
}

TEST(StringBufferSplit, EditsFields) {
    auto set = [](unsigned int n, const char* value) {
        return [=](StringBuffer& sb) { return sb.setNthDelimited(n, ',', true, false, value); };
    };
    auto insert = [](unsigned int n) {
        return [=](StringBuffer& sb) { return sb.insertNthDelimited(n, ',', true, false); };
    };
    auto remove = [](unsigned int n) {
        return [=](StringBuffer& sb) { return sb.removeNthDelimited(n, ',', true, false); };
    };
    auto change = [](bool quotes) {
        return [=](StringBuffer& sb) { return sb.changeDelimiter(',', ';', quotes, false); };
    };
    struct {
        const char* record;
        std::function<bool(StringBuffer&)> edit;
        bool ok;
        const char* result;
    } cases[] = {
        {"a", set(2, "z"), true, "a,,z"},
        {"a,b,c,d", set(2, "z"), true, "a,b,z,d"},
        {"a,b", set(1, ""), true, "a,"},
        {"", set(0, ""), true, ","},
        {"", set(2, "z"), true, ",,z"},
        {"a,b", insert(0), true, ",a,b"},
        {"a,b", insert(1), true, "a,,b"},
        {"a,b", insert(7), true, "a,b,"},
        {"", insert(0), false, ""},
        {"a,b,c", remove(0), true, "b,c"},
        {"a,b,c", remove(1), true, "a,c"},
        {"a,b", remove(1), true, "a"},
        {"a", remove(0), true, ""},
        {"a,b", remove(2), false, "a,b"},
        {"a,b;c", change(false), true, "a;\"b;c\""},
        {"a,\"b,c\"", change(true), true, "a;\"b,c\""},
        // The value b;"cd;f"g reads the same before and after.
        {"\"b;\"\"c\"d;f\"g,e", change(true), true, "\"b;\"\"cd;f\"\"g\";e"},
    };
    for (auto& c : cases) {
        SCOPED_TRACE(c.record);
        StringBuffer sb(c.record);
        EXPECT_EQ(c.edit(sb), c.ok);
        EXPECT_STREQ(sb.getString(), c.result);
    }
}

// However many fields there are, each keeps its value.
TEST(StringBufferSplit, ChangesTheDelimiterOfLongRecords) {
    StringBuffer record;
    for (int i = 0; i < 1500; ++i) record.append(i ? ",a;b" : "a;b");
    ASSERT_TRUE(record.changeDelimiter(',', ';', true, false));
    StringBuffer out;
    ASSERT_TRUE(record.getNthDelimited(1400, ';', true, false, out));
    EXPECT_STREQ(out.getString(), "a;b");
    EXPECT_EQ(record.countColumns(';', true, false), 1500u);
}

TEST(StringBufferSplit, ReadsAttributesAndLines) {
    StringBuffer name;
    StringBuffer value;
    StringBuffer(" charset = \"utf-8\" ").splitAttrValue(name, value, true);
    EXPECT_STREQ(name.getString(), "charset");
    EXPECT_STREQ(value.getString(), "utf-8");
    StringBuffer(" checked ").splitAttrValue(name, value, true);
    EXPECT_STREQ(name.getString(), "checked");
    EXPECT_STREQ(value.getString(), "");

    StringBuffer line("old");
    EXPECT_EQ(line.captureLine("  Abc \r\nx", true, true), 6u);
    EXPECT_STREQ(line.getString(), "abc");
    EXPECT_EQ(line.captureIdentifier("d_1-x"), 3u);
    EXPECT_EQ(line.captureDecimal("x"), 0u);
    EXPECT_STREQ(line.getString(), "abcd_1");
}

}  // namespace
