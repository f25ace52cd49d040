#pragma once

#include <ctime>

// Monotonic milliseconds.
inline unsigned int tickCount() {
    timespec t{};
    clock_gettime(CLOCK_MONOTONIC, &t);
    return static_cast<unsigned int>(t.tv_sec * 1000LL + t.tv_nsec / 1000000);
}
