/*
 * Checks that a semaphore keeps at most nine lights: twelve are given, nine waits succeed and the
 * tenth times out.
 */
#include <gtest/gtest.h>

#include <memory>

#include "core/log/LogNull.h"
#include "core/platform/Psdk.h"
#include "core/threads/_zvSemaphore.h"

TEST(Semaphore, KeepsNineGreenLights) {
    LogNull log;
    std::unique_ptr<_zvSemaphore> s(_zvSemaphore::createNewSemaphore(2, log));
    ASSERT_TRUE(s);
    EXPECT_EQ(s->numPending(), 0);
    for (int i = 0; i < 12; ++i) EXPECT_TRUE(s->giveGreenLight(log));
    bool timedOut = false;
    for (int i = 0; i < 9; ++i) EXPECT_TRUE(s->waitForGreenLight(1000, timedOut, log));
    unsigned int start = Psdk::getTickCount();
    EXPECT_FALSE(s->waitForGreenLight(30, timedOut, log));
    EXPECT_TRUE(timedOut);
    // One less than the 30 waited for, since the tick count may round.
    EXPECT_GE(Psdk::getTickCount() - start, 29u);
}
