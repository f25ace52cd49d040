/*
 * Covers the conversions of Der: DER to XML, XML back to DER, AsnItem values to DER, and the
 * digest structure used with signatures. As in the tables of the tree tests, input and output are
 * hex, and none stands for a refusal. The two XML directions are not exact mirrors, since writing
 * from XML adds sign octets and may pick another string type. Reading keeps what came before
 * damaged data, whereas a broken XML document yields nothing.
 */
#include <gtest/gtest.h>

#include "asn1/AsnItem.h"
#include "asn1/Der.h"
#include "core/base/ObjectOwner.h"
#include "core/containers/ExtPtrArray.h"
#include "core/log/LogNull.h"
#include "core/strings/StringBuffer.h"
#include "crypto/bigint/ZelvaneMp.h"
#include "crypto/hash/_zvHash.h"
#include "support/AnsiCodePage.h"
#include "support/Hex.h"

namespace {

void put(DataBuffer& buffer, const std::string& bytes) {
    buffer.append(bytes.data(), static_cast<unsigned int>(bytes.size()));
}

std::string toXml(const std::string& bytes, bool failOnBadHeader = false, bool firstOnly = false) {
    DataBuffer der;
    StringBuffer xml;
    LogNull log;
    put(der, bytes);
    return Der::der_to_xml(der, failOnBadHeader, firstOnly, xml, nullptr, log) ? xml.getString() : "none";
}

TEST(Der, XmlOfEachType) {
    const AnsiCodePage western(1252);
    struct Case {
        const char *der, *xml;
    };
    // The n of bits is the count of used bits: 04abff has 16 - 4 = 12, and the unused half of the
    // last octet is cleared, giving ABF0. Several items at the top are wrapped in a sequence that
    // was not in the data. A relative identifier has no packed first pair, so 8837 reads as 1079
    // rather than 2.999. Halves of a surrogate pair that were each encoded as UTF-8 are joined,
    // and a lone half becomes U+FFFD.
    for (const Case& c : {
             Case{"3006 020105 0101ff", "<sequence><int>05</int><bool>1</bool></sequence>"},
             {"0101 01", "<bool>1</bool>"},
             {"0201 ff", "<int>FF</int>"},
             {"0302 0780", "<bits n=\"1\">80</bits>"},
             {"0303 04abff", "<bits n=\"12\">ABF0</bits>"},
             {"0301 00", "<bits n=\"0\" />"},
             {"0400", "<octets></octets>"},
             {"2480 0402 4142 0401 43 0000", "<octets>QUJD</octets>"},
             {"2407 2403 0401 41 0500", "<octets></octets>"},
             {"0500 0500", "<sequence><null /><null /></sequence>"},
             {"0603 883703", "<oid>2.999.3</oid>"},
             {"0d03 883703", "<relativeOid>1079.3</relativeOid>"},
             {"0c05 41f09f9880", "<utf8>A\xF0\x9F\x98\x80</utf8>"},
             {"0c06 eda0bdedb880", "<utf8>\xF0\x9F\x98\x80</utf8>"},
             {"0c03 eda0bd", "<utf8>\xEF\xBF\xBD</utf8>"},
             {"3103 1301 26", "<set><printable>&amp;</printable></set>"},
             {"1401 fc", "<t61>\xC3\xBC</t61>"},
             {"1605 3c61003e00", "<ia5>&lt;a\xEF\xBF\xBD&gt;</ia5>"},
             {"1703 3c2f75", "<utctime>&lt;/u</utctime>"},
             {"8001 05", "<contextSpecific tag=\"0\" constructed=\"0\">BQ==\r\n</contextSpecific>"},
             {"8000", "<contextSpecific tag=\"0\" constructed=\"0\" />"},
             {"a000", "<contextSpecific tag=\"0\" constructed=\"1\"></contextSpecific>"},
             {"7f21 02 0500", "<application tag=\"33\" constructed=\"1\"><null /></application>"},
             {"0a01 06", "<universal tag=\"10\" constructed=\"0\">Bg==\r\n</universal>"},
             // Damage ends the text, not the reading.
             {"0500 0200 0500", "<null />"},
             {"3009 3005 0500 020500 0500", "<sequence><sequence><null /></sequence></sequence>"},
             {"3006 0500 0c02 c341 0500", "<sequence><null /></sequence>"},
             {"0102 0000", "none"},
             {"3085 00", "none"},
             {"", "none"},
         })
        EXPECT_EQ(toXml(fromHex(c.der)), c.xml) << c.der;

    EXPECT_EQ(toXml(fromHex("0500 0485")), "<null />");
    // The same damaged header after a good item is an error once failOnBadHeader is set.
    EXPECT_EQ(toXml(fromHex("0500 0485"), true), "none");
    // With firstOnly set, reading stops after the first sequence, but the null in front of it in
    // the next check is still kept.
    EXPECT_EQ(toXml(fromHex("3000 0500"), false, true), "<sequence></sequence>");
    EXPECT_EQ(toXml(fromHex("0500 3000 0500"), false, true), "<sequence><null /><sequence></sequence></sequence>");
}

TEST(Der, LargeContents) {
    // 400 octets make 536 characters of base64. The first line break comes after 512 of them,
    // behind the 8 characters of the opening tag, and none follows the last line.
    const std::string large(400, 'A'), item = fromHex("0482 0190") + large;
    std::string xml = toXml(item);
    EXPECT_EQ(xml.find("\r\n"), 8u + 512);
    EXPECT_EQ(xml.substr(xml.size() - 10), "=</octets>");

    DataBuffer der;
    StringBuffer out;
    LogNull log;
    ExtPtrArray outside;
    // The buffers moved out of the XML are handed to this array, which deletes them when it goes.
    outside.m_ownsObjects = true;
    // Three large contents, one of them inside a constructed octet string, and a small one. The
    // large ones are replaced by their index in the array, and the small one stays inline as QQ==.
    put(der, item + fromHex("2482 0194") + item + fromHex("8082 0190") + large + fromHex("0401 41"));
    ASSERT_TRUE(Der::der_to_xml(der, false, false, out, &outside, log));
    EXPECT_STREQ(out.getString(),
                 "<sequence><octets src=\"ext\">0</octets><octets src=\"ext\" fromConstructed=\"1\">1</octets>"
                 "<contextSpecific tag=\"0\" constructed=\"0\" src=\"ext\">2</contextSpecific><octets>QQ==</octets>"
                 "</sequence>");
    ASSERT_EQ(outside.getSize(), 3);
    // The constructed string, too, gives just the 400 octets of its piece, without the inner
    // header.
    for (int i = 0; i < 3; ++i)
        EXPECT_TRUE(static_cast<DataBuffer*>(outside.elementAt(i))->equals2(large.data(), 400)) << i;
}

TEST(Der, NestsToALimit) {
    std::string open;
    for (int i = 0; i < 100; ++i) open += fromHex("3080");
    EXPECT_NE(toXml(open), "none");
    // Missing end marks are tolerated above, so it is the 200 levels that fail here.
    EXPECT_EQ(toXml(open + open), "none");
}

std::string fromXml(const char* xml) {
    DataBuffer der;
    LogNull log;
    return Der::xmlStrToDer(xml, der, log) ? toHex(der) : "none";
}

TEST(Der, FromXml) {
    const AnsiCodePage western(1252);
    struct Case {
        const char *xml, *der;
    };
    // An int is taken as unsigned, so FF gets a sign octet. For bits, n=1 with one octet leaves 7
    // unused, but n=5 does not match two octets, so all 16 bits count as used. A printable text
    // with a letter outside its set is written as UTF-8, type 0c. White space between elements is
    // skipped, while spaces inside a string are kept.
    for (const Case& c : {
             Case{"<int>FF</int>", "020200ff"},
             {"<int></int>", "none"},
             {"<sequence><null /><int>01</int>", "none"},
             {"<bits n=\"1\">80</bits>", "03020780"},
             {"<bits n=\"0\" />", "030100"},
             {"<bits n=\"5\">8080</bits>", "0303008080"},
             {"<bits>AA</bits>", "none"},
             {"<bits n=\"-1\">AA</bits>", "none"},
             {"<sequence>\r\n <bool>1</bool><bool>0</bool> <null /> </sequence>", "30080101ff0101000500"},
             {"<sequence><application tag=\"1\" constructed=\"0\">AQ==</application><x/></sequence>", "3000"},
             {"<set><oid>2.999.3</oid><oid>1</oid></set>", "31050603883703"},
             {"<ia5> a&amp;b </ia5>", "16052061266220"},
             {"<printable>Zo\xC3\xAB</printable>", "0c045a6fc3ab"},
             {"<numeric>12 3</numeric>", "120431322033"},
             {"<utf8>Zo\xC3\xAB</utf8>", "0c045a6fc3ab"},
             {"<contextSpecific tag=\"2\" constructed=\"1\"><null/></contextSpecific>", "a2020500"},
             {"<contextSpecific tag=\"2\">AQ==</contextSpecific>", "820101"},
             {"<universal tag=\"24\" constructed=\"0\">AQ==</universal>", "180101"},
             {"<universal tag=\"8\" constructed=\"1\"><null/></universal>", "28020500"},
         })
        EXPECT_EQ(fromXml(c.xml), c.der) << c.xml;
    // A text that is no time still gives a 13-octet value. Only the header is compared, not the
    // time written.
    EXPECT_EQ(fromXml("<utctime>1</utctime>").substr(0, 4), "170d");

    const auto nested = [](int levels) {
        std::string xml;
        for (int i = 0; i < levels; ++i) xml = "<set>" + xml + "</set>";
        return fromXml(xml.c_str());
    };
    // The limit is 100 levels here too, counted in nested elements.
    EXPECT_EQ(nested(101), "none");
    EXPECT_NE(nested(100), "none");
}

std::string encoded(const AsnItem& item) {
    DataBuffer out;
    return Der::EncodeAsn(item, out) ? toHex(out) : "none";
}

TEST(Der, EncodesItems) {
    AsnItem item;
    // One array element stands for one bit. The nine bits 10110000 1 fill b0 and the top of 80,
    // which leaves 7 unused.
    const unsigned char bits[] = {1, 0, 1, 1, 0, 0, 0, 0, 1};
    item.copy_bits(bits, 1);
    EXPECT_EQ(encoded(item), "03020780");
    item.copy_bits(bits, 9);
    EXPECT_EQ(encoded(item), "030307b080");
    // For bits the count is in bits, not octets.
    EXPECT_EQ(item.getDataCount(), 9u);
    item.copy_bits(nullptr, 0);
    EXPECT_EQ(encoded(item), "030100");
    item.copy_primitive(10, 0, bits, 1);
    EXPECT_EQ(encoded(item), "none");
    item.copy_primitive(2, 2, bits, 1);
    EXPECT_EQ(encoded(item), "none");
    // The text is held as UTF-16, so the surrogate pair counts as two units in getDataCount but is
    // encoded as one UTF-8 character of four octets.
    const uint16_t units[] = {'A', 0xD83D, 0xDE00};
    item.copy_utf8_2(units, 3);
    EXPECT_EQ(encoded(item), "0c0541f09f9880");
    ASSERT_EQ(item.getDataCount(), 3u);
    EXPECT_EQ(item.get_pw()[2], 0xDE00);

    struct Case {
        uint32_t arcs[3];
        const char* der;
    };
    // The packed first number for 2.4294967295 is 80 + 4294967295 = 4294967375, which needs 33
    // bits. A 32-bit sum would wrap to 79 and give just 4f.
    for (const Case& c : {Case{{2, 40, 5}, "0602 7805"},
                          {{1, 40, 5}, "none"},
                          {{3, 1, 5}, "none"},
                          {{2, 4294967295, 0},
                           "0606 90808080"
                           "4f00"}}) {
        item.copy_oid2(c.arcs, 3);
        // Rows with a space at position 4 are hex and are normalised first; none has no space and
        // is compared as it is.
        EXPECT_EQ(encoded(item), std::string(c.der).find(' ') == 4 ? toHex(fromHex(c.der)) : c.der);
    }
}

TEST(Der, SortsSets) {
    struct Case {
        const char* elements[3];
        const char* der;
    };
    // Elements are ordered by their whole encoding, octet by octet, so 0401ff comes before
    // 04020000 because its length octet is smaller. A set with elements of different types is
    // refused.
    for (const Case& c : {Case{{"020105", "020103", "020104"}, "3109020103020104020105"},
                          {{"04020000", "0401ff", "040100"}, "310a0401000401ff04020000"},
                          {{"020105", "0500", "020104"}, "none"}}) {
        AsnItem set;
        set.newSet();
        LogNull log;
        for (const char* element : c.elements) {
            // These bytes are gone at the end of each round, while the set is encoded after the
            // loop, so the decoded items must not depend on them.
            const std::string der = fromHex(element);
            unsigned int consumed;
            set.append(Der::DecodeAsn(bytesOf(der), static_cast<unsigned int>(der.size()), consumed, log));
        }
        EXPECT_EQ(encoded(set), c.der);
        set.get_seq()->removeAllObjects();
    }
}

TEST(Der, IntegersWithAndWithoutSignOctet) {
    LogNull log;
    mp_int n;
    ZelvaneMp::mpint_from_radix(n, "128", 10);
    AsnItem sequence;
    // The item is not a sequence yet, so there is nothing to append to.
    EXPECT_FALSE(sequence.appendUnsignedInt(n, log));
    sequence.newSequence();
    // This form writes 128 as the bare octet 80. The call after it adds a zero so that the top bit
    // is not read as a sign, giving 0080.
    EXPECT_TRUE(sequence.appendUnsignedInt(n, log));
    EXPECT_TRUE(sequence.appendUnsignedInt_ensure7bit(n, log));
    ZelvaneMp::mpint_from_radix(n, "-5", 10);
    // For a negative number the result is false, yet its magnitude is added, which is the 020105
    // at the end of the expected bytes.
    EXPECT_FALSE(sequence.appendUnsignedInt(n, log));
    EXPECT_EQ(encoded(sequence), "300a02018002020080020105");
    mp_int read;
    EXPECT_TRUE(sequence.getSubItem_doNotDelete(1)->get_mp(read));
    EXPECT_EQ(ZelvaneMp::mp_get_int(read), 128u);
    StringBuffer text;
    sequence.getSubItem_doNotDelete(0)->getOidStr(text);
    // Asking an integer for its identifier gives this fixed text instead of an empty one.
    EXPECT_STREQ(text.getString(), "NOT AN OID");
}

TEST(Der, DigestInfos) {
    // Both forms name the same hash. The first has a null parameter after the identifier; bare
    // leaves it out, which makes both sequences two octets shorter: 31 becomes 2f and 0d becomes
    // 0b.
    const std::string hash(32, '\x11'), prefix = "3031300d060960864801650304020105000420",
                                        bare =
                                            "302f300b0609608648016503040201"
                                            "0420";
    DataBuffer info;
    ASSERT_TRUE(Der::encodeDigestInfo(_zvHash::idSha256, true, bytesOf(hash), 32, info));
    EXPECT_EQ(toHex(info), prefix + toHex(hash));
    // 0 names no hash, so no identifier can be written.
    EXPECT_FALSE(Der::encodeDigestInfo(0, true, bytesOf(hash), 32, info));

    struct Case {
        std::string hex;
        bool good;
    };
    // Either form of the parameter is accepted, but otherwise the structure must match exactly,
    // down to the last octet. A single 00 behind a good one is enough to refuse it.
    for (const Case& c : {
             Case{prefix + toHex(hash), true},
             {bare + toHex(hash), true},
             {prefix + toHex(hash) + "00", false},
             // A length in the long form; a parameter that isn't null; a hash that is too short; an unknown identifier
             {"308131300d060960864801650304020105000420" + toHex(hash), false},
             {"3032300e06096086480165030402010401000420" + toHex(hash), false},
             {"3030300d06096086480165030402010500041f" + toHex(hash.substr(1)), false},
             {"3031300d0609608648016503040263"
              "05000420" +
                  toHex(hash),
              false},
             {"300405000500", false},
             {"0500", false},
             {"", false},
         }) {
        const std::string bytes = fromHex(c.hex);
        DataBuffer digest;
        int id = 0;
        EXPECT_EQ(Der::readDigestInfo(bytesOf(bytes), static_cast<unsigned int>(bytes.size()), id, digest), c.good)
            << c.hex;
        // A refusal must leave the digest empty, so that no partial hash reaches the caller.
        EXPECT_EQ(toHex(digest), c.good ? toHex(hash) : "");
        if (c.good) {
            EXPECT_EQ(id, _zvHash::idSha256);
        }
    }
}

}  // namespace
