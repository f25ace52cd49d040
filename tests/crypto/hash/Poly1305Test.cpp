/*
 * Holds Poly1305 to fixed tags and then to itself. One-call tags for messages of growing length
 * must be the same from the processor's own code and the portable code, and an object fed in
 * pieces must agree. On processors with IFMA, two block functions start from equal accumulators
 * and must leave equal words.
 */
#include <gtest/gtest.h>

#include <string>

#include "core/buffers/DataBuffer.h"
#include "core/platform/CpuFeatures.h"
#include "core/strings/StringBuffer.h"
#include "crypto/hash/Poly1305.h"

namespace {

std::string mac(const DataBuffer& key, const DataBuffer& data) {
    unsigned char tag[16];
    StringBuffer hex;
    zv_poly1305(key.getData2(), data.getData2(), data.getSize(), tag);
    DataBuffer::toHexString2(tag, sizeof tag, false, hex);
    return hex.getString();
}

TEST(Poly1305, GivesThePublishedValues) {
    // Keys and blocks are little-endian numbers, the key a multiplier followed by a number added
    // at the end. With multiplier 2, sixteen FF bytes count as 2^129 - 1, including the bit above
    // the block; doubled that is 2^130 - 2, and modulo 2^130 - 5 it leaves 3.
    const std::string zeros(30, '0'), one = "01" + zeros, two = "02" + zeros, none = "00" + zeros, ones(32, 'F');
    const struct {
        std::string key, data, tag;
    } cases[] = {
        {"85D6BE7857556D337F4452FE42D506A80103808AFB0DB2FD4ABFF6AF4149F51B",
         "43727970746F6772617068696320466F72756D2052657365617263682047726F7570", "A8061DC1305136C6C22B8BAF0C0127A9"},
        // Sums around the modulus.
        {two + none, ones, "03" + zeros},
        {two + ones, two, "03" + zeros},
        {one + none, ones + "F0" + ones.substr(2) + "11" + zeros, "05" + zeros},
        {one + none, ones + "FBFEFEFEFEFEFEFEFEFEFEFEFEFEFEFE01010101010101010101010101010101", none},
        {two + none, "FD" + ones.substr(2), "FA" + ones.substr(2)},
        {"01000000000000000400000000000000" + none,
         "E33594D7505E43B900000000000000003394D7505E4379CD010000000000000000000000000000000000000000000000" + one,
         "14000000000000005500000000000000"},
    };
    for (const auto& c : cases) {
        DataBuffer key, data;
        key.appendEncoded(c.key.c_str(), "hex");
        data.appendEncoded(c.data.c_str(), "hex");
        EXPECT_EQ(c.tag, mac(key, data)) << c.data;
    }
}

TEST(Poly1305, TheProcessorsInstructionsChangeNothing) {
    // All bits set give the largest sums and products.
    for (unsigned char fill : {0xFF, 0x5A}) {
        DataBuffer key, data;
        key.appendCharN(fill, 32);
        for (int length = 0; length < 1400; ++length) {
            const std::string fast = mac(key, data);
            CpuFeatures::forcePortable(true);
            ASSERT_EQ(mac(key, data), fast) << length;
            // Must be switched back before the next round, or both tags would come from the
            // portable code.
            CpuFeatures::forcePortable(false);
            data.appendChar(fill == 0xFF ? fill : static_cast<unsigned char>(length * 37));
        }
        // In pieces, with one long one behind the first.
        unsigned char tag[16];
        StringBuffer hex;
        Poly1305 pieces(key.getData2());
        // The loop left 1400 bytes, 5 + 1200 + 195. The later pieces both begin 5 bytes into a
        // 16-byte block, so left-over bytes must be carried on correctly.
        pieces.add(data.getData2(), 5);
        pieces.add(data.getData2() + 5, 1200);
        pieces.add(data.getData2() + 1205, 195);
        pieces.finish(tag);
        DataBuffer::toHexString2(tag, sizeof tag, false, hex);
        EXPECT_EQ(mac(key, data), hex.getString());
    }
}

#if defined(__x86_64__)
TEST(Poly1305, VariantsReachTheSameSum) {
    if (!CpuFeatures::get().ifma) GTEST_SKIP() << "only one variant here";
    // The first three words hold 130 one bits, and the next two are the largest multiplier that
    // Poly1305's clamping allows, so carries are at their heaviest.
    Poly1305::Accumulator wide = {{~uint64_t{0}, ~uint64_t{0}, 3}, {0x0FFFFFFC0FFFFFFF, 0x0FFFFFFC0FFFFFFC}, {}, 0};
    wide.computePowers(8);
    // Copied after the powers are computed, so that both functions start from the same ones.
    Poly1305::Accumulator narrow = wide;
    unsigned char blocks[24 * 16];
    memset(blocks, 0xFF, sizeof blocks);
    poly1305BlocksIfma(wide, blocks, 24);
    poly1305BlocksAvx2(narrow, blocks, 24);
    for (int i = 0; i < 3; ++i) EXPECT_EQ(wide.h[i], narrow.h[i]) << i;
}
#endif

}  // namespace
