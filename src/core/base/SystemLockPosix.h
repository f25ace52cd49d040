#pragma once

// The thread sanitizer watches the order of locks, but only of those it knows.
#if __has_include(<sys/single_threaded.h>) && !defined(__SANITIZE_THREAD__)
#define ZV_FUTEX_LOCK
#include <sys/single_threaded.h>

#include <atomic>

// A word that the kernel can wait on. While the process has a single thread, it costs no atomic operation, and a thread
// that starts sees what was written before.
class SystemLock {
  public:
    void lock() {
        if (!tryLock()) wait();
    }
    bool tryLock() {
        int state = m_state.load(std::memory_order_acquire);
        if (state != kFree) return false;
        if (!__libc_single_threaded) return m_state.compare_exchange_strong(state, kHeld, std::memory_order_acquire);
        m_state.store(kHeld, std::memory_order_relaxed);
        return true;
    }
    void unlock() {
        if (__libc_single_threaded)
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
