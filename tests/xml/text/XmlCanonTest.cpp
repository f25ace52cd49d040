/*
 * Checks the canonical form that XmlCanon writes, under the inclusive, inclusive 1.1 and exclusive
 * methods. Each test goes through canonical, which reduces a run to one string, with "(failed)"
 * for a refusal, so that outputs and refusals can share a table. check runs a case twice, with
 * m_formerForm off and then on. Sample files are compared with the output of xmllint, short texts
 * with expectations written out here, and the last tests feed in huge and randomly damaged input.
 */
#include <gtest/gtest.h>

#include "core/log/LogNull.h"
#include "core/strings/StringBuffer.h"
#include "support/Command.h"
#include "support/Mutations.h"
#include "support/TempDir.h"
#include "xml/text/XmlCanon.h"

using namespace std::string_literals;

namespace {

// A null id asks for the whole document, an empty or blank one for the first element from offset
// on, and another one for the elements whose ID attribute has that value.
std::string canonical(const std::string& text, XmlCanon& canon, const char* id = nullptr, unsigned int offset = 0) {
    StringBuffer xml, out;
    // The length is passed along because damaged texts can hold zero bytes, where a plain C string
    // would end.
    xml.appendN(text.data(), static_cast<unsigned int>(text.size()));
    LogNull log;
    return canon.xmlCanonicalize(xml, id, offset, out, log) ? out.getString() : "(failed)";
}

TEST(XmlCanon, AgreesWithXmllint) {
    const struct {
        XmlCanon::Method method;
        const char* option;
    } methods[] = {
        {XmlCanon::kInclusive, "--c14n"}, {XmlCanon::kInclusive11, "--c14n11"}, {XmlCanon::kExclusive, "--exc-c14n"}};
    for (const char* name : {"saml", "soap", "invoice", "lines"}) {
        std::string path = std::string(TEST_DATA_DIR "/xml/") + name + ".xml";
        for (const auto& method : methods) {
            XmlCanon canon;
            canon.m_method = method.method;
            // The xmllint options used here keep comments, so ours must keep them too.
            canon.m_withComments = true;
            std::string expected;
            // Canonical form has entities replaced and the DTD's default attributes added, which
            // xmllint does only when told to with --noent and --dtdattr. The assertion stops the
            // test if the command fails, as there would be nothing to compare with.
            ASSERT_EQ(runCommand("xmllint --nonet --noent --dtdattr " + std::string(method.option) + " '" + path + "'",
                                 &expected),
                      0);
            EXPECT_TRUE(canonical(TempDir::read(path), canon) == expected) << name << " " << method.option;
        }
    }
}

// One input with its output while m_formerForm is off (expected) and while it is on (former).
struct Case {
    const char* text;
    const char* expected;
    const char* former = nullptr;  // null: the same
};

// The canon must come in with m_formerForm off. It is set back at the end, so one object can serve
// a row of cases while its other settings stay as the caller left them.
void check(XmlCanon& canon, const Case& c, const char* id = nullptr, unsigned int offset = 0) {
    EXPECT_EQ(canonical(c.text, canon, id, offset), c.expected) << c.text;
    canon.m_formerForm = true;
    EXPECT_EQ(canonical(c.text, canon, id, offset), c.former ? c.former : c.expected) << c.text;
    canon.m_formerForm = false;
}

TEST(XmlCanon, Inclusive) {
    XmlCanon canon;
    canon.m_method = XmlCanon::kInclusive;
    // The first row loses its byte order mark, declaration and comment, has its attributes sorted
    // and gets an end tag for the empty element. In the attribute row, the line break \r\n counts
    // as one character, so it and the plain tab become two spaces, while the tab written as &#9;
    // stays a reference. The former form writes \r, \n and the plain tab as references instead.
    const Case cases[] = {
        {"\xEF\xBB\xBF<?xml version='1.0'?> <?pi  x?>\n<a b='1' a='2'/>\n<!-- c -->\n",
         "<?pi x?>\n<a a=\"2\" b=\"1\"></a>"},
        {"<a>x\r\ny&#13;&#60;&apos;&quot;></a >", "<a>x\ny&#xD;&lt;'\"&gt;</a>", "<a>x\ny&#xD;&lt;'\"&gt;</a >"},
        {"<a b=\"'\r\n\t&#9;&gt;\"/>", "<a b=\"'  &#x9;>\"></a>", "<a b=\"'&#xD;&#xA;&#x9;&#x9;>\"></a>"},
        {"<a><![CDATA[<&>\r\n]]>]]></a>", "<a>&lt;&amp;&gt;\n]]&gt;</a>"},
        // It may vanish only where no word is cut in two.
        {"<a>\r<b>1\r</b>x\r y</a>", "<a>\n<b>1\n</b>x\n y</a>", "<a><b>1</b>x y</a>"},
        {"<a>1\r\r00</a>", "<a>1\n\n00</a>", "(failed)"},
        {"<a>1<!---->\r00</a>", "<a>1\n00</a>", "(failed)"},
        {"<a>1\r<!---->00</a>", "<a>1\n00</a>", "(failed)"},
        {"<a\rb='1'/>", "<a b=\"1\"></a>"},
        {"<!DOCTYPE a [<!ENTITY e \"y\r\nz\">]><a b='&e;'>&e;</a>", "<a b=\"y z\">y\nz</a>",
         "<a b=\"y&#xA;z\">y\nz</a>"},
        // Attributes go by their namespaces.
        {"<e xmlns:z='urn:a' xmlns:b='urn:b' z:x='1' b:y='2'/>",
         "<e xmlns:b=\"urn:b\" xmlns:z=\"urn:a\" z:x=\"1\" b:y=\"2\"></e>"},
        {"<e xmlns='z' xmlns:b='a' x='1' b:y='2'/>", "<e xmlns=\"z\" xmlns:b=\"a\" x=\"1\" b:y=\"2\"></e>",
         "<e xmlns=\"z\" xmlns:b=\"a\" b:y=\"2\" x=\"1\"></e>"},
        {"<e xmlns=''><f xmlns=''/></e>", "<e><f></f></e>", "<e xmlns=\"\"><f></f></e>"},
        {"<e xmlns:p='a&amp;b'><f xmlns:p='a&#38;b'/></e>", "<e xmlns:p=\"a&amp;b\"><f></f></e>",
         "<e xmlns:p=\"a&amp;b\"><f xmlns:p=\"a&amp;b\"></f></e>"},
        // A document inside another
        {"<a><?xml version='1.0'?>\r\n<b/>x</a>", "<a><b></b>x</a>"},
        // The DTD
        {"<!DOCTYPE a SYSTEM 'x>' [<!ENTITY f \"z\"><!ENTITY e 'x&f;y'><!-- ]> --><!ATTLIST a d (u|v) 'u' xmlns:p "
         "CDATA 'p'>]><a b='&e;'>&e;&f;</a>",
         "<a xmlns:p=\"p\" b=\"xzy\" d=\"u\">xzyz</a>"},
        {"<!DOCTYPE a [<!ATTLIST a i ID #IMPLIED>]><a i=' x&#32;  y '/>", "<a i=\"x y\"></a>"},
        // A signature has to cover what other readers see: the first declaration, and markup that references make up.
        {"<!DOCTYPE a[<!ENTITY e 'x'><!ENTITY e 'y'><!ATTLIST a b CDATA ' 1'><!ATTLIST a b ID '2'>]><a>&e;</a>",
         "<a b=\" 1\">x</a>"},
        {"<!DOCTYPE a [<!ENTITY e '&#60;b/>&#38;#60;&#13;'>]><a>&e;</a>", "<a><b></b>&lt;&#xD;</a>"},
        {"<!DOCTYPE a [<!ENTITY % p \"<!ENTITY e 'x'>\"> %p; <!ENTITY e 'y'>]><a>&e;</a>", "(failed)"},
        {"<!DOCTYPE a [<!ENTITY e SYSTEM 'x'><!ENTITY e 'y'>]><a>&e;</a>", "(failed)"},
        {"no markup", ""},
        // What another reader would take differently, or not at all
        {"<a>&x;</a>", "(failed)"},
        {"<a b='x&x;'/>", "(failed)"},
        {"<a>& <b>;</b></a>", "(failed)"},
        {"<a>&#0;</a>", "(failed)"},
        {"<a>&#1114112;</a>", "(failed)"},
        {"<a>&#x1G;</a>", "(failed)"},
        {"<a <b='1'/>", "(failed)"},
        {"<a><b></b>", "(failed)"},
        {"<a/><!x>", "(failed)"},
        {"<!DOCTYPE a [<!ENTITY e '&f;'><!ENTITY f '&e;'>]><a>&e;</a>", "(failed)"},
        {"<!DOCTYPE a [<!ENTITY e '<b>'>]><a>&e;</b></a>", "(failed)"},
        {"<!DOCTYPE a [<!ENTITY e '</a>'>]><a>&e;", "(failed)"},
    };
    // Character references in an entity's value are resolved when it is declared, the rest when it
    // is used. So '&#60;b/>&#38;#60;&#13;' is kept as <b/>&#60; and a carriage return. On use the
    // first part is markup, giving <b></b>, but &#60; is only text, giving &lt;.
    for (const Case& c : cases) check(canon, c);
    // With this flag attributes go by their written names, so b:y comes before z:x although urn:b
    // sorts after urn:a. No former text is given, so both forms must agree.
    canon.m_attrSortingBug = true;
    check(canon, {"<e xmlns:z='urn:a' xmlns:b='urn:b' z:x='1' b:y='2'/>",
                  "<e xmlns:b=\"urn:b\" xmlns:z=\"urn:a\" b:y=\"2\" z:x=\"1\"></e>"});
}

// The method is not set here, so these cases also pin down that exclusive is the default. Under it
// a declaration is written where its prefix is used: r does not use a, so both children carry it.
TEST(XmlCanon, Exclusive) {
    XmlCanon canon;
    check(canon, {"<r xmlns:a='u'><a:x/><a:y/></r>", "<r><a:x xmlns:a=\"u\"></a:x><a:y xmlns:a=\"u\"></a:y></r>"});
    // The nearest declaration counts, not the nearest that was written.
    check(canon, {"<a:r xmlns:a='u'><b xmlns:a='v'><a:x/></b></a:r>",
                  "<a:r xmlns:a=\"u\"><b><a:x xmlns:a=\"v\"></a:x></b></a:r>"});
    // p:a has a prefix and so does not need xmlns=''. Its child b has none, and the nearest
    // default written around it is 'u', so the empty declaration has to appear on b.
    check(canon, {"<r xmlns='u'><p:a xmlns='' xmlns:p='v'><b/></p:a></r>",
                  "<r xmlns=\"u\"><p:a xmlns:p=\"v\"><b xmlns=\"\"></b></p:a></r>"});
    // Nothing around e declares a default namespace, so there is nothing to undo; the former form
    // writes the empty declaration all the same.
    check(canon, {"<e xmlns=''/>", "<e></e>", "<e xmlns=\"\"></e>"});
    check(canon, {"<p:e xmlns='' xmlns:p='u'/>", "<p:e xmlns:p=\"u\"></p:e>"});
    // From here on the settings pile up on the same canon. A listed prefix is treated as the
    // inclusive method would: i is written on r, which does not use it, while the unlisted j is
    // left out.
    canon.m_inclusivePrefixes.appendString("i");
    check(canon, {"<r xmlns:i='u' xmlns:j='v'><i:x/></r>", "<r xmlns:i=\"u\"><i:x></i:x></r>"});
    // "#default" stands for the default namespace in the prefix list. The former form pays no heed
    // to it.
    canon.m_inclusivePrefixes.appendString("#default");
    check(canon,
          {"<i:r xmlns:i='u' xmlns='v'/>", "<i:r xmlns=\"v\" xmlns:i=\"u\"></i:r>", "<i:r xmlns:i=\"u\"></i:r>"});
    // Now the list no longer brings declarations forward, and xmlns:i is back on i:x, where it is
    // used.
    canon.m_emitNsDecls = false;
    check(canon, {"<r xmlns:i='u'><i:x/></r>", "<r><i:x xmlns:i=\"u\"></i:x></r>"});
}

TEST(XmlCanon, SelectsElements) {
    // The text has two elements with the ID 1, one of them through a prefixed attribute, and
    // AssertionID counts as an ID as well. The <!x> near the end makes the document as a whole
    // fail, but not the elements selected before it.
    const std::string text =
        "<r xmlns:a='u' xmlns:b='v' xmlns:c='w'><a:x b:ID='1'><y/></a:x>&#65;<z AssertionID='2'/><z ID='1'/><!x></r>";
    const char* xExclusive = "<a:x xmlns:a=\"u\" xmlns:b=\"v\" b:ID=\"1\"><y></y></a:x>";
    XmlCanon canon;
    auto offset = static_cast<unsigned int>(text.find("<a:x"));
    EXPECT_EQ(canonical(text, canon, " ", offset), xExclusive);
    // Three characters earlier is still inside the start tag of r, so the next element to begin is
    // a:x again.
    EXPECT_EQ(canonical(text, canon, "", offset - 3), xExclusive);
    // The offset lies beyond the end of the text.
    EXPECT_EQ(canonical(text, canon, "", 500), "(failed)");
    EXPECT_EQ(canonical(text, canon, "2"), "<z AssertionID=\"2\"></z>");
    EXPECT_EQ(canonical(text, canon, "3"), "(failed)");
    EXPECT_EQ(canonical(text, canon), "(failed)");
    // Each gets what is declared around it.
    canon.m_method = XmlCanon::kInclusive;
    // Both elements with this ID are written, one after the other, in document order.
    EXPECT_EQ(canonical(text, canon, "1"),
              "<a:x xmlns:a=\"u\" xmlns:b=\"v\" xmlns:c=\"w\" b:ID=\"1\"><y></y></a:x>"
              "<z xmlns:a=\"u\" xmlns:b=\"v\" xmlns:c=\"w\" ID=\"1\"></z>");
    // An undeclared entity inside the selected element is still refused.
    EXPECT_EQ(canonical("<r><x id='1'>&e;</x></r>", canon, "1"), "(failed)");

    // In this mode elements are picked by their number among those with authenticate='true', not
    // by the id, which matches nothing here. The x with 'false' gets no number, so y is 1, z is 2
    // and 3 does not exist.
    canon.m_authenticateMode = true;
    // An element inside another has a number of its own.
    const char* const expected[] = {"<x authenticate=\"true\"></x>",
                                    "<y authenticate=\"true\"><z authenticate=\"true\"></z></y>",
                                    "<z authenticate=\"true\"></z>", "(failed)"};
    for (int i = 0; i < 4; ++i) {
        canon.m_authenticateIndex = i;
        // The canon is reused, so the count of the run before must not carry over.
        canon.m_authenticateCount = 0;
        const char* document =
            "<r><x authenticate='true'/><x authenticate='false'/><y authenticate='true'><z "
            "authenticate='true'/></y></r>";
        EXPECT_EQ(canonical(document, canon, "x"), expected[i]);
    }
}

TEST(XmlCanon, SelectedElementsInheritXmlAttributes) {
    const char* text =
        "<r xml:lang='tr' xml:base='http://a/b/c?d' xml:id='i' b='1'><s xml:lang='de' xml:base='../e&amp;f/'>"
        "<x id='1' xml:space='default' xml:base='g'/></s></r>";
    const struct {
        XmlCanon::Method method;
        const char* attributes;
    } cases[] = {
        {XmlCanon::kInclusive, R"(xml:base="g" xml:id="i" xml:lang="de" xml:space="default")"},
        {XmlCanon::kInclusive11, R"(xml:base="http://a/e&amp;f/g" xml:lang="de" xml:space="default")"},
        {XmlCanon::kExclusive, R"(xml:base="g" xml:space="default")"},
    };
    for (const auto& c : cases) {
        XmlCanon canon;
        canon.m_method = c.method;
        EXPECT_EQ(canonical(text, canon, "1"), "<x id=\"1\" " + std::string(c.attributes) + "></x>");
    }
}

TEST(XmlCanon, StaysFastWhateverTheTextIs) {
    constexpr int kCount = 200000;
    const std::string filler(20000, 'x');
    std::string deep, ends, chain, references, elements;
    for (int i = 0; i < kCount; ++i) {
        std::string n = std::to_string(i);
        // Each level declares a prefix of its own, so the namespaces in scope grow with the depth.
        deep += "<a xmlns:p" + n + "='u'>";
        ends += "</a>";
        chain += "<!ENTITY e" + n + " '&e" + std::to_string(i + 1) + ";'>";
        references += "&e;";
        elements += "<b/>";
    }
    XmlCanon inclusive, exclusive;
    inclusive.m_method = XmlCanon::kInclusive;
    // Each declaration is new at its level and stays, and only the quotes change, so the size is
    // that of the input.
    EXPECT_EQ(canonical(deep + ends, inclusive).size(), deep.size() + ends.size());
    // No prefix is used, so each level shrinks to <a></a>, which is 7 characters.
    EXPECT_EQ(canonical(deep + ends, exclusive).size(), size_t{7 * kCount});
    EXPECT_EQ(canonical(deep, exclusive), "(failed)");
    // What a DTD multiplies
    EXPECT_EQ(canonical("<!DOCTYPE a [" + chain + "]><a>&e0;</a>", inclusive), "(failed)");
    // Written out, this would be 200000 times 20000 characters, or 4 GB, from an input of about 1
    // MB.
    EXPECT_EQ(canonical("<!DOCTYPE a [<!ENTITY e '" + filler + "'>]><a>" + references + "</a>", inclusive), "(failed)");
    // A default attribute or namespace is added to each b, which would make 200000 times 2000
    // characters.
    for (const char* name : {"c", "xmlns:c"}) {
        std::string dtd =
            "<!DOCTYPE a [<!ATTLIST b " + std::string(name) + " CDATA '" + filler.substr(0, 2000) + "'>]>";
        EXPECT_EQ(canonical(dtd + "<a>" + elements + "</a>", inclusive), "(failed)");
    }
    // What the exclusive rules multiply
    std::string prefixed;
    for (int i = 0; i < kCount; ++i) prefixed += "<p:b/>";
    // p is used by siblings and not by a, so each p:b would repeat the 2000 characters of its
    // namespace.
    EXPECT_EQ(canonical("<a xmlns:p='" + filler.substr(0, 2000) + "'>" + prefixed + "</a>", exclusive), "(failed)");
    // Nothing is multiplied here: a single namespace name of 20000 characters is refused, even
    // though a does not use it.
    EXPECT_EQ(canonical("<a xmlns:p='" + filler + "'/>", exclusive), "(failed)");
}

// The bare & in the declaration after the selected element must neither fail the run nor leave a
// trace in its result.
TEST(XmlCanon, NothingOfWhatFollowsTheElementGetsIn) {
    XmlCanon inclusive;
    inclusive.m_method = XmlCanon::kInclusive;
    EXPECT_EQ(canonical("<r><a Id='1'/><b xmlns:q='u&'/></r>", inclusive, "1"), "<a Id=\"1\"></a>");
}

TEST(XmlCanon, SurvivesDamagedText) {
    const std::string good =
        "<?xml version='1.0'?><!DOCTYPE r [<!ENTITY e 'x<i/>&#38;#60;'><!ATTLIST b d ID 'v' xmlns:q CDATA 'u'>]><r "
        "xmlns='u' xmlns:p='v'>t &e;&#65;<![CDATA[<]]><p:a Id='1' p:c=\"&lt;\"/><?p q?><b><!-- c --></b ></r>";
    Mutations damaged(40000, "<>/!?&;='\" -[]\0x#:"s);
    while (damaged.next()) {
        const std::string text = damaged.copyOf(good);
        XmlCanon canon;
        const bool isInclusive = damaged.below(2);
        canon.m_method = isInclusive ? XmlCanon::kInclusive : XmlCanon::kExclusive;
        // One run in four selects by ID, the others take the whole document.
        std::string once = canonical(text, canon, damaged.below(4) ? nullptr : "1");
        const bool isDocument = text.find("Id='1'") == text.rfind("Id='1'");  // else it may be two elements
        // Canonical text must come out of a second run unchanged. That run reads it as a whole
        // document, which two selected elements side by side would not be.
        if (isInclusive && isDocument && once != "(failed)") {
            ASSERT_EQ(canonical(once, canon), once) << text;
        }
    }
}

}  // namespace
