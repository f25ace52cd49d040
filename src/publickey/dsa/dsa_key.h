#pragma once

#include "core/base/ZelvaneObject.h"
#include "crypto/bigint/mp_int.h"

// A DSA key: a public one, or a private one with its public part. Without p it is empty.
class dsa_key : public ZelvaneObject {
  public:
    dsa_key() = default;
    static dsa_key* createNewObject();  // null when memory is short

    void clearDsaKey();
    bool copyFromDsaKey(const dsa_key& other);
    bool isEmpty() const { return p.isZero(); }

    mp_int p, q, g;               // the group: two primes and a generator of order q
    mp_int y, x;                  // the public and the private value, y = g^x mod p
    unsigned int groupSize = 20;  // bytes of new private values
    bool isPrivate = false;
};
