/*
 * Adds text operations to the pointer list. Reading goes through sbAt, which turns a bad index, an
 * empty slot and a dead object alike into null, so the loops just pass over such elements. Adding,
 * popping and sorting are left to the base class, while removeAllSbs deletes the strings itself.
 */
#include "core/containers/ExtPtrArraySb.h"

#include <new>

#include "core/base/ObjectOwner.h"
#include "core/base/ZelvaneQSorter.h"
#include "core/log/LogBase.h"
#include "core/strings/chars/CStrings.h"
#include "core/strings/StringBuffer.h"
#include "core/strings/XString.h"

ExtPtrArraySb* ExtPtrArraySb::createNewObject() { return new (std::nothrow) ExtPtrArraySb; }

// Reads m_slots directly, so the check against m_count is what keeps stale slots out. The cast
// relies on every element being a StringBuffer.
StringBuffer* ExtPtrArraySb::sbAt(int i) const {
    if (i < 0 || i >= m_count) return nullptr;
    auto* text = static_cast<StringBuffer*>(m_slots[i]);
    return text && text->isValidObject() ? text : nullptr;
}

const char* ExtPtrArraySb::strAt(int i) const {
    const StringBuffer* text = sbAt(i);
    return text ? text->getString() : nullptr;
}

bool ExtPtrArraySb::getStringSb(int i, StringBuffer& out) const {
    const StringBuffer* text = sbAt(i);
    if (!text) {
        out.clear();
        return false;
    }
    return out.setString(*text);
}

// A missing element leaves `out` empty and gives false. An empty string is an element like others:
// the answer is then that of the conversion.
bool ExtPtrArraySb::getStringX(int i, XString& out) const {
    const StringBuffer* text = sbAt(i);
    if (!text || text->getSize() == 0 || out.getSecureX()) out.clear();  // else a text takes the other's place
    return text && out.setFromSbUtf8(*text);
}

// Null is accepted and takes up a slot, which the readers later skip.
bool ExtPtrArraySb::appendSb(StringBuffer* text) { return (!text || text->isValidObject()) && appendPtr(text); }

bool ExtPtrArraySb::appendString(const char* text) {
    StringBuffer* element = StringBuffer::createNewSB(text);
    if (!element) return false;
    if (appendPtr(element)) return true;
    // The list hasn't taken the new string, so it is still this method's to delete.
    StringBuffer::deleteSb(element);
    return false;
}

// False means only that the list was empty. A null slot also counts as popped and leaves `out`
// empty.
bool ExtPtrArraySb::popX(XString& out) {
    out.clear();
    if (m_count == 0) return false;
    ObjectOwner text;
    // pop hands the element over whatever m_ownsObjects says, so the ObjectOwner deletes it on
    // return.
    text.m_object = pop();
    if (text.m_object) out.setFromSbUtf8(*static_cast<StringBuffer*>(text.m_object));
    return true;
}

bool ExtPtrArraySb::containsString(const char* text, bool noCase) const {
    if (!text) return false;
    unsigned int length = zvStrLen(text);
    for (int i = 0; i < m_count; ++i) {
        const StringBuffer* element = sbAt(i);
        // Strings of another length are ruled out without comparing bytes, also when case is
        // ignored.
        if (!element || element->getSize() != length) continue;
        if (noCase ? element->equalsIgnoreCase(text) : element->equals(text)) return true;
    }
    return false;
}

bool ExtPtrArraySb::containsSubString(const char* text, bool noCase) const {
    if (!text) return false;
    for (int i = 0; i < m_count; ++i) {
        const StringBuffer* element = sbAt(i);
        if (!element) continue;
        if (noCase ? element->containsSubstringNoCase(text) : element->containsSubstring(text)) return true;
    }
    return false;
}

// The delimiter goes in front of each string but the first one found. With ",", the slots "a",
// null, "b" give "a,b", whereas "a", "", "b" give "a,,b".
void ExtPtrArraySb::toDelimitedString(const char* delimiter, XString& out) const {
    out.clear();
    bool isFirst = true;
    for (int i = 0; i < m_count; ++i) {
        const StringBuffer* text = sbAt(i);
        if (!text) continue;
        if (!isFirst) out.appendAnsi(delimiter);
        out.appendSbUtf8(*text);
        // Set here and not judged by i, because the first slots may be null.
        isFirst = false;
    }
}

void ExtPtrArraySb::logStrings(LogBase& log, const char* tag) const {
    for (int i = 0; i < m_count; ++i) {
        if (const StringBuffer* text = sbAt(i)) log.LogDataSb(tag, *text);
    }
}

// Counts the slots, including those left free in front, and what each string reports, but not the
// list object itself.
int ExtPtrArraySb::memoryUsage() const {
    size_t usage = static_cast<size_t>(getCapacity()) * sizeof *m_slots;
    for (int i = 0; i < m_count; ++i) {
        if (const StringBuffer* text = sbAt(i)) usage += text->memoryUsage();
    }
    return static_cast<int>(usage);
}

void ExtPtrArraySb::removeAllSbs() {
    for (int i = 0; i < m_count; ++i) {
        StringBuffer* text = sbAt(i);
        // Cleared before the deletion, so that no slot points to a deleted string. An object that
        // sbAt refuses is dropped without being deleted.
        m_slots[i] = nullptr;
        StringBuffer::deleteSb(text);
    }
    m_count = 0;
}

void ExtPtrArraySb::sortSb(bool ascending) {
    ZelvaneQSorter sorter;
    sortExtArray(ascending ? 1 : 2, sorter);
}

// With no usable pattern the answer is false, so a caller for whom an empty list means
// "everything" has to check the size itself.
bool zvMatchesAny(const StringBuffer& text, const ExtPtrArraySb& patterns, bool caseSensitive) {
    for (int i = 0; i < patterns.getSize(); ++i) {
        const StringBuffer* pattern = patterns.sbAt(i);
        if (pattern && pattern->getSize() && text.matches(pattern->getString(), caseSensitive)) return true;
    }
    return false;
}
