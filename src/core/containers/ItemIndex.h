#pragma once

#include <cstddef>
#include <cstdint>

#include "core/containers/PlaceCounts.h"

class ExtPtrArray;
class ZelvaneObject;

// Lets a long list lose many of its items one by one, get new ones in front, and find them by their names: it knows
// which slots hold an item, so that nothing moves. The list may grow at its end meanwhile; for any other change the
// index is first dropped.
//
// Names are told apart by a 64-bit hash, as StringSeen does it. Its owner serialises access.
class ItemIndex {
  public:
    using HashOf = uint64_t (*)(const ZelvaneObject& item);  // the zvKeyedHash of its name

    // Of a list whose empty slots all stand in front. Null when memory is short.
    static ItemIndex* create(ExtPtrArray& items, HashOf hashOf);
    // Drops an index, which may be null, and closes the gaps of its list.
    static void drop(ItemIndex*& index);
    ~ItemIndex();
    ItemIndex(const ItemIndex&) = delete;
    ItemIndex& operator=(const ItemIndex&) = delete;

    int numItems() const { return m_numItems; }
    int slotOf(int index) const;  // -1 when there is no such item
    int indexOf(int slot) const { return static_cast<int>(m_counts.before(static_cast<uint32_t>(slot))); }
    // When one of these is false, the index has no room for the item and must be dropped.
    bool add();                         // the item in the list's last slot
    bool prepend(ZelvaneObject* item);  // which isn't in the list yet
    ZelvaneObject* remove(int slot);    // hands the item over; null when there is none

    // To be called before the ones below, after every change. False when memory is short.
    bool knowNames();
    // The slots with items of a name, one behind the other; then a negative number.
    int firstWith(uint64_t hash);
    int nextLike(int slot);

    // More slots are empty than not: it is time to drop the index, which closes the gaps.
    bool isSparse() const;

  private:
    struct Place {
        uint64_t hash;
        int first;  // the slots that got the name; kFree, or kNone when none holds it any more
        int last;
    };
    static constexpr int kFree = -1;
    static constexpr int kNone = -2;

    ItemIndex(ExtPtrArray& items, HashOf hashOf) : m_items(items), m_hashOf(hashOf) {}
    bool init();
    void clear();
    void closeGaps();
    bool openFront();
    bool isHeld(int slot) const;
    Place& placeOf(uint64_t hash) const;
    void enter(int slot, bool atFront);

    ExtPtrArray& m_items;
    HashOf m_hashOf;
    int m_numItems = 0;
    int m_numUnused = 0;        // slots in front that never held an item
    int m_capacity = 0;         // in slots; a power of two
    PlaceCounts m_counts{};     // of the slots that hold an item
    Place* m_places = nullptr;  // twice as many as slots
    int* m_nextLike = nullptr;  // for each slot, the next one with the same name, or kNone
};
