#include "crypto/random/ZelvaneRand.h"

#include <sys/random.h>

#include <cerrno>
#include <cstdint>

#include "core/buffers/DataBuffer.h"
#include "core/log/LogBase.h"

namespace {

bool fill(void* data, size_t n) {
    auto* p = static_cast<unsigned char*>(data);
    while (n) {
        ssize_t got = getrandom(p, n, 0);
        if (got < 0 && errno == EINTR) continue;
        if (got <= 0) return false;
        p += got;
        n -= static_cast<size_t>(got);
    }
    return true;
}

}  // namespace

bool ZelvaneRand::randomBytes(unsigned int n, DataBuffer& out) {
    if (n == 0) return true;
    unsigned char* to = out.getAppendPtr(n);
    if (!to || !fill(to, n)) return false;
    out.addToSize(n);
    return true;
}

bool ZelvaneRand::randomBytes2(unsigned int n, DataBuffer& out, LogBase& log) {
    if (randomBytes(n, out)) return true;
    log.LogError("Failed to generate random bytes.");
    return false;
}

unsigned int ZelvaneRand::randomUnsignedLong() {
    unsigned int value = 0;
    fill(&value, sizeof value);
    return value;
}

int ZelvaneRand::randomInt(int low, int high) {
    if (low >= high) return low;
    const uint64_t range = static_cast<uint64_t>(int64_t{high} - low) + 1;
    // Values beyond the last whole multiple of the range would favour the lower numbers.
    const uint64_t whole = (uint64_t{1} << 32) / range * range;
    uint32_t value;
    do {
        if (!fill(&value, sizeof value)) return low;
    } while (value >= whole);
    return static_cast<int>(low + static_cast<int64_t>(value % range));
}
