#include "objects/StringArrayIndex.h"

#include <algorithm>
#include <new>

#include "core/containers/ExtPtrArraySb.h"
#include "core/containers/KeyedHash.h"
#include "core/strings/StringBuffer.h"

StringArrayIndex* StringArrayIndex::create(ExtPtrArraySb& strings) {
    auto* index = new (std::nothrow) StringArrayIndex(strings);
    if (!index || index->init()) return index;
    delete index;
    return nullptr;
}

StringArrayIndex::~StringArrayIndex() {
    delete[] m_places;
    delete[] m_nextLike;
    delete[] m_counts.counts;
}

bool StringArrayIndex::init() {
    constexpr int kMostSlots = 1 << 29;
    const int size = m_strings.getSize();
    if (size >= kMostSlots) return false;
    m_capacity = 64;
    while (m_capacity < size + size / 2) m_capacity *= 2;
    m_counts.size = static_cast<uint32_t>(m_capacity);
    m_counts.counts = new (std::nothrow) uint32_t[PlaceCounts::numCounts(m_counts.size)];
    if (!m_counts.counts) return false;
    while (m_numUnused < size && !m_strings.sbAt(m_numUnused)) ++m_numUnused;
    m_counts.takeOnly(static_cast<uint32_t>(m_numUnused), static_cast<uint32_t>(size));
    m_numStrings = size - m_numUnused;
    return true;
}

// ---- Slots ----

int StringArrayIndex::slotOf(int index) const {
    return index < 0 || index >= m_numStrings ? -1 : static_cast<int>(m_counts.nth(static_cast<uint32_t>(index)));
}

bool StringArrayIndex::add() {
    const int slot = m_strings.getSize() - 1;
    if (slot >= m_capacity) return false;
    enter(slot, false);
    m_counts.take(static_cast<uint32_t>(slot));
    ++m_numStrings;
    return true;
}

// Slots that have held a string are still in the chain of its text.
bool StringArrayIndex::prepend(StringBuffer* s) {
    if (m_numUnused == 0 || !m_strings.setAt(m_numUnused - 1, s)) return false;
    --m_numUnused;
    enter(m_numUnused, true);
    m_counts.take(static_cast<uint32_t>(m_numUnused));
    ++m_numStrings;
    return true;
}

void StringArrayIndex::remove(int slot) {
    m_strings.zeroAt(slot);
    m_counts.free(static_cast<uint32_t>(slot));
    --m_numStrings;
}

bool StringArrayIndex::isSparse() const { return m_numStrings < m_strings.getSize() / 2; }

void StringArrayIndex::compact(ExtPtrArraySb& strings) {
    int kept = 0;
    for (int i = 0; i < strings.getSize(); ++i) {
        if (strings.sbAt(i)) strings.swap(i, kept++);
    }
    strings.trimNulls();
}

bool StringArrayIndex::openFront(ExtPtrArraySb& strings) {
    const int size = strings.getSize(), room = size / 2 + 1;
    if (!strings.setAt(size + room - 1, nullptr)) {
        strings.trimNulls();
        return false;
    }
    for (int i = size - 1; i >= 0; --i) strings.swap(i, i + room);
    return true;
}

// ---- Texts ----

bool StringArrayIndex::knowTexts() {
    if (m_places) return true;
    const auto capacity = static_cast<size_t>(m_capacity);
    m_nextLike = new (std::nothrow) int[capacity];
    m_places = m_nextLike ? new (std::nothrow) Place[2 * capacity] : nullptr;
    if (!m_places) {
        delete[] m_nextLike;
        m_nextLike = nullptr;
        return false;
    }
    std::fill_n(m_places, 2 * capacity, Place{0, kFree, kFree});
    for (int slot = m_numUnused; slot < m_strings.getSize(); ++slot) enter(slot, false);
    return true;
}

StringArrayIndex::Place& StringArrayIndex::placeOf(uint64_t hash) const {
    const uint64_t mask = 2 * static_cast<uint64_t>(m_capacity) - 1;
    uint64_t i = hash & mask;
    while (m_places[i].first != kFree && m_places[i].hash != hash) i = (i + 1) & mask;
    return m_places[i];
}

void StringArrayIndex::enter(int slot, bool atFront) {
    const StringBuffer* text = m_strings.sbAt(slot);
    if (!m_places || !text) return;
    const uint64_t hash = zvKeyedHash(text->getString(), text->getSize());
    Place& place = placeOf(hash);
    m_nextLike[slot] = kNone;
    if (place.first < 0) {
        place = {hash, slot, slot};
    } else if (atFront) {
        m_nextLike[slot] = place.first;
        place.first = slot;
    } else {
        m_nextLike[place.last] = slot;
        place.last = slot;
    }
}

int StringArrayIndex::firstWith(const char* text, size_t size) {
    Place& place = placeOf(zvKeyedHash(text, size));
    while (place.first >= 0 && !m_strings.sbAt(place.first)) place.first = m_nextLike[place.first];
    return place.first;
}

// Goes through the slots with that text and through all, so that neither many like it nor a long way costs much.
int StringArrayIndex::find(const char* text, int fromSlot) {
    int like = firstWith(text, strlen(text));
    for (int slot = fromSlot; like >= 0; ++slot, like = nextLike(like)) {
        if (like >= fromSlot && m_strings.sbAt(like)) return like;
        const StringBuffer* s = m_strings.sbAt(slot);
        if (s && s->equals(text)) return slot;
    }
    return -1;
}
