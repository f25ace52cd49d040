#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>

#include "core/base/SystemLock.h"

// The library's only lock: recursive, without a time-out. Taken through CritSecExitor, also by members that only read.
//
//                           free    this thread has it   another has it
//  enterCriticalSection     takes   takes once more      waits
//  tryEnterCriticalSection  takes   takes once more      false
//  enterIfFree              takes   false                false
//
// What was taken is given back by one leaveCriticalSection each. A lock that has been destroyed, which a marker in it
// tells as long as nothing else has its memory, isn't taken: false.
//
// In single-threaded mode nothing is locked, and all are true but for what a thread has already. The mode may change
// while locks are held: leaving gives back only what was really taken.
class ZelvaneCritSec {
  public:
    ZelvaneCritSec();
    virtual ~ZelvaneCritSec();

    ZelvaneCritSec(const ZelvaneCritSec&) = delete;
    ZelvaneCritSec& operator=(const ZelvaneCritSec&) = delete;

    bool enterCriticalSection() const;
    bool tryEnterCriticalSection() const;
    bool enterIfFree() const;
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
