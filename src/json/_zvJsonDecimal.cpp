#include "json/_zvJsonDecimal.h"

#include <cstring>

#include "core/strings/chars/CStrings.h"

namespace {

constexpr unsigned int kMaxLength = 20;             // 17 digits, a zero before them, a dot and a sign
constexpr uint64_t kPowerOf16 = 10000000000000000;  // the first number with 17 digits
// Numbers below it have 18 scales and two signs. Behind them come those with 17 digits, for which only 4 scales fit.
constexpr uint64_t kLongCodes = kPowerOf16 * 18 * 2;
constexpr unsigned int kFirstLongScale = 14;
static_assert(kLongCodes + kPowerOf16 * 9 * 4 * 2 < uint64_t{1} << kDecimalBits, "all codes must fit");

constexpr uint64_t kZeros = 0x3030303030303030;

uint64_t load(const char* p) { return static_cast<uint64_t>(zvGetUnaligned64(true, p)); }

// The digits' values, a byte each, without the characters' offset. Whatever isn't a digit becomes more than 9.
uint64_t loadDigits(const char* p) { return load(p) ^ kZeros; }
bool are8Digits(uint64_t digits) { return ((digits | (digits + 0x7676767676767676)) & 0x8080808080808080) == 0; }
// All at once: neighbours become numbers of two digits, and so on.
uint64_t join8Digits(uint64_t digits) {
    digits = digits * 2561 >> 8;
    digits = (digits & 0x00FF00FF00FF00FF) * 6553601 >> 16;
    return (digits & 0x0000FFFF0000FFFF) * 42949672960001 >> 32;
}

// The bit above a dot's byte, for the first dot.
uint64_t findDot(uint64_t digits) {
    const uint64_t dots = digits ^ ('.' ^ '0') * 0x0101010101010101;
    return (dots - 0x0101010101010101) & ~dots & 0x8080808080808080;
}
unsigned int bytesBehind(uint64_t found) { return 7 - static_cast<unsigned int>(__builtin_ctzll(found)) / 8; }

uint64_t shiftUp(uint64_t digits, unsigned int numBytes) { return digits << 4 * numBytes << 4 * numBytes; }  // up to 8

// Closes the gap of a dot, behind which so many bytes stay where they are; the others move up by one.
uint64_t withoutDot(uint64_t digits, uint64_t before, unsigned int numBehind) {
    const uint64_t moving = ~uint64_t{0} >> 4 * numBehind >> 4 * numBehind;
    return (digits & ~moving) | ((digits << 8 | before >> 56) & moving);
}

// The other way round: 8 digits, the first in the lowest byte, without the characters' offset.
uint64_t split8Digits(uint32_t value) {
    uint64_t x = value / 10000 | static_cast<uint64_t>(value % 10000) << 32;
    uint64_t upper = (x * 10486 >> 20) & 0x0000007F0000007F;
    x = upper | (x - upper * 100) << 16;
    upper = (x * 103 >> 10) & 0x000F000F000F000F;
    return upper | (x - upper * 10) << 8;
}

}  // namespace

// Lengths vary from number to number, so nothing branches on them but the choice between these two. The number's bytes
// are the last ones of two or three words, and whatever stands before them is zero.
template <bool kIsLong>
static inline bool pack(const char* p, unsigned int n, uint64_t& code) {
    const unsigned int negative = *p == '-';
    const uint64_t sign = negative ? 0xFF : 0;
    const uint64_t head = loadDigits(p) & ~sign;
    uint64_t upper = kIsLong ? shiftUp(head, 24 - n) : 0;
    uint64_t middle = kIsLong ? loadDigits(p + n - 16) & ~(n == 16 ? sign : 0) : shiftUp(head, 16 - n);
    uint64_t lower = loadDigits(p + n - 8) & ~(n == 8 ? sign : 0);

    const uint64_t upperDot = findDot(upper), middleDot = findDot(middle), lowerDot = findDot(lower);
    unsigned int scale = 0;
    if (upperDot | middleDot | lowerDot) {
        scale = upperDot ? 16 + bytesBehind(upperDot) : middleDot ? 8 + bytesBehind(middleDot) : bytesBehind(lowerDot);
        const unsigned int before = n - negative - 1 - scale;
        if (scale == 0 || before == 0 || (p[negative] == '0' && before != 1)) return false;
        lower = withoutDot(lower, middle, scale < 8 ? scale : 8);
        middle = withoutDot(middle, upper, scale < 8 ? 0 : scale < 16 ? scale - 8 : 8);
        upper = withoutDot(upper, 0, scale < 16 ? 0 : scale - 16);
    } else if (p[negative] == '0') {
        return false;
    }
    // Of the upper word only the last digit can count.
    if (!are8Digits(lower) || !are8Digits(middle) || upper > uint64_t{9} << 56 || upper << 8) return false;
    const uint64_t number = (upper >> 56) * kPowerOf16 + join8Digits(middle) * 100000000 + join8Digits(lower);

    if (number < kPowerOf16) {
        code = (number * 18 + scale) * 2 + negative;
        return scale < 18;
    }
    code = kLongCodes + ((number - kPowerOf16) * 4 + scale - kFirstLongScale) * 2 + negative;
    return scale >= kFirstLongScale && scale < kFirstLongScale + 4;
}

bool zvPackDecimal(const char* p, unsigned int n, uint64_t& code) {
    return n < 16 ? pack<false>(p, n, code) : n <= kMaxLength && pack<true>(p, n, code);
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
