/*
 * Covers escaping and unescaping in StringBuffer for several markup and text formats. Most tests
 * pass a lambda and a table to check, which applies the lambda to a fresh buffer per row.
 * Operations that return a count, need extra arguments or handle zero bytes are tested beside the
 * tables.
 */
#include <gtest/gtest.h>

#include <functional>
#include <string>

#include "core/containers/_zvHashMap.h"
#include "core/containers/ExtPtrArray.h"
#include "core/strings/StringBuffer.h"

// XML, HTML, JSON and percent-encoding, as tables of a text and what becomes of it.

namespace {

struct Case {
    const char* text;
    const char* result;
};

// The stored size is compared as well as the text, which catches an operation that leaves the two
// out of step. Since strlen measures the result, texts with inner zero bytes can't be tested here.
template <class Operation>
void check(Operation operation, std::initializer_list<Case> cases) {
    for (const Case& c : cases) {
        StringBuffer sb(c.text);
        operation(sb);
        EXPECT_STREQ(sb.getString(), c.result) << c.text;
        EXPECT_EQ(sb.getSize(), strlen(c.result));
    }
}

TEST(StringBufferMarkup, EncodesSpecials) {
    StringBuffer sb("a<b & c &amp; &#233; &laquo;");
    // The count covers the replacements made: "<", the bare "&" and the "&" of "&laquo;". Entities
    // it recognises stay whole, but "&amp" without its semicolon is escaped again.
    EXPECT_EQ(sb.encodeXMLSpecial(), 3u);
    EXPECT_STREQ(sb.getString(), "a&lt;b &amp; c &amp; &#233; &amp;laquo;");
    check([](auto& sb) { sb.encodeXMLSpecial(); },
          {{"&divide;&Copy;", "&divide;&Copy;"}, {"&amp", "&amp;amp"}, {"&", "&amp;"}, {"\"", "\""}});
    // Bytes are read as single characters here, not as UTF-8: 0x80 is the euro sign.
    check([](auto& sb) { sb.encodeAllXmlSpecial(); }, {{"\x80\xE9\"\xA0", "&euro;&eacute;&quot;\xA0"}});
    // The argument is the offset where encoding starts, so the first two "<" stay. An offset past
    // the end changes nothing and still succeeds. Each "&" from there on is escaped, even in
    // "&amp;".
    check([](auto& sb) { EXPECT_TRUE(sb.encodePreDefinedXmlEntities(2)); },
          {{"<<<&amp;", "<<&lt;&amp;amp;"}, {"<", "<"}});
    StringBuffer zero;
    zero.appendN("<\0b", 3);
    EXPECT_TRUE(zero.encodePreDefinedXmlEntities(0));
    // "<" grows to four bytes; the zero and "b" behind it must survive, making six.
    EXPECT_EQ(zero.getSize(), 6u);
    check([](auto& sb) { sb.replaceHTMLSpecial(); }, {{"<a b=\"&\">", "&lt;a b=&quot;&amp;&quot;&gt;"}});
}

TEST(StringBufferMarkup, DecodesSpecials) {
    // A decoded "&" doesn't start a new entity, so "&amp;lt;" ends as "&lt;". "&quot;" is left
    // alone.
    check([](auto& sb) { sb.decodeXMLSpecial(); }, {{"&amp;lt;&gt;&quot;", "&lt;>&quot;"}});
    StringBuffer sb("&quot;x&QUOT;&copy;&lt");
    // Names are case-sensitive and need their semicolon, so just the first entity counts.
    EXPECT_EQ(sb.decodePreDefinedXmlEntities(0), 1u);
    EXPECT_STREQ(sb.getString(), "\"x&QUOT;&copy;&lt");
}

TEST(StringBufferMarkup, DecodesEntitiesToUtf8) {
    // Numbers it doesn't convert stay as written, among them half of a surrogate pair such as
    // D83D. Special spaces become plain ones.
    check([](auto& sb) { sb.decodeAllXmlSpecialUtf8(); },
          {{"&eacute;&#233;&#xE9;&#x00E9;", "\xC3\xA9\xC3\xA9\xC3\xA9\xC3\xA9"},
           {"&euro;&#x263A;&#x20AC;", "\xE2\x82\xAC\xE2\x98\xBA\xE2\x82\xAC"},
           {"&#1234;&nosuch;&&#;&#x;&#xD83D;", "&#1234;&nosuch;&&#;&#x;&#xD83D;"},
           {"&nbsp;&zwnj;&#8201;", "   "},
           // An "&amp;" may open the entity behind it, but no quotes.
           {"&amp;lt; &amp;quot; &amp;amp;lt; &amp;eacute;", "< &quot; &lt; \xC3\xA9"},
           // The whole run of digits counts, and only a ";" goes with it.
           {"&#x041;&#65 b&#x41", "AA bA"}});
}

TEST(StringBufferMarkup, DecodesEntitiesToBytes) {
    // The result has one byte per character, so U+263A, which has no such byte, keeps its entity,
    // while the dash becomes 0x96.
    check([](auto& sb) { sb.decodeAllXmlSpecialIso(); }, {{"&eacute;&#65;&nbsp;&#x263A;&ndash;",
                                                           "\xE9"
                                                           "A &#x263A;\x96"}});
}

// A tab or newline makes appendXml choose CDATA; other text gets entities. "]]>" would end the
// section early, so it is split: "]]" closes one section and ">" begins the next. In simpleXml, a
// count of 0 writes no attributes, and the null entry ends the list when the count is 2. For
// appendAndXmlEntityEncode, a length of 0 means the whole text.
TEST(StringBufferMarkup, AppendsXml) {
    ExtPtrArray attrs;
    attrs.m_ownsObjects = true;
    attrs.appendStringPair("k", "a\t\"b\"");
    const char* names[] = {"k", nullptr};
    const char* values[] = {"v\"&amp;", nullptr};
    struct {
        std::function<void(StringBuffer&)> append;
        const char* result;
    } cases[] = {
        {[](auto& sb) { sb.appendXml("a\tb"); }, "<![CDATA[a\tb]]>"},
        {[](auto& sb) { sb.appendXml("a\n]]>b"); }, "<![CDATA[a\n]]]]><![CDATA[>b]]>"},
        {[](auto& sb) { sb.appendXml("a'b"); }, "a&apos;b"},
        {[](auto& sb) { sb.appendXmlNoCdataN("a\t<b", 3); }, "a\t&lt;"},
        {[&](auto& sb) { sb.appendXmlOpenTag("t", &attrs); }, "<t k=\"a\t&quot;b&quot;\">\n"},
        {[&](auto& sb) { sb.appendXml("t", attrs, "<"); }, "<t k=\"a\t&quot;b&quot;\">&lt;</t>\n"},
        {[&](auto& sb) { sb.simpleXml("x", "", 2, names, values); }, "<x k=\"v&quot;&amp;\" />"},
        {[&](auto& sb) { sb.simpleXml("x", "<", 0, names, values); }, "<x>&lt;</x>"},
        {[](auto& sb) { sb.appendAndXmlEntityEncode("<'>", 2); }, "&lt;'"},
        {[](auto& sb) { sb.appendAndXmlEntityEncode("<'>", 0); }, "&lt;'&gt;"},
    };
    for (auto& c : cases) {
        StringBuffer sb;
        c.append(sb);
        EXPECT_STREQ(sb.getString(), c.result);
    }
}

// A URL runs on through commas and quotes but ends at a blank or ")". A quote becomes "&quot;"
// inside href, where it would otherwise close the attribute. URLs within tags or existing links
// are left alone, as is one ahead of a body tag.
TEST(StringBufferMarkup, LinksUrls) {
    check([](auto& sb) { sb.autoLinkUrls(); },
          {{"see HTTP://a.b, ok", "see <a href=\"HTTP://a.b,\">HTTP://a.b,</a> ok"},
           {"(https://a)", "(<a href=\"https://a\">https://a</a>)"},
           {"http://a\"x=1", "<a href=\"http://a&quot;x=1\">http://a\"x=1</a>"},
           {"<a href=\"http://a\">http://a</a> http://b",
            "<a href=\"http://a\">http://a</a> <a href=\"http://b\">http://b</a>"},
           {"<img src=\"http://a/b.png\">", "<img src=\"http://a/b.png\">"},
           {"http://a<BODY>", "http://a<BODY>"}});
}

TEST(StringBufferMarkup, EscapesJson) {
    check([](auto& sb) { EXPECT_TRUE(sb.jsonEscape()); }, {{"a\"b\\\t\x01\xC3\xA9/", "a\\\"b\\\\\\t\\u0001\xC3\xA9/"},
                                                           // A stray lead byte hides no quote.
                                                           {"\xC3\"", "\xC3\\\""}});
    StringBuffer sb;
    // The flag puts a comma in front of the member. Names are escaped just like values.
    sb.appendJsonMember(true, "k", "v\"");
    sb.appendJsonMember(true, "\"", "");
    EXPECT_STREQ(sb.getString(), R"(,"k":"v\"","\"":"")");
}

TEST(StringBufferMarkup, DecodesJson) {
    auto decode = [](StringBuffer& sb) {
        StringBuffer out;
        EXPECT_TRUE(StringBuffer::jsonDecode(sb.getString(), sb.getSize(), out));
        // Hands the decoded text back to the buffer that check inspects.
        sb.takeSb(out);
    };
    check(decode, {{"a\\u00e9b",
                    "a\xC3\xA9"
                    "b"},
                   {"\\b\\f\\n\\r\\t\\/\\\\\\\"", "\b\f\n\r\t/\\\""},
                   {"x\\q", "x"},
                   {"\\u12", "12"},
                   {"x\\u", "x"},
                   {"x\\", "x"},
                   {"\\ud83d\\ude00", "\xF0\x9F\x98\x80"},
                   {"\\ud83dx", "\xEF\xBF\xBDx"}});
    StringBuffer out;
    StringBuffer::jsonDecode("a\\u0000b", 8, out);
    // Compared by length, because a C string comparison would stop at the decoded zero.
    EXPECT_TRUE(std::string(out.getString(), out.getSize()) == std::string("a\0b", 3));
}

// The variants differ in what they spare. A "%" with two hex digits is kept, any other becomes
// "%25". A blank turns into "+" in the nonAws query forms but "%20" in paths and the aws forms.
// The forms for whole queries keep "=" and "&" as separators, whereas mwsNormalizeQueryParams
// encodes "=".
TEST(StringBufferMarkup, PercentEncodes) {
    check([](auto& sb) { sb.awsNormalizeUriUtf8(); },
          {{"/a b/\xC3\xA9~", "/a%20b/%C3%A9~"}, {"%41/100%", "%41/100%25"}, {"", ""}});
    check([](auto& sb) { sb.mwsNormalizeQueryParams(); }, {{"a/b=c", "a%2Fb%3Dc"}});
    check([](auto& sb) { sb.awsNormalizeQueryParams(); }, {{"x=1&y=a b", "x=1&y=a%20b"}});
    check([](auto& sb) { sb.nonAwsNormalizeQueryParamValue(); }, {{"a b%20c%zz=%2", "a+b%20c%25zz%3D%252"}});
    check([](auto& sb) { sb.nonAwsNormalizeAllQueryParams(); }, {{"q=a b,c", "q=a+b%2Cc"}});
    check([](auto& sb) { sb.nonAwsNormalizePath(); }, {{"/a b#c", "/a%20b%23c"}});
}

TEST(StringBufferMarkup, FillsTemplates) {
    _zvHashMap vars;
    vars.hashInsertString("name", "a\"b");
    // The mode is captured by value because the parameter is gone once fill returns; vars outlives
    // the lambdas.
    auto fill = [&vars](int mode) { return [&vars, mode](StringBuffer& sb) { sb.variableSubstitute(vars, mode); }; };
    // The mode decides how a value is escaped: 22 puts a backslash before the quote, 4
    // percent-encodes it, 0 inserts it as is. Unknown names become empty, while braces without "$"
    // or without an end stay.
    check(fill(22), {{"q={$name}{x}{$none}.", "q=a\\\"b{x}."}});
    check(fill(4), {{"{$p.name}", "a%22b"}});
    check(fill(0), {{"{$name}{$x", "a\"b{$x"}, {"a{$x", "a{$x"}});
}

}  // namespace
