#pragma once

#include <cstdint>

// Decisions about secrets without a branch: all bits are set for yes, and none for no. Numbers are below 2^31.

inline uint32_t maskOfTopBit(uint32_t v) {
    // Volatile, so that the compiler doesn't know that there are only two results.
    const volatile uint32_t mask = 0 - (v >> 31);
    return mask;
}
inline uint32_t maskIfLess(uint32_t a, uint32_t b) { return maskOfTopBit(a - b); }
inline uint32_t maskIfEqual(uint32_t a, uint32_t b) { return maskOfTopBit((a ^ b) - 1); }
