// Poly1305 over four blocks at a time. Each lane sums every fourth block, multiplied by r^4 on the way; at the end the
// lanes are brought to their own powers of r and added up.
#include "crypto/hash/Poly1305.h"

#if defined(__x86_64__)
#include <immintrin.h>

#define AVX2 __attribute__((target("avx2")))
#define AVX2_INLINE __attribute__((target("avx2"), always_inline)) static inline

// Four numbers of 130 bits, in limbs of 26.
struct FourNumbers {
    __m256i limb[5];
};

static constexpr uint64_t kLimbMask = (1 << 26) - 1;

// Four blocks, in the order 0, 2, 1, 3.
AVX2_INLINE FourNumbers loadBlocks(const unsigned char* p) {
    const __m256i mask = _mm256_set1_epi64x(kLimbMask);
    const __m256i first = _mm256_loadu_si256(reinterpret_cast<const __m256i*>(p));
    const __m256i second = _mm256_loadu_si256(reinterpret_cast<const __m256i*>(p + 32));
    // Unpacking works within each 128-bit half: the lower half pairs block 0 with block 2, the
    // upper one block 1 with block 3.
    const __m256i low = _mm256_unpacklo_epi64(first, second), high = _mm256_unpackhi_epi64(first, second);
    FourNumbers m;
    m.limb[0] = _mm256_and_si256(low, mask);
    m.limb[1] = _mm256_and_si256(_mm256_srli_epi64(low, 26), mask);
    m.limb[2] = _mm256_and_si256(_mm256_or_si256(_mm256_srli_epi64(low, 52), _mm256_slli_epi64(high, 12)), mask);
    m.limb[3] = _mm256_and_si256(_mm256_srli_epi64(high, 14), mask);
    // high has 24 bits left here, and the bit behind the block, 2^128, is bit 24 of the limb that
    // starts at 104.
    m.limb[4] = _mm256_or_si256(_mm256_srli_epi64(high, 40), _mm256_set1_epi64x(1 << 24));
    return m;
}

AVX2_INLINE void carry(FourNumbers& n, int from, int to) {
    const __m256i over = _mm256_srli_epi64(n.limb[from], 26);
    n.limb[from] = _mm256_and_si256(n.limb[from], _mm256_set1_epi64x(kLimbMask));
    n.limb[to] = _mm256_add_epi64(n.limb[to], over);
    if (from > to) n.limb[to] = _mm256_add_epi64(n.limb[to], _mm256_slli_epi64(over, 2));  // 2^130 is 5
}

// `r5` is r times 5. Limbs of the result are a little over 26 bits at most.
AVX2_INLINE FourNumbers multiply(const FourNumbers& h, const __m256i* r, const __m256i* r5) {
    FourNumbers product;
#pragma GCC unroll 5
    for (int i = 0; i < 5; ++i) {
        // The multiplication reads only the low 32 bits of each lane, so limbs have to be carried
        // before they come back here. Products of limbs whose places add up to 5 or more pass
        // 2^130 and take r5: for i = 0 and j = 1 the partner is r5[4].
        __m256i sum = _mm256_mul_epu32(h.limb[0], r[i]);
#pragma GCC unroll 4
        for (int j = 1; j < 5; ++j) {
            sum = _mm256_add_epi64(sum, _mm256_mul_epu32(h.limb[j], j <= i ? r[i - j] : r5[i - j + 5]));
        }
        product.limb[i] = sum;
    }
    // Two carry chains run interleaved, starting from limbs 0 and 3. The last two calls take up
    // what the wrap from 4 to 0 and the carry from 2 to 3 have added.
    carry(product, 0, 1);
    carry(product, 3, 4);
    carry(product, 1, 2);
    carry(product, 4, 0);
    carry(product, 2, 3);
    carry(product, 0, 1);
    carry(product, 3, 4);
    return product;
}

AVX2_INLINE void add(FourNumbers& n, const FourNumbers& other) {
    for (int i = 0; i < 5; ++i) n.limb[i] = _mm256_add_epi64(n.limb[i], other.limb[i]);
}

AVX2_INLINE uint64_t sumOfLanes(__m256i v) {
    const __m128i two = _mm_add_epi64(_mm256_castsi256_si128(v), _mm256_extracti128_si256(v, 1));
    return static_cast<uint64_t>(_mm_cvtsi128_si64(_mm_add_epi64(two, _mm_unpackhi_epi64(two, two))));
}

static inline void splitLimbs(const uint64_t* h, uint64_t* limbs) {
    limbs[0] = h[0] & kLimbMask;
    limbs[1] = h[0] >> 26 & kLimbMask;
    limbs[2] = (h[0] >> 52 | h[1] << 12) & kLimbMask;
    limbs[3] = h[1] >> 14 & kLimbMask;
    limbs[4] = h[1] >> 40 | h[2] << 24;
}

AVX2 void poly1305BlocksAvx2(Poly1305::Accumulator& sum, const unsigned char* blocks, size_t count) {
    uint64_t powers[4][5], before[5];
    for (int i = 0; i < 4; ++i) splitLimbs(sum.powers[i], powers[i]);
    splitLimbs(sum.h, before);
    __m256i r[5], r5[5];
    for (int i = 0; i < 5; ++i) {
        r[i] = _mm256_set1_epi64x(powers[3][i]);
        r5[i] = _mm256_set1_epi64x(5 * powers[3][i]);
    }

    FourNumbers h = loadBlocks(blocks);
    // The sum so far joins block 0 in the lowest lane, the one that gets the highest power.
    for (int i = 0; i < 5; ++i) h.limb[i] = _mm256_add_epi64(h.limb[i], _mm256_set_epi64x(0, 0, 0, before[i]));
    // count must be a multiple of 4 and not 0, or it would step past 0 and the loop would read on
    // beyond the input.
    for (count -= 4; count; count -= 4) {
        blocks += 64;
        h = multiply(h, r, r5);
        add(h, loadBlocks(blocks));
    }
    for (int i = 0; i < 5; ++i) {
        // Arguments run from the highest lane down, so the blocks 0, 2, 1, 3 meet r^4, r^2, r^3,
        // r. Four blocks thus give (h + m0) * r^4 + m1 * r^3 + m2 * r^2 + m3 * r, as taking them
        // one by one would.
        r[i] = _mm256_set_epi64x(powers[0][i], powers[2][i], powers[1][i], powers[3][i]);
        r5[i] = _mm256_add_epi64(r[i], _mm256_slli_epi64(r[i], 2));
    }
    h = multiply(h, r, r5);

    typedef unsigned __int128 uint128;
    uint128 limb[5];
    for (int i = 0; i < 5; ++i) limb[i] = sumOfLanes(h.limb[i]);
    // The limbs start at bits 0, 26, 52, 78 and 104; the last two are moved by 14 and 40 because
    // the high part begins at bit 64.
    const uint128 low = limb[0] + (limb[1] << 26) + (limb[2] << 52);
    sum.setSum(static_cast<uint64_t>(low), (low >> 64) + (limb[3] << 14) + (limb[4] << 40));
}

#endif
