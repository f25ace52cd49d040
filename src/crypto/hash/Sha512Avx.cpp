// SHA-512 with the message schedules of two blocks computed side by side, while the rounds of the first block run.
#include "crypto/hash/ShaBlocks.h"

#if defined(__x86_64__)
#include <immintrin.h>

#include "core/base/Wipe.h"

// Inlining lets the same helpers be compiled for AVX2 in one caller and for AVX-512 in the other.
#define AVX2_INLINE __attribute__((target("avx2,bmi,bmi2"), always_inline)) static inline

// Two message words of each block.
typedef uint64_t Words __attribute__((vector_size(32)));

// One round. The compiler's own order of these instructions costs a tenth of the speed. On entry bc is b ^ c, which the
// majority needs; afterwards it is a ^ b, the same for the next round.
AVX2_INLINE void step(uint64_t a, uint64_t b, uint64_t& d, uint64_t e, uint64_t f, uint64_t g, uint64_t& h,
                      const uint64_t& word, uint64_t& bc) {
    // Choose is added in two parts, e & f and ~e & g, which share no bits, so their sum equals
    // their XOR. The majority is ((a ^ b) & (b ^ c)) ^ b: for bits a = 1, b = 0, c = 1 it gives 1.
    // d gets its sum before the majority and the rotations of a go into h, because the new e must
    // not contain them.
    uint64_t t, u, ab;
    asm("add %[word], %[h]\n\t"
        "mov %[f], %[t]\n\t"
        "rorx $41, %[e], %[u]\n\t"
        "rorx $18, %[e], %[ab]\n\t"
        "and %[e], %[t]\n\t"
        "add %[t], %[h]\n\t"
        "andn %[g], %[e], %[t]\n\t"
        "xor %[u], %[ab]\n\t"
        "rorx $14, %[e], %[u]\n\t"
        "xor %[u], %[ab]\n\t"
        "add %[t], %[h]\n\t"
        "rorx $39, %[a], %[t]\n\t"
        "add %[ab], %[h]\n\t"
        "rorx $34, %[a], %[u]\n\t"
        "mov %[a], %[ab]\n\t"
        "add %[h], %[d]\n\t"
        "xor %[b], %[ab]\n\t"
        "xor %[t], %[u]\n\t"
        "and %[ab], %[bc]\n\t"
        "rorx $28, %[a], %[t]\n\t"
        "xor %[b], %[bc]\n\t"
        "xor %[t], %[u]\n\t"
        "add %[bc], %[h]\n\t"
        "add %[u], %[h]"
        : [h] "+&r"(h), [d] "+&r"(d), [bc] "+&r"(bc), [t] "=&r"(t), [u] "=&r"(u), [ab] "=&r"(ab)
        : [a] "r"(a), [b] "r"(b), [e] "r"(e), [f] "r"(f), [g] "r"(g), [word] "m"(word)
        : "cc");
    bc = ab;
}

// Eight rounds bring the variables back to their places. The sums of words and constants stand four apart for each two.
AVX2_INLINE void eightSteps(uint64_t v[8], uint64_t& bc, const uint64_t* sums) {
#pragma GCC unroll 8
    // The roles move and the values stay: step 0 has a in v[0] and h in v[7], step 1 has a in v[7]
    // and h in v[6]. Each step leaves the new a in the old h and the new e in the old d. The index
    // into sums runs 0, 1, 4, 5, 8, 9, 12, 13.
    for (int i = 0; i < 8; ++i) {
        step(v[(8 - i) % 8], v[(9 - i) % 8], v[(11 - i) % 8], v[(12 - i) % 8], v[(13 - i) % 8], v[(14 - i) % 8],
             v[(15 - i) % 8], sums[i / 2 * 4 + i % 2], bc);
    }
}

// The aligned load needs pair on a 16-byte boundary, which the alignment of kShaConstants and
// steps of two words give.
AVX2_INLINE Words bothBlocks(const uint64_t* pair) {
    return reinterpret_cast<Words>(_mm256_broadcastsi128_si256(_mm_load_si128(reinterpret_cast<const __m128i*>(pair))));
}

// Works within each 128-bit half: from {W0, W1} and {W2, W3} it makes {W1, W2}, for either block
// separately.
AVX2_INLINE Words secondAndNext(Words x, Words next) {
    return reinterpret_cast<Words>(
        _mm256_alignr_epi8(reinterpret_cast<__m256i>(next), reinterpret_cast<__m256i>(x), 8));
}

AVX2_INLINE void addState(uint64_t* state, uint64_t v[8]) {
#pragma GCC unroll 8
    // The sum also stays in v, so the next block can start from it without loading the state
    // again.
    for (int i = 0; i < 8; ++i) state[i] = v[i] += state[i];
}

// Plain vector expressions: for AVX-512 the compiler makes rotations of them.
AVX2_INLINE void pairsOfBlocks(uint64_t* state, const unsigned char* blocks, size_t count) {
    const __m256i bigEndian = _mm256_broadcastsi128_si256(_mm_set_epi64x(0x08090A0B0C0D0E0F, 0x0001020304050607));
    alignas(32) uint64_t sums[2 * 80];
    while (count) {
        // An odd last block is paired with itself, so nothing behind the input is read; the
        // duplicate schedule is then ignored.
        const unsigned char* second = count > 1 ? blocks + 128 : blocks;
        Words w[8];
#pragma GCC unroll 8
        for (int i = 0; i < 8; ++i) {
            const __m128i one = _mm_loadu_si128(reinterpret_cast<const __m128i*>(blocks + 16 * i));
            const __m128i other = _mm_loadu_si128(reinterpret_cast<const __m128i*>(second + 16 * i));
            // The first block goes into the low half and the second into the high half, which
            // fixes the places of their words in sums.
            w[i] = reinterpret_cast<Words>(_mm256_shuffle_epi8(_mm256_set_m128i(other, one), bigEndian));
            *reinterpret_cast<Words*>(sums + 4 * i) = w[i] + bothBlocks(kShaConstants.k512 + 2 * i);
        }

        uint64_t v[8];
#pragma GCC unroll 8
        for (int i = 0; i < 8; ++i) v[i] = state[i];
        uint64_t bc = v[1] ^ v[2];
        // Each turn runs rounds start to start + 15 of the first block and prepares the sums for
        // the 16 words after them. The last turn, start = 48, fills words 64 to 79.
        for (int start = 0; start < 64; start += 16) {
            uint64_t* now = sums + 2 * start;
#pragma GCC unroll 8
            for (int i = 0; i < 8; ++i) {
                // For W16 and W17, x is {W1, W2} and y is {W14, W15}. Two words at a time is the
                // limit, because W18 already needs W16. w is a ring, so w[i] holds the words from
                // 16 places back and the new ones overwrite them.
                const Words x = secondAndNext(w[i], w[(i + 1) % 8]), y = w[(i + 7) % 8];
                w[i] += secondAndNext(w[(i + 4) % 8], w[(i + 5) % 8]) +
                        ((x >> 1 | x << 63) ^ (x >> 8 | x << 56) ^ x >> 7) +
                        ((y >> 19 | y << 45) ^ (y >> 61 | y << 3) ^ y >> 6);
                *reinterpret_cast<Words*>(now + 32 + 4 * i) =
                    w[i] + bothBlocks(kShaConstants.k512 + start + 16 + 2 * i);
                const int r = 2 * i;
                step(v[(16 - r) % 8], v[(17 - r) % 8], v[(19 - r) % 8], v[(20 - r) % 8], v[(21 - r) % 8],
                     v[(22 - r) % 8], v[(23 - r) % 8], now[4 * i], bc);
                step(v[(15 - r) % 8], v[(16 - r) % 8], v[(18 - r) % 8], v[(19 - r) % 8], v[(20 - r) % 8],
                     v[(21 - r) % 8], v[(22 - r) % 8], now[4 * i + 1], bc);
            }
        }
        eightSteps(v, bc, sums + 128);
        eightSteps(v, bc, sums + 144);
        addState(state, v);
        if (count == 1) break;

        // The second block must wait for the first one's result, so only its schedule could be
        // computed early. Its sums begin two words into each group of four, hence the + 2.
        bc = v[1] ^ v[2];
        for (int start = 0; start < 80; start += 8) eightSteps(v, bc, sums + 2 * start + 2);
        addState(state, v);
        blocks += 256;
        count -= 2;
    }
    // Subtracting the public round constants from these sums would give back message words.
    wipeMemory(sums, sizeof sums);
}

__attribute__((target("avx2,bmi,bmi2"))) void sha512BlocksAvx2(uint64_t* state, const unsigned char* blocks,
                                                               size_t count) {
    pairsOfBlocks(state, blocks, count);
}

// The vectors stay 256 bits wide here too, which is why avx512vl is needed. The caller must have
// checked the processor first.
__attribute__((target("avx2,bmi,bmi2,avx512f,avx512vl"))) void sha512BlocksAvx512(uint64_t* state,
                                                                                  const unsigned char* blocks,
                                                                                  size_t count) {
    pairsOfBlocks(state, blocks, count);
}

#endif
