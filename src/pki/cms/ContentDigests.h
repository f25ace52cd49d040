#pragma once

#include <optional>

#include "crypto/hash/HashState.h"

// The digests of one content under several hashes, for which it is read once. Hashes go by their ids in _zvHash.
class ContentDigests {
  public:
    bool choose(int hashId);  // before reading; false when it was chosen already
    bool read(_zvDataSource& source, LogBase& log);
    uint64_t numBytes() const { return m_numBytes; }
    // A signature over attributes would also fit them as a content of its own, of a message without attributes.
    bool areOfSignedAttributes() const;

    // After reading. A digest that wasn't chosen is null, and equals nothing.
    const unsigned char* digest(int hashId) const;
    bool equals(int hashId, const DataBuffer& other) const;

  private:
    class Sink;
    struct Running {
        int hashId = 0;
        std::optional<HashState> state;
        Digest digest;
    };
    static constexpr int kMost = 12;

    Running m_hashes[kMost];
    int m_count = 0;
    uint64_t m_numBytes = 0;
    unsigned char m_beginning[24] = {};
};
