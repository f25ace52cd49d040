#pragma once

#include "core/base/Wipe.h"
#include "publickey/ec/EcField.h"
#include "publickey/ec/EcLimbs.h"

// How secret scalars are cut up, and how tables of multiples are read with secret digits.

// The odd digits of a secret scalar, `width` bits each. For an odd k and a bit h that is set above it, k is the sum of
// ±2^j for all j below h, with a plus where bit j + 1 is set; a digit is `width` of these.
class EcOddDigits {
  public:
    EcOddDigits(const EcField& order, const uint64_t* k, int width) : m_width(width), m_limbs(order.limbs) {
        unsigned char borrow = 0;
        m_negated = ecOpaque((k[0] & 1) - 1);
        for (int i = 0; i < m_limbs; i++) {
            uint64_t d = ecSubLimb(order.modulus[i], k[i], borrow);
            m_scalar[i] = k[i] ^ ((k[i] ^ d) & m_negated);
        }
        m_scalar[m_limbs] = 0;
        int top = count(order, width) * width;
        m_scalar[top / 64] |= 1ull << top % 64;
    }
    ~EcOddDigits() { wipeMemory(m_scalar, sizeof m_scalar); }

    static int count(const EcField& order, int width) { return (order.bits + width - 1) / width; }

    // All ones when the digits are those of n − k.
    uint64_t negated() const { return m_negated; }

    // The digit's place among 1, 3, 5 … and a mask that is all ones for a negative one.
    void get(int i, uint64_t& index, uint64_t& negative) const {
        int bit = i * m_width + 1, at = bit / 64, shift = bit % 64;
        uint64_t signs = m_scalar[at] >> shift;
        if (shift > 64 - m_width && at < m_limbs) signs |= m_scalar[at + 1] << (64 - shift);
        negative = ecOpaque((signs >> (m_width - 1) & 1) - 1);
        index = (signs ^ negative) & ((1ull << (m_width - 1)) - 1);
    }

  private:
    int m_width, m_limbs;
    uint64_t m_negated;
    uint64_t m_scalar[kEcLimbs + 1];
};

// A table entry is S limbs. All of them are read, and the one asked for is kept.
typedef uint64_t EcLimbPair __attribute__((vector_size(16), aligned(8), may_alias));
typedef uint32_t EcFour __attribute__((vector_size(16)));

template <int S, int Entries>
EC_INLINE void ecLookUp(uint64_t* r, const uint64_t* table, uint64_t index) {
    EcLimbPair sum[S / 2] = {};
    const uint32_t i = (uint32_t)index;
    const EcFour wanted = {i, i, i, i}, one = {1, 1, 1, 1};
    EcFour at = {};
    for (int n = 0; n < Entries; n++, at += one) {
        const EcLimbPair mask = (EcLimbPair)(at == wanted), *entry = (const EcLimbPair*)(table + n * S);
        EC_UNROLL for (int j = 0; j < S / 2; j++) sum[j] |= entry[j] & mask;
    }
    EC_UNROLL for (int j = 0; j < S / 2; j++)((EcLimbPair*)r)[j] = sum[j];
}

// A public scalar as digits that are 0 or odd and below 2^(width − 1) either way, one for each bit and one more; at
// least width − 1 zeros follow each odd one. The result is the number of digits up to the last odd one.
int ecSparseDigits(int8_t* digits, const uint64_t* k, int limbs, int width);
