#pragma once

#include "crypto/cipher/_zvCrypt.h"

// No encryption: the output is the input.
class _zvCryptNone : public _zvCrypt {
  public:
    _zvCryptNone();
    static _zvCryptNone* createNewObject();
};
