#include "core/codings/Numerals.h"

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <new>

#include "core/base/Wipe.h"
#include "core/buffers/DataBuffer.h"
#include "core/strings/StringBuffer.h"

bool bytesToNumeral(const unsigned char* bytes, size_t n, const char* digits, StringBuffer& out) {
    const unsigned char* const end = bytes + n;
    bytes = std::find_if(bytes, end, [](unsigned char b) { return b != 0; });
    if (bytes == end) return true;

    // The number in limbs of as many digits as fit into 32 bits, least significant first.
    const uint32_t base = static_cast<uint32_t>(strlen(digits));
    uint32_t limbBase = base;
    unsigned int digitsPerLimb = 1;
    for (; uint64_t{limbBase} * base <= UINT32_MAX; digitsPerLimb++) limbBase *= base;
    // A limb holds more than 24 bits.
    const size_t maxLimbs = (end - bytes) / 3 + 2;
    uint32_t* limbs = new (std::nothrow) uint32_t[maxLimbs];
    if (!limbs) return false;
    size_t count = 0;
    while (bytes < end) {
        // Up to four bytes in each pass over the limbs.
        const unsigned int taken = static_cast<unsigned int>(std::min<ptrdiff_t>(4, end - bytes));
        uint64_t carry = 0;
        for (unsigned int i = 0; i < taken; i++) carry = carry << 8 | *bytes++;
        for (size_t i = 0; i < count || carry; i++) {
            if (i == count) limbs[count++] = 0;
            carry += uint64_t{limbs[i]} << (8 * taken);
            limbs[i] = static_cast<uint32_t>(carry % limbBase);
            carry /= limbBase;
        }
    }

    bool ok = true;
    for (size_t i = count; i-- > 0 && ok;) {
        char text[32] = {};
        uint32_t rest = limbs[i];
        for (unsigned int k = digitsPerLimb; k-- > 0; rest /= base) text[k] = digits[rest % base];
        const char* first = text;
        while (i == count - 1 && *first == digits[0]) first++;
        ok = out.appendN(first, static_cast<unsigned int>(text + digitsPerLimb - first));
    }
    wipeMemory(limbs, maxLimbs * sizeof *limbs);
    delete[] limbs;
    return ok;
}

bool numeralToBytes(const char* text, size_t n, const char* digits, DataBuffer& out) {
    const uint64_t base = strlen(digits);
    // The number in 64-bit words, least significant first. No digit of a base up to 64 takes more than 6 bits.
    const size_t maxWords = n * 6 / 64 + 2;
    uint64_t* words = new (std::nothrow) uint64_t[maxWords];
    if (!words) return false;
    size_t count = 0;
    for (const char* const end = text + n; text < end;) {
        // As many digits as fit into 64 bits in each pass over the words.
        uint64_t factor = 1, value = 0;
        for (; text < end && factor <= UINT64_MAX / base; factor *= base) {
            value = value * base + (strchr(digits, *text++) - digits);
        }
        unsigned __int128 carry = value;
        for (size_t i = 0; i < count; i++) {
            carry += static_cast<unsigned __int128>(words[i]) * factor;
            words[i] = static_cast<uint64_t>(carry);
            carry >>= 64;
        }
        if (carry) words[count++] = static_cast<uint64_t>(carry);
    }

    const unsigned int start = out.getSize();
    bool ok = true;
    for (size_t i = count; i-- > 0 && ok;) ok = out.appendInt64_be(static_cast<int64_t>(words[i]));
    if (!ok) {
        out.setDataSize_CAUTION(start);
    } else if (count) {
        out.removeChunk(start, __builtin_clzll(words[count - 1]) / 8);
    }
    wipeMemory(words, maxWords * sizeof *words);
    delete[] words;
    return ok;
}
