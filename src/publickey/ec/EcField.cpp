/*
 * Does arithmetic modulo an odd number through a table of function pointers, which setUp fills by
 * the size of the modulus and then overrides for two special primes and for processors with faster
 * instructions. A portable product is formed at double length and then reduced: by Montgomery's
 * method, which divides by 2^(64·limbs), or modulo 2^521 − 1 by folding the high bits down. The
 * chosen reduction decides the inner form, so the products, one and toInner must agree. setUp has
 * to run before any arithmetic; after that the operations only read the field.
 */
#include "publickey/ec/EcField.h"

#include <cstring>

#include "core/platform/CpuFeatures.h"
#include "publickey/ec/EcAdx.h"
#include "publickey/ec/EcLimbs.h"

namespace {

// Montgomery's reduction of a number below modulus·2^(64·N): r = t/2^(64·N).
template <int N>
EC_INLINE void reduce(uint64_t* r, uint64_t* t, const EcField* f) {
    uint64_t carry = 0;
    // Each round adds the multiple of the modulus that makes limb i zero. After N rounds the lower
    // half is gone, and the upper half with its carry is below twice the modulus, so one
    // conditional subtraction is enough.
    EC_UNROLL for (int i = 0; i < N; i++) {
        EcWide x = (EcWide)t[i + N] + ecAddProduct<N>(t + i, f->modulus, t[i] * f->negInverse) + carry;
        t[i + N] = (uint64_t)x;
        carry = (uint64_t)(x >> 64);
    }
    ecReduceOnce<N>(r, t + N, carry, f->modulus);
}

template <int N>
void mul(uint64_t* r, const uint64_t* a, const uint64_t* b, const EcField* f) {
    // The product has its own space, so r may be a or b.
    uint64_t t[2 * N];
    ecProduct<N>(t, a, b);
    reduce<N>(r, t, f);
}

template <int N>
void sqr(uint64_t* r, const uint64_t* a, const EcField* f) {
    uint64_t t[2 * N];
    ecSquare<N>(t, a);
    reduce<N>(r, t, f);
}

// The same for p = 2^256 − 2^224 + 2^192 + 2^96 − 1. As −1/p is 1 modulo 2^64, each step adds x·p for the lowest limb
// x, which needs one product and two shifts.
constexpr uint64_t kP256Top = 0xFFFFFFFF00000001;

EC_INLINE void reduceP256(uint64_t* r, const uint64_t* t, const EcField* f) {
    uint64_t x0 = t[0], x1 = t[1], x2 = t[2], x3 = t[3];
    EC_UNROLL for (int i = 0; i < 4; i++) {
        // x·p + x is x·2^96 + x·kP256Top·2^192: the lowest limb vanishes, the shifts go to limbs 1
        // and 2, and the product goes to limb 3 and a new one above.
        EcWide top = (EcWide)x0 * kP256Top;
        EcWide c = (EcWide)x1 + (x0 << 32);
        x1 = (uint64_t)c;
        c = (EcWide)x2 + (x0 >> 32) + (uint64_t)(c >> 64);
        x2 = (uint64_t)c;
        c = (EcWide)x3 + (uint64_t)top + (uint64_t)(c >> 64);
        x3 = (uint64_t)c;
        x0 = (uint64_t)(top >> 64) + (uint64_t)(c >> 64);
        // Move the window up by a limb.
        uint64_t lowest = x1;
        x1 = x2, x2 = x3, x3 = x0, x0 = lowest;
    }
    uint64_t x[4] = {x0, x1, x2, x3};
    // The rounds looked at the lower half alone, so the upper half joins only here.
    EcWide c = 0;
    EC_UNROLL for (int i = 0; i < 4; i++) {
        c += (EcWide)x[i] + t[i + 4];
        x[i] = (uint64_t)c;
        c >>= 64;
    }
    ecReduceOnce<4>(r, x, (uint64_t)c, f->modulus);
}

void mulP256(uint64_t* r, const uint64_t* a, const uint64_t* b, const EcField* f) {
    uint64_t t[8];
    ecProduct<4>(t, a, b);
    reduceP256(r, t, f);
}

void sqrP256(uint64_t* r, const uint64_t* a, const EcField* f) {
    uint64_t t[8];
    ecSquare<4>(t, a);
    reduceP256(r, t, f);
}

// Modulo 2^521 − 1 what is above 521 bits is added at the bottom: twice, as operands may exceed the modulus a few times
// (see addLoosely). One more is added too and taken away again unless the sum reached 2^521: so the modulus itself
// comes out as 0.
EC_INLINE void reduceP521(uint64_t* r, const uint64_t* t) {
    uint64_t s[9];
    unsigned char carry = 0, borrow = 0;
    EC_UNROLL for (int i = 0; i < 9; i++) s[i] =
        ecAddLimb(i < 8 ? t[i] : t[8] & 0x1FF, t[i + 8] >> 9 | t[i + 9] << 55, carry);
    const uint64_t above = (s[8] >> 9) + 1;
    s[8] &= 0x1FF;
    EC_UNROLL for (int i = 0; i < 9; i++) s[i] = ecAddLimb(s[i], i ? 0 : above, carry);
    // A bit at 2^521 is worth 1, so dropping it takes the added one away already. A sum of 2^521 −
    // 1 becomes 2^521 and comes out as 0 with extra 0; a sum of 5 becomes 6, and extra 1 brings
    // back 5.
    const uint64_t extra = 1 - (s[8] >> 9);
    s[8] &= 0x1FF;
    EC_UNROLL for (int i = 0; i < 9; i++) r[i] = ecSubLimb(s[i], i ? 0 : extra, borrow);
}

void mulP521(uint64_t* r, const uint64_t* a, const uint64_t* b, const EcField*) {
    uint64_t t[18];
    ecProduct<9>(t, a, b);
    reduceP521(r, t);
}

void sqrP521(uint64_t* r, const uint64_t* a, const EcField*) {
    uint64_t t[18];
    ecSquare<9>(t, a);
    reduceP521(r, t);
}

template <int N>
void add(uint64_t* r, const uint64_t* a, const uint64_t* b, const uint64_t* m) {
    ecAdd<N>(r, a, b, m);
}

template <int N>
void sub(uint64_t* r, const uint64_t* a, const uint64_t* b, const uint64_t* m) {
    ecSub<N>(r, a, b, m);
}

EcField::Operations operationsFor(int limbs) {
    switch (limbs) {
        case 3:
            return {mul<3>, sqr<3>, add<3>, sub<3>};
        case 4:
            return {mul<4>, sqr<4>, add<4>, sub<4>};
        case 5:
            return {mul<5>, sqr<5>, add<5>, sub<5>};
        case 6:
            return {mul<6>, sqr<6>, add<6>, sub<6>};
        case 8:
            return {mul<8>, sqr<8>, add<8>, sub<8>};
        // This stands for nine limbs; a modulus of another size needs a case of its own.
        default:
            return {mul<9>, sqr<9>, add<9>, sub<9>};
    }
}

bool isP256(const EcField& f) {
    return f.limbs == 4 && f.modulus[0] == ~0ull && f.modulus[1] == 0xFFFFFFFF && f.modulus[2] == 0 &&
           f.modulus[3] == kP256Top;
}

bool isP521(const EcField& f) {
    if (f.bits != 521) return false;
    for (int i = 0; i < 8; i++)
        if (f.modulus[i] != ~0ull) return false;
    return true;
}

template <void (*kMul)(uint64_t*, const uint64_t*, const uint64_t*, const EcField*)>
void squareBy(uint64_t* r, const uint64_t* a, const EcField* f) {
    // The assembly for general moduli of four and six limbs has no squaring, so both operands are
    // the same.
    kMul(r, a, a, f);
}

void chooseProducts(EcField::Operations& op, const EcField& f) {
    if (isP256(f)) op.mul = mulP256, op.sqr = sqrP256;
    if (isP521(f)) op.mul = mulP521, op.sqr = sqrP521;
#if EC_ADX
    // Without these instructions the portable choice stays.
    if (!EcField::hasFastProducts()) return;
    if (isP256(f))
        op.mul = ecNative<ecMulP256Adx>, op.sqr = ecNative<ecSqrP256Adx>;
    else if (isP521(f))
        op.mul = ecNative<ecMulP521Adx>, op.sqr = ecNative<ecSqrP521Adx>;
    else if (f.limbs == 4)
        op.mul = ecNative<ecMul4Adx>, op.sqr = squareBy<ecNative<ecMul4Adx>>;
    else if (f.limbs == 6)
        op.mul = ecNative<ecMul6Adx>, op.sqr = squareBy<ecNative<ecMul6Adx>>;
#endif
}

}  // namespace

bool EcField::hasFastProducts() {
#if EC_ADX
    const CpuFeatures& cpu = CpuFeatures::get();
    return cpu.bmi2 && cpu.adx;
#else
    return false;
#endif
}

void EcField::setUp(const uint8_t* modulusBytes, int length) {
    // Limbs above the modulus must be 0 as well: the constants are also copied at their full nine
    // limbs.
    memset(this, 0, sizeof *this);
    limbs = (length + 7) / 8;
    for (int i = 0; i < length; i++) modulus[i / 8] |= (uint64_t)modulusBytes[length - 1 - i] << (i % 8 * 8);
    // The highest limb must not be 0, for which the count of leading zeros is undefined.
    bits = limbs * 64 - __builtin_clzll(modulus[limbs - 1]);
    negInverse = 1;  // each step doubles the number of right bits
    // The modulus is odd, so 1 is right modulo 2; the six steps give 2, 4, 8, 16, 32 and 64 right
    // bits.
    for (int i = 0; i < 6; i++) negInverse *= 2 + modulus[0] * negInverse;

    // The operations must be in place before the doublings below, which use add.
    m_op = operationsFor(limbs);
    chooseProducts(m_op, *this);
    if (isP521(*this)) {
        one[0] = toInner[0] = 1;
        return;
    }
    // 2^(64·limbs) and its square, by doubling 1.
    toInner[0] = 1;
    // The square is needed because a product divides by the factor once:
    // a·2^(128·limbs)/2^(64·limbs) is the inner form of a.
    for (int i = 0; i < 128 * limbs; i++) {
        if (i == 64 * limbs) memcpy(one, toInner, sizeof one);
        add(toInner, toInner, toInner);
    }
}

void EcField::leave(uint64_t* r, const uint64_t* a) const {
    // The product with a plain 1 is just the reduction, which takes the factor out; modulo 2^521 −
    // 1 there is none, and the value stays.
    EcNumber plainOne = {1};
    mul(r, a, plainOne);
}

void EcField::negate(uint64_t* r, const uint64_t* a) const {
    EcNumber zero = {};
    sub(r, zero, a);
}

void EcField::invert(uint64_t* r, const uint64_t* a) const {
    // For an inner a·F this gives 1/(a·F). Each product with toInner brings in one F, so the two
    // give F/a, the inner form of 1/a.
    ecInverse(r, a, modulus, negInverse, limbs, bits);
    // The inverse of the inner form lacks its factor twice.
    mul(r, r, toInner);
    mul(r, r, toInner);
}

uint64_t EcField::isZero(const uint64_t* a) const {
    uint64_t any = 0;
    for (int i = 0; i < limbs; i++) any |= a[i];
    // A number or its negative has the top bit set unless it is 0: any = 8 gives 1 − 1 = 0, any =
    // 0 gives 0 − 1, all ones.
    return ((any | (0 - any)) >> 63) - 1;
}

// Both numbers must be in the same form and below the modulus, as only their limbs are compared.
uint64_t EcField::equal(const uint64_t* a, const uint64_t* b) const {
    uint64_t any = 0;
    for (int i = 0; i < limbs; i++) any |= a[i] ^ b[i];
    return ((any | (0 - any)) >> 63) - 1;
}

uint64_t EcField::isReduced(const uint64_t* a) const {
    uint64_t borrow = 0;
    // A difference below 0 wraps round and sets the upper half, whose lowest bit is the borrow.
    // One left after the last limb means a is smaller.
    for (int i = 0; i < limbs; i++) borrow = (uint64_t)(((EcWide)a[i] - modulus[i] - borrow) >> 64) & 1;
    return 0 - borrow;
}

void EcField::fromBytes(uint64_t* r, const uint8_t* in) const {
    // Exactly this many bytes are read, 66 for 521 bits. The result can reach the modulus or more,
    // so input from outside needs isReduced before any arithmetic.
    int n = bytes();
    for (int i = 0; i < limbs; i++) r[i] = 0;
    for (int i = 0; i < n; i++) r[i / 8] |= (uint64_t)in[n - 1 - i] << (i % 8 * 8);
}

void EcField::toBytes(uint8_t* out, const uint64_t* a) const {
    int n = bytes();
    for (int i = 0; i < n; i++) out[n - 1 - i] = (uint8_t)(a[i / 8] >> (i % 8 * 8));
}
