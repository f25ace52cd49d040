// As in UtfKernelsSsse3.cpp, but 32 bytes or 16 units at a time, and the processor drops what doesn't count by itself.
#include "core/text/kernels/UtfKernels.h"

#if defined(__x86_64__)
#include "core/platform/Avx512.h"

// Only the marked functions are compiled for these instructions, so a caller has to ask the
// processor first, as UtfKernels.cpp does with hasVbmi().
#define VBMI __attribute__((target("avx512f,avx512bw,avx512vl,avx512vbmi,avx512vbmi2,popcnt")))

VBMI static inline __m256i load(const unsigned char* p) {
    return _mm256_loadu_si256(reinterpret_cast<const __m256i*>(p));
}

VBMI static inline __m256i bytesOf(int value) { return _mm256_set1_epi8(static_cast<char>(value)); }

// A block is written only when all its bytes have passed the tests, so after a break `out` still
// fits the blocks before it.
VBMI unsigned char* utf8ToUtf16Vbmi(const unsigned char*& inRef, const unsigned char* limit, unsigned char* out) {
    const __m256i lead = bytesOf(0xC0), leadOfThree = bytesOf(0xE0), leadOfFour = bytesOf(0xF0);
    const __m512i sixBits = _mm512_set1_epi16(0x3F);
    const unsigned char* in = inRef;
    for (; limit - in >= 32; in += 32) {
        // Each byte as the last one of a character, with the two before it.
        const __m256i last = load(in), middle = load(in - 1), first = load(in - 2);
        const __m512i lasts = _mm512_cvtepu8_epi16(last);
        const uint32_t isAscii = ~static_cast<uint32_t>(_mm256_movepi8_mask(last));
        // The two bytes in front count as well: a character begun there would be cut short by
        // ASCII, which only the tests below find.
        if (isAscii == UINT32_MAX && in[-1] < 0xC0 && in[-2] < 0xE0) {
            _mm512_storeu_si512(out, lasts);
            out += 64;
            continue;
        }
        // Signed, 80 to BF are the bytes below C0.
        const uint32_t isContinuation = _mm256_cmplt_epi8_mask(last, lead);
        const uint32_t followsLead = _mm256_cmpge_epu8_mask(middle, lead);
        const uint32_t endsThree = _mm256_cmpge_epu8_mask(first, leadOfThree);
        const uint32_t isTooShort = _mm256_cmpeq_epi8_mask(_mm256_and_si256(last, bytesOf(0xFE)), lead);
        const uint32_t isTooShortAfterE0 =
            _mm256_cmpeq_epi8_mask(middle, leadOfThree) & _mm256_cmplt_epu8_mask(last, bytesOf(0xA0));
        // A continuation byte must stand exactly where a lead asks for one. In E4 B8 AD 41, B8
        // follows a lead, AD ends three, and 41 is neither; E4 41 differs at 41 and stops the
        // loop.
        const uint32_t isMisplaced = isContinuation ^ (followsLead | endsThree);
        if (isMisplaced | isTooShort | isTooShortAfterE0 | _mm256_cmpge_epu8_mask(last, leadOfFour)) break;

        const __m512i middles = _mm512_slli_epi16(_mm512_and_si512(_mm512_cvtepu8_epi16(middle), sixBits), 6);
        // The shift pushes the mark E out of the 16 bits. E4 B8 AD becomes 4000 | E00 | 2D = 4E2D.
        const __m512i firsts = _mm512_maskz_slli_epi16(endsThree, _mm512_cvtepu8_epi16(first), 12);
        const __m512i joined = _mm512_or_si512(_mm512_or_si512(_mm512_and_si512(lasts, sixBits), middles), firsts);
        const __m512i units = _mm512_mask_mov_epi16(joined, isAscii, lasts);
        const uint32_t endsTwo = followsLead & _mm256_cmplt_epu8_mask(middle, leadOfThree);
        // Lanes of lead and middle bytes drop out. A character that runs into the next block is
        // written there, with its last byte.
        const uint32_t ends = isAscii | endsTwo | endsThree;
        // Stores 64 bytes however few count. The 32 bytes read here have that much room at 2 bytes
        // each.
        _mm512_storeu_si512(out, _mm512_maskz_compress_epi16(ends, units));
        out += 2 * __builtin_popcount(ends);
    }
    // Goes back to the lead of a character that the last block holds in part; none of it has been
    // written yet.
    inRef = in > inRef ? unfinishedCharacter(in) : in;
    return out;
}

VBMI size_t utf8RoomBeyondVbmi(const unsigned char* in, size_t units, size_t& done) {
    const __m512i lengthTwo = _mm512_set1_epi16(0x80), lengthThree = _mm512_set1_epi16(0x800);
    size_t room = 0;
    for (done = 0; units - done >= 32; done += 32) {
        const __m512i characters = _mm512_loadu_si512(in + 2 * done);
        // A unit from 0x800 on is counted by both comparisons: 00E9 adds 1, 4E2D adds 2. Up to 31
        // units at the end are left to the caller.
        room += static_cast<size_t>(__builtin_popcount(_mm512_cmpge_epu16_mask(characters, lengthTwo)));
        room += static_cast<size_t>(__builtin_popcount(_mm512_cmpge_epu16_mask(characters, lengthThree)));
    }
    return room;
}

// Every unit gets a lane of three bytes, of which those that it doesn't need stay 0.
VBMI unsigned char* utf16ToUtf8Vbmi(const unsigned char*& inRef, const unsigned char* limit, unsigned char* out) {
    const __m512i lengthTwo = _mm512_set1_epi32(0x80), lengthThree = _mm512_set1_epi32(0x800);
    // From which bit on a byte gets its bits, for the two lanes of 64 bits.
    const __m512i shifts = _mm512_set1_epi64(0x0020262C0000060C);
    // The last byte of a character stands in the third byte of its lane, whatever the length, so
    // ASCII uses that one alone.
    const __m512i bitsOfOne = _mm512_set1_epi32(0x7F0000), marksOfTwo = _mm512_set1_epi32(0x80C000);
    const __m512i bitsOfTwo = _mm512_set1_epi32(0x3F1F00), marksOfThree = _mm512_set1_epi32(0x8080E0);
    const __m512i bitsOfThree = _mm512_set1_epi32(0x3F3F0F);
    const unsigned char* in = inRef;
    for (; limit - in >= 32; in += 32) {
        const __m256i units = load(in);
        const __m256i upper = _mm256_and_si256(units, _mm256_set1_epi16(static_cast<short>(0xF800)));
        // One surrogate leaves the whole block to the caller, which can look for its partner.
        if (_mm256_cmpeq_epi16_mask(upper, _mm256_set1_epi16(static_cast<short>(0xD800)))) break;
        const __m512i characters = _mm512_cvtepu16_epi32(units);
        const __mmask16 isLong = _mm512_cmpge_epu32_mask(characters, lengthTwo);
        const __mmask16 isThree = _mm512_cmpge_epu32_mask(characters, lengthThree);
        const __m512i bits =
            _mm512_mask_mov_epi32(_mm512_mask_mov_epi32(bitsOfOne, isLong, bitsOfTwo), isThree, bitsOfThree);
        const __m512i marks = _mm512_mask_mov_epi32(_mm512_maskz_mov_epi32(isLong, marksOfTwo), isThree, marksOfThree);
        // Takes eight bits each from bit 12, 6 and 0 of a unit. 4E2D gives 04, 38 and 2D after the
        // mask, and E4 B8 AD with the marks.
        const __m512i spread = _mm512_and_si512(_mm512_multishift_epi64_epi8(shifts, characters), bits);
        const __m512i text = _mm512_or_si512(spread, marks);
        // Marks keep the bytes of longer characters from being 0, so only unused ones drop out,
        // and zero units with them.
        const uint64_t counts = _mm512_test_epi8_mask(text, text);
        const int length = __builtin_popcountll(counts);
        // At most 48 bytes count, so the shift stays below 64. The mask keeps the store from
        // touching anything behind the text.
        _mm512_mask_storeu_epi8(out, (uint64_t{1} << length) - 1, _mm512_maskz_compress_epi8(counts, text));
        out += length;
    }
    inRef = in;
    return out;
}

#endif
