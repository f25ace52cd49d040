#pragma once

#include <initializer_list>
#include <memory>
#include <optional>

#include "core/log/LogNull.h"
#include "crypto/cipher/_zvCrypt.h"
#include "crypto/hash/HmacState.h"
#include "ssh/transport/SshMessage.h"

struct SshKeys;

// Cipher and MAC of one direction, keyed once.
class SshCipherState {
  public:
    static constexpr unsigned int kBlockSize = 16;

    static std::unique_ptr<SshCipherState> create(const SshKeys& keys);  // null when memory is short

    bool hidesLength() const { return m_hmac && !m_macFollowsCipher; }
    unsigned int tagSize() const { return m_tagSize; }

    // Appends a packet: its four bytes of length, the pieces of what they count, and its tag.
    bool seal(unsigned int sequenceNumber, SshBytes length, std::initializer_list<SshBytes> pieces, DataBuffer& out);

    // With hidesLength the first block is decrypted beforehand, into `packet`.
    bool crypt(SshBytes bytes, DataBuffer& out);
    // `sealed` is a whole packet, and the tag stands behind it. Completes `packet`, which holds the length or that
    // first block. False when the tag is wrong.
    bool open(unsigned int sequenceNumber, SshBytes sealed, DataBuffer& packet);

  private:
    bool beginGcm(SshBytes length);
    void beginMac(unsigned int sequenceNumber);
    bool hasRightMac(unsigned int sequenceNumber, SshBytes covered, const unsigned char* tag);

    std::unique_ptr<_zvCrypt> m_crypt;
    _zvCryptContext m_context;
    _zvSymSettings m_settings;
    DataBuffer m_nonce;               // of GCM
    std::optional<HmacState> m_hmac;  // without GCM
    bool m_macFollowsCipher = false;
    unsigned int m_tagSize = 0;
    LogNull m_quiet;
};
