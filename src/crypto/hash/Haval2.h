#pragma once

#include "crypto/hash/HashObject.h"

// HAVAL: 3, 4 or 5 rounds, and a digest of 128, 160, 192, 224 or 256 bits. Other numbers of rounds are taken as the
// nearest; other lengths as the next shorter one, or the shortest.
class Haval2 : public HashObject {
  public:
    Haval2(int rounds, int bits) : HashObject(algorithm(rounds, bits)) {}
    // For delete; null: no memory.
    static Haval2* createNewObject(int rounds, int bits) { return new (std::nothrow) Haval2(rounds, bits); }

    unsigned int digestSize() const { return m_state.algorithm().digestSize; }  // in bytes

    static const HashAlgorithm& algorithm(int rounds, int bits);  // for the one-shot functions of HashState.h
};
