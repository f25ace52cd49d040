#include <pthread.h>

#include "core/platform/ProcessEnd.h"

extern "C" {
int __real_pthread_mutex_lock(pthread_mutex_t* mutex);

// The linker leads all locks of the library here, those of the C++ library among them. One that a thread had who is
// gone counts as free.
int __wrap_pthread_mutex_lock(pthread_mutex_t* mutex) {
    if (pthread_mutex_trylock(mutex) == 0 || isProcessEnding()) return 0;
    return __real_pthread_mutex_lock(mutex);
}
}
