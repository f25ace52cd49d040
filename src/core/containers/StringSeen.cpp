#include "core/containers/StringSeen.h"

#include <new>

#include "core/containers/KeyedHash.h"
#include "core/strings/StringBuffer.h"

static uint64_t hashOf(const char* text, size_t length) {
    uint64_t hash = zvKeyedHash(text, length);
    return hash ? hash : 1;
}
static uint64_t hashOf(const StringBuffer& s) { return hashOf(s.getString(), s.getSize()); }
static uint64_t hashOf(const char* s) { return s ? hashOf(s, strlen(s)) : hashOf("", 0); }

StringSeen* StringSeen::createNewObject(int n) {
    if (n <= 0) return nullptr;
    uint64_t numSlots = 16;
    while (numSlots < static_cast<uint64_t>(n)) numSlots *= 2;
    auto* seen = new (std::nothrow) StringSeen;
    if (!seen || seen->resize(numSlots)) return seen;
    delete seen;
    return nullptr;
}

StringSeen::~StringSeen() { delete[] m_slots; }

// Where the hash is, or the free slot where it belongs.
uint64_t StringSeen::slotOf(uint64_t hash) const {
    uint64_t i = hash & m_mask;
    while (m_slots[i] && m_slots[i] != hash) i = (i + 1) & m_mask;
    return i;
}

bool StringSeen::resize(uint64_t numSlots) {
    auto* slots = new (std::nothrow) uint64_t[numSlots]();
    if (!slots) return false;
    uint64_t* old = m_slots;
    uint64_t numOld = old ? m_mask + 1 : 0;
    m_slots = slots;
    m_mask = numSlots - 1;
    for (uint64_t i = 0; i < numOld; ++i) {
        if (old[i]) m_slots[slotOf(old[i])] = old[i];
    }
    delete[] old;
    return true;
}

bool StringSeen::add(uint64_t hash) {
    if (m_slots[slotOf(hash)]) return false;
    uint64_t numSlots = m_mask + 1;
    if ((m_count + 1) * 4 > numSlots * 3 && !resize(numSlots * 2)) return false;
    m_slots[slotOf(hash)] = hash;
    ++m_count;
    return true;
}

void StringSeen::removeSeen(const StringBuffer& s) {
    uint64_t hole = slotOf(hashOf(s));
    if (!m_slots[hole]) return;
    --m_count;
    // Later hashes of the run move up when the hole would cut them off from where their search starts.
    for (uint64_t i = (hole + 1) & m_mask; m_slots[i]; i = (i + 1) & m_mask) {
        if (((i - m_slots[i]) & m_mask) < ((i - hole) & m_mask)) continue;
        m_slots[hole] = m_slots[i];
        hole = i;
    }
    m_slots[hole] = 0;
}

bool StringSeen::addSeen(const StringBuffer& s) { return add(hashOf(s)); }
bool StringSeen::addSeenStr(const char* s) { return add(hashOf(s)); }
bool StringSeen::alreadySeen(const StringBuffer& s) const { return m_slots[slotOf(hashOf(s))] != 0; }
bool StringSeen::alreadySeenStr(const char* s) const { return m_slots[slotOf(hashOf(s))] != 0; }
