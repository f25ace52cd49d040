#include <gtest/gtest.h>

#include <climits>

#include "core/buffers/DataBuffer.h"
#include "crypto/random/ZelvaneRand.h"

namespace {

TEST(ZelvaneRand, DrawsWithinTheRange) {
    int seen[3] = {};
    for (int i = 0; i < 300; i++) {
        int v = ZelvaneRand::randomInt(-1, 1);
        ASSERT_TRUE(v >= -1 && v <= 1);
        seen[v + 1]++;
    }
    for (int count : seen) EXPECT_GT(count, 40);
    EXPECT_EQ(7, ZelvaneRand::randomInt(7, 7));
    EXPECT_NE(ZelvaneRand::randomInt(INT_MIN, INT_MAX), ZelvaneRand::randomInt(INT_MIN, INT_MAX));
}

TEST(ZelvaneRand, AppendsBytesThatDiffer) {
    DataBuffer a, b;
    a.appendChar('x');
    EXPECT_TRUE(ZelvaneRand::randomBytes(100000, a));
    EXPECT_TRUE(ZelvaneRand::randomBytes(100000, b));
    EXPECT_EQ(100001u, a.getSize());
    EXPECT_EQ('x', a.firstByte());
    EXPECT_FALSE(a.equals(b));
    EXPECT_EQ(nullptr, a.findBytes("\0\0\0\0\0\0\0\0", 8));  // no part was left out
}

}  // namespace
