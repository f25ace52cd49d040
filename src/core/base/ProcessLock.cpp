#include "core/base/ProcessLock.h"

#include "core/base/Lasting.h"
#include "core/platform/Psdk.h"

static std::recursive_mutex making;  // of all that lasts, these locks among it
static ProcessLock* newest = nullptr;

void* makeLasting(std::atomic<void*>& object, void* room, void (*make)(void*)) {
    Psdk::numForks();  // a fork waits for what is locked from here on
    const std::lock_guard<std::recursive_mutex> lock(making);
    if (!object.load(std::memory_order_relaxed)) {
        make(room);
        object.store(room, std::memory_order_release);
    }
    return room;
}

ProcessLock::ProcessLock() : m_next(newest) { newest = this; }

// Null when it has them all beside `own`, or else one that is held, and then it has none.
ProcessLock* ProcessLock::takeFreeOnes(const ProcessLock* own) {
    making.lock();
    for (ProcessLock* lock = newest; lock; lock = lock->m_next) {
        if (lock == own || lock->try_lock()) continue;
        for (ProcessLock* taken = newest; taken != lock; taken = taken->m_next)
            if (taken != own) taken->unlock();
        making.unlock();
        return lock;
    }
    return nullptr;
}

// Other threads take a second one in any order. So only the first is awaited here, and the rest must be free.
void ProcessLock::takeAll() {
    ProcessLock* first = nullptr;
    while (ProcessLock* const held = takeFreeOnes(first)) {
        if (first) first->unlock();
        first = held;
        first->lock();
    }
}

void ProcessLock::releaseAll(bool inChild) {
    for (ProcessLock* lock = newest; lock; lock = lock->m_next) {
        if (inChild) lock->forgetParent();
        lock->unlock();
    }
    if (inChild)
        new (&making) std::recursive_mutex;  // it knows its holder by a number that the child doesn't have
    else
        making.unlock();
}
