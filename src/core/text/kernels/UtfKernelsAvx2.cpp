// UTF-8 is tested 32 bytes at a time: what can be wrong with a character shows in its first two bytes, but for the
// continuation bytes that must follow, or must not.
#include "core/text/kernels/UtfKernels.h"

#if defined(__x86_64__)
#include <immintrin.h>

#define AVX2 __attribute__((target("avx2")))

namespace {

// A bit for each fault of two neighbours. They have it when it is set for all: the half bytes of the first one, and the
// high half of the second.
enum Fault : unsigned char {
    kTooShort = 1 << 0,  // no continuation behind a lead byte
    kTooLong = 1 << 1,   // one behind ASCII
    kOverlong2 = 1 << 2,
    kOverlong3 = 1 << 3,
    kSurrogate = 1 << 4,
    kTooLarge = 1 << 5,
    kFarTooLarge = 1 << 6,
    kOverlong4 = kFarTooLarge,
    kContinues = 1 << 7,  // a continuation byte behind another, which is none where it belongs there
};

constexpr struct Faults {
    unsigned char byHigh[16] = {}, byLow[16] = {}, bySecond[16] = {};

    constexpr Faults() {
        constexpr unsigned char kAny = kTooShort | kTooLong | kContinues;
        for (int half = 0; half < 16; ++half) {
            byHigh[half] = half < 0x8 ? kTooLong : half < 0xC ? kContinues : kTooShort;
            byLow[half] = half < 0x5 ? kAny : kAny | kTooLarge | kFarTooLarge;
            bySecond[half] = half < 0x8 || half >= 0xC ? kTooShort : kTooLong | kContinues | kOverlong2;
        }
        byHigh[0xC] |= kOverlong2;
        byHigh[0xE] |= kOverlong3 | kSurrogate;
        byHigh[0xF] |= kTooLarge | kFarTooLarge;
        byLow[0x0] |= kOverlong2 | kOverlong3 | kOverlong4;
        byLow[0x1] |= kOverlong2;
        byLow[0x4] |= kTooLarge;
        byLow[0xD] |= kSurrogate;
        bySecond[0x8] |= kOverlong3 | kFarTooLarge;
        bySecond[0x9] |= kOverlong3 | kTooLarge;
        bySecond[0xA] |= kSurrogate | kTooLarge;
        bySecond[0xB] |= kSurrogate | kTooLarge;
    }
} kFaults;

AVX2 inline __m256i load(const unsigned char* p) { return _mm256_loadu_si256(reinterpret_cast<const __m256i*>(p)); }
AVX2 inline __m256i bytesOf(int value) { return _mm256_set1_epi8(static_cast<char>(value)); }
AVX2 inline __m256i lowHalves(__m256i bytes) { return _mm256_and_si256(bytes, bytesOf(0x0F)); }
AVX2 inline __m256i highHalves(__m256i bytes) { return lowHalves(_mm256_srli_epi16(bytes, 4)); }
AVX2 inline __m256i lookUp(const unsigned char (&table)[16], __m256i halves) {
    const __m128i faults = _mm_loadu_si128(reinterpret_cast<const __m128i*>(table));
    return _mm256_shuffle_epi8(_mm256_broadcastsi128_si256(faults), halves);
}

// The bytes that stand `n` places in front of these.
template <int n>
AVX2 inline __m256i before(__m256i bytes, __m256i previous) {
    return _mm256_alignr_epi8(bytes, _mm256_permute2x128_si256(previous, bytes, 0x21), 16 - n);
}

AVX2 inline __m256i faults(__m256i bytes, __m256i previous) {
    const __m256i first = before<1>(bytes, previous);
    const __m256i found = _mm256_and_si256(
        _mm256_and_si256(lookUp(kFaults.byHigh, highHalves(first)), lookUp(kFaults.byLow, lowHalves(first))),
        lookUp(kFaults.bySecond, highHalves(bytes)));
    // The third byte of a character, and the fourth, are right where they continue a continuation.
    const __m256i third = _mm256_subs_epu8(before<2>(bytes, previous), bytesOf(0xE0 - 0x80)),
                  fourth = _mm256_subs_epu8(before<3>(bytes, previous), bytesOf(0xF0 - 0x80));
    return _mm256_xor_si256(found, _mm256_and_si256(_mm256_or_si256(third, fourth), bytesOf(0x80)));
}

}  // namespace

AVX2 const unsigned char* passUtf8Avx2(const unsigned char* const start, const unsigned char* const limit) {
    constexpr int kStep = 32;
    const unsigned char *p = start, *const last = limit - kStep;
    __m256i previous = _mm256_setzero_si256();
    for (; p <= last; p += kStep) {
        const __m256i bytes = load(p);
        // Only the last three bytes of a vector can want something of the next one.
        if (!_mm256_movemask_epi8(_mm256_or_si256(bytes, previous))) continue;
        const __m256i found = faults(bytes, previous);
        if (!_mm256_testz_si256(found, found)) break;
        previous = bytes;
    }
    const unsigned char* lead = p;
    while (lead > start && p - lead < 3 && (lead[-1] & 0xC0) == 0x80) --lead;
    if (lead == start || lead[-1] < 0xC0) return p;
    --lead;
    const int length = *lead < 0xE0 ? 2 : *lead < 0xF0 ? 3 : 4;
    return p - lead < length ? lead : p;
}

#endif
