#pragma once

#include "publickey/ec/EcCurve.h"

// ECDSA (FIPS 186-4) on plain numbers modulo the curve's order.
class Ecdsa {
  public:
    // The hash as a number: its first bytes, as many as the curve has.
    static void fromHash(const EcCurve& c, uint64_t* e, const unsigned char* hash, unsigned int n);

    // With the private key d and the nonce k, both secret and both scalars of the curve. False when another nonce is
    // needed, since r and s must not be 0.
    static bool sign(const EcCurve& c, const uint64_t* d, const uint64_t* k, const uint64_t* e, uint64_t* r,
                     uint64_t* s);
    static bool verify(const EcCurve& c, const EcPoint& publicKey, const uint64_t* e, const uint64_t* r,
                       const uint64_t* s);
};
