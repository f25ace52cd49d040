#include "core/base/ZelvaneCritSec.h"

#include <pthread.h>

#include <new>

#include "core/platform/LibraryHold.h"
#include "core/platform/Portable.h"
#include "core/platform/Psdk.h"

std::atomic<bool> ZelvaneCritSec::s_singleThreaded{false};

// The thread's id, or what it stands for: an address that no other thread has.
static inline uintptr_t thisThread() {
#if defined(__linux__) && defined(__x86_64__)
    uintptr_t self;
    asm("mov %%fs:0, %0" : "=r"(self));
    return self;
#else
    // On Windows this takes one of the process's few thread-local slots, and never gives it back.
    if constexpr (kIsWindows) {
        static std::atomic<bool> isHeld{false};
        if (!isHeld.load(std::memory_order_relaxed)) {
            LibraryHold::take();
            isHeld.store(true, std::memory_order_relaxed);
        }
    }
    return (uintptr_t)pthread_self();
#endif
}

ZelvaneCritSec::ZelvaneCritSec() : m_lockMarker(kAlive) {}

ZelvaneCritSec::~ZelvaneCritSec() {
    if (m_lockMarker != kAlive) {
        Psdk::badObjectFound(nullptr);
        return;
    }
    m_lockMarker = 0;
}

// Every call takes locks that are mostly free: that way is short, and calls nothing.
bool ZelvaneCritSec::enterCriticalSection() const {
    if (isSingleThreaded() || m_lockMarker != kAlive || !m_mutex.tryLock()) return enter(true);
    m_holder.store(thisThread(), std::memory_order_relaxed);
    return true;
}

bool ZelvaneCritSec::tryEnterCriticalSection() const { return enter(false); }

bool ZelvaneCritSec::enter(bool waits) const {
    const uintptr_t self = thisThread();
    const bool held = m_holder.load(std::memory_order_relaxed) == self;
    if (!held && isSingleThreaded()) return true;
    if (m_lockMarker != kAlive) {
        Psdk::badObjectFound(nullptr);
        return false;
    }
    if (held) {
        ++m_depth;
        return true;
    }
    if (waits)
        m_mutex.lock();
    else if (!m_mutex.tryLock())
        return false;
    m_depth = 0;  // a holder whom the end of the process has stopped leaves his
    m_holder.store(self, std::memory_order_relaxed);
    return true;
}

bool ZelvaneCritSec::enterIfFree() const {
    const uintptr_t self = thisThread();
    if (m_holder.load(std::memory_order_relaxed) == self) return false;
    if (isSingleThreaded()) return true;
    if (m_lockMarker != kAlive || !m_mutex.tryLock()) return false;
    m_holder.store(self, std::memory_order_relaxed);
    return true;
}

void ZelvaneCritSec::leaveCriticalSection() const {
    if (m_holder.load(std::memory_order_relaxed) != thisThread()) {
        if (!isSingleThreaded() && m_lockMarker != kAlive) Psdk::badObjectFound(nullptr);
        return;
    }
    if (m_depth) {
        --m_depth;
        return;
    }
    m_holder.store(0, std::memory_order_relaxed);
    m_mutex.unlock();
}

ZelvaneCritSec* ZelvaneCritSec::createNewCritSec() { return new (std::nothrow) ZelvaneCritSec; }
