#pragma once

#include "core/base/ZelvaneCritSec.h"

// Base of containers that are locked only on request. They take the lock around each operation once there is one.
class OptThreadSafe {
  public:
    OptThreadSafe() = default;
    virtual ~OptThreadSafe() { delete m_lock; }

    OptThreadSafe(const OptThreadSafe&) = delete;
    OptThreadSafe& operator=(const OptThreadSafe&) = delete;

    // To be called before other threads see the container.
    void makeThreadSafe() {
        if (!m_lock) m_lock = ZelvaneCritSec::createNewCritSec();
    }
    void tsLock() {
        if (m_lock) m_lock->enterCriticalSection();
    }
    void tsUnlock() {
        if (m_lock) m_lock->leaveCriticalSection();
    }

  protected:
    ZelvaneCritSec* m_lock = nullptr;  // owned; null until the container is made thread-safe
};
