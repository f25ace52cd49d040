/*
 * Checks the Asn1 tree from both ends: hex input is decoded into nodes, or nodes are built from
 * values, and the encoding that comes out is compared as hex. A refusal on either side shows as
 * the text none, so one table can hold good and bad rows. Nodes are counted by reference, so a
 * root lives in a Node for the length of its scope, while pointers to parts inside a tree are
 * borrowed from it. Later tests walk and change a tree, decode it level by level and probe the
 * nesting limit.
 */
#include <gtest/gtest.h>

#include "asn1/Asn1.h"
#include "core/log/LogNull.h"
#include "core/strings/StringBuffer.h"
#include "crypto/hash/_zvHash.h"
#include "support/Hex.h"
#include "support/TempDir.h"

namespace {

// A reference that goes at the end of the scope.
struct Node {
    // Takes over the one reference the caller holds and adds none of its own. Null is allowed, so
    // a refused decode can be wrapped too and tested with operator bool.
    explicit Node(Asn1* n) : node(n) {}
    ~Node() {
        if (node) node->decRefCount();
    }
    Asn1* operator->() const { return node; }
    explicit operator bool() const { return node; }
    Asn1* node;
};

// The node returned is the caller's to release, hence the Node around each call. The count is
// written through used even when decoding is refused, so a caller may pass a variable it has not
// set.
Asn1* decode(const std::string& bytes, unsigned int* used = nullptr) {
    LogNull log;
    unsigned int consumed = 0;
    Asn1* node = Asn1::DecodeToAsn(bytesOf(bytes), static_cast<unsigned int>(bytes.size()), consumed, log);
    if (used) *used = consumed;
    return node;
}

// A null node and a failed encoding both give none, so such a row does not tell which of the two
// happened.
std::string encoded(const Asn1* node, bool keepIndefinite = false) {
    LogNull log;
    DataBuffer out;
    return node && node->EncodeToDer(out, keepIndefinite, log) ? toHex(out) : "none";
}

std::string content(const Asn1* node) {
    DataBuffer out;
    return node && node->getAsnContent(out) ? toHex(out) : "none";
}

TEST(Asn1, DecodesAndEncodesAgain) {
    struct Case {
        const char *given, *der, *kept;
        unsigned int consumed;
    };
    // Each row holds the input, its encoding with definite lengths, the encoding that keeps
    // indefinite ones, and the octets consumed. 3080 020105 0000 becomes 3003020105 and consumes 7
    // octets, the end mark included. A long-form length stays long but loses spare zeros, so 0482
    // 0005 comes out as 0481 05. In 3007 3003 020501 0500 the inner integer claims 5 octets where
    // 1 is left, so its parent shrinks to 3000 while the outer sequence still reads 0500.
    for (const Case& c : {
             Case{"3000", "3000", "3000", 2},
             {"3000ff", "3000", "3000", 2},
             {"3080 020105 0000", "3003020105", "30800201050000", 7},
             {"3080 a080 0500 0000 0000 01", "3004a0020500", "3080a080050000000000", 10},
             {"0481 03 414243", "048103414243", "048103414243", 6},
             {"0482 0005 4142434445", "0481054142434445", "0481054142434445", 9},
             {"9f8100 00", "9f810000", "9f810000", 4},
             {"bf1f 02 0500", "bf1f020500", "bf1f020500", 5},
             {"5f8fffff7f 01 aa", "5f8fffff7f01aa", "5f8fffff7f01aa", 7},
             {"3009 0480 0500 0000 020105", "30050400020105", "30050400020105", 11},
             // What is damaged inside ends its parent's parts, no more.
             {"3006 0201050203 0500", "3003020105", "3003020105", 8},
             {"3007 3003 020501 0500", "300430000500", "300430000500", 9},
             // Not ASN.1 at all
             {"", "none", "none", 0},
             {"05", "none", "none", 0},
             {"0001", "none", "none", 0},
             {"0000", "none", "none", 2},
             {"0485 0000000001 41", "none", "none", 0},
             {"0402 41", "none", "none", 0},
             {"1f8f808080 01 00", "none", "none", 0},
             {"0484 ffffffff 41", "none", "none", 0},
         }) {
        unsigned int consumed;
        const Node node(decode(fromHex(c.given), &consumed));
        EXPECT_EQ(encoded(node.node), c.der) << c.given;
        EXPECT_EQ(encoded(node.node, true), c.kept) << c.given;
        // The count is compared only for input that gave a node.
        if (node) {
            EXPECT_EQ(consumed, c.consumed) << c.given;
        }
    }
}

TEST(Asn1, MakesNodes) {
    // Integers take the fewest octets that keep the sign: 128 needs a zero in front because 80
    // alone reads as -128. The first two arcs of an identifier share one number, 40 * first +
    // second, so 2.999 is 1079, written 88 37 in base 128. Under 0 and 1 the second arc must stay
    // below 40, which is why 1.39 gives 4f and 1.40 gives none.
    const struct {
        Asn1* node;
        const char* der;
    } cases[] = {
        {Asn1::newInteger(0), "020100"},
        {Asn1::newInteger(127), "02017f"},
        {Asn1::newInteger(128), "02020080"},
        {Asn1::newInteger(-1), "0201ff"},
        {Asn1::newInteger(-128), "020180"},
        {Asn1::newInteger(-129), "0202ff7f"},
        {Asn1::newInteger(-256), "0202ff00"},
        {Asn1::newInteger(2147483647), "02047fffffff"},
        {Asn1::newInteger(-2147483647 - 1), "020480000000"},
        {Asn1::newUnsignedInteger2(bytesOf("\x80"), 1), "02020080"},
        {Asn1::newUnsignedInteger2(bytesOf("\x7F"), 1), "02017f"},
        {Asn1::newUnsignedInteger2(bytesOf(""), 0), "none"},
        {Asn1::newSignedInteger3(bytesOf("\x80"), 1), "020180"},
        {Asn1::newBoolean(true), "0101ff"},
        {Asn1::newNull(), "0500"},
        {Asn1::newBitString(nullptr, 0), "030100"},
        {Asn1::newBitString(bytesOf("ABCDEFGH"), 8), "0309004142434445464748"},
        {Asn1::newOctetString(bytesOf("ABCDEFGHI"), 9), "0409414243444546474849"},
        {Asn1::newBmpString("AB\xF0\x9F\x98\x80"), "1e0800410042d83dde00"},
        {Asn1::newUniversalString("A"), "1c0400000041"},
        {Asn1::newAsnString(Asn1::kUtf8String, nullptr), "0c00"},
        {Asn1::newUtcTime2("240102030405Z"), "170d3234303130323033303430355a"},
        {Asn1::newOid(" 1.3. 6 .1\t"), "06032b0601"},
        {Asn1::newOid("1.2.840.113549"), "06062a864886f70d"},
        {Asn1::newOid("2.999.3"), "0603883703"},
        {Asn1::newOid("1.39"), "06014f"},
        {Asn1::newOid("1.40"), "none"},
        {Asn1::newOid("0.999.1"), "none"},
        {Asn1::newOid("3.1"), "none"},
        {Asn1::newOid("1 .3"), "none"},
        {Asn1::newOid("1..3"), "none"},
        {Asn1::newOid(".1.3"), "none"},
        {Asn1::newOid("1."), "none"},
        {Asn1::newOid("1"), "none"},
        {Asn1::newOid("1.3.x"), "none"},
    };
    // The temporary Node lives to the end of the full expression, so each node is released only
    // after it has been encoded.
    for (const auto& c : cases) EXPECT_EQ(encoded(Node(c.node).node), c.der);
    // The form YYMMDDHHMMSSZ has 13 octets, which makes 26 hex digits. The time itself is not
    // compared.
    EXPECT_EQ(content(Node(Asn1::newUtcTime2("now")).node).size(), 26u);
}

// Identifiers made from a UUID have an arc of 128 bits.
TEST(Asn1, ArcsOfAnyLength) {
    StringBuffer text;
    // 2.25 packs into 2 * 40 + 25 = 105, the leading 69. The long arc then fills 19 octets of 7
    // bits each, which no 64-bit integer could carry, and the last arc is the single 00.
    const char* const uuid = "2.25.329800735698586629295641978511506172918.0";
    const Node oid(Asn1::newOid(uuid));
    ASSERT_TRUE(oid);
    ASSERT_TRUE(oid->GetOid(text));
    EXPECT_STREQ(text.getString(), uuid);
    EXPECT_EQ(content(oid.node), "6983f09da7ebcfdee0c7a1a7b2c0948cc8f9d77600");

    // An arc of 1076 digits still passes, and one of 1077 is refused.
    const std::string digits(1076, '9'), tooLong = "2.25." + digits + "9";
    EXPECT_TRUE(Node(Asn1::newOid(("2." + digits).c_str())));
    EXPECT_FALSE(Node(Asn1::newOid(tooLong.c_str())));
}

// The root holds one sequence with an integer, an identifier and an octet string. The lone 05
// behind it has no length and is dropped. Each digit of a path picks a part counted from 1, so 12
// means the first part and then its second. The empty path is the root itself, and a path that
// enters a primitive node finds null.
TEST(Asn1, FindsWayInTree) {
    const Node root(decode(fromHex("300f 300c 020105 0603883703 0402 4142 05")));
    ASSERT_TRUE(root);
    StringBuffer oid;
    DataBuffer octets;
    EXPECT_TRUE(root->digForOid("12", oid));
    EXPECT_STREQ(oid.getString(), "2.999.3");
    EXPECT_TRUE(root->digForOctets("13", octets));
    EXPECT_EQ(toHex(octets), "4142");
    EXPECT_EQ(root->digForAsn(""), root.node);
    EXPECT_EQ(root->digForAsn("121"), nullptr);
    EXPECT_EQ(root->digForAsn("0"), nullptr);
    EXPECT_FALSE(root->digForOctets("11", octets));

    // getAsnPart and deletePart count from 0, unlike the digits of a path.
    Asn1* inner = root->getAsnPart(0);
    // The identifier is primitive, and inner is its own parent, so accepting this would close a
    // loop in the tree.
    EXPECT_FALSE(inner->getAsnPart(1)->AppendPart(inner));
    ASSERT_TRUE(inner->deletePart(1));
    // Two parts are left after the deletion, so index 2 is already past the end.
    EXPECT_FALSE(inner->deletePart(2));
    for (int i = 0; i < 5; ++i) ASSERT_TRUE(inner->AppendPart(Asn1::newInteger(i)));
    EXPECT_EQ(encoded(root.node), "3018301602010504024142020100020101020102020103020104");
}

TEST(Asn1, ReadsNumbers) {
    struct Case {
        const char *octets, *positive;
        unsigned int low;
    };
    // Only 00ff80 loses its leading zero here; 0080 and 00ff7f keep theirs. The low number comes
    // from the last four octets, so 0102030405 gives 0x02030405.
    for (const Case& c : {Case{"0080", "0080", 0x80},
                          {"00ff80", "ff80", 0xFF80},
                          {"00ff7f", "00ff7f", 0xFF7F},
                          {"0102030405", "0102030405", 0x02030405},
                          {"", "", 0}}) {
        const std::string bytes = fromHex(c.octets);
        const Node node(Asn1::newUniversal(Asn1::kInteger, true, bytesOf(bytes), static_cast<unsigned>(bytes.size())));
        DataBuffer positive;
        node->GetPositiveIntegerContent2(positive);
        EXPECT_EQ(toHex(positive), c.positive);
        // Starts at 1 to show that empty content returns false and still sets the number to 0.
        unsigned int low = 1;
        EXPECT_EQ(node->GetUnsignedLong(low), !bytes.empty());
        EXPECT_EQ(low, c.low);
    }
    // The 07 counts the unused bits. It is not part of the octets handed out.
    const Node bits(decode(fromHex("0302 07 80")));
    DataBuffer octets;
    EXPECT_TRUE(bits->getBitString(octets));
    EXPECT_EQ(toHex(octets), "80");

    // The sign octet 00 is left out of the base64, so only fb ff is encoded. Extending to 4 octets
    // puts zeros back in front: 00 00 fb ff gives AAD7_w.
    const Node odd(decode(fromHex("0203 00fbff")));
    StringBuffer standard, url, padded;
    EXPECT_TRUE(odd->getAsnContentB64(standard, true));
    EXPECT_STREQ(standard.getString(), "+/8=");
    EXPECT_TRUE(odd->getAsnContentB64(url, false));
    EXPECT_STREQ(url.getString(), "-_8");
    EXPECT_TRUE(odd->getAsnContentB64_zeroExtended(padded, false, 4));
    EXPECT_STREQ(padded.getString(), "AAD7_w");
}

TEST(Asn1, OneStepLeavesContentAsItCame) {
    LogNull log;
    // The lengths 81 04 and 81 01 are longer than they need to be. They must survive each stage of
    // decoding, so the encoding is compared with the input after every step.
    const std::string der = fromHex("300c 3081 04 0281 0105 a103 020180");
    const Node root(Asn1::DecodeToAsn_1Step(bytesOf(der), static_cast<unsigned int>(der.size()), log));
    ASSERT_TRUE(root);
    EXPECT_EQ(root->numAsnParts(), 0);
    EXPECT_EQ(encoded(root.node), toHex(der));
    ASSERT_TRUE(root->DecodeInner(false, log));
    ASSERT_EQ(root->numAsnParts(), 2);
    // Only one level has been opened so far, so the inner sequence still has no parts.
    EXPECT_EQ(root->getAsnPart(0)->numAsnParts(), 0);
    EXPECT_EQ(encoded(root.node), toHex(der));
    ASSERT_TRUE(root->getAsnPart(0)->DecodeInner(true, log));
    EXPECT_EQ(root->getAsnPart(0)->getAsnPart(0)->asnIntValue(), 5u);
    EXPECT_EQ(encoded(root.node), toHex(der));
}

TEST(Asn1, NestsToALimit) {
    LogNull log;
    std::string open, closed;
    // Each round wraps the text so far in a sequence with a four-octet header, so 100 rounds give
    // 400 octets, or 0x0190. The size is read before the assignment replaces the string.
    for (int i = 0; i < 100; ++i) {
        open += fromHex("3080");
        closed = std::string("\x30") + static_cast<char>(0x82) + static_cast<char>(closed.size() >> 8) +
                 static_cast<char>(closed.size()) + closed;
    }
    const Node deepest(decode(closed));
    ASSERT_TRUE(deepest);
    EXPECT_NE(encoded(deepest.node), "none");
    EXPECT_TRUE(Node(decode(open)));
    EXPECT_FALSE(Node(decode(open + open)));
    // One more header, with that length 0x0190, makes the 101st level, which is refused.
    EXPECT_FALSE(Node(decode(std::string("\x30\x82\x01\x90", 4) + closed)));

    const Node outer(Asn1::newSequence());
    // AppendPart takes over a reference, and the Node named deepest gives one back as well, so the
    // node needs two.
    deepest->incRefCount();
    ASSERT_TRUE(outer->AppendPart(deepest.node));
    // Appending past the limit succeeds; it is the encoder that refuses the 101 levels.
    EXPECT_EQ(encoded(outer.node), "none");
}

TEST(Asn1, ReadsPssParameters) {
    LogNull log;
    int hash, mask;
    unsigned int salt;
    // The parameters carry three tagged fields: a0 with the hash, a1 with the mask function and
    // its own hash, and a2 with the salt length 0x14, which is 20.
    const Node all(
        decode(fromHex("304106092a864886f70d01010a3034a00f300d06096086480165030402010500a11c301a06092a864886f70d0101083"
                       "00d06096086480165030402030500a203020114")));
    ASSERT_TRUE(all);
    EXPECT_TRUE(Asn1::parseRsaSsaPssParams(*all.node, hash, mask, salt, log));
    EXPECT_EQ(hash, _zvHash::idSha256);
    EXPECT_EQ(mask, _zvHash::idSha512);
    EXPECT_EQ(salt, 20u);
    // The first has the right identifier but an empty parameter sequence, and no defaults are
    // filled in for it. The second is the identifier of a hash with a null behind it.
    const Node none(decode(fromHex("300d06092a864886f70d01010a3000"))),
        other(decode(fromHex("300d06096086480165030402010500")));
    EXPECT_FALSE(Asn1::parseRsaSsaPssParams(*none.node, hash, mask, salt, log));
    EXPECT_FALSE(Asn1::parseRsaSsaPssParams(*other.node, hash, mask, salt, log));
}

TEST(Asn1, NamesOfTypes) {
    // Each name must lead back to its tag. Tags 14 and 15 have none, and the way back then gives
    // 0.
    for (unsigned int tag = 1; tag < 31; ++tag) {
        const bool named = tag != 14 && tag != 15;
        EXPECT_EQ(Asn1::tagStringToInt(Asn1::getTagString(tag)), named ? tag : 0);
    }
    EXPECT_EQ(Asn1::tagStringToInt("UTF8STRING"), 12u);
    EXPECT_STREQ(Asn1::getTagString(31), "unknown");
}

}  // namespace
