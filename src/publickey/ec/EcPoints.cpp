#include "publickey/ec/EcPoints.h"

#include "publickey/ec/EcDigits.h"

// Points are kept as (X, Y, Z) for x = X/Z² and y = Y/Z³; Z = 0 is the point at infinity.
//
// A secret scalar k is made odd (n − k has the opposite point) and then written with odd digits only, −31 to 31 say.
// So there is no digit 0, and every digit costs the same addition. Such an addition goes wrong only for two equal
// points. That can't happen while the sum so far and the digit's share are, as whole numbers, different and below n;
// only the last addition can exceed n, and it alone chooses between sum and double by a mask.

namespace {

struct Jacobian {
    EcNumber x, y, z;
};

// a + b and a − b where only products take them. Those modulo 2^521 − 1 leave 55 bits of nine limbs free and need no
// reduced operands; and there −b is b with its bits turned over.
template <int N>
EC_INLINE void addLoosely(uint64_t* r, const uint64_t* a, const uint64_t* b, const uint64_t* m) {
    if (N < 9) {
        ecAdd<N>(r, a, b, m);
        return;
    }
    unsigned char carry = 0;
    EC_UNROLL for (int i = 0; i < N; i++) r[i] = ecAddLimb(a[i], b[i], carry);
}

template <int N>
EC_INLINE void subLoosely(uint64_t* r, const uint64_t* a, const uint64_t* b, const uint64_t* m) {
    if (N < 9) {
        ecSub<N>(r, a, b, m);
        return;
    }
    unsigned char carry = 0;
    EC_UNROLL for (int i = 0; i < N; i++) r[i] = ecAddLimb(a[i], b[i] ^ m[i], carry);
}

template <int N>
void doublePoint(const EcCurve& c, Jacobian& r, const Jacobian& p) {
    const EcField& f = c.field;
    const uint64_t* m = f.modulus;
    uint64_t zz[N], slope[N], s[N], t[N];
    f.sqr(zz, p.z);
    if (c.aKind == EcCurve::kMinusThree) {  // 3(X − Z²)(X + Z²)
        addLoosely<N>(s, p.x, zz, m);
        subLoosely<N>(t, p.x, zz, m);
        f.mul(t, s, t);
    } else {
        f.sqr(t, p.x);
    }
    addLoosely<N>(slope, t, t, m);
    addLoosely<N>(slope, slope, t, m);
    if (c.aKind == EcCurve::kOther) {  // 3X² + aZ⁴
        f.sqr(zz, zz);
        f.mul(zz, zz, c.a);
        addLoosely<N>(slope, slope, zz, m);
    }
    addLoosely<N>(s, p.y, p.y, m);
    f.mul(r.z, s, p.z);
    f.sqr(s, s);       // 4Y²
    f.mul(t, s, p.x);  // 4XY²
    f.sqr(s, s);
    ecHalf<N>(s, s, m);  // 8Y⁴
    f.sqr(r.x, slope);
    ecSub<N>(r.x, r.x, t, m);
    ecSub<N>(r.x, r.x, t, m);
    subLoosely<N>(t, t, r.x, m);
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
    subLoosely<N>(x, x, r.x, m);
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
    uint64_t same = ecEqual<N>(h, x) & ecEqual<N>(slope, y);
    subLoosely<N>(h, h, x, f.modulus);
    subLoosely<N>(slope, slope, y, f.modulus);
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
    uint64_t same = ecEqual<N>(h, x) & ecEqual<N>(slope, y);
    subLoosely<N>(h, h, x, f.modulus);
    subLoosely<N>(slope, slope, y, f.modulus);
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

// Replaces every z by 1/z. One inversion serves all: 1/z of the last is that of the whole product times the product of
// those before it. With a point at infinity among them, all become 0.
template <int N, int Count>
void invertAll(const EcField& f, Jacobian* points) {
    struct {
        uint64_t products[Count][N], inverse[N], t[N];
    } w;
    ecCopy<N>(w.products[0], points[0].z);
    for (int i = 1; i < Count; i++) f.mul(w.products[i], w.products[i - 1], points[i].z);
    f.invert(w.inverse, w.products[Count - 1]);
    for (int i = Count - 1; i > 0; i--) {
        f.mul(w.t, w.inverse, w.products[i - 1]);
        f.mul(w.inverse, w.inverse, points[i].z);
        ecCopy<N>(points[i].z, w.t);
    }
    ecCopy<N>(points[0].z, w.inverse);
    wipeMemory(&w, sizeof w);
}

// The points 1, 3, 5 … times p, `Count` of them, each as x and y.
template <int N, int Count>
void oddMultiples(const EcCurve& c, uint64_t* out, const Jacobian& p) {
    const EcField& f = c.field;
    Jacobian twice, odd[Count];
    doublePoint<N>(c, twice, p);
    odd[0] = p;
    for (int i = 1; i < Count; i++) addPoints<N>(c, odd[i], odd[i - 1], twice);
    invertAll<N, Count>(f, odd);
    for (int i = 0; i < Count; i++) {
        uint64_t *x = out + i * 2 * N, *y = x + N, square[N];
        f.sqr(square, odd[i].z);
        f.mul(x, odd[i].x, square);
        f.mul(square, square, odd[i].z);
        f.mul(y, odd[i].y, square);
    }
}

template <int N>
EC_INLINE void fromAffine(const EcField& f, Jacobian& r, const uint64_t* x, const uint64_t* y) {
    ecCopy<N>(r.x, x);
    ecCopy<N>(r.y, y);
    ecCopy<N>(r.z, f.one);
}

template <int N>
void multiply(const EcCurve& c, EcPoint& r, const uint64_t* k, const EcPoint& p) {
    constexpr int kWidth = 5, kEntries = 1 << (kWidth - 1);
    struct {
        uint64_t table[kEntries * 2 * N], entry[2 * N];
        Jacobian sum, twice;
    } w;
    fromAffine<N>(c.field, w.sum, p.x, p.y);
    oddMultiples<N, kEntries>(c, w.table, w.sum);

    EcOddDigits digits(c.order, k, kWidth);
    const int top = EcOddDigits::count(c.order, kWidth) - 1;
    for (int i = top; i >= 0; i--) {
        uint64_t index, negative;
        digits.get(i, index, negative);
        ecLookUp<2 * N, kEntries>(w.entry, w.table, index);
        if (i == top) {  // always positive
            fromAffine<N>(c.field, w.sum, w.entry, w.entry + N);
            continue;
        }
        for (int j = 0; j < kWidth; j++) doublePoint<N>(c, w.sum, w.sum);
        negateWhere<N>(c.field, w.entry + N, negative);
        if (i == 0) doublePoint<N>(c, w.twice, w.sum);
        uint64_t same = addAffine<N>(c, w.sum, w.sum, w.entry, w.entry + N);
        if (i == 0) replacePoint<N>(w.sum, w.twice, same);
    }
    toAffine<N>(c, r, w.sum);
    negateWhere<N>(c.field, r.y, digits.negated());
    wipeMemory(&w, sizeof w);
}

// The table holds for digit i the odd multiples of 2^(width·i)·G, so no doubling is needed.
template <int N>
void multiplyBase(const EcCurve& c, EcPoint& r, const uint64_t* k, const uint64_t* table) {
    constexpr int kBaseWidth = EcCurve::baseWidth(N), kEntries = 1 << (kBaseWidth - 1);
    struct {
        uint64_t entry[2 * N];
        Jacobian sum, twice;
    } w;
    EcOddDigits digits(c.order, k, kBaseWidth);
    const int top = EcOddDigits::count(c.order, kBaseWidth) - 1;
    for (int i = 0; i <= top; i++) {
        uint64_t index, negative;
        digits.get(i, index, negative);
        ecLookUp<2 * N, kEntries>(w.entry, table + i * kEntries * 2 * N, index);
        negateWhere<N>(c.field, w.entry + N, negative);
        if (i == 0) {
            fromAffine<N>(c.field, w.sum, w.entry, w.entry + N);
            continue;
        }
        if (i == top) doublePoint<N>(c, w.twice, w.sum);
        uint64_t same = addAffine<N>(c, w.sum, w.sum, w.entry, w.entry + N);
        if (i == top) replacePoint<N>(w.sum, w.twice, same);
    }
    toAffine<N>(c, r, w.sum);
    negateWhere<N>(c.field, r.y, digits.negated());
    wipeMemory(&w, sizeof w);
}

template <int N>
void fillTable(const EcCurve& c, uint64_t* table, int digits) {
    constexpr int kBaseWidth = EcCurve::baseWidth(N), kEntries = 1 << (kBaseWidth - 1);
    Jacobian point;
    fromAffine<N>(c.field, point, c.base.x, c.base.y);
    for (int i = 0; i < digits; i++) {
        oddMultiples<N, kEntries>(c, table + i * kEntries * 2 * N, point);
        for (int j = 0; j < kBaseWidth; j++) doublePoint<N>(c, point, point);
    }
}

// ---- Public numbers: from here on, branches and indices follow them. ----

// sum += the multiple of a point that the digit stands for, from a table of its odd ones.
template <int N>
void addPublic(const EcCurve& c, Jacobian& sum, const uint64_t* table, int digit) {
    const uint64_t* x = table + (digit < 0 ? -digit : digit) / 2 * 2 * N;
    uint64_t y[N];
    ecCopy<N>(y, x + N);
    if (digit < 0) negateWhere<N>(c.field, y, ~0ull);
    if (ecIsZero<N>(sum.z)) {
        fromAffine<N>(c.field, sum, x, y);
        return;
    }
    Jacobian next;
    if (addAffine<N>(c, next, sum, x, y)) doublePoint<N>(c, next, sum);
    replacePoint<N>(sum, next, ~0ull);
}

template <int N>
bool sumHasX(const EcCurve& c, const uint64_t* u, const uint64_t* v, const EcPoint& p, const uint64_t* r) {
    constexpr int kWidth = 5, kEntries = 1 << (kWidth - 2);
    const EcField& f = c.field;
    Jacobian sum;
    uint64_t table[kEntries * 2 * N];
    fromAffine<N>(f, sum, p.x, p.y);
    oddMultiples<N, kEntries>(c, table, sum);

    int8_t ofBase[64 * N + 1], ofPoint[64 * N + 1];
    int bits = ecSparseDigits(ofBase, u, N, EcCurve::baseWidth(N) + 1), more = ecSparseDigits(ofPoint, v, N, kWidth);
    sum = {};
    for (int i = (bits > more ? bits : more) - 1; i >= 0; i--) {
        doublePoint<N>(c, sum, sum);
        if (ofPoint[i]) addPublic<N>(c, sum, table, ofPoint[i]);
        if (ofBase[i]) addPublic<N>(c, sum, c.oddBase, ofBase[i]);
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
