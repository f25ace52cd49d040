#pragma once

#include <cstdint>

// Sums and selections of numbers of N 64-bit limbs, written out by the compiler: what the products (EcField) and the
// point formulas (EcPoints) are made of. Carries and masks instead of branches throughout.

#if defined(__x86_64__)
#include <x86intrin.h>
#endif

typedef unsigned __int128 EcWide;

#define EC_UNROLL _Pragma("GCC unroll 18")
#define EC_INLINE static inline __attribute__((always_inline))

// Hides where a mask comes from, so that the compiler can't turn a selection by it into a branch.
EC_INLINE uint64_t ecOpaque(uint64_t mask) {
    asm("" : "+r"(mask));
    return mask;
}

// a + b + carry and a − b − borrow for one limb; the carry is 0 or 1.
EC_INLINE uint64_t ecAddLimb(uint64_t a, uint64_t b, unsigned char& carry) {
#if defined(__x86_64__)
    unsigned long long r;
    carry = _addcarry_u64(carry, a, b, &r);
    return r;
#else
    EcWide r = (EcWide)a + b + carry;
    carry = (unsigned char)(r >> 64);
    return (uint64_t)r;
#endif
}

EC_INLINE uint64_t ecSubLimb(uint64_t a, uint64_t b, unsigned char& borrow) {
#if defined(__x86_64__)
    unsigned long long r;
    borrow = _subborrow_u64(borrow, a, b, &r);
    return r;
#else
    EcWide r = (EcWide)a - b - borrow;
    borrow = (unsigned char)(r >> 64) & 1;
    return (uint64_t)r;
#endif
}

// r = a − m when top·2^(64·N) + a is m or more, else a. top is 0 or 1.
template <int N>
EC_INLINE void ecReduceOnce(uint64_t* r, const uint64_t* a, uint64_t top, const uint64_t* m) {
    uint64_t less[N];
    unsigned char borrow = 0;
    EC_UNROLL for (int i = 0; i < N; i++) less[i] = ecSubLimb(a[i], m[i], borrow);
    ecSubLimb(top, 0, borrow);
    uint64_t keep = ecOpaque(0 - (uint64_t)borrow);
    EC_UNROLL for (int i = 0; i < N; i++) r[i] = less[i] ^ ((less[i] ^ a[i]) & keep);
}

template <int N>
EC_INLINE void ecAdd(uint64_t* r, const uint64_t* a, const uint64_t* b, const uint64_t* m) {
    uint64_t sum[N];
    unsigned char carry = 0;
    EC_UNROLL for (int i = 0; i < N; i++) sum[i] = ecAddLimb(a[i], b[i], carry);
    ecReduceOnce<N>(r, sum, carry, m);
}

template <int N>
EC_INLINE void ecSub(uint64_t* r, const uint64_t* a, const uint64_t* b, const uint64_t* m) {
    uint64_t difference[N];
    unsigned char borrow = 0, carry = 0;
    EC_UNROLL for (int i = 0; i < N; i++) difference[i] = ecSubLimb(a[i], b[i], borrow);
    uint64_t mask = ecOpaque(0 - (uint64_t)borrow);
    EC_UNROLL for (int i = 0; i < N; i++) r[i] = ecAddLimb(difference[i], m[i] & mask, carry);
}

// r = a/2: an odd a becomes even by adding m.
template <int N>
EC_INLINE void ecHalf(uint64_t* r, const uint64_t* a, const uint64_t* m) {
    uint64_t mask = ecOpaque(0 - (a[0] & 1)), sum[N + 1];
    unsigned char carry = 0;
    EC_UNROLL for (int i = 0; i < N; i++) sum[i] = ecAddLimb(a[i], m[i] & mask, carry);
    sum[N] = carry;
    EC_UNROLL for (int i = 0; i < N; i++) r[i] = sum[i] >> 1 | sum[i + 1] << 63;
}

// All ones when the number is 0, else 0.
template <int N>
EC_INLINE uint64_t ecIsZero(const uint64_t* a) {
    uint64_t any = 0;
    EC_UNROLL for (int i = 0; i < N; i++) any |= a[i];
    return ((any | (0 - any)) >> 63) - 1;
}

template <int N>
EC_INLINE uint64_t ecEqual(const uint64_t* a, const uint64_t* b) {
    uint64_t any = 0;
    EC_UNROLL for (int i = 0; i < N; i++) any |= a[i] ^ b[i];
    return ((any | (0 - any)) >> 63) - 1;
}

// Replaces r by a where the mask is all ones.
template <int N>
EC_INLINE void ecReplace(uint64_t* r, const uint64_t* a, uint64_t mask) {
    mask = ecOpaque(mask);
    EC_UNROLL for (int i = 0; i < N; i++) r[i] ^= (r[i] ^ a[i]) & mask;
}

template <int N>
EC_INLINE void ecCopy(uint64_t* r, const uint64_t* a) {
    EC_UNROLL for (int i = 0; i < N; i++) r[i] = a[i];
}

// t[0 … N−1] += a·b; the result is the limb above them.
template <int N>
EC_INLINE uint64_t ecAddProduct(uint64_t* t, const uint64_t* a, uint64_t b) {
    uint64_t carry = 0;
    EC_UNROLL for (int i = 0; i < N; i++) {
        EcWide x = (EcWide)a[i] * b + t[i] + carry;
        t[i] = (uint64_t)x;
        carry = (uint64_t)(x >> 64);
    }
    return carry;
}

template <int N>
EC_INLINE void ecProduct(uint64_t* t, const uint64_t* a, const uint64_t* b) {
    EC_UNROLL for (int i = 0; i < N; i++) t[i] = 0;
    EC_UNROLL for (int i = 0; i < N; i++) t[i + N] = ecAddProduct<N>(t + i, a, b[i]);
}

// The products of different limbs once, then doubled, then the squares.
template <int N>
EC_INLINE void ecSquare(uint64_t* t, const uint64_t* a) {
    EC_UNROLL for (int i = 0; i < 2 * N; i++) t[i] = 0;
    EC_UNROLL for (int i = 0; i < N - 1; i++) {
        uint64_t carry = 0;
        EC_UNROLL for (int j = i + 1; j < N; j++) {
            EcWide x = (EcWide)a[i] * a[j] + t[i + j] + carry;
            t[i + j] = (uint64_t)x;
            carry = (uint64_t)(x >> 64);
        }
        t[i + N] = carry;
    }
    uint64_t carry = 0, shifted = 0;
    EC_UNROLL for (int i = 0; i < N; i++) {
        EcWide s = (EcWide)a[i] * a[i];
        uint64_t low = t[2 * i] << 1 | shifted, high = t[2 * i + 1] << 1 | t[2 * i] >> 63;
        shifted = t[2 * i + 1] >> 63;
        EcWide x = (EcWide)low + (uint64_t)s + carry;
        t[2 * i] = (uint64_t)x;
        x = (EcWide)high + (uint64_t)(s >> 64) + (uint64_t)(x >> 64);
        t[2 * i + 1] = (uint64_t)x;
        carry = (uint64_t)(x >> 64);
    }
}
