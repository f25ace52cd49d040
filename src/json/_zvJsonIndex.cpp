/*
 * Keeps a hash table over the members of one object, so that a name leads to its first member
 * without a walk through all. Entries hold a hash and a number that gives the position, not the
 * name, so positionOf confirms a hit against the object's slots. Look-ups and changes start with
 * entryFor, which needs a free entry to be sure to end. add and remove read the name from its
 * slot, so it must be there at the time.
 */
#include "json/_zvJsonIndex.h"

#include <algorithm>
#include <cstring>
#include <new>

#include "core/containers/KeyedHash.h"

uint64_t _zvJsonName::hash() const { return zvKeyedHash(m_text.p, m_text.n); }

_zvJsonIndex::_zvJsonIndex(const _zvJsonDoc& doc, const _zvJsonNode* object, uint32_t size)
    : m_doc(doc), m_object(object), m_mask(size - 1), m_used(0) {
    memset(static_cast<void*>(entries()), 0, size * sizeof(Entry));
}

_zvJsonIndex* _zvJsonIndex::create(const _zvJsonDoc& doc, const _zvJsonNode* object, _zvJsonPool& pool) {
    // At least two entries a member: 100 members give 256.
    uint64_t size = 64;
    while (size < uint64_t{object->m_count} * 2) size *= 2;
    void* const memory = size < UINT32_MAX / 2 ? pool.allocate(bytes(size)) : nullptr;
    if (!memory) return nullptr;
    auto* index = new (memory) _zvJsonIndex(doc, object, static_cast<uint32_t>(size));
    for (uint32_t i = 0; i < object->m_count; ++i) {
        if (object->nameAt(i).kind() != _zvJsonValue::kNone) index->add(i);
    }
    return index;
}

void _zvJsonIndex::release(_zvJsonPool& pool) { pool.release(this, bytes(size_t{m_mask} + 1)); }

// The one with that name, or the free one where it belongs, which has the hash already.
_zvJsonIndex::Entry& _zvJsonIndex::entryFor(const _zvJsonName& name) const {
    const uint64_t hash = name.hash();
    const auto low = static_cast<uint32_t>(hash), high = static_cast<uint32_t>(hash >> 32);
    Entry* entry = entries() + (low & m_mask);
    while (entry->number && (entry->hash[0] != low || entry->hash[1] != high))
        entry = entries() + ((entry - entries() + 1) & m_mask);
    // A free entry stays free with a hash in it, as its number is still 0.
    entry->hash[0] = low;
    entry->hash[1] = high;
    return *entry;
}

int _zvJsonIndex::positionOf(const Entry& entry, const _zvJsonName& name) const {
    if (!entry.number) return -1;
    // With number 11, m_front 2 and m_shift 1, the noted position is 8, and 7 to 9 are compared.
    const int64_t noted = int64_t{entry.number} - 1 - m_front, last = m_object->m_count - int64_t{1};
    const _zvJsonValue* const slots = m_object->slots();
    for (int64_t i = std::max<int64_t>(noted - m_shift, 0); i <= std::min(noted + m_shift, last); ++i) {
        if (name.equals(slots[2 * i], m_doc)) return static_cast<int>(i);
    }
    return -1;
}

int _zvJsonIndex::find(const _zvJsonName& name) const { return positionOf(entryFor(name), name); }

void _zvJsonIndex::add(uint32_t position) {
    Entry& entry = entryFor(m_doc.storedText(m_object->nameAt(position)));
    const uint32_t number = position + 1 + m_front, known = entry.number;
    if (!known) ++m_used;
    entry.isRepeated = known != 0;
    // The smallest number stays, which is that of the first member.
    if (!known || number < known) entry.number = number;
}

void _zvJsonIndex::remove(uint32_t position) {
    const _zvJsonName name(m_doc.storedText(m_object->nameAt(position)));
    Entry& entry = entryFor(name);
    // A later member of the same name goes; the entry still has the first.
    if (positionOf(entry, name) != static_cast<int>(position)) return;
    // The next member of that name takes over the entry. If none is left, the entry goes.
    while (entry.isRepeated && ++position < m_object->m_count) {
        if (!name.equals(m_object->nameAt(position), m_doc)) continue;
        entry.number = position + 1 + m_front;
        return;
    }
    erase(entry);
}

void _zvJsonIndex::erase(Entry& gone) {
    auto hole = static_cast<uint32_t>(&gone - entries());
    // Later entries of the run move up when the hole would cut them off from where their search starts.
    for (uint32_t i = (hole + 1) & m_mask; entries()[i].number; i = (i + 1) & m_mask) {
        // With the hole at 5, an entry at 7 whose search starts at 6 stays, and one that starts at
        // 5 moves.
        if (((i - entries()[i].hash[0]) & m_mask) < ((i - hole) & m_mask)) continue;
        entries()[hole] = entries()[i];
        hole = i;
    }
    entries()[hole].number = 0;
    --m_used;
}
