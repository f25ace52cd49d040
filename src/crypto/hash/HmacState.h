#pragma once

#include "crypto/hash/HashState.h"

// A running HMAC (RFC 2104). The key is taken in once, for any number of messages. No allocation.
class HmacState {
  public:
    HmacState(const HashAlgorithm& algorithm, const void* key, size_t keyLength);
    ~HmacState();

    void add(const void* data, size_t n) { m_state.add(data, n); }
    void addSet(const _zvBufferSet& pieces) { m_state.addSet(pieces); }
    // Writes the algorithm's digestSize bytes; the next message may follow.
    void finish(unsigned char* mac);

  private:
    void startMessage() { m_state.resume(m_inner, m_state.algorithm().blockSize); }

    // The chaining values after the two key blocks.
    HashWords m_inner;
    HashWords m_outer;
    HashState m_state;
};
