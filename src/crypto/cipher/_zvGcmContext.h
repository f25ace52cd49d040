#pragma once

#include <cstdint>
#include <cstring>

#include "core/base/Wipe.h"

// The key of GHASH with what makes multiplying by it fast. Every variant of the code adds what it needs on first use.
class _zvGcmContextTables {
  public:
    ~_zvGcmContextTables() {
        wipeMemory(m_h, sizeof m_h);
        wipeMemory(m_powers + kMaxPowers - m_numPowers, sizeof m_powers[0] * m_numPowers);
    }
    void setKey(const unsigned char* h) {
        memcpy(m_h, h, sizeof m_h);
        m_numPowers = 0;
    }

    static constexpr unsigned int kMaxPowers = 16;
    unsigned char m_h[16] = {};
    unsigned int m_numPowers = 0;
    alignas(16) unsigned char m_powers[kMaxPowers][16];  // of m_h, the lowest last, for the carry-less multiplication
};

// The running state of one GCM message.
class _zvGcmContext {
  public:
    ~_zvGcmContext() {
        wipeMemory(m_tagMask, sizeof m_tagMask);
        wipeMemory(m_keyStream, sizeof m_keyStream);
    }

    _zvGcmContextTables m_tables;   // kept from message to message while the key is the same
    unsigned char m_hash[16] = {};  // of all whole blocks so far
    unsigned char m_counter[16];    // the next one to encrypt
    unsigned char m_tagMask[16];    // the first counter, encrypted
    unsigned int m_numPartial = 0;  // bytes of a block that is not complete yet:
    unsigned char m_partial[16];    // its ciphertext
    unsigned char m_keyStream[16];  // and its key stream
    uint64_t m_aadBytes = 0;
    uint64_t m_textBytes = 0;
};
