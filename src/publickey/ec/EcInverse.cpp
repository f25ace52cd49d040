#include "core/base/Wipe.h"
#include "publickey/ec/EcField.h"

// The inverse by Bernstein and Yang's division steps ("Fast constant-time gcd computation and modular inversion"), with
// delta one half off whole numbers, which needs fewer of them: their number depends on the size of the modulus alone,
// and each step is a handful of masked additions.

typedef __int128 Wide;

namespace {

constexpr int kLimbBits = 60;  // so a batch of 60 steps moves the numbers down by just one limb
constexpr int kSpareBits = 64 - kLimbBits;
constexpr int kMaxLimbs = 10;
constexpr uint64_t kLimbMask = (1ull << kLimbBits) - 1;

// Signed: all limbs but the highest are 0 to 2^60 − 1, the highest carries the sign.
struct Signed {
    int64_t limb[kMaxLimbs];
};

// What n steps do to a pair of numbers, times 2^n. |u| + |v| and |q| + |r| are at most 2^n.
struct Steps {
    int64_t u, v, q, r;
};

// A part of a batch. Its steps treat f, u and v alike, and g, q and r: so three share a register, in fields of a sign
// and 20 bits each. u to r begin as −1 or 0 times 2^20, and what halves g halves q and r.
constexpr int kPartBits = 20;
constexpr int kField = kPartBits + 1;
constexpr uint64_t kHalfField = 1ull << kPartBits;

int64_t fieldOf(uint64_t packed, int index) {
    packed += kHalfField | kHalfField << kField | kHalfField << 2 * kField;  // now none is negative
    return (int64_t)(packed >> index * kField & (2 * kHalfField - 1)) - (int64_t)kHalfField;
}

// One step: when delta > 0 and g is odd, (delta, f, g) = (1 − delta, g, (g − f)/2), else
// (1 + delta, f, (g + (g odd ? f : 0))/2). The lowest 20 bits of f and g decide 20 steps. `order` is −delta − 1/2;
// returns the new one.
int64_t runPart(int64_t order, uint64_t f, uint64_t g, Steps& steps) {
    f = (f & (kHalfField - 1)) - (kHalfField << kField);
    g = (g & (kHalfField - 1)) - (kHalfField << 2 * kField);
    for (int i = 0; i < kPartBits; i++) {
        const uint64_t positive = (uint64_t)(order >> 63), odd = 0 - (g & 1), swap = positive & odd;
        g += ((f ^ positive) - positive) & odd;
        f += g & swap;
        g = (uint64_t)((int64_t)g >> 1);
        order = (order ^ (int64_t)swap) - 1;
    }
    steps = {-fieldOf(f, 1), -fieldOf(f, 2), -fieldOf(g, 1), -fieldOf(g, 2)};
    return order;
}

// A batch, from the lowest 60 bits of f and g.
int64_t runSteps(int64_t order, uint64_t f, uint64_t g, Steps& steps) {
    order = runPart(order, f, g, steps);
    for (int done = kPartBits; done < kLimbBits; done += kPartBits) {
        Steps next;
        const Steps last = steps;
        // Of what stands above the lowest 60 bits, nothing reaches those that are still looked at.
        const auto u = (uint64_t)last.u, v = (uint64_t)last.v, q = (uint64_t)last.q, r = (uint64_t)last.r;
        order = runPart(order, (u * f + v * g) >> done, (q * f + r * g) >> done, next);
        steps = {next.u * last.u + next.v * last.q, next.u * last.v + next.v * last.r,
                 next.q * last.u + next.r * last.q, next.q * last.v + next.r * last.r};
    }
    return order;
}

// (f, g) = steps · (f, g) / 2^60, which is a whole number.
void apply(Signed& f, Signed& g, const Steps& s, int n) {
    Wide a = 0, b = 0;
    for (int i = 0; i < n; i++) {
        a += (Wide)s.u * f.limb[i] + (Wide)s.v * g.limb[i];
        b += (Wide)s.q * f.limb[i] + (Wide)s.r * g.limb[i];
        if (i > 0) {
            f.limb[i - 1] = (int64_t)((uint64_t)a & kLimbMask);
            g.limb[i - 1] = (int64_t)((uint64_t)b & kLimbMask);
        }
        a >>= kLimbBits;
        b >>= kLimbBits;
    }
    f.limb[n - 1] = (int64_t)a;
    g.limb[n - 1] = (int64_t)b;
}

// The same modulo m: multiples of m make the sums divisible by 2^60. d and e stay above −2m and below m.
void applyModulo(Signed& d, Signed& e, const Steps& s, const Signed& m, uint64_t negInverse, int n) {
    int64_t dNegative = d.limb[n - 1] >> 63, eNegative = e.limb[n - 1] >> 63;
    int64_t md = (s.u & dNegative) + (s.v & eNegative), me = (s.q & dNegative) + (s.r & eNegative);
    Wide a = (Wide)s.u * d.limb[0] + (Wide)s.v * e.limb[0];
    Wide b = (Wide)s.q * d.limb[0] + (Wide)s.r * e.limb[0];
    // The multiples of m that clear the low 60 bits, at most 2^60 below those.
    md -= (int64_t)(((uint64_t)md - (uint64_t)a * negInverse) & kLimbMask);
    me -= (int64_t)(((uint64_t)me - (uint64_t)b * negInverse) & kLimbMask);
    a = (a + (Wide)m.limb[0] * md) >> kLimbBits;
    b = (b + (Wide)m.limb[0] * me) >> kLimbBits;
    for (int i = 1; i < n; i++) {
        a += (Wide)s.u * d.limb[i] + (Wide)s.v * e.limb[i] + (Wide)m.limb[i] * md;
        b += (Wide)s.q * d.limb[i] + (Wide)s.r * e.limb[i] + (Wide)m.limb[i] * me;
        d.limb[i - 1] = (int64_t)((uint64_t)a & kLimbMask);
        e.limb[i - 1] = (int64_t)((uint64_t)b & kLimbMask);
        a >>= kLimbBits;
        b >>= kLimbBits;
    }
    d.limb[n - 1] = (int64_t)a;
    e.limb[n - 1] = (int64_t)b;
}

// a = (negate ? −a : a) + (add ? m : 0), the conditions as masks.
void adjust(Signed& a, const Signed& m, int64_t negate, int64_t add, int n) {
    int64_t carry = 0;
    for (int i = 0; i < n; i++) {
        carry += ((a.limb[i] ^ negate) - negate) + (m.limb[i] & add);
        if (i == n - 1) break;
        a.limb[i] = (int64_t)((uint64_t)carry & kLimbMask);
        carry >>= kLimbBits;
    }
    a.limb[n - 1] = carry;
}

void toSigned(Signed& r, const uint64_t* a, int limbs) {
    for (int i = 0; i <= limbs; i++) {
        uint64_t x = i < limbs ? a[i] << kSpareBits * i : 0;
        if (i > 0) x |= a[i - 1] >> (64 - kSpareBits * i);
        r.limb[i] = (int64_t)(x & kLimbMask);
    }
}

void fromSigned(uint64_t* r, const Signed& a, int limbs) {
    for (int i = 0; i < limbs; i++)
        r[i] = (uint64_t)a.limb[i] >> kSpareBits * i | (uint64_t)a.limb[i + 1] << (kLimbBits - kSpareBits * i);
}

}  // namespace

void ecInverse(uint64_t* r, const uint64_t* a, const uint64_t* m, uint64_t negInverse, int limbs, int bits) {
    int n = (bits + 2 + kLimbBits - 1) / kLimbBits;
    struct {
        Signed modulus, f, g, d, e;
        Steps steps;
    } w = {};
    toSigned(w.modulus, m, limbs);
    toSigned(w.g, a, limbs);
    w.f = w.modulus;
    w.e.limb[0] = 1;

    // d·a = f and e·a = g modulo m, all the way; in the end g is 0 and f is 1 or −1.
    int stepsNeeded = (45907 * bits + 30179) / 19929;
    int64_t order = -1;
    for (int done = 0; done < stepsNeeded; done += kLimbBits) {
        order = runSteps(order, (uint64_t)w.f.limb[0], (uint64_t)w.g.limb[0], w.steps);
        apply(w.f, w.g, w.steps, n);
        applyModulo(w.d, w.e, w.steps, w.modulus, negInverse, n);
    }
    int64_t negative = w.f.limb[n - 1] >> 63;
    adjust(w.d, w.modulus, 0, w.d.limb[n - 1] >> 63, n);
    adjust(w.d, w.modulus, negative, 0, n);
    adjust(w.d, w.modulus, 0, w.d.limb[n - 1] >> 63, n);
    fromSigned(r, w.d, limbs);
    wipeMemory(&w, sizeof w);
}
