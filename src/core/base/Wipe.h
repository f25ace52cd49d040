#pragma once

#include <string.h>

#include <cstddef>

// Zeroes memory that held a secret. The compiler can't drop it, however soon the memory is freed.
inline void wipeMemory(void* memory, size_t length) {
    if (!memory || !length) return;
#ifdef _WIN32
    memset(memory, 0, length);
    asm volatile("" : : "r"(memory) : "memory");
#else
    explicit_bzero(memory, length);
#endif
}

// Zeroes what functions that have returned left below the caller's part of the stack: the compiler's own copies, too.
__attribute__((noinline)) inline void wipeStack() {
    unsigned char below[2048];
    wipeMemory(below, sizeof below);
}
