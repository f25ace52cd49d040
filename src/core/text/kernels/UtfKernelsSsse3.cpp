// Many characters at a time, without a branch for their lengths: every byte of a vector gets the value that it would
// have in the output, and a shuffle drops those that don't count.
#include "core/text/kernels/UtfKernels.h"

#if defined(__x86_64__)
#include <tmmintrin.h>

#define SSSE3 __attribute__((target("ssse3")))

namespace {

struct Shuffle {
    unsigned char order[16];
};

// ---- UTF-8 to UTF-16 ----

// By the lanes of 16 bits that are to be kept: moves them together.
struct KeepUnits {
    Shuffle shuffles[256] = {};
    unsigned char length[256] = {};

    constexpr KeepUnits() {
        for (int kept = 0; kept < 256; ++kept) {
            int n = 0;
            for (int lane = 0; lane < 8; ++lane) {
                if (!(kept >> lane & 1)) continue;
                shuffles[kept].order[n++] = static_cast<unsigned char>(2 * lane);
                shuffles[kept].order[n++] = static_cast<unsigned char>(2 * lane + 1);
            }
            length[kept] = static_cast<unsigned char>(n);
        }
    }
};
constexpr KeepUnits keepUnits;

SSSE3 inline unsigned char* writeKept(__m128i units, unsigned int kept, unsigned char* out) {
    const __m128i order = _mm_loadu_si128(reinterpret_cast<const __m128i*>(keepUnits.shuffles[kept].order));
    _mm_storeu_si128(reinterpret_cast<__m128i*>(out), _mm_shuffle_epi8(units, order));
    return out + keepUnits.length[kept];
}

SSSE3 inline __m128i load(const unsigned char* p) { return _mm_loadu_si128(reinterpret_cast<const __m128i*>(p)); }
SSSE3 inline __m128i isAtLeast(__m128i bytes, int low) {
    const __m128i bound = _mm_set1_epi8(static_cast<char>(low));
    return _mm_cmpeq_epi8(_mm_max_epu8(bytes, bound), bytes);
}
SSSE3 inline __m128i masked(__m128i bytes, int bits) {
    return _mm_and_si128(bytes, _mm_set1_epi8(static_cast<char>(bits)));
}

}  // namespace

static inline bool endsCharacter(const unsigned char* in) { return in[-1] < 0xC0 && in[-2] < 0xE0; }

// Reads up to 2 bytes in front of `in`. Stops in front of sequences of four bytes and ill-formed ones, somewhere in the
// block of 16 bytes that holds them.
SSSE3 unsigned char* utf8ToUtf16Ssse3(const unsigned char*& inRef, const unsigned char* limit, unsigned char* out) {
    const unsigned char* in = inRef;
    const __m128i zero = _mm_setzero_si128();
    for (; limit - in >= 16; in += 16) {
        const __m128i last = load(in);
        if (!_mm_movemask_epi8(last) && endsCharacter(in)) {
            _mm_storeu_si128(reinterpret_cast<__m128i*>(out), _mm_unpacklo_epi8(last, zero));
            _mm_storeu_si128(reinterpret_cast<__m128i*>(out + 16), _mm_unpackhi_epi8(last, zero));
            out += 32;
            continue;
        }
        // Each byte as the last one of a character, with the two before it.
        const __m128i middle = load(in - 1), first = load(in - 2);
        const __m128i isAscii = _mm_cmpgt_epi8(last, _mm_set1_epi8(-1));
        const __m128i isContinuation = _mm_cmpgt_epi8(_mm_set1_epi8(static_cast<char>(0xC0)), last);
        const __m128i followsLead = isAtLeast(middle, 0xC0);
        const __m128i endsThree = isAtLeast(first, 0xE0);

        const __m128i misplaced = _mm_xor_si128(isContinuation, _mm_or_si128(followsLead, endsThree));
        const __m128i tooShort = _mm_cmpeq_epi8(masked(last, 0xFE), _mm_set1_epi8(static_cast<char>(0xC0)));
        const __m128i afterE0 = _mm_cmpeq_epi8(middle, _mm_set1_epi8(static_cast<char>(0xE0)));
        const __m128i tooShortAfterE0 = _mm_andnot_si128(isAtLeast(last, 0xA0), afterE0);
        const __m128i bad =
            _mm_or_si128(_mm_or_si128(misplaced, isAtLeast(last, 0xF0)), _mm_or_si128(tooShort, tooShortAfterE0));
        if (_mm_movemask_epi8(bad)) break;

        const __m128i low = _mm_or_si128(masked(last, 0x3F), _mm_slli_epi16(masked(middle, 0x03), 6));
        const __m128i high = _mm_or_si128(_mm_srli_epi16(masked(middle, 0x3C), 2),
                                          _mm_and_si128(endsThree, _mm_slli_epi16(masked(first, 0x0F), 4)));
        const __m128i lowByte = _mm_or_si128(_mm_and_si128(isAscii, last), _mm_andnot_si128(isAscii, low));
        const __m128i highByte = _mm_andnot_si128(isAscii, high);

        const __m128i endsTwo = _mm_andnot_si128(isAtLeast(middle, 0xE0), followsLead);
        const int ends = _mm_movemask_epi8(_mm_or_si128(isAscii, _mm_or_si128(endsTwo, endsThree)));
        out = writeKept(_mm_unpacklo_epi8(lowByte, highByte), ends & 0xFF, out);
        out = writeKept(_mm_unpackhi_epi8(lowByte, highByte), ends >> 8, out);
    }
    inRef = in > inRef ? unfinishedCharacter(in) : in;
    return out;
}

SSSE3 unsigned char* utf8ThreesToUtf16Ssse3(const unsigned char*& in, const unsigned char* limit, unsigned char* out) {
    constexpr char kLead = static_cast<char>(0xE0), kNext = static_cast<char>(0x80);
    constexpr char kLeadBits = static_cast<char>(0xF0), kNextBits = static_cast<char>(0xC0);
    const __m128i bits = _mm_setr_epi8(kLeadBits, kNextBits, kNextBits, kLeadBits, kNextBits, kNextBits, kLeadBits,
                                       kNextBits, kNextBits, kLeadBits, kNextBits, kNextBits, 0, 0, 0, 0);
    const __m128i marks =
        _mm_setr_epi8(kLead, kNext, kNext, kLead, kNext, kNext, kLead, kNext, kNext, kLead, kNext, kNext, 0, 0, 0, 0);
    // Four characters stand in 12 bytes of each vector: their units go to one half.
    const __m128i lowNext = _mm_setr_epi8(2, 1, 5, 4, 8, 7, 11, 10, -1, -1, -1, -1, -1, -1, -1, -1);
    const __m128i highNext = _mm_setr_epi8(-1, -1, -1, -1, -1, -1, -1, -1, 2, 1, 5, 4, 8, 7, 11, 10);
    const __m128i lowLead = _mm_setr_epi8(-1, 0, -1, 3, -1, 6, -1, 9, -1, -1, -1, -1, -1, -1, -1, -1);
    const __m128i highLead = _mm_setr_epi8(-1, -1, -1, -1, -1, -1, -1, -1, -1, 0, -1, 3, -1, 6, -1, 9);
    for (; limit - in >= 28; in += 24, out += 16) {
        const __m128i a = load(in), b = load(in + 12);
        const __m128i isLong =
            _mm_and_si128(_mm_cmpeq_epi8(_mm_and_si128(a, bits), marks), _mm_cmpeq_epi8(_mm_and_si128(b, bits), marks));
        if (_mm_movemask_epi8(isLong) != 0xFFFF) break;
        const __m128i next = _mm_or_si128(_mm_shuffle_epi8(a, lowNext), _mm_shuffle_epi8(b, highNext));
        const __m128i lead = _mm_or_si128(_mm_shuffle_epi8(a, lowLead), _mm_shuffle_epi8(b, highLead));
        const __m128i lower = _mm_maddubs_epi16(masked(next, 0x3F), _mm_set1_epi16(0x4001));
        const __m128i units = _mm_or_si128(_mm_slli_epi16(lead, 4), lower);
        const __m128i isTooShort = _mm_cmpeq_epi16(_mm_srli_epi16(units, 11), _mm_setzero_si128());
        if (_mm_movemask_epi8(isTooShort)) break;
        _mm_storeu_si128(reinterpret_cast<__m128i*>(out), units);
    }
    return out;
}

// ---- UTF-16 to UTF-8 ----

namespace {

// Four characters stand in lanes of 32 bits, with the three bytes that each has when it is long. By their lengths,
// which the low half of the index (two bytes or more) and the high half (three) give: moves the bytes that count
// together.
struct KeepBytes {
    Shuffle shuffles[256] = {};
    unsigned char length[256] = {};

    constexpr KeepBytes() {
        for (int lengths = 0; lengths < 256; ++lengths) {
            int n = 0;
            for (int lane = 0; lane < 4; ++lane) {
                const int skipped = lengths >> (lane + 4) & 1 ? 0 : lengths >> lane & 1 ? 1 : 2;
                for (int i = skipped; i < 3; ++i)
                    shuffles[lengths].order[n++] = static_cast<unsigned char>(4 * lane + i);
            }
            length[lengths] = static_cast<unsigned char>(n);
        }
    }
};
constexpr KeepBytes keepBytes;

SSSE3 inline unsigned char* writeBytes(__m128i characters, unsigned int lengths, unsigned char* out) {
    const __m128i order = load(keepBytes.shuffles[lengths].order);
    _mm_storeu_si128(reinterpret_cast<__m128i*>(out), _mm_shuffle_epi8(characters, order));
    return out + keepBytes.length[lengths];
}

SSSE3 inline __m128i hasNone(__m128i units, int bits) {
    return _mm_cmpeq_epi16(_mm_and_si128(units, _mm_set1_epi16(static_cast<short>(bits))), _mm_setzero_si128());
}

SSSE3 inline __m128i choose(__m128i condition, __m128i yes, __m128i no) {
    return _mm_or_si128(_mm_and_si128(condition, yes), _mm_andnot_si128(condition, no));
}

}  // namespace

SSSE3 unsigned char* utf16ToUtf8Ssse3(const unsigned char*& inRef, const unsigned char* limit, unsigned char* out) {
    const unsigned char* in = inRef;
    for (; limit - in > 16; in += 16) {
        const __m128i units = load(in);
        const __m128i isShort = hasNone(units, 0xFF80), isMiddle = hasNone(units, 0xF800);
        const __m128i isSurrogate = hasNone(_mm_xor_si128(units, _mm_set1_epi16(static_cast<short>(0xD800))), 0xF800);
        if (_mm_movemask_epi8(_mm_or_si128(isSurrogate, _mm_cmpeq_epi16(units, _mm_setzero_si128())))) break;

        const int lengths = ~_mm_movemask_epi8(_mm_packs_epi16(isShort, isMiddle));
        // The first byte and the second, which leads when there is no first, in one unit; the third in another.
        const __m128i second = _mm_or_si128(_mm_and_si128(_mm_slli_epi16(units, 2), _mm_set1_epi16(0x3F00)),
                                            _mm_and_si128(isMiddle, _mm_set1_epi16(0x4000)));
        const __m128i leading =
            _mm_or_si128(_mm_or_si128(_mm_srli_epi16(units, 12), second), _mm_set1_epi16(static_cast<short>(0x80E0)));
        const __m128i continuation = _mm_or_si128(_mm_and_si128(units, _mm_set1_epi16(0x3F)), _mm_set1_epi16(0x80));
        const __m128i third = choose(isShort, units, continuation);

        out = writeBytes(_mm_unpacklo_epi16(leading, third), (lengths & 0x0F) | (lengths >> 4 & 0xF0), out);
        out = writeBytes(_mm_unpackhi_epi16(leading, third), (lengths >> 4 & 0x0F) | (lengths >> 8 & 0xF0), out);
    }
    inRef = in;
    return out;
}

#endif
