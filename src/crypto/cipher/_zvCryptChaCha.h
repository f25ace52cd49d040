#pragma once

#include "crypto/cipher/_zvCrypt.h"
#include "crypto/cipher/ChaCha20.h"

// ChaCha20 with a key of 16 or 32 bytes, a 12-byte nonce from the IV and the settings' initial counter.
class _zvCryptChaCha : public _zvCrypt {
  public:
    _zvCryptChaCha();
    ~_zvCryptChaCha() override;
    static _zvCryptChaCha* createNewObject();

    bool _initCrypt(bool encrypt, _zvSymSettings& settings, _zvCryptContext* context, LogBase& log) override;
    bool streamEncrypt(_zvCryptContext* context, const unsigned char* data, unsigned int n, DataBuffer& out,
                       LogBase& log) override;
    bool streamDecrypt(_zvCryptContext* context, const unsigned char* data, unsigned int n, DataBuffer& out,
                       LogBase& log) override;

  private:
    void crypt(CtrModeContext& state, const unsigned char* in, unsigned char* out, unsigned int n);

    ChaCha20 m_cipher = {};
};
