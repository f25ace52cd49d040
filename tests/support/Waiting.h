#pragma once

#include <chrono>
#include <thread>

// Waits until the condition holds, as long as the busiest machine may need; false when it still doesn't.
template <class Condition>
bool waitUntil(Condition holds, std::chrono::milliseconds longest = std::chrono::minutes(1)) {
    const auto end = std::chrono::steady_clock::now() + longest;
    while (!holds()) {
        if (std::chrono::steady_clock::now() > end) return false;
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    return true;
}
