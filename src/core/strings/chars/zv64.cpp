/*
 * Converts 64-bit integers to and from text and pairs of 32-bit halves. Splitting and joining go
 * through unsigned types, so the bits of negative numbers survive as well. Decimal output, by
 * Int64ToString or zv_int64_to_str, ends in itoa.
 */
#include "core/strings/chars/zv64.h"

#include <climits>
#include <cstdlib>

#include "core/strings/chars/CStrings.h"
#include "core/strings/StringBuffer.h"

long long zv64::StringToInt64(const char* s) { return s ? strtoll(s, nullptr, 10) : 0; }

void zv64::StringToDwords(const char* s, unsigned int& low, unsigned int& high) {
    Int64ToDwords(StringToInt64(s), low, high);
}

long long zv64::DwordsToInt64(unsigned int low, unsigned int high) {
    return static_cast<long long>(static_cast<unsigned long long>(high) << 32 | low);
}

void zv64::Int64ToDwords(long long v, unsigned int& low, unsigned int& high) {
    low = LowWord(v);
    high = HighWord(v);
}

unsigned int zv64::toUnsignedLong(long long v) { return TooBigForUnsigned32(v) ? UINT_MAX : LowWord(v); }

// INT_MIN is outside the range as well: -2147483648 gives 0.
int zv64::toSignedInt(long long v) { return v >= -INT_MAX && v <= INT_MAX ? static_cast<int>(v) : 0; }

char* zv64::itoa(long long v, char* buf, int base) {
    if (!buf) return nullptr;
    bool negative = v < 0 && base == 10;
    unsigned long long rest = static_cast<unsigned long long>(v);
    // Negated as unsigned, because the magnitude of the smallest number, 2^63, doesn't fit a long
    // long.
    if (negative) rest = 0 - rest;
    char* start = buf;
    if (negative) *start++ = '-';
    int length = 0;
    do {
        start[length++] = "0123456789abcdefghijklmnopqrstuvwxyz"[rest % static_cast<unsigned int>(base)];
        rest /= static_cast<unsigned int>(base);
    } while (rest);
    // The remainders come lowest digit first; the sign stays in front, outside the reversed part.
    zvReverseString(start, length);
    start[length] = 0;
    return buf;
}

void zv64::Int64ToString(long long v, StringBuffer& out) {
    char digits[24];
    out.append(itoa(v, digits, 10));
}

long long zv64::fromOctalString(const char* s) {
    if (!s) return 0;
    unsigned long long value = 0;
    for (s += strspn(s, " \t"); *s && *s != ' ' && *s != '\t'; ++s)
        value = value * 8 + static_cast<unsigned long long>(*s - '0');
    return static_cast<long long>(value);
}

long long zv64::HexStrToInt64(const char* s) {
    constexpr unsigned int kLowDigits = 8;
    StringBuffer text(s);
    text.trim2();
    if (text.getSize() <= kLowDigits) return DwordsToInt64(static_cast<unsigned int>(zv_valHex(text.getString())), 0);
    // The last eight digits are the low half, the rest the high: "123456789" gives 0x23456789 and
    // 0x1. The low half is read first, as chopAt then cuts it off.
    unsigned int numHigh = text.getSize() - kLowDigits;
    int low = zv_valHex(text.pCharAt(numHigh));
    text.chopAt(numHigh);
    return DwordsToInt64(static_cast<unsigned int>(low), static_cast<unsigned int>(zv_valHex(text.getString())));
}

void zv_int64_to_str(long long v, char* buf) { zv64::itoa(v, buf, 10); }
