#pragma once

#include "crypto/cipher/_zvCrypt.h"
#include "crypto/cipher/chacha/ChaCha20.h"
#include "crypto/hash/Poly1305.h"

// ChaCha20 with a key of 16 or 32 bytes, a 12-byte nonce from the IV and the settings' initial counter. In the AEAD
// mode it is ChaCha20-Poly1305 (RFC 8439), with a tag of 16 bytes.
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

    bool aead_encrypt_setup(_zvCryptContext& context, _zvSymSettings& settings, LogBase& log) override;
    bool aead_encrypt_finalize(_zvCryptContext& context, _zvSymSettings& settings, LogBase& log) override;
    bool aead_decrypt_setup(_zvCryptContext& context, _zvSymSettings& settings, LogBase& log) override;
    bool aead_decrypt_finalize(_zvCryptContext& context, _zvSymSettings& settings, LogBase& log) override;

  private:
    bool stream(bool encrypt, _zvCryptContext* context, const unsigned char* data, unsigned int n, DataBuffer& out,
                LogBase& log);
    void finishTag(_zvCryptContext& context, unsigned char* tag);
    void crypt(CtrModeContext& state, const unsigned char* in, unsigned char* out, unsigned int n);

    static constexpr unsigned char kNoKey[Poly1305::kKeySize] = {};

    ChaCha20 m_cipher = {};
    // Of the message that the context authenticates.
    Poly1305 m_mac{kNoKey};
    uint64_t m_aadBytes = 0;
    uint64_t m_textBytes = 0;
};
