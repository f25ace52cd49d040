// The loops of AsciiText.h for long texts: up to 128 bytes of UTF-16 a step.
#include "core/strings/chars/AsciiText.h"

#ifdef __SSE2__
#include <immintrin.h>

#define AVX2 __attribute__((target("avx2")))
#define AVX512 __attribute__((target("avx512f,avx512bw")))

namespace {

AVX2 inline __m256i load(const void* p, size_t byteOffset) {
    return _mm256_loadu_si256(reinterpret_cast<const __m256i*>(static_cast<const char*>(p) + byteOffset));
}
AVX2 inline void store(void* p, size_t byteOffset, __m256i v) {
    _mm256_storeu_si256(reinterpret_cast<__m256i*>(static_cast<char*>(p) + byteOffset), v);
}

// 16 characters, as units at `i`. Answers their bytes.
AVX2 inline __m128i widen(const char* text, size_t i, void* out) {
    const __m128i bytes = _mm_loadu_si128(reinterpret_cast<const __m128i*>(text + i));
    store(out, 2 * i, _mm256_cvtepu8_epi16(bytes));
    return bytes;
}

// 32 units, as bytes at `i`. Answers which of them are plain.
AVX2 inline __m256i narrow(const void* units, size_t i, char* out) {
    const __m256i packed = _mm256_packus_epi16(load(units, 2 * i), load(units, 2 * i + 32));
    const __m256i bytes = _mm256_permute4x64_epi64(packed, 0xD8);
    store(out, i, bytes);
    return _mm256_cmpgt_epi8(bytes, _mm256_setzero_si256());
}

AVX2 inline bool hasZeroUnit(__m256i units) {
    return _mm256_movemask_epi8(_mm256_cmpeq_epi16(units, _mm256_setzero_si256())) != 0;
}

}  // namespace

// As signed bytes, all others are less than 1.
AVX2 size_t asciitext::passPlainAvx2(const char* text, size_t n) {
    constexpr size_t kLongest = 2 * kLongStep;
    size_t i = 0;
    for (; i + kLongest <= n; i += kLongest) {
        const __m256i least = _mm256_min_epi8(_mm256_min_epi8(::load(text, i), ::load(text, i + 32)),
                                              _mm256_min_epi8(::load(text, i + 64), ::load(text, i + 96)));
        if (_mm256_movemask_epi8(_mm256_cmpgt_epi8(least, _mm256_setzero_si256())) != -1) break;
    }
    return i;
}

AVX2 size_t asciitext::widenLongAvx2(const char* text, size_t n, void* out) {
    size_t i = 0;
    for (; i + kLongStep <= n; i += kLongStep) {
        const __m128i all = _mm_or_si128(_mm_or_si128(widen(text, i, out), widen(text, i + 16, out)),
                                         _mm_or_si128(widen(text, i + 32, out), widen(text, i + 48, out)));
        if (_mm_movemask_epi8(all)) break;
    }
    return i;
}

AVX2 size_t asciitext::narrowLongAvx2(const void* units, size_t n, char* out) {
    size_t i = 0;
    for (; i + kLongStep <= n; i += kLongStep) {
        const __m256i arePlain = _mm256_and_si256(narrow(units, i, out), narrow(units, i + 32, out));
        if (_mm256_movemask_epi8(arePlain) != -1) break;
    }
    return i;
}

// These two look at one vector after the other: one that lies behind the end as a whole isn't the text's, as memory
// checkers notice.
__attribute__((no_sanitize("address", "thread"))) AVX2 const void* asciitext::skipUnitsAvx2(const void* aligned) {
    const __m256i* p = static_cast<const __m256i*>(aligned);
    for (;; p += 2) {
        if (hasZeroUnit(p[0])) return p;
        if (hasZeroUnit(p[1])) return p + 1;
    }
}

__attribute__((no_sanitize("address", "thread"))) AVX512 const void* asciitext::skipUnitsAvx512(const void* aligned) {
    const __m512i* p = static_cast<const __m512i*>(aligned);
    for (;; p += 2) {
        if (_mm512_testn_epi16_mask(p[0], p[0])) return p;
        if (_mm512_testn_epi16_mask(p[1], p[1])) return p + 1;
    }
}

#endif
