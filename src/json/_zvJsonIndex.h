#pragma once

#include "core/containers/PlaceCounts.h"

// Where the first member of each name stands, for lookups in objects with many members: an open hash table. It lives
// until members are inserted between others or moved.
//
// Members keep the numbers that they got in order, whoever leaves or comes before them. So that little moves, the slots
// of those that leave near the beginning stay free there, for others that come first. Those that leave in the middle
// may leave a hole, a slot without a name, which counts as a member until the document closes it.
struct _zvJsonIndex {
    struct Entry {
        static constexpr uint32_t kRepeated = 1u << 31;  // later members may have the name, too

        uint32_t hash;
        uint32_t member;  // its number plus 1; 0 is a free entry

        uint32_t number() const { return (member & ~kRepeated) - 1; }
    };

    static size_t bytes(size_t numEntries) { return sizeof(_zvJsonIndex) + numEntries * sizeof(Entry); }
    size_t bytes() const { return bytes(size()); }
    size_t size() const { return size_t{mask} + 1; }
    Entry* entries() { return reinterpret_cast<Entry*>(this + 1); }

    // Where a member stands now, and which one stands there.
    PlaceCounts counts() const { return {present, static_cast<uint32_t>(size())}; }
    uint32_t positionOf(uint32_t number) const { return present ? counts().before(number) : number; }
    uint32_t numberAt(uint32_t position) const { return present ? counts().nth(position) : position; }

    bool isFull() const { return used >= mask / 4 * 3 || numbered > mask; }
    bool hasNumberInFront() const { return !isFull() && numberAt(0) > 0; }

    void erase(Entry& gone) {
        auto hole = static_cast<uint32_t>(&gone - entries());
        // Later entries of the run move up when the hole would cut them off from where their search starts.
        for (uint32_t i = (hole + 1) & mask; entries()[i].member; i = (i + 1) & mask) {
            if (((i - entries()[i].hash) & mask) < ((i - hole) & mask)) continue;
            entries()[hole] = entries()[i];
            hole = i;
        }
        entries()[hole].member = 0;
        --used;
    }

    uint32_t mask;      // the number of entries, a power of 2, less 1
    uint32_t used;      // entries
    uint32_t numbered;  // members so far
    uint32_t numFree;   // slots before the first member, in members
    uint32_t* present;  // the counts of the members that are there; null as long as none has left
    uint32_t numHoles;
    uint32_t firstHole;  // the slots between which all holes are
    uint32_t lastHole;
};
