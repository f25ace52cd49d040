/*
 * Runs the Keccak permutation over message blocks and turns the final state into SHA-3 digests of
 * four sizes. The tables at the end bind a block size to its absorb function and to the shared
 * finishing step, so code that knows nothing of Keccak can drive them through pointers. Whole
 * blocks go through absorb, which picks the code for the processor. finishSha3 then pads what is
 * left, absorbs it the same way and reads the digest from the first lanes.
 */
#include "core/base/Wipe.h"
#include "core/platform/CpuFeatures.h"
#include "crypto/ByteOrder.h"
#include "crypto/hash/HashState.h"

static constexpr uint64_t kRoundConstants[24] = {
    0x0000000000000001, 0x0000000000008082, 0x800000000000808A, 0x8000000080008000, 0x000000000000808B,
    0x0000000080000001, 0x8000000080008081, 0x8000000000008009, 0x000000000000008A, 0x0000000000000088,
    0x0000000080008009, 0x000000008000000A, 0x000000008000808B, 0x800000000000008B, 0x8000000000008089,
    0x8000000000008003, 0x8000000000008002, 0x8000000000000080, 0x000000000000800A, 0x800000008000000A,
    0x8000000080008081, 0x8000000000008080, 0x0000000080000001, 0x8000000080008008};

// By lane: the state is five rows of five lanes.
static constexpr unsigned char kRotations[25] = {0,  1,  62, 28, 27, 36, 44, 6,  55, 20, 3,  10, 43,
                                                 25, 39, 41, 45, 15, 21, 8,  18, 2,  61, 56, 14};

#define ALWAYS_INLINE inline __attribute__((always_inline))

// Later rows still read lanes of the old state while earlier rows are being written, so in and out
// must not overlap.
static ALWAYS_INLINE void keccakRound(const uint64_t* in, uint64_t* out, uint64_t constant) {
    uint64_t columns[5], change[5];
#pragma GCC unroll 5
    for (int x = 0; x < 5; ++x) columns[x] = in[x] ^ in[5 + x] ^ in[10 + x] ^ in[15 + x] ^ in[20 + x];
#pragma GCC unroll 5
    for (int x = 0; x < 5; ++x) change[x] = columns[(x + 4) % 5] ^ rotateLeft(columns[(x + 1) % 5], 1);
#pragma GCC unroll 5
    for (int y = 0; y < 5; ++y) {
        uint64_t row[5];
#pragma GCC unroll 5
        for (int x = 0; x < 5; ++x) {
            // Fetches each lane from where the permutation moves it: for y = 1 and x = 1 the
            // column is 4 and the source is lane 9, rotated by 20.
            const int column = (3 * y + x) % 5, lane = 5 * x + column;
            const uint64_t changed = in[lane] ^ change[column];
            // Lane 0 has rotation 0, which a rotation made of two shifts would turn into a shift
            // by all 64 bits.
            row[x] = lane ? rotateLeft(changed, kRotations[lane]) : changed;
        }
#pragma GCC unroll 5
        for (int x = 0; x < 5; ++x) out[5 * y + x] = row[x] ^ (~row[(x + 1) % 5] & row[(x + 2) % 5]);
    }
    out[0] ^= constant;
}

static ALWAYS_INLINE void absorbLanes(uint64_t* state, const unsigned char* blocks, size_t count, int numLanes) {
    uint64_t a[25], b[25];
    for (int i = 0; i < 25; ++i) a[i] = state[i];
    for (; count; --count) {
        // Lanes from numLanes on take no message bytes; here they change only through the
        // permutation.
        for (int i = 0; i < numLanes; ++i, blocks += 8) a[i] ^= loadLe64(blocks);
        // Two rounds per turn go from a to b and back, so after 24 rounds the result is in a
        // without a copy.
        for (int round = 0; round < 24; round += 2) {
            keccakRound(a, b, kRoundConstants[round]);
            keccakRound(b, a, kRoundConstants[round + 1]);
        }
    }
    for (int i = 0; i < 25; ++i) state[i] = a[i];
    wipeMemory(a, sizeof a);
    wipeMemory(b, sizeof b);
}

#if defined(__x86_64__)
// The same code with the and-not and three-operand rotation instructions.
__attribute__((target("bmi,bmi2"))) static void absorbBmi(uint64_t* state, const unsigned char* blocks, size_t count,
                                                          int numLanes) {
    absorbLanes(state, blocks, count, numLanes);
}
#endif

static void absorb(uint64_t* state, const unsigned char* blocks, size_t count, int numLanes) {
#if defined(__x86_64__)
    if (CpuFeatures::get().bmi2) return absorbBmi(state, blocks, count, numLanes);
#endif
    absorbLanes(state, blocks, count, numLanes);
}

static void absorb224(HashWords& words, const unsigned char* blocks, size_t count) {
    absorb(words.w64, blocks, count, 144 / 8);
}
static void absorb256(HashWords& words, const unsigned char* blocks, size_t count) {
    absorb(words.w64, blocks, count, 136 / 8);
}
static void absorb384(HashWords& words, const unsigned char* blocks, size_t count) {
    absorb(words.w64, blocks, count, 104 / 8);
}
static void absorb512(HashWords& words, const unsigned char* blocks, size_t count) {
    absorb(words.w64, blocks, count, 72 / 8);
}

static void finishSha3(HashState& state, unsigned char* digest) {
    const HashAlgorithm& algorithm = state.algorithm();
    unsigned char* block = state.block();
    // Needs at least one free byte in the block. With 135 bytes in a block of 136 both padding
    // marks fall on the last byte, and the OR makes it 0x86 where an assignment would lose the
    // 0x06.
    memset(block + state.fill(), 0, algorithm.blockSize - state.fill());
    block[state.fill()] = 0x06;
    block[algorithm.blockSize - 1] |= 0x80;
    state.compressBlock();
    Digest lanes;
    for (int i = 0; i < 8; ++i) storeLe64(lanes + 8 * i, state.words().w64[i]);
    memcpy(digest, lanes, algorithm.digestSize);
}

// The block size is 200 minus twice the digest size, such as 200 - 2 * 32 = 136, and must agree
// with the lane count in the absorb function beside it.
const HashAlgorithm kSha3_224 = {144, 28, 200, nullptr, absorb224, finishSha3, "SHA3 aborted by application"};
const HashAlgorithm kSha3_256 = {136, 32, 200, nullptr, absorb256, finishSha3, "SHA3 aborted by application"};
const HashAlgorithm kSha3_384 = {104, 48, 200, nullptr, absorb384, finishSha3, "SHA3 aborted by application"};
const HashAlgorithm kSha3_512 = {72, 64, 200, nullptr, absorb512, finishSha3, "SHA3 aborted by application"};
