#pragma once

#include <cstdint>

#include "crypto/bigint/LimbArray.h"

class mp_int;

// Arithmetic modulo an odd number of any size, for private keys: moduli, operands and exponents may all be secret.
//
// A number is an array of limbs() limbs below the modulus. Products work on the inner form, a·2^(64·limbs). All steps
// and all memory accesses depend on the lengths alone: carries and masks decide, never a branch or an index. Results
// may overwrite operands. An object keeps scratch space, so it belongs to one thread.
class Montgomery {
  public:
    // With at least so many limbs, so that two moduli can have the same number. Test isReady afterwards: there is
    // nothing to work with when the modulus is even or 1, or when memory is short.
    explicit Montgomery(const mp_int& modulus, int minLimbs = 0);
    bool isReady() const { return m_ready; }

    static int limbsFor(int bits) { return (bits + 511) / 512 * 8; }
    int limbs() const { return m_limbs; }
    const uint64_t* modulus() const { return m_memory; }
    const uint64_t* one() const { return m_memory + m_limbs; }  // in the inner form

    bool isReduced(const uint64_t* a) const;  // below the modulus
    void mul(uint64_t* r, const uint64_t* a, const uint64_t* b);
    void sqr(uint64_t* r, const uint64_t* a);
    void sub(uint64_t* r, const uint64_t* a, const uint64_t* b) const;

    // From a plain number, which may have any value that fits; or twice as many limbs, below modulus·2^(64·limbs).
    void enter(uint64_t* r, const uint64_t* a);
    void enterWide(uint64_t* r, const uint64_t* a);
    void leave(uint64_t* r, const uint64_t* a);

    // r = a·b + c in plain numbers, of twice the limbs.
    void multiplyAdd(uint64_t* r, const uint64_t* a, const uint64_t* b, const uint64_t* c) const;

    // a to an exponent when neither that nor the modulus is a secret, all in plain numbers. False when memory is short.
    bool publicPower(uint64_t* r, const uint64_t* a, const mp_int& exponent);

    // a to a secret exponent of so many bits at most, which is an array of as many limbs as that takes. Two powers at
    // once, when their moduli have the same number of limbs, take little longer than one. All in the inner form. False
    // when memory is short.
    struct Power {
        Montgomery* modulus;
        uint64_t* result;
        const uint64_t *base, *exponent;
    };
    static bool power(const Power* powers, int count, int exponentBits);

  private:
    typedef uint64_t (*AddRow)(uint64_t* t, const uint64_t* a, int n, uint64_t b, uint64_t carry);

    void reduce(uint64_t* r, uint64_t* t) const;
    void reduceOnce(uint64_t* r, const uint64_t* a, uint64_t above) const;
    void doubleTimes(uint64_t* a, int times) const;
    static bool powerByLimbs(const Power& p, int exponentBits);
    template <int V, int S>
    static bool raiseByIfma(const Power* powers, int exponentBits, int digits);
    template <int V>
    bool publicRaiseByIfma(uint64_t* r, const uint64_t* a, const mp_int& exponent, int digits) const;
    bool publicPowerByIfma(uint64_t* r, const uint64_t* a, const mp_int& exponent) const;
    static bool powerByIfma(const Power* powers, int count, int exponentBits);

    int m_limbs;
    bool m_ready = false;
    bool m_canEnter = false;    // m_toInner is there
    uint64_t m_negInverse = 0;  // −1/modulus modulo 2^64
    AddRow m_addRow;
    LimbArray m_memory;  // modulus, one, toInner, and the scratch space of two numbers
    uint64_t* m_toInner;
    uint64_t* m_product;
};
