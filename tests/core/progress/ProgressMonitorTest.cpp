#include <gtest/gtest.h>

#include <stdexcept>
#include <string>
#include <thread>

#include "core/base/_zvWeakPtr.h"
#include "core/log/LogNull.h"
#include "core/platform/Psdk.h"
#include "core/progress/ProgressEventPtr.h"
#include "core/progress/ProgressMonitor.h"
#include "core/progress/ProgressMonitorPtr.h"
#include "core/strings/XString.h"

namespace {

struct Listener : ProgressEvent {
    void pevPercentDone(int percent, bool& abort) override {
        m_events += std::to_string(percent) + " ";
        abort = percent == m_abortAt;
    }
    void pevAbortCheck(bool& abort) override {
        m_events += "? ";
        abort = m_abortChecks;
    }
    void pevProgressInfo(const char* name, const char* value) override {
        m_events += std::string(name) + "=" + value + " ";
        if (m_throws) throw std::runtime_error("handler");
    }
    void pevZipToBeAdded(const char*, int64_t, bool& exclude) override { exclude = true; }

    std::string take() {
        std::string events;
        events.swap(m_events);
        return events;
    }
    std::string m_events;
    int m_abortAt = -1;
    bool m_abortChecks = false;
    bool m_throws = false;
};

TEST(ProgressMonitor, FiresEachPercentOnce) {
    LogNull log;
    Listener listener;
    ProgressMonitor monitor(&listener, 0, 100, 1000);
    for (int64_t n : {5, 10, -7, 985, 50}) EXPECT_FALSE(monitor.consumeProgress(n, log));
    EXPECT_EQ(listener.take(), "1 100 ");
    monitor.consumeProgress(INT64_MAX, log);
    EXPECT_EQ(monitor.amountConsumed_64(), 1000);
    EXPECT_EQ(listener.take(), "");
}

TEST(ProgressMonitor, PercentRule) {
    static const struct {
        unsigned int scale;
        int64_t total, consumed;
        unsigned int percent;
    } kCases[] = {
        {1000, 5000000000, 2500000000, 500},
        {5, 200, 100, 50},
        {200000, 4, 1, 25000},
        {100, 0, 0, 100},
        {100, 7, 2, 28},
        {100000, INT64_MAX, INT64_MAX / 2, 49999},
    };
    for (const auto& c : kCases) {
        ProgressMonitor monitor(nullptr, 0, c.scale, c.total);
        EXPECT_EQ(monitor.percentConsumed64(c.consumed, c.total), c.percent) << c.total;
    }
}

TEST(ProgressMonitor, BatchReportsItsEndOnlyOnce) {
    LogNull log;
    Listener listener;
    ProgressMonitor monitor(&listener, 0, 100, 10);
    monitor.m_holdFinalPercent = true;
    monitor.consumeProgress(5, log);
    monitor.consumeProgress(5, log);
    EXPECT_EQ(listener.take(), "50 ");
    monitor.consumeRemaining(log);
    EXPECT_EQ(listener.take(), "100 ");
}

TEST(ProgressMonitor, ResumeAmountCountsAgainAfterReset) {
    LogNull log;
    Listener listener;
    ProgressMonitor monitor(&listener, 0, 100, 1);
    monitor.m_resumeAmount = 400;
    monitor.progressReset(1000, log);
    EXPECT_EQ(listener.take(), "40 ");
    monitor.m_suppressPercent = true;
    monitor.consumeProgress(100, log);
    EXPECT_EQ(monitor.amountRemaining_64(), 600);
    monitor.consumeProgressA(100, log);
    EXPECT_EQ(listener.take(), "50 ");
    monitor.progressReset(100, log);
    EXPECT_EQ(listener.take(), "100 ");
}

// Whoever asks for it, the stop shows at the next check of either kind and stays.
TEST(ProgressMonitor, EveryStopRequestIsHeard) {
    enum Source { kAbortCurrent, kCancelledTask, kHeartbeat, kPercentEvent };
    for (Source source : {kAbortCurrent, kCancelledTask, kHeartbeat, kPercentEvent}) {
        for (bool consuming : {true, false}) {
            if (source == kPercentEvent && !consuming) continue;
            LogNull log;
            Listener listener;
            ProgressMonitor monitor(&listener, source == kHeartbeat ? 1 : 0, 100, 100);
            if (source == kAbortCurrent) log.m_abortCurrent = true;
            if (source == kCancelledTask) listener.m_abortRequested = true;
            if (source == kHeartbeat) {
                listener.m_abortChecks = true;
                Psdk::sleepMs(3);  // more than the interval
            }
            if (source == kPercentEvent) listener.m_abortAt = 2;
            int64_t n = source == kPercentEvent ? 2 : 0;
            EXPECT_TRUE(consuming ? monitor.consumeProgress(n, log) : monitor.abortCheck(log)) << source << consuming;
            EXPECT_FALSE(log.m_abortCurrent);
            EXPECT_TRUE(monitor.get_Aborted(log));
        }
    }
}

TEST(ProgressMonitor, HeartbeatsKeepTheirInterval) {
    LogNull log;
    Listener listener;
    ProgressMonitor monitor(&listener, 60000, 100, 100);
    monitor.abortCheck(log);  // the first one asks at once
    monitor.abortCheck(log);
    monitor.consumeProgress(0, log);
    EXPECT_EQ(listener.take(), "? ");
}

TEST(ProgressMonitor, HandlersMayThrowAndDie) {
    LogNull log;
    auto* listener = new Listener;
    listener->m_throws = true;
    ProgressMonitor monitor(listener, 0, 100, 100);
    monitor.progressInfoInt64("n", INT64_MIN);
    EXPECT_EQ(listener->take(), "n=-9223372036854775808 ");
    listener->~Listener();  // its memory stays, so that the monitor can see that it is gone
    EXPECT_FALSE(monitor.consumeProgress(50, log));
    Listener::operator delete(listener);
}

TEST(ProgressMonitorPtr, WithoutListenerOnlyAbortCurrentStops) {
    LogNull log;
    ProgressMonitorPtr none(nullptr, 10, 100, 5);
    EXPECT_EQ(none.getPm(), nullptr);
    log.m_abortCurrent = true;
    EXPECT_TRUE(none.abortCheck(log));
    EXPECT_FALSE(none.abortCheck(log));

    none.newAsyncPm_careful(100, 100);
    EXPECT_FALSE(none.abortCheck(log));
    none.forceAsyncAbort();
    EXPECT_TRUE(none.abortCheck(log));
    none.clearAbort();
    EXPECT_FALSE(none.abortCheck(log));
}

TEST(AsyncProgressEvent, CombinesItsOwnAndTheApplicationsAnswer) {
    AsyncProgressEvent sink;
    auto* listener = new Listener;
    sink.setAppProgressEvent(listener);
    sink.setAppProgressEvent(listener);
    listener->m_abortAt = 7;
    bool abort = false;
    sink.pevPercentDone(7, abort);
    EXPECT_TRUE(abort);
    sink.pevPercentDone(8, abort);
    EXPECT_FALSE(abort);  // the application's answer holds for one question
    EXPECT_EQ(sink.m_percentDone, 8);
    sink.m_abortRequested = true;
    sink.pevAbortCheck(abort);
    EXPECT_TRUE(abort);
    bool exclude = false;
    sink.pevZipToBeAdded("x", 1, exclude);
    EXPECT_TRUE(exclude);
}

TEST(AsyncProgressEvent, KeepsProgressInfosOnRequest) {
    AsyncProgressEvent sink;
    sink.pevProgressInfo("a", "0");
    EXPECT_EQ(sink.getNumPiEvents(), 0);
    sink.m_keepProgressLog = true;
    for (const char* value : {"1", "2", "3"}) sink.pevProgressInfo("a", value);
    sink.removePiEvent(1);
    sink.removePiEvent(9);
    XString text("old");
    EXPECT_TRUE(sink.getPiEventValue(1, text));
    EXPECT_STREQ(text.getUtf8(), "3");
    EXPECT_TRUE(sink.getPiEventName(0, text));
    EXPECT_STREQ(text.getUtf8(), "a");
    EXPECT_FALSE(sink.getPiEventValue(2, text));
    EXPECT_TRUE(text.isEmpty());
    sink.clearPiEvents();
    EXPECT_EQ(sink.getNumPiEvents(), 0);
}

TEST(ProgressEventPtr, ForwardsWhileTheTargetLives) {
    Listener listener;
    auto* cell = static_cast<_zvWeakPtr*>(_zvWeakPtr::createNewObject(static_cast<ProgressEvent*>(&listener)));
    ProgressEventPtr forwarder(cell);
    bool exclude = false;
    forwarder.pevZipToBeAdded("x", 1, exclude);
    EXPECT_TRUE(exclude);
    listener.m_throws = true;
    forwarder._progressInfoUInt32("n", 4294967295u);
    EXPECT_EQ(listener.take(), "n=4294967295 ");
    cell->setPointer(nullptr);
    forwarder.pevZipToBeAdded("x", 1, exclude);
    EXPECT_FALSE(exclude);
    cell->decRefCount();
}

// Whoever takes the target away waits until its handler has returned.
TEST(ProgressEventPtr, HoldsTheTargetWhileItHandlesAnEvent) {
    struct Watcher : ProgressEvent {
        void pevTextData(const char*) override {
            std::thread([this] { m_isFree = m_cell->enterIfFree(); }).join();
        }
        _zvWeakPtr* m_cell = nullptr;
        bool m_isFree = true;
    } watcher;
    watcher.m_cell = _zvWeakPtr::createNewObject(static_cast<ProgressEvent*>(&watcher));
    ProgressEventPtr(watcher.m_cell).pevTextData("x");
    EXPECT_FALSE(watcher.m_isFree);
    EXPECT_TRUE(watcher.m_cell->enterIfFree());
    watcher.m_cell->leaveCriticalSection();
    watcher.m_cell->decRefCount();
}

}  // namespace
