// Base32, base58, Ascii85 and base 43.
#include <algorithm>
#include <cstring>

#include "core/buffers/DataBuffer.h"
#include "core/codings/ContentCoding.h"
#include "core/codings/Numerals.h"
#include "core/log/LogBase.h"
#include "core/strings/StringBuffer.h"

// ---- Base32 ----

static constexpr char kBase32[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZ234567";

// The sum is taken in 64 bits because n + 4 and the product with 8 can pass 32 bits; a size too
// big for the result is capped at UINT32_MAX. Whole groups are counted: 6 bytes need (6 + 4) / 5 =
// 2 groups, so 16 characters.
unsigned int ContentCoding::computeBase32Size(unsigned int n) {
    return static_cast<unsigned int>(std::min<uint64_t>((uint64_t{n} + 4) / 5 * 8, UINT32_MAX));
}

bool ContentCoding::encodeBase32_noCrLf(const void* data, unsigned int n, StringBuffer& out) {
    if (!data || n == 0) return true;
    if (!out.expectNumBytes(computeBase32Size(n))) return false;
    const unsigned char* in = static_cast<const unsigned char*>(data);
    // Room for fifty groups. Each round adds 8 characters, so `used` meets 400 exactly and the
    // test for equality below can't be stepped over.
    char block[400];
    unsigned int used = 0;
    while (n) {
        const unsigned int count = std::min(n, 5u);
        uint64_t bits = 0;
        for (unsigned int i = 0; i < 5; i++) bits = bits << 8 | (i < count ? in[i] : 0);
        // Bits rounded up to digits: 1 byte needs 12 / 5 = 2, and 4 bytes need 36 / 5 = 7. The
        // byte FF gives 11111 and 11100, values 31 and 28, so "74======".
        const unsigned int digits = (8 * count + 4) / 5;
        for (unsigned int i = 0; i < 8; i++) block[used++] = i < digits ? kBase32[bits >> (35 - 5 * i) & 31] : '=';
        in += count;
        n -= count;
        if (used == sizeof block) {
            if (!out.appendN(block, used)) return false;
            used = 0;
        }
    }
    return out.appendN(block, used);
}

static int base32Value(char c) {
    if (c >= 'A' && c <= 'Z') return c - 'A';
    if (c >= 'a' && c <= 'z') return c - 'a';
    // Padding has a value so that it keeps its place in a group; its zero bits are cut off by the
    // length worked out in decodeBase32.
    if (c == '=') return 0;
    return c >= '2' && c <= '7' ? c - '2' + 26 : -1;
}

bool ContentCoding::decodeBase32(const char* text, DataBuffer& out) {
    if (!text) return true;
    while (*text) {
        char group[8];
        unsigned int count = 0;
        for (; *text && count < 8; text++) {
            // Foreign characters, line breaks among them, are passed over and don't count towards
            // the eight.
            if (base32Value(*text) >= 0) group[count++] = *text;
        }
        std::fill(group + count, group + 8, '=');
        // No digit in front means the end of the data. This also catches a group left empty
        // because just foreign characters remained.
        if (group[0] == '=') break;

        uint64_t bits = 0;
        for (char c : group) bits = bits << 5 | static_cast<unsigned int>(base32Value(c));
        // The place of the first padding tells the bytes: 2 digits hold 1, 4 hold 2, 5 hold 3 and
        // 7 hold 4. "74======" has "=" at index 2, so one byte is taken from the top of the 40
        // bits: FF.
        const unsigned int length = group[7] != '='   ? 5
                                    : group[5] != '=' ? 4
                                    : group[4] != '=' ? 3
                                    : group[2] != '=' ? 2
                                                      : 1;
        for (unsigned int i = 0; i < length; i++) {
            if (!out.appendChar(static_cast<unsigned char>(bits >> (32 - 8 * i)))) return false;
        }
    }
    return true;
}

// ---- Base58 ----
// One big number behind the leading zero bytes, each of which is a "1".

static constexpr char kBase58[] = "123456789ABCDEFGHJKLMNPQRSTUVWXYZabcdefghijkmnopqrstuvwxyz";

bool ContentCoding::encodeBase58(const void* data, unsigned int n, StringBuffer& out) {
    if (!data || n == 0) return true;
    const unsigned char* in = static_cast<const unsigned char*>(data);
    // Zero bytes in front don't change the value of a number, so they are written apart or they
    // would be lost. 00 00 3A becomes "11" and then 58 as "21".
    for (; n && *in == 0; in++, n--) {
        if (!out.appendChar(kBase58[0])) return false;
    }
    return bytesToNumeral(in, n, kBase58, out);
}

bool ContentCoding::decodeBase58(const char* text, DataBuffer& out, LogBase& log) {
    if (!text) return true;
    // The whole text is checked before anything is appended, so a foreign character leaves `out`
    // as it was. Error 1 stands for a byte with its top bit set, error 2 for other characters.
    const size_t length = strspn(text, kBase58);
    if (text[length]) return failWith(log, text[length] & 0x80 ? "base58 decode error 1" : "base58 decode error 2");
    const size_t zeros = strspn(text, "1");
    return length <= UINT32_MAX && out.appendCharN(0, static_cast<unsigned int>(zeros)) &&
           numeralToBytes(text + zeros, length - zeros, kBase58, out);
}

// ---- Ascii85 ----

bool ContentCoding::encodeAscii85(const void* data, unsigned int n, StringBuffer& out) {
    if (!data || n == 0) return true;
    const unsigned char* in = static_cast<const unsigned char*>(data);
    char block[256];
    unsigned int used = 0;
    while (n) {
        const unsigned int count = std::min(n, 4u);
        uint32_t value = 0;
        for (unsigned int i = 0; i < 4; i++) value = value << 8 | (i < count ? in[i] : 0);
        // The short form is for four real zero bytes. A shorter last group of zeros is written
        // out, since its number of digits tells its length: one zero byte gives "!!".
        if (value == 0 && count == 4) {
            block[used++] = 'z';
        } else {
            char digits[5];
            for (int k = 4; k >= 0; k--, value /= 85) digits[k] = static_cast<char>('!' + value % 85);
            // A group of `count` bytes is settled by its first count + 1 digits. The single byte
            // 4D is padded to 4D000000, whose digits begin with 24 and 63: "9`".
            memcpy(block + used, digits, count + 1);
            used += count + 1;
        }
        in += count;
        n -= count;
        // Leaves room for the five digits that the next round may add.
        if (used > sizeof block - 5) {
            if (!out.appendN(block, used)) return false;
            used = 0;
        }
    }
    return out.appendN(block, used);
}

static bool isBlank(char c) { return c == ' ' || c == '\t' || c == '\r' || c == '\n'; }

// Where the data ends: at "~>" or the end of the text. Null when a character is foreign.
static const char* ascii85End(const char* p, const char* end) {
    // The check runs over all the data before the first group is decoded. "z" lies above "u" and
    // is let through here; whether it stands between groups is seen by the caller.
    for (; p < end; p++) {
        if (*p == '~') return p + 1 < end && p[1] == '>' ? p : nullptr;
        if (!isBlank(*p) && (*p < '!' || *p > 'u') && *p != 'z') return nullptr;
    }
    return end;
}

// Only the last group has less than five digits. It stands for one byte less than it has digits.
static bool decodeAscii85Group(const char* group, unsigned int digits, DataBuffer& out, LogBase& log) {
    // Five digits reach 85^5 - 1, which is more than 32 bits hold. Missing digits count as 84, the
    // highest, so that the bytes kept aren't too low: "9`" gives 1292118999, whose top byte is 4D
    // again.
    uint64_t value = 0;
    for (unsigned int i = 0; i < 5; i++) value = value * 85 + (i < digits ? group[i] - '!' : 84);
    if (value > UINT32_MAX) {
        // True when the value would still fit with a last digit of 0. "s8W-!" is exactly
        // UINT32_MAX, so raising its last digit is such a case.
        const bool byLastDigit = value - value % 85 <= UINT32_MAX;
        StringBuffer error(digits < 5 ? "Invalid ascii85 input in final chunk: " : "Invalid ascii85 input: ");
        error.append(byLastDigit ? "integer overflow.." : "integer overflow.");
        return failWith(log, error.getString());
    }
    if (!out.appendUint32_be(static_cast<unsigned int>(value))) return false;
    // Takes back the bytes that came from the padding: three of four for 2 digits, none for 5.
    out.shorten(5 - digits);
    return true;
}

bool ContentCoding::decodeAscii85(const StringBuffer& text, DataBuffer& out, LogBase& log) {
    const char* p = text.getString();
    const char* end = p + text.getSize();
    while (p < end && isBlank(*p)) p++;
    if (end - p >= 2 && p[0] == '<' && p[1] == '~') p += 2;
    end = ascii85End(p, end);
    if (!end) return failWith(log, "Invalid ascii85 input: char not in ascii85 alphabet.");

    char group[5];
    unsigned int digits = 0;
    for (; p < end; p++) {
        if (isBlank(*p)) continue;
        if (*p != 'z') {
            group[digits++] = *p;
            if (digits < 5) continue;
            if (!decodeAscii85Group(group, digits, out, log)) return false;
            digits = 0;
        } else if (digits) {
            // "z" stands for a whole group and can't be part of another. Groups decoded before it
            // stay in `out`.
            return failWith(log, "Invalid ascii85 input: char not in ascii85 alphabet.");
        } else if (!out.appendCharN(0, 4)) {
            return false;
        }
    }
    // One digit left over can't tell a byte and is dropped without an error.
    return digits < 2 || decodeAscii85Group(group, digits, out, log);
}

// ---- Base 43 ----

static constexpr char kBase43[] = "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZ(),-./=";

bool ContentCoding::encodeEda(const void* data, unsigned int n, StringBuffer& out) {
    const unsigned char* in = static_cast<const unsigned char*>(data);
    if (!in) return true;
    char block[256];
    unsigned int used = 0;
    for (; n >= 2; in += 2, n -= 2) {
        const unsigned int value = in[0] << 8 | in[1];
        // The highest digit comes first; 1849 is 43 * 43. FF FF is 65535 = 35 * 1849 + 19 * 43 +
        // 3, so "ZJ3".
        block[used++] = kBase43[value / 1849];
        block[used++] = kBase43[value % 1849 / 43];
        block[used++] = kBase43[value % 43];
        // Also keeps room for the two characters of an odd last byte after the loop.
        if (used > sizeof block - 3) {
            if (!out.appendN(block, used)) return false;
            used = 0;
        }
    }
    if (n) {
        block[used++] = kBase43[*in / 43];
        block[used++] = kBase43[*in % 43];
    }
    return out.appendN(block, used);
}

// Characters outside the alphabet have values too: 0 between "(" and "Z", else that of "(".
static unsigned int base43Value(char c) {
    // The range check also keeps a zero character from strchr, which would find the end of the
    // alphabet and answer 43.
    if (c < '(' || c > 'Z') return 36;
    const char* digit = strchr(kBase43, c);
    return digit ? static_cast<unsigned int>(digit - kBase43) : 0;
}

bool ContentCoding::decodeEda(const char* text, unsigned int n, DataBuffer& out) {
    if (!text) return true;
    for (; n >= 3; text += 3, n -= 3) {
        const unsigned int value = base43Value(text[0]) * 1849 + base43Value(text[1]) * 43 + base43Value(text[2]);
        if (!out.appendUint16_be(value)) return false;
    }
    // Two characters left over are the odd last byte; a single one is dropped.
    return n < 2 || out.appendChar(static_cast<unsigned char>(base43Value(text[0]) * 43 + base43Value(text[1])));
}
