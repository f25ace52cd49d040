#pragma once

#include <cstddef>

// Compares secrets: MACs, tags, digests of passwords. It takes the same time wherever they differ.
inline bool equalInConstantTime(const void* a, const void* b, size_t n) {
    // Volatile, so that the compiler can't see where the difference is decided.
    const volatile unsigned char* x = static_cast<const unsigned char*>(a);
    const volatile unsigned char* y = static_cast<const unsigned char*>(b);
    unsigned char difference = 0;
    for (size_t i = 0; i < n; ++i) difference |= x[i] ^ y[i];
    return difference == 0;
}
