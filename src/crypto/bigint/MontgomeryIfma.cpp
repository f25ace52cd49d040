/*
 * Computes a^e modulo m on numbers cut into 52-bit digits, with Montgomery products that divide by
 * 2^(52·digits). An entry point checks the processor, picks how many vectors hold the digits and
 * calls the template made for that number. The template turns limbs into digits, brings the base
 * into the new form, multiplies in place, goes back and takes off the modulus once if needed.
 * False means that there is no complete result. Memory that the vectors load from and store to
 * must be aligned to 64 bytes.
 */
#include "crypto/bigint/Montgomery.h"

// Powers on processors that multiply 52-bit digits in vectors of eight (AVX-512 IFMA): two moduli side by side, so that
// the steps of one fill the waits of the other.

#if defined(__x86_64__)

// The vectors that some intrinsics begin with are undefined on purpose.
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wuninitialized"
#ifndef __clang__
#pragma GCC diagnostic ignored "-Wmaybe-uninitialized"
#endif
#include <immintrin.h>
#pragma GCC diagnostic pop

#include <cstring>
#include <initializer_list>

#include "core/platform/CpuFeatures.h"
#include "crypto/bigint/ExponentDigits.h"
#include "crypto/bigint/ZelvaneMp.h"

// Lets the marked functions use these instructions whatever the build targets, so they may run
// only after the CpuFeatures check in the two entry points.
#define IFMA __attribute__((target("avx512f,avx512ifma,avx512vl,avx512dq,bmi2")))

typedef unsigned __int128 Wide;
static constexpr int kBits = 52;
static constexpr uint64_t kMask = (uint64_t{1} << kBits) - 1;

// r = a·b / 2^(52·digits) modulo each modulus, up to once the modulus too large. Operands may be as large, since two
// more bits than the modulus has are counted as digits.
//
// The lowest digit is kept apart in full, since the next factor for the modulus depends on it: the vectors' own lowest
// digit is what was added to it from outside, until it is shifted out.
template <int V, int S>
IFMA static void multiply(uint64_t* const* r, const uint64_t* const* a, const uint64_t* const* b,
                          const uint64_t* const* modulus, const uint64_t* negInverse, int digits) {
    const __m512i zero = _mm512_setzero_si512();
    __m512i sum[S][V];
    uint64_t lowest[S];
#pragma GCC unroll 2
    for (int s = 0; s < S; ++s) {
        lowest[s] = 0;
#pragma GCC unroll 10
        for (int v = 0; v < V; ++v) sum[s][v] = zero;
    }
    for (int i = 0; i < digits; ++i) {
#pragma GCC unroll 2
        for (int s = 0; s < S; ++s) {
            const uint64_t *x = a[s], *m = modulus[s];
            Wide low = static_cast<Wide>(x[0]) * b[s][i] + lowest[s];
            // The factor makes low + m[0]·factor divisible by 2^52. Only 52 bits of it count, so
            // the inverse kept for 64-bit limbs serves as it is.
            const uint64_t factor = static_cast<uint64_t>(low) * negInverse[s] & kMask;
            low += static_cast<Wide>(m[0]) * factor;
            const __m512i digit = _mm512_set1_epi64(static_cast<long long>(b[s][i])),
                          clearing = _mm512_set1_epi64(static_cast<long long>(factor));
#pragma GCC unroll 10
            // A lane gathers four parts below 2^52 in each of at most 80 rounds, less than 2^61 in
            // all, so carries can wait until after the loop.
            for (int v = 0; v < V; ++v)
                sum[s][v] = _mm512_madd52lo_epu64(sum[s][v], _mm512_load_si512(x + 8 * v), digit);
#pragma GCC unroll 10
            for (int v = 0; v < V; ++v)
                sum[s][v] = _mm512_madd52lo_epu64(sum[s][v], _mm512_load_si512(m + 8 * v), clearing);
#pragma GCC unroll 10
            // Divides by 2^52: each digit moves down one lane. High halves belong one digit
            // higher, so after this move they can be added to their own lanes.
            for (int v = 0; v < V; ++v) sum[s][v] = _mm512_alignr_epi64(v + 1 < V ? sum[s][v + 1] : zero, sum[s][v], 1);
            // Has to be read before the high halves are added, since `low` already contains those
            // of digit 0. What lane 0 gathers afterwards is not used: the next shift drops it, or
            // `lowest` replaces it at the end.
            lowest[s] = static_cast<uint64_t>(low >> kBits) +
                        static_cast<uint64_t>(_mm_cvtsi128_si64(_mm512_castsi512_si128(sum[s][0])));
#pragma GCC unroll 10
            for (int v = 0; v < V; ++v)
                sum[s][v] = _mm512_madd52hi_epu64(sum[s][v], _mm512_load_si512(x + 8 * v), digit);
#pragma GCC unroll 10
            for (int v = 0; v < V; ++v)
                sum[s][v] = _mm512_madd52hi_epu64(sum[s][v], _mm512_load_si512(m + 8 * v), clearing);
        }
    }

    // Carries: first those of several bits, each to the digit above; then single ones, which run through full digits.
    const __m512i mask = _mm512_set1_epi64(kMask);
#pragma GCC unroll 2
    for (int s = 0; s < S; ++s) {
        sum[s][0] = _mm512_mask_set1_epi64(sum[s][0], 1, static_cast<long long>(lowest[s]));
        __m512i below = zero;
        unsigned int carry = 0;
#pragma GCC unroll 10
        for (int v = 0; v < V; ++v) {
            const __m512i high = _mm512_srli_epi64(sum[s][v], kBits);
            const __m512i x = _mm512_add_epi64(_mm512_and_si512(sum[s][v], mask), _mm512_alignr_epi64(high, below, 7));
            below = high;
            // A digit is below 2^53 now, so it passes on at most a one. Adding the bit masks lets
            // that run through full digits: with over = 0001 and full = 0110, chain is 2 + 6 =
            // 1000, and chain ^ full = 1110 marks the three digits that get one more.
            const unsigned int over = _mm512_cmpgt_epu64_mask(x, mask), full = _mm512_cmpeq_epu64_mask(x, mask);
            const unsigned int chain = 2 * over + carry + full;
            carry = chain >> 8;
            // Subtracting 2^52 − 1 equals adding 1 once the result is cut to 52 bits.
            const __m512i one = _mm512_mask_sub_epi64(x, static_cast<__mmask8>(chain ^ full), x, mask);
            // Results are stored only after a and b have been read to the end, so r may be one of
            // them.
            _mm512_store_si512(r[s] + 8 * v, _mm512_and_si512(one, mask));
        }
    }
}

// entry = table[digit]: all entries are read, and one is kept.
template <int V>
IFMA static void lookUp(uint64_t* entry, const uint64_t* table, uint64_t digit) {
    __m512i sum[V];
#pragma GCC unroll 10
    for (int v = 0; v < V; ++v) sum[v] = _mm512_setzero_si512();
    for (int e = 0; e < kExponentEntries; ++e) {
        const __m512i mask = _mm512_set1_epi64(static_cast<long long>(equalMask(digit, static_cast<uint64_t>(e))));
#pragma GCC unroll 10
        for (int v = 0; v < V; ++v)
            sum[v] = _mm512_or_si512(sum[v], _mm512_and_si512(mask, _mm512_load_si512(table + (e * V + v) * 8)));
    }
#pragma GCC unroll 10
    for (int v = 0; v < V; ++v) _mm512_store_si512(entry + 8 * v, sum[v]);
}

// The numbers that one or two powers work with.
struct Workspace {
    static constexpr int kNumbers = 5 + kExponentEntries;

    // The memory must hold powers · wordsEach · kNumbers words. wordsEach has to be a multiple of
    // 8, so that each number keeps the alignment of the first.
    Workspace(uint64_t* memory, int powers, int wordsEach) : words(wordsEach) {
        for (uint64_t** numbers : {modulus, one, base, result, entry}) {
            for (int s = 0; s < powers; ++s, memory += words) numbers[s] = memory;
        }
        for (int s = 0; s < powers; ++s, memory += words * kExponentEntries) table[s] = memory;
    }

    int words;
    uint64_t *modulus[2], *one[2], *base[2], *result[2], *entry[2], *table[2];
    uint64_t negInverse[2];
};

// In the form of these digits, a·2^(52·digits).
template <int V, int S>
static void raise(Workspace& w, const Montgomery::Power* powers, int exponentBits, int digits) {
    auto product = [&](uint64_t* const* r, const uint64_t* const* a, const uint64_t* const* b) {
        multiply<V, S>(r, a, b, w.modulus, w.negInverse, digits);
    };
    const size_t size = static_cast<size_t>(w.words) * sizeof(uint64_t);
    for (int s = 0; s < S; ++s) memcpy(w.table[s], w.one[s], size);
    for (int e = 1; e < kExponentEntries; ++e) {
        uint64_t *next[S], *last[S];
        for (int s = 0; s < S; ++s) {
            next[s] = w.table[s] + e * w.words;
            last[s] = next[s] - w.words;
        }
        product(next, last, w.base);
    }
    const int top = exponentDigits(exponentBits) - 1;
    for (int s = 0; s < S; ++s) memcpy(w.result[s], w.one[s], size);
    // Each digit below the highest first costs kExponentWindow squarings; at the highest the
    // result is still 1. A zero digit multiplies by table[0] all the same, so the number of
    // products follows from exponentBits alone.
    for (int i = top; i >= 0; --i) {
        for (int j = 0; j < kExponentWindow && i < top; ++j) product(w.result, w.result, w.result);
        for (int s = 0; s < S; ++s)
            lookUp<V>(w.entry[s], w.table[s], exponentDigit(powers[s].exponent, exponentBits, i));
        product(w.result, w.result, w.entry);
    }
}

// Digit i begins at bit 52·i and may span two limbs: digit 1 is the top 12 bits of limb 0 and the
// low 40 of limb 1. Up to shift 12 one limb holds all of it.
static void toDigits(uint64_t* digits, int count, const uint64_t* limbs, int n) {
    for (int i = 0; i < count; ++i) {
        const int at = kBits * i / 64, shift = kBits * i % 64;
        uint64_t digit = at < n ? limbs[at] >> shift : 0;
        if (shift > 64 - kBits && at + 1 < n) digit |= limbs[at + 1] << (64 - shift);
        digits[i] = digit & kMask;
    }
}

static void fromDigits(uint64_t* limbs, int n, const uint64_t* digits, int count) {
    Wide pending = 0;
    int bits = 0, next = 0;
    for (int i = 0; i < n; ++i) {
        // At most 63 + 52 bits are pending, which fits Wide.
        for (; bits < 64; bits += kBits, ++next) pending |= static_cast<Wide>(next < count ? digits[next] : 0) << bits;
        limbs[i] = static_cast<uint64_t>(pending);
        pending >>= 64;
        bits -= 64;
    }
}

template <int V, int S>
bool Montgomery::raiseByIfma(const Power* powers, int exponentBits, int digits) {
    // Both powers need moduli of this many limbs, since one digit count serves both.
    const int n = powers[0].modulus->limbs();
    LimbArray memory(S * 8 * V * Workspace::kNumbers), x(n + 1);
    if (!memory || !x) return false;
    Workspace w(memory, S, 8 * V);
    for (int s = 0; s < S; ++s) {
        Montgomery& m = *powers[s].modulus;
        w.negInverse[s] = m.m_negInverse;
        toDigits(w.modulus[s], digits, m.modulus(), n);
        // Multiplied by what is 1 in the form of these digits, a number changes from its own form to this one.
        memcpy(x, m.one(), static_cast<size_t>(n) * sizeof *x);
        // Doubling takes one() from 2^(64·n) to 2^(52·digits) modulo m, for 16 limbs 1040 − 1024 =
        // 16 times.
        m.doubleTimes(x, kBits * digits - 64 * n);
        toDigits(w.one[s], digits, x, n);
        m.mul(x, x, powers[s].base);
        toDigits(w.base[s], digits, x, n);
    }
    raise<V, S>(w, powers, exponentBits, digits);
    // The table no longer needs w.one, so it can take the modulus's own form of 1. The product
    // then divides by 2^(52·digits) and leaves the power in that form.
    for (int s = 0; s < S; ++s) toDigits(w.one[s], digits, powers[s].modulus->one(), n);  // and back
    multiply<V, S>(w.result, w.result, w.one, w.modulus, w.negInverse, digits);
    for (int s = 0; s < S; ++s) {
        fromDigits(x, n + 1, w.result[s], digits);
        powers[s].modulus->reduceOnce(powers[s].result, x, x[n]);
    }
    return true;
}

// a·2^(52·digits), from which a plain number gets into the form of these digits, is a public modulus's remainder here.
template <int V>
bool Montgomery::publicRaiseByIfma(uint64_t* r, const uint64_t* a, const mp_int& exponent, int digits) const {
    mp_int modulus, enter;
    LimbArray memory(5 * 8 * V), limbs(m_limbs + 1);
    // `enter` becomes 2^(2·52·digits) modulo m, so that one product with it leaves
    // a·2^(52·digits).
    if (!memory || !limbs || !ZelvaneMp::mpint_from_limbs(modulus, this->modulus(), m_limbs) ||
        !ZelvaneMp::mp_set_int(enter, 1) || !ZelvaneMp::mp_shift_left(enter, 2 * kBits * digits, enter) ||
        !ZelvaneMp::mp_mod(enter, modulus, enter))
        return false;
    uint64_t *m = memory, *x = m + 8 * V, *base = x + 8 * V, *one = base + 8 * V, *into = one + 8 * V;
    auto product = [&](uint64_t* result, const uint64_t* b) {
        multiply<V, 1>(&result, &result, &b, &m, &m_negInverse, digits);
    };
    toDigits(m, digits, this->modulus(), m_limbs);
    ZelvaneMp::mpint_to_limbs(enter, limbs, m_limbs);
    toDigits(into, digits, limbs, m_limbs);
    toDigits(base, digits, a, m_limbs);
    one[0] = 1;
    product(base, into);
    memcpy(x, base, 8 * V * sizeof *x);
    // x = base stands for the top bit, so the loop starts below it. For exponent 5, binary 101, x
    // becomes a², then a⁴ and a⁵. The time taken depends on the exponent's bits.
    for (int i = exponent.bitLength() - 2; i >= 0; --i) {
        product(x, x);
        if (exponent.bitAt(i)) product(x, base);
    }
    // A product with plain 1 only divides by 2^(52·digits), which leaves the inner form.
    product(x, one);
    fromDigits(limbs, m_limbs + 1, x, digits);
    reduceOnce(r, limbs, limbs[m_limbs]);
    return true;
}

// Rounds up: 16 limbs and the two extra bits are 1026 bits, so 20 digits. With 4·m inside
// 2^(52·digits), a product of numbers below 2·m is below 2·m again.
static int digitsFor(int limbs) { return (64 * limbs + 2 + kBits - 1) / kBits; }

bool Montgomery::publicPowerByIfma(uint64_t* r, const uint64_t* a, const mp_int& exponent) const {
    const int digits = digitsFor(m_limbs);
    // An exponent of 0 has no top bit to start from.
    if (!CpuFeatures::get().ifma || exponent.isZero()) return false;
    // The lanes must hold all digits: 16 limbs need 20 of 24, 32 need 40 of 40, 48 need 60 of 64,
    // and 64 need 79 of 80.
    if (m_limbs <= 16) return publicRaiseByIfma<3>(r, a, exponent, digits);
    if (m_limbs <= 32) return publicRaiseByIfma<5>(r, a, exponent, digits);
    if (m_limbs <= 48) return publicRaiseByIfma<8>(r, a, exponent, digits);
    return m_limbs <= 64 && publicRaiseByIfma<10>(r, a, exponent, digits);
}

bool Montgomery::powerByIfma(const Power* powers, int count, int exponentBits) {
    const int limbs = powers[0].modulus->limbs(), digits = digitsFor(limbs);
    if (!CpuFeatures::get().ifma) return false;
    if (count == 2) {
        if (limbs <= 16) return raiseByIfma<3, 2>(powers, exponentBits, digits);
        if (limbs <= 24) return raiseByIfma<4, 2>(powers, exponentBits, digits);
        if (limbs <= 32) return raiseByIfma<5, 2>(powers, exponentBits, digits);
        // If the second power fails, the first result has already been written.
        return powerByIfma(powers, 1, exponentBits) && powerByIfma(powers + 1, 1, exponentBits);
    }
    if (limbs <= 16) return raiseByIfma<3, 1>(powers, exponentBits, digits);
    if (limbs <= 32) return raiseByIfma<5, 1>(powers, exponentBits, digits);
    if (limbs <= 48) return raiseByIfma<8, 1>(powers, exponentBits, digits);
    return limbs <= 64 && raiseByIfma<10, 1>(powers, exponentBits, digits);
}

#else
bool Montgomery::powerByIfma(const Power*, int, int) { return false; }
bool Montgomery::publicPowerByIfma(uint64_t*, const uint64_t*, const mp_int&) const { return false; }
#endif
