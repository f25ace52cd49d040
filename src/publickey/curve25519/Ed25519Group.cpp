/*
 * Computes multiples of the Ed25519 base point and checks the signature equation, on points in
 * extended coordinates, so that additions need no inversion. The constructor derives the curve's
 * constants and fills a table of odd multiples of the base point; afterwards the methods only read
 * them. Secret scalars go through sumByTable, which adds one entry from each row of the table and
 * doubles nothing, and the sum is then turned into an Ed25519 encoding or an X25519 key. Public
 * ones go through differenceIs, which branches on their digits and shares one chain of doublings
 * between both products.
 */
#include "publickey/curve25519/Ed25519Group.h"

#include <cstring>

#include "core/base/Lasting.h"
#include "crypto/ByteOrder.h"
#include "publickey/curve25519/Field25519.h"
#include "publickey/curve25519/X25519.h"
#include "publickey/ec/EcDigits.h"

// x = X/Z, y = Y/Z, T = XY/Z
struct Ed25519Point {
    Number25519 x, y, z, t;
};

namespace {

// What an addition needs of its second operand: Y − X, Y + X, 2dT and 2Z. The base point's table keeps those of Z = 1
// and leaves out the last.
struct Addend {
    Number25519 less, more, t2d, z2;
};

// Reads no t of p, but sets that of r for a following addition. r may be p, for p.x and p.y are
// last read before r.z is written, and p.z in that very step.
void doublePoint(const Field25519& f, Ed25519Point& r, const Ed25519Point& p) {
    Number25519 a, b, e, g, h;
    add25519(e, p.x, p.y);
    f.sqr(a, p.x);
    f.sqr(b, p.y);
    f.sqr(r.z, p.z);
    f.sqr(e, e);
    add25519(r.z, r.z, r.z);
    add25519(h, a, b);
    sub25519(g, a, b);
    // (x + y)² is x² + 2xy + y², so e becomes −2xy without a product of its own. The sign does no
    // harm: g and r.z are negated likewise against the usual form, and the quotients stay the
    // same.
    sub25519(e, h, e);
    add25519(r.z, r.z, g);
    // r.z holds the factor 2z² + g until here, so its own product has to come last.
    f.mul(r.x, e, r.z);
    f.mul(r.y, g, h);
    f.mul(r.t, e, h);
    f.mul(r.z, r.z, g);
}

// r = p + q; `z` is twice p's Z times q's.
EC_INLINE void addWithZ(const Field25519& f, Ed25519Point& r, const Ed25519Point& p, const uint64_t* q, uint64_t* z) {
    // All of p is read into a, b and c before r is written, so r may be p, as sumByTable and
    // differenceIs have it.
    Number25519 a, b, c, e;
    sub25519(a, p.y, p.x);
    add25519(b, p.y, p.x);
    f.mul(a, a, q);
    f.mul(b, b, q + 4);
    f.mul(c, p.t, q + 8);
    sub25519(e, b, a);
    add25519(b, b, a);
    sub25519(a, z, c);
    add25519(c, z, c);
    f.mul(r.x, e, a);
    f.mul(r.y, c, b);
    f.mul(r.t, e, b);
    f.mul(r.z, a, c);
}

// Passing q.less hands over less, more and t2d as twelve limbs in a row, so these fields must stay
// adjacent and in this order, which is also that of a table entry.
void addPoint(const Field25519& f, Ed25519Point& r, const Ed25519Point& p, const Addend& q) {
    Number25519 z;
    f.mul(z, p.z, q.z2);
    addWithZ(f, r, p, q.less, z);
}

void addTableEntry(const Field25519& f, Ed25519Point& r, const Ed25519Point& p, const uint64_t* entry) {
    Number25519 z;
    // The entry's Z is 1, so twice the product of both Z is just 2Z, and a multiplication is
    // saved.
    add25519(z, p.z, p.z);
    addWithZ(f, r, p, entry, z);
}

void toAddend(const Field25519& f, Addend& r, const Ed25519Point& p, const uint64_t* d2) {
    sub25519(r.less, p.y, p.x);
    add25519(r.more, p.y, p.x);
    f.mul(r.t2d, p.t, d2);
    add25519(r.z2, p.z, p.z);
}

// Turns an addend, whose first three numbers these are, into that of the opposite point, where the mask is all ones.
EC_INLINE void negateWhere(uint64_t* addend, uint64_t mask) {
    // The opposite of (x, y) is (−x, y): y − x and y + x change places and 2dxy changes its sign.
    // Everything is computed whatever the mask says, so the steps don't show the sign of a secret
    // digit.
    Number25519 negative, less;
    const Number25519 zero = {};
    sub25519(negative, zero, addend + 8);
    ecReplace<4>(addend + 8, negative, mask);
    ecCopy<4>(less, addend);
    ecReplace<4>(addend, addend + 4, mask);
    ecReplace<4>(addend + 4, less, mask);
}

// The point (0, 1), which the addition formulas take like any other, so sums can start from it.
const Ed25519Point kNeutral = {{0}, {1}, {1}, {0}};

void encode(const Field25519& f, uint8_t* out, const Ed25519Point& p) {
    Number25519 inverse, x, y;
    uint8_t xBytes[32];
    f.invert(inverse, p.z);
    f.mul(x, p.x, inverse);
    f.mul(y, p.y, inverse);
    f.toBytes(xBytes, x);
    f.toBytes(out, y);
    // y is below 2^255 after toBytes, so the top bit is free for the lowest bit of x, which tells
    // x from −x.
    out[31] |= (uint8_t)(xBytes[0] << 7);
}

}  // namespace

const Ed25519Group& Ed25519Group::get() { return lasting<Ed25519Group>(); }

Ed25519Group::Ed25519Group() {
    // 2^252 + 27742317777372353535851937790883648493
    static const uint8_t kOrder[32] = {0x10, 0,    0,    0,    0,    0,    0,    0,    0,    0,    0,
                                       0,    0,    0,    0,    0,    0x14, 0xDE, 0xF9, 0xDE, 0xA2, 0xF7,
                                       0x9C, 0xD6, 0x58, 0x12, 0x63, 0x1A, 0x5C, 0xF5, 0xD3, 0xED};
    // These bytes have the most significant one first, unlike scalars and encoded points.
    order.setUp(kOrder, sizeof kOrder);

    // d = −121665/121666, √−1 = 2^((p − 1)/4), and the base point has y = 4/5 and an even x.
    const Field25519& f = Field25519::get();
    const Number25519 zero = {}, two = {2}, four = {4}, five = {5}, dNumerator = {121665}, dDenominator = {121666};
    Number25519 t;
    f.invert(t, dDenominator);
    f.mul(t, t, dNumerator);
    sub25519(t, zero, t);
    add25519(m_d2, t, t);
    // power gives 2^((p − 5)/8); squared, that is 2^((p − 5)/4), and one more factor 2 makes the
    // exponent (p − 1)/4.
    f.power(t, two);
    f.sqr(t, t);
    f.mul(m_rootOfMinusOne, t, two);
    uint8_t encoded[32];
    f.invert(t, five);
    f.mul(t, t, four);
    f.toBytes(encoded, t);

    Ed25519Point point, odd[kEntries];
    // decode uses m_d2 and m_rootOfMinusOne, so both must be set by now. The top bit of the
    // encoded 4/5 is 0, which selects the even x.
    decode(point, encoded);
    // In round i, point is 2^(5i)·B and row i gets its multiples by 1, 3, 5 … 31. The 51 rows of 5
    // bits cover 255 bits.
    for (int i = 0; i < kDigits; i++) {
        // p, 3p, 5p … with one inversion for all their Z: 1/z of the last is that of the whole product times the
        // product of those before it.
        Addend twice;
        Number25519 products[kEntries], inverse, x, y;
        // odd[0] holds 2·point only until it is made an addend; then it takes the point itself,
        // and each further entry is the one before it plus twice.
        doublePoint(f, odd[0], point);
        toAddend(f, twice, odd[0], m_d2);
        odd[0] = point;
        ecCopy<4>(products[0], point.z);
        for (int j = 1; j < kEntries; j++) {
            addPoint(f, odd[j], odd[j - 1], twice);
            f.mul(products[j], products[j - 1], odd[j].z);
        }
        f.invert(inverse, products[kEntries - 1]);
        for (int j = kEntries - 1; j >= 0; j--) {
            uint64_t* entry = m_table + (i * kEntries + j) * kEntryLimbs;
            // At j, inverse is 1/(z0·…·zj). Times products[j − 1] it leaves 1/zj, and times zj it
            // becomes the inverse for j − 1, so t must be taken before inverse moves on.
            ecCopy<4>(t, inverse);
            if (j > 0) f.mul(t, t, products[j - 1]);
            f.mul(inverse, inverse, odd[j].z);
            f.mul(x, odd[j].x, t);
            f.mul(y, odd[j].y, t);
            sub25519(entry, y, x);
            add25519(entry + 4, y, x);
            f.mul(x, x, y);
            f.mul(entry + 8, x, m_d2);
        }
        // Five doublings lead from 2^(5i)·B to the next row's 2^(5(i + 1))·B.
        for (int j = 0; j < kWidth; j++) doublePoint(f, point, point);
    }
}

void Ed25519Group::scalarFromBytes(Scalar& r, const uint8_t* in, int length) const {
    uint64_t low[4], high[4];
    for (int i = 0; i < 4; i++) low[i] = loadLe64(in + 8 * i);
    // Entering and leaving the inner form brings a number of up to 256 bits below the order.
    order.enter(low, low);
    order.leave(r.limbs, low);
    // Any length but 64 reads 32 bytes only.
    if (length == 64) {
        // The inner form is the number times 2^256, just what the upper half counts.
        for (int i = 0; i < 4; i++) high[i] = loadLe64(in + 32 + 8 * i);
        order.enter(high, high);
        order.add(r.limbs, r.limbs, high);
    }
}

void Ed25519Group::scalarToBytes(uint8_t* out32, const Scalar& k) {
    for (int i = 0; i < 4; i++) storeLe64(out32 + 8 * i, k.limbs[i]);
}

void Ed25519Group::sumByTable(Ed25519Point& r, const Scalar& k) const {
    const Field25519& f = Field25519::get();
    EcOddDigits digits(order, k.limbs, kWidth);
    uint64_t entry[kEntryLimbs];
    r = kNeutral;
    // Digit i counts 2^(5i), which row i already contains, so the entries are simply added. The
    // digits are odd: index 3, for instance, picks 7·2^(5i)·B.
    for (int i = 0; i < kDigits; i++) {
        uint64_t index, negative;
        digits.get(i, index, negative);
        ecLookUp<kEntryLimbs, kEntries>(entry, m_table + i * kEntries * kEntryLimbs, index);
        // Both values are masks, so two signs that are set cancel each other.
        negateWhere(entry, negative ^ digits.negated());
        addTableEntry(f, r, r, entry);
    }
    // The last entry would tell a digit of the secret scalar.
    wipeMemory(entry, sizeof entry);
}

void Ed25519Group::multiplyBase(uint8_t* point32, const Scalar& k) const {
    Ed25519Point sum;
    sumByTable(sum, k);
    encode(Field25519::get(), point32, sum);
    wipeMemory(&sum, sizeof sum);
}

void Ed25519Group::x25519Public(uint8_t* u32, const uint8_t* scalar32) const {
    const Field25519& f = Field25519::get();
    struct {
        uint8_t scalar[32];
        Scalar k;
        Ed25519Point sum;
    } w;
    memcpy(w.scalar, scalar32, sizeof w.scalar);
    // The copy gets the fixed bits; the caller's scalar stays as it is.
    setFixedBits(w.scalar);
    // Reducing modulo the order doesn't change the point, as L·B is the neutral one. Nor does it
    // give 0: the scalar is a multiple of 8 below 2^255, while 8·L is above that. So Z − Y has an
    // inverse below.
    scalarFromBytes(w.k, w.scalar, sizeof w.scalar);
    sumByTable(w.sum, w.k);
    // u = (1 + y)/(1 − y)
    sub25519(w.sum.x, w.sum.z, w.sum.y);
    add25519(w.sum.y, w.sum.z, w.sum.y);
    f.invert(w.sum.x, w.sum.x);
    f.mul(w.sum.x, w.sum.x, w.sum.y);
    f.toBytes(u32, w.sum.x);
    wipeMemory(&w, sizeof w);
}

bool Ed25519Group::decode(Ed25519Point& r, const uint8_t* in32) const {
    const Field25519& f = Field25519::get();
    uint8_t again[32];
    f.fromBytes(r.y, in32);
    f.toBytes(again, r.y);
    // The top bit belongs to x and was dropped by fromBytes, so it is put back before comparing.
    // An encoded p + 1 would come back as 1 and be refused.
    again[31] |= in32[31] & 128;
    if (memcmp(again, in32, 32) != 0) return false;  // y isn't below p

    // x² = u/v for u = y² − 1 and v = dy² + 1; its root is uv³·(uv⁷)^((p − 5)/8), or that times √−1.
    Number25519 u, v, v3, x, check, sum;
    const Number25519 one = {1}, zero = {};
    f.sqr(u, r.y);
    // Only 2d is kept, so v comes out doubled; u is doubled to match, and u/v stays the same.
    f.mul(v, u, m_d2);
    add25519(sum, one, one);
    add25519(v, v, sum);  // 2v
    sub25519(u, u, one);
    add25519(u, u, u);  // 2u
    f.sqr(v3, v);
    f.mul(v3, v3, v);
    f.sqr(x, v3);
    f.mul(x, x, v);
    f.mul(x, x, u);
    f.power(x, x);
    f.mul(x, x, v3);
    f.mul(x, x, u);
    f.sqr(check, x);
    f.mul(check, check, v);
    sub25519(sum, check, u);
    // v·x² is u when the root is right and −u when it lacks the factor √−1. With neither, u/v is
    // no square and no point has this y.
    if (!f.isZero(sum)) {
        add25519(sum, check, u);
        if (!f.isZero(sum)) return false;
        f.mul(x, x, m_rootOfMinusOne);
    }
    bool odd = in32[31] >> 7;
    // Zero is its own opposite, so an odd x can't be had from it.
    if (f.isZero(x) && odd) return false;
    f.toBytes(again, x);
    // p is odd, so x and p − x differ in their lowest bit: 4 is even, p − 4 is odd.
    if ((again[0] & 1) != odd) sub25519(x, zero, x);
    ecCopy<4>(r.x, x);
    ecCopy<4>(r.z, one);
    f.mul(r.t, x, r.y);
    return true;
}

// Both products at once: one row of doublings, and on the way the multiples that the digits of s and k ask for.
bool Ed25519Group::differenceIs(const uint8_t* expected32, const Scalar& s, const Scalar& k, const uint8_t* a32) const {
    constexpr int kOwnWidth = 5, kOwn = 1 << (kOwnWidth - 2);
    const Field25519& f = Field25519::get();
    Ed25519Point point, sum;
    Addend own[kOwn], twice;
    if (!decode(point, a32)) return false;
    doublePoint(f, sum, point);
    toAddend(f, twice, sum, m_d2);
    // own[i] is (2i + 1)·A, from A to 15·A.
    for (int i = 0; i < kOwn; i++) {
        if (i > 0) addPoint(f, point, point, twice);
        toAddend(f, own[i], point, m_d2);
    }
    int8_t ofBase[257], ofPoint[257];
    // The width follows from the table's size: digits of kWidth + 1 = 6 bits are odd and at most
    // 31 either way, just what the 16 entries of a row hold; 5 bits and 15 fit the 8 of own.
    int bits = ecSparseDigits(ofBase, s.limbs, 4, kWidth + 1), more = ecSparseDigits(ofPoint, k.limbs, 4, kOwnWidth);
    sum = kNeutral;
    // The shorter number is also read above its own count of digits, so those places must hold
    // zeros.
    for (int i = (bits > more ? bits : more) - 1; i >= 0; i--) {
        doublePoint(f, sum, sum);
        if (int d = ofPoint[i]) {
            // A digit of 7 or −7 picks own[3], which is 7·A. It is copied, as the sign may change
            // it.
            Addend q = own[(d < 0 ? -d : d) / 2];
            // k·A is subtracted, so here the positive digits take the opposite point.
            if (d > 0) negateWhere(q.less, ~0ull);
            addPoint(f, sum, sum, q);
        }
        if (int d = ofBase[i]) {
            uint64_t entry[kEntryLimbs];
            // Only row 0, the multiples of B itself, is used, since the doublings of sum supply
            // the powers of two.
            memcpy(entry, m_table + (d < 0 ? -d : d) / 2 * kEntryLimbs, sizeof entry);
            if (d < 0) negateWhere(entry, ~0ull);
            addTableEntry(f, sum, sum, entry);
        }
    }
    uint8_t encoded[32];
    encode(f, encoded, sum);
    // The expected point is never decoded. encode gives the least y, so an expected encoding with
    // a larger one doesn't match.
    return memcmp(encoded, expected32, 32) == 0;
}
