#pragma once

#include <type_traits>

#include "core/base/Wipe.h"

#ifdef _WIN32
// There a thread's storage is gone before destructors of thread_local objects run, so the system keeps ours.
class ThreadSlot {
  public:
    ThreadSlot();
    // The calling thread's block: zeros at first, wiped and freed when the thread ends. Null when memory is short.
    void* block(size_t size) const;

  private:
    unsigned int m_index;
};
#endif

// The calling thread's own Plain: all zeros at first, and wiped when the thread ends. Null when memory is short.
template <typename Plain>
Plain* threadSecret() {
    static_assert(std::is_trivial_v<Plain>);
#ifdef _WIN32
    static const ThreadSlot slot;
    return static_cast<Plain*>(slot.block(sizeof(Plain)));
#else
    // The secret has no destructor, so that it serves until the thread's very end.
    static thread_local Plain secret;
    struct Wiper {
        ~Wiper() { wipeMemory(&secret, sizeof secret); }
    };
    static thread_local Wiper wiper;
    return &secret;
#endif
}
