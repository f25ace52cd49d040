#pragma once

#include <cstdint>

// How secret exponents are cut up: digits of five bits, each the index of a power in a table that is always read whole.

constexpr int kExponentWindow = 5, kExponentEntries = 1 << kExponentWindow;

constexpr int exponentDigits(int bits) { return (bits + kExponentWindow - 1) / kExponentWindow; }

inline uint64_t exponentDigit(const uint64_t* exponent, int bits, int i) {
    const int bit = i * kExponentWindow, at = bit / 64, shift = bit % 64;
    uint64_t digit = exponent[at] >> shift;
    if (shift > 64 - kExponentWindow && 64 * (at + 1) < bits) digit |= exponent[at + 1] << (64 - shift);
    return digit & (kExponentEntries - 1);
}

// Hides where a mask comes from, so that the compiler can't turn a selection by it into a branch.
inline uint64_t opaqueMask(uint64_t mask) {
    asm("" : "+r"(mask));
    return mask;
}

// All ones when they are equal, else 0; both are below 2^63.
inline uint64_t equalMask(uint64_t a, uint64_t b) { return opaqueMask(0 - (((a ^ b) - 1) >> 63)); }
