#!/usr/bin/env python3
"""Writes PiWords.cpp: the fraction of pi in words of 32 bits, by Machin's formula."""
WORDS = 1042
GUARD_BITS = 64
ONE = 1 << (32 * WORDS + GUARD_BITS)


def arctan_of_inverse(x):
    term = total = ONE // x
    n, sign = 1, 1
    while term:
        term //= x * x
        n, sign = n + 2, -sign
        total += sign * (term // n)
    return total


fraction = (16 * arctan_of_inverse(5) - 4 * arctan_of_inverse(239)) % ONE >> GUARD_BITS
words = [fraction >> 32 * (WORDS - 1 - i) & 0xFFFFFFFF for i in range(WORDS)]
lines = [", ".join(f"0x{w:08x}" for w in words[i : i + 9]) for i in range(0, WORDS, 9)]
print("// Written by PiWords.py.")
print('#include "crypto/PiWords.h"\n')
print(f"const uint32_t kPiWords[{WORDS}] = {{")
print("    " + ",\n    ".join(lines) + ",\n};")
