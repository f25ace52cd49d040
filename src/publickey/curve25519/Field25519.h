#pragma once

#include <cstdint>

#include "publickey/ec/EcLimbs.h"

// Numbers modulo 2^255 − 19, in four 64-bit limbs, least significant first. Any number below 2^256 stands for its
// remainder; only toBytes makes it the least one. As with EcField, the steps are the same for all numbers, and results
// may overwrite operands.
typedef uint64_t Number25519[4];

struct Field25519 {
    void (*mul)(uint64_t* r, const uint64_t* a, const uint64_t* b);
    void (*sqr)(uint64_t* r, const uint64_t* a);

    // The fastest that this processor can run.
    static const Field25519& get();

    void invert(uint64_t* r, const uint64_t* a) const;      // 0 gives 0
    void power(uint64_t* r, const uint64_t* a) const;       // a^((p − 5)/8), the core of a square root
    static void fromBytes(uint64_t* r, const uint8_t* in);  // 32 bytes, least significant first; the top bit is dropped
    static void toBytes(uint8_t* out, const uint64_t* a);
    static bool isZero(const uint64_t* a);
};

// 2^256 is 38: what leaves at the top comes back as that at the bottom, once more if it should wrap again.
EC_INLINE void add25519(uint64_t* r, const uint64_t* a, const uint64_t* b) {
    uint64_t s[4];
    unsigned char carry = 0;
    EC_UNROLL for (int i = 0; i < 4; i++) s[i] = ecAddLimb(a[i], b[i], carry);
    uint64_t wrapped = 38 * (uint64_t)carry;
    carry = 0;
    s[0] = ecAddLimb(s[0], wrapped, carry);
    EC_UNROLL for (int i = 1; i < 4; i++) s[i] = ecAddLimb(s[i], 0, carry);
    s[0] += 38 * (uint64_t)carry;
    EC_UNROLL for (int i = 0; i < 4; i++) r[i] = s[i];
}

EC_INLINE void sub25519(uint64_t* r, const uint64_t* a, const uint64_t* b) {
    uint64_t d[4];
    unsigned char borrow = 0;
    EC_UNROLL for (int i = 0; i < 4; i++) d[i] = ecSubLimb(a[i], b[i], borrow);
    uint64_t wrapped = 38 * (uint64_t)borrow;
    borrow = 0;
    d[0] = ecSubLimb(d[0], wrapped, borrow);
    EC_UNROLL for (int i = 1; i < 4; i++) d[i] = ecSubLimb(d[i], 0, borrow);
    d[0] -= 38 * (uint64_t)borrow;
    EC_UNROLL for (int i = 0; i < 4; i++) r[i] = d[i];
}

// The number five limbs long.
EC_INLINE void fold25519(uint64_t* r, const uint64_t* a, uint64_t top) {
    unsigned char carry = 0;
    r[0] = ecAddLimb(a[0], 38 * top, carry);
    EC_UNROLL for (int i = 1; i < 4; i++) r[i] = ecAddLimb(a[i], 0, carry);
    r[0] += 38 * (uint64_t)carry;
}

// r = a·k + b for a small k.
EC_INLINE void scale25519(uint64_t* r, const uint64_t* a, uint64_t k, const uint64_t* b) {
    uint64_t s[4];
    EcWide c = 0;
    EC_UNROLL for (int i = 0; i < 4; i++) {
        c += (EcWide)a[i] * k + b[i];
        s[i] = (uint64_t)c;
        c >>= 64;
    }
    fold25519(r, s, (uint64_t)c);
}
