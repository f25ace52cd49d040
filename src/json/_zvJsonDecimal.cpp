#include "json/_zvJsonDecimal.h"

#include <cstring>

#include "core/strings/chars/CStrings.h"

namespace {

constexpr int kMaxLength = 19;                      // 17 digits, a zero before them, and a dot
constexpr uint64_t kPowerOf16 = 10000000000000000;  // the first number with 17 digits
// Numbers below it have 18 scales and two signs. Behind them come those with 17 digits, for which only 4 scales fit.
constexpr uint64_t kLongCodes = kPowerOf16 * 18 * 2;
constexpr unsigned int kFirstLongScale = 14;
static_assert(kLongCodes + kPowerOf16 * 9 * 4 * 2 < uint64_t{1} << kDecimalBits, "all codes must fit");

constexpr uint64_t kZeros = 0x3030303030303030;

uint64_t load(const char* p) { return static_cast<uint64_t>(zvGetUnaligned64(true, p)); }

// Reads 8 digits at once: neighbours become numbers of two digits, and so on.
bool are8Digits(uint64_t text) {
    return ((text & 0xF0F0F0F0F0F0F0F0) | ((text + 0x0606060606060606) & 0xF0F0F0F0F0F0F0F0) >> 4) ==
           0x3333333333333333;
}
uint64_t read8Digits(uint64_t text) {
    text = (text & 0x0F0F0F0F0F0F0F0F) * 2561 >> 8;
    text = (text & 0x00FF00FF00FF00FF) * 6553601 >> 16;
    return (text & 0x0000FFFF0000FFFF) * 42949672960001 >> 32;
}

bool addDigits(uint64_t text, uint64_t power, uint64_t& value) {
    value = value * power + read8Digits(text);
    return are8Digits(text);
}

// The 8 bytes before the end belong to the number, whether they are among these digits or not.
bool readDigits(const char* p, const char* end, uint64_t& value) {
    static constexpr uint64_t kPowers[] = {1, 10, 100, 1000, 10000, 100000, 1000000, 10000000};
    for (; end - p >= 8; p += 8) {
        if (!addDigits(load(p), 100000000, value)) return false;
    }
    auto rest = static_cast<unsigned int>(end - p);
    if (rest == 0) return true;
    uint64_t others = ~uint64_t{0} >> 8 * rest;
    return addDigits((load(end - 8) & ~others) | (kZeros & others), kPowers[rest], value);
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

bool zvPackDecimal(const char* p, unsigned int n, uint64_t& code) {
    const char* end = p + n;
    unsigned int negative = *p == '-';
    uint64_t head = load(p) >> 8 * negative;
    p += negative;
    if (end - p > kMaxLength) return false;

    // The digits before the dot are few, as a rule.
    uint64_t dots = head ^ 0x2E2E2E2E2E2E2E2E;
    dots = (dots - 0x0101010101010101) & ~dots & 0x8080808080808080;
    uint64_t number = 0;
    const char* dot;
    if (dots) {
        auto before = static_cast<unsigned int>(__builtin_ctzll(dots)) / 8;
        if (before == 0 || !addDigits(head << 8 * (8 - before) | kZeros >> 8 * before, 1, number)) return false;
        dot = p + before;
    } else {
        dot = static_cast<const char*>(memchr(p, '.', static_cast<size_t>(end - p)));
        if (!readDigits(p, dot ? dot : end, number)) return false;
    }
    if (*p == '0' && dot != p + 1) return false;
    auto scale = static_cast<unsigned int>(dot ? end - dot - 1 : 0);
    if (dot && (scale == 0 || !readDigits(dot + 1, end, number))) return false;

    if (number < kPowerOf16) {
        code = (number * 18 + scale) * 2 + negative;
        return scale < 18;
    }
    code = kLongCodes + ((number - kPowerOf16) * 4 + scale - kFirstLongScale) * 2 + negative;
    return number < kPowerOf16 * 10 && scale >= kFirstLongScale && scale < kFirstLongScale + 4;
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
