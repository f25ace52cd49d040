/*
 * Creates, empties and copies DSA keys. copyFromDsaKey stops at the first number that fails to
 * copy, so after false the target may mix both keys.
 */
#include "publickey/dsa/dsa_key.h"

#include <initializer_list>
#include <new>

dsa_key* dsa_key::createNewObject() { return new (std::nothrow) dsa_key; }

void dsa_key::clearDsaKey() {
    for (mp_int* number : {&p, &q, &g, &y, &x}) number->clear();
    isPrivate = false;
}

bool dsa_key::copyFromDsaKey(const dsa_key& other) {
    isPrivate = other.isPrivate;
    groupSize = other.groupSize;
    return p.copyFrom(other.p) && q.copyFrom(other.q) && g.copyFrom(other.g) && y.copyFrom(other.y) &&
           x.copyFrom(other.x);
}
