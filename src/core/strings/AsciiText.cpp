/*
 * Measures zero-terminated texts of 16- and 32-bit units, and copies short texts of 8- or 16-bit
 * units to bytes, using SSE2 where there is any. The copying functions return the length, or
 * kNotShort when no zero unit turns up within room; out may be partly written then.
 */
#include "core/strings/AsciiText.h"

using asciitext::unitAt;

#ifdef __SSE2__
// A step may read past the end of a text, which is safe within a page.
static bool isWithinPage(const void* p, size_t n) {
    constexpr size_t kPage = 4096;
    // n may be 4096 at most, or the unsigned difference wraps. For n = 64 the last offset that
    // passes is 4032.
    return reinterpret_cast<uintptr_t>(p) % kPage <= kPage - n;
}

__attribute__((no_sanitize("address")))
#endif
size_t
shortUnits16ToAscii(const void* text, char* out, size_t room) {
    size_t i = 0;
#ifdef __SSE2__
    for (const bool quick = isWithinPage(text, 2 * room); quick && i < room; i += asciitext::kStep) {
        const auto* block = reinterpret_cast<const __m128i*>(static_cast<const char*>(text) + 2 * i);
        const __m128i bytes = _mm_packus_epi16(_mm_loadu_si128(block), _mm_loadu_si128(block + 1));
        // The signed comparison accepts just 1 to 0x7F, so a zero and units beyond ASCII both
        // clear their bit.
        const int plain = _mm_movemask_epi8(_mm_cmpgt_epi8(bytes, _mm_setzero_si128()));
        asciitext::store(out, i, bytes);
        if (plain == 0xFFFF) continue;
        // A mask of 0xFFF7 gives unit 3. It is read again from the text because packing turns
        // units from 0x8000 on into 0 too.
        i += static_cast<size_t>(__builtin_ctz(~plain));
        return unitAt<uint16_t>(text, i) ? kNotShort : i;
    }
#endif
    for (; i < room; i++) {
        const auto unit = unitAt<uint16_t>(text, i);
        if (unit == 0) return i;
        if (unit > 0x7F) break;
        out[i] = static_cast<char>(unit);
    }
    return kNotShort;
}

#ifdef __SSE2__
__attribute__((no_sanitize("address")))
#endif
size_t
copyShortText(const char* text, char* out, size_t room) {
    size_t i = 0;
#ifdef __SSE2__
    for (const bool quick = isWithinPage(text, room); quick && i < room; i += asciitext::kStep) {
        const __m128i bytes = _mm_loadu_si128(reinterpret_cast<const __m128i*>(text + i));
        const int zeros = _mm_movemask_epi8(_mm_cmpeq_epi8(bytes, _mm_setzero_si128()));
        asciitext::store(out, i, bytes);
        if (zeros) return i + static_cast<size_t>(__builtin_ctz(zeros));
    }
#endif
    for (; i < room; i++) {
        out[i] = text[i];
        if (!text[i]) return i;
    }
    return kNotShort;
}

// Aligned blocks never reach into a page that the text doesn't touch, so reading past its end is safe.
#ifdef __SSE2__
__attribute__((no_sanitize("address")))
#endif
size_t
units16Length(const void* text) {
    const char* p = static_cast<const char*>(text);
    size_t i = 0;
#ifdef __SSE2__
    // Units at odd addresses would straddle the compared lanes.
    if (reinterpret_cast<uintptr_t>(p) % 2 == 0) {
        const size_t lead = reinterpret_cast<uintptr_t>(p) % asciitext::kStep;
        const __m128i zero = _mm_setzero_si128();
        const __m128i* block = reinterpret_cast<const __m128i*>(p - lead);
        // The shift drops the bytes in front of the text. With lead 6 and the zero unit at bytes
        // 10 and 11, bit 4 is the lowest left: 2 units.
        unsigned int found = static_cast<unsigned int>(_mm_movemask_epi8(_mm_cmpeq_epi16(*block, zero))) >> lead;
        if (found) return static_cast<size_t>(__builtin_ctz(found)) / 2;
        do {
            found = static_cast<unsigned int>(_mm_movemask_epi8(_mm_cmpeq_epi16(*++block, zero)));
        } while (!found);
        return static_cast<size_t>(reinterpret_cast<const char*>(block) - p + __builtin_ctz(found)) / 2;
    }
#endif
    while (unitAt<uint16_t>(p, i)) i++;
    return i;
}

size_t units32Length(const void* text) {
    size_t i = 0;
    while (unitAt<uint32_t>(text, i)) i++;
    return i;
}
