/*
 * HTML snippets go through ClsHtmlToText, and the plain text that comes out is compared for
 * wrapping, indentation, links and references. One converter serves a whole test, so margin and
 * switches persist from call to call until set again. The last test compares the words with those
 * of w3m, which must be installed.
 */
#include <gtest/gtest.h>

#include <iterator>
#include <sstream>
#include <string>
#include <vector>

#include "html/ClsHtmlToText.h"
#include "support/Command.h"
#include "support/TempDir.h"

namespace {

// The framework builds a new fixture for each test, so a setting such as DecodeHtmlEntities
// doesn't leak into the next one.
class HtmlToText : public testing::Test {
  protected:
    // With "|" for the line ends.
    std::string textOf(const std::string& html) {
        XString text("old");
        EXPECT_TRUE(converter.ToText(XString(html.c_str()), text));
        // Only CR LF becomes "|", so a lone line feed in the output would show up as a mismatch.
        text.replaceAllOccurancesUtf8("\r\n", "|", false);
        return text.getUtf8();
    }
    ClsHtmlToText converter;
};

// Lines break at spaces, and a word may pass the margin by one character: at margin 10 the long
// word splits after 11 letters. The é case counts characters, not bytes: 5 of them at margin 4.
// Addresses are never split in these cases. Each list level indents by 4, so at margin 8 a rule in
// a list item has 4 dashes.
TEST_F(HtmlToText, Layout) {
    const struct {
        int margin;
        const char *html, *text;
    } cases[] = {
        {80, "", ""},
        {80, "Hello\n  <b>wor</b>ld <x-y>x</x-y>y", "Hello world x y"},
        {80, " < 5 <i>a</i>", "< 5 a"},
        {80, "a < b and <i>c</i> > d", "a < b and c > d"},
        {80, "<head><title>T</title><body>a<script>s</script >b", "a b"},
        {80, "<head><title>T</title><main>a</main>", "a"},
        {80, "Donau<wbr>dampf<!--c-->schiff <code>a</code> <kbd>b</kbd>, <st1:city>c</st1:city>.",
         "Donaudampfschiff a b, c."},
        {80, "<center>a</center><center>b</center><nobr>c</nobr>", "a b c"},
        {80, "<svg><text>a</text><text>b</text></svg>", "a b"},
        {10, "aaaa bbbb cccc", "aaaa bbbb|cccc"},
        {10, "abcdefghijklmnop", "abcdefghijk|lmnop"},
        {10, "see https://example.org/a?b=c, too", "see|https://example.org/a?b=c,|too"},
        {10, "aa<img>bb<img>cccc dddd<img>eeeeeeee", "aa bb cccc|dddd|eeeeeeee"},
        {4, "\xC3\xA9\xC3\xA9\xC3\xA9\xC3\xA9\xC3\xA9\xC3\xA9", "\xC3\xA9\xC3\xA9\xC3\xA9\xC3\xA9\xC3\xA9|\xC3\xA9"},
        {10, "<li>aaa bbb ccc ddd", "|    aaa|    bbb ccc|    ddd|"},
        {80, "<p>One</p><header>Two</header>", "||One||Two||"},
        {80, "<head><title>t</title></head><script>s</script><style>s</style><!--c-->a <br>b<div>c</div>", "a|b|c|"},
        {80, "<ul><li>a<ul><li>b</li></ul></li></ul><blockquote>q</blockquote>", "|    a|        b||    q||"},
        {80, "<table><tr><th>a</th><td>b</td></tr><tr><td>c</td></tr></table>", "a|b||c||"},
        {80, "a&nbsp;&nbsp;&nbsp;b", "a   b"},
        {0, "a&nbsp;&nbsp;b&nbsp;<img>c", "a b c"},  // the line is tidied again
        {8, "a<hr><li><hr>", "a|--------|    ----|"},
        {80, "<div><pre>\na  b\r\nc</pre></div>", "|a  b|c|"},
        {80, "<li><pre>a\r\n  b\n</pre>", "|    a|      b|"},
        {80, "x<pre>a\n<code>\n  b</code></pre>\ny <pre>c</pre><pre>d</pre>", "x|a||  b|y|c|d"},
        {80, "<pre><code>  a\n  b", "  a|  b"},
    };
    for (const auto& c : cases) {
        converter.put_RightMargin(c.margin);
        EXPECT_EQ(textOf(c.html), c.text) << c.html;
    }
    // Margin 0 turns wrapping off and so gives a rule no width; it is drawn with 80 dashes.
    converter.put_RightMargin(0);
    EXPECT_EQ(textOf("<hr>"), "|" + std::string(80, '-') + "|");
}

// The address follows the link text in angle brackets, but is left out if suppressed or equal to
// the text. That comparison comes after decoding and ignores "mailto:". An address too long for
// the line moves to the next one whole and keeps the comma that follows it, while Japanese letters
// may be parted without a space.
TEST_F(HtmlToText, Links) {
    const struct {
        int margin;
        bool suppress;
        const char *html, *text;
    } cases[] = {
        {80, false, "<p>see <A HREF=u>this</a>, too", "see this|<u>, too||"},
        {0, false, "see <a href=' u\n'>this</a> too", "see this <u> too"},
        {0, true, "(<a href=u>this</a>) <a href=v>that </a>one", "(this) that one"},
        {0, false, "to <a href='mailto:a@b.c'> a@b.c </a>", "to a@b.c"},
        {0, false, "<a href='?a&b&amp;copy;'>?a&amp;b&amp;copy;</a>", "?a&b&copy;"},
        {5, false, "<a href='longer/than that'>x</a>, y z", "x|<longer/than that>,|y z"},
        {5, false, "<a href=longer>x</a>\xE3\x81\x82\xE3\x81\x82", "x|<longer>\xE3\x81\x82|\xE3\x81\x82"},
    };
    for (const auto& c : cases) {
        converter.put_RightMargin(c.margin);
        converter.put_SuppressLinks(c.suppress);
        EXPECT_EQ(textOf(c.html), c.text) << c.html;
    }
}

// Decoding twice would turn "&amp;lt;" into "<" rather than "&lt;". With the switch off, &eacute;
// and &#65; in the pre block stay as typed, though &amp; and &lt; are still decoded.
TEST_F(HtmlToText, ReferencesAreDecodedOnce) {
    const char* const html = "&amp;lt;&#38;nbsp;&apos;&hellip;<pre>&amp;lt;&lt;&eacute;&#65;</pre>";
    EXPECT_EQ(textOf(html),
              "&lt;&nbsp;'\xE2\x80\xA6|&lt;<\xC3\xA9"
              "A");
    converter.put_DecodeHtmlEntities(false);
    EXPECT_EQ(textOf(html), "&lt;&nbsp;'\xE2\x80\xA6|&lt;<&eacute;&#65;");
}

TEST_F(HtmlToText, DeepTables) {
    std::string html;
    // 600 tables are opened and none closed. The blank lines around them must collapse into one
    // instead of growing with the depth.
    for (int i = 0; i < 600; ++i) html += "<table><tr><td>";
    EXPECT_EQ(textOf(html + "a<div>b</div>"), "||a|b||");
}

TEST_F(HtmlToText, PeerW3mReadsTheSameWords) {
    const std::string html =
        "<html><head><title>t</title><script>if (a<b) no()</script></head><body><h1>Caf&eacute; &amp; more</h1>"
        "<p>one <a href=u>two</a> <em>three</em>, a < 5<br>four<![if x]> five<![endif]><!-- <p>no "
        "--><dl><dt>six<dd>seven</dl>"
        "<table><tr><td>eight<td>nine</table><pre>ten\n &lt;eleven&gt;</pre></body></html>";
    const TempDir temp;
    std::string theirs;
    // HOME points to the temporary directory, so settings in the user's own home can't alter what
    // w3m prints.
    ASSERT_EQ(
        runCommand("HOME=" + temp.dir() + " w3m -dump -O utf-8 -T text/html " + temp.write("page", html), &theirs), 0);
    XString ours;
    converter.put_SuppressLinks(true);
    EXPECT_TRUE(converter.ToText(XString(html.c_str()), ours));
    // Splits at white space, because the two programs lay out lines differently and only the words
    // and their order have to agree.
    const auto words = [](const std::string& text) {
        std::istringstream in(text);
        return std::vector<std::string>(std::istream_iterator<std::string>(in), {});
    };
    EXPECT_EQ(words(ours.getUtf8()), words(theirs));
}

}  // namespace
