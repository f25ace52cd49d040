#pragma once

#include <cstdint>
#include <memory>
#include <optional>

#include "core/buffers/DataBuffer.h"
#include "core/streams/DataTransform.h"
#include "crypto/hash/HmacState.h"

class _zvCrypt;

// The two ways to encrypt an entry. An object serves one entry in one direction, from its header on.

// The traditional stream cipher. It is weak, but every program knows it.
class ZipTraditionalCipher : public DataTransform {
  public:
    static constexpr unsigned int kHeaderSize = 12;
    explicit ZipTraditionalCipher(const DataBuffer& password);
    ~ZipTraditionalCipher() override;

    bool makeHeader(uint32_t crc, DataBuffer& header, LogBase& log);
    // One wrong password in 256 passes.
    bool checkPassword(const unsigned char* header, unsigned char checkByte, LogBase& log);
    bool _transformDecode(unsigned char* data, unsigned int n, LogBase& log) override;
    bool _transformEncode(unsigned char* data, unsigned int n, LogBase& log) override;

  private:
    struct Keys {
        void mix(unsigned char plain);
        unsigned char next() const;
        uint32_t a = 0x12345678, b = 0x23456789, c = 0x34567890;
    } m_keys;
};

// AES in counter mode: a salt and two bytes that check the password, the data, and a code over the encrypted data.
class ZipAesCipher : public DataTransform {
  public:
    static constexpr unsigned int kCodeSize = 10, kLongestPassword = 128;
    explicit ZipAesCipher(int keyBits);  // 192, 256, or else 128
    ~ZipAesCipher() override;

    unsigned int strength() const { return m_keySize / 8 - 1; }
    unsigned int headerSize() const { return m_keySize / 2 + kVerifierSize; }
    bool makeHeader(const DataBuffer& password, DataBuffer& header, LogBase& log);
    bool checkPassword(const DataBuffer& password, const unsigned char* header, LogBase& log);
    bool _transformDecode(unsigned char* data, unsigned int n, LogBase& log) override;
    bool _transformEncode(unsigned char* data, unsigned int n, LogBase& log) override;
    uint64_t numDecoded() const { return m_numDecoded; }
    void finish(unsigned char* code);

  private:
    static constexpr unsigned int kVerifierSize = 2, kBlockSize = 16;
    bool deriveKeys(const DataBuffer& password, DataBuffer& saltThenVerifier, LogBase& log);
    void crypt(unsigned char* data, unsigned int n);

    const unsigned int m_keySize;
    std::unique_ptr<_zvCrypt> m_aes;
    std::optional<HmacState> m_mac;
    unsigned char m_counter[kBlockSize] = {}, m_keyStream[kBlockSize] = {};
    unsigned int m_position = kBlockSize;
    uint64_t m_numDecoded = 0;
};
