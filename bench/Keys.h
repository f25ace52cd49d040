/*
 * Builds a list of strings once, on first use, and hands each caller the same one.
 */
#pragma once

#include <string>
#include <vector>

// A million different keys.
inline const std::vector<std::string>& millionKeys() {
    static const std::vector<std::string> keys = [] {
        std::vector<std::string> made;
        // The multiplier is odd, so the products modulo 2^32 don't repeat.
        for (unsigned int i = 0; i < 1000000; ++i) made.push_back("key-" + std::to_string(i * 2654435761u));
        return made;
    }();
    return keys;
}
