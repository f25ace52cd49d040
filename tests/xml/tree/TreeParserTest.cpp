/*
 * Parses short and often broken XML, writes it back and compares the text, which pins down what
 * the parser makes of each input. The first test runs its table twice, under the default options
 * and under kKeepSpace, so one row shows both treatments of white space. The second leaves the
 * judgement to xmllint: it and this parser read the same files, and their canonical forms must
 * agree. Both go through Document and written().
 */
#include <gtest/gtest.h>

#include "support/Command.h"
#include "support/TempDir.h"
#include "Xml.h"

namespace {

constexpr TreeNode::ParseOptions kKeepSpace{false, false, false};

TEST(TreeParser, TakesWhatItCan) {
    const struct {
        const char* text;
        const char* trimmed;
        const char* kept = nullptr;  // white space kept; null: the same
    } cases[] = {
        {"<a>x<b/>y</a>", "<a>x y<b/></a>"},
        {"<a> x <b/> y </a>", "<a>x y<b/></a>", "<a>x  y<b/></a>"},
        {"<a>  </a>", "<a/>", "<a>  </a>"},
        {"<a>\n  <b/>\n</a>", "<a><b/></a>"},
        {"<a> &#233;&amp;&x; </a>", "<a>&#233;&amp;&x;</a>", "<a> &#233;&amp;&x; </a>"},
        // A comment doesn't separate words, white space does.
        {"<a>1<!----><?p?>00</a>", "<?p?>\n<a>100</a>"},
        {"<a>1 <!-- -->00</a>", "<a>1 00</a>"},
        {"<a>1<!-- --> 00</a>", "<a>1 00</a>"},
        {"<a>1<!-- --> <!-- -->00</a>", "<a>1 00</a>"},
        // Text beside a CDATA section belongs to it.
        {"<a><![CDATA[1<2]]>tail</a>", "<a><![CDATA[1<2tail]]></a>"},
        {"<a>x &lt;&#65;<![CDATA[&lt;]]> &gt;</a>", "<a><![CDATA[x <A&lt; >]]></a>"},
        {"<a>\n<![CDATA[1]]>\n<![CDATA[2]]>\n</a>", "<a><![CDATA[12]]></a>"},
        {"<a><![CDATA[x]]]]><![CDATA[>y]]></a>", "<a><![CDATA[x]]]]><![CDATA[>y]]></a>"},
        {"<a>x <![CDATA[y]]></a>", "<a><![CDATA[x y]]></a>"},
        // Attributes
        {R"(<a t="&lt;&amp;lt;&#233;&#x41;&#0;&x;"/>)",
         "<a t=\"&lt;&amp;lt;\xC3\xA9"
         "A&amp;#0;&amp;x;\"/>"},
        {"<a b=c d='e'>", "<a b=\"c d=\" e=\"\"/>"},
        {"<a b='1' c 1x=\"'\" -y = '2' b='3'/>", R"(<a b="1" c="" A1x="&apos;" A-y="2" b="3"/>)"},
        // Tags
        {"<a><b></a></b>", "<a><b/></a>"},
        {"<a><b></a <c></b></a>x", "<a><b/><c/></a>"},
        {"< a (b)/>", "<a b=\"\"/>"},
        {"<a#b?c><b/>x</a>", "<abc>x<b/></abc>"},
        {"<a><1b c='1'>x</1b></a>", "<a><1b c=\"1\">x</1b></a>"},
        // A "<" or "&" that begins nothing is text.
        {"<b>1 < 2</b>", "<b>1 &lt; 2</b>"},
        {"<b>1<2 & 3 &4; &&#5;<>=<c/> <- d<</b>", "<b>1&lt;2 &amp; 3 &amp;4; &amp;&#5;&lt;>= &lt;- d&lt;<c/></b>"},
        {"<b><![CDATA[1]]> < 2</b>", "<b><![CDATA[1 < 2]]></b>"},
        {"<b>]]>a]]]>&]]>]]</b>", "<b>]]&gt;a]]]&gt;&amp;]]&gt;]]</b>"},
        {"<a>x", "<a>x</a>"},
        {"<r>  ", "<r/>"},
        {"<r><a", "<r/>"},
        {"<r><a b='", "<r><a b=\"\"/></r>"},
        {"<r><![CDATA[x", "<r><![CDATA[x]]></r>"},
        {"<r>x<!-- ", "<r>x</r>"},
        {"<r>x<?p", "<r>xp</r>"},
        {"hello", "<empty/>"},
        {"<!-- <a/>", "<empty/>"},
        {"<?xml-stylesheet t='a>b'?><r/>", "<?xml-stylesheet t='a>b'?>\r\n<r/>"},
        {"<?xml-stylesheet t><r/><?p?>", "<?xml-stylesheet t>\r\n<r/>"},
        {"<!DOCTYPE r [<!ENTITY a '<b>'>]><r/>", "<!DOCTYPE r [<!ENTITY a '<b>'>]>\n<r/>"},
    };
    // In the second row both texts move in front of b, and the options decide what lies between
    // them: one space by default, two with kKeepSpace. A row whose kept is null must come out the
    // same both ways.
    for (const auto& c : cases) {
        EXPECT_EQ(written(Document(c.text)), c.trimmed) << c.text;
        EXPECT_EQ(written(Document(c.text, kKeepSpace)), c.kept ? c.kept : c.trimmed) << c.text;
    }
    // Empty input gives no tree at all, whereas "hello" above still gives a root named empty.
    EXPECT_EQ(TreeNode::customParseString(StringBuffer(), {}), nullptr);
}

TEST(TreeParser, ReadsWhatXmllintReads) {
    TempDir dir;
    for (const char* name : {"saml", "soap"}) {
        std::string path = std::string(TEST_DATA_DIR "/xml/") + name + ".xml";
        Document doc(TempDir::read(path), kKeepSpace);
        std::string expected;
        // The reference must exist before anything is compared, so a failure here ends the test.
        // Canonical form evens out quotes and attribute order, and --noblanks drops indentation
        // that the non-compact writing may add.
        ASSERT_EQ(runCommand("xmllint --nonet --noblanks --c14n '" + path + "'", &expected), 0);
        for (bool compact : {true, false}) {
            std::string ours = dir.write("ours.xml", written(doc.root(), compact)), found;
            EXPECT_EQ(runCommand("xmllint --nonet --noblanks --c14n " + ours, &found), 0);
            // A bare comparison prints only the name on failure, not two whole documents.
            EXPECT_TRUE(found == expected) << name;
        }
    }
}

}  // namespace
