/*
 * Handles long texts for the inline ASCII helpers and finds where zero-terminated wide texts end.
 * Where the processor has AVX2, the wide routines go first and report how far they came; the code
 * here or the inline caller finishes from that point.
 */
#include "core/strings/chars/AsciiText.h"

#include "core/platform/CpuFeatures.h"

using asciitext::unitAt;

#ifdef __SSE2__
static bool hasAvx2() { return CpuFeatures::get().avx2; }
#endif

#ifdef __SSE2__
bool asciitext::isLongPlain(const char* text, size_t n) {
    size_t i = hasAvx2() ? passPlainAvx2(text, n) : 0;
    // The loop must bring the rest below kLong, because asciiOnly sends longer texts back here.
    // Without AVX2, 1100 characters take two steps, to 1036 and 972, and the last call checks
    // those 972.
    for (; n - i >= kLong; i += kLongStep) {
        if (!asciiOnly(text + i, kLongStep)) return false;
    }
    return asciiOnly(text + i, n - i);
}

bool asciitext::longToUnits16(const char* text, size_t n, void* out) {
    char* const units = static_cast<char*>(out);
    size_t i = hasAvx2() ? widenLongAvx2(text, n, out) : 0;
    for (; n - i >= kLong; i += kLongStep) {
        if (!asciiToUnits16(text + i, kLongStep, units + 2 * i)) return false;
    }
    return asciiToUnits16(text + i, n - i, units + 2 * i);
}

size_t asciitext::narrowLong(const void* units, size_t n, char* out) {
    return hasAvx2() ? narrowLongAvx2(units, n, out) : 0;
}

// In so many steps a short text has ended.
static constexpr int kSoon = 32;

static const __m128i* skipUnits(const __m128i* p) {
    const CpuFeatures& cpu = CpuFeatures::get();
    const auto skip = cpu.avx512 ? asciitext::skipUnitsAvx512 : asciitext::skipUnitsAvx2;
    return cpu.avx2 ? static_cast<const __m128i*>(skip(p)) : p;
}
#endif

// An aligned block that holds a part of the text lies in the same page, so it can be read whole, although what follows
// the text there is somebody else's.
#ifdef __SSE2__
__attribute__((no_sanitize("address", "thread")))
#endif
size_t
units16Length(const void* text) {
    const char* p = static_cast<const char*>(text);
    size_t i = 0;
#ifdef __SSE2__
    if (reinterpret_cast<uintptr_t>(p) % 2 == 0) {
        const size_t lead = reinterpret_cast<uintptr_t>(p) % asciitext::kStep;
        const __m128i zero = _mm_setzero_si128();
        const __m128i* block = reinterpret_cast<const __m128i*>(p - lead);
        // The shift drops the bytes in front of the text. With lead 6 and a zero unit at bytes 10
        // and 11, the mask C00 becomes 30, whose lowest bit 4 gives length 2.
        unsigned int found = static_cast<unsigned int>(_mm_movemask_epi8(_mm_cmpeq_epi16(*block, zero))) >> lead;
        if (found) return static_cast<size_t>(__builtin_ctz(found)) / 2;
        // Rounded down so that skipUnits starts at a multiple of kSkip: a block 48 bytes past one
        // gives 32 - 3 = 29 blocks, or 464 bytes, and 48 + 464 is 512.
        const __m128i* const late = block + kSoon - reinterpret_cast<uintptr_t>(block) % asciitext::kSkip / sizeof zero;
        do {
            if (++block == late) block = skipUnits(block);
            found = static_cast<unsigned int>(_mm_movemask_epi8(_mm_cmpeq_epi16(*block, zero)));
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

void asciiToLower(char* text, size_t n) {
    for (char* const end = text + n; text < end; text++) {
        // Bytes of multibyte UTF-8 characters lie outside A to Z, so they stay as they are.
        if (*text >= 'A' && *text <= 'Z') *text = static_cast<char>(*text + 0x20);
    }
}
