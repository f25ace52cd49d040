/*
 * Converts between UTF-8 and UTF-16 in memory by handing each stretch of text to a loop that suits
 * it. utf8ToUtf16 and utf16ToUtf8 alternate between runs of plain ASCII, a vector kernel chosen
 * through CpuFeatures, and some characters one by one, which take what the kernels refuse. The
 * steps pass on nothing but `in` and `out`, so each must leave both at the border of a character.
 * The caller provides the room for the output, and utf8RoomOf gives a bound for the way to UTF-8.
 * Without x86-64 the kernels are stubs that convert nothing, and the other loops do all the work.
 */
#include "core/text/kernels/UtfKernels.h"

#include "core/platform/CpuFeatures.h"

#if defined(__SSE2__)
#include <emmintrin.h>
#endif

static_assert(__BYTE_ORDER__ == __ORDER_LITTLE_ENDIAN__, "native units are taken for UTF-16LE");

#if defined(__SSE2__)

// Stops at the first block that holds a byte from 80 on, with none of that block written. Fewer
// than 16 bytes are left where they are, so the caller needs another way to finish.
void widenAscii(const unsigned char*& in, const unsigned char* end, unsigned char*& out) {
    const __m128i zero = _mm_setzero_si128();
    while (end - in >= 16) {
        __m128i bytes = _mm_loadu_si128(reinterpret_cast<const __m128i*>(in));
        if (_mm_movemask_epi8(bytes)) return;
        _mm_storeu_si128(reinterpret_cast<__m128i*>(out), _mm_unpacklo_epi8(bytes, zero));
        _mm_storeu_si128(reinterpret_cast<__m128i*>(out + 16), _mm_unpackhi_epi8(bytes, zero));
        in += 16;
        out += 32;
    }
}

void narrowAscii(const unsigned char*& in, const unsigned char* end, unsigned char*& out) {
    const __m128i one = _mm_set1_epi16(1);
    const __m128i highest = _mm_set1_epi16(0x7E);
    while (end - in >= 32) {
        __m128i low = _mm_loadu_si128(reinterpret_cast<const __m128i*>(in));
        __m128i high = _mm_loadu_si128(reinterpret_cast<const __m128i*>(in + 16));
        // unit - 1 is at most 7E, unsigned: a saturated subtraction leaves nothing.
        __m128i outside = _mm_or_si128(_mm_subs_epu16(_mm_sub_epi16(low, one), highest),
                                       _mm_subs_epu16(_mm_sub_epi16(high, one), highest));
        // A zero unit wraps to FFFF and 0x80 leaves 7F - 7E = 1, so both end the run: zeros must
        // vanish, and 0x80 takes two bytes.
        if (_mm_movemask_epi8(_mm_cmpeq_epi16(outside, _mm_setzero_si128())) != 0xFFFF) return;
        _mm_storeu_si128(reinterpret_cast<__m128i*>(out), _mm_packus_epi16(low, high));
        in += 32;
        out += 16;
    }
}

#else

void widenAscii(const unsigned char*& in, const unsigned char* end, unsigned char*& out) {
    while (end - in >= 16) {
        uint64_t words[2];
        memcpy(words, in, sizeof words);
        if ((words[0] | words[1]) & 0x8080808080808080u) return;
        for (int i = 0; i < 16; ++i) storeUnit(out + 2 * i, in[i]);
        in += 16;
        out += 32;
    }
}

void narrowAscii(const unsigned char*& in, const unsigned char* end, unsigned char*& out) {
    while (end - in >= 32) {
        unsigned int outside = 0;
        // Zero wraps to FFFFFFFF and is caught by the mask, but 0x80 becomes 7F and slips through,
        // hence the second loop.
        for (int i = 0; i < 16; ++i) outside |= (loadUnit(in + 2 * i) - 1u) & ~0x7Fu;
        for (int i = 0; i < 16; ++i) outside |= loadUnit(in + 2 * i) == 0x80;
        if (outside) return;
        for (int i = 0; i < 16; ++i) out[i] = in[2 * i];
        in += 32;
        out += 16;
    }
}

#endif

#if defined(__x86_64__)
static bool hasSsse3() { return CpuFeatures::get().ssse3; }
static bool hasVbmi() { return CpuFeatures::get().vbmi; }
const unsigned char* passUtf8(const unsigned char* p, const unsigned char* limit) {
    constexpr int kWorthIt = 64;
    // To answer `p` means that nothing was passed over, and the caller has to test from there. The
    // variant needs at least 32 bytes, which this bound grants.
    return limit - p >= kWorthIt && CpuFeatures::get().avx2 ? passUtf8Avx2(p, limit) : p;
}
#else
const unsigned char* passUtf8(const unsigned char* p, const unsigned char*) { return p; }
static bool hasSsse3() { return false; }
static bool hasVbmi() { return false; }
// Leaves the count of units done at 0, so that the loops of utf8RoomOf look at all of them.
static size_t utf8RoomBeyondVbmi(const unsigned char*, size_t, size_t&) { return 0; }
static unsigned char* utf8ToUtf16Vbmi(const unsigned char*&, const unsigned char*, unsigned char* out) { return out; }
static unsigned char* utf16ToUtf8Vbmi(const unsigned char*&, const unsigned char*, unsigned char* out) { return out; }
static unsigned char* utf8ToUtf16Ssse3(const unsigned char*&, const unsigned char*, unsigned char* out) { return out; }
static unsigned char* utf8ThreesToUtf16Ssse3(const unsigned char*&, const unsigned char*, unsigned char* out) {
    return out;
}
static unsigned char* utf16ToUtf8Ssse3(const unsigned char*&, const unsigned char*, unsigned char* out) { return out; }
#endif

// A unit counts one byte, one more from U+0080 on and another from U+0800 on: 0041, 00E9 and 4E2D
// give 1 + 2 + 3 = 6. Each half of a pair counts three, which is enough for both ways to write the
// pair and for the U+FFFD of a lone half.
size_t utf8RoomOf(const unsigned char* in, size_t units) {
    size_t room = units, i = 0;
    if (hasVbmi()) room += utf8RoomBeyondVbmi(in, units, i);
#if defined(__SSE2__)
    const __m128i zero = _mm_setzero_si128(), one = _mm_set1_epi16(1);
    // That makes 8192 steps at most, each of which takes up to 2 from a lane: -16384 still fits 16
    // bits.
    constexpr size_t kBlock = 8 * 8192;  // so many units that no lane overflows
    while (units - i >= 8) {
        const size_t end = i + (units - i < kBlock ? (units - i) / 8 * 8 : kBlock);
        __m128i shorter = zero;  // by lane: minus the bytes that characters below U+0080 and U+0800 save
        size_t steps = 0;
        for (; i < end; i += 8, ++steps) {
            const __m128i u = _mm_loadu_si128(reinterpret_cast<const __m128i*>(in + 2 * i));
            shorter = _mm_add_epi16(shorter, _mm_cmpeq_epi16(_mm_srli_epi16(u, 7), zero));
            shorter = _mm_add_epi16(shorter, _mm_cmpeq_epi16(_mm_srli_epi16(u, 11), zero));
        }
        const __m128i pairs = _mm_madd_epi16(shorter, one);
        int32_t sums[4];
        memcpy(sums, &pairs, sizeof sums);
        // Eight units take up to 16 bytes beyond their first ones, less what was saved. Eight
        // ASCII letters save 2 each, so 16 - 16 = 0 are added.
        room += 16 * steps - static_cast<size_t>(-(sums[0] + sums[1] + sums[2] + sums[3]));
    }
#endif
    for (; i < units; ++i) {
        const unsigned int unit = loadUnit(in + 2 * i);
        room += (unit >= 0x80) + (unit >= 0x800);
    }
    return room;
}

// Up to four bytes as a little-endian number; those behind the end read as zero, which continues no sequence.
static inline uint32_t loadSequence(const unsigned char* p, const unsigned char* end) {
    uint32_t word = 0;
    if (end - p >= 4) {
        memcpy(&word, p, 4);
    } else {
        memcpy(&word, p, static_cast<size_t>(end - p));
    }
    return word;
}

// Converts one character and moves on. False in front of something that isn't one.
static inline bool utf8ToUnits(const unsigned char*& in, const unsigned char* end, unsigned char*& out) {
    if (*in < 0x80) {
        storeUnit(out, *in++);
        out += 2;
        return true;
    }
    const uint32_t w = loadSequence(in, end);
    uint32_t c;
    int length;
    // The first byte stands lowest, so one mask tests the lead and what follows it: C3 A9 loads as
    // A9C3, which leaves 80C0, and c = 3 << 6 | 29 = E9.
    if ((w & 0xC0E0) == 0x80C0) {
        c = (w & 0x1F) << 6 | (w >> 8 & 0x3F);
        if (c < 0x80) return false;
        length = 2;
    } else if ((w & 0xC0C0F0) == 0x8080E0) {
        c = (w & 0x0F) << 12 | (w >> 2 & 0xFC0) | (w >> 16 & 0x3F);
        // Refuses what fits two bytes. Surrogates pass as units, so a pair that utf16ToUtf8 wrote
        // with allow4Byte off comes back as the same two units.
        if (c < 0x800) return false;
        length = 3;
    } else if ((w & 0xC0C0C0F8) == 0x808080F0) {
        c = (w & 0x07) << 18 | (w << 4 & 0x3F000) | (w >> 10 & 0xFC0) | (w >> 24 & 0x3F);
        // F5 to F7 get through the mask and fail here. The test stands before the first store, so
        // that `in` and `out` haven't moved on failure.
        if (c < 0x10000 || c > 0x10FFFF) return false;
        length = 4;
        // D7C0 is D800 less 10000 >> 10. U+1F600 gives D7C0 + 7D = D83D, and then DC00 | 200 =
        // DE00.
        storeUnit(out, 0xD7C0 + (c >> 10));
        out += 2;
        c = 0xDC00 | (c & 0x3FF);
    } else {
        return false;
    }
    storeUnit(out, c);
    in += length;
    out += 2;
    return true;
}

// Looks from time to time whether a run of characters of three bytes begins, as in Chinese and Japanese.
static unsigned char* utf8BlocksToUtf16(const unsigned char*& in, const unsigned char* limit, unsigned char* out) {
    constexpr ptrdiff_t kBlock = 512;
    const bool isWide = hasVbmi();
    const ptrdiff_t rest = (isWide ? 31 : 15) + 2;  // less than a vector, and a character that began in the last one
    const unsigned char* blockEnd;
    // With no more than `rest` bytes left, the kernel may just have run out of whole vectors, so
    // another block follows. More left over means that it met something it doesn't convert, which
    // the caller must step past one by one.
    do {
        out = utf8ThreesToUtf16Ssse3(in, limit, out);
        blockEnd = limit - in > kBlock ? in + kBlock : limit;
        out = isWide ? utf8ToUtf16Vbmi(in, blockEnd, out) : utf8ToUtf16Ssse3(in, blockEnd, out);
    } while (blockEnd < limit && blockEnd - in <= rest);
    return out;
}

unsigned char* utf8ToUtf16(const unsigned char*& in, const unsigned char* limit, const unsigned char* end,
                           unsigned char* out) {
    const bool fast = hasSsse3();
    ptrdiff_t oneByOne = 2;  // what the fast way wants to look back at
    while (in < limit) {
        widenAscii(in, limit, out);
        // The last character may reach past `next`, and even past `limit`, as utf8ToUnits reads on
        // to `end`. In the latter case the kernels find no whole vector and leave `in` alone.
        const unsigned char* next = limit - in > oneByOne ? in + oneByOne : limit;
        while (in < next) {
            // `in` is still below `limit` here, which tells the caller that no character stands
            // there.
            if (!utf8ToUnits(in, end, out)) return out;
        }
        if (fast) out = utf8BlocksToUtf16(in, limit, out);
        oneByOne = 16;  // past what stopped it
    }
    return out;
}

static inline bool isHighHalf(unsigned int unit) { return (unit & 0xFC00) == 0xD800; }
static inline bool isLowHalf(unsigned int unit) { return (unit & 0xFC00) == 0xDC00; }

static inline unsigned char* writeThree(unsigned int c, unsigned char* out) {
    *out++ = static_cast<unsigned char>(0xE0 | c >> 12);
    *out++ = static_cast<unsigned char>(0x80 | (c >> 6 & 0x3F));
    *out++ = static_cast<unsigned char>(0x80 | (c & 0x3F));
    return out;
}

// For a surrogate, with `in` behind it.
static unsigned char* pairToUtf8(unsigned int first, const unsigned char*& in, const unsigned char* end,
                                 unsigned char* out, bool allow4Byte) {
    constexpr unsigned int kReplacement = 0xFFFD;
    // A missing second unit reads as 0, which is no low half, so a pair cut off at `end` is
    // replaced, too.
    const unsigned int second = end - in >= 2 ? loadUnit(in) : 0;
    // Uses up the first unit only: D83D 0041 gives EF BF BD, and 0041 is converted next.
    if (!isHighHalf(first) || !isLowHalf(second)) return writeThree(kReplacement, out);
    in += 2;
    if (!allow4Byte) return writeThree(second, writeThree(first, out));
    // D83D DE00 gives 10000 + (3D << 10 | 200) = 1F600, written as F0 9F 98 80.
    const unsigned int c = 0x10000 + ((first & 0x3FF) << 10 | (second & 0x3FF));
    *out++ = static_cast<unsigned char>(0xF0 | c >> 18);
    *out++ = static_cast<unsigned char>(0x80 | (c >> 12 & 0x3F));
    *out++ = static_cast<unsigned char>(0x80 | (c >> 6 & 0x3F));
    *out++ = static_cast<unsigned char>(0x80 | (c & 0x3F));
    return out;
}

static inline unsigned char* unitToUtf8(const unsigned char*& in, const unsigned char* end, unsigned char* out,
                                        bool allow4Byte) {
    const unsigned int c = loadUnit(in);
    in += 2;
    if (c < 0x80) {
        *out = static_cast<unsigned char>(c);
        // A zero is stored but not counted, so the next character overwrites it. The byte at `out`
        // has to be writable all the same.
        return out + (c != 0);
    }
    if (c >= 0x800) return (c & 0xF800) == 0xD800 ? pairToUtf8(c, in, end, out, allow4Byte) : writeThree(c, out);
    *out++ = static_cast<unsigned char>(0xC0 | c >> 6);
    *out++ = static_cast<unsigned char>(0x80 | (c & 0x3F));
    return out;
}

unsigned char* utf16ToUtf8(const unsigned char*& in, const unsigned char* limit, const unsigned char* end,
                           unsigned char* out, bool allow4Byte) {
    const bool fast = hasSsse3(), fastest = hasVbmi();
    while (limit - in >= 2) {
        narrowAscii(in, limit, out);
        if (fast) {
            // From time to time it is worth a look whether the text has become plain.
            const unsigned char* blockEnd = limit - in > 256 ? in + 256 : limit;
            out = fastest ? utf16ToUtf8Vbmi(in, blockEnd, out) : utf16ToUtf8Ssse3(in, blockEnd, out);
            // Of a finished block of 256 bytes the SSSE3 kernel leaves 16 and the VBMI kernel
            // none, while a refused character leaves at least 32. So 16 separates the two cases,
            // and only the refused one goes on to the eight units below.
            if (blockEnd < limit && blockEnd - in <= 16) continue;
        }
        const unsigned char* next = limit - in > 16 ? in + 16 : limit;
        while (next - in >= 2) out = unitToUtf8(in, end, out, allow4Byte);
    }
    return out;
}
