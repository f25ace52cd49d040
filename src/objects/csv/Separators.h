#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>

#ifdef __SSE2__
#include <emmintrin.h>
#endif

#include "core/strings/parse/FieldQuotes.h"

// Finds what separates the records of CSV text, and the fields of a record. The loops over a whole table run here.
//
// FieldQuotes has the rules, for one byte after the other. A table takes 64 bytes at a time, each of them a bit. Quotes
// mostly enclose a whole field; then the places inside are those behind an odd number of quotes:
//
//      text     a,"b,c",d
//      quotes   001000100
//      inside   001111000
//      commas   010010010     of which 010000010 separate fields
//
// Where a quote stands elsewhere, as in 19" Monitor, it may be a letter, and the 64 bytes are read one by one.

struct CsvSyntax {
    char delimiter;
    bool quotes, escapes;
};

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

// How far a field has come, when no quote right before is a letter.
template <class EndsField>
FieldQuotes::State stateBehind(const char* text, size_t n, bool quoted, EndsField endsField) {
    size_t last = n;
    while (last > 0 && (text[last - 1] == ' ' || text[last - 1] == '\t') && !endsField(text[last - 1])) --last;
    if (quoted) return FieldQuotes::kQuoted;
    if (last == 0 || endsField(text[last - 1])) return FieldQuotes::kStart;
    return last == n && text[n - 1] == '"' ? FieldQuotes::kBehindQuote : FieldQuotes::kPlain;
}

}  // namespace separators

// Calls found(position) for each byte a or b that ends a field: the delimiter, or CR and LF. The memory must be
// readable up to `readable`, which saves copies. Answers whether the text may have quotes or backslashes that aren't
// letters.
template <class Found>
inline bool findSeparators(const char* text, size_t n, const char* readable, char a, char b, const CsvSyntax& syntax,
                           Found found) {
    using namespace separators;
    FieldQuotes reader(syntax.quotes, syntax.escapes);
    bool special = false;
    const auto endsField = [&](char c) { return c == syntax.delimiter || c == a || c == b; };
    const auto readEach = [&](size_t from, size_t to) {
        for (size_t i = from; i < to; ++i) {
            const char c = text[i];
            if (!endsField(c) || !reader.mayEnd()) {
                special |= reader.read(c) > FieldQuotes::kEscapedLetter;
                continue;
            }
            if (c == a || c == b) found(i);
            reader.beginField();
        }
    };
    if (syntax.escapes) {
        readEach(0, n);
        return special;
    }

    char rest[kStep];
    bool quoted = false;
    size_t end = 0;  // of what was read so
    for (size_t i = 0; i < n; i += kStep) {
        const char* p = text + i;
        const size_t size = n - i < kStep ? n - i : kStep;
        const uint64_t inText = size == kStep ? ~uint64_t(0) : (uint64_t(1) << size) - 1;
        if (size < kStep && readable - p < static_cast<ptrdiff_t>(kStep))
            p = static_cast<const char*>(memcpy(rest, p, size));
        uint64_t hits = places(p, a);
        if (a != b) hits |= places(p, b);
        const uint64_t marks = syntax.quotes ? places(p, '"') & inText : 0;
        if (marks != 0 || quoted) {
            const uint64_t inside = quotedPlaces(marks) ^ (quoted ? ~uint64_t(0) : 0);
            const uint64_t behind = (marks | hits | (a == b ? 0 : places(p, syntax.delimiter))) << 1;
            // A quote that opens neither at the start of a field nor behind a closing one may be a letter.
            if (const uint64_t elsewhere = marks & inside & ~behind) {
                if (end != i) reader.goOnFrom(stateBehind(text, i, quoted, endsField));
                if (elsewhere != 1 || !reader.mayOpen()) {
                    end = i + size;
                    readEach(i, end);
                    quoted = reader.state() == FieldQuotes::kQuoted;
                    continue;
                }
            }
            hits &= ~(inside | marks);
            quoted = inside >> 63;
            special = true;
        }
        for (hits &= inText; hits != 0; hits &= hits - 1) found(i + static_cast<size_t>(__builtin_ctzll(hits)));
    }
    return special;
}

// Whether the field has a double quote. The memory must be readable up to `readable`.
inline bool hasQuote(const char* field, unsigned int n, const char* readable) {
    constexpr unsigned int kShort = 16;
    if (n > kShort || readable - field < kShort) return n != 0 && memchr(field, '"', n) != nullptr;
    return separators::placesIn16(field, '"') & ((1U << n) - 1);
}
