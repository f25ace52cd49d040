#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>

// out = a ^ b. `out` may be one of them.
inline void xorBytes(const unsigned char* a, const unsigned char* b, unsigned char* out, size_t n) {
    for (; n >= 8; n -= 8, a += 8, b += 8, out += 8) {
        uint64_t x, y;
        memcpy(&x, a, 8);
        memcpy(&y, b, 8);
        x ^= y;
        memcpy(out, &x, 8);
    }
    for (; n; n--) *out++ = *a++ ^ *b++;
}
