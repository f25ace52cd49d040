#pragma once

#include "crypto/cipher/_zvCrypt.h"
#include "crypto/cipher/Blowfish.h"

// Blowfish. Of the key, filled up with zeros or cut to 64 bytes, as many bytes count as the key length says. The cipher
// looks up tables by secret bytes.
class _zvCryptBlowfish : public _zvCrypt {
  public:
    _zvCryptBlowfish();
    static _zvCryptBlowfish* createNewObject();

    bool _initCrypt(bool encrypt, _zvSymSettings& settings, _zvCryptContext* context, LogBase& log) override;
    void encryptOneBlock(const unsigned char* in, unsigned char* out) override;
    void decryptOneBlock(const unsigned char* in, unsigned char* out) override;

  protected:
    void encryptBlocks(const unsigned char* in, unsigned char* out, unsigned int numBlocks) override;
    void decryptBlocks(const unsigned char* in, unsigned char* out, unsigned int numBlocks) override;

  private:
    Blowfish m_cipher;
};

// The same cipher under the rules of its first version here: the ECB mode only, and messages of whole blocks are padded
// to 16 bytes.
class _zvCryptOldBlowfish : public _zvCryptBlowfish {
  public:
    _zvCryptOldBlowfish();
    static _zvCryptOldBlowfish* createNewObject();
};
