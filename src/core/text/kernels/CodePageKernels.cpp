#include "core/text/kernels/CodePageKernels.h"

#include <algorithm>
#include <cstddef>

#include "core/text/CodePageTable.h"
#include "core/text/kernels/UtfKernels.h"

#if defined(__SSE2__)
#include <emmintrin.h>
#endif

static constexpr int kBlock = 32;

static unsigned char* singleByteToUtf16(const CodePageTable& table, const unsigned char*& in,
                                        const unsigned char* limit, unsigned char* out) {
    while (in < limit) {
        if (table.get_IsLowerAscii()) widenAscii(in, limit, out);
        const int n = static_cast<int>(std::min<ptrdiff_t>(limit - in, kBlock));
        int i = 0;
        for (; i < n; ++i) {
            const unsigned int unit = table.lookup(in[i]);
            if (!unit && in[i]) break;
            storeUnit(out + 2 * i, unit);
        }
        in += i;
        out += 2 * i;
        if (i < n) break;
    }
    return out;
}

#if defined(__SSE2__)

// Bit i of the answer: whether p[i] is within the range. Reads 64 bytes.
static inline uint64_t bytesWithin(const unsigned char* p, unsigned char low, unsigned char high) {
    const __m128i base = _mm_set1_epi8(static_cast<char>(low));
    const __m128i width = _mm_set1_epi8(static_cast<char>(high - low));
    uint64_t mask = 0;
    for (int i = 0; i < 4; ++i) {
        __m128i distance = _mm_sub_epi8(_mm_loadu_si128(reinterpret_cast<const __m128i*>(p + 16 * i)), base);
        __m128i within = _mm_cmpeq_epi8(_mm_min_epu8(distance, width), distance);
        mask |= uint64_t(static_cast<unsigned int>(_mm_movemask_epi8(within))) << (16 * i);
    }
    return mask;
}

// The positions behind a lead byte that begins a character, given where bytes stand that could be one: of "xLLLLLx",
// bits 1 to 5, it is 2, 4 and 6. In a row of them every second byte is a trail byte, and so is what follows a row of
// odd length.
static inline uint64_t trailBytes(uint64_t maybeLeads) {
    constexpr uint64_t odd = 0xAAAAAAAAAAAAAAAA;
    // The subtraction carries through each row, so that its end shows whether it began at an even or an odd position.
    return ((((maybeLeads << 1) | odd) - maybeLeads) ^ odd) ^ maybeLeads;
}

// Finds all the characters of 64 bytes first, so that their lengths, which no branch predictor can learn, cost no
// branches. Stops at a code without a unit, and at the last blocks.
static unsigned char* doubleByteBlocks(const CodePageTable& table, const unsigned char*& inRef,
                                       const unsigned char* limit, unsigned char* out) {
    const CodePageTable::Range first = table.leadBytes()[0], second = table.leadBytes()[1];
    const unsigned char* in = inRef;
    while (limit - in > 64) {
        uint64_t leads = bytesWithin(in, first.low, first.high);
        if (second.high) leads |= bytesWithin(in, second.low, second.high);
        if (!leads && table.get_IsLowerAscii()) {
            const unsigned char* const before = in;
            widenAscii(in, limit, out);
            if (in != before) continue;
        }
        const uint64_t trails = trailBytes(leads);
        for (uint64_t starts = ~trails; starts; starts &= starts - 1) {
            const int i = __builtin_ctzll(starts);
            const unsigned int unit = table.lookup(loadUnit(in + i));
            if (!unit) {
                inRef = in + i;
                return out;
            }
            storeUnit(out, unit);
            out += 2;
        }
        in += 64 + ((leads & ~trails) >> 63);
    }
    inRef = in;
    return out;
}

#else

static unsigned char* doubleByteBlocks(const CodePageTable&, const unsigned char*&, const unsigned char*,
                                       unsigned char* out) {
    return out;
}

#endif

unsigned char* codePageToUtf16(const CodePageTable& table, const unsigned char*& in, const unsigned char* limit,
                               const unsigned char* end, unsigned char* out) {
    if (!table.isDoubleByte()) return singleByteToUtf16(table, in, limit, out);
    while (in < limit) {
        out = doubleByteBlocks(table, in, limit, out);
        if (table.get_IsLowerAscii()) widenAscii(in, limit, out);
        const unsigned char* const next = limit - in > kBlock ? in + kBlock : limit;
        while (in < next) {
            unsigned int unit = 0;
            int length = 2;
            if (end - in >= 2 && table.isLeadByte(*in)) unit = table.lookup(loadUnit(in));
            if (!unit) {
                unit = table.lookup(*in);
                length = 1;
                if (!unit && *in) return out;
            }
            storeUnit(out, unit);
            in += length;
            out += 2;
        }
    }
    return out;
}

unsigned char* utf16ToCodePage(const CodePageTable& table, const unsigned char*& inRef, const unsigned char* limit,
                               unsigned char* out) {
    while (limit - inRef >= 2) {
        if (table.get_IsLowerAscii()) narrowAscii(inRef, limit, out);
        const unsigned char* in = inRef;
        unsigned char* end = out;  // a copy, which stays in a register
        for (ptrdiff_t n = std::min<ptrdiff_t>((limit - in) / 2, kBlock); n; --n) {
            const unsigned int unit = loadUnit(in);
            const unsigned int code = table.lookup(unit);
            if (!code && unit) {
                inRef = in;
                return end;
            }
            // Both lengths are written alike, without a branch.
            storeUnit(end, code);
            end += 1 + (code > 0xFF);
            in += 2;
        }
        inRef = in;
        out = end;
    }
    return out;
}
