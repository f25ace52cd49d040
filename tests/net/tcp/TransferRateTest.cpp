/*
 * Measures the throttle and the rate meter against the real clock, so the bounds leave slack for
 * coarse ticks and slow machines. Listener stands at the end of both paths: it asks for an abort
 * at each check and keeps the last rate reported to it.
 */
#include <gtest/gtest.h>

#include "core/log/LogNull.h"
#include "core/platform/Psdk.h"
#include "core/progress/PerformanceMon.h"
#include "core/progress/ProgressMonitor.h"
#include "net/tcp/BandwidthThrottle.h"

namespace {

struct Listener : ProgressEvent {
    void pevAbortCheck(bool& abort) override { abort = true; }
    void pevSendRate(int64_t byteCount, unsigned int bytesPerSec) override {
        ++calls;
        bytes = byteCount;
        rate = bytesPerSec;
    }
    int calls = 0;
    int64_t bytes = 0;
    unsigned int rate = 0;
};

TEST(BandwidthThrottle, SleepsUntilTheBytesMayGo) {
    LogNull log;
    BandwidthThrottle throttle;
    auto waited = [&](unsigned int bytes) {
        const unsigned int start = Psdk::getTickCount();
        EXPECT_FALSE(throttle.waitForGo(bytes, nullptr, log));
        return Psdk::getTickCount() - start;
    };
    EXPECT_LT(waited(10000000), 9000u);  // no limit
    throttle.setMaxBytesPerSec(100000);
    EXPECT_LT(waited(1000000), 9000u);  // nothing was sent before
    // This corrects the last entry from 1,000,000 bytes to 10,000. With the 10,000 asked for next,
    // 20,000 bytes are due at 100,000 a second.
    throttle.adjustLastBucket(10000 - 1000000);
    EXPECT_GE(waited(10000), 150u);  // 20,000 bytes need 200 ms

    Listener aborts;
    ProgressMonitor monitor(&aborts, 10, 100, 0);
    // A true result means the wait was aborted; these bytes alone would need ten seconds.
    EXPECT_TRUE(throttle.waitForGo(1000000, &monitor, log));
}

TEST(PerformanceMon, ReportsTheRateOfAllChunks) {
    LogNull log;
    Listener listener;
    ProgressMonitor monitor(&listener, 0, 100, 0);
    PerformanceMon rate;
    rate.m_kind = PerformanceMon::kSend;
    // An interval far longer than the test leaves two reports per chunk: one at its first update
    // and one at its end.
    rate.m_minEventIntervalMs = 60000;
    for (int chunk = 1; chunk <= 2; ++chunk) {
        rate.beginPerformanceChunk(log);
        Psdk::sleepMs(20);
        for (int i = 0; i < 10; ++i) rate.updatePerformance32(100, &monitor, log);
        EXPECT_EQ(listener.calls, 2 * chunk - 1);  // the first update, the others are too close to it
        rate.endPerformanceChunk(&monitor, log);
        EXPECT_EQ(listener.calls, 2 * chunk);
        EXPECT_EQ(listener.bytes, 1000 * chunk);
        EXPECT_GT(listener.rate, 0u);
        // A chunk is 1000 bytes in about 20 ms, so near 50,000 a second at the most; counting the
        // bytes of both chunks against one chunk's time would exceed the bound.
        EXPECT_LE(listener.rate, 60000u);
    }
}

}  // namespace
