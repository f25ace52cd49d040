/*
 * Drives ClsAsn through its public calls: items are built by appending, loaded from hex or binary,
 * edited in place, and read back as hex DER or text. An object taken from a list with GetSubItem
 * or GetLastSubItem works on the same tree, so a change made through it shows in the parent's
 * encoding. A refused load or append is told by the return value, and for some loads by the logged
 * message too. The last tests hold the rules that are easiest to break: untouched items keep the
 * lengths they came with, and a part stays usable after its tree is gone.
 */
#include "asn1/ClsAsn.h"
#include "pki/crypt/CryptTest.h"

using Asn = Held<ClsAsn>;

// An object that holds no item and one nested too deep to encode both give failed.
static string hexOf(const Asn& asn) {
    XString out;
    return asn->GetEncodedDer("hexlower"_x, out) ? out.getUtf8() : "failed";
}

static string textOf(const Asn& asn) {
    XString out;
    asn->get_ContentStr(out);
    return out.getUtf8();
}

TEST(AsnObject, AppendsEachKind) {
    const Asn asn;
    // Nothing is loaded yet, so there is nothing to encode. The first append turns the empty
    // object into a sequence, which is why the expected bytes start with 0x30.
    EXPECT_EQ(hexOf(asn), "failed");
    EXPECT_TRUE(asn->AppendInt(128));
    // The octets are taken as an unsigned number, so 80 gets a zero in front and equals the 128
    // above.
    EXPECT_TRUE(asn->AppendBigInt("80"_x, "hex"_x));
    EXPECT_TRUE(asn->AppendBits("FF"_x, "hex"_x));
    EXPECT_TRUE(asn->AppendOctets(""_x, "hex"_x));
    EXPECT_TRUE(asn->AppendBool(true));
    EXPECT_TRUE(asn->AppendNull());
    EXPECT_TRUE(asn->AppendOid("1.2.3"_x));
    EXPECT_TRUE(asn->AppendContextConstructed(0));
    // 31 is the first tag number that no longer fits the identifier octet, so it goes out as 9f
    // 1f.
    EXPECT_TRUE(asn->AppendContextPrimitive(31, "0102"_x, "hex"_x));
    EXPECT_TRUE(asn->AppendSet());
    EXPECT_TRUE(asn->AppendTime("utc"_x, " 240305090703Z"_x));
    // Refused appends must leave nothing behind; the expected bytes below have no trace of these
    // five. 300 does not fit an octet, and -1 is no tag number.
    EXPECT_FALSE(asn->AppendOid("x"_x));
    EXPECT_FALSE(asn->AppendOctets("300"_x, "declist"_x));
    EXPECT_FALSE(asn->AppendContextConstructed(-1));
    EXPECT_FALSE(asn->AppendString("utf-8"_x, "a"_x));
    EXPECT_FALSE(asn->AppendTime("Generalized"_x, ""_x));
    const string expected =
        toHex(cms::der(0x30, fromHex("02020080 02020080 030200ff 0400 0101ff 0500 06022a03 a000 9f1f020102 3100 170d") +
                                 "240305090703Z"));
    EXPECT_EQ(hexOf(asn), expected);
    XString xml;
    const Asn copy;
    // The way through XML must give back the same octets, the tagged items included.
    EXPECT_TRUE(asn->AsnToXml(xml));
    EXPECT_TRUE(copy->LoadAsnXml(xml));
    EXPECT_EQ(hexOf(copy), expected);
}

TEST(AsnObject, Strings) {
    // An empty der means that the type cannot hold the text and the append is refused. The same
    // letter takes two octets in t61 (an accent, then e), two in bmp and four in universal.
    const struct {
        const char *type, *der, *text;
    } cases[] = {{"IA5 ", "", ""},
                 {"numeric", "", ""},
                 {"utf8", "0c0331c3a9", "1\xC3\xA9"},
                 {"t61", "140331c265", "1\xC3\xA9"},
                 {"bmp", "1e04003100e9", "1\xC3\xA9"},
                 {"universal", "1c0800000031000000e9", "1\xC3\xA9"}};
    for (const auto& c : cases) {
        const Asn list;
        ASSERT_EQ(list->AppendString(Text(c.type), "1\xC3\xA9"_x), *c.der != 0) << c.type;
        if (!*c.der) continue;
        const Asn item(list->GetLastSubItem());
        EXPECT_EQ(hexOf(item), c.der);
        EXPECT_EQ(textOf(item), c.text) << c.type;
        item->put_ContentStr("2"_x);
        // The new text was set through item but is read through a fresh object from the list,
        // which shows that both refer to one node.
        EXPECT_EQ(textOf(Asn(list->GetSubItem(0))), "2") << c.type;
    }
}

TEST(AsnObject, TypesLackCharacters) {
    // In the bmp row the first character is U+FFFD, which fits 16 bits, and the second lies above
    // U+FFFF, which AppendString does not accept for this type.
    const struct {
        const char *type, *fits, *lacks;
    } cases[] = {{"printable", "Az09 '()+,-./:=?@*_&", "\xC3\xA9"},
                 {"visible", " @~", "\xC3\xA9"},
                 {"ia5", "\n\x7F", "\xC3\xA9"},
                 {"numeric", "0 9", "-a"},
                 {"bmp", "\xEF\xBF\xBD", "\xF0\x9F\x98\x80"}};
    for (const auto& c : cases) {
        const Asn list;
        EXPECT_TRUE(list->AppendString(Text(c.type), Text(c.fits))) << c.type;
        const Asn item(list->GetSubItem(0));
        // Setting text has no result to check, so only the leading 1 is compared. The item must
        // still take valid text afterwards.
        item->put_ContentStr(Text(string("1") + c.lacks));
        EXPECT_EQ(textOf(item).substr(0, 1), "1") << c.type;
        item->put_ContentStr(Text(c.fits));
        EXPECT_EQ(textOf(item), c.fits);
        // ASCII characters are tried one by one, so - and a must each be refused on their own. A
        // multi-byte character is passed whole, since cutting it would make invalid UTF-8.
        for (const char* p = c.lacks; *p; p += c.lacks[0] & 0x80 ? strlen(p) : 1)
            EXPECT_FALSE(list->AppendString(Text(c.type), Text(string(p, *p & 0x80 ? strlen(p) : 1).c_str()))) << p;
    }
}

// Each begins with what could be an identifier and a length.
TEST(AsnObject, OnlyWholeItemsAreLoaded) {
    // H and e read as an identifier and a length of 101, so an item would need 103 octets. One
    // line has 97, so the plain text case doubles it to make the length fit.
    const string line =
        "Hello world, this is a text that is longer than the letter e would be as a length, which is 101. ";
    const struct {
        string data;
        const char* message;
    } cases[] = {{"-----BEGIN CERTIFICATE-----\n" + line, "This is PEM, not DER."},
                 {"<!DOCTYPE html>\n<html><head><title>" + line, "no ASN.1"},
                 {line + line, "This is text, not DER."},
                 {fromHex("3006 020105 0409 00"), "within an ASN.1 element"},
                 {fromHex("3004 020105 04"), "damaged"},
                 {fromHex("3005 0000 020105"), "damaged"},
                 {fromHex("3080 020105"), "damaged"}};
    for (const auto& c : cases) {
        const Asn asn;
        EXPECT_FALSE(asn->LoadBinary(Bytes(c.data))) << c.data;
        EXPECT_TRUE(asn.logged(c.message)) << c.message;
    }
    const Asn asn;
    EXPECT_FALSE(asn->LoadBinaryFile("no/such.der"_x));
    EXPECT_TRUE(asn.logged("Failed to load ASN.1 from file"));
    // Octets behind a whole item do not spoil the load, and the indefinite length comes out
    // definite.
    EXPECT_TRUE(asn->LoadBinary(Bytes(fromHex("3080 020105 0000 ffff"))));
    EXPECT_EQ(hexOf(asn), "3003020105");
}

TEST(AsnObject, Contents) {
    const Asn asn;
    // 0080000000 is 2147483648, one more than an int holds, so the value is 0. So is that of
    // 820105, whose tag is not that of an integer.
    for (const auto& [der, value] : {std::pair{"0201ff", -1},
                                     {"020480000000", INT32_MIN},
                                     {"02050080000000", 0},
                                     {"020105ff", 5},
                                     {"820105", 0}}) {
        ASSERT_TRUE(asn->LoadEncoded(Text(der), "hex"_x));
        EXPECT_EQ(asn->get_IntValue(), value) << der;
    }
    // The object still holds 820105 from the last round, a primitive item that cannot take parts.
    EXPECT_FALSE(asn->AppendNull());
    // For a bit string the octet with the count of unused bits is added on writing and left out on
    // reading, so ab is stored as 00 ab. The tagged item stores ab alone.
    for (const auto& [before, after] : {std::pair{"030100", "030200ab"}, {"8300", "8301ab"}}) {
        XString content;
        EXPECT_TRUE(asn->LoadEncoded(Text(before), "hex"_x));
        EXPECT_TRUE(asn->SetEncodedContent("ab"_x, "hex"_x));
        EXPECT_TRUE(asn->GetEncodedContent("hex"_x, content));
        EXPECT_EQ(hexOf(asn), after);
        EXPECT_STREQ(content.getUtf8(), "AB");
    }
    asn->LoadEncoded("06022a03"_x, "hex"_x);
    // Text that is no identifier leaves the old one in place.
    asn->put_ContentStr("no identifier"_x);
    EXPECT_EQ(textOf(asn), "1.2.3");
    asn->LoadEncoded("30020500"_x, "hex"_x);
    // Setting a number replaces the whole sequence with an integer.
    asn->put_IntValue(7);
    EXPECT_EQ(hexOf(asn), "020107");
    // A failed load does not keep the earlier item; the object is empty afterwards.
    EXPECT_FALSE(asn->LoadEncoded("3005"_x, "hex"_x));
    EXPECT_EQ(hexOf(asn), "failed");
}

// DER wants the shortest one, but what a signature covers must come out as it came.
TEST(AsnObject, OnlyWhatChangesGetsAnotherLength) {
    // Both items use the long form 81 where one octet would do. Only a changed item and those
    // around it get new lengths: with the integer set to 07 the first part shrinks to 5 octets,
    // and with the 8 of the neighbour the root becomes 300d. The neighbour's own 3081 and 0481
    // must stay.
    const string part = "308103020105", neighbour = "3081050481026162";
    const struct {
        string before;
        bool (*change)(const Asn& firstPart);
        string after;
    } cases[] = {
        {"30810e" + part + neighbour, [](const Asn&) { return true; }, "30810e" + part + neighbour},
        {"30810e" + part + neighbour,
         [](const Asn& item) { return Asn(item->GetSubItem(0))->SetEncodedContent("07"_x, "hex"_x); },
         "300d3003020107" + neighbour},
        {"3080" + part + neighbour + "0000", [](const Asn& item) { return item->AppendNull(); },
         "300f30050201050500" + neighbour},
        {"30818b308180047e" + string(252, '0') + neighbour, [](const Asn& item) { return item->DeleteSubItem(0); },
         "300a3000" + neighbour},
    };
    for (const auto& c : cases) {
        const Asn asn;
        ASSERT_TRUE(asn->LoadEncoded(Text(c.before), "hex"_x)) << c.before;
        EXPECT_TRUE(c.change(Asn(asn->GetSubItem(0))));
        EXPECT_EQ(hexOf(asn), c.after);
    }
}

TEST(AsnObject, PartsOutliveATreeOfAnyDepth) {
    const Asn root;
    const Asn cursor(root->AppendSequenceR());
    // AppendSet2 moves the cursor into the set it adds, so each round goes one level deeper. A
    // release that called itself for each level would need a stack of that depth.
    for (int i = 0; i < 200000; ++i) ASSERT_TRUE(cursor->AppendSet2());
    EXPECT_EQ(hexOf(root), "failed");
    EXPECT_TRUE(cursor->AppendNull());
    // This cuts off the whole chain, yet the cursor keeps its own innermost set, with the null in
    // it.
    EXPECT_TRUE(root->DeleteSubItem(0));
    EXPECT_EQ(hexOf(root), "3000");
    EXPECT_EQ(hexOf(cursor), "31020500");
    EXPECT_EQ(root->GetLastSubItem(), nullptr);
}
