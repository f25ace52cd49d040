#pragma once

#include <cstdint>

// What the models keep in their heap. References are distances from its beginning; 0 means none.

// The symbols that have followed a certain string, in one unit of the heap. With a single symbol the context is called
// binary and holds its state itself, in place of summFreq and stats.
struct PpmdContext {
    // A symbol, how often it came, and where it leads: to the context that is one symbol longer or, while that hasn't
    // been needed yet, to the place in the text behind the symbol.
    struct __attribute__((packed, aligned(2))) STATE {
        uint8_t symbol;
        uint8_t freq;
        uint32_t successor;
    };

    uint8_t numStats;  // number of symbols, less one
    uint8_t flags;
    uint16_t summFreq;
    uint32_t stats;
    uint32_t suffix;  // the context without the oldest symbol; none at the root

    STATE& oneState() { return reinterpret_cast<STATE&>(summFreq); }
    const STATE& oneState() const { return reinterpret_cast<const STATE&>(summFreq); }
    // Both variants take the bytes of a binary context's state for a sum in places, and so it has to stay.
    unsigned int rawSum() const { return numStats ? summFreq : oneState().symbol + 256u * oneState().freq; }
};

static_assert(sizeof(PpmdContext::STATE) == 6 && sizeof(PpmdContext) == 12, "the units of the heap depend on it");

// Estimates how often a symbol is none of those that a context knows, from contexts of the same kind.
struct PpmdSee2Context {
    uint16_t summ;
    uint8_t shift;
    uint8_t count;

    unsigned int getMean() {
        const unsigned int mean = summ >> shift;
        summ = static_cast<uint16_t>(summ - mean);
        return mean + (mean == 0);
    }
};
