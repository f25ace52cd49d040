#include "json/_zvJsonDecimal.h"

#include <cstring>

#ifdef __SSE2__
#include <emmintrin.h>
#endif

#include "core/strings/chars/CStrings.h"

namespace {

constexpr unsigned int kMaxLength = 20;             // 17 digits, a zero before them, a dot and a sign
constexpr uint64_t kPowerOf16 = 10000000000000000;  // the first number with 17 digits
// Numbers below it have 18 scales and two signs. Behind them come those with 17 digits, for which only 4 scales fit.
constexpr uint64_t kLongCodes = kPowerOf16 * 18 * 2;
constexpr unsigned int kFirstLongScale = 14;
static_assert(kLongCodes + kPowerOf16 * 9 * 4 * 2 < uint64_t{1} << kDecimalBits, "all codes must fit");

constexpr uint64_t kZeros = 0x3030303030303030;

// Whether the text can come back as it was: with digits around a dot, and no zero too many in front.
bool isPlain(char first, unsigned int numWhole, unsigned int scale, bool hasDot) {
    return numWhole > 0 && (first != '0' || numWhole == 1) && (scale > 0 || !hasDot);
}

#ifdef __SSE2__

uint64_t load8(const char* p) { return static_cast<uint64_t>(zvGetUnaligned64(true, p)); }
__m128i load16(const char* p) { return _mm_loadu_si128(reinterpret_cast<const __m128i*>(p)); }

// Selects the last bytes of a vector.
__m128i lastBytes(unsigned int n) {
    static constexpr char kBytes[32] = {0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,
                                        -1, -1, -1, -1, -1, -1, -1, -1, -1, -1, -1, -1, -1, -1, -1, -1};
    return load16(kBytes + (n < 16 ? n : 16));
}

bool areDigits(__m128i values) {
    const __m128i nines = _mm_set1_epi8(9);
    return _mm_movemask_epi8(_mm_cmpeq_epi8(_mm_max_epu8(values, nines), nines)) == 0xFFFF;
}

// All at once: neighbours become numbers of two digits, and so on.
uint64_t join16Digits(__m128i digits) {
    const __m128i tens = _mm_and_si128(digits, _mm_set1_epi16(0xFF)), ones = _mm_srli_epi16(digits, 8);
    const __m128i pairs = _mm_add_epi16(_mm_mullo_epi16(tens, _mm_set1_epi16(10)), ones);
    const __m128i fours = _mm_madd_epi16(pairs, _mm_set1_epi32(1 << 16 | 100));
    const __m128i eights = _mm_madd_epi16(_mm_packs_epi32(fours, fours), _mm_set1_epi32(1 << 16 | 10000));
    const auto both = static_cast<uint64_t>(_mm_cvtsi128_si64(eights));
    return (both & 0xFFFFFFFF) * 100000000 + (both >> 32);
}

// The number without its dot, and how many digits stand behind that. False when it is none, or has too many.
inline bool read(const char* p, unsigned int n, uint64_t& number, unsigned int& scale) {
    // The last 16 characters, and those one place before them
    __m128i last, before;
    if (n > 16) {
        last = load16(p + n - 16);
        before = load16(p + n - 17);
    } else {
        const uint64_t first = load8(p) << 4 * (16 - n) << 4 * (16 - n);  // up to 8 bytes
        last = _mm_set_epi64x(static_cast<long long>(load8(p + n - 8)), static_cast<long long>(first));
        before = _mm_slli_si128(last, 1);
    }
    if (*p == '-') ++p, --n;

    const auto dots = static_cast<unsigned int>(_mm_movemask_epi8(_mm_cmpeq_epi8(last, _mm_set1_epi8('.'))));
    const bool hasDot = dots || p[1] == '.';  // of so long a number, the second character
    scale = dots ? 15 - static_cast<unsigned int>(__builtin_ctz(dots)) : hasDot ? n - 2 : 0;
    const unsigned int numDigits = n - hasDot;
    if (!isPlain(*p, numDigits - scale, scale, hasDot)) return false;

    __m128i digits = last;
    if (dots) {  // the gap closes
        const __m128i behind = lastBytes(scale);
        digits = _mm_or_si128(_mm_and_si128(behind, last), _mm_andnot_si128(behind, before));
    }
    digits = _mm_and_si128(_mm_xor_si128(digits, _mm_set1_epi8('0')), lastBytes(numDigits));
    if (!areDigits(digits)) return false;
    number = join16Digits(digits);
    if (numDigits <= 16) return true;
    if (numDigits > 17 && (numDigits > 18 || *p != '0')) return false;
    const auto first = static_cast<unsigned char>(p[numDigits == 17 ? 0 : 2] ^ '0');
    number += first * kPowerOf16;
    return first <= 9;
}

#else

bool read(const char* p, unsigned int n, uint64_t& number, unsigned int& scale) {
    const char* const end = p + n;
    if (*p == '-') ++p;
    const void* const found = memchr(p, '.', static_cast<size_t>(end - p));
    const char* const dot = found ? static_cast<const char*>(found) : end;
    scale = found ? static_cast<unsigned int>(end - dot) - 1 : 0;
    if (!isPlain(*p, static_cast<unsigned int>(dot - p), scale, found)) return false;
    for (number = 0; p != end; ++p) {
        const auto digit = static_cast<unsigned char>(*p ^ '0');
        if (p == dot) continue;
        if (digit > 9 || number >= kPowerOf16) return false;
        number = number * 10 + digit;
    }
    return true;
}

#endif

// The other way round: 8 digits, the first in the lowest byte, without the characters' offset.
uint64_t split8Digits(uint32_t value) {
    uint64_t x = value / 10000 | static_cast<uint64_t>(value % 10000) << 32;
    uint64_t upper = (x * 10486 >> 20) & 0x0000007F0000007F;
    x = upper | (x - upper * 100) << 16;
    upper = (x * 103 >> 10) & 0x000F000F000F000F;
    return upper | (x - upper * 10) << 8;
}

}  // namespace

bool zvPackDecimal(const char* p, unsigned int n, uint64_t& code) {
    uint64_t number;
    unsigned int scale;
    if (n > kMaxLength || !read(p, n, number, scale)) return false;
    const unsigned int negative = *p == '-';
    if (number < kPowerOf16) {
        code = (number * 18 + scale) * 2 + negative;
        return scale < 18;
    }
    code = kLongCodes + ((number - kPowerOf16) * 4 + scale - kFirstLongScale) * 2 + negative;
    return scale >= kFirstLongScale && scale < kFirstLongScale + 4;
}

unsigned int zvUnpackDecimal(uint64_t code, char* out) {
    static constexpr unsigned int kDigits = 24;
    bool isLong = code >= kLongCodes;
    if (isLong) code -= kLongCodes;
    uint64_t number = code / 2;
    unsigned int scale = static_cast<unsigned int>(isLong ? number % 4 : number % 18);
    number = isLong ? number / 4 + kPowerOf16 : number / 18;
    if (isLong) scale += kFirstLongScale;

    uint64_t groups[3] = {number / kPowerOf16, split8Digits(static_cast<uint32_t>(number / 100000000 % 100000000)),
                          split8Digits(static_cast<uint32_t>(number % 100000000))};
    groups[0] <<= 56;  // one digit at most
    unsigned int first = kDigits - 1;
    for (unsigned int i = 0; i < 3; ++i) {
        if (groups[i] == 0) continue;
        first = i * 8 + static_cast<unsigned int>(__builtin_ctzll(groups[i])) / 8;
        break;
    }
    if (first > kDigits - 1 - scale) first = kDigits - 1 - scale;
    char digits[kDigits * 2];
    for (unsigned int i = 0; i < 3; ++i) {
        zvWriteLittleEndian64(true, static_cast<long long>(groups[i] + kZeros), digits + i * 8);
    }

    // Copies of a fixed length are the fastest; what is too much is overwritten or lies behind the end.
    char* p = out;
    if (code & 1) *p++ = '-';
    memcpy(p, digits + first, kDigits);
    p += kDigits - scale - first;
    if (scale) {
        *p++ = '.';
        memcpy(p, digits + kDigits - scale, kDigits);
        p += scale;
    }
    return static_cast<unsigned int>(p - out);
}
