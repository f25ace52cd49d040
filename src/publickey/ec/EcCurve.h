#pragma once

#include <atomic>

#include "publickey/ec/EcField.h"

struct EcPointOperations;

// The published numbers of a curve y² = x³ + ax + b, in hexadecimal at full size. The cofactor is always 1.
struct EcParameters {
    const char* name;
    const char* oid;
    const char* names;  // lower case, with a space before and behind each
    const char *p, *a, *b, *gx, *gy, *n;
    const char* seed;  // null when the explicit form of the parameters has none

    static constexpr int kCount = 13;
    static const EcParameters* at(int index);  // null beyond the last
};

// A point in the field's inner form.
struct EcPoint {
    EcNumber x, y;
};

// A curve ready for use. There is one of each for the whole process and all its threads.
//
// Every point is one of the curve's prime number of points and not the one at infinity: pointFromBytes refuses all
// others. Scalars are plain numbers from 1 to n − 1. `multiply` and `multiplyBase` are for secret ones: their steps and
// their memory accesses are the same for every scalar.
class EcCurve {
  public:
    static const EcCurve* byName(const char* name);  // in any case, between any white space; null when unknown
    static const EcCurve* byOid(const char* oid);
    static const EcCurve* at(int index);  // 0, 1, 2 …; null beyond the last
    static void cleanupMemory();          // of what the next use makes again; no other thread may use a curve then

    const EcParameters* parameters;
    EcField field, order;
    EcNumber a, b;
    EcPoint base;
    enum { kMinusThree, kZero, kOther } aKind;

    int bytes() const { return field.bytes(); }

    // X ‖ Y, big-endian, each of the curve's size. False for what is no point of the curve.
    bool pointFromBytes(EcPoint& r, const uint8_t* xy) const;
    void pointToBytes(uint8_t* xy, const EcPoint& p) const;
    // The point with this x and an odd or an even y. False when there is none.
    bool decompress(EcPoint& r, const uint8_t* x, bool odd) const;

    void multiply(EcPoint& r, const uint64_t* k, const EcPoint& p) const;
    void multiplyBase(EcPoint& r, const uint64_t* k) const;
    // 1 to n − 1?
    bool isScalar(const uint64_t* k) const { return order.isReduced(k) && !order.isZero(k); }
    // Whether u·G + v·P has an x that is r modulo n. For public numbers only, as its time depends on them; u and v may
    // be 0.
    bool sumHasX(const uint64_t* u, const uint64_t* v, const EcPoint& p, const uint64_t* r) const;

    // Multiples of the base point are looked up by digits of so many bits.
    static constexpr int baseWidth(int limbs) { return limbs <= 4 ? 6 : 5; }
    // The first digit's: G, 3G, 5G …, 16 of nine limbs or 32 of four.
    uint64_t oddBase[16 * 2 * kEcLimbs];

  private:
    void setUp(const EcParameters& from);
    void curveSide(uint64_t* r, const uint64_t* x) const;  // x³ + ax + b
    const uint64_t* baseTable() const;                     // made on first use; null when memory is short

    const EcPointOperations* m_points;
    mutable std::atomic<const uint64_t*> m_baseTable;
};
