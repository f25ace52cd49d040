#include "objects/StringArrayIndex.h"

#include <algorithm>
#include <new>

#include "core/containers/ExtPtrArraySb.h"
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
    delete[] m_counts;
}

bool StringArrayIndex::init() {
    constexpr int kMostSlots = 1 << 29;
    const int size = m_strings.getSize();
    if (size >= kMostSlots) return false;
    m_capacity = 64;
    while (m_capacity < size + size / 2) m_capacity *= 2;
    const auto capacity = static_cast<size_t>(m_capacity);
    m_places = new (std::nothrow) Place[2 * capacity];
    m_nextLike = new (std::nothrow) int[capacity];
    m_counts = new (std::nothrow) int[capacity + 1]();
    if (!m_places || !m_nextLike || !m_counts) return false;
    std::fill_n(m_places, 2 * capacity, Place{0, -1});

    for (int slot = 0; slot < size; ++slot) {
        const StringBuffer* text = m_strings.sbAt(slot);
        if (!text) return false;
        enter(slot, *text);
    }
    m_numStrings = size;
    for (int i = 1; i <= m_capacity; ++i) {
        if (i <= size) ++m_counts[i];
        const int above = i + (i & -i);
        if (above <= m_capacity) m_counts[above] += m_counts[i];
    }
    return true;
}

uint64_t StringArrayIndex::placeOf(uint64_t hash) const {
    const uint64_t mask = 2 * static_cast<uint64_t>(m_capacity) - 1;
    uint64_t i = hash & mask;
    while (m_places[i].slot >= 0 && m_places[i].hash != hash) i = (i + 1) & mask;
    return i;
}

void StringArrayIndex::enter(int slot, const StringBuffer& text) {
    const uint64_t hash = zvKeyedHash(text.getString(), text.getSize());
    Place& place = m_places[placeOf(hash)];
    m_nextLike[slot] = place.slot;
    place = {hash, slot};
}

void StringArrayIndex::count(int slot, int change) {
    m_numStrings += change;
    for (int i = slot + 1; i <= m_capacity; i += i & -i) m_counts[i] += change;
}

int StringArrayIndex::slotOf(int index) const {
    if (index < 0 || index >= m_numStrings) return -1;
    int slot = 0;
    for (int step = m_capacity; step > 0; step /= 2) {
        if (slot + step > m_capacity || m_counts[slot + step] > index) continue;
        slot += step;
        index -= m_counts[slot];
    }
    return slot;
}

bool StringArrayIndex::add() {
    const int slot = m_strings.getSize() - 1;
    const StringBuffer* text = m_strings.sbAt(slot);
    if (!text || slot >= m_capacity) return false;
    enter(slot, *text);
    count(slot, 1);
    return true;
}

void StringArrayIndex::remove(int slot) {
    m_strings.zeroAt(slot);
    count(slot, -1);
}

bool StringArrayIndex::isSparse() const { return m_numStrings < m_strings.getSize() / 2; }

void StringArrayIndex::compact(ExtPtrArraySb& strings) {
    int kept = 0;
    for (int i = 0; i < strings.getSize(); ++i) {
        if (strings.sbAt(i)) strings.swap(i, kept++);
    }
    strings.trimNulls();
}
