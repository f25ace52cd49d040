#pragma once

#include <cstdint>

// Sums and selections of numbers of N 64-bit limbs, written out by the compiler: what the products (EcField) and the
// point formulas (EcPoints) are made of. Carries and masks instead of branches throughout.

typedef unsigned __int128 EcWide;

#define EC_UNROLL _Pragma("GCC unroll 18")
#define EC_INLINE static inline __attribute__((always_inline))

// r = a − m when top·2^(64·N) + a is m or more, else a.
template <int N>
EC_INLINE void ecReduceOnce(uint64_t* r, const uint64_t* a, uint64_t top, const uint64_t* m) {
    uint64_t less[N], borrow = 0;
    EC_UNROLL for (int i = 0; i < N; i++) {
        EcWide d = (EcWide)a[i] - m[i] - borrow;
        less[i] = (uint64_t)d;
        borrow = (uint64_t)(d >> 64) & 1;
    }
    uint64_t keep = 0 - (uint64_t)(top < borrow);
    EC_UNROLL for (int i = 0; i < N; i++) r[i] = (a[i] & keep) | (less[i] & ~keep);
}

template <int N>
EC_INLINE void ecAdd(uint64_t* r, const uint64_t* a, const uint64_t* b, const uint64_t* m) {
    uint64_t sum[N];
    EcWide c = 0;
    EC_UNROLL for (int i = 0; i < N; i++) {
        c += (EcWide)a[i] + b[i];
        sum[i] = (uint64_t)c;
        c >>= 64;
    }
    ecReduceOnce<N>(r, sum, (uint64_t)c, m);
}

template <int N>
EC_INLINE void ecSub(uint64_t* r, const uint64_t* a, const uint64_t* b, const uint64_t* m) {
    uint64_t borrow = 0, difference[N];
    EC_UNROLL for (int i = 0; i < N; i++) {
        EcWide d = (EcWide)a[i] - b[i] - borrow;
        difference[i] = (uint64_t)d;
        borrow = (uint64_t)(d >> 64) & 1;
    }
    uint64_t mask = 0 - borrow;
    EcWide c = 0;
    EC_UNROLL for (int i = 0; i < N; i++) {
        c += (EcWide)difference[i] + (m[i] & mask);
        r[i] = (uint64_t)c;
        c >>= 64;
    }
}

// r = a/2: an odd a becomes even by adding m.
template <int N>
EC_INLINE void ecHalf(uint64_t* r, const uint64_t* a, const uint64_t* m) {
    uint64_t mask = 0 - (a[0] & 1), sum[N + 1];
    EcWide c = 0;
    EC_UNROLL for (int i = 0; i < N; i++) {
        c += (EcWide)a[i] + (m[i] & mask);
        sum[i] = (uint64_t)c;
        c >>= 64;
    }
    sum[N] = (uint64_t)c;
    EC_UNROLL for (int i = 0; i < N; i++) r[i] = sum[i] >> 1 | sum[i + 1] << 63;
}

// All ones when the number is 0, else 0.
template <int N>
EC_INLINE uint64_t ecIsZero(const uint64_t* a) {
    uint64_t any = 0;
    EC_UNROLL for (int i = 0; i < N; i++) any |= a[i];
    return ((any | (0 - any)) >> 63) - 1;
}

// Replaces r by a where the mask is all ones.
template <int N>
EC_INLINE void ecReplace(uint64_t* r, const uint64_t* a, uint64_t mask) {
    EC_UNROLL for (int i = 0; i < N; i++) r[i] = (a[i] & mask) | (r[i] & ~mask);
}

template <int N>
EC_INLINE void ecCopy(uint64_t* r, const uint64_t* a) {
    EC_UNROLL for (int i = 0; i < N; i++) r[i] = a[i];
}
