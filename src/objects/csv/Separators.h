#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>

#ifdef __SSE2__
#include <emmintrin.h>
#endif

// Finds what separates the records of CSV text, and the fields of a record. The loops over a whole table run here.

namespace separators {

constexpr size_t kStep = 64;

// Bit i of the answer: whether p[i] is the byte. Reads 16 bytes.
inline unsigned int placesIn16(const char* p, char byte) {
#ifdef __SSE2__
    const __m128i text = _mm_loadu_si128(reinterpret_cast<const __m128i*>(p));
    return static_cast<unsigned int>(_mm_movemask_epi8(_mm_cmpeq_epi8(text, _mm_set1_epi8(byte))));
#else
    unsigned int mask = 0;
    for (int i = 0; i < 16; ++i) mask |= static_cast<unsigned int>(p[i] == byte) << i;
    return mask;
#endif
}

// The same for 64 bytes.
inline uint64_t places(const char* p, char byte) {
    uint64_t mask = 0;
    for (int i = 0; i < 4; ++i) mask |= uint64_t(placesIn16(p + 16 * i, byte)) << (16 * i);
    return mask;
}

// From the places of quotes, those of what stands behind an odd number of them.
inline uint64_t quotedPlaces(uint64_t quotes) {
    for (int distance = 1; distance < 64; distance *= 2) quotes ^= quotes << distance;
    return quotes;
}

}  // namespace separators

// Calls found(position) for each byte a or b that is neither between double quotes nor, with `escapes`, behind a
// backslash. The memory must be readable up to `readable`, which saves copies. Answers whether the text has quotes or
// backslashes that mean something.
template <class Found>
inline bool findSeparators(const char* text, size_t n, const char* readable, char a, char b, bool quotes, bool escapes,
                           Found found) {
    using namespace separators;
    bool quoted = false, special = false;
    if (escapes) {
        for (size_t i = 0; i < n; ++i) {
            const char c = text[i];
            if (c == '\\') {
                special = true;
                ++i;
            } else if (quotes && c == '"') {
                special = true;
                quoted = !quoted;
            } else if (!quoted && (c == a || c == b)) {
                found(i);
            }
        }
        return special;
    }
    char rest[kStep];
    for (size_t i = 0; i < n; i += kStep) {
        const char* p = text + i;
        uint64_t inText = ~uint64_t(0);
        if (n - i < kStep) {
            inText = (uint64_t(1) << (n - i)) - 1;
            if (readable - p < static_cast<ptrdiff_t>(kStep)) p = static_cast<const char*>(memcpy(rest, p, n - i));
        }
        uint64_t hits = places(p, a) & inText;
        if (a != b) hits |= places(p, b) & inText;
        const uint64_t marks = quotes ? places(p, '"') & inText : 0;
        if (marks != 0 || quoted) {
            const uint64_t inside = quotedPlaces(marks) ^ (quoted ? ~uint64_t(0) : 0);
            hits &= ~(inside | marks);
            quoted = inside >> 63;
            special = true;
        }
        for (; hits != 0; hits &= hits - 1) found(i + static_cast<size_t>(__builtin_ctzll(hits)));
    }
    return special;
}

// Whether the field has a double quote. The memory must be readable up to `readable`.
inline bool hasQuote(const char* field, unsigned int n, const char* readable) {
    constexpr unsigned int kShort = 16;
    if (n > kShort || readable - field < kShort) return n != 0 && memchr(field, '"', n) != nullptr;
    return separators::placesIn16(field, '"') & ((1U << n) - 1);
}
