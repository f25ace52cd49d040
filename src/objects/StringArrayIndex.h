#pragma once

#include <cstddef>
#include <cstdint>

#include "core/containers/PlaceCounts.h"

class ExtPtrArraySb;
class StringBuffer;

// Lets a list lose many of its strings one by one, get new ones in front, and find them by their texts: it knows which
// slots hold a string, so that nothing moves. The list may grow at its end meanwhile; for any other change the index is
// first dropped.
//
// Texts are told apart by a 64-bit hash, as StringSeen does it. Its owner serialises access.
class StringArrayIndex {
  public:
    // Of a list whose empty slots all stand in front. Null when memory is short.
    static StringArrayIndex* create(ExtPtrArraySb& strings);
    ~StringArrayIndex();
    StringArrayIndex(const StringArrayIndex&) = delete;
    StringArrayIndex& operator=(const StringArrayIndex&) = delete;

    int numStrings() const { return m_numStrings; }
    int slotOf(int index) const;  // -1 when there is no such string
    int indexOf(int slot) const { return static_cast<int>(m_counts.before(static_cast<uint32_t>(slot))); }
    // For the string in the list's last slot. False when there is no room left for more.
    bool add();
    bool prepend(StringBuffer* s);  // the same, but false changes nothing
    void remove(int slot);

    // To be called before the ones below. False when memory is short.
    bool knowTexts();
    // The slots that have held a text, one behind the other; then a negative number. Some may be empty by now.
    int firstWith(const char* text, size_t size);
    int nextLike(int slot) const { return m_nextLike[slot]; }
    int find(const char* text, int fromSlot);  // -1 when there is none

    // More slots are empty than not: it is time to compact the list.
    bool isSparse() const;
    // Moves the strings of a list together.
    static void compact(ExtPtrArraySb& strings);
    // Gives a list without empty slots some in front. False when memory is short.
    static bool openFront(ExtPtrArraySb& strings);

  private:
    struct Place {
        uint64_t hash;
        int first;  // the slots that got the text; kFree, or kNone when none holds it any more
        int last;
    };
    static constexpr int kFree = -1;
    static constexpr int kNone = -2;

    explicit StringArrayIndex(ExtPtrArraySb& strings) : m_strings(strings) {}
    bool init();
    Place& placeOf(uint64_t hash) const;
    void enter(int slot, bool atFront);

    ExtPtrArraySb& m_strings;
    int m_numStrings = 0;
    int m_numUnused = 0;        // slots in front that never held a string
    int m_capacity = 0;         // in slots; a power of two
    PlaceCounts m_counts{};     // of the slots that hold a string
    Place* m_places = nullptr;  // twice as many as slots
    int* m_nextLike = nullptr;  // for each slot, the next one with the same text, or kNone
};
