#pragma once

#include "crypto/cipher/_zvCrypt.h"
#include "crypto/cipher/aes/Aes.h"

// AES. Any key will do: the settings' key length is rounded to 128, 192 or 256 bits, a shorter key is filled up with
// zero bytes and a longer one cut.
class _zvCryptAes2 : public _zvCrypt {
  public:
    _zvCryptAes2();
    ~_zvCryptAes2() override;
    static _zvCryptAes2* createNewObject();

    bool _initCrypt(bool encrypt, _zvSymSettings& settings, _zvCryptContext* context, LogBase& log) override;
    void encryptOneBlock(const unsigned char* in, unsigned char* out) override;
    void decryptOneBlock(const unsigned char* in, unsigned char* out) override;
    bool cbc_encrypt(_zvCryptContext& context, const unsigned char* data, unsigned int n, DataBuffer& out,
                     LogBase& log) override;

  protected:
    void encryptBlocks(const unsigned char* in, unsigned char* out, unsigned int numBlocks) override;
    void decryptBlocks(const unsigned char* in, unsigned char* out, unsigned int numBlocks) override;
    void cbcDecryptBlocks(unsigned char* chain, const unsigned char* in, unsigned char* out,
                          unsigned int numBlocks) override;
    void ctrBlocks(unsigned char* counter, const unsigned char* in, unsigned char* out,
                   unsigned int numBlocks) override;
    void gcmBlocks(bool encrypt, _zvGcmContext& gcm, const unsigned char* in, unsigned char* out,
                   unsigned int numBlocks) override;

  private:
    AesKey m_key = {};
    const AesCode* m_code = &aesCode();  // that expanded the key
};
