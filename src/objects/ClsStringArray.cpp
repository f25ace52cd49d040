#include "objects/ClsStringArray.h"

#include <algorithm>
#include <new>

#include "core/base/MethodCall.h"
#include "core/strings/chars/CStrings.h"
#include "core/strings/XString.h"

ClsStringArray::ClsStringArray() { m_clsType = 23; }

ClsStringArray* ClsStringArray::createNewCls() { return new (std::nothrow) ClsStringArray; }

// ---- Properties ----

int ClsStringArray::get_Count() const {
    CritSecExitor lock(this);
    return m_list.count();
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
    m_list.forgetSeen();
    const ExtPtrArraySb& all = m_list.all();
    for (int i = 0; i < all.getSize(); ++i) {
        if (StringBuffer* s = all.sbAt(i)) normalize(*s);
    }
}

// ---- Adding: everything ends in insert, which takes the string over ----

bool ClsStringArray::insert(int index, StringBuffer* s) {
    if (!s) return false;
    normalize(*s);
    if (m_unique && m_list.contains(s->getString())) {
        StringBuffer::deleteSb(s);
        return true;
    }
    s->minimizeMemoryUsage();
    if (m_list.insert(index, s)) return true;
    StringBuffer::deleteSb(s);
    return false;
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
    if (!m_list.at(index)) return insertCopy(index, s);
    StringBuffer* fresh = StringBuffer::createNewSB(s.getUtf8Sb());
    if (!fresh) return false;
    normalize(*fresh);
    fresh->minimizeMemoryUsage();
    m_list.replace(index, fresh);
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
    m_list.removeEqual(strings);
}

// ---- Removing ----

bool ClsStringArray::removeUtf8(const char* s) {
    if (!s) return false;
    CritSecExitor lock(this);
    m_list.removeEqual(s);
    return true;
}

bool ClsStringArray::Remove(const XString& s) {
    MethodCall call(*this, "Remove");
    return removeUtf8(s.getUtf8());
}

bool ClsStringArray::removeAt(int index) {
    CritSecExitor lock(this);
    if (!m_list.at(index)) return false;
    m_list.removeAt(index);
    return true;
}

bool ClsStringArray::RemoveAt(int index) {
    MethodCall call(*this, "RemoveAt");
    return removeAt(index) || notFoundAt(m_log, "string", index);
}

bool ClsStringArray::clearSa() {
    CritSecExitor lock(this);
    m_list.clear();
    return true;
}

bool ClsStringArray::Clear() {
    MethodCall call(*this, "Clear");
    return clearSa();
}

void ClsStringArray::Sort(bool ascending) {
    MethodCall call(*this, "Sort");
    m_list.sort(ascending);
}

// ---- Reading ----

const StringBuffer* ClsStringArray::GetSb(int index) const {
    CritSecExitor lock(this);
    return m_list.at(index);
}

const char* ClsStringArray::getStringUtf8(int index) const {
    CritSecExitor lock(this);
    const StringBuffer* s = m_list.at(index);
    return s ? s->getString() : nullptr;
}

bool ClsStringArray::getToSbUtf8(int index, StringBuffer& out) const {
    CritSecExitor lock(this);
    const StringBuffer* s = m_list.at(index);
    return s && out.append(*s);
}

bool ClsStringArray::getString(int index, XString& out) const {
    CritSecExitor lock(this);
    return m_list.getString(index, out);
}

bool ClsStringArray::lastString(XString& out) const {
    CritSecExitor lock(this);
    return getString(get_Count() - 1, out);
}

bool ClsStringArray::GetString(int index, XString& out) {
    MethodCall call(*this, "GetString");
    return m_list.getString(index, out) || notFoundAt(m_log, "string", index);
}

bool ClsStringArray::StrAt(int index, XString& out) {
    MethodCall call(*this, "StrAt");
    return m_list.getString(index, out) || notFoundAt(m_log, "string", index);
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
    m_list.all().toDelimitedString(delimiter, out);
}

// ---- Searching ----

bool ClsStringArray::containsUtf8(const char* s) const {
    CritSecExitor lock(this);
    return s && m_list.contains(s);
}

bool ClsStringArray::Contains(const XString& s) {
    MethodCall call(*this, "Contains");
    return containsUtf8(s.getUtf8());
}

int ClsStringArray::findStrUtf8(const char* s, int startIndex) const {
    CritSecExitor lock(this);
    return s ? m_list.find(s, startIndex) : -1;
}

int ClsStringArray::Find(const XString& s, int startIndex) {
    MethodCall call(*this, "FindStr");
    return findStrUtf8(s.getUtf8(), startIndex);
}

int ClsStringArray::FindFirstMatch(const XString& pattern, int startIndex) {
    MethodCall call(*this, "FindFirstMatch");
    const ExtPtrArraySb& all = m_list.all();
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
    const ExtPtrArraySb& all = m_list.all();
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
