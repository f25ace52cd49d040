#include <gtest/gtest.h>

#include <thread>

#include "core/strings/_tsStringBuffer.h"

TEST(TsStringBuffer, IsWrittenAndReadByTwoThreads) {
    constexpr int kAppends = 5000;
    _tsStringBuffer shared;
    std::thread writer([&shared] {
        for (int i = 0; i < kAppends; ++i) shared.append("ab");
    });
    StringBuffer seen;
    while (shared.getSize() < 2 * kAppends) {
        seen.clear();
        EXPECT_TRUE(shared.toSb(seen));
        EXPECT_EQ(seen.getSize() % 2, 0u);
    }
    writer.join();
    shared.shorten(1);
    EXPECT_TRUE(shared.endsWith("ba"));
}
