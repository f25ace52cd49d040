/*
 * Turns text into numbers and numbers into text. The readers of terminated strings skip blanks,
 * let readDigits or strtoull do the work and report the distance covered in `used`; the zvParse
 * functions work on a range whose last byte is included, and zvReadIndex builds on them to judge a
 * whole text. Sums are kept in unsigned types, where overflow wraps in a defined way, and become
 * signed only at the end. The writers produce digits from the lowest up and so fill their buffers
 * from the back or turn the digits round.
 */
#include <algorithm>
#include <climits>
#include <cstddef>
#include <cstdlib>

#include "core/strings/chars/CStrings.h"

// ---- Numbers read ----

static bool isDigit(char c) { return c >= '0' && c <= '9'; }

static const char* skipBlanks(const char* s) {
    while (*s == ' ' || *s == '\t') ++s;
    return s;
}

// Moves p past the digits it takes. The terminator is no digit, so it ends the loop before n does.
// "1234" with n = 2 gives 12 and leaves p at "3"; 4294967297 wraps to 1.
static unsigned int readDigits(const char*& p, unsigned int n) {
    unsigned int value = 0;
    for (; n > 0 && isDigit(*p); --n, ++p) value = value * 10 + static_cast<unsigned int>(*p - '0');
    return value;
}

int zv_atoi(const char* s) { return static_cast<int>(zv_strtol(s, nullptr, 10)); }
// With a null s, `end` is left unset.
long long zv_strtol(const char* s, char** end, int base) { return s ? strtoll(s, end, base) : 0; }

int zvIntValue2(const char* s, unsigned int& used) { return zvIntValueN(s, UINT32_MAX, used); }

int zvIntValue(const char* s) {
    unsigned int used;
    return zvIntValue2(s, used);
}

unsigned int zvUIntValue2(const char* s, unsigned int& used) {
    used = 0;
    if (!s) return 0;
    const char* p = skipBlanks(s);
    if (*p == '+') ++p;
    unsigned int value = readDigits(p, UINT32_MAX);
    used = static_cast<unsigned int>(p - s);
    return value;
}

unsigned int zvUIntValue(const char* s) {
    unsigned int used;
    return zvUIntValue2(s, used);
}

int zvIntValueN(const char* s, unsigned int n, unsigned int& used) {
    used = 0;
    if (!s) return 0;
    const char* p = skipBlanks(s);
    bool negative = *p == '-';
    if (*p == '-' || *p == '+') ++p;
    unsigned int value = readDigits(p, n);
    used = static_cast<unsigned int>(p - s);
    // Negating as unsigned also covers the smallest int, whose magnitude 2147483648 has no
    // positive int. For "  -42x" the result is -42 and `used` is 5, blanks and sign included.
    return static_cast<int>(negative ? 0 - value : value);
}

unsigned int zvUIntValueN(const char* s, unsigned int n, unsigned int& used) {
    used = 0;
    if (!s) return 0;
    const char* p = skipBlanks(s);
    unsigned int value = readDigits(p, n);
    used = static_cast<unsigned int>(p - s);
    return value;
}

static int readWithBase(const char* s, int base, unsigned int& used) {
    used = 0;
    if (!s) return 0;
    char* end;
    // Cutting 64 bits to 32 makes "FFFFFFFF" in base 16 into -1. Without a digit strtoull sets end
    // to s, so `used` becomes 0.
    int value = static_cast<int>(strtoull(s, &end, base));
    used = static_cast<unsigned int>(end - s);
    return value;
}

int zv_valHex2(const char* s, unsigned int& used) { return readWithBase(s, 16, used); }

int zv_valHex(const char* s) {
    unsigned int used;
    return zv_valHex2(s, used);
}

int zv_valHexN2(const char* s, unsigned int n, unsigned int& used) {
    used = 0;
    if (!s) return 0;
    const char* field = skipBlanks(s);
    size_t width = strnlen(field, n < 8 ? n : 8);
    // Eight digits and a terminator. The copy keeps strtoull from reading on into the next field:
    // "1A2B" with n = 2 gives 26, not 6699.
    char digits[9] = {};
    memcpy(digits, field, width);
    used = static_cast<unsigned int>(field - s + static_cast<ptrdiff_t>(width));
    return zv_valHex(digits);
}

int zv_valHexN(const char* s, unsigned int n) {
    unsigned int used;
    return zv_valHexN2(s, n, used);
}

int zv_valOctal2(const char* s, unsigned int& used) { return readWithBase(s, 8, used); }

int zv_valOctal(const char* s) {
    unsigned int used;
    return zv_valOctal2(s, used);
}

// Blanks and zero bytes pass at any place, and a zero byte doesn't end the check, so n bytes must
// be readable.
bool _validOctal(const char* s, int n) {
    if (!s) return false;
    for (int i = 0; i < n; ++i) {
        if ((s[i] < '0' || s[i] > '7') && s[i] != ' ' && s[i] != 0) return false;
    }
    return true;
}

static const char* skipWhite(const char* p, const char* last) {
    while (p <= last && (*p == ' ' || *p == '\t' || *p == '\r' || *p == '\n')) ++p;
    return p;
}

const char* zvParseDecimalUInt32(const char* p, const char* last, unsigned int& value) {
    value = 0;
    if (!p || !last) return nullptr;
    p = skipWhite(p, last);
    if (p > last || !isDigit(*p)) return nullptr;
    // The bound is tested before the byte is read, as nothing behind `last` may be touched.
    for (; p <= last && isDigit(*p); ++p) value = value * 10 + static_cast<unsigned int>(*p - '0');
    return p;
}

const char* zvParseDecimalInt64(const char* p, const char* last, long long& value) {
    value = 0;
    if (!p || !last) return nullptr;
    p = skipWhite(p, last);
    if (p > last) return nullptr;
    bool negative = *p == '-';
    bool hasSign = negative || *p == '+';
    if (hasSign ? p == last : !isDigit(*p)) return nullptr;
    if (hasSign) ++p;
    // Unsigned, so that the magnitude of the smallest 64-bit number, 9223372036854775808, fits
    // before it is negated.
    unsigned long long sum = 0;
    for (; p <= last && isDigit(*p); ++p) sum = sum * 10 + static_cast<unsigned int>(*p - '0');
    value = static_cast<long long>(negative ? 0 - sum : sum);
    return p;
}

// Without a number index stays as it was; with something else behind the number, as in "12x", it
// is set although the answer is false.
bool zvReadIndex(const char* text, const char* end, int& index) {
    constexpr ptrdiff_t kMaxDigits = 18;  // that fit in 64 bits
    long long value;
    // An empty text has no last byte, so it is sorted out before end - 1 is formed. `value` is
    // then unset, but the next line returns before it is read.
    const char* p = text == end ? nullptr : zvParseDecimalInt64(text, end - 1, value);
    if (!p) return false;
    const char* digits = p;
    while (digits != text && isDigit(digits[-1])) --digits;
    const bool isNegative = digits != text && digits[-1] == '-';
    // Longer runs of digits may have wrapped around in the parser, so their value is replaced by
    // the limit on the side of the sign. Shorter ones, such as 99999999999, are still exact and
    // are cut to 2147483647 by the clamp.
    if (p - digits > kMaxDigits) value = isNegative ? INT_MIN : INT_MAX;
    index = static_cast<int>(std::clamp<long long>(value, INT_MIN, INT_MAX));
    return skipWhite(p, end - 1) == end;
}

static unsigned int hexDigit(char c) {
    if (c >= 'a' && c <= 'f') return static_cast<unsigned int>(c - 'a' + 10);
    return static_cast<unsigned int>(c > '9' ? c - 'A' + 10 : c - '0');
}

// Writes (n + 1) / 2 bytes: "ABC" becomes 0A BC. It answers true on each path, also when there is
// nothing to convert.
bool zv_hexStringToBinary(const char* hex, unsigned int n, unsigned char* out) {
    if (!hex || !*hex || !out || n == 0) return true;
    if (n % 2) {
        *out++ = static_cast<unsigned char>(hexDigit(*hex++));
        --n;
    }
    for (; n > 0; n -= 2, hex += 2) *out++ = static_cast<unsigned char>(hexDigit(hex[0]) << 4 | hexDigit(hex[1]));
    return true;
}

// ---- Numbers written ----

unsigned int zv_int_to_str(int v, char* buf) {
    if (!buf) return 0;
    if (v >= 0) return zv_uint32_to_str(static_cast<unsigned int>(v), buf);
    *buf = '-';
    // Negated as unsigned because -v would overflow for the smallest int. Its text, "-2147483648",
    // takes 11 characters and the terminator.
    return 1 + zv_uint32_to_str(0 - static_cast<unsigned int>(v), buf + 1);
}

unsigned int zv_uint32_to_str(unsigned int v, char* buf) {
    if (!buf) return 0;
    // Enough for 4294967295. The digits arrive lowest first and are turned round below; the do
    // loop runs once even for 0, which gives "0".
    char digits[10];
    unsigned int n = 0;
    do {
        digits[n++] = static_cast<char>('0' + v % 10);
        v /= 10;
    } while (v);
    for (unsigned int i = 0; i < n; ++i) buf[i] = digits[n - 1 - i];
    buf[n] = 0;
    return n;
}

static constexpr char kLower[] = "0123456789abcdef";
static constexpr char kUpper[] = "0123456789ABCDEF";

// Fills from the back and writes digits + 1 bytes. Small values get leading zeros, and higher
// digits that don't fit are dropped: 0x1234 with 2 digits gives "34".
static void writeHex(unsigned int v, int digits, const char* alphabet, char* buf) {
    if (!buf) return;
    buf[digits] = 0;
    for (; digits > 0; v >>= 4) buf[--digits] = alphabet[v & 15];
}

// 1 for 0, 2 for 0x1F and 8 at most, so zv_x and zv_X need up to 9 bytes.
static int hexWidth(unsigned int v) {
    int digits = 1;
    while (v >>= 4) ++digits;
    return digits;
}

void zv_02x(unsigned int v, char* buf) { writeHex(v, 2, kLower, buf); }
void zv_02X(unsigned int v, char* buf) { writeHex(v, 2, kUpper, buf); }
void zv_04x(unsigned int v, char* buf) { writeHex(v, 4, kLower, buf); }
void zv_04X(unsigned int v, char* buf) { writeHex(v, 4, kUpper, buf); }
void zv_08x(unsigned int v, char* buf) { writeHex(v, 8, kLower, buf); }
void zv_08X(unsigned int v, char* buf) { writeHex(v, 8, kUpper, buf); }
void zv_x(unsigned int v, char* buf) { writeHex(v, hexWidth(v), kLower, buf); }
void zv_X(unsigned int v, char* buf) { writeHex(v, hexWidth(v), kUpper, buf); }

void zv_0o(unsigned int v, int minDigits, char* buf) {
    if (!buf) return;
    // 32 bits take 11 octal digits. Capping the padding there keeps the text within 12 bytes
    // whatever minDigits is; 8 with minDigits 4 gives "0010".
    constexpr int kMostDigits = 11;
    int digits = 1;
    for (unsigned int rest = v >> 3; rest; rest >>= 3) ++digits;
    if (digits < minDigits) digits = minDigits < kMostDigits ? minDigits : kMostDigits;
    buf[digits] = 0;
    for (; digits > 0; v >>= 3) buf[--digits] = static_cast<char>('0' + (v & 7));
}
