#pragma once

#include <cstddef>
#include <cstdint>

#include "core/containers/KeyedHash.h"

class ExtPtrArraySb;
class StringBuffer;

// Lets a list lose many of its strings one by one: it knows where each text stands, and a string that goes leaves its
// slot empty, so that nothing moves. The list may grow at its end meanwhile; for any other change the index is first
// dropped.
//
// Texts are told apart by a 64-bit hash, as StringSeen does it. Its owner serialises access.
class StringArrayIndex {
  public:
    // Of a list without empty slots. Null when memory is short.
    static StringArrayIndex* create(ExtPtrArraySb& strings);
    ~StringArrayIndex();
    StringArrayIndex(const StringArrayIndex&) = delete;
    StringArrayIndex& operator=(const StringArrayIndex&) = delete;

    int numStrings() const { return m_numStrings; }
    int slotOf(int index) const;  // -1 when there is no such string
    // For the string in the list's last slot. False when there is no room left for more.
    bool add();
    void remove(int slot);
    // The slots that have held a text, one behind the other; then -1. Some may be empty by now.
    int firstWith(const char* text, size_t size) const { return m_places[placeOf(zvKeyedHash(text, size))].slot; }
    int nextLike(int slot) const { return m_nextLike[slot]; }

    // More slots are empty than not: it is time to compact the list.
    bool isSparse() const;
    // Moves the strings of a list together.
    static void compact(ExtPtrArraySb& strings);

  private:
    struct Place {
        uint64_t hash;
        int slot;  // the last that got the text; -1 in a free place
    };

    explicit StringArrayIndex(ExtPtrArraySb& strings) : m_strings(strings) {}
    bool init();
    uint64_t placeOf(uint64_t hash) const;
    void enter(int slot, const StringBuffer& text);
    void count(int slot, int change);

    ExtPtrArraySb& m_strings;
    int m_numStrings = 0;
    int m_capacity = 0;         // in slots; a power of two
    Place* m_places = nullptr;  // twice as many
    int* m_nextLike = nullptr;  // for each slot, one before it with the same text, or -1
    int* m_counts = nullptr;    // a Fenwick tree of how many strings the slots hold
};
