#include <algorithm>
#include <cstdlib>

#include "core/platform/Portable.h"

namespace {

// A pattern cut in two so that a mismatch on the right allows a long shift (Crochemore and Perrin's two-way search).
struct Cut {
    size_t at;      // where the right half begins
    size_t period;  // of the right half
};

// The suffix that sorts last, in the order of the bytes or in the opposite one.
Cut greatestSuffix(const unsigned char* pattern, size_t size, bool isReversed) {
    Cut best{0, 1};
    for (size_t rival = 1, same = 0; rival + same < size;) {
        const unsigned char ours = pattern[best.at + same], theirs = pattern[rival + same];
        if (ours == theirs) {
            if (++same < best.period) continue;
            rival += same;
        } else if ((theirs < ours) != isReversed) {
            rival += same + 1;
            best.period = rival - best.at;
        } else {
            best = {rival++, 1};
        }
        same = 0;
    }
    return best;
}

const unsigned char* searchTwoWay(const unsigned char* data, size_t size, const unsigned char* pattern, size_t length) {
    const Cut forward = greatestSuffix(pattern, length, false), backward = greatestSuffix(pattern, length, true);
    const Cut cut = forward.at > backward.at ? forward : backward;
    const bool isPeriodic = memcmp(pattern, pattern + cut.period, cut.at) == 0;
    const size_t shift = isPeriodic ? cut.period : std::max(cut.at, length - cut.at) + 1;

    size_t known = 0;  // bytes at the front that the last shift has left matching
    for (size_t at = 0; at + length <= size;) {
        size_t right = std::max(cut.at, known);
        while (right < length && pattern[right] == data[at + right]) ++right;
        if (right < length) {
            at += right - cut.at + 1;
            known = 0;
            continue;
        }
        if (known >= cut.at || memcmp(pattern + known, data + at + known, cut.at - known) == 0) return data + at;
        at += shift;
        known = isPeriodic ? length - shift : 0;
    }
    return nullptr;
}

}  // namespace

const void* findBytes(const void* data, size_t size, const void* wanted, size_t wantedSize) {
    constexpr size_t kShort = 8;  // up to here, comparing at every candidate costs a few steps a byte at worst
    if (wantedSize == 0) return data;
    if (wantedSize > size) return nullptr;
    const auto* pattern = static_cast<const unsigned char*>(wanted);
    const auto* at = static_cast<const unsigned char*>(data);
    const unsigned char* const end = at + size;
    const unsigned char* const behindLastStart = end - wantedSize + 1;
    while ((at = static_cast<const unsigned char*>(memchr(at, pattern[0], behindLastStart - at))) != nullptr) {
        if (wantedSize > kShort) return searchTwoWay(at, end - at, pattern, wantedSize);
        if (memcmp(at, pattern, wantedSize) == 0) return at;
        ++at;
    }
    return nullptr;
}

const void* findLastByte(const void* data, unsigned char byte, size_t size) {
    const auto* bytes = static_cast<const unsigned char*>(data);
    while (size > 0)
        if (bytes[--size] == byte) return bytes + size;
    return nullptr;
}

const char* findCharOrEnd(const char* text, char c) {
    while (*text && *text != c) ++text;
    return text;
}

void preferHugePages(void*, size_t) {}
void* allocateHugePages(size_t size) { return malloc(size); }
void discardPages(const void*, size_t) {}
