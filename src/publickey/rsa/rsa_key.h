#pragma once

#include "core/base/ZelvaneObject.h"
#include "core/buffers/DataBuffer.h"
#include "crypto/bigint/mp_int.h"

class LogBase;
class StringBuffer;

// An RSA key: a public one, or a private one with its public part. Without a modulus it is empty.
class rsa_key : public ZelvaneObject {
  public:
    rsa_key() = default;
    static rsa_key* createNewObject();  // null when memory is short

    void clearRsaKey();
    bool copyFromRsaKey(const rsa_key& other);
    bool isEmpty() const { return n.isZero(); }
    unsigned int get_ModulusBitLen() const { return static_cast<unsigned int>(n.bitLength()); }
    unsigned int getModulusByteLen() const { return static_cast<unsigned int>(n.byteLength()); }

    // ---- DER. Any form is read, that of PKCS #1 is written. What writes replaces `out`. ----
    bool loadRsaDer(const DataBuffer& der, LogBase& log);
    bool toRsaPkcs1PublicKeyDer(DataBuffer& out, LogBase& log) const;
    bool toRsaPkcs1PrivateKeyDer(DataBuffer& out, LogBase& log) const;

    // RSAKeyValue, also for the public key
    bool toRsaPublicKeyXml(StringBuffer& out) const;
    bool toRsaPrivateKeyXml(StringBuffer& out, LogBase& log) const;

    // What follows from the other numbers, where it is missing: the primes from n, e and d, the rest from the primes.
    // False when they don't fit together. Only the search for missing primes takes a time that depends on them.
    bool completePrivateKey(LogBase& log);

    mp_int n, e;                // modulus and public exponent
    mp_int d;                   // private exponent
    mp_int p, q, dP, dQ, qInv;  // the primes, d modulo each less 1, and 1/q modulo p
    bool isPrivate = false;
    // The AlgorithmIdentifier of a key that makes PSS signatures only; empty for others.
    DataBuffer pssAlgorithm;
    // The only hash of such a key, or `any` when it has none: an id of _zvHash.
    int pssHash(int any) const;

  private:
    bool recoverPrimes(LogBase& log);
};
