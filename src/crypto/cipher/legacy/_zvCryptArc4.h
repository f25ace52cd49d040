#pragma once

#include "crypto/cipher/_zvCrypt.h"

// RC4, for peers and files that know nothing better. The key is as many bytes as the key length says, 1 to 256, filled
// up with zeros. It looks up a table by secret bytes: that is the cipher.
class _zvCryptArc4 : public _zvCrypt {
  public:
    _zvCryptArc4();
    static _zvCryptArc4* createNewObject();

    bool _initCrypt(bool encrypt, _zvSymSettings& settings, _zvCryptContext* context, LogBase& log) override;
    bool streamEncrypt(_zvCryptContext* context, const unsigned char* data, unsigned int n, DataBuffer& out,
                       LogBase& log) override;
    bool streamDecrypt(_zvCryptContext* context, const unsigned char* data, unsigned int n, DataBuffer& out,
                       LogBase& log) override;
};
