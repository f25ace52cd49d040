#pragma once

#include <cstdint>

struct InflateCodes;

// Where a decoder stands in its input and output, and the quick way through the symbols of a block.
struct InflateRun {
    const unsigned char* in = nullptr;
    const unsigned char* inEnd = nullptr;
    unsigned char* out = nullptr;
    unsigned char* outEnd = nullptr;
    const unsigned char* outStart = nullptr;  // the oldest byte that a match may repeat

    uint64_t bits = 0;  // taken from the input and not used yet, the next one lowest; zero above their count
    unsigned int bitCount = 0;

    static constexpr unsigned int kMinInput = 32;
    // A run may write this far past outEnd.
    static constexpr unsigned int kOverrun = 258 + 64;
    static constexpr unsigned int kOverrun64 = 65538 + 64;  // of deflate64

    // Decodes whole symbols until fewer than kMinInput bytes are left, the output reaches its end, or a symbol comes
    // that is neither a literal nor a match; that one is still in the input. False for a distance that leads nowhere.
    bool decode(const InflateCodes& codes);
    // The same for the last bytes of the input, fewer than kMinInput. False, with nothing done, when a symbol isn't
    // whole or leads nowhere.
    bool decodeEnd(const InflateCodes& codes);
};
