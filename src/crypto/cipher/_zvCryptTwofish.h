#pragma once

#include <cstdint>

#include "crypto/cipher/_zvCrypt.h"

// Twofish. Needs as many key bytes as the key length says. The cipher looks up tables by secret bytes.
class _zvCryptTwofish : public _zvCrypt {
  public:
    _zvCryptTwofish();
    ~_zvCryptTwofish() override;
    static _zvCryptTwofish* createNewObject();

    bool _initCrypt(bool encrypt, _zvSymSettings& settings, _zvCryptContext* context, LogBase& log) override;
    void encryptOneBlock(const unsigned char* in, unsigned char* out) override;
    void decryptOneBlock(const unsigned char* in, unsigned char* out) override;

  private:
    void expandKey(const unsigned char* key, int numWords);
    uint32_t g(uint32_t x) const;

    uint32_t m_subkeys[40] = {};
    uint32_t m_sbox[4][256] = {};  // key-dependent S-boxes with the MDS matrix behind them
};
