/*
 * Checks an ordered set of XML attributes by adding pairs with explicit lengths and comparing the
 * XML that comes out. The settings for duplicates and lowercase names act while attributes are
 * added, so the tests make them before the additions they should affect. Other cases cover
 * wildcard matching, replacing values in place and escaping.
 */
#include <gtest/gtest.h>

#include <string>

#include "core/containers/AttributeSet.h"
#include "core/strings/StringBuffer.h"

namespace {

// Passes sizes and not C strings, so that a value may contain zero bytes.
void add(AttributeSet& set, const std::string& name, const std::string& value) {
    EXPECT_TRUE(set.addAttribute2(name.data(), static_cast<unsigned int>(name.size()), value.data(),
                                  static_cast<unsigned int>(value.size())));
}

std::string xml(const AttributeSet& set) {
    StringBuffer out;
    set.appendXml(out);
    return out.getString();
}

TEST(AttributeSet, DuplicatesAndRemoval) {
    AttributeSet set;
    add(set, "id", "1");
    add(set, "x", "");
    add(set, "id", "2");
    add(set, "idx", "3");
    EXPECT_EQ(xml(set), R"( id="1" x="" id="2" idx="3")");
    set.setPreventDuplicates(true);
    // The lengths cut the arguments to "id" and "f". Both older id entries go and the new one is
    // added at the end, while idx stays because whole names are compared.
    EXPECT_TRUE(set.addAttribute2("id of it", 2, "four", 1));
    EXPECT_EQ(xml(set), R"( x="" idx="3" id="f")");
    EXPECT_TRUE(set.removeAttribute("x"));
    EXPECT_FALSE(set.removeAttribute("x"));
    EXPECT_EQ(set.numAttributes(), 2);
    // An empty name is reported as success, but nothing is added.
    EXPECT_TRUE(set.addAttribute2("", 0, "lost", 4));
    EXPECT_EQ(set.numAttributes(), 2);
}

// In the XML a value ends at its first zero byte, yet it is stored in full, as the size 3 shows.
// The attributes after it must still be found at their right places.
TEST(AttributeSet, ZeroBytesShiftNothing) {
    AttributeSet set;
    add(set, "a", std::string("1\0", 2));
    add(set, "b", std::string("x\0y", 3));
    add(set, "c", "3");
    EXPECT_EQ(xml(set), R"( a="1" b="x" c="3")");
    StringBuffer out;
    EXPECT_TRUE(set.getAttributeValue(1, out));
    EXPECT_EQ(out.getSize(), 3u);
}

TEST(AttributeSet, Matching) {
    AttributeSet set;
    add(set, "xml:LANG", "en-US");
    add(set, "empty", "");
    // The flag makes only the name sensitive to case; the value pattern always is. "*:" also
    // matches a name without a prefix, as with empty, but a plain "lang" doesn't match xml:LANG. A
    // null value pattern accepts the empty value.
    EXPECT_TRUE(set.hasMatchingAttribute("*:lang", false, "en*"));
    EXPECT_FALSE(set.hasMatchingAttribute("*:lang", true, "en*"));
    EXPECT_FALSE(set.hasMatchingAttribute("*:lang", false, "EN*"));
    EXPECT_FALSE(set.hasMatchingAttribute("lang", false, "en*"));
    EXPECT_TRUE(set.hasMatchingAttribute("*:empty", true, nullptr));
    EXPECT_TRUE(set.hasAttrWithValue("empty", nullptr));
    EXPECT_FALSE(set.hasAttrWithValue("xml:LANG", "en"));
}

TEST(AttributeSet, LowercaseNamesAndSmallerValues) {
    AttributeSet set;
    // Names are lowered as they are added, and only in ASCII, so C3 89 stays. A lookup isn't
    // lowered, so "ID" isn't found.
    set.setLowercaseNames(true);
    add(set, "ID", "Long");
    add(set, "\xC3\x89", "2");
    EXPECT_FALSE(set.hasAttribute("ID"));
    // A value that doesn't fit in the place of the old one is left out, though the call succeeds:
    // "longer" has 6 characters and "Long" only 4. A shorter one replaces it without disturbing
    // the next attribute. Only a position that doesn't exist gives false.
    EXPECT_TRUE(set.replaceAttrSmallerValue(0, "longer"));
    EXPECT_EQ(xml(set), " id=\"Long\" \xC3\x89=\"2\"");
    EXPECT_TRUE(set.replaceAttrSmallerValue(0, "s"));
    EXPECT_EQ(xml(set), " id=\"s\" \xC3\x89=\"2\"");
    EXPECT_FALSE(set.replaceAttrSmallerValue(2, ""));
    StringBuffer out("old");
    EXPECT_FALSE(set.getAttributeValue("none", out));
    EXPECT_EQ(out.getSize(), 0u);
}

TEST(AttributeSet, EscapesValues) {
    StringBuffer out;
    // The length is an upper limit: 99 stops at the terminating zero, and 2 cuts "bcd" short. Tabs
    // and line breaks become character references, because an XML parser would turn them into
    // spaces.
    AttributeSet::appendAttrValue(out, "a\"'\t\n\r&<>\xC3\xA4", 99);
    AttributeSet::appendAttrValue(out, "bcd", 2);
    EXPECT_STREQ(out.getString(),
                 "a&quot;&apos;&#x9;&#xA;&#xD;&amp;&lt;&gt;\xC3\xA4"
                 "bc");
}

}  // namespace
