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
    Ed25519Group();  // for get() alone

    // A plain number modulo the order, in limbs from the least significant one.
    struct Scalar {
        uint64_t limbs[4];
    };
    // The order L of the base point B.
    EcField order;
    // 32 or 64 bytes, least significant first, modulo L.
    void scalarFromBytes(Scalar& r, const uint8_t* in, int length) const;
    static void scalarToBytes(uint8_t* out32, const Scalar& k);

    // Encoded points have 32 bytes.
    void multiplyBase(uint8_t* point32, const Scalar& k) const;
    // The public key of an X25519 scalar, which is x25519(scalar, 9), in a quarter of the time.
    void x25519Public(uint8_t* u32, const uint8_t* scalar32) const;

    // Whether s·B − k·A is the expected point. For public numbers only. False when `a32` encodes no point.
    bool differenceIs(const uint8_t* expected32, const Scalar& s, const Scalar& k, const uint8_t* a32) const;

  private:
    void sumByTable(Ed25519Point& r, const Scalar& k) const;
    bool decode(Ed25519Point& r, const uint8_t* in32) const;

    // For digit i the odd multiples of 2^(kWidth·i)·B, each as y − x, y + x and 2dxy.
    static constexpr int kWidth = 5, kDigits = 51, kEntries = 1 << (kWidth - 1), kEntryLimbs = 12;
    uint64_t m_d2[4], m_rootOfMinusOne[4];  // 2d, √−1
    uint64_t m_table[kDigits * kEntries * kEntryLimbs];
};
