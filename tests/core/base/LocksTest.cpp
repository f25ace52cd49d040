/*
 * Tries the critical section from several threads, nested and across a change of the threading
 * mode, and counts references down to deletion. Whether a lock is free is asked from another
 * thread, because the thread that holds it could enter it again. The mode is static, so the test
 * that switches it also switches it back.
 */
#include <gtest/gtest.h>

#include <atomic>
#include <thread>
#include <vector>

#include "core/base/CritSecExitor.h"
#include "core/base/RefCountedObject.h"
#include "support/Waiting.h"

namespace {

// Whether another thread gets the lock within this time.
bool isFree(ZelvaneCritSec& lock, std::chrono::milliseconds longest = std::chrono::minutes(1)) {
    std::atomic<bool> entered{false};
    std::thread other([&] {
        CritSecExitor guard(&lock);
        entered = true;
    });
    const bool wasFree = waitUntil([&] { return entered.load(); }, longest);
    if (!wasFree) lock.leaveCriticalSection();  // the caller holds it once: let the other thread end
    // The thread uses locals of this function by reference, so it must have ended before the
    // return.
    other.join();
    return wasFree;
}

TEST(CritSec, NestsAndReleases) {
    ZelvaneCritSec lock;
    lock.enterCriticalSection();
    lock.enterCriticalSection();
    lock.leaveCriticalSection();
    // The failed try also gives up the one hold that is left, which is why the next try finds the
    // lock free without another leave.
    EXPECT_FALSE(isFree(lock, std::chrono::milliseconds(50)));
    EXPECT_TRUE(isFree(lock));
}

TEST(CritSec, ManyThreadsTakeTurns) {
    constexpr int kThreads = 8, kRounds = 20000;
    ZelvaneCritSec lock;
    // Plain integers that nothing but the lock protects: if two threads were ever inside together,
    // additions could be lost and the count fall short of 8 * 20000 = 160000.
    int count = 0, refused = 0;
    const auto run = [&] {
        for (int i = 0; i < kRounds; ++i) {
            CritSecExitor guard(&lock), nested(&lock);
            ++count;
            refused += lock.enterIfFree();
        }
    };
    std::vector<std::thread> threads;
    for (int i = 0; i < kThreads; ++i) threads.emplace_back(run);
    for (std::thread& thread : threads) thread.join();
    EXPECT_EQ(count, kThreads * kRounds);
    EXPECT_EQ(refused, 0);
}

TEST(CritSec, ModeMayChangeWhileHeld) {
    ZelvaneCritSec lock;
    {
        CritSecExitor guard(&lock);
        ZelvaneCritSec::setSingleThreaded(true);
        // Made in the other mode than the guard around it. Both end while the mode is
        // single-threaded, and the outer one must still release what it took before the switch.
        CritSecExitor nested(&lock);
    }
    ZelvaneCritSec made;
    // Enters nothing in this mode, so the lock is free below although the guard still lives. It
    // ends after the switch back and must not leave a lock it never entered.
    CritSecExitor notTaken(&made);
    ZelvaneCritSec::setSingleThreaded(false);
    EXPECT_TRUE(isFree(lock));
    EXPECT_TRUE(isFree(made));
}

struct Counted : RefCountedObject {
    explicit Counted(int& deleted) : m_deleted(deleted) {}
    ~Counted() override { ++m_deleted; }
    int& m_deleted;
};

TEST(RefCount, LastReleaseDeletesOnce) {
    int deleted = 0;
    auto* object = new Counted(deleted);
    EXPECT_EQ(object->decRefCount(), 0);  // a count of 0 releases nothing
    EXPECT_EQ(deleted, 0);
    for (int i = 0; i < 3; ++i) object->incRefCount();
    // Amounts of 10001 and of 0 are ignored, so the count stays at 3.
    EXPECT_EQ(object->decRefCountBase(10001), 3);
    EXPECT_EQ(object->decRefCountBase(0), 3);
    EXPECT_EQ(object->decRefCount2(), 1);
    // With one reference left, releasing five stops at 0 and deletes the object once.
    EXPECT_EQ(object->decRefCountBase(5), 0);
    EXPECT_EQ(deleted, 1);
}

}  // namespace
