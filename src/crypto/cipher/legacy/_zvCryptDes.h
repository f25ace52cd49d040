#pragma once

#include <cstdint>

#include "crypto/cipher/_zvCrypt.h"

// DES and triple DES, for old files and peers. The key length decides: below 112 bits DES, below 168 triple DES with
// two keys, else with three; missing key bytes are zero. It looks up tables by secret bits, so its time may tell a
// neighbour on the same processor something about the key. Without tables it would be several times slower.
class _zvCryptDes : public _zvCrypt {
  public:
    _zvCryptDes();
    ~_zvCryptDes() override;
    static _zvCryptDes* createNewObject();

    bool _initCrypt(bool encrypt, _zvSymSettings& settings, _zvCryptContext* context, LogBase& log) override;
    void encryptOneBlock(const unsigned char* in, unsigned char* out) override;
    void decryptOneBlock(const unsigned char* in, unsigned char* out) override;

  private:
    struct RoundKey {
        uint32_t even, odd;  // for the S-boxes with even and with odd numbers
    };
    struct Schedule {
        RoundKey rounds[16];
    };

    static void expandKey(const unsigned char* key, Schedule& encryption, Schedule& decryption);
    void crypt(const Schedule* schedules, const unsigned char* in, unsigned char* out) const;

    int m_numPasses = 1;
    Schedule m_encryption[3] = {};  // in the order of use
    Schedule m_decryption[3] = {};
};
