/*
 * Keeps a set of 64-bit hashes in an open-addressing table with linear probing, where the strings
 * themselves aren't stored. The public methods hash their string, let slotOf find its place and
 * then test, fill or empty that slot. A second array, made when a string first repeats, runs
 * parallel to the slots, so whatever moves a hash must move its count too. createNewObject is the
 * way in, because the other methods need the slots that its resize makes.
 */
#include "core/containers/StringSeen.h"

#include <new>

#include "core/containers/KeyedHash.h"
#include "core/strings/StringBuffer.h"

static uint64_t hashOf(const char* text, size_t length) {
    // Zero marks a free slot, so a text that hashes to 0 is filed under 1.
    uint64_t hash = zvKeyedHash(text, length);
    return hash ? hash : 1;
}
static uint64_t hashOf(const StringBuffer& s) { return hashOf(s.getString(), s.getSize()); }
static uint64_t hashOf(const char* s) { return s ? hashOf(s, strlen(s)) : hashOf("", 0); }

StringSeen* StringSeen::createNewObject(int n) {
    if (n <= 0) return nullptr;
    // A power of two lets a mask replace the division: 100 strings get 128 slots and the mask 127.
    uint64_t numSlots = 16;
    while (numSlots < static_cast<uint64_t>(n)) numSlots *= 2;
    auto* seen = new (std::nothrow) StringSeen;
    if (!seen || seen->resize(numSlots)) return seen;
    delete seen;
    return nullptr;
}

StringSeen::~StringSeen() {
    delete[] m_slots;
    delete[] m_repeats;
}

// Where the hash is, or the free slot where it belongs.
uint64_t StringSeen::slotOf(uint64_t hash) const {
    uint64_t i = hash & m_mask;
    while (m_slots[i] && m_slots[i] != hash) i = (i + 1) & m_mask;
    return i;
}

bool StringSeen::resize(uint64_t numSlots) {
    auto* slots = new (std::nothrow) uint64_t[numSlots]();
    auto* repeats = m_repeats ? new (std::nothrow) uint32_t[numSlots]() : nullptr;
    // Both arrays must be there before any member changes, so a failure leaves the old table
    // working.
    if (!slots || (m_repeats && !repeats)) {
        delete[] slots;
        delete[] repeats;
        return false;
    }
    uint64_t* old = m_slots;
    uint32_t* oldRepeats = m_repeats;
    uint64_t numOld = old ? m_mask + 1 : 0;
    m_slots = slots;
    m_repeats = repeats;
    m_mask = numSlots - 1;
    for (uint64_t i = 0; i < numOld; ++i) {
        if (!old[i]) continue;
        // The new mask takes in more bits of the hash, so each entry has to be placed anew.
        uint64_t slot = slotOf(old[i]);
        m_slots[slot] = old[i];
        if (repeats) repeats[slot] = oldRepeats[i];
    }
    delete[] old;
    delete[] oldRepeats;
    return true;
}

bool StringSeen::add(uint64_t hash) {
    if (m_slots[slotOf(hash)]) return false;
    uint64_t numSlots = m_mask + 1;
    // At most three quarters get filled, which leaves slotOf a free slot to stop at. With 16 slots
    // the 13th hash makes 52 > 48 and doubles the table; the slot is then searched again under the
    // new mask.
    if ((m_count + 1) * 4 > numSlots * 3 && !resize(numSlots * 2)) return false;
    m_slots[slotOf(hash)] = hash;
    ++m_count;
    return true;
}

void StringSeen::remove(uint64_t hole) {
    if (!m_slots[hole]) return;
    --m_count;
    // Later hashes of the run move up when the hole would cut them off from where their search starts.
    for (uint64_t i = (hole + 1) & m_mask; m_slots[i]; i = (i + 1) & m_mask) {
        // The distances wrap with the mask. With 16 slots, a hole at 15 and a hash at slot 1, the
        // hole is 2 back: a hash that starts at 0 is 1 from its start and stays, one that starts
        // at 15 is 2 away and moves.
        if (((i - m_slots[i]) & m_mask) < ((i - hole) & m_mask)) continue;
        m_slots[hole] = m_slots[i];
        if (m_repeats) m_repeats[hole] = m_repeats[i];
        hole = i;
    }
    m_slots[hole] = 0;
    // The next hash to land here must start without repeats.
    if (m_repeats) m_repeats[hole] = 0;
}

bool StringSeen::countIn(const StringBuffer& s) {
    const uint64_t hash = hashOf(s);
    const uint64_t slot = slotOf(hash);
    if (!m_slots[slot]) return add(hash);
    if (!m_repeats) m_repeats = new (std::nothrow) uint32_t[m_mask + 1]();
    if (!m_repeats) return false;
    ++m_repeats[slot];
    return true;
}

void StringSeen::countOut(const StringBuffer& s) {
    const uint64_t slot = slotOf(hashOf(s));
    if (m_repeats && m_repeats[slot]) {
        --m_repeats[slot];
    } else {
        remove(slot);
    }
}

void StringSeen::removeSeen(const StringBuffer& s) { remove(slotOf(hashOf(s))); }
bool StringSeen::addSeen(const StringBuffer& s) { return add(hashOf(s)); }
bool StringSeen::addSeenStr(const char* s) { return add(hashOf(s)); }
bool StringSeen::alreadySeen(const StringBuffer& s) const { return m_slots[slotOf(hashOf(s))] != 0; }
bool StringSeen::alreadySeenStr(const char* s) const { return m_slots[slotOf(hashOf(s))] != 0; }
