/*
 * Converts object identifiers between dotted text and base-128 octets, seven bits to an octet,
 * with the high bit set on all but the last octet of a number. Towards octets, findArc isolates
 * the digits and appendNumber writes them; back, oidOctetsToText cuts the octets into numbers for
 * appendArcs. Numbers that may not fit 64 bits take a detour through mp_int. Both directions treat
 * the first two arcs as one number.
 */
#include "asn1/OidText.h"

#include <cstdint>
#include <cstring>

#include "core/buffers/DataBuffer.h"
#include "core/strings/StringBuffer.h"
#include "crypto/bigint/ZelvaneMp.h"

// 511 octets carry 3577 bits, which fill 56 limbs of 64 bits; one more is spare.
static constexpr int kMostLimbs = (kMostOidOctets * 7 + 63) / 64 + 1;
static constexpr int kMostDigits = 1076;  // of a number that fills all the octets

// ---- Text to octets ----

static bool isBlank(char c) { return c == ' ' || c == '\t'; }

// The digits of an arc, past blanks and a plus sign.
static bool findArc(const char*& p, const char*& digits, int& count) {
    while (isBlank(*p)) ++p;
    if (*p == '+') ++p;
    while (*p == '0' && p[1] >= '0' && p[1] <= '9') ++p;
    digits = p;
    while (*p >= '0' && *p <= '9') ++p;
    // The cap keeps the cast to int in range, yet stays above kMostDigits, so that appendNumber
    // still refuses the number.
    count = p - digits > kMostDigits + 1 ? kMostDigits + 1 : static_cast<int>(p - digits);
    return count > 0;
}

static bool appendNumber(const char* digits, int count, unsigned int add, DataBuffer& out) {
    constexpr int kAlwaysFits = 18;
    uint64_t limbs[kMostLimbs] = {};
    int bits;
    // Even 18 nines plus an add of at most 80 stay below 2^64.
    if (count <= kAlwaysFits) {
        for (int i = 0; i < count; ++i) limbs[0] = limbs[0] * 10 + static_cast<uint64_t>(digits[i] - '0');
        limbs[0] += add;
        // Zero counts as one bit, so that it still gets an octet.
        bits = limbs[0] ? 64 - __builtin_clzll(limbs[0]) : 1;
    } else {
        mp_int number;
        if (count > kMostDigits || ZelvaneMp::mpint_from_radix(number, digits, 10) != 0 ||
            !ZelvaneMp::mp_add_d(number, add, number))
            return false;
        ZelvaneMp::mpint_to_limbs(number, limbs, kMostLimbs);
        bits = number.isZero() ? 1 : number.bitLength();
    }
    // 840 has 10 bits and so two groups: 6 goes out as 0x86, then 72 as 0x48.
    for (int i = (bits - 1) / 7; i >= 0; --i) {
        const int at = 7 * i / 64, shift = 7 * i % 64;
        uint64_t group = limbs[at] >> shift;
        // A group can straddle two limbs: for i = 9, one bit is in limb 0 and six are in limb 1.
        if (shift > 57) group |= limbs[at + 1] << (64 - shift);
        if (!out.appendChar(static_cast<unsigned char>((group & 0x7F) | (i ? 0x80 : 0)))) return false;
    }
    return true;
}

bool oidTextToOctets(const char* text, DataBuffer& out) {
    if (!text) return false;
    DataBuffer octets;
    const char* digits;
    int count;
    while (isBlank(*text) || *text == '\r' || *text == '\n') ++text;
    // At most nine digits keep first from overflowing below.
    if (!findArc(text, digits, count) || *text != '.' || count > 9) return false;
    unsigned int first = 0;
    for (int i = 0; i < count; ++i) first = first * 10 + static_cast<unsigned int>(digits[i] - '0');
    if (first > 2) return false;

    for (unsigned int add = 40 * first;; add = 0) {
        ++text;  // the dot
        if (!findArc(text, digits, count) || !appendNumber(digits, count, add, octets) ||
            octets.getSize() > kMostOidOctets)
            return false;
        while (isBlank(*text)) ++text;
        if (*text != '.') break;
    }
    while (isBlank(*text) || *text == '\r' || *text == '\n') ++text;
    // Below 0 and 1 the second arc ends at 39: a larger one would be read as that of another root.
    const bool isInRoot = first == 2 || octets.firstByte() < 40 * (first + 1);
    // By isInRoot, 1.39 gives 79 and passes, while 1.40 gives 80 and is refused. A number of
    // several octets begins with more than 0x80 and fails under roots 0 and 1 as well.
    return *text == 0 && isInRoot && out.append(octets);
}

// ---- Octets to text ----

static bool appendLongArc(const unsigned char* octets, unsigned int n, unsigned int less, StringBuffer& out) {
    uint64_t limbs[kMostLimbs] = {};
    for (unsigned int i = 0; i < n; ++i) {
        const uint64_t group = octets[n - 1 - i] & 0x7F;
        const unsigned int at = 7 * i / 64, shift = 7 * i % 64;
        limbs[at] |= group << shift;
        if (shift > 57) limbs[at + 1] |= group >> (64 - shift);
    }
    mp_int number;
    return ZelvaneMp::mpint_from_limbs(number, limbs, kMostLimbs) && ZelvaneMp::mp_sub_d(number, less, number) &&
           ZelvaneMp::mpint_to_radix(number, out, 10) == 0;
}

static bool appendArcs(const unsigned char* octets, unsigned int n, bool isFirst, StringBuffer& out) {
    constexpr unsigned int kAlwaysFits = 9;
    while (n > 1 && *octets == 0x80) ++octets, --n;
    uint64_t value = 0;
    // Nine groups make 63 bits, which also fit the signed value of appendInt64.
    for (unsigned int i = 0; i < n && i < kAlwaysFits; ++i) value = value << 7 | (octets[i] & 0x7F);
    unsigned int less = 0;
    if (isFirst) {
        // The first two arcs are one number, 40 times the first plus the second. Only below 2 may the second pass 39.
        const unsigned int root = n > 1 || value >= 80 ? 2 : static_cast<unsigned int>(value / 40);
        // 0x2A is 42: root 1, 40 to take off, arc 2. 0x88 0x37 is 1079: root 2, 80 to take off,
        // arc 999.
        less = 40 * root;
        if (!out.appendChar2(static_cast<char>('0' + root), '.')) return false;
    }
    if (n > kAlwaysFits) return appendLongArc(octets, n, less, out);
    return out.appendInt64(static_cast<long long>(value - less));
}

bool oidOctetsToText(const unsigned char* octets, unsigned int n, bool relative, StringBuffer& out) {
    if (n > kMostOidOctets) return false;
    bool isFirst = true;
    unsigned int start = 0;
    for (unsigned int i = 0; i < n; ++i) {
        if (octets[i] & 0x80) continue;
        if (!isFirst && !out.appendChar('.')) return false;
        if (!appendArcs(octets + start, i + 1 - start, isFirst && !relative, out)) return false;
        isFirst = false;
        start = i + 1;
    }
    // False without a single finished number, as for no octets at all.
    return !isFirst;
}
