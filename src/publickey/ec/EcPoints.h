#pragma once

#include "publickey/ec/EcCurve.h"

// The point formulas, written out for each number of limbs; what they do is said at EcCurve's members, which call them.
struct EcPointOperations {
    void (*multiply)(const EcCurve& c, EcPoint& r, const uint64_t* k, const EcPoint& p);
    void (*multiplyBase)(const EcCurve& c, EcPoint& r, const uint64_t* k, const uint64_t* table);
    // The odd multiples of G, 32·G, 32²·G …, for so many digits of a scalar.
    void (*fillTable)(const EcCurve& c, uint64_t* table, int digits);
    bool (*sumHasX)(const EcCurve& c, const uint64_t* u, const uint64_t* v, const EcPoint& p, const uint64_t* r);

    static const EcPointOperations& forLimbs(int limbs);
};
