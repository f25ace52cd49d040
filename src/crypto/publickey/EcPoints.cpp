#include "crypto/publickey/EcPoints.h"

#include "core/base/Wipe.h"
#include "crypto/publickey/EcLimbs.h"

// Points are kept as (X, Y, Z) for x = X/Z² and y = Y/Z³; Z = 0 is the point at infinity.
//
// A secret scalar k is made odd (n − k has the opposite point) and then written with odd digits only, from −31 to 31.
// So there is no digit 0, and every digit costs the same addition. Such an addition goes wrong only for two equal
// points. That can't happen while the sum so far and the digit's share are, as whole numbers, different and below n;
// only the last addition can exceed n, and it alone chooses between sum and double by a mask.

namespace {

constexpr int kWindow = EcCurve::kDigitBits;
constexpr int kOdds = EcCurve::kOdds;

struct Jacobian {
    EcNumber x, y, z;
};

template <int N>
void doublePoint(const EcCurve& c, Jacobian& r, const Jacobian& p) {
    const EcField& f = c.field;
    const uint64_t* m = f.modulus;
    uint64_t zz[N], slope[N], s[N], t[N];
    f.sqr(zz, p.z);
    if (c.aKind == EcCurve::kMinusThree) {  // 3(X − Z²)(X + Z²)
        ecAdd<N>(s, p.x, zz, m);
        ecSub<N>(t, p.x, zz, m);
        f.mul(t, s, t);
    } else {
        f.sqr(t, p.x);
    }
    ecAdd<N>(slope, t, t, m);
    ecAdd<N>(slope, slope, t, m);
    if (c.aKind == EcCurve::kOther) {  // 3X² + aZ⁴
        f.sqr(zz, zz);
        f.mul(zz, zz, c.a);
        ecAdd<N>(slope, slope, zz, m);
    }
    ecAdd<N>(s, p.y, p.y, m);
    f.mul(r.z, s, p.z);
    f.sqr(s, s);       // 4Y²
    f.mul(t, s, p.x);  // 4XY²
    f.sqr(s, s);
    ecHalf<N>(s, s, m);  // 8Y⁴
    f.sqr(r.x, slope);
    ecSub<N>(r.x, r.x, t, m);
    ecSub<N>(r.x, r.x, t, m);
    ecSub<N>(t, t, r.x, m);
    f.mul(t, t, slope);
    ecSub<N>(r.y, t, s, m);
}

// What the two additions share, from H = the difference of the x and R = that of the y over a common denominator, and
// from p's coordinates over it. r.z is set already.
template <int N>
EC_INLINE void finishAdd(const EcField& f, Jacobian& r, uint64_t* h, const uint64_t* slope, uint64_t* x, uint64_t* y) {
    const uint64_t* m = f.modulus;
    uint64_t hh[N];
    f.sqr(hh, h);
    f.mul(h, hh, h);
    f.mul(x, x, hh);
    f.mul(y, y, h);
    f.sqr(hh, slope);
    ecSub<N>(hh, hh, h, m);
    ecSub<N>(hh, hh, x, m);
    ecSub<N>(r.x, hh, x, m);
    ecSub<N>(x, x, r.x, m);
    f.mul(x, x, slope);
    ecSub<N>(r.y, x, y, m);
}

// r = p + q for two different points, neither at infinity; opposite ones give infinity. The result is an all-ones mask
// when the points were equal: then r is useless.
template <int N>
uint64_t addPoints(const EcCurve& c, Jacobian& r, const Jacobian& p, const Jacobian& q) {
    const EcField& f = c.field;
    uint64_t pz[N], qz[N], x[N], y[N], h[N], slope[N];
    f.sqr(pz, p.z);
    f.sqr(qz, q.z);
    f.mul(x, p.x, qz);
    f.mul(h, q.x, pz);
    f.mul(pz, pz, p.z);
    f.mul(qz, qz, q.z);
    f.mul(y, p.y, qz);
    f.mul(slope, q.y, pz);
    ecSub<N>(h, h, x, f.modulus);
    ecSub<N>(slope, slope, y, f.modulus);
    uint64_t same = ecIsZero<N>(h) & ecIsZero<N>(slope);
    f.mul(r.z, p.z, q.z);
    f.mul(r.z, r.z, h);
    finishAdd<N>(f, r, h, slope, x, y);
    return same;
}

// The same for a q with Z = 1.
template <int N>
uint64_t addAffine(const EcCurve& c, Jacobian& r, const Jacobian& p, const uint64_t* qx, const uint64_t* qy) {
    const EcField& f = c.field;
    uint64_t pz[N], x[N], y[N], h[N], slope[N];
    f.sqr(pz, p.z);
    f.mul(h, qx, pz);
    f.mul(pz, pz, p.z);
    f.mul(slope, qy, pz);
    ecCopy<N>(x, p.x);
    ecCopy<N>(y, p.y);
    ecSub<N>(h, h, x, f.modulus);
    ecSub<N>(slope, slope, y, f.modulus);
    uint64_t same = ecIsZero<N>(h) & ecIsZero<N>(slope);
    f.mul(r.z, p.z, h);
    finishAdd<N>(f, r, h, slope, x, y);
    return same;
}

template <int N>
EC_INLINE void replacePoint(Jacobian& r, const Jacobian& p, uint64_t mask) {
    ecReplace<N>(r.x, p.x, mask);
    ecReplace<N>(r.y, p.y, mask);
    ecReplace<N>(r.z, p.z, mask);
}

template <int N>
EC_INLINE void negateWhere(const EcField& f, uint64_t* y, uint64_t mask) {
    uint64_t negative[N];
    const uint64_t zero[N] = {};
    ecSub<N>(negative, zero, y, f.modulus);
    ecReplace<N>(y, negative, mask);
}

template <int N>
void toAffine(const EcCurve& c, EcPoint& r, const Jacobian& p) {
    const EcField& f = c.field;
    uint64_t inverse[N], square[N];
    f.invert(inverse, p.z);
    f.sqr(square, inverse);
    f.mul(r.x, p.x, square);
    f.mul(square, square, inverse);
    f.mul(r.y, p.y, square);
}

// The odd digits of a secret scalar. For an odd k and a highest bit h that is set beyond it, k is the sum of ±2^j for j
// below h, with a plus where bit j + 1 is set; a digit is kWindow of these.
template <int N>
class OddDigits {
  public:
    OddDigits(const EcCurve& c, const uint64_t* k) {
        uint64_t borrow = 0;
        m_negated = (k[0] & 1) - 1;
        EC_UNROLL for (int i = 0; i < N; i++) {
            EcWide d = (EcWide)c.order.modulus[i] - k[i] - borrow;
            borrow = (uint64_t)(d >> 64) & 1;
            m_scalar[i] = ((uint64_t)d & m_negated) | (k[i] & ~m_negated);
        }
        m_scalar[N] = 0;
        int top = c.digits() * kWindow;
        m_scalar[top / 64] |= 1ull << top % 64;
    }
    ~OddDigits() { wipeMemory(m_scalar, sizeof m_scalar); }

    // All ones when the digits are those of n − k.
    uint64_t negated() const { return m_negated; }

    // The digit's place among 1, 3, 5 … and a mask that is all ones for a negative one.
    void get(int i, uint64_t& index, uint64_t& negative) const {
        int bit = i * kWindow + 1, at = bit / 64, shift = bit % 64;
        uint64_t signs = m_scalar[at] >> shift;
        if (shift > 64 - kWindow && at < N) signs |= m_scalar[at + 1] << (64 - shift);
        negative = (signs >> (kWindow - 1) & 1) - 1;
        index = (signs ^ negative) & (kOdds - 1);
    }

  private:
    uint64_t m_scalar[N + 1];
    uint64_t m_negated;
};

// A table entry is S limbs. All of them are read, and the one asked for is kept.
typedef uint64_t LimbPair __attribute__((vector_size(16), aligned(8), may_alias));

template <int S>
EC_INLINE void lookUp(uint64_t* r, const uint64_t* table, uint64_t index) {
    LimbPair sum[S / 2] = {};
    for (uint64_t i = 0; i < (uint64_t)kOdds; i++) {
        uint64_t differs = i ^ index, mask = ((differs | (0 - differs)) >> 63) - 1;
        const LimbPair masks = {mask, mask}, *entry = (const LimbPair*)(table + i * S);
        EC_UNROLL for (int j = 0; j < S / 2; j++) sum[j] |= entry[j] & masks;
    }
    EC_UNROLL for (int j = 0; j < S / 2; j++)((LimbPair*)r)[j] = sum[j];
}

template <int N>
void multiply(const EcCurve& c, EcPoint& r, const uint64_t* k, const EcPoint& p) {
    constexpr int kEntry = (3 * N + 1) & ~1;
    struct {
        uint64_t table[kOdds * kEntry], entry[kEntry];
        Jacobian sum, twice, point;
    } w;
    const EcField& f = c.field;

    // P, 3P, 5P … 31P
    ecCopy<N>(w.point.x, p.x);
    ecCopy<N>(w.point.y, p.y);
    ecCopy<N>(w.point.z, f.one);
    doublePoint<N>(c, w.twice, w.point);
    for (int i = 0; i < kOdds; i++) {
        if (i > 0) addPoints<N>(c, w.point, w.point, w.twice);
        uint64_t* entry = w.table + i * kEntry;
        ecCopy<N>(entry, w.point.x);
        ecCopy<N>(entry + N, w.point.y);
        ecCopy<N>(entry + 2 * N, w.point.z);
        if (N % 2) entry[kEntry - 1] = 0;
    }

    OddDigits<N> digits(c, k);
    uint64_t index, negative;
    for (int i = c.digits() - 1; i >= 0; i--) {
        digits.get(i, index, negative);
        lookUp<kEntry>(w.entry, w.table, index);
        ecCopy<N>(w.point.x, w.entry);
        ecCopy<N>(w.point.y, w.entry + N);
        ecCopy<N>(w.point.z, w.entry + 2 * N);
        if (i == c.digits() - 1) {  // always positive
            w.sum = w.point;
            continue;
        }
        for (int j = 0; j < kWindow; j++) doublePoint<N>(c, w.sum, w.sum);
        negateWhere<N>(f, w.point.y, negative);
        if (i == 0) doublePoint<N>(c, w.twice, w.sum);
        uint64_t same = addPoints<N>(c, w.sum, w.sum, w.point);
        if (i == 0) replacePoint<N>(w.sum, w.twice, same);
    }
    toAffine<N>(c, r, w.sum);
    negateWhere<N>(f, r.y, digits.negated());
    wipeMemory(&w, sizeof w);
}

// The table holds, for each digit i, the points 1, 3, 5 … 31 times 2^(kWindow·i)·G, so no doubling is needed.
template <int N>
void multiplyBase(const EcCurve& c, EcPoint& r, const uint64_t* k, const uint64_t* table) {
    struct {
        uint64_t entry[2 * N];
        Jacobian sum, twice;
    } w;
    OddDigits<N> digits(c, k);
    int count = c.digits();
    for (int i = 0; i < count; i++) {
        uint64_t index, negative;
        digits.get(i, index, negative);
        lookUp<2 * N>(w.entry, table + i * kOdds * 2 * N, index);
        negateWhere<N>(c.field, w.entry + N, negative);
        if (i == 0) {
            ecCopy<N>(w.sum.x, w.entry);
            ecCopy<N>(w.sum.y, w.entry + N);
            ecCopy<N>(w.sum.z, c.field.one);
            continue;
        }
        if (i == count - 1) doublePoint<N>(c, w.twice, w.sum);
        uint64_t same = addAffine<N>(c, w.sum, w.sum, w.entry, w.entry + N);
        if (i == count - 1) replacePoint<N>(w.sum, w.twice, same);
    }
    toAffine<N>(c, r, w.sum);
    negateWhere<N>(c.field, r.y, digits.negated());
    wipeMemory(&w, sizeof w);
}

// The points 1, 3, 5 … 31 times p, each as x and y.
template <int N>
void oddMultiples(const EcCurve& c, uint64_t* out, const Jacobian& p) {
    const EcField& f = c.field;
    Jacobian twice, odd[kOdds];
    EcNumber products[kOdds], inverse, t;
    doublePoint<N>(c, twice, p);
    odd[0] = p;
    ecCopy<N>(products[0], p.z);
    for (int j = 1; j < kOdds; j++) {
        addPoints<N>(c, odd[j], odd[j - 1], twice);
        f.mul(products[j], products[j - 1], odd[j].z);
    }
    // One inversion serves all: 1/z of the last is that of the whole product times the product of those before it.
    f.invert(inverse, products[kOdds - 1]);
    for (int j = kOdds - 1; j >= 0; j--) {
        uint64_t* entry = out + j * 2 * N;
        ecCopy<N>(t, inverse);
        if (j > 0) f.mul(t, t, products[j - 1]);
        f.mul(inverse, inverse, odd[j].z);
        f.sqr(odd[j].z, t);
        f.mul(entry, odd[j].x, odd[j].z);
        f.mul(t, t, odd[j].z);
        f.mul(entry + N, odd[j].y, t);
    }
}

template <int N>
void fillTable(const EcCurve& c, uint64_t* table, int digits) {
    Jacobian point;
    ecCopy<N>(point.x, c.base.x);
    ecCopy<N>(point.y, c.base.y);
    ecCopy<N>(point.z, c.field.one);
    for (int i = 0; i < digits; i++) {
        oddMultiples<N>(c, table + i * kOdds * 2 * N, point);
        for (int j = 0; j < kWindow; j++) doublePoint<N>(c, point, point);
    }
}

// ---- Public numbers: from here on, branches and indices follow them. ----

// `count` bits from this one on.
template <int N>
EC_INLINE int bitsAt(const uint64_t* k, int bit, int count) {
    int at = bit / 64, shift = bit % 64;
    if (at >= N) return 0;
    uint64_t bits = k[at] >> shift;
    if (shift && at + 1 < N) bits |= k[at + 1] << (64 - shift);
    return (int)(bits & ((1ull << count) - 1));
}

// The scalar as digits that are 0 or odd and below 2^(width − 1) either way; at least width − 1 zeros follow each odd
// one. The result is the number of digits.
template <int N>
int sparseDigits(int8_t* digits, const uint64_t* k, int width) {
    int used = 0, carry = 0;
    for (int bit = 0; bit <= 64 * N;) {
        digits[bit] = 0;
        if (bitsAt<N>(k, bit, 1) == carry) {
            bit++;
            continue;
        }
        int digit = bitsAt<N>(k, bit, width) + carry;
        carry = digit >> (width - 1) & 1;
        digits[bit] = (int8_t)(digit - (carry << width));
        used = bit + 1;
        for (int i = 1; i < width && bit + i <= 64 * N; i++) digits[bit + i] = 0;
        bit += width;
    }
    return used;
}

// sum += ±q, whatever the two are. A null z is 1.
template <int N>
void addPublic(const EcCurve& c, Jacobian& sum, const uint64_t* x, const uint64_t* y, const uint64_t* z,
               bool negative) {
    Jacobian q, before = sum;
    ecCopy<N>(q.x, x);
    ecCopy<N>(q.y, y);
    ecCopy<N>(q.z, z ? z : c.field.one);
    if (negative) negateWhere<N>(c.field, q.y, ~0ull);
    if (ecIsZero<N>(sum.z)) {
        sum = q;
        return;
    }
    uint64_t same = z ? addPoints<N>(c, sum, before, q) : addAffine<N>(c, sum, before, q.x, q.y);
    if (same) doublePoint<N>(c, sum, before);
}

template <int N>
bool sumHasX(const EcCurve& c, const uint64_t* u, const uint64_t* v, const EcPoint& p, const uint64_t* r) {
    constexpr int kCount = 8;  // P, 3P … 15P; of the base point there are kOdds
    const EcField& f = c.field;
    Jacobian odd[kCount], twice, sum = {};
    ecCopy<N>(odd[0].x, p.x);
    ecCopy<N>(odd[0].y, p.y);
    ecCopy<N>(odd[0].z, f.one);
    doublePoint<N>(c, twice, odd[0]);
    for (int j = 1; j < kCount; j++) addPoints<N>(c, odd[j], odd[j - 1], twice);

    int8_t ofBase[64 * N + 1], ofPoint[64 * N + 1];
    int bits = sparseDigits<N>(ofBase, u, kWindow + 1), more = sparseDigits<N>(ofPoint, v, kWindow);
    for (int i = (bits > more ? bits : more) - 1; i >= 0; i--) {
        doublePoint<N>(c, sum, sum);
        if (int d = ofPoint[i]) {
            const Jacobian& q = odd[(d < 0 ? -d : d) / 2];
            addPublic<N>(c, sum, q.x, q.y, q.z, d < 0);
        }
        if (int d = ofBase[i]) {
            const uint64_t* q = c.oddBase + (d < 0 ? -d : d) / 2 * 2 * N;
            addPublic<N>(c, sum, q, q + N, nullptr, d < 0);
        }
    }
    if (ecIsZero<N>(sum.z)) return false;

    // x = X/Z² is r, or r + n where that is a coordinate too.
    uint64_t zz[N], x[N], next[N];
    f.sqr(zz, sum.z);
    f.enter(x, r);
    f.mul(x, x, zz);
    if (f.equal(x, sum.x)) return true;
    EcWide carry = 0;
    EC_UNROLL for (int i = 0; i < N; i++) {
        carry += (EcWide)r[i] + c.order.modulus[i];
        next[i] = (uint64_t)carry;
        carry >>= 64;
    }
    if (carry || !f.isReduced(next)) return false;
    f.enter(x, next);
    f.mul(x, x, zz);
    return f.equal(x, sum.x) != 0;
}

template <int N>
constexpr EcPointOperations operations() {
    return {multiply<N>, multiplyBase<N>, fillTable<N>, sumHasX<N>};
}

}  // namespace

const EcPointOperations& EcPointOperations::forLimbs(int limbs) {
    static constexpr EcPointOperations three = operations<3>(), four = operations<4>(), five = operations<5>(),
                                       six = operations<6>(), eight = operations<8>(), nine = operations<9>();
    switch (limbs) {
        case 3:
            return three;
        case 4:
            return four;
        case 5:
            return five;
        case 6:
            return six;
        case 8:
            return eight;
        default:
            return nine;
    }
}
