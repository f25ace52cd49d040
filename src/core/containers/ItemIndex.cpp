/*
 * Leaves the slot of a removed item empty and translates between item numbers and slots through
 * m_counts. Names are indexed only once knowNames is called: a hash table then leads to a chain of
 * slots for each name, which add and prepend extend. remove doesn't touch the chains; firstWith
 * and nextLike pass over emptied slots when they meet them. Dropping the index closes the gaps and
 * so makes the list an ordinary one again.
 */
#include "core/containers/ItemIndex.h"

#include <algorithm>
#include <new>

#include "core/containers/ExtPtrArray.h"

ItemIndex* ItemIndex::create(ExtPtrArray& items, HashOf hashOf) {
    auto* index = new (std::nothrow) ItemIndex(items, hashOf);
    if (!index || index->init()) return index;
    delete index;
    return nullptr;
}

void ItemIndex::drop(ItemIndex*& index) {
    if (!index) return;
    index->closeGaps();
    delete index;
    index = nullptr;
}

ItemIndex::~ItemIndex() { clear(); }

void ItemIndex::clear() {
    delete[] m_places;
    delete[] m_nextLike;
    delete[] m_counts.counts;
    m_places = nullptr;
    m_nextLike = nullptr;
    m_counts.counts = nullptr;
}

bool ItemIndex::init() {
    constexpr int kMostSlots = 1 << 29;
    const int size = m_items.getSize();
    if (size >= kMostSlots) return false;
    // Leaves room to grow by half at least: 100 items ask for 150 slots and get 256. The limit
    // above keeps the doubling within an int.
    m_capacity = 64;
    while (m_capacity < size + size / 2) m_capacity *= 2;
    m_counts.size = static_cast<uint32_t>(m_capacity);
    m_counts.counts = new (std::nothrow) uint32_t[PlaceCounts::numCounts(m_counts.size)];
    if (!m_counts.counts) return false;
    m_numUnused = 0;
    while (m_numUnused < size && !isHeld(m_numUnused)) ++m_numUnused;
    // Takes all slots behind the empty ones in front for held, hence the demand that a new index
    // gets a list without gaps further on.
    m_counts.takeOnly(static_cast<uint32_t>(m_numUnused), static_cast<uint32_t>(size));
    m_numItems = size - m_numUnused;
    return true;
}

// ---- Slots ----

bool ItemIndex::isHeld(int slot) const { return m_items.elementAt(slot) != nullptr; }

int ItemIndex::slotOf(int index) const {
    if (index < 0 || index >= m_numItems) return -1;
    // Without gaps an item's slot is a plain offset, and the search in the counts is saved. If
    // slots 2 and 4 of five are held and 0 and 1 were never used, 2 + 2 < 5 shows a gap, and index
    // 1 gives slot 4.
    const bool hasGaps = m_numUnused + m_numItems < m_items.getSize();
    return hasGaps ? static_cast<int>(m_counts.nth(static_cast<uint32_t>(index))) : m_numUnused + index;
}

bool ItemIndex::add() {
    const int slot = m_items.getSize() - 1;
    if (slot >= m_capacity) return false;
    enter(slot, false);
    m_counts.take(static_cast<uint32_t>(slot));
    ++m_numItems;
    return true;
}

// Slots that have held an item are still in the chain of its name.
bool ItemIndex::prepend(ZelvaneObject* item) {
    // The unused slots in front are filled from the back to the front; openFront makes new ones
    // when they run out.
    if ((m_numUnused == 0 && !openFront()) || !m_items.setAt(m_numUnused - 1, item)) return false;
    --m_numUnused;
    enter(m_numUnused, true);
    m_counts.take(static_cast<uint32_t>(m_numUnused));
    ++m_numItems;
    return true;
}

ZelvaneObject* ItemIndex::remove(int slot) {
    ZelvaneObject* const item = m_items.elementAt(slot);
    if (!item) return nullptr;
    m_items.zeroAt(slot);
    m_counts.free(static_cast<uint32_t>(slot));
    --m_numItems;
    return item;
}

bool ItemIndex::isSparse() const { return m_numItems < m_items.getSize() / 2; }

void ItemIndex::closeGaps() {
    if (m_numItems == m_items.getSize()) return;
    int kept = 0;
    for (int i = 0; i < m_items.getSize(); ++i) {
        // `kept` never passes i, so each item swaps into the first gap and the order stays: null,
        // A, null, B becomes A, B, null, null.
        if (isHeld(i)) m_items.swap(i, kept++);
    }
    m_items.trimNulls();
}

// Every item moves, so the index begins anew.
bool ItemIndex::openFront() {
    closeGaps();
    // Room for half as many again, so that moving everything stays rare; the 1 gives an empty list
    // room, too. Ten items get 6 free slots and move to slots 6 to 15.
    const int size = m_items.getSize(), room = size / 2 + 1;
    const bool hasRoom = m_items.setAt(size + room - 1, nullptr);
    if (hasRoom) {
        // From the back, so that each target slot is already empty.
        for (int i = size - 1; i >= 0; --i) m_items.swap(i, i + room);
    } else {
        m_items.trimNulls();
    }
    clear();
    // init runs even without room, since closing the gaps has moved the items and clear has
    // discarded the counts.
    return init() && hasRoom;
}

// ---- Names ----

bool ItemIndex::knowNames() {
    if (m_places) return true;
    const auto capacity = static_cast<size_t>(m_capacity);
    m_nextLike = new (std::nothrow) int[capacity];
    // Each slot enters at most one name, so at least half of the places stay free and the search
    // in placeOf always ends.
    m_places = m_nextLike ? new (std::nothrow) Place[2 * capacity] : nullptr;
    if (!m_places) {
        delete[] m_nextLike;
        m_nextLike = nullptr;
        return false;
    }
    std::fill_n(m_places, 2 * capacity, Place{0, kFree, kFree});
    for (int slot = m_numUnused; slot < m_items.getSize(); ++slot) enter(slot, false);
    return true;
}

// Gives the place of the hash or, if it is new, the free place where it belongs. Places are never
// freed again, so no search breaks off early.
ItemIndex::Place& ItemIndex::placeOf(uint64_t hash) const {
    const uint64_t mask = 2 * static_cast<uint64_t>(m_capacity) - 1;
    uint64_t i = hash & mask;
    while (m_places[i].first != kFree && m_places[i].hash != hash) i = (i + 1) & mask;
    return m_places[i];
}

void ItemIndex::enter(int slot, bool atFront) {
    const ZelvaneObject* const item = m_places ? m_items.elementAt(slot) : nullptr;
    if (!item) return;
    const uint64_t hash = m_hashOf(*item);
    Place& place = placeOf(hash);
    m_nextLike[slot] = kNone;
    // Either the name is new or its chain has run out; in both cases the chain starts afresh with
    // this slot.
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

// Moves the start of the chain past emptied slots for good, so later calls don't walk over them
// again.
int ItemIndex::firstWith(uint64_t hash) {
    Place& place = placeOf(hash);
    while (place.first >= 0 && !isHeld(place.first)) place.first = m_nextLike[place.first];
    return place.first;
}

// Goes past empty slots only once. The last slot of a chain stays in it, as the next one will follow it.
int ItemIndex::nextLike(int slot) {
    int next = m_nextLike[slot];
    while (next >= 0 && !isHeld(next) && m_nextLike[next] >= 0) next = m_nextLike[next];
    // In a chain 3, 5, 8, 9 with 5 and 8 emptied, slot 3 now points to 9. If 9 is empty as well,
    // the link stays but the answer is kNone; an item appended later is linked behind 9 and is
    // found through it.
    m_nextLike[slot] = next;
    return next >= 0 && isHeld(next) ? next : kNone;
}
