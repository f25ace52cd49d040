#pragma once

#include "core/base/NonRefCountedObj.h"

class StringBuffer;

// Remembers which strings were seen, at some 16 bytes each, by a 64-bit hash of theirs. Two strings are taken for the
// same once in 10^19 pairs, and nobody can choose such a pair. Its owner serialises access.
class StringSeen : public NonRefCountedObj {
  public:
    // For about n strings; it grows with more. Null when n isn't positive or memory is short.
    static StringSeen* createNewObject(int n);
    ~StringSeen() override;

    bool addSeen(const StringBuffer& s);  // false when it was there, and when memory is short
    bool alreadySeen(const StringBuffer& s) const;
    void removeSeen(const StringBuffer& s);
    bool addSeenStr(const char* s);
    bool alreadySeenStr(const char* s) const;

    // For lists that may hold a string several times: it stays until it was taken out as often as it was put in.
    bool countIn(const StringBuffer& s);  // false when memory is short
    void countOut(const StringBuffer& s);

  private:
    StringSeen() = default;
    bool add(uint64_t hash);
    void remove(uint64_t slot);
    uint64_t slotOf(uint64_t hash) const;
    bool resize(uint64_t numSlots);

    uint64_t* m_slots = nullptr;    // a power of two of hashes, 0 where there is none
    uint32_t* m_repeats = nullptr;  // beside each hash, how often it was put in again; null until the first time
    uint64_t m_mask = 0;
    uint64_t m_count = 0;
};
