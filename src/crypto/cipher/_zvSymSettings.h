#pragma once

#include "core/buffers/DataBuffer.h"

// Everything that one symmetric encryption needs to know: key, mode, padding, initialisation vector and, for the modes
// that authenticate, the additional data and the tag. The caller owns it and keeps it alive during the operation.
class _zvSymSettings {
  public:
    enum CipherMode { kCbc = 0, kEcb = 1, kCfb = 2, kCtr = 3, kZipCtr = 4, kOfb = 5, kGcm = 6, kAead = 7 };
    enum Padding { kPkcs7 = 0, kFips81 = 1, kRandomBytes = 2, kZeros = 3, kSpaces = 4 };

    _zvSymSettings();
    virtual ~_zvSymSettings() = default;

    _zvSymSettings(const _zvSymSettings&) = delete;
    _zvSymSettings& operator=(const _zvSymSettings&) = delete;

    // Rounds to a length that the cipher with this id has, and answers what it stored.
    int setKeyLength(int bits, int cryptAlgorithm);
    // The pass-phrase key of the text: 32 bytes.
    void setKeyByNullTerminated(const char* text);
    // m_iv gets exactly 16 bytes, cut or filled with zeros; GCM still uses a longer one whole.
    void setIV(const DataBuffer& iv);
    void setIV2(const unsigned char* iv, unsigned int length);
    // Both: the initialisation vector with at least n bytes, filled up with zeros. Null when n is below 2.
    unsigned char* getIv64(unsigned int n);
    unsigned char* getIv32(unsigned int n) { return getIv64(n); }
    // What GCM takes for its IV. Without one that is 12 zero bytes, and the settings say so afterwards.
    const unsigned char* gcmIv(unsigned int& length);

    bool isBlockCipherStreamMode() const { return m_cipherMode == kCfb || m_cipherMode == kOfb; }
    bool isAeadMode() const { return m_cipherMode == kGcm || m_cipherMode == kAead; }

    // Key, IV bytes, mode and padding; not the IV's length, the additional data, the tag or the counter.
    void copySymSettings(const _zvSymSettings& other);

    int m_cipherMode = kCbc;
    int m_paddingScheme = kPkcs7;
    int m_keyLength = 256;  // in bits; a cipher may replace it by the length that it uses
    DataBuffer m_secretKey;
    unsigned int m_ivLength = 0;  // as last given
    DataBuffer m_iv;
    DataBuffer m_aad;
    DataBuffer m_authTag;      // written by encryption, expected by decryption
    int m_initialCounter = 0;  // of ChaCha20
    unsigned int m_rc2EffectiveKeyLength = 128;
    bool m_rc4Drop1536 = false;
    // GCM decryption takes any tag. For data whose integrity something else has proved; never for a peer's.
    bool m_ignoreGcmTag = false;

  private:
    DataBuffer m_longIv;  // the whole IV when it has more than 16 bytes
};
