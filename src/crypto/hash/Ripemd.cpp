/*
 * Compresses 64-byte blocks for the RIPEMD digests of 128, 160, 256 and 320 bits. Each compress
 * function loads a block into sixteen words, runs every round once for each line through round4 or
 * round5, and adds the outcome to the chaining words in h. sum forms the inner value of a step
 * from the tables and mix, while the round functions rotate it and move the words along. The
 * descriptors at the end tie each compress function to its sizes and initial words.
 */
#include "core/base/Wipe.h"
#include "crypto/ByteOrder.h"
#include "crypto/hash/HashState.h"

// All four digests run the same two lines of rounds side by side: four rounds in 128 and 256, five in 160 and 320. In
// the two long ones each line keeps a chaining value of its own, and they exchange a word after every round.

static constexpr unsigned char kWordOrder[2][5][16] = {{{0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15},
                                                        {7, 4, 13, 1, 10, 6, 15, 3, 12, 0, 9, 5, 2, 14, 11, 8},
                                                        {3, 10, 14, 4, 9, 15, 8, 1, 2, 7, 0, 6, 13, 11, 5, 12},
                                                        {1, 9, 11, 10, 0, 8, 12, 4, 13, 3, 7, 15, 14, 5, 6, 2},
                                                        {4, 0, 5, 9, 7, 12, 2, 10, 14, 1, 3, 8, 11, 6, 15, 13}},
                                                       {{5, 14, 7, 0, 9, 2, 11, 4, 13, 6, 15, 8, 1, 10, 3, 12},
                                                        {6, 11, 3, 7, 0, 13, 5, 10, 14, 15, 8, 12, 4, 9, 1, 2},
                                                        {15, 5, 1, 3, 7, 14, 6, 9, 11, 8, 12, 2, 10, 0, 4, 13},
                                                        {8, 6, 4, 1, 3, 11, 15, 0, 5, 12, 2, 13, 9, 7, 10, 14},
                                                        {12, 15, 10, 4, 1, 5, 8, 7, 6, 2, 13, 14, 0, 3, 9, 11}}};

// Indexed like kWordOrder by line, round and step, so the two tables must stay aligned: step 1 of
// the second line takes word 14 and rotates by 9.
static constexpr unsigned char kShifts[2][5][16] = {{{11, 14, 15, 12, 5, 8, 7, 9, 11, 13, 14, 15, 6, 7, 9, 8},
                                                     {7, 6, 8, 13, 11, 9, 7, 15, 7, 12, 15, 9, 11, 7, 13, 12},
                                                     {11, 13, 6, 7, 14, 9, 13, 15, 14, 8, 13, 6, 5, 12, 7, 5},
                                                     {11, 12, 14, 15, 14, 15, 9, 8, 9, 14, 5, 6, 8, 6, 5, 12},
                                                     {9, 15, 5, 11, 6, 8, 13, 12, 5, 12, 13, 14, 11, 8, 5, 6}},
                                                    {{8, 9, 9, 11, 13, 15, 15, 5, 7, 7, 8, 11, 14, 14, 12, 6},
                                                     {9, 13, 15, 7, 12, 8, 9, 11, 7, 7, 12, 7, 6, 15, 13, 11},
                                                     {9, 7, 15, 11, 8, 6, 6, 14, 12, 13, 5, 14, 13, 13, 7, 5},
                                                     {15, 5, 8, 11, 14, 14, 6, 14, 6, 9, 12, 9, 12, 5, 15, 8},
                                                     {8, 5, 12, 9, 12, 5, 14, 6, 8, 13, 6, 5, 15, 13, 11, 11}}};

static constexpr uint32_t kConstants[2][5] = {{0, 0x5A827999, 0x6ED9EBA1, 0x8F1BBCDC, 0xA953FD4E},
                                              {0x50A28BE6, 0x5C4DD124, 0x6D703EF3, 0x7A6D76E9, 0}};

static inline uint32_t mix(int function, uint32_t x, uint32_t y, uint32_t z) {
    switch (function) {
        case 0:
            return x ^ y ^ z;
        case 1:
            // Where x has a 1 the bit comes from y, elsewhere from z. Case 3 chooses in the same
            // way between x and y by the bits of z.
            return z ^ (x & (y ^ z));
        case 2:
            return (x | ~y) ^ z;
        case 3:
            return y ^ (z & (x ^ y));
        default:
            return x ^ (y | ~z);
    }
}

// The second line takes the functions in reverse. Its last constant is 0 whatever the number of rounds.
static inline uint32_t sum(int line, int numRounds, int i, const uint32_t* v, const uint32_t* x) {
    const int round = i / 16;
    const uint32_t constant = line == 1 && round == numRounds - 1 ? 0 : kConstants[line][round];
    // Round 0 of the second line uses function 3 when there are four rounds and function 4 when
    // there are five; its last round uses function 0 in both cases.
    return v[0] + mix(line == 0 ? round : numRounds - 1 - round, v[1], v[2], v[3]) +
           x[kWordOrder[line][i / 16][i % 16]] + constant;
}

static inline void round4(int line, int round, uint32_t* v, const uint32_t* x) {
#pragma GCC unroll 16
    // A step uses up v[0] and puts the new word in v[1]. Sixteen steps are a multiple of four, so
    // each word is back at its own index when a round ends, and compress256 can exchange by plain
    // index.
    for (int i = 16 * round; i < 16 * round + 16; ++i) {
        const uint32_t next = rotateLeft(sum(line, 4, i, v, x), kShifts[line][i / 16][i % 16]);
        v[0] = v[3];
        v[3] = v[2];
        v[2] = v[1];
        v[1] = next;
    }
}

static inline void round5(int line, int round, uint32_t* v, const uint32_t* x) {
#pragma GCC unroll 16
    // Sixteen steps move five words one place further on, so they stand at their first index again
    // only after all five rounds, 80 steps. The table in compress320 allows for this.
    for (int i = 16 * round; i < 16 * round + 16; ++i) {
        const uint32_t next = rotateLeft(sum(line, 5, i, v, x), kShifts[line][i / 16][i % 16]) + v[4];
        v[0] = v[4];
        v[4] = v[3];
        v[3] = rotateLeft(v[2], 10);
        v[2] = v[1];
        v[1] = next;
    }
}

static inline void loadBlock(uint32_t* x, const unsigned char* block) {
    for (int i = 0; i < 16; ++i) x[i] = loadLe32(block + 4 * i);
}

static inline void exchange(uint32_t& a, uint32_t& b) {
    const uint32_t t = a;
    a = b;
    b = t;
}

static void compress128(HashWords& words, const unsigned char* blocks, size_t count) {
    uint32_t* h = words.w32;
    uint32_t x[16];
    for (; count; --count, blocks += 64) {
        uint32_t a[4], b[4];
        loadBlock(x, blocks);
        for (int i = 0; i < 4; ++i) a[i] = b[i] = h[i];
#pragma GCC unroll 4
        for (int round = 0; round < 4; ++round) {
            round4(0, round, a, x);
            round4(1, round, b, x);
        }
        // Each new h[i] takes the old h[i + 1], a[i + 2] and b[i + 3], counted modulo 4. t holds
        // the new h[0] back because h[3] still needs the old one.
        const uint32_t t = h[1] + a[2] + b[3];
        h[1] = h[2] + a[3] + b[0];
        h[2] = h[3] + a[0] + b[1];
        h[3] = h[0] + a[1] + b[2];
        h[0] = t;
    }
    wipeMemory(x, sizeof x);
}

static void compress160(HashWords& words, const unsigned char* blocks, size_t count) {
    uint32_t* h = words.w32;
    uint32_t x[16];
    for (; count; --count, blocks += 64) {
        uint32_t a[5], b[5];
        loadBlock(x, blocks);
        for (int i = 0; i < 5; ++i) a[i] = b[i] = h[i];
#pragma GCC unroll 5
        for (int round = 0; round < 5; ++round) {
            round5(0, round, a, x);
            round5(1, round, b, x);
        }
        // The same pattern modulo 5: h[4] takes h[0], a[1] and b[2], so h[0] again has to be
        // stored last.
        const uint32_t t = h[1] + a[2] + b[3];
        h[1] = h[2] + a[3] + b[4];
        h[2] = h[3] + a[4] + b[0];
        h[3] = h[4] + a[0] + b[1];
        h[4] = h[0] + a[1] + b[2];
        h[0] = t;
    }
    wipeMemory(x, sizeof x);
}

static void compress256(HashWords& words, const unsigned char* blocks, size_t count) {
    uint32_t* h = words.w32;
    uint32_t x[16];
    for (; count; --count, blocks += 64) {
        uint32_t a[4], b[4];
        loadBlock(x, blocks);
        for (int i = 0; i < 4; ++i) a[i] = h[i], b[i] = h[4 + i];
#pragma GCC unroll 4
        for (int round = 0; round < 4; ++round) {
            round4(0, round, a, x);
            round4(1, round, b, x);
            // Without this swap the two halves of h would never influence each other, and the
            // digest would be two separate results of 128 bits side by side.
            exchange(a[round], b[round]);
        }
        for (int i = 0; i < 4; ++i) h[i] += a[i], h[4 + i] += b[i];
    }
    wipeMemory(x, sizeof x);
}

static void compress320(HashWords& words, const unsigned char* blocks, size_t count) {
    // Where the word to swap stands after each round. Words move one place per round, so the one
    // that began at 0 is at 1 after the first round, and the one that began at 1 is at 3 after the
    // second. The swaps thus go through the words in their first order, as in compress256.
    static constexpr unsigned char kExchanged[5] = {1, 3, 0, 2, 4};
    uint32_t* h = words.w32;
    uint32_t x[16];
    for (; count; --count, blocks += 64) {
        uint32_t a[5], b[5];
        loadBlock(x, blocks);
        for (int i = 0; i < 5; ++i) a[i] = h[i], b[i] = h[5 + i];
#pragma GCC unroll 5
        for (int round = 0; round < 5; ++round) {
            round5(0, round, a, x);
            round5(1, round, b, x);
            exchange(a[kExchanged[round]], b[kExchanged[round]]);
        }
        for (int i = 0; i < 5; ++i) h[i] += a[i], h[5 + i] += b[i];
    }
    wipeMemory(x, sizeof x);
}

static const uint32_t kInitial160[5] = {0x67452301, 0xEFCDAB89, 0x98BADCFE, 0x10325476, 0xC3D2E1F0};
// The second half repeats the first with the two hex digits of each byte changed over, as
// 0x67452301 and 0x76543210 show, so the two lines start from different words.
static const uint32_t kInitial256[8] = {0x67452301, 0xEFCDAB89, 0x98BADCFE, 0x10325476,
                                        0x76543210, 0xFEDCBA98, 0x89ABCDEF, 0x01234567};
static const uint32_t kInitial320[10] = {0x67452301, 0xEFCDAB89, 0x98BADCFE, 0x10325476, 0xC3D2E1F0,
                                         0x76543210, 0xFEDCBA98, 0x89ABCDEF, 0x01234567, 0x3C2D1E0F};

// The third value is 16 and not sizeof kInitial160, as this digest uses only the first four of
// those five words.
const HashAlgorithm kRipemd128 = {
    64, 16, 16, kInitial160, compress128, HashState::finishLe32, "RIPEMD128 aborted by application"};
const HashAlgorithm kRipemd160 = {
    64, 20, 20, kInitial160, compress160, HashState::finishLe32, "RIPEMD160 aborted by application"};
const HashAlgorithm kRipemd256 = {
    64, 32, 32, kInitial256, compress256, HashState::finishLe32, "RIPEMD256 aborted by application"};
const HashAlgorithm kRipemd320 = {
    64, 40, 40, kInitial320, compress320, HashState::finishLe32, "RIPEMD320 aborted by application"};
