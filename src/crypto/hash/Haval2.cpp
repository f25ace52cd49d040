#include "crypto/hash/Haval2.h"

#include <algorithm>

#include "core/base/Wipe.h"
#include "crypto/ByteOrder.h"
#include "crypto/PiWords.h"

static constexpr unsigned char kWordOrder[5][32] = {{0,  1,  2,  3,  4,  5,  6,  7,  8,  9,  10, 11, 12, 13, 14, 15,
                                                     16, 17, 18, 19, 20, 21, 22, 23, 24, 25, 26, 27, 28, 29, 30, 31},
                                                    {5,  14, 26, 18, 11, 28, 7,  16, 0,  23, 20, 22, 1, 10, 4,  8,
                                                     30, 3,  21, 9,  17, 24, 29, 6,  19, 12, 15, 13, 2, 25, 31, 27},
                                                    {19, 9,  4, 20, 28, 17, 8,  22, 29, 14, 25, 12, 24, 30, 16, 26,
                                                     31, 15, 7, 3,  1,  0,  18, 27, 13, 6,  21, 10, 23, 11, 5,  2},
                                                    {24, 4,  0,  14, 2, 7,  28, 23, 26, 6,  30, 20, 18, 25, 19, 3,
                                                     22, 11, 31, 21, 8, 27, 12, 9,  1,  29, 5,  15, 17, 10, 16, 13},
                                                    {27, 3, 21, 26, 17, 11, 20, 29, 19, 0,  12, 7,  13, 8, 31, 10,
                                                     5,  9, 14, 30, 18, 6,  28, 24, 2,  23, 16, 22, 4,  1, 25, 15}};

// Which of the seven words x0 to x6 each function gets as its x6 to x0, by number of rounds and round.
static constexpr unsigned char kArguments[3][5][7] = {
    {{1, 0, 3, 5, 6, 2, 4}, {4, 2, 1, 0, 5, 3, 6}, {6, 1, 2, 3, 4, 5, 0}, {}, {}},
    {{2, 6, 1, 4, 5, 3, 0}, {3, 5, 2, 0, 1, 6, 4}, {1, 4, 3, 6, 0, 2, 5}, {6, 4, 0, 5, 2, 1, 3}, {}},
    {{3, 4, 1, 0, 5, 2, 6},
     {6, 2, 1, 0, 3, 4, 5},
     {2, 6, 0, 4, 3, 1, 5},
     {1, 5, 3, 2, 0, 4, 6},
     {2, 5, 0, 6, 4, 3, 1}}};

static inline uint32_t mix(int round, uint32_t x6, uint32_t x5, uint32_t x4, uint32_t x3, uint32_t x2, uint32_t x1,
                           uint32_t x0) {
    switch (round) {
        case 0:
            return (x1 & (x0 ^ x4)) ^ (x2 & x5) ^ (x3 & x6) ^ x0;
        case 1:
            return (x2 & ((x1 & ~x3) ^ (x4 & x5) ^ x6 ^ x0)) ^ (x4 & (x1 ^ x5)) ^ (x3 & x5) ^ x0;
        case 2:
            return (x3 & ((x1 & x2) ^ x6 ^ x0)) ^ (x1 & x4) ^ (x2 & x5) ^ x0;
        case 3:
            return (x4 & ((x5 & ~x2) ^ (x3 & ~x6) ^ x1 ^ x6 ^ x0)) ^ (x3 & ((x1 & x2) ^ x5 ^ x6)) ^ (x2 & x6) ^ x0;
        default:
            return (x0 & ((x1 & x2 & x3) ^ ~x5)) ^ (x1 & x4) ^ (x2 & x5) ^ (x3 & x6);
    }
}

static inline __attribute__((always_inline)) void compress(uint32_t* h, const unsigned char* blocks, size_t count,
                                                           int numRounds) {
    uint32_t w[32];
    for (; count; --count, blocks += 128) {
        uint32_t t[8];
        for (int i = 0; i < 32; ++i) w[i] = loadLe32(blocks + 4 * i);
        for (int i = 0; i < 8; ++i) t[i] = h[i];
#pragma GCC unroll 5
        for (int round = 0; round < numRounds; ++round) {
            const unsigned char* x = kArguments[numRounds - 3][round];
            // The first round has no constants; the others go on in pi behind the initial values.
            const uint32_t* constants = kPiWords + 8 + 32 * (round - 1);
            for (int start = 0; start < 32; start += 8) {
#pragma GCC unroll 8
                for (int i = 0; i < 8; ++i) {
                    const int at = 8 - i;  // of x0
                    const uint32_t mixed =
                        mix(round, t[(at + x[0]) % 8], t[(at + x[1]) % 8], t[(at + x[2]) % 8], t[(at + x[3]) % 8],
                            t[(at + x[4]) % 8], t[(at + x[5]) % 8], t[(at + x[6]) % 8]);
                    uint32_t& x7 = t[(at + 7) % 8];
                    x7 = rotateRight(mixed, 7) + rotateRight(x7, 11) + w[kWordOrder[round][start + i]];
                    if (round) x7 += constants[start + i];
                }
            }
        }
        for (int i = 0; i < 8; ++i) h[i] += t[i];
    }
    wipeMemory(w, sizeof w);
}

static void compress3(HashWords& words, const unsigned char* blocks, size_t count) {
    compress(words.w32, blocks, count, 3);
}
static void compress4(HashWords& words, const unsigned char* blocks, size_t count) {
    compress(words.w32, blocks, count, 4);
}
static void compress5(HashWords& words, const unsigned char* blocks, size_t count) {
    compress(words.w32, blocks, count, 5);
}

// Adds the words that a shorter digest leaves out to those that it keeps, piece by piece.
static void fold(uint32_t* h, unsigned int bits) {
    const uint32_t h4 = h[4], h5 = h[5], h6 = h[6], h7 = h[7];
    if (bits == 128) {
        h[0] += rotateRight((h7 & 0x000000FF) | (h6 & 0xFF000000) | (h5 & 0x00FF0000) | (h4 & 0x0000FF00), 8);
        h[1] += rotateRight((h7 & 0x0000FF00) | (h6 & 0x000000FF) | (h5 & 0xFF000000) | (h4 & 0x00FF0000), 16);
        h[2] += rotateRight((h7 & 0x00FF0000) | (h6 & 0x0000FF00) | (h5 & 0x000000FF) | (h4 & 0xFF000000), 24);
        h[3] += (h7 & 0xFF000000) | (h6 & 0x00FF0000) | (h5 & 0x0000FF00) | (h4 & 0x000000FF);
    } else if (bits == 160) {
        h[0] += rotateRight((h7 & 0x3F) | (h6 & 0x7Fu << 25) | (h5 & 0x3F << 19), 19);
        h[1] += rotateRight((h7 & 0x3F << 6) | (h6 & 0x3F) | (h5 & 0x7Fu << 25), 25);
        h[2] += (h7 & 0x7F << 12) | (h6 & 0x3F << 6) | (h5 & 0x3F);
        h[3] += ((h7 & 0x3F << 19) | (h6 & 0x7F << 12) | (h5 & 0x3F << 6)) >> 6;
        h[4] += ((h7 & 0x7Fu << 25) | (h6 & 0x3F << 19) | (h5 & 0x7F << 12)) >> 12;
    } else if (bits == 192) {
        h[0] += rotateRight((h7 & 0x1F) | (h6 & 0x3Fu << 26), 26);
        h[1] += (h7 & 0x1F << 5) | (h6 & 0x1F);
        h[2] += ((h7 & 0x3F << 10) | (h6 & 0x1F << 5)) >> 5;
        h[3] += ((h7 & 0x1F << 16) | (h6 & 0x3F << 10)) >> 10;
        h[4] += ((h7 & 0x1F << 21) | (h6 & 0x1F << 16)) >> 16;
        h[5] += ((h7 & 0x3Fu << 26) | (h6 & 0x1F << 21)) >> 21;
    } else if (bits == 224) {
        h[0] += h7 >> 27 & 0x1F;
        h[1] += h7 >> 22 & 0x1F;
        h[2] += h7 >> 18 & 0x0F;
        h[3] += h7 >> 13 & 0x1F;
        h[4] += h7 >> 9 & 0x0F;
        h[5] += h7 >> 4 & 0x1F;
        h[6] += h7 & 0x0F;
    }
}

static void finish(HashState& state, unsigned char* digest) {
    constexpr unsigned int kVersion = 1;
    const HashAlgorithm& algorithm = state.algorithm();
    const unsigned int bits = algorithm.digestSize * 8;
    unsigned int rounds = 5;
    if (algorithm.compress == compress3) rounds = 3;
    if (algorithm.compress == compress4) rounds = 4;
    state.padWithLength(0x01, 10, false);
    state.block()[118] = static_cast<unsigned char>((bits & 3) << 6 | rounds << 3 | kVersion);
    state.block()[119] = static_cast<unsigned char>(bits >> 2);
    state.compressBlock();
    uint32_t* h = state.words().w32;
    fold(h, bits);
    for (unsigned int i = 0; i < bits / 32; ++i) storeLe32(digest + 4 * i, h[i]);
}

static constexpr HashAlgorithm haval(unsigned int digestSize, decltype(HashAlgorithm::compress) compress) {
    return {128, digestSize, 32, kPiWords, compress, finish, "HAVAL aborted by application"};
}

const HashAlgorithm& Haval2::algorithm(int rounds, int bits) {
    static constexpr HashAlgorithm kAlgorithms[3][5] = {
        {haval(16, compress3), haval(20, compress3), haval(24, compress3), haval(28, compress3), haval(32, compress3)},
        {haval(16, compress4), haval(20, compress4), haval(24, compress4), haval(28, compress4), haval(32, compress4)},
        {haval(16, compress5), haval(20, compress5), haval(24, compress5), haval(28, compress5), haval(32, compress5)}};
    return kAlgorithms[std::clamp(rounds, 3, 5) - 3][(std::clamp(bits, 128, 256) - 128) / 32];
}
