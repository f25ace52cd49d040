#include "publickey/ec/Ecdsa.h"

#include <cstring>

#include "core/base/Wipe.h"
#include "core/buffers/DataBuffer.h"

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

// ---- DER ----

static bool appendInteger(DataBuffer& out, const unsigned char* p, unsigned int n) {
    while (n > 1 && !*p) p++, n--;
    unsigned int octet = *p >> 7;
    return out.appendChar(2) && out.appendChar((unsigned char)(n + octet)) && (!octet || out.appendChar(0)) &&
           out.append(p, n);
}

bool Ecdsa::appendDer(DataBuffer& out, const unsigned char* r, const unsigned char* s, unsigned int n) {
    DataBuffer content;
    if (!appendInteger(content, r, n) || !appendInteger(content, s, n)) return false;
    const unsigned int length = content.getSize();  // at most 2·(66 + 3)
    return out.appendChar(0x30) && (length < 128 || out.appendChar(0x81)) && out.appendChar((unsigned char)length) &&
           out.append(content);
}

static bool readInteger(const unsigned char*& p, const unsigned char* end, Ecdsa::Range& number) {
    if (end - p < 3 || p[0] != 2 || p[1] == 0 || p[1] > 127 || p[1] > end - p - 2) return false;
    number = {p + 2, p[1]};
    p += 2 + number.n;
    if (number.data[0] & 0x80) return false;
    if (number.n == 1 || number.data[0]) return true;
    if (!(number.data[1] & 0x80)) return false;
    number.data++;
    number.n--;
    return true;
}

bool Ecdsa::readDer(const unsigned char* der, unsigned int n, Range& r, Range& s) {
    if (!der || n < 2 || der[0] != 0x30) return false;
    const unsigned int header = der[1] == 0x81 ? 3 : 2;
    if (n < header || der[header - 1] != n - header || (header == 3) != (n - header >= 128)) return false;
    const unsigned char *p = der + header, *end = der + n;
    return readInteger(p, end, r) && readInteger(p, end, s) && p == end;
}
