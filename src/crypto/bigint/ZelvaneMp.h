#pragma once

#include <cstdint>

#include "crypto/bigint/mp_int.h"

class DataBuffer;
class StringBuffer;

// Big integers as bytes and as text, and arithmetic whose time depends on the numbers; powers with private exponents
// are Montgomery's. Divisions, inverses and powers are for public numbers only: the library under them leaves copies in
// freed memory.
//
// Results of type bool are false when memory is short or the operation has no result; a result may be one of the
// operands.
class ZelvaneMp {
  public:
    // ---- Bytes, big-endian. What writes appends. ----
    static bool mpint_from_bytes(mp_int& v, const unsigned char* data, int n);
    // The magnitude without leading zeros, so nothing for zero. The second puts a zero in front of a first byte that
    // has its top bit set, the third fills up with zeros to a length that must suffice.
    static bool mpint_to_db(const mp_int& v, DataBuffer& out);
    static bool unsigned_mpint_to_db(const mp_int& v, DataBuffer& out);
    static bool mpint_to_db_fixed(const mp_int& v, unsigned int length, DataBuffer& out);
    // As SSH writes them: a 32-bit length and two's complement. Negative numbers and those above 16,384 bits are
    // refused on reading; `pos` moves past what was read.
    static bool mpint_to_ssh2(const mp_int& v, DataBuffer& out);
    static bool mpint_from_ssh2(mp_int& v, const DataBuffer& in, unsigned int& pos);

    // ---- Text with digits 0-9, A-Z, a-z, +, / in a radix from 2 to 64. 0 means done. ----
    // Appends; nothing for zero.
    static int mpint_to_radix(const mp_int& v, StringBuffer& out, int radix);
    // A "-" at most, then digits up to the first character that is none. Up to radix 36 the case of letters is free.
    static int mpint_from_radix(mp_int& v, const char* text, int radix);

    // ---- 64-bit limbs, least significant first ----
    // The magnitude modulo 2^(64·count).
    static void mpint_to_limbs(const mp_int& v, uint64_t* limbs, int count);
    static bool mpint_from_limbs(mp_int& v, const uint64_t* limbs, int count);

    // ---- Small numbers ----
    static void mp_zero(mp_int& v);
    static bool mp_set_int(mp_int& v, unsigned int value);
    static unsigned int mp_get_int(const mp_int& v);  // the low 32 bits of the magnitude
    static unsigned int mp_mod_i(const mp_int& v, unsigned int divisor);
    static bool mp_add_d(const mp_int& a, unsigned int digit, mp_int& sum);
    static bool mp_div_d(const mp_int& a, unsigned int divisor, mp_int& quotient);
    static bool mp_sub_d(const mp_int& a, unsigned int digit, mp_int& difference);

    // ---- Arithmetic ----
    static int mp_cmp(const mp_int& a, const mp_int& b);  // -1, 0 or 1
    static bool mp_add(const mp_int& a, const mp_int& b, mp_int& sum);
    static bool mp_sub(const mp_int& a, const mp_int& b, mp_int& difference);
    static bool mp_mul(const mp_int& a, const mp_int& b, mp_int& product);
    // Either result may be null.
    static bool mp_div(const mp_int& a, const mp_int& b, mp_int* quotient, mp_int* remainder);
    static bool mp_mod(const mp_int& a, const mp_int& modulus, mp_int& remainder);  // never negative
    // The same for secret numbers that aren't negative: its steps depend on their lengths alone.
    static bool mp_mod_secret(const mp_int& a, const mp_int& modulus, mp_int& remainder);
    static bool mp_shift_right(const mp_int& a, int bits, mp_int& quotient);
    static bool mp_shift_left(const mp_int& a, int bits, mp_int& product);
    static bool mp_gcd(const mp_int& a, const mp_int& b, mp_int& divisor);
    static bool mp_invmod(const mp_int& a, const mp_int& modulus, mp_int& inverse);
    static bool mp_exptmod(const mp_int& base, const mp_int& exponent, const mp_int& modulus, mp_int& power);
};
