/*
 * Exercises one ClsHashtable per test through its setters, query strings and an XML round trip.
 * valueOf turns a lookup into a single string, so that a value, an absence and an output left
 * untouched can be told apart by one comparison. State builds up inside a test: later checks count
 * on the keys that earlier lines added or removed.
 */
#include <gtest/gtest.h>

#include <climits>
#include <string>

#include "core/strings/XString.h"
#include "objects/ClsHashtable.h"
#include "objects/ClsStringBuilder.h"
#include "objects/ClsStringTable.h"

namespace {

using X = XString;

// The output starts as old, so a failed lookup that doesn't empty it is reported as (not cleared)
// and can't pass for a plain absence.
std::string valueOf(ClsHashtable& table, const char* key) {
    X out("old");
    return table.LookupStr(X(key), out) ? out.getUtf8() : out.isEmpty() ? "(absent)" : "(not cleared)";
}

TEST(Hashtable, MapsStrings) {
    ClsHashtable table;
    ClsStringTable keys;
    EXPECT_FALSE(table.GetKeys(keys) || table.Contains(X("k")) || table.Remove(X("k")));
    EXPECT_EQ(table.LookupInt(X("k")), 0);
    EXPECT_TRUE(table.AddStr(X("k"), X("1")));
    // Replaces the value of k. Read as a number below, the space in front is skipped and reading
    // stops at the x, which gives 2.
    EXPECT_TRUE(table.AddStr(X("k"), X(" 2x")));
    EXPECT_TRUE(table.AddInt(X("n"), -7));
    EXPECT_TRUE(table.AddStr(X("12"), X("")));
    EXPECT_EQ(table.LookupInt(X("k")), 2);
    EXPECT_EQ(valueOf(table, "n"), "-7");
    // Number keys and string keys share one space: 12 finds what was added as text, while 1 isn't
    // taken for its beginning.
    EXPECT_TRUE(table.ContainsIntKey(12));
    EXPECT_FALSE(table.ContainsIntKey(1));
    EXPECT_TRUE(table.Remove(X("k")));
    EXPECT_FALSE(table.Remove(X("k")));
    EXPECT_EQ(valueOf(table, "k"), "(absent)");
    EXPECT_TRUE(table.GetKeys(keys));
    EXPECT_EQ(keys.get_Count(), 2);
    for (int capacity : {-5, 0, 1000, INT_MAX}) {
        EXPECT_TRUE(table.ClearWithNewCapacity(capacity));
        EXPECT_FALSE(table.Contains(X("n")));
        EXPECT_TRUE(table.AddInt(X("n"), 1));
    }
    table.Clear();
    EXPECT_EQ(valueOf(table, "n"), "(absent)");
}

TEST(Hashtable, TakesQueries) {
    ClsHashtable table;
    // Quotes protect the & in q, only the first = splits a pair, so e keeps one at its end, and +
    // becomes a space like %20.
    EXPECT_TRUE(table.AddQueryParams(X("a=1&b=x%20y+z&c&q=\"a&b\"&e=%C3%A9=&=v")));
    static const struct {
        const char* key;
        const char* value;
    } cases[] = {{"a", "1"}, {"b", "x y z"}, {"c", ""}, {"q", "\"a&b\""}, {"e", "\xC3\xA9="}, {"", "v"}};
    for (const auto& c : cases) EXPECT_EQ(valueOf(table, c.key), c.value) << c.key;
    // The other keys are there, although the empty one can't be listed.
    ClsStringTable keys;
    EXPECT_FALSE(table.GetKeys(keys));
    EXPECT_EQ(keys.get_Count(), 5);
}

TEST(Hashtable, PassesThroughXml) {
    ClsHashtable table, back;
    ClsStringBuilder xml;
    xml.SetString(X("before\n"));
    EXPECT_TRUE(table.ToXmlSb(xml));
    EXPECT_STREQ(xml.m_str.getUtf8(),
                 "before\n<?xml version=\"1.0\" encoding=\"utf-8\"?>\r\n<hashtable>\r\n</hashtable>\r\n");

    const char* texts[] = {"<&>\"'", "&lt;&amp;", "\xC3\xA9\xD0\x96", " x\n", "&Atilde;", "&#65;", "]]>"};
    for (const char* text : texts) table.AddStr(X(text), X(text));
    xml.Clear();
    EXPECT_TRUE(table.ToXmlSb(xml));
    EXPECT_TRUE(back.AddFromXmlSb(xml));
    for (const char* text : texts) EXPECT_EQ(valueOf(back, text), text);

    // As it was once written, and as others may write it.
    xml.SetString(
        X("<a><b><c>old</c><d>&Atilde;&copy;&lt;</d></b>\n <b><c>other</c><c>&eacute;&#x416;&#8205;</c></b>"
          "<b><c/><c>no key</c></b><b>text</b><b><c>half</c></b></a>"));
    // Atilde and copy are U+00C3 and U+00A9, the two bytes of an é in UTF-8, so they are joined
    // into one é. In the second entry eacute and the numbers stand for the characters themselves.
    // half has no second child and still becomes a key.
    EXPECT_TRUE(back.AddFromXmlSb(xml));
    EXPECT_EQ(valueOf(back, "old"), "\xC3\xA9<");
    EXPECT_EQ(valueOf(back, "other"), "\xC3\xA9\xD0\x96\xE2\x80\x8D");
    EXPECT_EQ(valueOf(back, "half"), "");
    EXPECT_EQ(valueOf(back, ""), "(absent)");
    xml.SetString(X("<a><b><c>cut</c><d>off"));
    EXPECT_FALSE(back.AddFromXmlSb(xml));
    EXPECT_EQ(valueOf(back, "cut"), "(absent)");
    xml.SetString(X("no xml"));
    EXPECT_TRUE(back.AddFromXmlSb(xml));
}

}  // namespace
