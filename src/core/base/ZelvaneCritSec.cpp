#include "core/base/ZelvaneCritSec.h"

#include <new>

#include "core/platform/Psdk.h"

std::atomic<bool> ZelvaneCritSec::s_singleThreaded{false};

ZelvaneCritSec::ZelvaneCritSec() : m_lockMarker(kAlive) { pthread_mutex_init(&m_mutex, nullptr); }

ZelvaneCritSec::~ZelvaneCritSec() {
    if (m_lockMarker != kAlive) {
        Psdk::badObjectFound(nullptr);
        return;
    }
    pthread_mutex_destroy(&m_mutex);
    m_lockMarker = 0;
}

bool ZelvaneCritSec::enterCriticalSection() const { return enter(true); }
bool ZelvaneCritSec::tryEnterCriticalSection() const { return enter(false); }

// Inline, as every call takes several locks that are mostly free.
inline bool ZelvaneCritSec::enter(bool waits) const {
    const pthread_t self = pthread_self();
    const bool held = m_holder.load(std::memory_order_relaxed) == self;
    if (!held && isSingleThreaded()) return true;
    if (m_lockMarker != kAlive) {
        Psdk::badObjectFound(nullptr);
        return false;
    }
    if (!held) {
        if ((waits ? pthread_mutex_lock(&m_mutex) : pthread_mutex_trylock(&m_mutex)) != 0) return false;
        m_holder.store(self, std::memory_order_relaxed);
    }
    ++m_depth;
    return true;
}

bool ZelvaneCritSec::enterIfFree() const {
    const pthread_t self = pthread_self();
    if (m_holder.load(std::memory_order_relaxed) == self) return false;
    if (isSingleThreaded()) return true;
    if (m_lockMarker != kAlive || pthread_mutex_trylock(&m_mutex) != 0) return false;
    m_holder.store(self, std::memory_order_relaxed);
    ++m_depth;
    return true;
}

void ZelvaneCritSec::leaveCriticalSection() const {
    if (m_holder.load(std::memory_order_relaxed) != pthread_self()) {
        if (!isSingleThreaded() && m_lockMarker != kAlive) Psdk::badObjectFound(nullptr);
        return;
    }
    if (--m_depth > 0) return;
    m_holder.store(0, std::memory_order_relaxed);
    pthread_mutex_unlock(&m_mutex);
}

ZelvaneCritSec* ZelvaneCritSec::createNewCritSec() { return new (std::nothrow) ZelvaneCritSec; }
