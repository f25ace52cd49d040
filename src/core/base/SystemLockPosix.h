#pragma once

// The thread sanitizer watches the order of locks, but only of those it knows.
#if __has_include(<sys/single_threaded.h>) && !defined(__SANITIZE_THREAD__)
#define ZV_FUTEX_LOCK
#include <sys/single_threaded.h>

#include <atomic>

inline bool processHasOneThread() { return __libc_single_threaded; }

// A word that the kernel can wait on.
class SystemLock {
  public:
    void lock() {
        if (!tryLock()) wait();
    }
    bool tryLock() {
        int state = m_state.load(std::memory_order_acquire);
        if (state != kFree) return false;
        if (!processHasOneThread()) return m_state.compare_exchange_strong(state, kHeld, std::memory_order_acquire);
        m_state.store(kHeld, std::memory_order_relaxed);
        return true;
    }
    void unlock() {
        if (processHasOneThread())
            m_state.store(kFree, std::memory_order_relaxed);
        else if (m_state.exchange(kFree, std::memory_order_release) == kAwaited)
            wakeOne();
    }

  private:
    enum State { kFree, kHeld, kAwaited };

    // PsdkSystemPosix.cpp
    void wait();
    void wakeOne();

    std::atomic<int> m_state{kFree};
};
#endif
