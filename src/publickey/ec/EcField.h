#pragma once

#include <cstdint>

// Numbers modulo an odd prime of at most 576 bits: the coordinates of an elliptic curve, or scalars modulo its order.
//
// A number is an array of `limbs` 64-bit limbs, least significant first, always below the modulus. Products work on the
// field's inner form: a·2^(64·limbs), or plain a modulo 2^521 − 1. Sums, comparisons and selections don't care.
//
// Every operation takes the same steps and touches the same memory whatever the numbers are: carries and masks decide,
// never a branch or an index. Results may overwrite operands.

constexpr int kEcLimbs = 9;
typedef uint64_t EcNumber[kEcLimbs];

class EcField {
  public:
    // From the modulus in big-endian bytes. Chooses the fastest product that this processor can run.
    void setUp(const uint8_t* modulusBytes, int length);
    // Whether the processor can run the products of EcFieldAdx.S.
    static bool hasFastProducts();

    void mul(uint64_t* r, const uint64_t* a, const uint64_t* b) const { m_op.mul(r, a, b, this); }
    void sqr(uint64_t* r, const uint64_t* a) const { m_op.sqr(r, a, this); }
    void add(uint64_t* r, const uint64_t* a, const uint64_t* b) const { m_op.add(r, a, b, modulus); }
    void sub(uint64_t* r, const uint64_t* a, const uint64_t* b) const { m_op.sub(r, a, b, modulus); }
    void negate(uint64_t* r, const uint64_t* a) const;
    void invert(uint64_t* r, const uint64_t* a) const;  // of an inner number; 0 gives 0

    void enter(uint64_t* r, const uint64_t* a) const { mul(r, a, toInner); }  // plain to inner
    void leave(uint64_t* r, const uint64_t* a) const;                         // inner to plain

    // All ones or 0.
    uint64_t isZero(const uint64_t* a) const;
    uint64_t equal(const uint64_t* a, const uint64_t* b) const;
    uint64_t isReduced(const uint64_t* a) const;  // below the modulus

    // Big-endian bytes, as many as bytes() says, from and to plain numbers. What is read needn't be below the modulus.
    void fromBytes(uint64_t* r, const uint8_t* in) const;
    void toBytes(uint8_t* out, const uint64_t* a) const;
    int bytes() const { return (bits + 7) / 8; }

    EcNumber modulus;
    uint64_t negInverse;  // −1/modulus modulo 2^64
    int limbs, bits;
    EcNumber one;      // in the inner form
    EcNumber toInner;  // the product with it brings a plain number into the inner form

    struct Operations {
        void (*mul)(uint64_t* r, const uint64_t* a, const uint64_t* b, const EcField* f);
        void (*sqr)(uint64_t* r, const uint64_t* a, const EcField* f);
        void (*add)(uint64_t* r, const uint64_t* a, const uint64_t* b, const uint64_t* modulus);
        void (*sub)(uint64_t* r, const uint64_t* a, const uint64_t* b, const uint64_t* modulus);
    };

  private:
    Operations m_op;
};

// 1/a modulo an odd m, in plain numbers; 0 for a = 0. `negInverse` is −1/m modulo 2^64.
void ecInverse(uint64_t* r, const uint64_t* a, const uint64_t* m, uint64_t negInverse, int limbs, int bits);
