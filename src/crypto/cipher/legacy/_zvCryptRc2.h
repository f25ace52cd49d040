#pragma once

#include <cstdint>

#include "crypto/cipher/_zvCrypt.h"

// RC2, for old files. The key is as many bytes as the key length says, 1 to 128, filled up with zeros; the settings'
// effective length limits it further. It looks up its own key by secret bits: that is the cipher.
class _zvCryptRc2 : public _zvCrypt {
  public:
    _zvCryptRc2();
    ~_zvCryptRc2() override;
    static _zvCryptRc2* createNewObject();

    bool _initCrypt(bool encrypt, _zvSymSettings& settings, _zvCryptContext* context, LogBase& log) override;
    void encryptOneBlock(const unsigned char* in, unsigned char* out) override;
    void decryptOneBlock(const unsigned char* in, unsigned char* out) override;

  private:
    uint16_t m_key[64] = {};
};
