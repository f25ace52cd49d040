#pragma once

#include "publickey/_zvPublicKey.h"

// A private key out of a PKCS #12 bag, or on its way into one. The bag's attributes are those of the key container.
class UnshroudedKey2 : public NonRefCountedObj {
  public:
    // Both are the caller's; null when memory is short.
    static UnshroudedKey2* createNewObject();
    UnshroudedKey2* cloneUnshroudedKey() const;

    // Sets the bag's local key id to the MD5 of the public key.
    bool generateLocalKeyId(LogBase& log);

    _zvPublicKey key;
};
