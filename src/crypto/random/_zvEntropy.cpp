#include "crypto/random/_zvEntropy.h"

#include <sys/random.h>

#include <cerrno>
#include <cstddef>

#include "core/log/LogBase.h"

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
