/*
 * Reads BER in place through BerSlice, without building a tree first. Navigation from one slice to
 * the next yields a slice even when nothing is there, so calls can be chained and tested at the
 * end. The tests keep two cases apart: a slice past the last part is false but not damaged, while
 * a broken header or length is damage. Typed getters then turn content into text, times and
 * numbers, or refuse.
 */
#include <gtest/gtest.h>

#include "asn1/BerSlice.h"
#include "core/time/ZelvaneSysTime.h"
#include "support/AnsiCodePage.h"
#include "support/Certs.h"
#include "support/Hex.h"

namespace {

// A temporary string passed here lives to the end of the full expression, so a slice kept longer
// needs its bytes in a variable.
BerSlice sliceOf(const std::string& bytes) { return {bytesOf(bytes), static_cast<unsigned int>(bytes.size())}; }

TEST(BerSlice, FollowsIndefiniteLengthsAndJoinsPieces) {
    // The 0000 inside 04020000 is content, not an end mark. The pieces 0000 and 43, one of them a
    // level deeper, join to 000043.
    const std::string ber = fromHex("3080 020105 2480 04020000 2403 040143 0000 a003 0101ff 0000 0500");
    const BerSlice root = sliceOf(ber);
    EXPECT_TRUE(root.isWellFormed());
    EXPECT_EQ(root.numParts(), 3);
    EXPECT_TRUE(root.next().is(BerSlice::kNull));
    EXPECT_TRUE(root.next().isLast());
    DataBuffer octets;
    EXPECT_TRUE(root.part(1).getOctets(octets));
    EXPECT_EQ(toHex(octets), "000043");
    EXPECT_TRUE(root.find(BerSlice::constructedTag(0)).first().isTrue());
    EXPECT_FALSE(root.part(3));
    EXPECT_FALSE(root.part(3).isDamaged());
    EXPECT_FALSE(root.part(7).first().next().encapsulated());
}

TEST(BerSlice, DamageIsNotTheEnd) {
    std::string indefinite, definite;
    // One level more than is allowed, so only the depth makes these two malformed.
    for (int i = 0; i < 101; ++i) indefinite = fromHex("3080") + indefinite + fromHex("0000");
    for (int i = 0; i < 101; ++i) definite = tlv(0x30, definite);
    for (const std::string& ber : {fromHex("3005 020105"), fromHex("3080 020105"), fromHex("0480 0000"), fromHex("30"),
                                   fromHex("3004 020105 02"), fromHex("3002 0000"), fromHex("3084ffffffff 00"),
                                   fromHex("3080 0484ffffffff 0000"), indefinite, definite})
        EXPECT_FALSE(sliceOf(ber).isWellFormed()) << toHex(ber);
    // The depth counts only for the full check; single steps still work on the same bytes.
    EXPECT_TRUE(sliceOf(definite).first().isConstructed());
    EXPECT_TRUE(sliceOf(fromHex("3004 020105 02")).part(1).isDamaged());
    // Cutting the outer 3080 leaves 100 levels and a spare end mark behind them, which does no
    // harm.
    EXPECT_TRUE(sliceOf(indefinite.substr(2)).isWellFormed());  // 100 levels
}

TEST(BerSlice, Values) {
    // A zero octet within a text becomes U+FFFD, while zeros at its end are dropped. Type 14 is
    // read both ways: fc alone and the UTF-8 pair c3bc each give the same letter.
    const std::pair<const char*, const char*> texts[] = {
        {"1e06 0041d83dde00", "A\xF0\x9F\x98\x80"},
        {"1c04 000000e4", "\xC3\xA4"},
        {"1a02 4142", "AB"},
        {"1605 6100620000", "a\xEF\xBF\xBD\x62"},
        {"8201 78", "x"},
        {"1403 4afc72", "Jür"},
        {"1404 4ac3bc72", "Jür"},
    };
    const AnsiCodePage unicode(65001);
    for (const auto& [hex, expected] : texts) {
        StringBuffer text;
        EXPECT_TRUE(sliceOf(fromHex(hex)).getText(text));
        EXPECT_STREQ(text.getString(), expected);
    }
    // Two-digit years up to 49 belong to 2000 and those from 50 to 1900. Seconds may be missing,
    // and a fraction is cut off. 2023 has no 29 February, so that row is refused, which shows as
    // -1.
    const std::pair<std::string, long long> times[] = {
        {tlv(0x17, "491231235959Z"), 2524607999},
        {tlv(0x17, "5001010000Z"), -631152000},
        {tlv(0x18, "20500101000000.5Z"), 2524608000},
        {tlv(0x17, "230229000000Z"), -1},
        {tlv(0x17, "23010100000xZ"), -1},
        {tlv(0x04, "230101000000Z"), -1},
    };
    for (const auto& [ber, expected] : times) {
        ZelvaneSysTime time;
        EXPECT_EQ(sliceOf(ber).getTime(time) ? time.toUnixTime_gmt64() : -1, expected) << ber;
    }
    uint32_t number = 0;
    EXPECT_TRUE(sliceOf(fromHex("0205 00ffffffff")).getUint32(number));
    EXPECT_EQ(number, UINT32_MAX);
    // 2 to the power of 32 needs one bit too many, and 0201ff is negative.
    EXPECT_FALSE(sliceOf(fromHex("0205 0100000000")).getUint32(number));
    EXPECT_FALSE(sliceOf(fromHex("0201ff")).getUint32(number));
    // The last octet, 81, announces another that never comes, so the match fails although the
    // first three octets are right.
    EXPECT_FALSE(sliceOf(fromHex("0604 551d0e81")).isOid("2.5.29.14"));
}

}  // namespace
