/*
 * Checks how distinguished names convert between text, DER, XML and JSON, and how single fields
 * are changed. toXml takes a text name through DER to XML, and toText goes from an XML tree back
 * to text or JSON, one RDN at a time. The fixture NameFields keeps one DistinguishedName that a
 * test loads, edits and reads back, so the order of its calls matters. Expected XML is put
 * together by rdn, which leaves only OIDs and typed values to the cases.
 */
#include <gtest/gtest.h>

#include "asn1/Der.h"
#include "asn1/DistinguishedName.h"
#include "core/log/LogNull.h"
#include "core/strings/StringBuffer.h"
#include "support/Hex.h"
#include "xml/tree/TreeInfo.h"
#include "xml/tree/TreeNode.h"

namespace {

// A failed step is reported but doesn't end the function, so the caller's comparison fails as well
// and prints the name.
std::string toXml(const char* name) {
    DataBuffer der;
    StringBuffer xml;
    LogNull log;
    EXPECT_TRUE(DistinguishedName::stringToDer(name, der, log));
    EXPECT_TRUE(Der::der_to_xml(der, true, false, xml, nullptr, log));
    return xml.getString();
}

// Every RDN of a name in its XML form
std::string toText(const StringBuffer& xml, bool withTags, int mode, const char* options, bool json = false) {
    LogNull log;
    log.setUncommonOptions(options);
    TreeNode::ParseOptions parsing;
    parsing.trim = false;
    TreeNode* root = TreeNode::customParseString(xml, parsing);
    const TreeOwner owner(root);
    StringBuffer out;
    int index = 0;
    for (const TreeNode* rdn = root->getFirstChild(); rdn; rdn = rdn->getNextSibling()) {
        // Only the JSON form is given a position. Both forms append to the same buffer, so the
        // separators between RDNs come from the functions under test and not from this loop.
        if (json)
            EXPECT_TRUE(DistinguishedName::appendToDnJson(*rdn, index++, mode, out, log));
        else
            EXPECT_TRUE(DistinguishedName::appendToDN(*rdn, withTags, mode, out, log));
    }
    return out.getString();
}

// The value already carries its type tag, such as <utf8>Test</utf8>, which lets a case state the
// string type it expects. Each call makes a set with a single attribute.
std::string rdn(const std::string& oid, const std::string& value) {
    return "<set><sequence><oid>" + oid + "</oid>" + value + "</sequence></set>";
}

TEST(DistinguishedName, ToAsn1) {
    struct Case {
        const char* name;
        std::string xml;
    };
    // The attribute alone doesn't settle the string type: O is utf8 in the first case and ia5 in
    // the second. Quotes are taken off and protect the comma inside them, while a backslash before
    // a comma stays in the value. The tag X has no OID and is dropped without an error, which
    // leaves an empty sequence for X=1 and just three sets for the name that has it in the middle.
    for (const Case& c : {
             Case{"CN=Test, O=Example Org, C=US", rdn("2.5.4.3", "<utf8>Test</utf8>") +
                                                      rdn("2.5.4.10", "<utf8>Example Org</utf8>") +
                                                      rdn("2.5.4.6", "<printable>US</printable>")},
             {"E=a@b.c,DC=com,O=A&B", rdn("1.2.840.113549.1.9.1", "<ia5>a@b.c</ia5>") +
                                          rdn("0.9.2342.19200300.100.1.25", "<ia5>com</ia5>") +
                                          rdn("2.5.4.10", "<ia5>A&amp;B</ia5>")},
             {"CN=Zo\xC3\xAB,S=x", rdn("2.5.4.3", "<utf8>Zo\xC3\xAB</utf8>") + rdn("2.5.4.8", "<utf8>x</utf8>")},
             {"O=\"Smith, Inc.\" , CN=a\\,b",
              rdn("2.5.4.10", "<utf8>Smith, Inc.</utf8>") + rdn("2.5.4.3", "<utf8>a\\,b</utf8>")},
             {"X=1", ""},
             {"Title=Dr,OID.1.2.3=x,X=1,g=y",
              rdn("2.5.4.12", "<utf8>Dr</utf8>") + rdn("1.2.3", "<utf8>x</utf8>") + rdn("2.5.4.42", "<utf8>y</utf8>")},
         })
        EXPECT_EQ(toXml(c.name), "<sequence>" + c.xml + "</sequence>") << c.name;
}

TEST(DistinguishedName, PartsAndKeys) {
    StringBuffer out;
    // Of CN=a and cn=b, the part spelled as asked is the one returned. The next check shows that C
    // isn't found in CN=a, so a tag has to match whole and not by its beginning.
    EXPECT_TRUE(DistinguishedName::getDnPart("CN=a, cn=b", "cn", out));
    EXPECT_STREQ(out.getString(), "b");
    EXPECT_FALSE(DistinguishedName::getDnPart("CN=a", "C", out));
    // The key has an order of its own, here CN, O, C, whatever the order in the name. It loses the
    // blanks around the parts and leaves E out, so a name of nothing but E yields no key and
    // fails.
    EXPECT_TRUE(DistinguishedName::toZvCanonHashKey("C=US, O = Org,E=x, CN=Name", out));
    EXPECT_STREQ(out.getString(), "CN=Name,O=Org,C=US");
    EXPECT_TRUE(DistinguishedName::toZvCanonHashKey("OU=Unit", out));
    EXPECT_STREQ(out.getString(), "OU=Unit");
    EXPECT_FALSE(DistinguishedName::toZvCanonHashKey("E=x", out));
    // Each tag is taken off once: the first C= goes, the second stays in the result.
    DistinguishedName::removeDnTags("CN=a, C=b, OU=c, C=d", out);
    EXPECT_STREQ(out.getString(), "a, b, c, C=d");
}

TEST(DistinguishedName, ToText) {
    // The last value is a BMPString, tag 30, whose base64 stands for 00 44 00 72 00 00, that is Dr
    // and a zero character. The text forms end before the zero, the hex forms keep it.
    const std::string xml =
        "<sequence>" + rdn("2.5.4.6", "<printable>US</printable>") + rdn("2.5.4.10", "<utf8>Example, \"Inc\"</utf8>") +
        rdn("1.2.840.113549.1.9.1", "<ia5>a&amp;b</ia5>") + rdn("1.2.3", "<utf8>x</utf8>") +
        rdn("2.5.4.12", "<universal tag=\"30\" constructed=\"0\">AEQAcgAA</universal>") + "</sequence>";
    struct Case {
        bool withTags;
        int mode;
        const char *options, *text;
    };
    // Mode 1 writes E, 1.2.3 and Title by bare OID, with # and the DER of the value in hex: a&b
    // becomes 16 03 61 26 62, which is type, length and text. Mode 2 puts OID. in front and keeps
    // x as text, and mode 3 differs from mode 0 in T for Title. DN_Lowercase changes C, O and E
    // but neither OID. nor Title, and DN_NoSpaceAfterComma does nothing when the tags are left
    // out.
    for (const Case& c : {
             Case{true, 0, "", "C=US, O=\"Example, \"Inc\"\", E=a&b, OID.1.2.3=x, Title=Dr"},
             {true, 0, "DN_NoSpaceAfterComma,DN_Lowercase", "c=US,o=\"Example, \"Inc\"\",e=a&b,OID.1.2.3=x,Title=Dr"},
             {false, 0, "DN_NoSpaceAfterComma", "US, \"Example, \"Inc\"\", a&b, x, Dr"},
             {true, 1, "",
              "C=US, O=\"Example, \"Inc\"\", 1.2.840.113549.1.9.1=#1603612662, 1.2.3=#0c0178, "
              "2.5.4.12=#1e06004400720000"},
             {true, 2, "",
              "C=US, O=\"Example, \"Inc\"\", OID.1.2.840.113549.1.9.1=#1603612662, OID.1.2.3=x, "
              "OID.2.5.4.12=#1e06004400720000"},
             {true, 3, "", "C=US, O=\"Example, \"Inc\"\", E=a&b, OID.1.2.3=x, T=Dr"},
         })
        EXPECT_EQ(toText(xml.c_str(), c.withTags, c.mode, c.options), c.text);
    // JSON escapes the quotes inside the value but adds none for the comma, unlike the text form.
    EXPECT_EQ(toText(xml.c_str(), true, 0, "", true),
              "\"C\":\"US\",\"O\":\"Example, \\\"Inc\\\"\",\"E\":\"a&b\",\"OID.1.2.3\":\"x\",\"Title\":\"Dr\"");
}

class NameFields : public testing::Test {
  protected:
    std::string text() {
        StringBuffer out;
        m_name.toDnString(out, m_log);
        return out.getString();
    }
    // The word none stands for a field that isn't found, which keeps it apart from one that is
    // there but empty.
    std::string field(const char* oid) {
        StringBuffer out;
        return m_name.getDnField(oid, out, m_log) ? out.getString() : "none";
    }
    LogNull m_log;
    DistinguishedName m_name;
};

TEST_F(NameFields, ReadAndChanged) {
    DataBuffer der;
    EXPECT_EQ(text(), "");
    // A field can be set before anything is loaded. Loading then replaces the whole name, so this
    // O doesn't show up in the text below.
    EXPECT_TRUE(m_name.setDnField("2.5.4.10", nullptr, " Org ", m_log));
    ASSERT_TRUE(DistinguishedName::stringToDer("CN=Test,O=Example & Org,C=US", der, m_log));
    ASSERT_TRUE(m_name.loadDnDer(der, m_log));
    EXPECT_EQ(text(), "CN=Test, O=Example & Org, C=US");
    EXPECT_EQ(field("2.5.4.10"), "Example & Org");
    EXPECT_EQ(field("2.5.4.11"), "none");

    // CN exists, so it keeps its place and takes the new value with its blanks. OU is new and goes
    // to the end.
    EXPECT_TRUE(m_name.setDnField("2.5.4.3", "printable", " <new> ", m_log));
    EXPECT_TRUE(m_name.setDnField("2.5.4.11", nullptr, "Unit", m_log));
    // A value of blanks alone is accepted, and the removal that follows succeeds too. After both,
    // O is gone from the text.
    EXPECT_TRUE(m_name.setDnField("2.5.4.10", nullptr, " \t", m_log));
    EXPECT_TRUE(m_name.removeDnField("2.5.4.10", m_log));
    EXPECT_FALSE(m_name.setDnField(nullptr, nullptr, "x", m_log));
    EXPECT_EQ(text(), "CN= <new> , C=US, OU=Unit");
    StringBuffer xml;
    ASSERT_TRUE(m_name.toDnXml(xml));
    // The type asked for, printable, is kept, a null type gave utf8 for OU, and the angle brackets
    // are escaped.
    EXPECT_EQ(xml.getString(), "<sequence>" + rdn("2.5.4.3", "<printable> &lt;new&gt; </printable>") +
                                   rdn("2.5.4.6", "<printable>US</printable>") + rdn("2.5.4.11", "<utf8>Unit</utf8>") +
                                   "</sequence>");
    // A failed load must not leave the earlier name behind, so the text is empty afterwards.
    der.clear();
    EXPECT_FALSE(m_name.loadDnDer(der, m_log));
    EXPECT_EQ(text(), "");
}

TEST_F(NameFields, OfOtherStringTypes) {
    // A BMPString without a zero byte, and one with them
    const std::string der =
        fromHex("3022 310f 300d 0603550403 1e06 65e5672c8a9e 310f 300d 060355040a 1e06 004100420000");
    DataBuffer bytes;
    bytes.append(der.data(), static_cast<unsigned int>(der.size()));
    ASSERT_TRUE(m_name.loadDnDer(bytes, m_log));
    // 65e5, 672c and 8a9e become three characters of three UTF-8 bytes each. In the second field
    // 0041 0042 0000 gives AB, without the closing zero.
    EXPECT_EQ(field("2.5.4.3"), "\xE6\x97\xA5\xE6\x9C\xAC\xE8\xAA\x9E");
    EXPECT_EQ(field("2.5.4.10"), "AB");
}

// A certificate request keeps its subject in this way.
TEST(DistinguishedName, InsideDocument) {
    LogNull log;
    TreeNode* root =
        TreeNode::customParseString("<request><int>00</int><sequence/></request>", TreeNode::ParseOptions());
    // The test holds a reference of its own, because root is still read after subject is gone. The
    // call to releaseHandle at the end gives it back.
    root->incTreeRefCount();
    {
        // Child 1 is the empty sequence behind the int. The name works on that node itself and not
        // on a copy, which is why the new field shows up in the XML of the whole request.
        DistinguishedName subject(root->getChild(1));
        EXPECT_TRUE(subject.setDnField("2.5.4.3", nullptr, "x", log));
    }
    StringBuffer xml;
    root->createXML(true, xml, true);
    EXPECT_EQ(xml.getString(),
              "<request><int>00</int><sequence>" + rdn("2.5.4.3", "<utf8>x</utf8>") + "</sequence></request>");
    root->releaseHandle();
}

}  // namespace
