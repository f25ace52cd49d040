/*
 * Checks a buffer that is read at the front while data is added at the back, first in one thread,
 * then with two threads sharing a view and no lock of their own.
 */
#include <gtest/gtest.h>

#include <string>
#include <thread>

#include "core/buffers/DataBufferView.h"

TEST(DataBufferView, TakesFromTheFront) {
    DataBufferView view;
    DataBuffer out;
    view.append(std::string(30000, 'x').data(), 30000);
    EXPECT_TRUE(view.takeNBytes(19000, out));
    EXPECT_TRUE(view.takeNBytes(1000, out));
    EXPECT_EQ(view.getViewSize(), 10000u);
    EXPECT_FALSE(view.takeNBytes(10001, out));
    EXPECT_EQ(out.getSize(), 20000u);
    view.append("yz", 2);
    out.clear();
    EXPECT_TRUE(out.appendView(view));
    EXPECT_EQ(out.lastByte(), 'z');
    EXPECT_EQ(out.getSize(), 10002u);
    view.addToViewIdx(10002);
    EXPECT_EQ(view.getViewData(), nullptr);
    EXPECT_TRUE(view.takeNBytes(0, out));
}

TEST(DataBufferView, OneThreadFeedsAnother) {
    DataBufferView view;
    constexpr unsigned int kTotal = 3000000;
    std::thread producer([&view] {
        for (unsigned int i = 0; i < kTotal; i += 4) view.append(&i, 4);
    });
    unsigned int wrong = 0;
    for (unsigned int i = 0, got; i < kTotal;) {
        // A refused take means that four bytes are not there yet, so the loop tries again with the
        // same i. Each value is its own offset, which exposes lost or repeated bytes.
        if (!view.takeNBytesP(4, &got)) continue;
        wrong += got != i;
        i += 4;
    }
    producer.join();
    EXPECT_EQ(wrong, 0u);
    EXPECT_EQ(view.getViewSize(), 0u);
}
