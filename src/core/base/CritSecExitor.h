#pragma once

#include "core/base/ZelvaneCritSec.h"

// Holds a lock for the length of a scope. A null lock is fine: then it holds nothing.
class CritSecExitor {
  public:
    CritSecExitor() : m_lock(nullptr) {}
    explicit CritSecExitor(const ZelvaneCritSec* lock) : m_lock(lock) {
        if (m_lock) m_lock->enterCriticalSection();
    }
    ~CritSecExitor() {
        if (m_lock) m_lock->leaveCriticalSection();
    }

    CritSecExitor(const CritSecExitor&) = delete;
    CritSecExitor& operator=(const CritSecExitor&) = delete;

  private:
    const ZelvaneCritSec* m_lock;
};
