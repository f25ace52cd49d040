// Poly1305 over eight blocks at a time, with the processor's 52-bit multiply-and-add. Each lane sums every eighth
// block, multiplied by r^8 on the way; at the end the lanes are brought to their own powers of r and added up.
#include "crypto/hash/Poly1305.h"

#if defined(__x86_64__)
#include "core/platform/Avx512.h"

#define IFMA_TARGET "avx512f,avx512vl,avx512dq,avx512ifma"
#define IFMA_INLINE __attribute__((target(IFMA_TARGET), always_inline)) static inline

// Eight numbers of 130 bits, in limbs of 44, 44 and 42.
struct EightNumbers {
    __m512i limb[3];
};

static constexpr uint64_t kMask44 = (uint64_t{1} << 44) - 1;
static constexpr uint64_t kMask42 = (uint64_t{1} << 42) - 1;

// Eight blocks, in the order 0, 4, 1, 5, 2, 6, 3, 7.
IFMA_INLINE EightNumbers loadBlocks(const unsigned char* p) {
    const __m512i mask = _mm512_set1_epi64(kMask44);
    const __m512i first = _mm512_loadu_si512(p), second = _mm512_loadu_si512(p + 64);
    const __m512i low = _mm512_unpacklo_epi64(first, second), high = _mm512_unpackhi_epi64(first, second);
    EightNumbers m;
    m.limb[0] = _mm512_and_si512(low, mask);
    m.limb[1] = _mm512_and_si512(_mm512_or_si512(_mm512_srli_epi64(low, 44), _mm512_slli_epi64(high, 20)), mask);
    m.limb[2] = _mm512_or_si512(_mm512_srli_epi64(high, 24), _mm512_set1_epi64(uint64_t{1} << 40));
    return m;
}

// `r20` is r times 20: 2^132 is 20. Limbs of the result are a little over their width at most.
IFMA_INLINE EightNumbers multiply(const EightNumbers& h, const __m512i* r, const __m512i* r20) {
    __m512i low[3], high[3];
#pragma GCC unroll 3
    for (int i = 0; i < 3; ++i) {
        low[i] = high[i] = _mm512_setzero_si512();
#pragma GCC unroll 3
        for (int j = 0; j < 3; ++j) {
            const __m512i factor = j <= i ? r[i - j] : r20[i - j + 3];
            low[i] = _mm512_madd52lo_epu64(low[i], h.limb[j], factor);
            high[i] = _mm512_madd52hi_epu64(high[i], h.limb[j], factor);
        }
    }
    // The high halves count 2^52, which is 2^8 in the next limb, and 5 * 2^10 from the last one to the first.
    const __m512i mask = _mm512_set1_epi64(kMask44);
    __m512i d0 = low[0];
    __m512i d1 = _mm512_add_epi64(low[1], _mm512_slli_epi64(high[0], 8));
    __m512i d2 = _mm512_add_epi64(low[2], _mm512_slli_epi64(high[1], 8));
    const __m512i over = _mm512_slli_epi64(high[2], 10);
    d0 = _mm512_add_epi64(d0, _mm512_add_epi64(over, _mm512_slli_epi64(over, 2)));

    d1 = _mm512_add_epi64(d1, _mm512_srli_epi64(d0, 44));
    d2 = _mm512_add_epi64(d2, _mm512_srli_epi64(d1, 44));
    const __m512i top = _mm512_srli_epi64(d2, 42);
    EightNumbers product;
    product.limb[0] = _mm512_add_epi64(_mm512_and_si512(d0, mask), _mm512_add_epi64(top, _mm512_slli_epi64(top, 2)));
    product.limb[1] = _mm512_and_si512(d1, mask);
    product.limb[2] = _mm512_and_si512(d2, _mm512_set1_epi64(kMask42));
    return product;
}

static inline void splitLimbs(const uint64_t* h, uint64_t* limbs) {
    limbs[0] = h[0] & kMask44;
    limbs[1] = (h[0] >> 44 | h[1] << 20) & kMask44;
    limbs[2] = h[1] >> 24 | h[2] << 40;
}

__attribute__((target(IFMA_TARGET))) void poly1305BlocksIfma(Poly1305::Accumulator& sum, const unsigned char* blocks,
                                                             size_t count) {
    // Lanes hold the blocks 0, 4, 1, 5, 2, 6, 3, 7, which still need r^8, r^4, r^7, r^3, r^6, r^2, r^5, r.
    static constexpr unsigned char kPowerOfLane[8] = {8, 4, 7, 3, 6, 2, 5, 1};
    alignas(64) uint64_t lanes[3][8];
    __m512i r[3], r20[3], last[3], last20[3];
    const __m512i twenty = _mm512_set1_epi64(20);
    for (int lane = 0; lane < 8; ++lane) {
        uint64_t limbs[3];
        splitLimbs(sum.powers[kPowerOfLane[lane] - 1], limbs);
        for (int i = 0; i < 3; ++i) lanes[i][lane] = limbs[i];
    }
    for (int i = 0; i < 3; ++i) {
        last[i] = _mm512_load_si512(lanes[i]);
        last20[i] = _mm512_mullo_epi64(last[i], twenty);
        r[i] = _mm512_set1_epi64(lanes[i][0]);
        r20[i] = _mm512_mullo_epi64(r[i], twenty);
    }

    EightNumbers h = loadBlocks(blocks);
    uint64_t before[3];
    splitLimbs(sum.h, before);
    for (int i = 0; i < 3; ++i) {
        h.limb[i] = _mm512_add_epi64(h.limb[i], _mm512_maskz_set1_epi64(1, static_cast<long long>(before[i])));
    }
    for (count -= 8; count; count -= 8) {
        blocks += 128;
        h = multiply(h, r, r20);
        const EightNumbers next = loadBlocks(blocks);
        for (int i = 0; i < 3; ++i) h.limb[i] = _mm512_add_epi64(h.limb[i], next.limb[i]);
    }
    h = multiply(h, last, last20);

    typedef unsigned __int128 uint128;
    const uint128 limb0 = static_cast<uint64_t>(_mm512_reduce_add_epi64(h.limb[0]));
    const uint128 limb1 = static_cast<uint64_t>(_mm512_reduce_add_epi64(h.limb[1]));
    const uint128 limb2 = static_cast<uint64_t>(_mm512_reduce_add_epi64(h.limb[2]));
    const uint128 low = limb0 + (limb1 << 44);
    sum.setSum(static_cast<uint64_t>(low), (low >> 64) + (limb2 << 24));
}

#endif
