#pragma once

#include "publickey/ec/EcField.h"

struct Ed25519Point;

// The points of the twisted Edwards curve of RFC 8032, −x² + y² = 1 + dx²y² modulo 2^255 − 19, as far as Ed25519
// signatures and X25519 keys need them. The addition formulas hold for all points, so secret scalars meet no special
// cases; `multiplyBase` and `x25519Public` take the same steps and touch the same memory for all of them.
class Ed25519Group {
  public:
    // There is one, made on first use, for all threads.
    static const Ed25519Group& get();
    Ed25519Group();

    // The order L of the base point; scalars are plain numbers modulo it.
    EcField order;
    // 32 or 64 bytes, least significant first, modulo L.
    void scalarFromBytes(uint64_t* r, const uint8_t* in, int length) const;
    static void scalarToBytes(uint8_t* out, const uint64_t* k);

    void multiplyBase(uint8_t* encodedPoint, const uint64_t* k) const;
    // The public key of an X25519 scalar, which is x25519(scalar, 9), in a quarter of the time.
    void x25519Public(uint8_t* u, const uint8_t* scalar) const;

    // Whether s·B − k·A is encoded as `expected`. For public numbers only. False when `a` encodes no point.
    bool differenceIs(const uint8_t* expected, const uint64_t* s, const uint64_t* k, const uint8_t* a) const;

  private:
    void sumByTable(Ed25519Point& r, const uint64_t* k) const;
    bool decode(Ed25519Point& r, const uint8_t* in) const;

    // For digit i the odd multiples of 2^(kWidth·i)·B, each as y − x, y + x and 2dxy.
    static constexpr int kWidth = 5, kDigits = 51, kEntries = 1 << (kWidth - 1), kEntryLimbs = 12;
    uint64_t m_d2[4], m_rootOfMinusOne[4];  // 2d, √−1
    uint64_t m_table[kDigits * kEntries * kEntryLimbs];
};
