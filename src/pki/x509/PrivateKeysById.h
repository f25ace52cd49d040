#pragma once

#include "core/containers/_zvHashMap.h"

class _zvPublicKey;
class ClsPem;
class Pkcs12;
class ZelvaneX509;

// Copies of the private keys that came in one file, to be paired with its certificates by their numbers.
class PrivateKeysById {
  public:
    bool addAll(const ClsPem& pem, LogBase& log);
    bool addAll(const Pkcs12& pkcs12, LogBase& log);
    const _zvPublicKey* keyOf(const ZelvaneX509& x509, LogBase& log) const;  // lent; null when there is none

  private:
    bool add(const _zvPublicKey& key, LogBase& log);

    _zvHashMap m_keys;
};
