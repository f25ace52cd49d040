#include "objects/StringList.h"

#include <algorithm>
#include <climits>
#include <cstring>
#include <memory>

#include "core/containers/ItemIndex.h"
#include "core/containers/KeyedHash.h"
#include "core/containers/StringSeen.h"
#include "core/strings/StringBuffer.h"

static constexpr int kLongList = 100;

StringList::~StringList() {
    delete m_seen;
    delete m_index;
}

// ---- The index of a long list ----

static uint64_t hashOf(const ZelvaneObject& item) {
    const auto& s = static_cast<const StringBuffer&>(item);
    return zvKeyedHash(s.getString(), s.getSize());
}

int StringList::slotOf(int index) const { return m_index ? m_index->slotOf(index) : index; }
int StringList::count() const { return m_index ? m_index->numItems() : m_strings.getSize(); }

const ExtPtrArraySb& StringList::all() const {
    if (m_index) dropIndex();
    return m_strings;
}

void StringList::dropIndex() const {
    ItemIndex::drop(m_index);
    m_numShifts = 0;
    m_numCompared = 0;
}

// Whether there is an index for a removal, or for a string in front. It pays when several follow one another.
bool StringList::isIndexed() {
    constexpr int kSeveral = 4;
    if (m_index && m_index->isSparse()) {
        dropIndex();
        m_numShifts = kSeveral;
    }
    if (!m_index && m_strings.getSize() >= kLongList && ++m_numShifts > kSeveral)
        m_index = ItemIndex::create(m_strings, hashOf);
    return m_index != nullptr;
}

// ---- Which strings there are ----

// Null when memory is short.
StringSeen* StringList::seen() const {
    if (m_seen) return m_seen;
    m_seen = StringSeen::createNewObject(m_strings.getSize() + 1);
    for (int i = 0; m_seen && i < m_strings.getSize(); ++i) {
        const StringBuffer* s = m_strings.sbAt(i);
        if (s && !m_seen->countIn(*s)) forgetSeen();
    }
    return m_seen;
}

void StringList::forgetSeen() const {
    delete m_seen;
    m_seen = nullptr;
}

void StringList::countIn(const StringBuffer& s) {
    if (m_seen && !m_seen->countIn(s)) forgetSeen();
}

bool StringList::contains(const char* s) const { return seen() ? m_seen->alreadySeenStr(s) : find(s, 0) >= 0; }

// ---- Changes ----

bool StringList::insert(int index, StringBuffer* s) {
    bool isIn;
    if (index < 0 || index >= count()) {
        isIn = m_strings.appendSb(s);
        if (isIn && m_index && !m_index->add()) dropIndex();
    } else if (index == 0 && isIndexed() && m_index->prepend(s)) {
        isIn = true;
    } else {
        if (index > 0) m_numShifts = 0;
        if (m_index) dropIndex();
        isIn = m_strings.insertAt(index, s);
    }
    if (isIn) countIn(*s);
    return isIn;
}

void StringList::replace(int index, StringBuffer* s) {
    if (m_index) dropIndex();  // it would look for the old one
    StringBuffer* const old = m_strings.sbAt(index);
    m_strings.setAt(index, s);
    if (m_seen) m_seen->countOut(*old);
    countIn(*s);
    StringBuffer::deleteSb(old);
}

void StringList::removeSlot(int slot) {
    auto* s = static_cast<StringBuffer*>(m_index->remove(slot));
    if (!s) return;
    if (m_seen) m_seen->countOut(*s);
    StringBuffer::deleteSb(s);
}

void StringList::removeAt(int index) {
    constexpr int kFarFromEnd = 1000;
    if (m_index || (count() - index > kFarFromEnd && isIndexed())) {
        removeSlot(m_index->slotOf(index));
        return;
    }
    auto* s = static_cast<StringBuffer*>(m_strings.removeAt(index));
    if (m_seen) m_seen->countOut(*s);
    StringBuffer::deleteSb(s);
}

void StringList::removeEqual(const char* s) {
    if (m_seen && !m_seen->alreadySeenStr(s)) return;
    if (isIndexed() && m_index->knowNames()) {
        for (int slot = m_index->firstWith(zvKeyedHash(s, strlen(s))); slot >= 0; slot = m_index->nextLike(slot))
            removeSlot(slot);
        return;
    }
    ExtPtrArraySb unwanted;
    unwanted.m_ownsObjects = true;
    if (unwanted.appendString(s)) removeEqual(unwanted);
}

// In one pass, however many there are.
bool StringList::removeEqual(const ExtPtrArraySb& unwanted) {
    std::unique_ptr<StringSeen> set(StringSeen::createNewObject(unwanted.getSize() + 1));
    if (!set) return false;
    for (int i = 0; i < unwanted.getSize(); ++i) {
        const StringBuffer* s = unwanted.sbAt(i);
        if (s && !set->alreadySeen(*s) && !set->addSeen(*s)) return false;
    }
    if (m_index) dropIndex();
    int kept = 0;
    for (int i = 0; i < m_strings.getSize(); ++i) {
        const StringBuffer* s = m_strings.sbAt(i);
        if (s && set->alreadySeen(*s)) continue;
        m_strings.swap(i, kept++);
    }
    while (m_strings.getSize() > kept) removeAt(m_strings.getSize() - 1);
    return true;
}

void StringList::clear() {
    if (m_index) dropIndex();
    m_strings.removeAllSbs();
    forgetSeen();
}

void StringList::sort(bool ascending) {
    if (m_index) dropIndex();
    m_strings.sortSb(ascending);
}

// ---- Finding ----

// Goes through the equal strings and through all, so that neither many of them nor a long way costs much.
int StringList::findIndexed(const char* s, int startIndex) const {
    const int start = m_index->slotOf(startIndex);
    int like = m_index->firstWith(zvKeyedHash(s, strlen(s)));
    for (int slot = start; like >= 0; ++slot, like = m_index->nextLike(like)) {
        if (like >= start) return m_index->indexOf(like);
        const StringBuffer* entry = m_strings.sbAt(slot);
        if (entry && entry->equals(s)) return m_index->indexOf(slot);
    }
    return -1;
}

int StringList::find(const char* s, int startIndex) const {
    constexpr int kIndexCost = 8;  // comparisons a string
    const int start = std::max(startIndex, 0);
    if (start >= count() || (m_seen && !m_seen->alreadySeenStr(s))) return -1;
    if (!m_index && m_numCompared / kIndexCost > std::max(count(), kLongList))
        m_index = ItemIndex::create(m_strings, hashOf);
    if (m_index && m_index->knowNames()) return findIndexed(s, start);
    const ExtPtrArraySb& strings = all();
    int i = start;
    for (; i < strings.getSize(); ++i) {
        const StringBuffer* entry = strings.sbAt(i);
        if (entry && entry->equals(s)) break;
    }
    m_numCompared += std::min(i - start, INT_MAX - m_numCompared);
    return i < strings.getSize() ? i : -1;
}
