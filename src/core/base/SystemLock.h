#pragma once

// The lock under ZelvaneCritSec, which alone uses it. It isn't recursive.
//
// And processHasOneThread(): then nothing needs to be atomic. A thread that starts sees what was written before.

#ifndef _WIN32
#include "core/base/SystemLockPosix.h"
#endif

#ifndef ZV_FUTEX_LOCK
#include <pthread.h>

constexpr bool processHasOneThread() { return false; }  // for all that we know

class SystemLock {
  public:
    SystemLock() { pthread_mutex_init(&m_mutex, nullptr); }
    ~SystemLock() { pthread_mutex_destroy(&m_mutex); }
    SystemLock(const SystemLock&) = delete;
    SystemLock& operator=(const SystemLock&) = delete;

    void lock() { pthread_mutex_lock(&m_mutex); }
    bool tryLock() { return pthread_mutex_trylock(&m_mutex) == 0; }
    void unlock() { pthread_mutex_unlock(&m_mutex); }

  private:
    pthread_mutex_t m_mutex;
};
#endif
