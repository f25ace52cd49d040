#pragma once

#include <cstddef>
#include <cstring>

// Zeroes memory that held secrets. Unlike a plain memset before a release, the compiler cannot drop it.
inline void secureWipe(void* memory, size_t size) {
    if (!memory || size == 0) return;
    memset(memory, 0, size);
    __asm__ __volatile__("" : : "r"(memory) : "memory");
}
