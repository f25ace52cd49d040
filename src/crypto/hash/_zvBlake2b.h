#pragma once

#include "crypto/hash/HashState.h"

class DataBuffer;

// BLAKE2b (RFC 7693): digests of 1 to 64 bytes, with a key of up to 64 bytes or none. Everything is wiped with the
// object. One object serves one thread at a time.
class _zvBlake2b {
  public:
    _zvBlake2b() = default;
    ~_zvBlake2b();
    static _zvBlake2b* createNewObject();    // for delete; null: no memory
    void copyFrom(const _zvBlake2b& other);  // forks a running digest

    // Starts a digest, at any time. False for lengths out of range; the object then gives no digest.
    bool initialize(unsigned int outlen, const void* key, unsigned int keylen);
    void update(const void* data, unsigned int length) { m_state.add(data, length); }
    bool updateFrom(_zvDataSource& source, ProgressMonitor* monitor, LogBase& log) {  // as HashState::addSource
        return m_state.addSource(source, monitor, log, nullptr);
    }
    // Writes or appends outlen bytes. Then initialize comes next.
    void final(unsigned char* out);
    bool final_db(DataBuffer& out);

    // In one call; false, and nothing delivered, for lengths out of range.
    static bool blake2_db(const void* data, unsigned int length, const void* key, unsigned int keylen,
                          unsigned int outlen, DataBuffer& out);
    static bool blake2_bytes(const void* data, unsigned int length, const void* key, unsigned int keylen,
                             unsigned int outlen, unsigned char* out);

  private:
    HashState m_state{kBlake2b_512};
    unsigned int m_outlen = 0;  // 0 until a digest has been started
};
