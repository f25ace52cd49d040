#pragma once

// GHASH with the carry-less multiplication, for the code that is compiled for processors that have it.
#if defined(__x86_64__)
#include <immintrin.h>

#include "crypto/cipher/_zvGcmContext.h"

#define GHASH_CODE static inline __attribute__((always_inline, target("pclmul,sse4.1")))

// Field elements stand with their bytes reversed, so their bits run against the order of the standard. The powers of
// the key are shifted by one bit to make up for that.

GHASH_CODE __m128i ghashReverse(__m128i block) {
    return _mm_shuffle_epi8(block, _mm_setr_epi8(15, 14, 13, 12, 11, 10, 9, 8, 7, 6, 5, 4, 3, 2, 1, 0));
}

// A sum of products that is not reduced yet.
struct GhashSum {
    __m128i low, middle, high;
};

GHASH_CODE void ghashAddProduct(GhashSum& sum, __m128i a, __m128i b) {
    sum.low = _mm_xor_si128(sum.low, _mm_clmulepi64_si128(a, b, 0x00));
    sum.middle = _mm_xor_si128(sum.middle, _mm_clmulepi64_si128(a, b, 0x01));
    sum.middle = _mm_xor_si128(sum.middle, _mm_clmulepi64_si128(a, b, 0x10));
    sum.high = _mm_xor_si128(sum.high, _mm_clmulepi64_si128(a, b, 0x11));
}

GHASH_CODE __m128i ghashReduce(const GhashSum& sum) {
    const __m128i polynomial = _mm_set_epi64x(0, static_cast<long long>(0xC200000000000000));
    __m128i folded = _mm_xor_si128(sum.middle, _mm_shuffle_epi32(sum.low, 0x4E));
    folded = _mm_xor_si128(folded, _mm_clmulepi64_si128(sum.low, polynomial, 0x00));
    const __m128i high = _mm_xor_si128(sum.high, _mm_shuffle_epi32(folded, 0x4E));
    return _mm_xor_si128(high, _mm_clmulepi64_si128(folded, polynomial, 0x00));
}

// Sees to it that the first `count` powers are there, and answers the address of the highest of them. The lower ones
// follow it.
const __m128i* ghashPowers(_zvGcmContextTables& key, unsigned int count);

#endif
