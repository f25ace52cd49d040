/*
 * Keeps a list of message ids in their order and turns it into IMAP set text and back. New ids go
 * through add(), which also raises m_largest, the bound that lets ContainsId answer many misses
 * without a search. Larger lists get a hash index beside the array. It is filled lazily by
 * ContainsId, so code that removes or replaces ids must keep it in step or drop it.
 */
#include "mail/imap/object/ClsMessageSet.h"

#include <algorithm>
#include <cstring>
#include <new>
#include <unordered_set>

#include "core/base/MethodCall.h"
#include "core/containers/ExtPtrArraySb.h"
#include "core/strings/XString.h"
#include "mail/imap/parse/ImapCursor.h"

// Covers the first numIndexed elements of m_ids. Ids appended after that are missing here until
// ContainsId catches up.
struct ClsMessageSet::Index {
    std::unordered_set<int> ids;
    int numIndexed = 0;
};

static void skipSpace(const char*& text) { text += strspn(text, " \t\r\n"); }

// Moves text past the digits even when it fails. No digits at all, or a number above 4294967295,
// is a failure.
static bool readId(const char*& text, uint32_t& id) {
    const size_t length = strspn(text, "0123456789");
    text += length;
    return parseId({text - length, length}, id);
}

ClsMessageSet::ClsMessageSet() { m_clsType = 12; }
ClsMessageSet::~ClsMessageSet() { dropIndex(); }
ClsMessageSet* ClsMessageSet::createNewCls() { return new (std::nothrow) ClsMessageSet; }

void ClsMessageSet::dropIndex() {
    delete m_index;
    m_index = nullptr;
}

int ClsMessageSet::get_Count() const {
    CritSecExitor lock(this);
    return m_ids.getSize();
}

int ClsMessageSet::GetId(int index) const {
    CritSecExitor lock(this);
    return index >= 0 && index < m_ids.getSize() ? m_ids.elementAt(index) : -1;
}

bool ClsMessageSet::ContainsId(int id) {
    constexpr int kWorthAnIndex = 64;
    CritSecExitor lock(this);
    // A negative int counts as a large unsigned id here. RemoveId doesn't lower m_largest, so it
    // is an upper bound and not always an id in the set.
    if (static_cast<uint32_t>(id) > m_largest) return false;
    if (m_ids.getSize() >= kWorthAnIndex) try {
            if (!m_index) m_index = new Index;
            // i refers to numIndexed itself, so the count grows with each insertion and the next
            // call goes on from there. If memory runs out, the index is dropped and the array is
            // searched instead.
            for (int& i = m_index->numIndexed; i < m_ids.getSize(); ++i) m_index->ids.insert(m_ids.elementAt(i));
            return m_index->ids.count(id) > 0;
        } catch (const std::bad_alloc&) {
            dropIndex();
        }
    return m_ids.firstOccurance(id) >= 0;
}

bool ClsMessageSet::add(uint32_t id) {
    m_largest = std::max(m_largest, id);
    return m_ids.append(static_cast<int>(id));
}

void ClsMessageSet::InsertId(int id) {
    CritSecExitor lock(this);
    // The lock is held over both steps, so no other thread can append the same id between them.
    // ContainsId takes it a second time, as it does in RemoveId.
    if (!ContainsId(id)) add(static_cast<uint32_t>(id));
}

void ClsMessageSet::RemoveId(int id) {
    CritSecExitor lock(this);
    if (!ContainsId(id)) return;
    if (m_index && m_index->numIndexed < m_ids.getSize()) dropIndex();  // a small set doesn't keep it up
    m_ids.removeVal(id);
    if (!m_index) return;
    m_index->ids.erase(id);
    // Correct only because an index that lagged behind was dropped above. Otherwise this count
    // would pass off ids as indexed that were never inserted, and ContainsId would miss them.
    m_index->numIndexed = m_ids.getSize();
}

bool ClsMessageSet::replaceSet(const ExtIntArray& ids, bool hasUids) {
    CritSecExitor lock(this);
    dropIndex();
    m_ids.clear();
    // The bound may start over only because the ids are gone too.
    m_largest = 0;
    m_hasUids = hasUids;
    for (int i = 0; i < ids.getSize(); ++i)
        if (!add(static_cast<uint32_t>(ids.elementAt(i)))) return false;
    return true;
}

bool ClsMessageSet::copyIds(ExtIntArray& out) const {
    CritSecExitor lock(this);
    return out.copyIntArray(m_ids);
}

// ---- As text ----

void ClsMessageSet::appendRuns(int start, int end, bool compact, StringBuffer& out) const {
    const auto idAt = [this](int i) { return static_cast<uint32_t>(m_ids.elementAt(i)); };
    for (int first = start, last; first < end; first = last + 1) {
        // Ids 1,2,3,7 become 1:3,7, while 3,2,1 stays as it is, since a run only ascends. The sum
        // has 64 bits, so that 4294967295 followed by 0 is no run.
        for (last = first; compact && last + 1 < end && idAt(last + 1) == uint64_t{idAt(last)} + 1;) ++last;
        if (first > start) out.appendChar(',');
        out.append(idAt(first));
        if (last == first) continue;
        out.appendChar(':');
        out.append(idAt(last));
    }
}

bool ClsMessageSet::ToCommaSeparatedStr(XString& out) const {
    CritSecExitor lock(this);
    StringBuffer text;
    appendRuns(0, m_ids.getSize(), false, text);
    return !text.isIncomplete() && out.takeFromUtf8Sb(text);
}

bool ClsMessageSet::ToCompactString(XString& out) const {
    CritSecExitor lock(this);
    StringBuffer text;
    appendRuns(0, m_ids.getSize(), true, text);
    return !text.isIncomplete() && out.takeFromUtf8Sb(text);
}

bool ClsMessageSet::ToStrings(int mostIds, ExtPtrArraySb& out) const {
    CritSecExitor lock(this);
    for (int start = 0, end; start < m_ids.getSize(); start = end) {
        // Subtracting avoids the overflow that start + mostIds could have. Five ids with mostIds 2
        // give pieces that end at 2, 4 and 5.
        end = mostIds > 0 && mostIds < m_ids.getSize() - start ? start + mostIds : m_ids.getSize();
        StringBuffer text;
        appendRuns(start, end, true, text);
        if (text.isIncomplete() || !out.appendString(text.getString())) return false;
    }
    return true;
}

// Expects text just behind the colon and first as the number before it. "7:5" adds 5, 6 and 7 in
// that order.
bool ClsMessageSet::addRange(const char*& text, uint32_t first) {
    constexpr uint32_t kMostOfARange = 500000, kMostIds = 20000000;
    uint32_t last = 0;
    if (!readId(text, last)) return false;
    if (last < first) std::swap(first, last);  // as IMAP has it
    // The difference is one less than the count, so 1:500001 still passes and the whole set may
    // reach exactly 20,000,000. The test comes before the first add, so a refused range adds
    // nothing.
    if (last - first > kMostOfARange || static_cast<uint32_t>(m_ids.getSize()) + (last - first) >= kMostIds)
        return false;
    // With a 32-bit counter, a range that ends at 4294967295 would never finish.
    for (uint64_t id = first; id <= last; ++id)
        if (!add(static_cast<uint32_t>(id))) return false;
    skipSpace(text);
    return true;
}

bool ClsMessageSet::FromCompactString(const XString& compact) {
    MethodCall call(*this, "FromCompactString");
    return call.ends(
        addAll(compact) ||
        failWith(m_log, "The text is no list such as 1:5,7, or has a range of more than 500,001 numbers."));
}

bool ClsMessageSet::addAll(const XString& compact) {
    // An empty array clears the ids, and the kind of id stays what it was.
    replaceSet(ExtIntArray(), m_hasUids);
    for (const char* text = compact.getUtf8();; ++text) {
        skipSpace(text);
        if (*text < '0' || *text > '9') return true;
        uint32_t id = 0;
        if (!readId(text, id)) return false;
        skipSpace(text);
        // A single id is added only when a comma or the end follows, so "5 6" fails before 5 is
        // added.
        if (!(*text == ':' ? addRange(++text, id) : (*text == ',' || !*text) && add(id))) return false;
        if (*text != ',') return !*text;
    }
}
