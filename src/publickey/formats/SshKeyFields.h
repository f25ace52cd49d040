#pragma once

#include <initializer_list>

#include "core/buffers/DataBuffer.h"

class _zvPublicKey;
class mp_int;

// What the readers and writers of SshKeyFormats share.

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
    // Behind d: 1/q, p and q, as OpenSSH writes them, or p, q and 1/q, as PuTTY does.
    enum RsaOrder { kInverseFirst, kInverseLast };
    bool rsaPrivate(_zvPublicKey& key, RsaOrder order, LogBase& log);
    bool dsaPrivate(_zvPublicKey& key, LogBase& log);
    bool ecdsaPrivate(_zvPublicKey& key, LogBase& log);
    static bool setEd25519Seed(const unsigned char* seed32, _zvPublicKey& key);

    // Replaces `out`. The mode is one of _zvSymSettings; the IV has 16 bytes, and no padding is removed.
    enum Direction { kEncrypt, kDecrypt };
    static bool cryptAes(Direction direction, int mode, const unsigned char* key, unsigned int keySize,
                         const unsigned char* iv, const DataBuffer& in, DataBuffer& out, LogBase& log);

    // ---- Writing; all append ----
    static bool writeString(const void* bytes, unsigned int n, DataBuffer& out);
    static bool writeString(const DataBuffer& bytes, DataBuffer& out) {
        return writeString(bytes.getData2(), bytes.getSize(), out);
    }
    static bool writeText(const StringBuffer& text, DataBuffer& out);
    static bool writeNumbers(std::initializer_list<const mp_int*> numbers, DataBuffer& out);
    // What the readers above read, of any key but Ed25519.
    static bool writePrivateValues(const _zvPublicKey& key, RsaOrder order, DataBuffer& out, LogBase& log);
    static bool writeBase64Lines(const DataBuffer& bytes, unsigned int width, const char* lineEnd, StringBuffer& out);
    static StringBuffer oneLine(const char* comment);
    // The public blob; false, too, for a key that SSH can't name.
    static bool writeBlob(const _zvPublicKey& key, DataBuffer& out, LogBase& log);
    static bool checkPrivate(const _zvPublicKey& key, LogBase& log);

  private:
    const DataBuffer& m_bytes;
    unsigned int m_position;
};
