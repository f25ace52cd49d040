#include "objects/ClsStringArray.h"

#include <algorithm>
#include <climits>
#include <cstring>
#include <memory>
#include <new>

#include "core/base/MethodCall.h"
#include "core/containers/ItemIndex.h"
#include "core/containers/KeyedHash.h"
#include "core/containers/StringSeen.h"
#include "core/log/FailWith.h"
#include "core/strings/chars/CStrings.h"
#include "core/strings/XString.h"

static constexpr int kLongList = 100;

ClsStringArray::ClsStringArray() {
    m_clsType = 23;
    m_strings.m_ownsObjects = true;
}

ClsStringArray::~ClsStringArray() {
    delete m_seen;
    delete m_index;
}

ClsStringArray* ClsStringArray::createNewCls() { return new (std::nothrow) ClsStringArray; }

// ---- Properties ----

int ClsStringArray::get_Count() const {
    CritSecExitor lock(this);
    return count();
}

void ClsStringArray::put_Unique(bool unique) {
    CritSecExitor lock(this);
    m_unique = unique;
}

void ClsStringArray::put_Trim(bool trim) {
    CritSecExitor lock(this);
    if (m_trim == trim) return;
    m_trim = trim;
    normalizeAll();
}

void ClsStringArray::put_Crlf(bool crlf) {
    CritSecExitor lock(this);
    if (m_crlf == crlf) return;
    m_crlf = crlf;
    normalizeAll();
}

void ClsStringArray::normalize(StringBuffer& s) const {
    if (m_raw) return;
    if (m_trim) s.trim2();
    if (!s.containsAnyOf("\r\n")) return;
    if (m_crlf) {
        s.toCRLF();
    } else {
        while (s.toLF()) {
        }
    }
}

void ClsStringArray::normalizeAll() {
    forgetSeen();
    const ExtPtrArraySb& all = strings();
    for (int i = 0; i < all.getSize(); ++i) {
        if (StringBuffer* s = all.sbAt(i)) normalize(*s);
    }
}

// ---- Where the strings are ----

static uint64_t hashOf(const ZelvaneObject& item) {
    const auto& s = static_cast<const StringBuffer&>(item);
    return zvKeyedHash(s.getString(), s.getSize());
}

inline int ClsStringArray::slotOf(int index) const { return m_index ? m_index->slotOf(index) : index; }

StringBuffer* ClsStringArray::at(int index) const { return m_strings.sbAt(slotOf(index)); }

int ClsStringArray::count() const { return m_index ? m_index->numItems() : m_strings.getSize(); }

void ClsStringArray::dropIndex() const {
    ItemIndex::drop(m_index);
    m_numShifts = 0;
    m_numCompared = 0;
}

// Whether there is an index for a removal, or for a string in front. It pays when several follow one another.
bool ClsStringArray::isIndexed() {
    constexpr int kSeveral = 4;
    if (m_index && m_index->isSparse()) {
        dropIndex();
        m_numShifts = kSeveral;
    }
    if (!m_index && m_strings.getSize() >= kLongList && ++m_numShifts > kSeveral) {
        m_index = ItemIndex::create(m_strings, hashOf);
    }
    return m_index != nullptr;
}

// ---- What is in the list ----

StringSeen* ClsStringArray::seen() const {
    if (m_seen) return m_seen;
    m_seen = StringSeen::createNewObject(m_strings.getSize() + 1);
    for (int i = 0; m_seen && i < m_strings.getSize(); ++i) {
        const StringBuffer* s = m_strings.sbAt(i);
        if (s && !m_seen->countIn(*s)) forgetSeen();
    }
    return m_seen;
}

void ClsStringArray::forgetSeen() const {
    delete m_seen;
    m_seen = nullptr;
}

// ---- Adding: everything ends in insert, which takes the string over ----

bool ClsStringArray::insert(int index, StringBuffer* s) {
    if (!s) return false;
    normalize(*s);
    if (m_unique && seen() && m_seen->alreadySeen(*s)) {
        StringBuffer::deleteSb(s);
        return true;
    }
    s->minimizeMemoryUsage();
    if (!put(index, s)) {
        StringBuffer::deleteSb(s);
        return false;
    }
    if (m_seen && !m_seen->countIn(*s)) forgetSeen();
    return true;
}

bool ClsStringArray::put(int index, StringBuffer* s) {
    if (index < 0 || index >= count()) {
        if (!m_strings.appendSb(s)) return false;
        if (m_index && !m_index->add()) dropIndex();
        return true;
    }
    if (index == 0 && isIndexed() && m_index->prepend(s)) return true;
    if (index > 0) m_numShifts = 0;
    return strings().insertAt(index, s);
}

bool ClsStringArray::insertCopy(int index, const XString& s) {
    return insert(index, StringBuffer::createNewSB(s.getUtf8Sb()));
}

bool ClsStringArray::takeSbUtf8(StringBuffer* s) {
    CritSecExitor lock(this);
    return insert(-1, s);
}

bool ClsStringArray::appendMime(StringBuffer* s) {
    if (!s) return false;
    CritSecExitor lock(this);
    m_raw = true;
    m_unique = false;
    return insert(-1, s);
}

bool ClsStringArray::appendUtf8N(const char* s, unsigned int n) {
    return s && takeSbUtf8(StringBuffer::createNewSB_exact(s, n));
}

bool ClsStringArray::appendUtf8(const char* s) { return appendUtf8N(s, zvStrLen(s)); }

bool ClsStringArray::appendAnsi(const char* s) {
    if (!s) return false;
    DataBuffer utf8;
    XString::ansiToUtf8Db(s, utf8);
    return appendUtf8N(reinterpret_cast<const char*>(utf8.getDataSafe4()), utf8.getSize());
}

bool ClsStringArray::appendPtrArray(const ExtPtrArraySb& strings) {
    CritSecExitor lock(this);
    for (int i = 0; i < strings.getSize(); ++i) {
        if (const StringBuffer* s = strings.sbAt(i)) appendUtf8N(s->getString(), s->getSize());
    }
    return true;
}

bool ClsStringArray::Append(const XString& s) {
    MethodCall call(*this, "Append");
    return insertCopy(-1, s);
}

bool ClsStringArray::InsertAt(int index, const XString& s) {
    MethodCall call(*this, "InsertAt");
    return insertCopy(index, s);
}

bool ClsStringArray::Prepend(const XString& s) {
    MethodCall call(*this, "Prepend");
    return insertCopy(0, s);
}

bool ClsStringArray::ReplaceAt(int index, const XString& s) {
    MethodCall call(*this, "ReplaceAt");
    StringBuffer* old = strings().sbAt(index);
    if (!old) return insertCopy(index, s);
    StringBuffer* fresh = StringBuffer::createNewSB(s.getUtf8Sb());
    if (!fresh) return false;
    normalize(*fresh);
    fresh->minimizeMemoryUsage();
    m_strings.setAt(index, fresh);
    if (m_seen) {
        m_seen->countOut(*old);
        if (!m_seen->countIn(*fresh)) forgetSeen();
    }
    StringBuffer::deleteSb(old);
    return true;
}

void ClsStringArray::SplitAndAppend(const XString& text, const XString& boundary) {
    MethodCall call(*this, "SplitAndAppend");
    ExtPtrArraySb pieces;
    pieces.m_ownsObjects = true;
    if (boundary.isEmpty()) {
        if (!text.isEmpty()) insertCopy(-1, text);
    } else if (pieces.splitAndAppend(text.getUtf8(), boundary.getUtf8())) {
        appendPtrArray(pieces);
    }
}

// ---- Two lists: never under both locks at once ----

static void copyStrings(const ClsStringArray& from, ExtPtrArraySb& out) {
    CritSecExitor lock(&from);
    out.m_ownsObjects = true;
    for (int i = 0; i < from.get_Count(); ++i) {
        if (const StringBuffer* s = from.GetSb(i)) out.appendSb(StringBuffer::createNewSB(*s));
    }
}

void ClsStringArray::Union(const ClsStringArray& other) {
    ExtPtrArraySb strings;
    copyStrings(other, strings);
    MethodCall call(*this, "Union");
    appendPtrArray(strings);
}

void ClsStringArray::Subtract(const ClsStringArray& other) {
    ExtPtrArraySb strings;
    copyStrings(other, strings);
    MethodCall call(*this, "Subtract");
    removeEqual(strings);
}

// ---- Removing ----

// In one pass, however many there are.
bool ClsStringArray::removeEqual(const ExtPtrArraySb& unwanted) {
    std::unique_ptr<StringSeen> set(StringSeen::createNewObject(unwanted.getSize() + 1));
    if (!set) return false;
    for (int i = 0; i < unwanted.getSize(); ++i) {
        const StringBuffer* s = unwanted.sbAt(i);
        if (s && !set->alreadySeen(*s) && !set->addSeen(*s)) return false;
    }
    ExtPtrArraySb& all = strings();
    int kept = 0;
    for (int i = 0; i < all.getSize(); ++i) {
        const StringBuffer* s = all.sbAt(i);
        if (s && set->alreadySeen(*s)) continue;
        all.swap(i, kept++);
    }
    while (all.getSize() > kept) removeAt(all.getSize() - 1);
    return true;
}

void ClsStringArray::removeSlot(int slot) {
    auto* s = static_cast<StringBuffer*>(m_index->remove(slot));
    if (!s) return;
    if (m_seen) m_seen->countOut(*s);
    StringBuffer::deleteSb(s);
}

bool ClsStringArray::removeUtf8(const char* s) {
    if (!s) return false;
    CritSecExitor lock(this);
    if (m_seen && !m_seen->alreadySeenStr(s)) return true;
    if (isIndexed() && m_index->knowNames()) {
        for (int slot = m_index->firstWith(zvKeyedHash(s, strlen(s))); slot >= 0; slot = m_index->nextLike(slot))
            removeSlot(slot);
        return true;
    }
    ExtPtrArraySb unwanted;
    unwanted.m_ownsObjects = true;
    return unwanted.appendString(s) && removeEqual(unwanted);
}

bool ClsStringArray::Remove(const XString& s) {
    MethodCall call(*this, "Remove");
    return removeUtf8(s.getUtf8());
}

bool ClsStringArray::removeAt(int index) {
    CritSecExitor lock(this);
    if (!at(index)) return false;
    constexpr int kFarFromEnd = 1000;
    if (m_index || (get_Count() - index > kFarFromEnd && isIndexed())) {
        removeSlot(m_index->slotOf(index));
        return true;
    }
    auto* s = static_cast<StringBuffer*>(m_strings.removeAt(index));
    if (m_seen) m_seen->countOut(*s);
    StringBuffer::deleteSb(s);
    return true;
}

bool ClsStringArray::RemoveAt(int index) {
    MethodCall call(*this, "RemoveAt");
    return removeAt(index) || notFoundAt(m_log, "string", index);
}

bool ClsStringArray::clearSa() {
    CritSecExitor lock(this);
    strings().removeAllSbs();
    forgetSeen();
    return true;
}

bool ClsStringArray::Clear() {
    MethodCall call(*this, "Clear");
    return clearSa();
}

void ClsStringArray::Sort(bool ascending) {
    MethodCall call(*this, "Sort");
    strings().sortSb(ascending);
}

// ---- Reading ----

const StringBuffer* ClsStringArray::GetSb(int index) const {
    CritSecExitor lock(this);
    return at(index);
}

const char* ClsStringArray::getStringUtf8(int index) const {
    CritSecExitor lock(this);
    const StringBuffer* s = at(index);
    return s ? s->getString() : nullptr;
}

bool ClsStringArray::getToSbUtf8(int index, StringBuffer& out) const {
    CritSecExitor lock(this);
    const StringBuffer* s = at(index);
    return s && out.append(*s);
}

bool ClsStringArray::getString(int index, XString& out) const {
    CritSecExitor lock(this);
    return m_strings.getStringX(slotOf(index), out);
}

bool ClsStringArray::lastString(XString& out) const {
    CritSecExitor lock(this);
    return getString(get_Count() - 1, out);
}

bool ClsStringArray::GetString(int index, XString& out) {
    MethodCall call(*this, "GetString");
    return m_strings.getStringX(slotOf(index), out) || notFoundAt(m_log, "string", index);
}

bool ClsStringArray::StrAt(int index, XString& out) {
    MethodCall call(*this, "StrAt");
    return m_strings.getStringX(slotOf(index), out) || notFoundAt(m_log, "string", index);
}

static constexpr char kEmpty[] = "There are no strings.";

bool ClsStringArray::LastString(XString& out) {
    MethodCall call(*this, "LastString");
    return lastString(out) || failWith(m_log, kEmpty);
}

bool ClsStringArray::Pop(XString& out) {
    MethodCall call(*this, "Pop");
    return (lastString(out) || failWith(m_log, kEmpty)) && removeAt(get_Count() - 1);
}

int ClsStringArray::GetStringLen(int index) {
    MethodCall call(*this, "GetStringLen");
    XString s;
    return getString(index, s) ? static_cast<int>(s.getNumChars()) : 0;
}

void ClsStringArray::toDelimitedString(const char* delimiter, XString& out) const {
    CritSecExitor lock(this);
    strings().toDelimitedString(delimiter, out);
}

// ---- Searching ----

bool ClsStringArray::containsUtf8(const char* s) const {
    CritSecExitor lock(this);
    if (!s) return false;
    return seen() ? m_seen->alreadySeenStr(s) : findStrUtf8(s, 0) >= 0;
}

bool ClsStringArray::Contains(const XString& s) {
    MethodCall call(*this, "Contains");
    return containsUtf8(s.getUtf8());
}

// Goes through the equal strings and through all, so that neither many of them nor a long way costs much.
int ClsStringArray::findIndexed(const char* s, int startIndex) const {
    const int start = m_index->slotOf(startIndex);
    int like = m_index->firstWith(zvKeyedHash(s, strlen(s)));
    for (int slot = start; like >= 0; ++slot, like = m_index->nextLike(like)) {
        if (like >= start) return m_index->indexOf(like);
        const StringBuffer* entry = m_strings.sbAt(slot);
        if (entry && entry->equals(s)) return m_index->indexOf(slot);
    }
    return -1;
}

int ClsStringArray::findStrUtf8(const char* s, int startIndex) const {
    CritSecExitor lock(this);
    if (!s || startIndex >= count() || (m_seen && !m_seen->alreadySeenStr(s))) return -1;
    const int start = std::max(startIndex, 0);
    constexpr int kIndexCost = 8;  // comparisons a string
    if (!m_index && m_numCompared / kIndexCost > std::max(count(), kLongList))
        m_index = ItemIndex::create(m_strings, hashOf);
    if (m_index && m_index->knowNames()) return findIndexed(s, start);
    const ExtPtrArraySb& all = strings();
    int i = start;
    for (; i < all.getSize(); ++i) {
        const StringBuffer* entry = all.sbAt(i);
        if (entry && entry->equals(s)) break;
    }
    m_numCompared += std::min(i - start, INT_MAX - m_numCompared);
    return i < all.getSize() ? i : -1;
}

int ClsStringArray::Find(const XString& s, int startIndex) {
    MethodCall call(*this, "FindStr");
    return findStrUtf8(s.getUtf8(), startIndex);
}

int ClsStringArray::FindFirstMatch(const XString& pattern, int startIndex) {
    MethodCall call(*this, "FindFirstMatch");
    const ExtPtrArraySb& all = strings();
    for (bool caseSensitive : {true, false}) {
        for (int i = std::max(startIndex, 0); i < all.getSize(); ++i) {
            const StringBuffer* entry = all.sbAt(i);
            if (entry && entry->matches(pattern.getUtf8(), caseSensitive)) return i;
        }
    }
    return -1;
}

bool ClsStringArray::findSubstring(const StringBuffer& text, bool caseSensitive, StringBuffer& result) const {
    CritSecExitor lock(this);
    result.clear();
    const ExtPtrArraySb& all = strings();
    for (int i = 0; i < all.getSize(); ++i) {
        const StringBuffer* entry = all.sbAt(i);
        if (!entry) continue;
        const char* wanted = entry->getString();
        if (caseSensitive ? text.containsSubstring(wanted) : text.containsSubstringNoCase(wanted)) {
            return result.append(*entry);
        }
    }
    return false;
}
