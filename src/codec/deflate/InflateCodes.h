#pragma once

#include <cstdint>

// The Huffman codes of a deflate block as decode tables. The next input bits, first bit lowest, index a table; codes
// longer than its index continue in a subtable. An entry tells everything about its symbol at once:
//
//     bits 0-7    input bits that the symbol takes, its extra bits included
//     bits 8-11   those of the code alone; in a link, the index bits of the subtable
//     bit 14      special: the values below, or a link to a subtable
//     bit 15      literal
//     bits 16-31  the literal, the base of a length or distance, or where the subtable starts
struct InflateCodes {
    static constexpr uint32_t kLiteral = 1u << 15;
    static constexpr uint32_t kSpecial = 1u << 14;
    enum SpecialValue { kNoCode = 0, kEndOfBlock = 1, kIgnored = 2, kFirstLink = 3 };

    // Values of the precode from here on repeat the last length, or zero, so many times.
    enum Repeat { kRepeatLast = 32, kRepeatZero = 64 };

    static constexpr unsigned int kLitLenBits = 11;
    static constexpr unsigned int kDistBits = 8;
    static constexpr unsigned int kPrecodeBits = 7;

    static constexpr unsigned int kMaxCodeLength = 15;
    static constexpr unsigned int kMaxLitLenCodes = 288;
    static constexpr unsigned int kMaxDistCodes = 32;
    static constexpr unsigned int kPrecodes = 19;

    uint32_t litLen[2368];  // 2,342 for the worst complete set, and one more subtable
    uint32_t dist[536];     // 402 likewise

    // When most literals have codes of one length, the low half of their entries; 0 otherwise. Compressed data that are
    // compressed again are like that.
    uint32_t usualLiteral;

    // The code lengths are at most 15, one a symbol, 0 for a symbol without a code. Sets that leave codes unused are
    // accepted, over-subscribed ones refused.
    bool build(const uint8_t* litLenLengths, unsigned int litLenCount, const uint8_t* distLengths,
               unsigned int distCount, bool deflate64);
    // The code in which the other code lengths are written.
    static bool buildPrecode(const uint8_t* lengths, uint32_t* table);

    // Those of the blocks that bring no codes of their own.
    static const InflateCodes& fixed(bool deflate64);
};
