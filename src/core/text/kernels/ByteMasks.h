#pragma once

#include <cstdint>

#if defined(__SSE2__)
#include <emmintrin.h>

// Bit i of the answer: whether p[i] is within the range. Reads 64 bytes.
inline uint64_t bytesWithin(const unsigned char* p, unsigned char low, unsigned char high) {
    const __m128i base = _mm_set1_epi8(static_cast<char>(low));
    const __m128i width = _mm_set1_epi8(static_cast<char>(high - low));
    uint64_t mask = 0;
    for (int i = 0; i < 4; ++i) {
        __m128i distance = _mm_sub_epi8(_mm_loadu_si128(reinterpret_cast<const __m128i*>(p + 16 * i)), base);
        __m128i within = _mm_cmpeq_epi8(_mm_min_epu8(distance, width), distance);
        mask |= uint64_t(static_cast<unsigned int>(_mm_movemask_epi8(within))) << (16 * i);
    }
    return mask;
}

// The same for a bit: whether p[i] << shift has the highest one.
inline uint64_t bytesWithBit(const unsigned char* p, int shift) {
    uint64_t mask = 0;
    for (int i = 0; i < 4; ++i) {
        __m128i bytes = _mm_loadu_si128(reinterpret_cast<const __m128i*>(p + 16 * i));
        mask |= uint64_t(static_cast<unsigned int>(_mm_movemask_epi8(_mm_slli_epi16(bytes, shift)))) << (16 * i);
    }
    return mask;
}
#endif

// The positions behind a lead byte that begins a character, given where bytes stand that could be one. In a row of
// them, every second byte is a trail byte; what follows a row of odd length is one, too.
inline uint64_t trailBytes(uint64_t maybeLeads) {
    constexpr uint64_t odd = 0xAAAAAAAAAAAAAAAA;
    // The subtraction carries through each row, so that its end shows whether it began at an even or an odd position.
    return ((((maybeLeads << 1) | odd) - maybeLeads) ^ odd) ^ maybeLeads;
}
