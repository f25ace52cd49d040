#pragma once

#include <string>

// An algorithm as a provider lists it. The one that is made without values stands for none.
struct CryptoAlg {
    enum Kind { kEncryption, kHash, kKeyExchange, kSignature, kOther };

    Kind kind() const;
    bool isNamed(const char* other) const;  // in any case
    const char* cipherOid() const;          // null when none is known

    unsigned int algId = 0;
    int numBits = 0;
    std::string name;
};
