#pragma once

#include <cstdint>

// Which of many numbered places are taken: tells how many come before one, and where the n-th is, in logarithmic time.
// A Fenwick tree: counts[i] says how many of the lowestBit(i) places before i are taken, counts[12] those from 8 to 11.
struct PlaceCounts {
    static uint64_t numCounts(uint64_t size) { return size + 1; }

    uint32_t* counts;  // numCounts(size) of them, in the owner's memory
    uint32_t size;     // a power of two

    void takeOnly(uint32_t from, uint32_t end) const {
        for (uint32_t i = 0; i <= size; ++i) counts[i] = i > from && i <= end;
        for (uint32_t i = 1; i < size; ++i) {
            const uint32_t above = i + lowestBit(i);
            if (above <= size) counts[above] += counts[i];
        }
    }
    void take(uint32_t place) const { change(place, 1); }
    void free(uint32_t place) const { change(place, UINT32_MAX); }  // adds -1, as unsigned numbers wrap

    uint32_t before(uint32_t place) const {
        uint32_t sum = 0;
        for (uint32_t i = place; i > 0; i -= lowestBit(i)) sum += counts[i];
        return sum;
    }
    uint32_t nth(uint32_t n) const {  // from 0; there must be so many
        uint32_t place = 0;
        for (uint32_t step = size; step > 0; step /= 2) {
            if (step > size - place || counts[place + step] > n) continue;
            place += step;
            n -= counts[place];
        }
        return place;
    }

  private:
    static uint32_t lowestBit(uint32_t i) { return i & (~i + 1); }
    void change(uint32_t place, uint32_t by) const {
        for (uint32_t i = place + 1; i <= size; i += lowestBit(i)) counts[i] += by;
    }
};
