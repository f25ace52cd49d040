/*
 * The first tests check the tree that _zvHtmlParse builds, written as a compact outline; the
 * HtmlToXml tests then check the XML that ClsHtmlToXml writes, with its charsets, files, links and
 * forms. Some pass that XML to xmllint, which must be installed. The last two feed damaged and
 * huge pages to both the XML and the text converter.
 */
#include <gtest/gtest.h>

#include <random>
#include <string>

#include "codec/CodecTest.h"
#include "core/base/_clsOwner.h"
#include "html/ClsHtmlToText.h"
#include "html/ClsHtmlToXml.h"
#include "objects/ClsStringArray.h"
#include "support/AnsiCodePage.h"
#include "support/Command.h"
#include "support/Mutations.h"
#include "support/OwnStack.h"
#include "support/Texts.h"
#include "xml/ClsXml.h"
#include "xml/tree/TreeNode.h"

namespace {

// name[attribute=value](children), with 'text' and `CDATA`.
std::string outline(const TreeNode& node) {
    StringBuffer content, name, value;
    node.copyDecodeContent(content);
    // Backticks mark CDATA, so a test can tell script text from ordinary text with the same
    // characters.
    const std::string quote = node.getCdata() ? "`" : "'", quoted = quote + content.getString() + quote;
    // A text node shows only its quoted content; other nodes show their name first, as in
    // doctype'html'.
    if (node.tagEquals("text")) return quoted;
    std::string text = node.getTag();
    for (int i = 0; node.getAttributePair(i, name, value); ++i)
        text += std::string("[") + name.getString() + "=" + value.getString() + "]";
    if (node.hasContent()) text += quoted;
    // The first child opens the bracket and the last one closes it, so a node without children
    // gets no brackets: "hr", but "p('a' 'b')".
    for (const TreeNode* child = node.getFirstChild(); child; child = child->getNextSibling())
        text += (child->getPrevSibling() ? " " : "(") + outline(*child) + (child->getNextSibling() ? "" : ")");
    return text;
}

// Parses as UTF-8 and cuts the root from the outline: "root(p('a'))" has 12 characters, and the 6
// from position 5 on are "p('a')". An empty tree is just "root" and has no brackets to cut.
std::string parsed(const std::string& html, const _zvHtmlParse& parser = {}) {
    LogNull log;
    TreeNode* const root = parser.parseHtml(html.c_str(), 65001, log);
    // Frees the tree on return, after the outline has copied what it needs.
    const TreeOwner owner(root);
    const std::string all = outline(*root);
    return all == "root" ? "" : all.substr(5, all.size() - 6);
}

// Missing end tags are inferred, and a td without a row gets a tr. Context matters: after <body> a
// second <p> closes the first, but without it the second nests. Formatting tags such as b vanish
// and their text merges. Others, such as kbd or button, stay as empty nodes with their text beside
// them. An end tag that matches nothing open is ignored.
TEST(HtmlParser, Nesting) {
    const char* const cases[][2] = {
        {"\xEF\xBB\xBFjunk <b>x</b><body><p>a<p>b</body>", "'junk x' body(p('a') p('b'))"},
        {"<head><title>t</title><body>a", "head(title('t')) body('a')"},
        {"<html><head><meta a><style >b</style\n><p>c", "html(head(meta[a=] style(`b`)) p('c'))"},
        {"<p>a<p>b", "p('a' p('b'))"},
        {"<table><td>x</table>y", "table(tr(td('x'))) 'y'"},
        {"<table><tr><td>a<div>b<td>c<tr><th>d</table>", "table(tr(td('a' div('b')) td('c')) tr(th('d')))"},
        {"<ul><li>a<li><p>b<li>c</ul>d", "ul(li('a') li(p('b')) li('c')) 'd'"},
        {"<ul><li>a<ol><li>b</li></ol></li><li>c</li></ul>", "ul(li('a' ol(li('b'))) li('c'))"},
        {"<body><dl><dt>a<dd>b<dt>c</dl>d", "body(dl(dt('a') dd('b') dt('c')) 'd')"},
        {"<form><select><option>a<option>b</select>c", "form(select(option('a') option('b')) 'c')"},
        {"<body><form><div>a</form></div>b</body>c", "body(form(div('a') 'b')) 'c'"},
        {"<div><span>x</div>y", "div(span('x') 'y')"},
        {"<body><div>x</body>y", "body(div('xy'))"},
        {"<a href=1>a <span>b<a href=2>c</a> d<p>e", "a[href=1]('a ' span('b')) a[href=2]('c') ' d' p('e')"},
        {"<title>a <a>b</title><textarea><a href=1>&lt;</textarea>c", "title('a <a>b') textarea('<a href=1><') 'c'"},
        {"<title>a<i>b<textarea>c", "title('ab' textarea('c'))"},
        {"<div></i></p><hr>a<button>b</button><div/>c", "div(hr 'a' button 'b' div 'c')"},
        {"<kbd>a</kbd> b<video>c</video><header>d", "kbd 'a b' video('c') header('d')"},
        {"<div><fieldset><legend>a<nobr>b</fieldset>c</div>d", "div(fieldset legend 'a' nobr 'bc') 'd'"},
        {"<picture><source a><img></picture><td><video><track></video>b",
         "picture(source[a=] img) td(video(track) 'b')"},
        {"<select><option>a<optgroup><option>b<optgroup><option>c</select>d",
         "select(option('a') optgroup option('b') optgroup option('c')) 'd'"},
        {"<table><caption>a<thead><tr><th>b<th>c<tbody><tr><td>d</table>e",
         "table(caption('a') thead(tr(th('b') th('c'))) tbody(tr(td('d')))) 'e'"},
        {"<ul><li>a<ol><li>b</ol><li>c<menu><li>d</menu></ul>e", "ul(li('a' ol(li('b'))) li('c' menu(li('d')))) 'e'"},
        {"<ul><li><table><td></ul></li><li>a</table>b", "ul(li(table(tr(td(li('a')))) 'b'))"},
        {"<dl><dt>a<dd>b<dl><dt>c<dd>d</dl>e<dt>f</dl>g", "dl(dt('a') dd('b' dl(dt('c') dd('d')) 'e') dt('f')) 'g'"},
    };
    for (const auto& c : cases) EXPECT_EQ(parsed(c[0]), c[1]);
}

// A "<" before a space is text. Names are made fit for XML: <5> becomes A5 and :b becomes _b. An
// unfinished tag swallows the rest of the page. Attribute values decode &amp; and numeric
// references but keep &copy;. The last case ends in two surrogates of three bytes each, which
// merge into one character.
TEST(HtmlParser, Markup) {
    const char* const cases[][2] = {
        {"a < 5", "'a < 5'"},
        {"<p>a < 5 and b > 3 <5>c", "p('a < 5 and b > 3 ' A5('c'))"},
        {"<b>bold</b> text<br>x", "'bold text x'"},
        {"<p>a<img src='open>b", "p('a')"},
        {"<A HREF = \"x>y\" href=z hidden :b='&amp;&#233;&copy;\r\n'>t",
         "a[href=x>y][hidden=][_b=&\xC3\xA9&copy; ]('t')"},
        {"<a href=/d/>t</a><a b=\"c\"\" 1=e\" />u", "a[href=/d/]('t') a[b=c][A1=e] 'u'"},
        {R"(<img a=\"b\" t="say \"hi\"" p="c:\d\">)", R"(img[a=b][t=say "hi"][p=c:\d])"},
        {"<script>if (a<b) x('&lt;');</SCRIPT >y", "script(`if (a<b) x('&lt;');`) 'y'"},
        {"<style> <!-- a --></style><pre> &lt;\n</pre>", "style`<!-- a -->` pre(` <\n`)"},
        {"<?xml version='1.0'?><!DOCTYPE html><!doctype html>", "doctype'html' doctype'<!doctype html'"},
        {"<!-- a>\nb --><!--><![if x]>t<![endif]--><!-- c>d",
         "comment`a>\nb` comment comment'[if x]>' 't' comment'[endif]' comment'c>' 'd'"},
        {"<p\x1C>\x01\xFF\xEF\xBF\xBF\xED\xA0\xBD\xED\xB8\x80", "p('\xEF\xBF\xBD\xF0\x9F\x98\x80')"},
    };
    for (const auto& c : cases) EXPECT_EQ(parsed(c[0]), c[1]);
}

TEST(HtmlParser, References) {
    // The second item is null where the text must come back unchanged. Here a number without its
    // semicolon still counts, so "&#67 D" gives "C D", and 146 is read as windows-1252, giving a
    // right quote. 1114112 is one past the last code point and stays as typed.
    const char* const cases[][2] = {
        {"caf&eacute; &euro;5 &lt;b&gt;&Aelig;&ensp;",
         "caf\xC3\xA9 \xE2\x82\xAC"
         "5 <b>\xC3\x86 "},
        {"&AMP;&amp &#;&#x;&#X41;&#0;&#1114112;&#55357;&", nullptr},
        {"&amp;lt;&amp;nbsp;", "&lt;&nbsp;"},
        {"&#65;&#x42;&#67 D&#x45 rest&#1;&#70", "ABC DE restF"},
        {"&hellip;&brvbar;&alpha;&rarr;&zwj;&#146;",
         "\xE2\x80\xA6\xC2\xA6\xCE\xB1\xE2\x86\x92\xE2\x80\x8D\xE2\x80\x99"},
        {"&#128512;&#55357;&#56832;", "\xF0\x9F\x98\x80\xF0\x9F\x98\x80"},
    };
    for (const auto& c : cases) EXPECT_EQ(parsed(c[0]), "'" + std::string(c[1] ? c[1] : c[0]) + "'");
}

TEST(HtmlParser, Settings) {
    _zvHtmlParse parser;
    // Nbsp steps through four settings from its default: a plain space, the character U+00A0,
    // nothing at all, and the reference kept as written.
    for (const char* expected : {"'a b'",
                                 "'a\xC2\xA0"
                                 "b'",
                                 "'ab'", "'a&nbsp;b'"}) {
        EXPECT_EQ(parsed("a&nbsp;b", parser), expected);
        parser.put_Nbsp(parser.get_Nbsp() + 1);
    }
    parser.undropTextFormattingTags();
    // Names are trimmed and match in either case, so " DIV" drops div. Asking to drop html has no
    // effect, and x-y goes only once put_DropCustomTags is on, as the second outline shows.
    for (const char* name : {" DIV", "comment", "html", "x-y"}) parser.dropTagType(name);
    const char* const html = "<html><b>a</b> b<!--c--><div> d</div><x-y>e";
    EXPECT_EQ(parsed(html, parser), "html(b('a') ' b d' x-y('e'))");
    parser.put_DropCustomTags(true);
    parser.undropTagType("div");
    EXPECT_EQ(parsed(html, parser), "html(b('a') ' b' div('d') 'e')");
}

class HtmlToXml : public testing::Test {
  protected:
    // The converter comes from createNewCls and is released through deleteSelf, not with delete.
    ~HtmlToXml() override { converter->deleteSelf(); }
    std::string xmlOf(const std::string& html) {
        XString xml;
        converter->put_HtmlUtf8(html.c_str());
        EXPECT_TRUE(converter->ToXml(xml));
        return xml.getUtf8();
    }
    ClsHtmlToXml* const converter = ClsHtmlToXml::createNewCls();
    const TempDir temp;
};

TEST_F(HtmlToXml, TheDeclaration) {
    EXPECT_EQ(xmlOf("<a href=y>x<a>z"),
              "<?xml version=\"1.0\" encoding=\"utf-8\"?>\r\n<root>\r\n    <a href=\"y\">\r\n        <text>x</text>\r\n"
              "    </a>\r\n    <text>z</text>\r\n</root>\r\n");
    const auto declared = [&](const std::string& charset) {
        const std::string xml = xmlOf("<meta charset='" + charset + "'>");
        // The text before the charset, <?xml version="1.0" encoding=", is 30 characters long; the
        // name runs from there to the closing quote.
        return xml.substr(30, xml.find("\"?>") - 30);
    };
    EXPECT_EQ(declared("KOI8-R"), "KOI8-R");
    const AnsiCodePage ansi(65001);  // which "a" stands for
    // Names that are unknown, or known but no real charset, such as base64, must not reach the
    // declaration.
    for (const char* name : {"no such", "a", "base64"}) EXPECT_EQ(declared(name), "utf-8");
    // An XmlCharset that is set wins over the charset the HTML declares.
    converter->put_XmlCharset(x("big5"));
    EXPECT_EQ(declared("KOI8-R"), "big5");
}

// But for the prefixes, which are declared where the HTML declares them.
TEST_F(HtmlToXml, OtherParsersReadIt) {
    // Names with leading, trailing or repeated colons aren't valid with namespaces, so the
    // converter has to alter them. Undeclared prefixes are filtered out of the complaints.
    for (const char* html : {"<p>w<o:p>x</o:p><o:p></o:p></p>", "<svg><use xlink:href=a xml:lang=de v-on:click=b>",
                             "<a :b=1 c:=2 d:e:f=3>", "<a b:1=c d::e=f>", "<:a></:a>"}) {
        const std::string xml = xmlOf(html);
        std::string complaints;
        // The exit status isn't checked, since grep reports failure when it finds no line, which
        // is the result wanted here.
        runCommand("xmllint --noout " + temp.write("a.xml", xml) + " 2>&1 | grep error | grep -v 'is not defined'",
                   &complaints);
        EXPECT_EQ(complaints, "") << xml;
    }
    EXPECT_NE(xmlOf("<o:p>a</o:p>").find("<o:p>"), std::string::npos);
    // "]]>" would end a CDATA section early, so the section has to stop after "]]" and leave the
    // ">" for what follows.
    EXPECT_NE(xmlOf("<pre>a &amp; b &lt;i&gt; ]]&gt;").find("<![CDATA[a & b <i> ]]"), std::string::npos);
}

// Long documents are written while they are read.
TEST_F(HtmlToXml, NothingIsLostOnTheWay) {
    static const char* const kPieces[] = {"<p>",   "</p>",   "<table><td>", "</table>",   "<ul><li>",
                                          "a ",    "<x/>b",  "</ul>",       "<!-- c -->", "<script>a<b</script>",
                                          "<div>", "</div>", "<text><i>",   "<pre> x"};
    // The fixed seed gives the same 20 documents in each run, so a failure can be repeated.
    std::minstd_rand random(5);
    for (int i = 0; i < 20; ++i) {
        std::string html;
        for (int n = 0; n < 3000; ++n) html += kPieces[random() / 7 % std::size(kPieces)];
        LogNull log;
        StringBuffer whole;
        TreeNode* const root = _zvHtmlParse().parseHtml(html.c_str(), 65001, log);
        const TreeOwner owner(root);
        // Builds the expected text from a complete tree. Version and encoding are set before
        // createXML, or the declaration would be missing from the comparison.
        ASSERT_TRUE(root->ensureDocVersion() && root->setDocEncoding("utf-8") && root->createXML(false, whole));
        ASSERT_EQ(xmlOf(html), whole.getString());
    }
}

// Bytes that aren't valid UTF-8 and have no usable declaration are read as windows-1252; utf-16,
// hex and cp037 count as unusable. The XML file keeps a single-byte charset, and characters it
// lacks become references: 80 under iso-8859-1 is the euro sign, written as &#8364;. Strings with
// zero bytes carry an explicit length, or they would end at the first zero.
TEST_F(HtmlToXml, BytesAndFiles) {
    const struct {
        std::string bytes;
        const char *xmlCharset, *asText, *inFile;
    } cases[] = {
        {"<p>\xE9&#8364;", "", "<p>\xC3\xA9&#8364;", "<text>\xE9&#8364;<"},
        {"<p>ü", "", "<p>ü", "<text>\xFC<"},
        {"<meta charset=iso-8859-1>\x80", "", "<meta charset=iso-8859-1>€", "<text>&#8364;<"},
        {"<meta charset=us-ascii>\x84", "", "<meta charset=us-ascii>„", "<text>&#8222;<"},
        {"<meta charset=koi8-r>\xF6", "", "<meta charset=koi8-r>\xD0\x96", "<text>\xF6<"},
        {"<meta charset=utf-16>\xE9", "", "<meta charset=utf-16>\xC3\xA9", "<text>\xE9<"},
        {"<meta charset=hex>\xE9", "", "<meta charset=hex>\xC3\xA9", "<text>\xE9<"},
        {"<meta charset=cp037>\xE9", "", "<meta charset=cp037>\xC3\xA9", "<text>\xE9<"},
        {"\xEF\xBB\xBF<pre>\xD0\x96", "", "<pre>\xD0\x96", "<text>&#1046;<"},
        {std::string("<p>long enough to be no UTF-16\0b", 32), "", "<p>long enough to be no UTF-16 b", "16 b<"},
        {std::string("<\0p\0>\0a\0b\0\xE9\0", 12), "utf-8", "<p>ab\xC3\xA9", "<text>ab\xC3\xA9<"},
        {"<p>\xE9", "utf-8", "<p>\xC3\xA9", "<text>\xC3\xA9<"},  // the charset is still set
    };
    // The order of the cases matters. Nothing here sets XmlCharset, but the UTF-16 input changes
    // it to utf-8, and that stays on the converter for the last case, whose output is therefore
    // UTF-8 too.
    for (const auto& c : cases) {
        XString text;
        const XString in = x(temp.write("in", c.bytes));
        EXPECT_TRUE(converter->SetHtmlFromFile(in));
        converter->get_Html(text);
        EXPECT_STREQ(text.getUtf8(), c.asText);
        EXPECT_TRUE(converter->ConvertFile(in, x(temp.path("out"))));
        EXPECT_NE(TempDir::read(temp.path("out")).find(c.inFile), std::string::npos) << TempDir::read(temp.path("out"));
        converter->get_XmlCharset(text);
        EXPECT_STREQ(text.getUtf8(), c.xmlCharset);
    }
    EXPECT_FALSE(converter->ConvertFile(x(temp.path("missing")), x(temp.path("out"))));
    // "in" is left from the loop and can be read, so it is the output path, a directory, that
    // makes this fail.
    EXPECT_FALSE(converter->ConvertFile(x(temp.path("in")), x(temp.dir())));
}

TEST_F(HtmlToXml, LinksAndForms) {
    _clsOwner owner;
    ClsXml* const tree = ClsXml::createNewCls();
    // The owner releases the tree when the test ends, also when an ASSERT returns early.
    owner.m_object = tree;
    ASSERT_TRUE(tree->LoadXml(x(xmlOf(
        "<area href=m><a href='%68ttp://x.y '><img alt=Home>Go\n on</a><a name=n>no</a><form name=f action=go>"
        "<input type=text name=i><input type=submit><select name=s><option value=1> One\n two</select></form>"))));
    // Only an <a> with an href counts, so the area and the named anchor give no entry.
    ClsStringArray urls, texts;
    XString list;
    EXPECT_TRUE(ClsHtmlToXml::GetLinks(*tree, urls, texts));
    ASSERT_EQ(urls.get_Count(), 2);
    ASSERT_EQ(texts.get_Count(), 2);
    StringBuffer first, forms;
    urls.getToSbUtf8(0, first);
    // getToSbUtf8 appends, which puts address and text into one buffer. The link text is in lower
    // case, its line break is a space, and the image's alt text comes last although the image came
    // first.
    texts.getToSbUtf8(0, first);
    EXPECT_STREQ(first.getString(), "http://x.ygo on home");
    // The number of dashes shows the depth: 2 for a form, 4 for its fields, 6 for options. The
    // submit button is left out, and a missing value gives an empty "Value:" line.
    EXPECT_TRUE(ClsHtmlToXml::GetForms(*tree, forms));
    EXPECT_STREQ(forms.getString(),
                 "--form\nName:f\nAction:go\n----input\nType:text\nName:i\nValue:\n----select\nName:s\n"
                 "------option\nValue:1\nText:One two\n");
}

TEST_F(HtmlToXml, PeerXmllintAcceptsWhatComesOfDamagedHtml) {
    const std::string html =
        "<!DOCTYPE x><html><script>a]]>b</script><!-- ]]>&\n --><table a=1 A='2' b!\xC2\xA0=\"&#2;&#xFFFE;<\"><td>"
        "<ul><li>\xC3\xA9&#8364;]]><\xC3\x97\xC3\xA9><pre>]]>&x</pre></ul></table><-.><?p?><form><dl><dd><option>";
    std::string all = "<all>";
    ClsHtmlToText renderer;
    renderer.put_RightMargin(7);
    // Every damaged variant must convert to XML and to text. The XML results are gathered under
    // one root element, so xmllint runs once instead of once per variant.
    Mutations(2000).of({html}, [&](const std::string& damaged) {
        const std::string xml = xmlOf(damaged);
        // An XML declaration may stand only at the very start of a document, so each result is cut
        // back to its root element.
        all += xml.substr(xml.find("<root"));
        XString text;
        EXPECT_TRUE(renderer.ToText(x(damaged), text));
    });
    std::string printed;
    EXPECT_EQ(runCommand("xmllint --noout " + temp.write("all.xml", all + "</all>"), &printed), 0)
        << printed.substr(0, 2000);
}

// Each would take hours, or the whole stack, in a parser that searches again or recurses.
TEST(SlowHtml, HostilePages) {
    // Each pair is an opening and a piece repeated 200000 times after it, giving deep nesting,
    // stray end tags, or constructs that never close.
    const char* const cases[][2] = {{"<p>", "<!-- >"},
                                    {"<p>", "<div>x"},
                                    {"<table>", "<td><x-y></tr>"},
                                    {"<p>", "</div></li>"},
                                    {"<p>", "a&nbsp;&nbsp;<img>"},
                                    {"<p>", "<a href=x>y</a>"},
                                    {"<script>a", "<b"},
                                    {"<p ", "a='\\' "},
                                    {"<p>", "<1&#1"},
                                    {"<body><dd>", "<dl></x><x>"},
                                    {"<p>", "<ul><li>x"},
                                    {"<p>", "<hr>"},
                                    {"<p>", "<meta '>"},
                                    {"<p>", "<b>x</b>"}};
    for (const auto& c : cases) {
        std::string html = c[0];
        for (int i = 0; i < 200000; ++i) html += c[1];
        // The converters are created inside the call, so their parsing and destruction run on that
        // stack as well.
        runOnOwnStack([&] {
            ClsHtmlToXml toXml;
            ClsHtmlToText toText;
            XString out;
            toXml.put_Html(x(html + ">"));
            EXPECT_TRUE(toXml.ToXml(out)) << c[1];
            // 0 means no wrapping, and INT32_MAX checks that arithmetic on the margin doesn't
            // overflow.
            for (const int margin : {0, 80, INT32_MAX}) {
                toText.put_RightMargin(margin);
                EXPECT_TRUE(toText.ToText(x(html + ">"), out)) << c[1];
                // Bounds the growth of the output. At margin 80 an <hr> of 4 bytes becomes about
                // 82, some 20 times its size, which passes; a rule as wide as INT32_MAX, or an
                // indent that grew by 4 through 200000 list levels, would not.
                EXPECT_LT(out.getUtf8Sb().getSize(), 100 * html.size()) << c[1];
            }
        });
    }
}

}  // namespace
