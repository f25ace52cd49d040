#pragma once

#include <cstdint>

#include "core/buffers/DataBuffer.h"

// The secret number that each DSA and ECDSA signature needs: RFC 6979 with its extra input (section 3.6), so it depends
// on the private key, the hash and random bytes together. Neither a weak random generator nor a signature made twice
// can give the key away.
class SignatureNonce {
  public:
    // All numbers big-endian. `key` and `hash` are numbers modulo the group's order, each as long as the order, which
    // has so many bits.
    SignatureNonce(int orderBits, const unsigned char* key, const unsigned char* hash, const DataBuffer& random);
    ~SignatureNonce();

    // The next candidate, as long as the order. The caller takes the first that is neither 0 nor too large, and goes on
    // when it can't use it.
    void next(unsigned char* candidate);

  private:
    void mix(const unsigned char* key, const unsigned char* hash, const DataBuffer* random);

    int m_bits;
    bool m_used = false;
    unsigned char m_key[32], m_value[32];  // K and V
};
