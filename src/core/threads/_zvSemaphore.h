#pragma once

#include <pthread.h>

#include <atomic>
#include <cstdint>

class LogBase;

// Wakes a waiting thread. Wake-ups, called green lights, are counted while nobody waits, nine at most.
class _zvSemaphore {
  public:
    _zvSemaphore() = default;
    virtual ~_zvSemaphore();

    _zvSemaphore(const _zvSemaphore&) = delete;
    _zvSemaphore& operator=(const _zvSemaphore&) = delete;

    // An initial value of 1 lets the first wait return at once; every other value counts as 0.
    static _zvSemaphore* createNewSemaphore(int initial, LogBase& log);
    bool initSemaphore(int initial, LogBase& log);

    // False with timedOut set means that the time ran out; false alone is an error.
    bool waitForGreenLight(unsigned int ms, bool& timedOut, LogBase& log);
    bool giveGreenLight(LogBase& log);

    int numPending() const { return m_pending.load(std::memory_order_relaxed); }

  private:
    static constexpr uint32_t kAlive = 0x57CBF2E1;
    static constexpr int kMostPending = 9;

    volatile uint32_t m_marker = kAlive;
    bool m_initialized = false;
    std::atomic<int> m_pending{0};
    pthread_mutex_t m_mutex;
    pthread_cond_t m_given;
};
