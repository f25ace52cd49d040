/*
 * Manages the digit array of a big number. Growing and copying leave zeros behind the digits in
 * use, and an array that is given up is first wiped over its whole capacity.
 */
#include "crypto/bigint/mp_int.h"

#include <cstdlib>
#include <cstring>
#include <utility>

#include "core/base/Wipe.h"

void mp_int::clear() {
    wipeMemory(dp, static_cast<size_t>(alloc) * sizeof *dp);
    free(dp);
    dp = nullptr;
    used = alloc = sign = 0;
}

bool mp_int::reserve(int digits) {
    if (digits <= alloc) return true;
    auto* grown = static_cast<uint64_t*>(calloc(static_cast<size_t>(digits), sizeof *dp));
    if (!grown) return false;
    if (used) memcpy(grown, dp, static_cast<size_t>(used) * sizeof *dp);
    wipeMemory(dp, static_cast<size_t>(alloc) * sizeof *dp);
    free(dp);
    dp = grown;
    alloc = digits;
    return true;
}

bool mp_int::copyFrom(const mp_int& other) {
    if (this == &other) return true;
    if (!reserve(other.used)) {
        clear();
        return false;
    }
    if (alloc) memset(dp, 0, static_cast<size_t>(alloc) * sizeof *dp);
    if (other.used) memcpy(dp, other.dp, static_cast<size_t>(other.used) * sizeof *dp);
    used = other.used;
    sign = other.sign;
    return true;
}

void mp_int::swap(mp_int& other) {
    std::swap(used, other.used);
    std::swap(alloc, other.alloc);
    std::swap(sign, other.sign);
    std::swap(dp, other.dp);
}

void mp_int::trim() {
    while (used && dp[used - 1] == 0) --used;
    if (!used) sign = 0;
}

// The top digit must not be zero, as after trim, because the builtin is undefined for zero. The 4
// is the unused bits of a word: a single digit 5 has 61 leading zeros, so 60 - (61 - 4) = 3.
int mp_int::bitLength() const { return used ? used * kDigitBits - (__builtin_clzll(dp[used - 1]) - 4) : 0; }
