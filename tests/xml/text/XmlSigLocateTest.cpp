/*
 * Checks how signatures are found in XML text and cut out of it. XmlSigLocate reports places as
 * offsets and lengths, so the fixture keeps the searched text and part cuts the pieces out of it
 * for comparison. XmlSigRemoval is run over a table of texts with the expected remainder.
 */
#include <gtest/gtest.h>

#include "core/log/LogNull.h"
#include "support/TempDir.h"
#include "xml/text/_zvXmlDtd.h"
#include "xml/text/XmlSigLocate.h"
#include "xml/text/XmlSigRemoval.h"

namespace {

class XmlSigLocateTest : public testing::Test {
  protected:
    // Searches by digest if one is given, else by id. Only the chosen argument is turned into a
    // StringBuffer, so the id may be null when there is a digest. The text is kept in m_text
    // because the offsets found refer to it.
    bool find(const std::string& text, const char* id, const char* digest = nullptr) {
        m_text = text;
        StringBuffer xml(text.c_str());
        _zvXmlDtd dtd;
        LogNull log;
        return digest ? m_locate.FindXmlSigByRefDigest(StringBuffer(digest), xml, dtd, log)
                      : m_locate.FindXmlSigById(StringBuffer(id), xml, dtd, log);
    }
    std::string part(unsigned int loc, unsigned int len) const { return m_text.substr(loc, len); }

    std::string m_text;
    XmlSigLocate m_locate;
};

TEST_F(XmlSigLocateTest, FindsByIdOrDigest) {
    const std::string a = "<ds:Signature Id='a'><ds:SignedInfo>1</ds:SignedInfo></ds:Signature>";
    const std::string b =
        "<Signature Id='b'><SignedInfo><DigestValue>\n AB\tC= "
        "</DigestValue></SignedInfo><KeyInfo>k</KeyInfo></Signature>";
    // The three bytes of the byte order mark count in the offsets. The signatures c and d have no
    // SignedInfo and must not be found.
    const std::string text = "\xEF\xBB\xBF<r>" + a + b + "<Signature Id='c'/><Signature Id='d'></Signature></r>";
    EXPECT_TRUE(find(text, "b"));
    EXPECT_EQ(part(m_locate.m_signatureLoc, m_locate.m_signatureLen), b);
    EXPECT_EQ(part(m_locate.m_keyInfoLoc, m_locate.m_keyInfoLen), "<KeyInfo>k</KeyInfo>");
    EXPECT_TRUE(find(text, "a"));
    EXPECT_EQ(part(m_locate.m_signatureLoc, m_locate.m_signatureLen), a);
    // The search for b has just set this field. It has to be back at 0, which stands for no
    // KeyInfo, now that a is found.
    EXPECT_EQ(m_locate.m_keyInfoLoc, 0u);
    // White space inside the DigestValue does not count: "\n AB\tC= " is the same as "ABC=".
    EXPECT_TRUE(find(text, nullptr, "ABC="));
    EXPECT_EQ(part(m_locate.m_signatureLoc, m_locate.m_signatureLen), b);
    for (const char* id : {"c", "d", "e", ""}) EXPECT_FALSE(find(text, id)) << id;
}

// Nothing that is put deeper inside takes the place of what was signed.
TEST_F(XmlSigLocateTest, TakesTheSignaturesOwnParts) {
    EXPECT_TRUE(
        find("<Signature "
             "Id='a'><Object><SignedInfo>old</SignedInfo></Object><SignedInfo>1</SignedInfo><SignedInfo>2</SignedInfo>"
             "<Object><KeyInfo/><Signature Id='b'><SignedInfo>3</SignedInfo></Signature></Object></Signature>",
             "a"));
    // Of the four SignedInfo elements, the first lies in an Object and the last in a nested
    // signature. Of the two direct children, the first one counts.
    EXPECT_EQ(part(m_locate.m_signedInfoLoc, m_locate.m_signedInfoLen), "<SignedInfo>1</SignedInfo>");
}

TEST_F(XmlSigLocateTest, FindsXadesParts) {
    // Has to be set before the search, which fills in the XAdES fields only on the way.
    m_locate.m_recordXadesParts = true;
    EXPECT_TRUE(find(TempDir::read(TEST_DATA_DIR "/xml/invoice.xml"), "invoice-sig"));
    EXPECT_EQ(part(m_locate.m_signedPropertiesLoc, m_locate.m_signedPropertiesLen),
              "<xades:SignedProperties Id=\"sp\"><xades:SignedSignatureProperties/></xades:SignedProperties>");
    EXPECT_EQ(part(m_locate.m_signatureValueLoc, 19), "<ds:SignatureValue>");
    EXPECT_EQ(part(m_locate.m_qualifyingPropertiesLoc, 27), "<xades:QualifyingProperties");
    EXPECT_EQ(part(m_locate.m_objectLoc, m_locate.m_objectLen).substr(0, 11), "<ds:Object>");
}

// The signature starts at offset 0 here, the value that elsewhere stands for a part that is not
// there, and its parts must be found nonetheless.
TEST_F(XmlSigLocateTest, FindsPartsOfASignatureThatIsTheDocument) {
    m_locate.m_recordXadesParts = true;
    EXPECT_TRUE(
        find("<Signature "
             "Id='a'><SignedInfo>1</SignedInfo><Object><SignedProperties>2</SignedProperties></Object></Signature>",
             "a"));
    EXPECT_EQ(part(m_locate.m_signedPropertiesLoc, m_locate.m_signedPropertiesLen),
              "<SignedProperties>2</SignedProperties>");
}

// A signature goes with everything nested in it, and the > inside its attribute does not end the
// tag. The white space around it stays. The ds prefix is enough, whereas s:Signature goes only
// where it declares a namespace with xmldsig#. Text that is not well formed fails, even after the
// root element.
TEST(XmlSigRemoval, CutsSignaturesOut) {
    const struct {
        const char* text;
        const char* expected;  // null: fails
    } cases[] = {
        {"\xEF\xBB\xBF<?xml version='1.0'?><!DOCTYPE r>\n<r>\n  <ds:Signature "
         "a='>'><x/><Signature/></ds:Signature>\n</r><!--x-->",
         "\xEF\xBB\xBF<?xml version='1.0'?><!DOCTYPE r>\n<r>\n  \n</r><!--x-->"},
        {"<r><Signature/>&x; & <![CDATA[</r>]]><?p <a>?></r >", "<r><Signature/>&x; & <![CDATA[</r>]]><?p <a>?></r >"},
        {"<r><s:Signature xmlns:s='x/xmldsig#'>1</s:Signature><s:Signature>2</s:Signature></r>",
         "<r><s:Signature>2</s:Signature></r>"},
        {"<r><Signature></r>", nullptr},
        {"<r><a b=c/></r>", nullptr},
        {"<r/><!x", nullptr},
    };
    for (const auto& c : cases) {
        StringBuffer xml(c.text), out;
        _zvXmlDtd dtd;
        LogNull log;
        EXPECT_EQ(XmlSigRemoval().removeSignatures(xml, dtd, out, log), c.expected != nullptr) << c.text;
        if (c.expected) {
            EXPECT_STREQ(out.getString(), c.expected);
        }
    }
}

}  // namespace
