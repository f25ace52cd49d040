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

// Whether its least number of bytes begins with one of 128 or more, or it is 0.
static bool needsOctet(const EcField& order, const uint64_t* a) {
    int bits = 0;
    for (int i = order.limbs - 1; i >= 0 && !bits; i--)
        if (a[i]) bits = 64 * i + 64 - __builtin_clzll(a[i]);
    return bits % 8 == 0;
}

bool Ecdsa::sign(const EcCurve& c, const uint64_t* d, const uint64_t* k, const uint64_t* e, uint64_t* r, uint64_t* s) {
    const EcField& order = c.order;
    struct {
        EcNumber x[EcCurve::kRow], nonce, inverse, sum;
    } w;
    // About every other r won't do. Then the next number serves as the nonce: of those left out nothing is published,
    // and whoever knows a point knows its neighbours anyway. So branches follow only what is public.
    c.rowOfBase(w.x, k);
    EcNumber steps = {};
    do {
        order.add(r, w.x[steps[0]], zero);
    } while (needsOctet(order, r) && ++steps[0] < EcCurve::kRow);
    bool usable = steps[0] < EcCurve::kRow;
    if (usable) {
        // s = (e + r·d)/k
        order.add(w.nonce, k, steps);
        ecInverse(w.inverse, w.nonce, order.modulus, order.negInverse, order.limbs, order.bits);
        order.enter(w.sum, r);
        order.mul(w.sum, w.sum, d);
        order.add(w.sum, w.sum, e);
        order.enter(w.sum, w.sum);
        order.mul(s, w.sum, w.inverse);
        if (needsOctet(order, s)) order.negate(s, s);
        usable = !needsOctet(order, s);
    }
    wipeMemory(&w, sizeof w);
    return usable;
}

bool Ecdsa::verify(const EcCurve& c, const EcPoint& publicKey, const uint64_t* e, const uint64_t* r,
                   const uint64_t* s) {
    const EcField& order = c.order;
    if (!c.isScalar(r) || !c.isScalar(s)) return false;
    EcNumber inverse, u, v;
    ecInverse(inverse, s, order.modulus, order.negInverse, order.limbs, order.bits);
    order.enter(inverse, inverse);
    order.mul(u, inverse, e);
    order.mul(v, inverse, r);
    return c.sumHasX(u, v, publicKey, r);
}
