/*
 * Tables of inputs and expected results drive the static functions of _zvHtmlHelp, which decode
 * references, find or declare a charset, tidy tags, read titles and attributes, and convert whole
 * documents. The tests share no state, so they can run in any order. Several output holders start
 * out as "old", so a function that appended to its output, or left it alone on empty input, would
 * fail.
 */
#include <gtest/gtest.h>

#include <string>

#include "core/buffers/DataBuffer.h"
#include "core/log/LogNull.h"
#include "core/strings/StringBuffer.h"
#include "core/strings/XString.h"
#include "html/_zvHtmlHelp.h"

namespace {

// A reference that can't be decoded stays as it was typed. 1234567 lies above 1114111, the last
// Unicode code point, and "&#65x" and "&#65" lack their semicolon. 55357 and 56832 are a surrogate
// pair, which must merge into the one character that 128512 names.
TEST(HtmlHelp, DecodesNumericReferences) {
    static const struct {
        const char* text;
        // Encoding of the output, not of the text: under 1252 the UTF-8 bytes C3 A9 come out as
        // E9, and &#8364; as 80.
        int codePage;
        const char* decoded;
    } cases[] = {
        {"A&#66;&#x43;&amp;D", 65001, "ABC&amp;D"},
        {"&#1234567;", 65001, "&#1234567;"},
        {"&#65x&#", 65001, "&#65x&#"},
        {"x&#65", 65001, "x&#65"},
        {"&#;&#x;&#0;", 65001, "&#x;&#0;"},
        {"&#128512;&#x1f600;&#55357;&#56832;", 65001, "\xF0\x9F\x98\x80\xF0\x9F\x98\x80\xF0\x9F\x98\x80"},
        {"\xC3\xA9&#8364;", 1252, "\xE9\x80"},
        {"", 65001, ""},
    };
    LogNull log;
    for (const auto& c : cases) {
        DataBuffer out;
        out.appendStr("old");
        _zvHtmlHelp::DecodeEntities(c.text, out, c.codePage, log);
        EXPECT_EQ(c.decoded, std::string(reinterpret_cast<const char*>(out.getDataSafe4()), out.getSize())) << c.text;
    }
}

// A charset that names UTF-16 sets sawUnicode and gives way to a later declaration, but is still
// returned when a lone meta tag holds it. The encoding of the XML declaration counts only if no
// content-type meta tag follows, even one without a charset, and there UTF-16 yields an empty
// name.
TEST(HtmlHelp, FindsTheDeclaredCharset) {
    static const struct {
        const char* html;
        const char* charset;
        bool sawUnicode;
    } cases[] = {
        {"<head><META  charset=latin1><meta charset='x'>", "latin1", false},
        {"<meta name=charset><meta content='text/html; charset=iso-8859-2; x' HTTP-equiv=Content-type>", "iso-8859-2",
         false},
        {"<meta charset=\"utf-16\"><meta http-equiv=\"Content-Type\" content=\"text/html; charset=iso-8859-2\">",
         "iso-8859-2", true},
        {"<meta charset=\"utf-16\">", "utf-16", true},
        {"<?xml version=\"1.0\" encoding=\"koi8-r\"?><meta http-equiv=content-type content=text/html>", "", false},
        {"<?xml version=\"1.0\" encoding=\"koi8-r\"?><html>", "koi8-r", false},
        {"<?xml version=\"1.0\" encoding=\"UTF-16\"?>", "", true},
        {"", "", false},
    };
    for (const auto& c : cases) {
        StringBuffer charset("old");
        // Has no initial value, so getCharset2 must write it for each input, the empty one
        // included.
        bool sawUnicode;
        _zvHtmlHelp::getCharset2(c.html, charset, sawUnicode);
        EXPECT_STREQ(charset.getString(), c.charset) << c.html;
        EXPECT_EQ(sawUnicode, c.sawUnicode) << c.html;
    }
}

// Text around the tag is dropped and a missing ">" is supplied. Bare values gain double quotes, or
// single ones if they contain a double quote: c"d becomes 'c"d'. Values already in single quotes
// keep them. Inside a value, an escaped quote becomes &quot;, and space, CR, LF shrink to two
// spaces.
TEST(HtmlHelp, CleansTags) {
    static const struct {
        const char* tag;
        const char* clean;
    } cases[] = {
        {"x <br> y", "<br>"},
        {"<br />", "<br />"},
        {"< br\n>", "<br>"},
        {"<a href=x.htm target=_top>", "<a href=\"x.htm\" target=\"_top\">"},
        {"<img src='a.png'/>", "<img src='a.png' />"},
        {"<a nowrap t=\"say \\\"hi\\\" \r\nnow\">", "<a nowrap t=\"say &quot;hi&quot;  now\">"},
        {"<a b=c\"d>", "<a b='c\"d'>"},
        {"<img hidden :a=b src=x.png>", "<img hidden :a=\"b\" src=\"x.png\">"},
        {"<input checked />", "<input checked />"},
        {"<a b=1", "<a b=\"1\">"},
        {"<", "<>"},
        {"none", ""},
    };
    for (const auto& c : cases) {
        StringBuffer out;
        _zvHtmlHelp::cleanHtmlTag(c.tag, out, nullptr);
        EXPECT_STREQ(out.getString(), c.clean) << c.tag;
    }
    // With 111 attributes the tag comes back unchanged: line breaks stay and b gains no quotes,
    // unlike b=1 in the table. The ">" quoted in z must not end the tag.
    StringBuffer crowded("<a"), out;
    for (int i = 0; i < 110; ++i) crowded.append_d("\na%d=b", i);
    crowded.append(" z='>'>");
    _zvHtmlHelp::cleanHtmlTag(crowded.getString(), out, nullptr);
    EXPECT_STREQ(out.getString(), crowded.getString());
}

// Tag and attribute names match in either case, and the first keywords tag is passed over because
// it has no content. A description is accepted under http-equiv as well as under name.
TEST(HtmlHelp, ReadsWhatADocumentSaysOfItself) {
    const XString html(
        "<TITLE lang=en> T\xC3\xA9 </title><BASE href='http://a\\b'><meta name=keywords><meta NAME=Keywords content=' "
        "k '>"
        "<meta http-equiv=description content=d><meta http-equiv=Refresh content=\"0; url=n\xD0\x96.html;x\">");
    // Generic, so that the getters can be passed by name. The "old" value has to be replaced.
    const auto text = [&](auto get) {
        XString value("old");
        get(html, value);
        return std::string(value.getUtf8());
    };
    EXPECT_EQ(text(_zvHtmlHelp::GetTitleX), "T\xC3\xA9");
    EXPECT_EQ(text(_zvHtmlHelp::GetKeywordsX), "k");
    EXPECT_EQ(text(_zvHtmlHelp::GetDescriptionX), "d");
    EXPECT_EQ(text(_zvHtmlHelp::GetMetaRefreshUrl), "n\xD0\x96.html");

    StringBuffer value;
    // getBase turns the backslash of the address into a slash, while getAttributeValue2 below
    // returns it untouched.
    EXPECT_TRUE(_zvHtmlHelp::getBase(html.getUtf8Sb(), value));
    EXPECT_STREQ(value.getString(), "http://a/b");
    EXPECT_TRUE(_zvHtmlHelp::getBase("<basefont size=1><base\ntarget=x href=/d/><a>", value) && value.equals("/d/"));
    // The search must match whole attribute names, or lowsrc would supply "x".
    _zvHtmlHelp::getAttributeValue2("<img lowsrc='x' src='a\\b'>", "src", value);
    EXPECT_STREQ(value.getString(), "a\\b");
    // value still holds the last result here, so an empty string shows that getTitle clears it
    // when a title is absent or never closed.
    for (const char* none : {"", "<title>open", "<title"}) {
        _zvHtmlHelp::getTitle(none, value);
        EXPECT_STREQ(value.getString(), "");
    }
    // The content is only a delay with no url part, which counts as failure.
    XString url;
    EXPECT_FALSE(_zvHtmlHelp::GetMetaRefreshUrl(XString("<meta http-equiv=refresh content=5>"), url));
}

TEST(HtmlHelp, ChangesTexts) {
    // Hides the log argument, so this function has the same signature as the others and fits the
    // function pointer in the table.
    const auto fix = [](StringBuffer& text) {
        LogNull log;
        _zvHtmlHelp::CheckFixIsoToUtf8(text, log);
    };
    // A ">" in quotes doesn't end a tag, and basefont must not pass for base. The lone byte E9
    // isn't valid UTF-8, so it is read as a single-byte character and becomes C3 A9; D0 96 is
    // already valid and stays.
    const struct {
        void (*change)(StringBuffer&);
        const char *before, *after;
    } cases[] = {
        {_zvHtmlHelp::StripHtml, "a<b title=\"x>y\" \\'>c</b>d<e \\", "acd"},
        {_zvHtmlHelp::removeBaseTag, "<BASE href='>'>a<basefont size=1><base>", "a<basefont size=1>"},
        {fix, "caf\xE9", "caf\xC3\xA9"},
        {fix, "\xD0\x96", "\xD0\x96"},
    };
    for (const auto& c : cases) {
        StringBuffer text(c.before);
        c.change(text);
        EXPECT_STREQ(text.getString(), c.after);
    }
}

// The declaration goes first inside the head, and missing html, head and body elements are added
// around the text. The <header> in the third case must not be taken for a head.
TEST(HtmlHelp, DeclaresTheCharset) {
    static const struct {
        const char* before;
        const char* after;  // with M for the declaration
    } cases[] = {
        {"Hello", "<html><head>M</head><body>Hello</body></html>"},
        {"<html><head/><body>x</body></html>", "<html><head>M<body>x</body></html>"},
        {"<HTML lang=en><BODY><header>x", "<html lang=en><head>M</head><body><header>x</body></html>"},
        {"<head><title>x</title></head>", "<html><head>M<title>x</title></head><body></body></html>"},
    };
    LogNull log;
    for (const auto& c : cases) {
        StringBuffer html(c.before);
        EXPECT_TRUE(_zvHtmlHelp::addCharsetMetaTag(html, "utf-8", log));
        // Shortens the exact declaration to M. If it were spelled differently, it would stay in
        // full and the comparison would fail.
        html.replaceFirstOccurance("<META http-equiv=\"Content-Type\" content=\"text/html;charset=utf-8\">", "M",
                                   false);
        EXPECT_STREQ(html.getString(), c.after);
    }
}

// Each start is joined to each body, 16 pairs in all, and the result must be the length of the
// start. So blanks after <BODY> count as part of the start, and a <body> inside a title or comment
// is ignored.
TEST(HtmlHelp, FindsWhereTheBodyBegins) {
    for (const std::string start :
         {"", "\n<!DOCTYPE html>\n<HTML lang='>'><head><style></style><x:y></head>\n<BODY title='>'>\n",
          "<html><head><title><p></title><body>", "<?xml version='1.0'?><!--[if mso]><body><![endif]--><meta x>"}) {
        for (const std::string body : {"<header></header><html>", "a < b", "<!-- open", "<style"})
            EXPECT_EQ(_zvHtmlHelp::findBodyStart((start + body).c_str()), start.size()) << start << body;
    }
}

// The source charset is the declared one, else the default, trimmed and in lower case, else utf-8.
// A utf-16 declaration is passed over in favour of the default. Byte 80 under iso-8859-1 reads as
// the euro sign, as in windows-1252.
TEST(HtmlHelp, ConvertsDocuments) {
    static const struct {
        const char* html;
        const char* to;
        const char* defaultFrom;
        const char* from;
        const char* body;  // in UTF-8
    } cases[] = {
        {"<head><meta http-equiv=content-type content='text/html; charset=windows-1252'></head>\x80", "utf-8", "utf-8",
         "windows-1252", "\xE2\x82\xAC"},
        {"<head></head>\xE9\x80", "utf-16", "ISO-8859-1 ", "iso-8859-1", "é€"},
        {"<head></head>\xC3\xA9", "utf-8", "", "utf-8", "\xC3\xA9"},
        {"<head><meta charset=utf-16></head>\xC3\xA9", "iso-8859-1", "utf-8", "utf-8", "\xC3\xA9"},
        {"<head></head>\xC3\xA9", "klingon", "utf-8", "utf-8", "\xC3\xA9"},
    };
    LogNull log;
    for (const auto& c : cases) {
        DataBuffer html;
        html.appendStr(c.html);
        StringBuffer from;
        EXPECT_TRUE(_zvHtmlHelp::convertHtml(html, c.to, c.defaultFrom, from, log));
        EXPECT_STREQ(from.getString(), c.from);
        XString text;
        text.appendFromEncodingDb(html, c.to);
        StringBuffer body;
        // None of the inputs has a body tag, so convertHtml must have added it.
        EXPECT_TRUE(text.getUtf8Sb().getBetween("<body>", "</body>", body)) << text.getUtf8();
        EXPECT_STREQ(body.getString(), c.body);
        // The result must declare the target charset. An unknown target such as "klingon" falls
        // back to utf-8.
        EXPECT_EQ(strcmp(c.to, "klingon") ? c.to : "utf-8", [&] {
            StringBuffer declared;
            text.getUtf8Sb().getBetween("charset=", "\">", declared);
            return std::string(declared.getString());
        }());
    }
}

}  // namespace
