/*
 * Turns a hash into a number and makes or checks ECDSA signatures with it. Signing takes r from
 * the x of k·G and then s from r, the private key and the hash; verifying divides the hash and r
 * by s and leaves the comparison with r to sumHasX.
 */
#include "publickey/ec/Ecdsa.h"

#include <cstring>

#include "core/base/Wipe.h"

static constexpr unsigned int kMostOfHash = 64;
static constexpr EcNumber zero = {};

void Ecdsa::fromHash(const EcCurve& c, uint64_t* e, const unsigned char* hash, unsigned int n) {
    unsigned char padded[8 * kEcLimbs] = {};
    const unsigned int size = (unsigned int)c.bytes();
    if (n > size) n = size;
    if (n > kMostOfHash) n = kMostOfHash;
    if (n) memcpy(padded + size - n, hash, n);
    c.order.fromBytes(e, padded);
    c.order.add(e, e, zero);  // has no more bits than the order, so one subtraction reduces it
}

bool Ecdsa::sign(const EcCurve& c, const uint64_t* d, const uint64_t* k, const uint64_t* e, uint64_t* r, uint64_t* s) {
    const EcField& order = c.order;
    struct {
        EcPoint point;
        EcNumber inverse, sum;
    } w;
    c.multiplyBase(w.point, k);
    c.field.leave(r, w.point.x);
    // x is below the field's prime, which can exceed the order.
    order.add(r, r, zero);
    // s = (e + r·d)/k
    ecInverse(w.inverse, k, order.modulus, order.negInverse, order.limbs, order.bits);
    // A product drops the factor that enter puts in, so one entered operand gives a plain r·d, to
    // which the plain e can be added.
    order.enter(w.sum, r);
    order.mul(w.sum, w.sum, d);
    order.add(w.sum, w.sum, e);
    order.enter(w.sum, w.sum);
    order.mul(s, w.sum, w.inverse);
    wipeMemory(&w, sizeof w);
    return !order.isZero(r) && !order.isZero(s);
}

bool Ecdsa::verify(const EcCurve& c, const EcPoint& publicKey, const uint64_t* e, const uint64_t* r,
                   const uint64_t* s) {
    const EcField& order = c.order;
    if (!c.isScalar(r) || !c.isScalar(s)) return false;
    EcNumber inverse, u, v;
    ecInverse(inverse, s, order.modulus, order.negInverse, order.limbs, order.bits);
    // Entered once, the inverse serves both products, u = e/s and v = r/s.
    order.enter(inverse, inverse);
    order.mul(u, inverse, e);
    order.mul(v, inverse, r);
    return c.sumHasX(u, v, publicKey, r);
}
