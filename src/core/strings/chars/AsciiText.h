#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>

#ifdef __SSE2__
#include <emmintrin.h>
#endif

// The quick way for text that is plain ASCII: it has the same units in every form but for their width. Zero units don't
// count as plain text. Pointers may have any alignment. Inline, because every string that crosses the exported layer
// passes through here.

namespace asciitext {

template <typename Unit>
inline Unit unitAt(const void* p, size_t i) {
    Unit u;
    memcpy(&u, static_cast<const char*>(p) + i * sizeof(Unit), sizeof u);
    return u;
}

// False when a unit isn't 1 to 7F.
template <typename From, typename To>
inline bool copyPlain(const void* from, size_t n, void* to) {
    for (size_t i = 0; i < n; i++) {
        From u = unitAt<From>(from, i);
        if (u - 1u >= 0x7Fu) return false;
        To t = static_cast<To>(u);
        memcpy(static_cast<char*>(to) + i * sizeof(To), &t, sizeof t);
    }
    return true;
}

#ifdef __SSE2__
constexpr size_t kStep = 16, kHalfStep = 8;

// Signed bytes above 0 are 1 to 7F.
inline bool isPlain(__m128i bytes) { return _mm_movemask_epi8(_mm_cmpgt_epi8(bytes, _mm_setzero_si128())) == 0xFFFF; }
inline __m128i load(const void* p, size_t byteOffset) {
    return _mm_loadu_si128(reinterpret_cast<const __m128i*>(static_cast<const char*>(p) + byteOffset));
}
inline void store(void* p, size_t byteOffset, __m128i v) {
    _mm_storeu_si128(reinterpret_cast<__m128i*>(static_cast<char*>(p) + byteOffset), v);
}

// Answers the bytes, whose high bits tell characters beyond ASCII.
inline __m128i widenStep(const char* text, size_t i, void* out) {
    const __m128i bytes = load(text, i);
    store(out, 2 * i, _mm_unpacklo_epi8(bytes, _mm_setzero_si128()));
    store(out, 2 * i + kStep, _mm_unpackhi_epi8(bytes, _mm_setzero_si128()));
    return bytes;
}
inline __m128i widenHalfStep(const char* text, size_t i, void* out) {
    const __m128i bytes = _mm_loadl_epi64(reinterpret_cast<const __m128i*>(text + i));
    store(out, 2 * i, _mm_unpacklo_epi8(bytes, _mm_setzero_si128()));
    return bytes;
}
// Packing saturates: what lies above 7F becomes FF or, above 7FFF, 0.
inline bool narrowStep(const void* units, size_t i, char* out) {
    const __m128i bytes = _mm_packus_epi16(load(units, 2 * i), load(units, 2 * i + kStep));
    store(out, i, bytes);
    return isPlain(bytes);
}
inline bool narrowHalfStep(const void* units, size_t i, char* out) {
    const __m128i bytes = _mm_packus_epi16(load(units, 2 * i), load(units, 2 * i));
    _mm_storel_epi64(reinterpret_cast<__m128i*>(out + i), bytes);
    return isPlain(bytes);
}
#endif

// These do what they can of a long text, in steps of kLongStep characters, and answer how many that was: fewer in front
// of a character beyond ASCII, or without AVX2.
constexpr size_t kLong = 1024, kLongStep = 64;
bool longToUnits16(const char* text, size_t n, void* out);  // all of it
bool isLongPlain(const char* text, size_t n);
size_t passPlainAvx2(const char* text, size_t n);
size_t narrowLong(const void* units, size_t n, char* out);
size_t widenLongAvx2(const char* text, size_t n, void* out);
size_t narrowLongAvx2(const void* units, size_t n, char* out);
// From an address that kSkip divides to the vector with a zero unit.
constexpr size_t kSkip = 64;
const void* skipUnitsAvx2(const void* text);
const void* skipUnitsAvx512(const void* text);

}  // namespace asciitext

inline bool asciiOnly(const void* text, size_t n) {
    const auto* bytes = static_cast<const unsigned char*>(text);
#ifdef __SSE2__
    if (n >= asciitext::kStep) {
        if (n >= asciitext::kLong) return asciitext::isLongPlain(static_cast<const char*>(text), n);
        for (size_t i = 0; i + asciitext::kStep <= n; i += asciitext::kStep) {
            if (!asciitext::isPlain(asciitext::load(text, i))) return false;
        }
        return asciitext::isPlain(asciitext::load(text, n - asciitext::kStep));
    }
#endif
    for (size_t i = 0; i < n; i++) {
        if (bytes[i] - 1u >= 0x7Fu) return false;
    }
    return true;
}

// The next two are false when another character occurs; out may hold part of the text then. The last step starts early
// enough to be whole, and writes some units again. Widening takes zero bytes, too.
inline bool asciiToUnits16(const char* text, size_t n, void* out) {
#ifdef __SSE2__
    if (n >= asciitext::kStep) {
        if (n >= asciitext::kLong) return asciitext::longToUnits16(text, n, out);
        __m128i all = asciitext::widenStep(text, n - asciitext::kStep, out);
        for (size_t i = 0; i + asciitext::kStep < n; i += asciitext::kStep) {
            all = _mm_or_si128(all, asciitext::widenStep(text, i, out));
        }
        return _mm_movemask_epi8(all) == 0;
    }
    if (n >= asciitext::kHalfStep) {
        const __m128i first = asciitext::widenHalfStep(text, 0, out);
        const __m128i last = asciitext::widenHalfStep(text, n - asciitext::kHalfStep, out);
        return _mm_movemask_epi8(_mm_or_si128(first, last)) == 0;
    }
#endif
    unsigned int all = 0;
    for (size_t i = 0; i < n; i++) {
        const auto unit = static_cast<uint16_t>(static_cast<unsigned char>(text[i]));
        memcpy(static_cast<char*>(out) + 2 * i, &unit, sizeof unit);
        all |= unit;
    }
    return all < 0x80;
}

inline bool units16ToAscii(const void* units, size_t n, char* out) {
#ifdef __SSE2__
    if (n >= asciitext::kStep) {
        size_t i = n < asciitext::kLong ? 0 : asciitext::narrowLong(units, n, out);
        for (; i + asciitext::kStep <= n; i += asciitext::kStep) {
            if (!asciitext::narrowStep(units, i, out)) return false;
        }
        return n % asciitext::kStep == 0 || asciitext::narrowStep(units, n - asciitext::kStep, out);
    }
    if (n >= asciitext::kHalfStep) {
        return asciitext::narrowHalfStep(units, 0, out) &&
               asciitext::narrowHalfStep(units, n - asciitext::kHalfStep, out);
    }
#endif
    return asciitext::copyPlain<uint16_t, char>(units, n, out);
}

// For a text that ends within about `room`, without looking for its end first: writes up to so many bytes to `out`, and
// answers how many of them count. Negative for another text; `out` is as it was then, or holds some steps of it.
constexpr unsigned int kShortUnits = 24;
#ifdef __SSE2__
namespace asciitext {
// The answer for units of which some aren't plain, as the bits tell from `start` on.
inline int endAmong(unsigned int notPlain, const void* text, unsigned int start) {
    const unsigned int end = start + static_cast<unsigned int>(__builtin_ctz(notPlain));
    return unitAt<uint16_t>(text, end) == 0 ? static_cast<int>(end) : -1;
}
inline unsigned int plainOnes(__m128i bytes) {
    return static_cast<unsigned int>(_mm_movemask_epi8(_mm_cmpgt_epi8(bytes, _mm_setzero_si128())));
}
}  // namespace asciitext

// Reads aligned blocks only that hold some of the text. What else is in them may be nobody's memory.
__attribute__((no_sanitize("address", "thread")))
#endif
inline int
shortUnits16ToAscii(const void* text, char* out, unsigned int room) {
#ifdef __SSE2__
    const __m128i zero = _mm_setzero_si128();
    const auto lead = static_cast<unsigned int>(reinterpret_cast<uintptr_t>(text) % asciitext::kStep);
    const auto* block = reinterpret_cast<const __m128i*>(static_cast<const char*>(text) - lead);
    unsigned int i = 0;
    if (lead) {
        if (lead % 2) return -1;
        const __m128i packed = _mm_packus_epi16(*block++, zero);
        const uint64_t bytes = static_cast<uint64_t>(_mm_cvtsi128_si64(packed)) >> (4 * lead);
        memcpy(out, &bytes, sizeof bytes);
        const unsigned int notPlain = (0xFF ^ asciitext::plainOnes(packed)) >> (lead / 2);
        if (notPlain) return asciitext::endAmong(notPlain, text, 0);
        i = asciitext::kHalfStep - lead / 2;
    }
    for (; i + asciitext::kStep <= room; i += asciitext::kStep) {
        const __m128i low = *block++, lowEnd = _mm_cmpeq_epi16(low, zero);
        const __m128i high = _mm_movemask_epi8(lowEnd) ? zero : *block;
        ++block;
        const __m128i bytes = _mm_packus_epi16(low, high);
        const unsigned int notPlain = 0xFFFF ^ asciitext::plainOnes(bytes);
        const int end = notPlain ? asciitext::endAmong(notPlain, text, i) : 0;
        if (end < 0) return -1;
        _mm_storeu_si128(reinterpret_cast<__m128i*>(out + i), bytes);
        if (notPlain) return end;
    }
    return -1;
#else
    for (unsigned int i = 0; i < room; i++) {
        const uint16_t unit = asciitext::unitAt<uint16_t>(text, i);
        if (unit == 0) return static_cast<int>(i);
        if (unit > 0x7F) return -1;
        out[i] = static_cast<char>(unit);
    }
    return -1;
#endif
}

inline bool asciiToUnits32(const char* text, size_t n, void* out) {
    return asciitext::copyPlain<uint8_t, uint32_t>(text, n, out);
}
inline bool units32ToAscii(const void* units, size_t n, char* out) {
    return asciitext::copyPlain<uint32_t, char>(units, n, out);
}

// Changes ASCII letters only, as UTF-8 text wants it.
void asciiToLower(char* text, size_t n);

// The units before the zero unit.
size_t units16Length(const void* text);
size_t units32Length(const void* text);
