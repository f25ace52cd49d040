#include "objects/ClsStringTable.h"

#include <algorithm>
#include <new>

#include "core/base/MethodCall.h"
#include "core/containers/_zvHashMap.h"
#include "core/containers/ExtPtrArraySb.h"
#include "core/log/LogNull.h"
#include "core/strings/parse/FieldDelimiter.h"
#include "core/strings/XString.h"
#include "objects/ClsStringBuilder.h"

ClsStringTable* ClsStringTable::createNewCls() { return new (std::nothrow) ClsStringTable; }

bool ClsStringTable::_toString(XString& out) const {
    CritSecExitor lock(this);
    StringBuffer lines;
    return m_table.saveStToSbUtf8(lines, true) && out.takeFromUtf8Sb(lines);
}

int ClsStringTable::get_Count() const { return static_cast<int>(m_table.numStrings()); }

// ---- Adding ----

bool ClsStringTable::Append(const XString& s) {
    CritSecExitor lock(this);
    return m_table.appendToTable(true, s.getUtf8Sb());
}

bool ClsStringTable::appendUtf8(const char* s, LogBase&) {
    CritSecExitor lock(this);
    return m_table.appendStrToTable(true, s);
}

bool ClsStringTable::SplitAndAppend(const XString& text, const XString& delimiter, bool exceptDoubleQuoted,
                                    bool exceptEscaped) {
    MethodCall call(*this, "SplitAndAppend");
    const FieldDelimiter byWhat(delimiter);
    if (byWhat.isPlain() || text.isEmpty()) {
        return m_table.splitToTable(text.getUtf8(), byWhat.byte(), exceptDoubleQuoted, exceptEscaped);
    }
    StringBuffer masked(text.getUtf8Sb());
    ExtPtrArraySb fields;
    fields.m_ownsObjects = true;
    byWhat.mask(masked);
    bool ok = masked.split(fields, byWhat.byte(), exceptDoubleQuoted, exceptEscaped);
    for (int i = 0; ok && i < fields.getSize(); ++i) {
        byWhat.unmask(*fields.sbAt(i));
        ok = m_table.appendToTable(true, *fields.sbAt(i));
    }
    return ok;
}

bool ClsStringTable::AppendFromSb(const ClsStringBuilder& text) {
    MethodCall call(*this, "AppendFromSb");
    return m_table.appendStFromUtf8(text.m_str.getUtf8());
}

bool ClsStringTable::AppendFromFile(int maxLineLength, const XString& charset, const XString& path) {
    MethodCall call(*this, "AppendFromFile");
    return (maxLineLength > 0 || failWith(m_log, "Lines have at least one character.")) &&
           m_table.appendStFromFile(static_cast<unsigned int>(maxLineLength), charset.getUtf8(), path, m_log);
}

bool ClsStringTable::appendHashMapKeys(const _zvHashMap& map, LogBase& log) {
    CritSecExitor lock(this);
    LogContextExitor context(log, "appendHashMapKeys");
    return map.keysToStringTable(m_table) && !map.hashContains("");
}

void ClsStringTable::Clear() {
    CritSecExitor lock(this);
    m_table.clearStringTable();
}

// ---- Reading ----

bool ClsStringTable::StringAt(int index, XString& out) {
    CritSecExitor lock(this);
    StringBuffer s;
    const bool found = index >= 0 && m_table.getStringUtf8(static_cast<unsigned int>(index), s);
    if (!found) injectError("StringAt", "There is no string at this index.");
    return found && out.appendSbUtf8(s);
}

int ClsStringTable::IntAt(int index) {
    CritSecExitor lock(this);
    StringBuffer s;
    return index >= 0 && m_table.getStringUtf8(static_cast<unsigned int>(index), s) ? s.intValue() : -1;
}

bool ClsStringTable::GetStrings(int startIndex, int count, bool crlf, XString& out) {
    MethodCall call(*this, "GetStrings");
    StringBuffer lines;
    const bool ok =
        m_table.saveStToSbUtf8_2(lines, static_cast<unsigned int>(startIndex), static_cast<unsigned int>(count), crlf);
    return out.takeFromUtf8Sb(lines) && ok;
}

int ClsStringTable::FindSubstring(int startIndex, const XString& substring, bool caseSensitive) {
    MethodCall call(*this, "FindSubstring");
    return m_table.findSubstring2(startIndex, substring.getUtf8(), caseSensitive);
}

bool ClsStringTable::Sort(bool ascending, bool caseSensitive) {
    MethodCall call(*this, "Sort");
    return m_table.sortStringTable(ascending, caseSensitive);
}

bool ClsStringTable::SaveToFile(const XString& charset, bool, const XString& path) {
    MethodCall call(*this, "SaveToFile");
    return m_table.saveStToFile(charset.getUtf8(), path, m_log);
}
