#include "core/strings/AsciiText.h"

#include <cstring>

#ifdef __SSE2__
#include <emmintrin.h>
#endif

namespace {

constexpr size_t kStep = 16;

// True for 1 to 7F.
template <typename Unit>
bool plain(Unit u) {
    return u - 1u < 0x7Fu;
}

template <typename Unit>
Unit unitAt(const void* p, size_t i) {
    Unit u;
    memcpy(&u, static_cast<const char*>(p) + i * sizeof(Unit), sizeof u);
    return u;
}

template <typename From, typename To>
bool copyPlain(const void* from, size_t begin, size_t n, void* to) {
    for (size_t i = begin; i < n; i++) {
        From u = unitAt<From>(from, i);
        if (!plain(u)) return false;
        To t = static_cast<To>(u);
        memcpy(static_cast<char*>(to) + i * sizeof(To), &t, sizeof t);
    }
    return true;
}

#ifdef __SSE2__
// Signed bytes above 0 are 1 to 7F.
bool plain16(__m128i bytes) { return _mm_movemask_epi8(_mm_cmpgt_epi8(bytes, _mm_setzero_si128())) == 0xFFFF; }

__m128i load(const void* p, size_t byteOffset) {
    return _mm_loadu_si128(reinterpret_cast<const __m128i*>(static_cast<const char*>(p) + byteOffset));
}
void store(void* p, size_t byteOffset, __m128i v) {
    _mm_storeu_si128(reinterpret_cast<__m128i*>(static_cast<char*>(p) + byteOffset), v);
}
#endif

}  // namespace

bool asciiOnly(const void* text, size_t n) {
    size_t i = 0;
#ifdef __SSE2__
    if (n >= kStep) {
        for (; i + kStep <= n; i += kStep) {
            if (!plain16(load(text, i))) return false;
        }
        return plain16(load(text, n - kStep));
    }
#endif
    for (; i < n; i++) {
        if (!plain(unitAt<uint8_t>(text, i))) return false;
    }
    return true;
}

// In the two below, the last step starts early enough to be whole: it writes some units again.
bool asciiToUnits16(const char* text, size_t n, void* out) {
#ifdef __SSE2__
    if (n >= kStep) {
        const __m128i zero = _mm_setzero_si128();
        for (size_t i = 0;; i = i + 2 * kStep <= n ? i + kStep : n - kStep) {
            __m128i bytes = load(text, i);
            if (!plain16(bytes)) return false;
            store(out, 2 * i, _mm_unpacklo_epi8(bytes, zero));
            store(out, 2 * i + kStep, _mm_unpackhi_epi8(bytes, zero));
            if (i + kStep == n) return true;
        }
    }
#endif
    return copyPlain<uint8_t, uint16_t>(text, 0, n, out);
}

bool units16ToAscii(const void* units, size_t n, char* out) {
#ifdef __SSE2__
    if (n >= kStep) {
        for (size_t i = 0;; i = i + 2 * kStep <= n ? i + kStep : n - kStep) {
            // Packing saturates: what lies above 7F becomes FF or, above 7FFF, 0.
            __m128i bytes = _mm_packus_epi16(load(units, 2 * i), load(units, 2 * i + kStep));
            if (!plain16(bytes)) return false;
            store(out, i, bytes);
            if (i + kStep == n) return true;
        }
    }
#endif
    return copyPlain<uint16_t, char>(units, 0, n, out);
}

bool asciiToUnits32(const char* text, size_t n, void* out) { return copyPlain<uint8_t, uint32_t>(text, 0, n, out); }

bool units32ToAscii(const void* units, size_t n, char* out) { return copyPlain<uint32_t, char>(units, 0, n, out); }

// Aligned blocks never reach into a page that the text doesn't touch, so reading past its end is safe.
#ifdef __SSE2__
__attribute__((no_sanitize("address")))
#endif
size_t
units16Length(const void* text) {
    const char* p = static_cast<const char*>(text);
    size_t i = 0;
#ifdef __SSE2__
    if (reinterpret_cast<uintptr_t>(p) % 2 == 0) {
        const size_t lead = reinterpret_cast<uintptr_t>(p) % kStep;
        const __m128i zero = _mm_setzero_si128();
        const __m128i* block = reinterpret_cast<const __m128i*>(p - lead);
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
