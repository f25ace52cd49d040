/*
 * Keeps many strings as one run of text plus two parallel arrays that say where each string starts
 * and how long it is. All adding ends in append, which extends the three together or puts them
 * back, so an index means the same string in both arrays. Splitting, searching, sorting and line
 * output build on that layout. Operations that hold the table's lock call others that take it
 * again, so the lock must let the same thread in more than once.
 */
#include "core/containers/_zvStringTable.h"

#include <algorithm>
#include <climits>
#include <new>

#include "core/base/CritSecExitor.h"
#include "core/strings/chars/AsciiText.h"
#include "core/strings/chars/CStrings.h"
#include "core/strings/XString.h"

_zvStringTable* _zvStringTable::createNewObject() { return new (std::nothrow) _zvStringTable; }

int _zvStringTable::heapUsage() {
    CritSecExitor lock(this);
    return m_text.heapUsage();
}

// ---- Reading ----

unsigned int _zvStringTable::numStrings() const {
    CritSecExitor lock(this);
    return static_cast<unsigned int>(m_lengths.getSize());
}

bool _zvStringTable::getStringUtf8(unsigned int i, StringBuffer& out) const {
    CritSecExitor lock(this);
    // The check is made on the unsigned number before the cast, so an index above INT_MAX is
    // refused instead of turning negative.
    if (i >= numStrings()) return false;
    int index = static_cast<int>(i);
    return out.appendN(textAt(index), lengthAt(index));
}

// The bytes of a character beyond ASCII have no case of their own.
static bool containsNoCase(const char* text, unsigned int n, const char* sub) {
    // With an ASCII `sub` the bytes are searched in place. Otherwise the string is copied into an
    // XString first, and when that copy fails, the string counts as one without a match.
    if (asciiOnly(sub, strlen(sub))) return stristrN(text, n, sub) != nullptr;
    XString whole;
    return whole.appendUtf8N(text, n) && whole.containsSubstringNoCaseUtf8(sub);
}

int _zvStringTable::findSubstring2(int start, const char* sub, bool caseSensitive) const {
    CritSecExitor lock(this);
    if (!sub) return -1;
    // A negative start means the first string, and one past the end finds nothing.
    for (int i = std::max(start, 0); i < m_lengths.getSize(); ++i) {
        if (lengthAt(i) < strlen(sub)) continue;
        const bool found = caseSensitive ? zvStrStrN(textAt(i), sub, lengthAt(i)) != nullptr
                                         : containsNoCase(textAt(i), lengthAt(i), sub);
        if (found) return i;
    }
    return -1;
}

// ---- Adding ----

bool _zvStringTable::append(const char* p, size_t n) {
    // The caller holds the lock. The old size of the text is the new string's offset: behind
    // "abc", "de" gets offset 3 and length 5 - 3 = 2.
    unsigned int offset = m_text.getSize();
    if (n > UINT_MAX || !m_text.appendN(p, static_cast<unsigned int>(n))) return false;
    // The text drops zero bytes at the end of what it gets; so its own size says how long the string is.
    if (m_offsets.append(static_cast<int>(offset))) {
        if (m_lengths.append(static_cast<int>(m_text.getSize() - offset))) return true;
        // The offset went in but its length didn't. Without this, the arrays would differ in size
        // and later strings would get the wrong lengths.
        m_offsets.pop();
    }
    m_text.rollback(offset);
    return false;
}

bool _zvStringTable::appendStrToTable(bool allowEmpty, const char* s) {
    CritSecExitor lock(this);
    return s && (*s || allowEmpty) && append(s, strlen(s));
}

bool _zvStringTable::appendToTable(bool allowEmpty, const StringBuffer& s) {
    CritSecExitor lock(this);
    return (s.getSize() || allowEmpty) && append(s.getString(), s.getSize());
}

bool _zvStringTable::appendStFromUtf8(const char* text) {
    CritSecExitor lock(this);
    while (text && *text) {
        // "a\r\n\nb" gives "a", an empty string and "b". A line end at the very end starts no
        // further string, so "a\n" gives just "a".
        const char* end = text + strcspn(text, "\n");
        const char* next = *end ? end + 1 : end;
        while (end > text && end[-1] == '\r') --end;
        // The lines added before a failure stay in the table.
        if (!append(text, static_cast<size_t>(end - text))) return false;
        text = next;
    }
    return true;
}

bool _zvStringTable::splitToTable(const char* text, char delimiter, bool quotes, bool escapes) {
    CritSecExitor lock(this);
    if (!text) return true;
    const char* field = text;
    const char* p = text;
    // With a comma and quotes, the text a,"b,c", gives three fields: a, then "b,c" with its
    // quotes, then an empty one.
    for (bool quoted = false; *p; ++p) {
        if (escapes && *p == '\\') {
            // A backslash at the end has nothing to skip; a step there would carry p past the
            // closing zero.
            if (p[1]) ++p;
        } else if (quotes && *p == '"') {
            quoted = !quoted;
        } else if (*p == delimiter && !quoted) {
            if (!append(field, static_cast<size_t>(p - field))) return false;
            field = p + 1;
        }
    }
    // The last field has no delimiter behind it, so it is added here. Empty text therefore gives
    // one empty field, while null gives none.
    return append(field, static_cast<size_t>(p - field));
}

void _zvStringTable::preAllocate(unsigned int numBytes, unsigned int growBy) {
    CritSecExitor lock(this);
    m_text.expectNumBytes(numBytes);
    int step = static_cast<int>(std::min<unsigned int>(growBy, INT_MAX));
    m_offsets.setExtendSize(step);
    m_lengths.setExtendSize(step);
}

void _zvStringTable::clearStringTable() {
    CritSecExitor lock(this);
    m_text.weakClear();
    m_offsets.clear();
    m_lengths.clear();
}

// ---- Lines out ----

bool _zvStringTable::saveStToSbUtf8(StringBuffer& out, bool crlf) const { return saveStToSbUtf8_2(out, 0, 0, crlf); }

bool _zvStringTable::saveStToSbUtf8_2(StringBuffer& out, unsigned int start, unsigned int count, bool crlf) const {
    CritSecExitor lock(this);
    unsigned int size = numStrings();
    if (start >= size) return true;
    // Comparing with size - start avoids an overflow of start + count. With 5 strings, start 3 and
    // count 4, 4 > 2 holds and the end is 5.
    unsigned int end = count == 0 || count > size - start ? size : start + count;
    for (unsigned int i = start; i < end; ++i) {
        if (!getStringUtf8(i, out) || !out.append(crlf ? "\r\n" : "\n")) return false;
    }
    return true;
}

// ---- Sorting ----

namespace {
// These travel through zv_qsort as `how` and tell qsortCompare which comparison to make.
enum Order { kAscending = 10, kDescending = 11, kAscendingNoCase = 12, kDescendingNoCase = 13 };
}

// Sorts the strings' numbers and then arranges offsets and lengths by them. The text stays where it is.
bool _zvStringTable::sortStringTable(bool ascending, bool caseSensitive) {
    CritSecExitor lock(this);
    int count = m_lengths.getSize();
    ExtIntArray order, offsets, lengths;
    order.initAfterConstruct(count, count);
    for (int i = 0; i < count; ++i) {
        if (!order.append(i)) return false;
    }
    int how =
        caseSensitive ? (ascending ? kAscending : kDescending) : (ascending ? kAscendingNoCase : kDescendingNoCase);
    zv_qsort(order.getMemoryPtr_careful(), count, how, *this);
    // Both copies are made before the first change, so a shortage of memory leaves the table in
    // its old order.
    if (!offsets.copyIntArray(m_offsets) || !lengths.copyIntArray(m_lengths)) return false;
    for (int i = 0; i < count; ++i) {
        // If the sorted order is 2, 0, 1, the first place gets the offset and length of what was
        // string 2.
        m_offsets.setAt(i, offsets.elementAt(order.elementAt(i)));
        m_lengths.setAt(i, lengths.elementAt(order.elementAt(i)));
    }
    return true;
}

int _zvStringTable::qsortCompare(int how, const void* a, const void* b) {
    if (!a || !b) return 0;
    int left = *static_cast<const int*>(a);
    int right = *static_cast<const int*>(b);
    // Descending order is ascending order with the sides exchanged, so the rest needs no second
    // case.
    if (how == kDescending || how == kDescendingNoCase) std::swap(left, right);
    int count = m_lengths.getSize();
    if (left < 0 || right < 0 || left >= count || right >= count) return 0;
    unsigned int common = std::min(lengthAt(left), lengthAt(right));
    int order;
    if (how == kAscending || how == kDescending)
        order = ZvMemCmp(textAt(left), textAt(right), common);
    else if (how == kAscendingNoCase || how == kDescendingNoCase)
        return zvTextNICmp(textAt(left), lengthAt(left), textAt(right), lengthAt(right));
    else
        return 0;
    if (order) return order;
    // Where the common bytes are equal, the shorter string comes first: "ab" against "abc" gives 0
    // - 1 = -1.
    return (lengthAt(left) > common) - (lengthAt(right) > common);
}
