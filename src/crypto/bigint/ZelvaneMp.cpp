/*
 * Arithmetic on signed numbers of any length, kept as digits with the lowest first and a separate
 * sign. Some operations make room for the result and hand the numbers to LibTomMath, whose struct
 * has the same layout; others run their own loops over the digits with 128-bit intermediates.
 * Limbs and bytes pass through two routines that repack bits from one width to another, while text
 * is divided or multiplied by chunks of its radix. Failure shows as false, or as −1 for text, and
 * the output may have changed by then.
 */
#include "crypto/bigint/ZelvaneMp.h"

// The library calls its own struct mp_int too.
#define mp_int ltm_int
#include <tommath.h>
#undef mp_int

#include <cstddef>
#include <cstring>

#include "core/base/Wipe.h"
#include "core/buffers/DataBuffer.h"
#include "core/strings/StringBuffer.h"
#include "crypto/bigint/ExponentDigits.h"
#include "crypto/bigint/LimbArray.h"

// in() and result() pass one struct off as the other, so the size, the digit width and the place
// of each field have to agree.
static_assert(MP_DIGIT_BIT == mp_int::kDigitBits && sizeof(mp_digit) == sizeof(uint64_t));
static_assert(sizeof(ltm_int) == sizeof(mp_int) && offsetof(ltm_int, used) == offsetof(mp_int, used) &&
              offsetof(ltm_int, alloc) == offsetof(mp_int, alloc) &&
              offsetof(ltm_int, sign) == offsetof(mp_int, sign) && offsetof(ltm_int, dp) == offsetof(mp_int, dp));

static constexpr int kDigitBits = mp_int::kDigitBits;

// The library reads the first digit of every number, also of zero.
static const ltm_int* in(const mp_int& v) {
    // A number without memory has no digit that could be read, so this constant zero with one
    // digit takes its place.
    static mp_digit zeroDigit = 0;
    static const ltm_int zero = {0, 1, MP_ZPOS, &zeroDigit};
    return v.dp ? reinterpret_cast<const ltm_int*>(&v) : &zero;
}

// Room for the result is made beforehand, so that the library needn't move digits and leave copies of them.
static ltm_int* result(mp_int& v, int digits) {
    // Null when memory runs out, which the callers turn into false.
    return v.reserve(digits < 1 ? 1 : digits) ? reinterpret_cast<ltm_int*>(&v) : nullptr;
}

static int larger(const mp_int& a, const mp_int& b) { return a.used > b.used ? a.used : b.used; }

// ---- Bytes and limbs: numbers in pieces of other widths, the lowest first ----

template <class Piece>
static bool fromPieces(mp_int& v, int count, int width, Piece piece) {
    ZelvaneMp::mp_zero(v);
    // The bits rounded up to whole digits make room for each digit that the loop appends. v has
    // been emptied by now, so the pieces must not come from its own memory.
    if (!v.reserve(static_cast<int>((int64_t{count} * width + kDigitBits - 1) / kDigitBits))) return false;
    unsigned __int128 pending = 0;
    int bits = 0;
    for (int i = 0; i < count; ++i) {
        // Less than one digit is left over between pieces, so even a 64-bit piece fits into the
        // 128 bits.
        pending |= static_cast<unsigned __int128>(piece(i)) << bits;
        for (bits += width; bits >= kDigitBits; bits -= kDigitBits) {
            v.dp[v.used++] = static_cast<uint64_t>(pending) & mp_int::kDigitMask;
            pending >>= kDigitBits;
        }
    }
    if (bits) v.dp[v.used++] = static_cast<uint64_t>(pending);
    v.trim();
    return true;
}

// Its steps depend on the count alone, so that leading zeros of a secret don't show.
template <class Put>
static void toPieces(const mp_int& v, unsigned int count, int width, Put put) {
    unsigned __int128 pending = 0;
    int bits = 0, next = 0;
    for (unsigned int i = 0; i < count; ++i) {
        // Places above the top digit give zeros. Bits beyond `count` pieces are not put out, so
        // `count` has to cover the number.
        for (; bits < width; bits += kDigitBits, ++next) {
            pending |= static_cast<unsigned __int128>(next < v.used ? v.dp[next] : 0) << bits;
        }
        // `put` gets a whole word and has to cut a narrower piece out of it itself, as the cast to
        // a byte does.
        put(i, static_cast<uint64_t>(pending));
        pending >>= width;
        bits -= width;
    }
}

bool ZelvaneMp::mpint_from_limbs(mp_int& v, const uint64_t* limbs, int count) {
    return fromPieces(v, count, 64, [&](int i) { return limbs[i]; });
}

void ZelvaneMp::mpint_to_limbs(const mp_int& v, uint64_t* limbs, int count) {
    toPieces(v, static_cast<unsigned int>(count), 64, [&](unsigned int i, uint64_t limb) { limbs[i] = limb; });
}

bool ZelvaneMp::mpint_from_bytes(mp_int& v, const unsigned char* data, int n) {
    if (n < 0 || (n && !data)) return false;
    // The highest byte comes first in the data, so piece 0 is the last byte.
    return fromPieces(v, n, 8, [&](int i) { return data[n - 1 - i]; });
}

bool ZelvaneMp::mpint_to_db_fixed(const mp_int& v, unsigned int length, DataBuffer& out) {
    // Tested first, since toPieces would drop what doesn't fit. A shorter number gets zero bytes
    // in front.
    if (static_cast<unsigned int>(v.byteLength()) > length) return false;
    unsigned char* p = length ? out.getAppendPtr(length) : nullptr;
    // A length of 0 is a success that appends nothing; here the value can only be zero.
    if (!p) return length == 0;
    out.addToSize(length);
    toPieces(v, length, 8,
             [&](unsigned int i, uint64_t byte) { p[length - 1 - i] = static_cast<unsigned char>(byte); });
    return true;
}

bool ZelvaneMp::mpint_to_db(const mp_int& v, DataBuffer& out) {
    return mpint_to_db_fixed(v, static_cast<unsigned int>(v.byteLength()), out);
}

bool ZelvaneMp::unsigned_mpint_to_db(const mp_int& v, DataBuffer& out) {
    // The extra room leaves the top bit clear, so that the bytes don't read as a negative number:
    // 127 takes 1 byte, but 255 takes 2, 00 FF. Zero has no bytes.
    return mpint_to_db_fixed(v, static_cast<unsigned int>(v.isZero() ? 0 : v.bitLength() / 8 + 1), out);
}

bool ZelvaneMp::mpint_to_ssh2(const mp_int& v, DataBuffer& out) {
    const unsigned int length = v.isZero() ? 0 : static_cast<unsigned int>(v.bitLength()) / 8 + 1;
    // The sign is tested before the length is written, so that nothing is appended for a negative
    // number.
    return !v.isNegative() && out.appendUint32_be(length) && mpint_to_db_fixed(v, length, out);
}

bool ZelvaneMp::mpint_from_ssh2(mp_int& v, const DataBuffer& in, unsigned int& pos) {
    constexpr unsigned int kMostBytes = 16384 / 8;
    unsigned int at = pos, length;
    // The length is compared with what is left, so that a huge one can't overflow a sum. `pos`
    // moves only after everything has succeeded.
    if (!in.parseUint32(at, false, length) || length > in.getSize() - at) return false;
    const unsigned char* p = in.getDataAt2(at);
    // A set top bit marks a negative number in this format, which is refused.
    if (length && (*p & 0x80)) return false;
    // The value may have 2048 bytes; one more is accepted only if it is a leading zero.
    if (length > kMostBytes + 1 || (length == kMostBytes + 1 && *p)) return false;
    if (!mpint_from_bytes(v, p, static_cast<int>(length))) return false;
    pos = at + length;
    return true;
}

// ---- Text ----

static const char kDigits[] = "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz+/";

// As many digits of a radix as fit a word at once.
struct RadixChunk {
    // Stops at the largest power that still fits a digit. With digits of 60 bits, radix 10 gives
    // 10^18 and 18 digits.
    explicit RadixChunk(int radix) : power(static_cast<uint64_t>(radix)) {
        while (power <= mp_int::kDigitMask / static_cast<uint64_t>(radix)) {
            power *= static_cast<uint64_t>(radix);
            ++digits;
        }
    }
    uint64_t power;
    int digits = 1;
};

int ZelvaneMp::mpint_to_radix(const mp_int& v, StringBuffer& out, int radix) {
    if (radix < 2 || radix > 64) return -1;
    // Zero succeeds without any text, not even a "0".
    if (v.isZero()) return 0;
    mp_int rest;
    if (!rest.copyFrom(v)) return -1;
    const auto length = static_cast<unsigned int>(v.bitLength()) + 1;  // enough for radix 2
    DataBuffer text;
    text.m_secure = out.getSecureBuf();
    unsigned char* p = text.getAppendPtr(length + 64);
    if (!p) return -1;
    text.addToSize(length + 64);
    // Division yields the lowest digits first, so the text is written from the end of the buffer
    // backwards.
    unsigned int start = length + 64;

    const RadixChunk chunk(radix);
    while (!rest.isZero()) {
        // Divides `rest` by the chunk's power in place. The remainder stays below that power, so
        // each quotient fits a digit.
        unsigned __int128 remainder = 0;
        for (int i = rest.used - 1; i >= 0; --i) {
            remainder = remainder << kDigitBits | rest.dp[i];
            rest.dp[i] = static_cast<uint64_t>(remainder / chunk.power);
            remainder %= chunk.power;
        }
        rest.trim();
        auto digits = static_cast<uint64_t>(remainder);
        // While `rest` isn't zero, a chunk is written in full with its zeros; the last one stops
        // at its highest digit. With chunks of 18, 5·10^18 + 7 gives 17 zeros and a 7, then a lone
        // 5 in front.
        for (int i = 0; i < chunk.digits && (digits || !rest.isZero()); ++i) {
            p[--start] = static_cast<unsigned char>(kDigits[digits % static_cast<uint64_t>(radix)]);
            digits /= static_cast<uint64_t>(radix);
        }
    }
    if (v.isNegative()) p[--start] = '-';
    return out.appendN(reinterpret_cast<char*>(p) + start, length + 64 - start) ? 0 : -1;
}

static int digitValue(char c, int radix) {
    // Case matters only above radix 36: in radix 16, 'f' becomes 'F' and gives 15, while 'g' gives
    // 16 and is refused.
    if (radix <= 36 && c >= 'a' && c <= 'z') c = static_cast<char>(c - 'a' + 'A');
    // strchr would also find the zero at the end of the string, so that character is kept out.
    const char* at = c ? strchr(kDigits, c) : nullptr;
    return at && at - kDigits < radix ? static_cast<int>(at - kDigits) : -1;
}

int ZelvaneMp::mpint_from_radix(mp_int& v, const char* text, int radix) {
    mp_zero(v);
    if (!text || radix < 2 || radix > 64) return -1;
    const bool negative = *text == '-';
    if (negative) ++text;
    // Reading ends at the first character that is no digit. Without any digit the result is zero,
    // and still a success.
    size_t count = 0;
    while (digitValue(text[count], radix) >= 0) ++count;

    const RadixChunk chunk(radix);
    // A chunk's factor fits a digit, so each chunk lengthens the number by at most one.
    const size_t digits = count / static_cast<size_t>(chunk.digits) + 1;
    if (digits > INT32_MAX / 2 || !v.reserve(static_cast<int>(digits))) return -1;
    while (count) {
        // v becomes v·factor + value. The last chunk may be shorter than the others, so its factor
        // is counted along with its digits.
        uint64_t value = 0, factor = 1;
        for (int i = 0; i < chunk.digits && count; ++i, --count) {
            value = value * static_cast<uint64_t>(radix) + static_cast<uint64_t>(digitValue(*text++, radix));
            factor *= static_cast<uint64_t>(radix);
        }
        unsigned __int128 carry = value;
        for (int i = 0; i < v.used; ++i) {
            carry += static_cast<unsigned __int128>(v.dp[i]) * factor;
            v.dp[i] = static_cast<uint64_t>(carry) & mp_int::kDigitMask;
            carry >>= kDigitBits;
        }
        if (carry) v.dp[v.used++] = static_cast<uint64_t>(carry);
    }
    // A minus sign before zero is dropped.
    v.sign = negative && v.used;
    return 0;
}

// ---- Small numbers ----

void ZelvaneMp::mp_zero(mp_int& v) {
    // Wipes the whole allocation and not just the digits in use, then keeps it for the next value.
    if (v.alloc) wipeMemory(v.dp, static_cast<size_t>(v.alloc) * sizeof *v.dp);
    v.used = v.sign = 0;
}

bool ZelvaneMp::mp_set_int(mp_int& v, unsigned int value) {
    mp_zero(v);
    if (!v.reserve(1)) return false;
    v.dp[0] = value;
    v.used = value != 0;
    return true;
}

// Gives the low 32 bits without the sign; higher ones are lost.
unsigned int ZelvaneMp::mp_get_int(const mp_int& v) { return v.used ? static_cast<unsigned int>(v.dp[0]) : 0; }

unsigned int ZelvaneMp::mp_mod_i(const mp_int& v, unsigned int divisor) {
    if (!divisor) return 0;
    // The remainder takes up to 32 bits, so only half a digit can be appended to it within 64.
    constexpr int kHalf = kDigitBits / 2;  // so that each step fits a word
    uint64_t remainder = 0;
    for (int i = v.used - 1; i >= 0; --i) {
        remainder = (remainder << kHalf | v.dp[i] >> kHalf) % divisor;
        remainder = (remainder << kHalf | (v.dp[i] & ((uint64_t{1} << kHalf) - 1))) % divisor;
    }
    return static_cast<unsigned int>(remainder);
}

bool ZelvaneMp::mp_add_d(const mp_int& a, unsigned int digit, mp_int& sum) {
    ltm_int* r = result(sum, a.used + 1);
    return r && ::mp_add_d(in(a), digit, r) == MP_OKAY;
}

bool ZelvaneMp::mp_sub_d(const mp_int& a, unsigned int digit, mp_int& difference) {
    ltm_int* r = result(difference, a.used + 1);
    return r && ::mp_sub_d(in(a), digit, r) == MP_OKAY;
}

bool ZelvaneMp::mp_div_d(const mp_int& a, unsigned int divisor, mp_int& quotient) {
    // Long division from the top digit down, on a copy in the output; the final remainder is
    // dropped.
    if (!divisor || !quotient.copyFrom(a)) return false;
    unsigned __int128 remainder = 0;
    for (int i = quotient.used - 1; i >= 0; --i) {
        remainder = remainder << kDigitBits | quotient.dp[i];
        quotient.dp[i] = static_cast<uint64_t>(remainder / divisor);
        remainder %= divisor;
    }
    quotient.trim();
    return true;
}

// ---- Arithmetic ----

int ZelvaneMp::mp_cmp(const mp_int& a, const mp_int& b) { return ::mp_cmp(in(a), in(b)); }

bool ZelvaneMp::mp_add(const mp_int& a, const mp_int& b, mp_int& sum) {
    // One digit more than the longer operand has takes the carry.
    ltm_int* r = result(sum, larger(a, b) + 1);
    return r && ::mp_add(in(a), in(b), r) == MP_OKAY;
}

bool ZelvaneMp::mp_sub(const mp_int& a, const mp_int& b, mp_int& difference) {
    ltm_int* r = result(difference, larger(a, b) + 1);
    return r && ::mp_sub(in(a), in(b), r) == MP_OKAY;
}

bool ZelvaneMp::mp_mul(const mp_int& a, const mp_int& b, mp_int& product) {
    // Built apart from the operands and swapped in at the end, so that `product` may be a or b.
    mp_int r;
    if (!r.reserve(a.used + b.used)) return false;
    for (int i = 0; i < a.used; ++i) {
        unsigned __int128 carry = 0;
        for (int j = 0; j < b.used; ++j) {
            carry += static_cast<unsigned __int128>(a.dp[i]) * b.dp[j] + r.dp[i + j];
            r.dp[i + j] = static_cast<uint64_t>(carry) & mp_int::kDigitMask;
            carry >>= kDigitBits;
        }
        // No earlier row has reached this place, so the carry is stored and not added.
        r.dp[i + b.used] = static_cast<uint64_t>(carry);
    }
    r.used = a.used + b.used;
    r.sign = a.sign ^ b.sign;
    r.trim();
    product.swap(r);
    return true;
}

bool ZelvaneMp::mp_div(const mp_int& a, const mp_int& b, mp_int* quotient, mp_int* remainder) {
    // Either output may be null when the caller doesn't need it.
    ltm_int* q = quotient ? result(*quotient, a.used + 2) : nullptr;
    ltm_int* r = remainder ? result(*remainder, a.used + 2) : nullptr;
    if ((quotient && !q) || (remainder && !r)) return false;
    return ::mp_div(in(a), in(b), q, r) == MP_OKAY;
}

bool ZelvaneMp::mp_mod(const mp_int& a, const mp_int& modulus, mp_int& remainder) {
    ltm_int* r = result(remainder, larger(a, modulus) + 2);
    return r && ::mp_mod(in(a), in(modulus), r) == MP_OKAY;
}

// Bit by bit: twice the remainder and the next bit, less the modulus if that leaves something.
bool ZelvaneMp::mp_mod_secret(const mp_int& a, const mp_int& modulus, mp_int& remainder) {
    if (modulus.isZero()) return false;
    const int n = modulus.bitLength() / 64 + 1;  // one more bit than the modulus has
    LimbArray m(n), r(n), less(n);
    if (!m || !r || !less) return false;
    mpint_to_limbs(modulus, m, n);
    // The number of rounds depends on the digits in use, not on their value. r stays below the
    // modulus, so twice r plus a bit needs at most one subtraction. For 13, binary 1101, modulo 5,
    // r runs through 1, 3, 6 − 5 = 1 and 3.
    for (int i = a.used * kDigitBits - 1; i >= 0; --i) {
        uint64_t next = a.dp[i / kDigitBits] >> i % kDigitBits & 1, borrow = 0;
        for (int j = 0; j < n; ++j) {
            const uint64_t doubled = r[j] << 1 | next;
            next = r[j] >> 63;
            r[j] = doubled;
            const unsigned __int128 difference = static_cast<unsigned __int128>(doubled) - m[j] - borrow;
            less[j] = static_cast<uint64_t>(difference);
            borrow = static_cast<uint64_t>(difference >> 64) & 1;
        }
        // A borrow means that the doubled number is below the modulus, so the mask keeps it;
        // otherwise the difference is taken. There is no branch on the outcome.
        const uint64_t keep = opaqueMask(0 - borrow);
        for (int j = 0; j < n; ++j) r[j] = less[j] ^ ((less[j] ^ r[j]) & keep);
    }
    return mpint_from_limbs(remainder, r, n);
}

bool ZelvaneMp::mp_shift_right(const mp_int& a, int bits, mp_int& quotient) {
    ltm_int* r = result(quotient, a.used + 1);
    return r && ::mp_div_2d(in(a), bits, r, nullptr) == MP_OKAY;
}

bool ZelvaneMp::mp_shift_left(const mp_int& a, int bits, mp_int& product) {
    // Room for the whole digits that the shift adds and for the bits that spill over the top one.
    ltm_int* r = result(product, a.used + bits / kDigitBits + 2);
    return r && ::mp_mul_2d(in(a), bits, r) == MP_OKAY;
}

// Halving what is even and subtracting the smaller odd number from the larger one.
bool ZelvaneMp::mp_gcd(const mp_int& a, const mp_int& b, mp_int& divisor) {
    mp_int x, y;
    if (!x.copyFrom(a) || !y.copyFrom(b)) return false;
    x.sign = y.sign = 0;
    // v must not be zero, or no set bit ends the count. −1 stands for a failed shift.
    auto dropZeros = [](mp_int& v) {
        int zeros = 0;
        while (!v.bitAt(zeros)) ++zeros;
        return mp_shift_right(v, zeros, v) ? zeros : -1;
    };
    int common = 0;
    if (!x.isZero() && !y.isZero()) {
        const int zerosX = dropZeros(x), zerosY = dropZeros(y);
        if (zerosX < 0 || zerosY < 0) return false;
        // The factors of two that both share are set aside and put back at the end. For 12 and 18,
        // x is 3, y is 9 and common is 1; y goes 9 − 3 = 6, halved to 3, then 0, which leaves 3,
        // and 3 shifted by 1 is 6.
        common = zerosX < zerosY ? zerosX : zerosY;
        while (!y.isZero()) {
            if (dropZeros(y) < 0) return false;
            if (mp_cmp(x, y) > 0) x.swap(y);
            if (!mp_sub(y, x, y)) return false;
        }
    } else if (x.isZero()) {
        // When one number is zero the other is the divisor; two zeros give zero.
        x.swap(y);
    }
    divisor.swap(x);
    return mp_shift_left(divisor, common, divisor);
}

bool ZelvaneMp::mp_invmod(const mp_int& a, const mp_int& modulus, mp_int& inverse) {
    // False also when there is no inverse, because a and the modulus share a factor.
    ltm_int* r = result(inverse, modulus.used + 2);
    return r && ::mp_invmod(in(a), in(modulus), r) == MP_OKAY;
}

bool ZelvaneMp::mp_exptmod(const mp_int& base, const mp_int& exponent, const mp_int& modulus, mp_int& power) {
    // Enough for the product of two numbers as long as the modulus.
    ltm_int* r = result(power, 2 * modulus.used + 2);
    return r && ::mp_exptmod(in(base), in(exponent), in(modulus), r) == MP_OKAY;
}
