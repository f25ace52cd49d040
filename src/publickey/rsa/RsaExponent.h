#pragma once

#include "core/buffers/DataBuffer.h"

class LogBase;
class rsa_key;

// RSA without any padding: a number to the power of a key's exponent. Neither the private exponent nor the number shows
// in time or memory accesses. A private key's result is checked with the public exponent before it leaves, since a
// single wrong one would reveal the primes.
class RsaExponent {
  public:
    enum KeyUse { kPublic = 0, kPrivate = 1 };

    // Replaces `out` by as many bytes as the modulus has. False for a number that isn't below the modulus, for a public
    // key where the private exponent is asked for, and for moduli and exponents so large that a peer must have made
    // them up to keep us busy.
    static bool exptmod(const rsa_key& key, int keyUse, const unsigned char* data, unsigned int n, DataBuffer& out,
                        LogBase& log);
};
