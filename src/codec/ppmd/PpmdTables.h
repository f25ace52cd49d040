#pragma once

#include <cstdint>

// Small tables that every PPMd model shares.
struct PpmdTables {
    static constexpr unsigned int kClasses = 38, kLargest = 128;

    uint8_t indx2Units[kClasses] = {};  // the sizes of blocks: 1 to 4, 6 to 12, 15 to 24, then up to 128 in steps of 4
    uint8_t units2Indx[kLargest] = {};  // for each number of units, less one, the smallest size that suffices
    uint8_t qTable[260] = {};           // ever coarser steps: 0 to 4, then 5 once, 6 twice, 7 three times, and so on

    constexpr PpmdTables() {
        unsigned int units = 0;
        for (unsigned int i = 0; i < kClasses; ++i) {
            const unsigned int step = i < 12 ? i / 4 + 1 : 4;
            for (unsigned int k = 0; k < step; ++k) units2Indx[units++] = static_cast<uint8_t>(i);
            indx2Units[i] = static_cast<uint8_t>(units);
        }
        unsigned int value = 0, left = 1;
        for (uint8_t& q : qTable) {
            q = static_cast<uint8_t>(value);
            if (--left > 0) continue;
            ++value;
            left = value > 5 ? value - 4 : 1;
        }
    }
};

inline constexpr PpmdTables kPpmdTables;
