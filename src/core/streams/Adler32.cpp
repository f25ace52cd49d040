#include "core/streams/Adler32.h"

#include <zlib.h>

#include <algorithm>

#include "core/platform/CpuFeatures.h"

#if defined(__x86_64__)
#include <immintrin.h>

// 32 bytes a step. With them, the second sum grows by 32 times the first one as it was, and by each byte as often as
// there are bytes from it to the end of the step. Takes a multiple of 32 bytes.
__attribute__((target("avx2"))) static unsigned int updateAvx2(unsigned int adler, const unsigned char* data,
                                                               unsigned int n) {
    constexpr unsigned int kModulus = 65521;
    constexpr unsigned int kStep = 32;
    constexpr unsigned int kMaxRun = 5552 / kStep * kStep;  // no sum can overflow before the remainders are taken
    const __m256i weights = _mm256_setr_epi8(32, 31, 30, 29, 28, 27, 26, 25, 24, 23, 22, 21, 20, 19, 18, 17, 16, 15, 14,
                                             13, 12, 11, 10, 9, 8, 7, 6, 5, 4, 3, 2, 1);
    const __m256i ones = _mm256_set1_epi16(1);
    auto total = [](__m256i x) __attribute__((target("avx2"))) {
        __m128i sum = _mm_add_epi32(_mm256_castsi256_si128(x), _mm256_extracti128_si256(x, 1));
        sum = _mm_add_epi32(sum, _mm_shuffle_epi32(sum, 0x4E));
        sum = _mm_add_epi32(sum, _mm_shuffle_epi32(sum, 0xB1));
        return static_cast<unsigned int>(_mm_cvtsi128_si32(sum));
    };

    unsigned int first = adler & 0xFFFF;
    unsigned int second = adler >> 16;
    while (n) {
        const unsigned int run = std::min(n, kMaxRun);
        __m256i bytes = _mm256_setzero_si256();    // the bytes of the steps before
        __m256i earlier = _mm256_setzero_si256();  // the sum of `bytes` over all steps
        __m256i weighted = _mm256_setzero_si256();
        for (const unsigned char* end = data + run; data < end; data += kStep) {
            const __m256i block = _mm256_loadu_si256(reinterpret_cast<const __m256i*>(data));
            earlier = _mm256_add_epi32(earlier, bytes);
            bytes = _mm256_add_epi32(bytes, _mm256_sad_epu8(block, _mm256_setzero_si256()));
            weighted = _mm256_add_epi32(weighted, _mm256_madd_epi16(_mm256_maddubs_epi16(block, weights), ones));
        }
        second = (second + run * first + kStep * total(earlier) + total(weighted)) % kModulus;
        first = (first + total(bytes)) % kModulus;
        n -= run;
    }
    return second << 16 | first;
}
#endif

unsigned int Adler32::update_adler32(unsigned int adler, const unsigned char* data, unsigned int n) {
    if (!data || n == 0) return adler;
#if defined(__x86_64__)
    if (n >= 64 && CpuFeatures::get().avx2) {
        const unsigned int whole = n & ~31u;
        adler = updateAvx2(adler, data, whole);
        data += whole;
        n -= whole;
    }
#endif
    return static_cast<unsigned int>(adler32_z(adler, data, n));
}
