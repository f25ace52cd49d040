#pragma once

#include <new>

#include "crypto/hash/HashState.h"

// What the digest objects have in common. They come ready for a message; after finalize, initialize starts the next.
// One object serves one thread at a time.
class HashObject {
  public:
    void initialize() { m_state.restart(); }
    void process(const unsigned char* data, unsigned int length) { m_state.add(data, length); }  // null: nothing
    // Writes the digest; without a place for it, nothing happens.
    void finalize(unsigned char* out) {
        if (out) m_state.finish(out);
    }

  protected:
    explicit HashObject(const HashAlgorithm& algorithm) : m_state(algorithm) {}

    HashState m_state;
};
