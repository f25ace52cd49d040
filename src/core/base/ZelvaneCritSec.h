#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>

#include "core/base/SystemLock.h"

// The library's only lock: recursive, without a time-out. Taken through CritSecExitor, also by members that only read.
class ZelvaneCritSec {
  public:
    ZelvaneCritSec();
    virtual ~ZelvaneCritSec();

    ZelvaneCritSec(const ZelvaneCritSec&) = delete;
    ZelvaneCritSec& operator=(const ZelvaneCritSec&) = delete;

    // False when the lock isn't alive. While single-threaded mode is on, it answers true and takes nothing, unless this
    // thread holds the lock already.
    bool enterCriticalSection() const;
    // The same, but false at once while anybody holds the lock, this thread included.
    bool enterIfFree() const;
    // The same, but false at once when another thread holds the lock.
    bool tryEnterCriticalSection() const;
    // Gives back one entry that this thread really took; so the mode may change while locks are held.
    void leaveCriticalSection() const;

    static ZelvaneCritSec* createNewCritSec();

    // Turns all locking off for the whole process.
    static void setSingleThreaded(bool on) { s_singleThreaded.store(on, std::memory_order_relaxed); }
    static bool isSingleThreaded() { return s_singleThreaded.load(std::memory_order_relaxed); }

  private:
    static constexpr uint32_t kAlive = 0xCBCB2903;
    static std::atomic<bool> s_singleThreaded;

    bool enter(bool waits) const;

    volatile uint32_t m_lockMarker;
    mutable uint32_t m_depth = 0;                // entries of the holder beyond his first
    mutable std::atomic<uintptr_t> m_holder{0};  // no thread has the id 0
    mutable SystemLock m_mutex;
};
