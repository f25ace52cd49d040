/*
 * Splits a start tag into slices of the text, without decoding or copying its bytes.
 * captureElementTag reads the name and then calls captureAttribute until the tag closes, and add
 * sorts each finding into m_attributes or m_declarations. Both readers answer the place behind
 * what they read, or null after logging why. What the tag holds lasts until the next capture, and
 * only while the text stays.
 */
#include "xml/text/_zvXmlTag.h"

#include <cstdlib>

#include "core/log/LogBase.h"
#include "xml/GrowArray.h"

// ---- Lists ----

_zvXmlTag::List::~List() { free(m_items); }

bool _zvXmlTag::List::append(const Attribute& attribute) {
    // Room comes first, as the array may be null or full. m_items may change here, so pointers
    // into the list don't last across an append.
    if (!growArray(m_items, m_size, m_capacity)) return false;
    m_items[m_size++] = attribute;
    return true;
}

const _zvXmlTag::Attribute* _zvXmlTag::List::find(const XmlSlice& name) const {
    for (const Attribute& attribute : *this) {
        if (attribute.name.equals(name)) return &attribute;
    }
    return nullptr;
}

// ---- Reading ----

static const char* failed(LogBase& log, const char* reason) {
    log.LogError(reason);
    return nullptr;
}

const char* _zvXmlTag::captureElementTag(const char* p, const char* end, LogBase& log) {
    m_name = {};
    m_isEmpty = false;
    m_attributes.clear();
    m_declarations.clear();
    if (!p || p == end || *p != '<') return failed(log, "Unexpected start char to capture element tag.");
    const char* begin = ++p;
    while (p != end && isXmlNameByte(*p)) ++p;
    if (p == begin) return failed(log, "Element node's qname is empty.");
    m_name = {begin, p};

    while (p) {
        while (p != end && isXmlSpace(*p)) ++p;
        if (p == end) return failed(log, "Unterminated element tag.");
        if (*p == '>') return p + 1;
        if (*p == '/' && end - p > 1 && p[1] == '>') {
            m_isEmpty = true;
            return p + 2;
        }
        p = captureAttribute(p, end, log);
    }
    return nullptr;
}

const char* _zvXmlTag::captureAttribute(const char* p, const char* end, LogBase& log) {
    Attribute attribute;
    attribute.name.begin = p;
    while (p != end && isXmlNameByte(*p)) ++p;
    attribute.name.end = p;
    while (p != end && isXmlSpace(*p)) ++p;
    if (attribute.name.empty() || p == end || *p != '=') {
        return failed(log, "Attribute or namespace node has no value.");
    }
    ++p;
    while (p != end && isXmlSpace(*p)) ++p;
    char quote = p != end ? *p : 0;
    if (quote != '"' && quote != '\'') {
        StringBuffer name;
        attribute.name.appendTo(name);
        log.LogError("Attribute or namespace value missing quotes.");
        log.LogDataSb("attributeName", name);
        return nullptr;
    }
    attribute.value.begin = ++p;
    // Looks for the same quote only, so the other kind and a ">" may stand in the value.
    p = static_cast<const char*>(memchr(p, quote, static_cast<size_t>(end - p)));
    if (!p) return failed(log, "Unterminated attribute or namespace value.");
    attribute.value.end = p++;

    return add(attribute.name, attribute.value) ? p : failed(log, "Out of memory.");
}

bool _zvXmlTag::add(XmlSlice name, const XmlSlice& value, bool isTokenized) {
    static const char kPrefix[] = "xmlns:";
    constexpr size_t kPrefixSize = sizeof kPrefix - 1;
    if (name.equals("xmlns")) return m_declarations.append({{}, value});
    // "xmlns:ds" has 8 bytes, more than the prefix's 6, and is kept as "ds". A bare "xmlns:" stays
    // an attribute, for its empty name would pass for the default namespace.
    if (name.size() <= kPrefixSize || memcmp(name.begin, kPrefix, kPrefixSize) != 0) {
        return m_attributes.append({name, value, isTokenized});
    }
    name.begin += kPrefixSize;
    return m_declarations.append({name, value});
}
