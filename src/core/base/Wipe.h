#pragma once

#include <string.h>

#include <cstddef>

// Zeroes memory that held a secret. The compiler can't drop it, however soon the memory is freed.
inline void wipeMemory(void* memory, size_t length) {
    if (memory && length) explicit_bzero(memory, length);
}
