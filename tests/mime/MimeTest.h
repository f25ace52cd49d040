#pragma once

#include <gtest/gtest.h>

#include <cstdlib>
#include <random>
#include <string>

#include "core/buffers/DataBuffer.h"

using namespace std::string_literals;

inline std::string bytesOf(const DataBuffer& bytes) {
    return bytes.empty() ? "" : std::string(reinterpret_cast<const char*>(bytes.getData2()), bytes.getSize());
}

inline std::string replaced(std::string text, const std::string& from, const std::string& to) {
    for (size_t at = 0; (at = text.find(from, at)) != std::string::npos; at += to.size())
        text.replace(at, from.size(), to);
    return text;
}

// Lines are written with "|" between them.
inline std::string lines(const std::string& text, const std::string& lineEnd = "\r\n") {
    return replaced(text, "|", lineEnd);
}

// Gives the work one damaged copy of the text after the other; MUTATIONS says how many.
template <typename Work>
void forMutationsOf(const std::string& text, Work work, int usualCount = 2000) {
    const char* const count = getenv("MUTATIONS");
    const std::string telling = "\r\n\r\n-=?\"\\;<>@(),:* \0\xC3"s;
    std::mt19937 random(1);
    for (int round = count ? atoi(count) : usualCount; round > 0; round--) {
        std::string copy = text;
        for (int edits = 1 + random() % 6; edits > 0 && !copy.empty(); edits--) {
            const size_t at = random() % copy.size(), length = 1 + random() % 12;
            switch (random() % 4) {
                case 0:
                    copy.erase(at, random() % 16 ? length : std::string::npos);
                    break;
                case 1:
                    copy.insert(at, text.substr(random() % text.size(), 3 * length));
                    break;
                default:
                    copy[at] = telling[random() % telling.size()];
            }
        }
        work(copy);
    }
}
