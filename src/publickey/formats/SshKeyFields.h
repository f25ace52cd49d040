#pragma once

#include <initializer_list>

#include "core/buffers/DataBuffer.h"

class _zvPublicKey;
class mp_int;

// What the readers of SshKeyFormats share.

// Reads the fields of RFC 4251 one after the other; false when the bytes don't hold them. Outputs are replaced.
class SshKeyFields {
  public:
    explicit SshKeyFields(const DataBuffer& bytes, unsigned int position = 0) : m_bytes(bytes), m_position(position) {}

    bool uint32(unsigned int& out) { return m_bytes.parseUint32(m_position, false, out); }
    bool string(DataBuffer& out);
    bool text(StringBuffer& out);  // false for one with a zero byte
    bool numbers(std::initializer_list<mp_int*> out);
    bool atEnd() const { return m_position == m_bytes.getSize(); }

    // ---- Private values, for a container that holds the public key. False when they aren't that key's. ----
    bool rsaPrivate(_zvPublicKey& key, bool inverseFirst, LogBase& log);  // d, then p, q and 1/q or 1/q, p and q
    bool dsaPrivate(_zvPublicKey& key, LogBase& log);
    bool ecdsaPrivate(_zvPublicKey& key, LogBase& log);
    static bool setEd25519Seed(const unsigned char* seed32, _zvPublicKey& key);

    // Replaces `out`. The mode is one of _zvSymSettings; the IV has 16 bytes, and no padding is removed.
    static bool decryptAes(int mode, const unsigned char* key, unsigned int keySize, const unsigned char* iv,
                           const DataBuffer& in, DataBuffer& out, LogBase& log);

  private:
    const DataBuffer& m_bytes;
    unsigned int m_position;
};
