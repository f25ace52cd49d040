// UTF-8 is tested 32 bytes at a time, by the method of Keiser and Lemire ("Validating UTF-8 In Less Than One
// Instruction Per Byte", 2021): what can be wrong with a character shows in its first two bytes, but for the third and
// the fourth, which must be continuation bytes.
#include "core/text/_zvUtf.h"
#include "core/text/kernels/UtfKernels.h"

#if defined(__x86_64__)
#include <immintrin.h>

#define AVX2 __attribute__((target("avx2")))

namespace {

// The faults of two neighbouring bytes: the first one is within the first range, and the next one within the second.
struct Fault {
    unsigned char bit, firstFrom, firstTo, nextFrom, nextTo;
};
constexpr Fault kFaults[] = {
    {0x01, 0xC0, 0xFF, 0x00, 0x7F},                                  // no continuation byte behind a lead byte
    {0x01, 0xC0, 0xFF, 0xC0, 0xFF}, {0x02, 0x00, 0x7F, 0x80, 0xBF},  // one behind ASCII
    {0x04, 0xC0, 0xC1, 0x80, 0xBF},                                  // two bytes for ASCII
    {0x08, 0xE0, 0xE0, 0x80, 0x9F},                                  // three bytes for what takes two
    {0x10, 0xED, 0xED, 0xA0, 0xBF},                                  // half a surrogate pair
    {0x20, 0xF4, 0xFF, 0x90, 0xBF},                                  // above U+10FFFF
    {0x40, 0xF5, 0xFF, 0x80, 0x8F}, {0x40, 0xF0, 0xF0, 0x80, 0x8F},  // four bytes for what takes three
    {0x80, 0x80, 0xBF, 0x80, 0xBF},  // a continuation byte behind another, which is right where it belongs there
};

// The processor looks up half bytes only. A fault's bit stands at all those that occur in its ranges; two neighbours
// have the fault when the bit is found in all three tables. So the half bytes of a range must go together in any way,
// as those of F4 to FF do, and two rows may share a bit when they differ in one of the three.
constexpr struct FaultsByHalf {
    unsigned char high[16] = {}, low[16] = {};  // of the first byte
    unsigned char nextHigh[16] = {};

    constexpr FaultsByHalf() {
        for (const Fault& fault : kFaults) {
            for (int first = fault.firstFrom; first <= fault.firstTo; ++first) {
                high[first >> 4] |= fault.bit;
                low[first & 0x0F] |= fault.bit;
            }
            for (int next = fault.nextFrom; next <= fault.nextTo; ++next) nextHigh[next >> 4] |= fault.bit;
        }
    }
} kByHalf;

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
        _mm256_and_si256(lookUp(kByHalf.high, highHalves(first)), lookUp(kByHalf.low, lowHalves(first))),
        lookUp(kByHalf.nextHigh, highHalves(bytes)));
    // The third byte of a character and the fourth, two behind E0 to FF and three behind F0 to FF, must have the last
    // fault, and no others may.
    const __m256i third = _mm256_subs_epu8(before<2>(bytes, previous), bytesOf(0xE0 - 0x80)),
                  fourth = _mm256_subs_epu8(before<3>(bytes, previous), bytesOf(0xF0 - 0x80));
    return _mm256_xor_si256(found, _mm256_and_si256(_mm256_or_si256(third, fourth), bytesOf(0x80)));
}

}  // namespace

AVX2 const unsigned char* passUtf8Avx2(const unsigned char* const start, const unsigned char* const limit) {
    constexpr int kStep = 32;
    const unsigned char* p = start;
    __m256i previous = _mm256_setzero_si256();
    for (; limit - p >= kStep; p += kStep) {
        const __m256i bytes = load(p);
        const bool isAscii = !_mm256_movemask_epi8(_mm256_or_si256(bytes, previous));
        if (!isAscii) {
            const __m256i found = faults(bytes, previous);
            if (!_mm256_testz_si256(found, found)) break;
        }
        previous = bytes;
    }
    // Back to where a character begins that the last vector holds in part.
    const unsigned char* lead = p;
    while (lead > start && p - lead < 3 && (lead[-1] & 0xC0) == 0x80) --lead;
    if (lead == start || lead[-1] < 0xC0) return p;
    --lead;
    return p - lead < static_cast<int>(_zvUtf::lengthByLead(*lead)) ? lead : p;
}

#endif
