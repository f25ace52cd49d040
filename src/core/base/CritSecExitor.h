#pragma once

#include "core/base/ZelvaneCritSec.h"
#include "core/platform/Psdk.h"

// Holds a lock for the length of a scope. A null lock is fine: then it holds nothing.
class CritSecExitor {
  public:
    CritSecExitor() : m_marker(kAlive), m_lock(nullptr) {}
    explicit CritSecExitor(const ZelvaneCritSec* lock) : m_marker(kAlive), m_lock(lock) {
        if (m_lock) m_lock->enterCriticalSection();
    }
    virtual ~CritSecExitor() {
        if (m_marker != kAlive) {
            Psdk::badObjectFound(nullptr);
            return;
        }
        if (m_lock) m_lock->leaveCriticalSection();
        m_lock = nullptr;
        m_marker = 0;
    }

    CritSecExitor(const CritSecExitor&) = delete;
    CritSecExitor& operator=(const CritSecExitor&) = delete;

  private:
    static constexpr uint32_t kAlive = 0x7521A004;
    volatile uint32_t m_marker;
    const ZelvaneCritSec* m_lock;
};
