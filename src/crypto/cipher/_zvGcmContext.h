#pragma once

#include <cstdint>

#include "core/base/SecureWipe.h"

// The key of GHASH with what makes multiplying by it fast. Every variant of the code adds what it needs on first use.
class _zvGcmContextTables {
  public:
    ~_zvGcmContextTables() { secureWipe(this, sizeof *this); }
    void setKey(const unsigned char* h) {
        memcpy(m_h, h, sizeof m_h);
        m_numPowers = 0;
    }

    static constexpr int kMaxPowers = 16;
    unsigned char m_h[16] = {};
    int m_numPowers = 0;
    alignas(64) unsigned char m_powers[kMaxPowers][16];  // of m_h, the highest first, for the carry-less multiplication
};

// The running state of one GCM message.
class _zvGcmContext {
  public:
    ~_zvGcmContext() { secureWipe(m_keyStream, sizeof m_keyStream); }

    _zvGcmContextTables m_tables;  // kept from message to message while the key is the same
    unsigned char m_initialCounter[16] = {};
    unsigned char m_counter[16] = {};    // the last one used
    unsigned char m_hash[16] = {};       // GHASH of all whole blocks so far
    unsigned char m_keyStream[16] = {};  // of the block that is not complete yet
    unsigned char m_partial[16] = {};    // its ciphertext
    unsigned int m_numPartial = 0;
    uint64_t m_aadBytes = 0;
    uint64_t m_textBytes = 0;
};
