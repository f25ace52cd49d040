#include "core/base/ZelvaneCritSec.h"

#include <new>

#include "core/platform/Psdk.h"

std::atomic<bool> ZelvaneCritSec::s_singleThreaded{false};

static const void* thisThread() {
    static thread_local char mark;
    return &mark;
}

ZelvaneCritSec::ZelvaneCritSec() : m_lockMarker(kAlive) { pthread_mutex_init(&m_mutex, nullptr); }

ZelvaneCritSec::~ZelvaneCritSec() {
    if (m_lockMarker != kAlive) {
        Psdk::badObjectFound(nullptr);
        return;
    }
    pthread_mutex_destroy(&m_mutex);
    m_lockMarker = 0;
}

bool ZelvaneCritSec::enterCriticalSection() const { return enter(pthread_mutex_lock); }
bool ZelvaneCritSec::tryEnterCriticalSection() const { return enter(pthread_mutex_trylock); }

bool ZelvaneCritSec::enter(int (*lockMutex)(pthread_mutex_t*)) const {
    const void* self = thisThread();
    bool held = m_holder.load(std::memory_order_relaxed) == self;
    if (!held && isSingleThreaded()) return true;
    if (m_lockMarker != kAlive) {
        Psdk::badObjectFound(nullptr);
        return false;
    }
    if (!held) {
        if (lockMutex(&m_mutex) != 0) return false;
        m_holder.store(self, std::memory_order_relaxed);
    }
    ++m_depth;
    return true;
}

bool ZelvaneCritSec::enterIfFree() const {
    const void* self = thisThread();
    if (m_holder.load(std::memory_order_relaxed) == self) return false;
    if (isSingleThreaded()) return true;
    if (m_lockMarker != kAlive || pthread_mutex_trylock(&m_mutex) != 0) return false;
    m_holder.store(self, std::memory_order_relaxed);
    ++m_depth;
    return true;
}

void ZelvaneCritSec::leaveCriticalSection() const {
    if (m_holder.load(std::memory_order_relaxed) != thisThread()) {
        if (!isSingleThreaded() && m_lockMarker != kAlive) Psdk::badObjectFound(nullptr);
        return;
    }
    if (--m_depth > 0) return;
    m_holder.store(nullptr, std::memory_order_relaxed);
    pthread_mutex_unlock(&m_mutex);
}

ZelvaneCritSec* ZelvaneCritSec::createNewCritSec() { return new (std::nothrow) ZelvaneCritSec; }
