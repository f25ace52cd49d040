#pragma once

#include "core/buffers/DataBuffer.h"

// Keeps a secret for a long time, encrypted in memory. The key is a buffer of the owner, which may serve several
// holders: empty before its first use, then 32 random bytes that whoever stores first puts there. Buffers that get a
// key or the plain secret are made secure. No lock: the owner's holds for the holder and its key.
class zvSecureData : public ZelvaneObject {
  public:
    zvSecureData() = default;
    ~zvSecureData() override { m_encrypted.secureClear(); }

    bool isEmpty() const { return m_encrypted.empty(); }
    unsigned int encryptedSize() const { return m_encrypted.getSize(); }
    void secureClear() { m_encrypted.secureClear(); }

    // A failed store leaves the holder empty.
    bool setSecData2(DataBuffer& key, const void* data, unsigned int n, LogBase& log);
    bool setSecData(DataBuffer& key, DataBuffer& plain);
    // Replaces what `out` holds. An empty holder is a success.
    bool getSecData(DataBuffer& key, DataBuffer& out, LogBase& log) const;
    void setFromSecureData(DataBuffer& key, DataBuffer& otherKey, const zvSecureData& other);

  private:
    DataBuffer m_encrypted;
};
