/*
 * Compresses whole blocks for SHA-1, SHA-256 and SHA-512 and updates the caller's state in place.
 * The three public functions at the end ask CpuFeatures on each call and pass the work to a
 * variant with special instructions, or to the portable code here when there is none. Both paths
 * take and leave the same state, so callers need not know which ran. Padding and length are the
 * caller's task. The round constants are built once here and shared with the SHA-256 and SHA-512
 * variants.
 */
#include "crypto/hash/ShaBlocks.h"

#include "core/base/Wipe.h"
#include "core/platform/CpuFeatures.h"
#include "crypto/ByteOrder.h"

static constexpr uint64_t kCubeRoots[80] = {
    0x428a2f98d728ae22, 0x7137449123ef65cd, 0xb5c0fbcfec4d3b2f, 0xe9b5dba58189dbbc, 0x3956c25bf348b538,
    0x59f111f1b605d019, 0x923f82a4af194f9b, 0xab1c5ed5da6d8118, 0xd807aa98a3030242, 0x12835b0145706fbe,
    0x243185be4ee4b28c, 0x550c7dc3d5ffb4e2, 0x72be5d74f27b896f, 0x80deb1fe3b1696b1, 0x9bdc06a725c71235,
    0xc19bf174cf692694, 0xe49b69c19ef14ad2, 0xefbe4786384f25e3, 0x0fc19dc68b8cd5b5, 0x240ca1cc77ac9c65,
    0x2de92c6f592b0275, 0x4a7484aa6ea6e483, 0x5cb0a9dcbd41fbd4, 0x76f988da831153b5, 0x983e5152ee66dfab,
    0xa831c66d2db43210, 0xb00327c898fb213f, 0xbf597fc7beef0ee4, 0xc6e00bf33da88fc2, 0xd5a79147930aa725,
    0x06ca6351e003826f, 0x142929670a0e6e70, 0x27b70a8546d22ffc, 0x2e1b21385c26c926, 0x4d2c6dfc5ac42aed,
    0x53380d139d95b3df, 0x650a73548baf63de, 0x766a0abb3c77b2a8, 0x81c2c92e47edaee6, 0x92722c851482353b,
    0xa2bfe8a14cf10364, 0xa81a664bbc423001, 0xc24b8b70d0f89791, 0xc76c51a30654be30, 0xd192e819d6ef5218,
    0xd69906245565a910, 0xf40e35855771202a, 0x106aa07032bbd1b8, 0x19a4c116b8d2d0c8, 0x1e376c085141ab53,
    0x2748774cdf8eeb99, 0x34b0bcb5e19b48a8, 0x391c0cb3c5c95a63, 0x4ed8aa4ae3418acb, 0x5b9cca4f7763e373,
    0x682e6ff3d6b2b8a3, 0x748f82ee5defb2fc, 0x78a5636f43172f60, 0x84c87814a1f0ab72, 0x8cc702081a6439ec,
    0x90befffa23631e28, 0xa4506cebde82bde9, 0xbef9a3f7b2c67915, 0xc67178f2e372532b, 0xca273eceea26619c,
    0xd186b8c721c0c207, 0xeada7dd6cde0eb1e, 0xf57d4f7fee6ed178, 0x06f067aa72176fba, 0x0a637dc5a2c898a6,
    0x113f9804bef90dae, 0x1b710b35131c471b, 0x28db77f523047d84, 0x32caab7b40c72493, 0x3c9ebe0a15c9bebc,
    0x431d67c49c100d4c, 0x4cc5d4becb3e42b6, 0x597f299cfc657e2a, 0x5fcb6fab3ad6faec, 0x6c44198c4a475817};

// The 32-bit constants are cut from the 64-bit ones, so there is one table to keep right:
// 0x428a2f98d728ae22 gives 0x428a2f98.
static constexpr ShaConstants makeConstants() {
    ShaConstants made{};
    for (int i = 0; i < 80; ++i) made.k512[i] = kCubeRoots[i];
    for (int i = 0; i < 64; ++i) made.k256[i] = static_cast<uint32_t>(kCubeRoots[i] >> 32);
    return made;
}
// The initializer is a constant expression, so the table is ready before any constructor of a
// static object runs and could hash something.
const ShaConstants kShaConstants = makeConstants();

template <class Word>
static inline Word choose(Word which, Word one, Word other) {
    // Takes the bits of one where which is 1 and those of other elsewhere, without a branch: for
    // 1100, 1010 and 0110 the result is 1010.
    return other ^ (which & (one ^ other));
}
template <class Word>
static inline Word majority(Word x, Word y, Word z) {
    return (x & y) | (z & (x | y));
}

// The state is written only after the 80 steps of a block, because their result is added to the
// values from before it.
static void sha1Portable(uint32_t* h, const unsigned char* blocks, size_t count) {
    static constexpr uint32_t kConstants[4] = {0x5A827999, 0x6ED9EBA1, 0x8F1BBCDC, 0xCA62C1D6};
    uint32_t w[16];
    for (; count; --count, blocks += 64) {
        for (int i = 0; i < 16; ++i) w[i] = loadBe32(blocks + 4 * i);
        uint32_t a = h[0], b = h[1], c = h[2], d = h[3], e = h[4];
#pragma GCC unroll 80
        for (int i = 0; i < 80; ++i) {
            uint32_t& word = w[i % 16];
            // w keeps just the latest 16 words. Before this line word is the one from 16 steps
            // back, and the offsets 2, 8 and 13 reach those 14, 8 and 3 steps back. Step 16 thus
            // mixes words 0, 2, 8 and 13 into word 0.
            if (i >= 16) word = rotateLeft(word ^ w[(i + 2) % 16] ^ w[(i + 8) % 16] ^ w[(i + 13) % 16], 1);
            const int round = i / 20;
            const uint32_t f = round == 0 ? choose(b, c, d) : round == 2 ? majority(b, c, d) : b ^ c ^ d;
            // Must be computed before the shifts below, which overwrite its inputs. They run from
            // e up to a so that each variable takes its neighbour's old value.
            const uint32_t next = rotateLeft(a, 5) + f + e + kConstants[round] + word;
            e = d;
            d = c;
            c = rotateLeft(b, 30);
            b = a;
            a = next;
        }
        h[0] += a;
        h[1] += b;
        h[2] += c;
        h[3] += d;
        h[4] += e;
    }
    // The ring still holds words from which the last block could be worked out.
    wipeMemory(w, sizeof w);
}

static void sha256Portable(uint32_t* h, const unsigned char* blocks, size_t count) {
    uint32_t w[16];
    for (; count; --count, blocks += 64) {
        uint32_t v[8];
        for (int i = 0; i < 16; ++i) w[i] = loadBe32(blocks + 4 * i);
        for (int i = 0; i < 8; ++i) v[i] = h[i];
        for (int start = 0; start < 64; start += 16) {
#pragma GCC unroll 16
            for (int i = 0; i < 16; ++i) {
                // The first 16 words are the block itself. After that w[i] already has the word
                // from 16 places back, so += adds the three other terms; for word 16 they come
                // from words 1, 9 and 14.
                if (start) {
                    const uint32_t x = w[(i + 1) % 16], y = w[(i + 14) % 16];
                    w[i] += (rotateRight(x, 7) ^ rotateRight(x, 18) ^ x >> 3) + w[(i + 9) % 16] +
                            (rotateRight(y, 17) ^ rotateRight(y, 19) ^ y >> 10);
                }
                // Copies of a and e are taken for the rounds' sums, and t and u are finished
                // before the shift moves the variables.
                const uint32_t a = v[0], e = v[4];
                const uint32_t t = v[7] + (rotateRight(e, 6) ^ rotateRight(e, 11) ^ rotateRight(e, 25)) +
                                   choose(e, v[5], v[6]) + kShaConstants.k256[start + i] + w[i];
                const uint32_t u =
                    (rotateRight(a, 2) ^ rotateRight(a, 13) ^ rotateRight(a, 22)) + majority(a, v[1], v[2]);
                for (int j = 7; j; --j) v[j] = v[j - 1];
                // After the shift v[4] holds the old d, so adding t gives the new e. The old h was
                // used up in t and has dropped out.
                v[4] += t;
                v[0] = t + u;
            }
        }
        for (int i = 0; i < 8; ++i) h[i] += v[i];
    }
    wipeMemory(w, sizeof w);
}

// The same course as sha256Portable with 64-bit words, 128-byte blocks, 80 rounds and other
// rotation counts.
static void sha512Portable(uint64_t* h, const unsigned char* blocks, size_t count) {
    uint64_t w[16];
    for (; count; --count, blocks += 128) {
        uint64_t v[8];
        for (int i = 0; i < 16; ++i) w[i] = loadBe64(blocks + 8 * i);
        for (int i = 0; i < 8; ++i) v[i] = h[i];
        for (int start = 0; start < 80; start += 16) {
#pragma GCC unroll 16
            for (int i = 0; i < 16; ++i) {
                if (start) {
                    const uint64_t x = w[(i + 1) % 16], y = w[(i + 14) % 16];
                    w[i] += (rotateRight(x, 1) ^ rotateRight(x, 8) ^ x >> 7) + w[(i + 9) % 16] +
                            (rotateRight(y, 19) ^ rotateRight(y, 61) ^ y >> 6);
                }
                const uint64_t a = v[0], e = v[4];
                const uint64_t t = v[7] + (rotateRight(e, 14) ^ rotateRight(e, 18) ^ rotateRight(e, 41)) +
                                   choose(e, v[5], v[6]) + kShaConstants.k512[start + i] + w[i];
                const uint64_t u =
                    (rotateRight(a, 28) ^ rotateRight(a, 34) ^ rotateRight(a, 39)) + majority(a, v[1], v[2]);
                for (int j = 7; j; --j) v[j] = v[j - 1];
                // As in SHA-256, this relies on the shift having put the old d here.
                v[4] += t;
                v[0] = t + u;
            }
        }
        for (int i = 0; i < 8; ++i) h[i] += v[i];
    }
    wipeMemory(w, sizeof w);
}

// On ARM there is no branch for SHA-1, so the portable code runs there.
void sha1Blocks(uint32_t* state, const unsigned char* blocks, size_t count) {
#if defined(__x86_64__)
    if (CpuFeatures::get().sha) return sha1BlocksNi(state, blocks, count);
#endif
    sha1Portable(state, blocks, count);
}

void sha256Blocks(uint32_t* state, const unsigned char* blocks, size_t count) {
#if defined(__x86_64__)
    if (CpuFeatures::get().sha) return sha256BlocksNi(state, blocks, count);
#elif defined(__aarch64__)
    if (CpuFeatures::get().sha) return sha256BlocksArm(state, blocks, count);
#endif
    sha256Portable(state, blocks, count);
}

void sha512Blocks(uint64_t* state, const unsigned char* blocks, size_t count) {
#if defined(__x86_64__)
    const CpuFeatures& cpu = CpuFeatures::get();
    // AVX-512 is asked first because a processor that has it will normally pass the AVX2 test as
    // well. Both need BMI2 for the rotations in the scalar rounds.
    if (cpu.avx512 && cpu.bmi2) return sha512BlocksAvx512(state, blocks, count);
    if (cpu.avx2 && cpu.bmi2) return sha512BlocksAvx2(state, blocks, count);
#endif
    sha512Portable(state, blocks, count);
}
