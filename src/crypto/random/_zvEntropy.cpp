#include "crypto/random/_zvEntropy.h"

#include <pthread.h>
#include <sys/random.h>

#include <atomic>
#include <cerrno>
#include <cstddef>

#include "core/log/LogBase.h"

static std::atomic<unsigned int> forks{0};

bool _zvEntropy::getEntropy(int n, unsigned char* out, LogBase& log) {
    if (n < 0) return false;
    size_t left = static_cast<size_t>(n);
    while (left) {
        const ssize_t got = getrandom(out, left, 0);
        if (got < 0 && errno == EINTR) continue;
        if (got <= 0) {
            log.LogError("The system gives no random bytes.");
            log.LogLastErrorOS();
            return false;
        }
        out += got;
        left -= static_cast<size_t>(got);
    }
    return true;
}

unsigned int _zvEntropy::numForks() {
    static const int registered = pthread_atfork(nullptr, nullptr, [] { forks++; });
    static_cast<void>(registered);
    return forks.load(std::memory_order_relaxed);
}
