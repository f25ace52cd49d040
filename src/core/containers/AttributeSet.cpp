#include "core/containers/AttributeSet.h"

#include <new>

#include "core/containers/ExtIntArray.h"
#include "core/strings/chars/AsciiText.h"
#include "core/strings/chars/CStrings.h"
#include "core/strings/StringBuffer.h"

struct AttributeSet::Part {
    const char* text;
    unsigned int length;

    bool equals(const Part& other) const { return length == other.length && ZvMemCmp(text, other.text, length) == 0; }
    bool equalsIgnoreCase(const Part& other) const {
        return length == other.length && zvStrNICmp(text, other.text, length) == 0;
    }
};

AttributeSet* AttributeSet::createNewObject() { return new (std::nothrow) AttributeSet; }

void AttributeSet::clear() {
    delete m_text;
    delete m_ends;
    m_text = nullptr;
    m_ends = nullptr;
}

int AttributeSet::numAttributes() const { return m_ends ? m_ends->getSize() / 2 : 0; }

AttributeSet::Part AttributeSet::part(int k) const {
    unsigned int start = k > 0 ? static_cast<unsigned int>(m_ends->elementAt(k - 1)) : 0;
    return {m_text->getString() + start, static_cast<unsigned int>(m_ends->elementAt(k)) - start};
}
AttributeSet::Part AttributeSet::name(int i) const { return part(2 * i); }
AttributeSet::Part AttributeSet::value(int i) const { return part(2 * i + 1); }

// ---- Adding and removing ----

bool AttributeSet::addAttribute2(const char* name, unsigned int nameLen, const char* value, unsigned int valueLen) {
    if (!name || !*name || nameLen == 0) return true;
    if (!m_lowercaseNames) return add({name, nameLen}, {value, value ? valueLen : 0});
    StringBuffer lowered;
    return lowered.appendN(name, nameLen) && addAttributeSb(lowered, value, valueLen);
}

bool AttributeSet::addAttributeSb(StringBuffer& name, const char* value, unsigned int valueLen) {
    if (name.getSize() == 0 || name.charAt(0) == 0) return true;
    if (m_lowercaseNames) asciiToLower(name.pCharAt(0), name.getSize());
    return add({name.getString(), name.getSize()}, {value, value ? valueLen : 0});
}

bool AttributeSet::add(const Part& name, const Part& value) {
    constexpr unsigned int kTextStep = 50;
    if (m_preventDuplicates) remove(name);
    if (!m_text) m_text = StringBuffer::createNewSB(kTextStep);
    if (!m_ends) {
        m_ends = ExtIntArray::createNewObject();
        if (m_ends) m_ends->initAfterConstruct(6, 15);
    }
    if (m_text && m_ends) {
        unsigned int size = m_text->getSize();
        int numEnds = m_ends->getSize();
        if (appendPart(name) && appendPart(value)) return true;
        m_text->rollback(size);
        while (m_ends->getSize() > numEnds) m_ends->pop();
    }
    if (numAttributes() == 0) clear();
    return false;
}

// The string drops zero bytes at the end of what it gets, so its own size says how long the part is.
bool AttributeSet::appendPart(const Part& part) {
    return m_text->appendN(part.text, part.length) && m_ends->append(static_cast<int>(m_text->getSize()));
}

bool AttributeSet::removeAttribute(const char* name) { return name && *name && remove({name, zvStrLen(name)}); }

bool AttributeSet::remove(const Part& name) {
    int count = numAttributes();
    int first = 0;
    while (first < count && !this->name(first).equals(name)) ++first;
    if (first == count) return false;

    // What is to stay moves up, one attribute after the other.
    char* text = m_text->pCharAt(0);
    int kept = first;
    unsigned int start = static_cast<unsigned int>(this->name(first).text - text);
    unsigned int end = start;
    for (int i = first; i < count; ++i) {
        Part oldName{text + start, static_cast<unsigned int>(m_ends->elementAt(2 * i)) - start};
        unsigned int size = static_cast<unsigned int>(m_ends->elementAt(2 * i + 1)) - start;
        if (!oldName.equals(name)) {
            memmove(text + end, text + start, size);
            m_ends->setAt(2 * kept, static_cast<int>(end + oldName.length));
            m_ends->setAt(2 * kept + 1, static_cast<int>(end + size));
            end += size;
            ++kept;
        }
        start += size;
    }
    m_text->rollback(end);
    while (m_ends->getSize() > 2 * kept) m_ends->pop();
    return true;
}

bool AttributeSet::replaceAttrSmallerValue(int i, const StringBuffer& value) {
    if (i < 0 || i >= numAttributes()) return false;
    Part old = this->value(i);
    unsigned int size = value.getSize();
    if (size > old.length) return true;
    unsigned int start = static_cast<unsigned int>(old.text - m_text->getString());
    zvMemCpy(m_text->pCharAt(start), value.getString(), size);
    m_text->removeChunk(start + size, old.length - size);
    for (int k = 2 * i + 1; k < m_ends->getSize(); ++k) m_ends->addToValue(k, static_cast<int>(size - old.length));
    return true;
}

void AttributeSet::toLowercaseNames() {
    for (int i = 0; i < numAttributes(); ++i) {
        Part lowered = name(i);
        asciiToLower(m_text->pCharAt(static_cast<unsigned int>(lowered.text - m_text->getString())), lowered.length);
    }
}

// ---- Reading ----

void AttributeSet::getAttributeName(int i, StringBuffer& out) const {
    out.weakClear();
    if (i >= 0 && i < numAttributes()) out.appendN(name(i).text, name(i).length);
}

bool AttributeSet::getAttributeValue(int i, StringBuffer& out) const {
    out.weakClear();
    return i >= 0 && i < numAttributes() && out.appendN(value(i).text, value(i).length);
}

bool AttributeSet::getAttribute(int i, StringBuffer& nameOut, StringBuffer& valueOut) const {
    getAttributeName(i, nameOut);
    return getAttributeValue(i, valueOut);
}

int AttributeSet::find(const char* name) const {
    Part wanted{name, zvStrLen(name)};
    if (wanted.length == 0) return -1;
    for (int i = 0; i < numAttributes(); ++i) {
        if (this->name(i).equals(wanted)) return i;
    }
    return -1;
}

bool AttributeSet::getAttributeValue(const char* name, StringBuffer& out) const {
    return getAttributeValue(find(name), out);
}

bool AttributeSet::hasAttribute(const char* name) const { return find(name) >= 0; }

bool AttributeSet::hasAttrWithValue(const char* name, const char* value) const {
    Part wantedName{name, zvStrLen(name)};
    Part wantedValue{value, zvStrLen(value)};
    for (int i = 0; wantedName.length && i < numAttributes(); ++i) {
        if (this->name(i).equals(wantedName) && this->value(i).equals(wantedValue)) return true;
    }
    return false;
}

bool AttributeSet::hasMatchingAttribute(const char* name, bool caseSensitive, const char* valuePattern) const {
    if (!name || !*name) return false;
    bool anyPrefix = name[0] == '*' && name[1] == ':';
    if (anyPrefix) name += 2;
    Part wanted{name, zvStrLen(name)};
    StringBuffer terminated;
    for (int i = 0; i < numAttributes(); ++i) {
        Part found = this->name(i);
        const void* colon = anyPrefix ? memchr(found.text, ':', found.length) : nullptr;
        if (colon) {
            const char* local = static_cast<const char*>(colon) + 1;
            found = {local, found.length - static_cast<unsigned int>(local - found.text)};
        }
        const bool isWanted = caseSensitive ? found.equals(wanted) : found.equalsIgnoreCase(wanted);
        if (!isWanted) continue;
        getAttributeValue(i, terminated);
        if (wildcardMatch(terminated.getString(), valuePattern ? valuePattern : "", true)) return true;
    }
    return false;
}

// ---- XML ----

void AttributeSet::appendXml(StringBuffer& out) const {
    for (int i = 0; i < numAttributes(); ++i) {
        out.appendChar(' ');
        out.appendN(name(i).text, name(i).length);
        out.appendChar2('=', '"');
        appendAttrValue(out, value(i).text, static_cast<int>(value(i).length));
        out.appendChar('"');
    }
}

static const char* escapeFor(char c) {
    switch (c) {
        case '\t':
            return "&#x9;";
        case '\n':
            return "&#xA;";
        case '\r':
            return "&#xD;";
        case '"':
            return "&quot;";
        case '&':
            return "&amp;";
        case '\'':
            return "&apos;";
        case '<':
            return "&lt;";
        case '>':
            return "&gt;";
        default:
            return nullptr;
    }
}

void AttributeSet::appendAttrValue(StringBuffer& out, const char* value, int len) {
    if (!value || len <= 0) return;
    const char* end = value + strnlen(value, static_cast<size_t>(len));
    const char* plain = value;
    for (const char* p = value; p < end; ++p) {
        const char* escape = escapeFor(*p);
        if (!escape) continue;
        out.appendN(plain, static_cast<unsigned int>(p - plain));
        out.append(escape);
        plain = p + 1;
    }
    out.appendN(plain, static_cast<unsigned int>(end - plain));
}
