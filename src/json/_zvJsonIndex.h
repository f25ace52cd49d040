#pragma once

#include <cstring>

#include "json/_zvJsonDoc.h"

// A name to look for, as it would be stored.
class _zvJsonName {
  public:
    _zvJsonName(const char* p, unsigned int n) : m_text{p, n}, m_short{_zvJsonValue::kNone} {
        if (n <= _zvJsonValue::kMaxShort) m_short = _zvJsonValue::shortText(p, n, true);
    }
    _zvJsonName(const _zvJsonText& text) : _zvJsonName(text.p, text.n) {}

    bool equals(const _zvJsonValue& name, const _zvJsonDoc& doc) const {
        if (m_short.kind() != _zvJsonValue::kNone) return name.m_bits == m_short.m_bits;
        const _zvJsonText text = doc.storedText(name);
        return text.n == m_text.n && !memcmp(text.p, m_text.p, text.n);
    }
    uint64_t hash() const;

  private:
    _zvJsonText m_text;
    _zvJsonValue m_short;  // kNone when it is too long for that
};

// Where the first member of each name stands in an object with many members: an open hash table in the document's
// memory. Whoever changes the object
// - calls `add` after a member has got its name, and `remove` before it loses it;
// - calls `shift` when members get other positions, or drops the index.
// Two names are taken for the same once in 10^19 pairs.
class _zvJsonIndex {
  public:
    // Null when memory is short.
    static _zvJsonIndex* create(const _zvJsonDoc& doc, const _zvJsonNode* object, _zvJsonPool& pool);
    void release(_zvJsonPool& pool);

    int find(const _zvJsonName& name) const;  // the position, or -1
    void add(uint32_t position);
    void remove(uint32_t position);
    // For members that stay in their order, and go no further than this. False when the index has to be dropped.
    bool shift(uint32_t distance) {
        static constexpr uint32_t kFar = 500;  // names to compare in a look-up
        m_shift += distance;
        return m_shift <= kFar;
    }
    void closeFront(uint32_t numHoles) { m_front += numHoles; }  // all members go so far towards the beginning
    bool isFull() const { return m_used >= m_mask / 4 * 3; }     // then it needs a larger one in its place

  private:
    struct Entry {
        uint32_t hash[2];
        uint32_t number : 31;     // the position at that time plus 1 and m_front; 0 in a free entry
        uint32_t isRepeated : 1;  // later members may have the name, too
    };

    _zvJsonIndex(const _zvJsonDoc& doc, const _zvJsonNode* object, uint32_t size);
    static size_t bytes(size_t size) { return sizeof(_zvJsonIndex) + size * sizeof(Entry); }
    Entry* entries() const { return reinterpret_cast<Entry*>(const_cast<_zvJsonIndex*>(this) + 1); }
    Entry& entryFor(const _zvJsonName& name) const;
    int positionOf(const Entry& entry, const _zvJsonName& name) const;
    void erase(Entry& entry);

    const _zvJsonDoc& m_doc;
    const _zvJsonNode* m_object;
    uint32_t m_mask;  // the number of entries, a power of 2, less 1
    uint32_t m_used;
    uint32_t m_front = 0;
    uint32_t m_shift = 0;  // no member is further from where its entry has it
};
