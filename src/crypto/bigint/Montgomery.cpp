/*
 * Computes products, squares and powers modulo an odd number by Montgomery's method. A product is
 * built in the scratch space m_product out of rows that m_addRow adds up, then reduce divides it
 * by 2^(64·limbs) and brings it below the modulus. The constructor has to succeed first, since it
 * derives the constants reduce relies on. Plain numbers pass through enter, are worked on with mul
 * and sqr, and come back through leave. Powers try the IFMA routines first and fall back to the
 * loops here.
 */
#include "crypto/bigint/Montgomery.h"

#if defined(__x86_64__)
#include <x86intrin.h>
#endif

#include <cstring>

#include "core/platform/CpuFeatures.h"
#include "crypto/bigint/ExponentDigits.h"
#include "crypto/bigint/ZelvaneMp.h"

// Wide enough for a product of two limbs plus two more limbs: (2^64 − 1)² + 2·(2^64 − 1) is
// exactly 2^128 − 1.
typedef unsigned __int128 Wide;

static inline uint64_t subLimb(uint64_t a, uint64_t b, unsigned char& borrow) {
#if defined(__x86_64__)
    unsigned long long r;
    borrow = _subborrow_u64(borrow, a, b, &r);
    return r;
#else
    // A difference below zero wraps around, so its upper half is all ones and the lowest bit of
    // that is the new borrow.
    const Wide d = static_cast<Wide>(a) - b - borrow;
    borrow = static_cast<unsigned char>(d >> 64) & 1;
    return static_cast<uint64_t>(d);
#endif
}

// ---- t[0 … n−1] += a·b + carry; the result is the limb above them. n is a multiple of 8. ----

static uint64_t addRowPortable(uint64_t* t, const uint64_t* a, int n, uint64_t b, uint64_t carry) {
    for (int i = 0; i < n; i += 8) {
#pragma GCC unroll 8
        for (int j = i; j < i + 8; ++j) {
            const Wide x = static_cast<Wide>(a[j]) * b + t[j] + carry;
            t[j] = static_cast<uint64_t>(x);
            carry = static_cast<uint64_t>(x >> 64);
        }
    }
    return carry;
}

#if defined(__x86_64__)
// mulx leaves the flags alone, and adcx and adox carry in two separate chains: one adds the upper half of the product
// before, the other what t holds.
#define ROW_STEP(offset, above, next)                                                   \
    "mulx " #offset "(%[a]), %%rax, " next "\n\tadcx " above ", %%rax\n\tadox " #offset \
    "(%[t]), %%rax\n\tmov %%rax, " #offset "(%[t])\n\t"

static uint64_t addRowAdx(uint64_t* t, const uint64_t* a, int n, uint64_t b, uint64_t carry) {
    for (int i = 0; i < n; i += 8) {
        // The xor clears both carry flags. %[carry] and r9 take turns at holding the upper half of
        // the last product. At the end 0 is loaded with mov, which leaves the flags as they are,
        // and both chains are added to the carry; they have to end here because the loop's own
        // arithmetic changes the flags.
        asm volatile("xor %%eax, %%eax\n\t"                                             //
                     ROW_STEP(0, "%[carry]", "%%r9") ROW_STEP(8, "%%r9", "%[carry]")    //
                     ROW_STEP(16, "%[carry]", "%%r9") ROW_STEP(24, "%%r9", "%[carry]")  //
                     ROW_STEP(32, "%[carry]", "%%r9") ROW_STEP(40, "%%r9", "%[carry]")  //
                     ROW_STEP(48, "%[carry]", "%%r9") ROW_STEP(56, "%%r9", "%[carry]")  //
                     "mov $0, %%eax\n\tadcx %%rax, %[carry]\n\tadox %%rax, %[carry]"
                     : [carry] "+&r"(carry)
                     : [t] "r"(t + i), [a] "r"(a + i), "d"(b)
                     : "rax", "r9", "cc", "memory");
    }
    return carry;
}
#endif

// ---- Setting up ----

// r = a less the modulus, when a with that limb above it isn't below the modulus; else a.
void Montgomery::reduceOnce(uint64_t* r, const uint64_t* a, uint64_t above) const {
    unsigned char borrow = 0;
    // This pass keeps just the borrow and drops the differences, so r may be the same array as a.
    for (int i = 0; i < m_limbs; ++i) subLimb(a[i], modulus()[i], borrow);
    subLimb(above, 0, borrow);
    // A borrow left after the limb above means that the number is below the modulus: the mask is
    // then 0, and the second pass subtracts nothing. Without a borrow it is all ones.
    const uint64_t subtract = opaqueMask(static_cast<uint64_t>(borrow) - 1);
    borrow = 0;
    for (int i = 0; i < m_limbs; ++i) r[i] = subLimb(a[i], modulus()[i] & subtract, borrow);
}

// Needs a below the modulus: the double is then below twice the modulus, and one subtraction is
// enough. The bit shifted out at the top goes to reduceOnce as the limb above.
void Montgomery::doubleTimes(uint64_t* a, int times) const {
    for (; times > 0; --times) {
        uint64_t carry = 0;
        for (int i = 0; i < m_limbs; ++i) {
            const uint64_t next = a[i] >> 63;
            a[i] = a[i] << 1 | carry;
            carry = next;
        }
        reduceOnce(a, a, carry);
    }
}

// limbsFor gives multiples of 8, such as 32 limbs for 2048 bits and 24 for 1025. A larger minLimbs
// must be a multiple of 8 as well, because rows are processed eight limbs at a time.
static int limbsOf(const mp_int& modulus, int minLimbs) {
    const int limbs = Montgomery::limbsFor(modulus.bitLength());
    return limbs > minLimbs ? limbs : minLimbs;
}

Montgomery::Montgomery(const mp_int& modulus, int minLimbs)
    : m_limbs(limbsOf(modulus, minLimbs)), m_addRow(addRowPortable), m_memory(5 * m_limbs) {
#if defined(__x86_64__)
    if (CpuFeatures::get().adx && CpuFeatures::get().bmi2) m_addRow = addRowAdx;
#endif
    const int bits = modulus.bitLength();
    // Returning here leaves m_ready false and m_toInner and m_product unset, so no product may be
    // asked for.
    if (!m_memory || !modulus.isOdd() || bits < 2) return;
    uint64_t *m = m_memory, *one = m + m_limbs;
    m_toInner = one + m_limbs;
    m_product = m_toInner + m_limbs;
    ZelvaneMp::mpint_to_limbs(modulus, m, m_limbs);

    // Newton's method: each step doubles the correct bits, of which m itself has three.
    uint64_t inverse = m[0];
    // Five steps take the correct bits from 3 to 6, 12, 24, 48 and 96, more than the 64 of a limb.
    for (int i = 0; i < 5; ++i) inverse *= 2 - m[0] * inverse;
    m_negInverse = 0 - inverse;

    // 2^bits less the modulus is below the modulus; doubling leads to one = 2^(64·limbs).
    unsigned char borrow = 0;
    // When bits is 64·limbs, no limb matches and 2^bits counts as 0; the last borrow is dropped,
    // which gives the same difference. For the modulus 13, of 4 bits, this starts with 16 − 13 =
    // 3.
    for (int i = 0; i < m_limbs; ++i) one[i] = subLimb(i == bits / 64 ? uint64_t{1} << bits % 64 : 0, m[i], borrow);
    doubleTimes(one, 64 * m_limbs - bits);
    m_ready = true;
}

// ---- Products ----

void Montgomery::enter(uint64_t* r, const uint64_t* a) {
    if (!m_canEnter) {
        // 2^(64·limbs) in the inner form: 2^(limbs/4) there, then eight squares.
        memcpy(m_toInner, one(), static_cast<size_t>(m_limbs) * sizeof *r);
        // With 32 limbs, 8 doublings make 2^8, and eight squares raise that to 2^(8·256) = 2^2048,
        // which is 2^(64·32).
        doubleTimes(m_toInner, m_limbs / 4);
        for (int i = 0; i < 8; ++i) sqr(m_toInner, m_toInner);
        m_canEnter = true;
    }
    // The factor is below the modulus, so the product stays within the bound of reduce even when a
    // isn't below the modulus.
    mul(r, a, m_toInner);
}

// t has twice the limbs, and is below modulus·2^(64·limbs).
void Montgomery::reduce(uint64_t* r, uint64_t* t) const {
    uint64_t above = 0;
    for (int i = 0; i < m_limbs; ++i) {
        // The multiple of the modulus is chosen so that t[i] becomes 0. After all rounds the lower
        // half is zero, and the upper half is the quotient by 2^(64·limbs). It is below twice the
        // modulus, so one subtraction finishes it.
        const uint64_t carry = m_addRow(t + i, modulus(), m_limbs, t[i] * m_negInverse, 0);
        const Wide x = static_cast<Wide>(t[i + m_limbs]) + carry + above;
        t[i + m_limbs] = static_cast<uint64_t>(x);
        above = static_cast<uint64_t>(x >> 64);
    }
    reduceOnce(r, t + m_limbs, above);
}

void Montgomery::mul(uint64_t* r, const uint64_t* a, const uint64_t* b) {
    uint64_t* t = m_product;
    // Clearing the lower half is enough: each row stores its top limb in the upper half before the
    // next row reads it. r is written in reduce alone, after a and b have been read.
    memset(t, 0, static_cast<size_t>(m_limbs) * sizeof *t);
    for (int i = 0; i < m_limbs; ++i) t[i + m_limbs] = m_addRow(t + i, a, m_limbs, b[i], 0);
    reduce(r, t);
}

// The products of different limbs once, then doubled while the squares are added.
void Montgomery::sqr(uint64_t* r, const uint64_t* a) {
    uint64_t* t = m_product;
    const int n = m_limbs;
    memset(t, 0, static_cast<size_t>(n) * sizeof *t);
    for (int block = 0; block < n; block += 8) {
        const int rest = block + 8;  // from there on, whole rows
#pragma GCC unroll 8
        for (int i = 0; i < 8; ++i) {
            uint64_t carry = 0;
#pragma GCC unroll 8
            for (int j = i + 1; j < 8; ++j) {
                uint64_t& limb = t[2 * block + i + j];
                const Wide x = static_cast<Wide>(a[block + j]) * a[block + i] + limb + carry;
                limb = static_cast<uint64_t>(x);
                carry = static_cast<uint64_t>(x >> 64);
            }
            // The small triangle above handles pairs within the block, this row the limbs behind
            // it. With 16 limbs, that is 8 limbs in the first block and none in the second, where
            // the carry just comes back.
            t[block + i + n] = m_addRow(t + block + i + rest, a + rest, n - rest, a[block + i], carry);
        }
    }
    uint64_t carry = 0, shifted = 0;
    for (int i = 0; i < n; ++i) {
        const Wide square = static_cast<Wide>(a[i]) * a[i];
        // Both limbs are read before they are overwritten below, and shifted takes the top bit on
        // to the next pair. Nothing is left over at the end, since the square fits in 2n limbs.
        const uint64_t low = t[2 * i] << 1 | shifted, high = t[2 * i + 1] << 1 | t[2 * i] >> 63;
        shifted = t[2 * i + 1] >> 63;
        Wide x = static_cast<Wide>(low) + static_cast<uint64_t>(square) + carry;
        t[2 * i] = static_cast<uint64_t>(x);
        x = static_cast<Wide>(high) + static_cast<uint64_t>(square >> 64) + static_cast<uint64_t>(x >> 64);
        t[2 * i + 1] = static_cast<uint64_t>(x);
        carry = static_cast<uint64_t>(x >> 64);
    }
    reduce(r, t);
}

// The sum always fits, as (2^k − 1)² + 2^k − 1 is below 2^(2k). Unlike in mul, r is written while
// a and b are still being read, so it must not overlap them.
void Montgomery::multiplyAdd(uint64_t* r, const uint64_t* a, const uint64_t* b, const uint64_t* c) const {
    memcpy(r, c, static_cast<size_t>(m_limbs) * sizeof *r);
    for (int i = 0; i < m_limbs; ++i) r[i + m_limbs] = m_addRow(r + i, a, m_limbs, b[i], 0);
}

bool Montgomery::isReduced(const uint64_t* a) const {
    unsigned char borrow = 0;
    // The last borrow tells whether a is smaller. All limbs are gone through, wherever the first
    // difference lies.
    for (int i = 0; i < m_limbs; ++i) subLimb(a[i], modulus()[i], borrow);
    return borrow;
}

void Montgomery::sub(uint64_t* r, const uint64_t* a, const uint64_t* b) const {
    unsigned char borrow = 0;
    uint64_t carry = 0;
    for (int i = 0; i < m_limbs; ++i) r[i] = subLimb(a[i], b[i], borrow);
    // After a borrow the modulus is added back, and the carry out of the top cancels the
    // wraparound: modulo 13, 3 − 5 wraps to −2 and becomes 11. Both operands have to be below the
    // modulus.
    const uint64_t add = opaqueMask(0 - static_cast<uint64_t>(borrow));
    for (int i = 0; i < m_limbs; ++i) {
        const Wide x = static_cast<Wide>(r[i]) + (modulus()[i] & add) + carry;
        r[i] = static_cast<uint64_t>(x);
        carry = static_cast<uint64_t>(x >> 64);
    }
}

void Montgomery::enterWide(uint64_t* r, const uint64_t* a) {
    memcpy(m_product, a, static_cast<size_t>(m_limbs) * 2 * sizeof *a);
    // reduce divides by 2^(64·limbs), so the first enter only makes up for that, and the second
    // brings the number into the inner form.
    reduce(r, m_product);
    enter(r, r);
    enter(r, r);
}

void Montgomery::leave(uint64_t* r, const uint64_t* a) {
    memcpy(m_product, a, static_cast<size_t>(m_limbs) * sizeof *a);
    // With an upper half of zeros, reduce does nothing but divide by 2^(64·limbs), which takes the
    // factor of the inner form away.
    memset(m_product + m_limbs, 0, static_cast<size_t>(m_limbs) * sizeof *a);
    reduce(r, m_product);
}

// ---- Powers ----

bool Montgomery::publicPower(uint64_t* r, const uint64_t* a, const mp_int& exponent) {
    if (publicPowerByIfma(r, a, exponent)) return true;
    LimbArray base(m_limbs);
    if (!base) return false;
    enter(base, a);
    // Starting with the base accounts for the top bit of the exponent, so the loop begins one bit
    // lower: 65537 takes 16 squares and one product. An exponent of zero skips the loop and gives
    // 1.
    memcpy(r, exponent.isZero() ? one() : base, static_cast<size_t>(m_limbs) * sizeof *r);
    for (int i = exponent.bitLength() - 2; i >= 0; --i) {
        sqr(r, r);
        if (exponent.bitAt(i)) mul(r, r, base);
    }
    leave(r, r);
    return true;
}

bool Montgomery::power(const Power* powers, int count, int exponentBits) {
    if (powerByIfma(powers, count, exponentBits)) return true;
    for (int i = 0; i < count; ++i) {
        // When a later power fails, the results of earlier ones have already been written.
        if (!powerByLimbs(powers[i], exponentBits)) return false;
    }
    return true;
}

// entry = table[digit]: all entries are read, and one is kept.
static void lookUp(uint64_t* entry, const uint64_t* table, int n, uint64_t digit) {
    typedef uint64_t Pair __attribute__((vector_size(16), may_alias));
    uint64_t masks[kExponentEntries];
    for (int e = 0; e < kExponentEntries; ++e) masks[e] = equalMask(digit, static_cast<uint64_t>(e));
    for (int i = 0; i < n; i += 8) {
        Pair sum[4] = {};
        for (int e = 0; e < kExponentEntries; ++e) {
            const Pair mask = {masks[e], masks[e]};
            // Pairs need an alignment of 16 bytes. The table begins at a cache line and n is a
            // multiple of 8, so every entry does, too.
            const auto* from = reinterpret_cast<const Pair*>(table + e * n + i);
#pragma GCC unroll 4
            for (int j = 0; j < 4; ++j) sum[j] |= from[j] & mask;
        }
        memcpy(entry + i, sum, sizeof sum);
    }
}

bool Montgomery::powerByLimbs(const Power& p, int exponentBits) {
    Montgomery& m = *p.modulus;
    const int n = m.limbs();
    const size_t size = static_cast<size_t>(n) * sizeof(uint64_t);
    LimbArray table(kExponentEntries * n), entry(n), r(n);
    if (!table || !entry || !r) return false;
    memcpy(table, m.one(), size);
    // Entry e is the base to the power e in the inner form, each made from the one before.
    for (int e = 1; e < kExponentEntries; ++e) m.mul(table + e * n, table + (e - 1) * n, p.base);

    const int top = exponentDigits(exponentBits) - 1;
    memcpy(r, m.one(), size);
    for (int i = top; i >= 0; --i) {
        // The top digit needs no squares, since r is still one. An exponent of 2048 bits has 410
        // digits, which makes 409·5 squares.
        for (int j = 0; j < kExponentWindow && i < top; ++j) m.sqr(r, r);
        lookUp(entry, table, n, exponentDigit(p.exponent, exponentBits, i));
        // A digit of 0 multiplies by one instead of being skipped, so the sequence of operations
        // doesn't depend on the exponent.
        m.mul(r, r, entry);
    }
    memcpy(p.result, r, size);
    return true;
}
