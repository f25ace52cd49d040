#include "xml/text/_zvXmlDtd.h"

#include <initializer_list>
#include <new>

#include "core/containers/ExtPtrArray.h"
#include "core/log/LogContextExitor.h"
#include "xml/text/XmlMarkup.h"

class _zvXmlDtd::Default : public NonRefCountedObj {
  public:
    StringBuffer m_name;
    StringBuffer m_value;
    unsigned int m_givenIn = 0;  // the number of the last tag that had the attribute
};

class _zvXmlDtd::Defaults : public NonRefCountedObj {
  public:
    ExtPtrArray m_list;  // of Default; m_defaults owns them
};

// ---- Scanning ----

static const char* skipWs(const char* p, const char* end) {
    while (p != end && isXmlSpace(*p)) ++p;
    return p;
}

static XmlSlice nextWord(const char* p, const char* end) {
    XmlSlice word{skipWs(p, end), end};
    word.end = word.begin;
    while (word.end != end && !isXmlSpace(*word.end) && *word.end != '>') ++word.end;
    return word;
}

// The quoted text at p, without its quotes; p goes behind it. Elsewhere, and without an end, an empty one at p.
static XmlSlice nextLiteral(const char*& p, const char* end) {
    if (p == end || (*p != '"' && *p != '\'')) return {p, p};
    const void* close = memchr(p + 1, *p, static_cast<size_t>(end - p - 1));
    if (!close) return {p, p};
    XmlSlice text{p + 1, static_cast<const char*>(close)};
    p = text.end + 1;
    return text;
}

// Behind the first ">" that doesn't stand in quotes.
static const char* scanForClosingGt(const char* p, const char* end) {
    while (p != end && *p != '>') {
        const char* before = p;
        nextLiteral(p, end);
        if (p == before) ++p;
    }
    return p == end ? end : p + 1;
}

static void makeKey(const XmlSlice& element, const XmlSlice& attribute, StringBuffer& key) {
    element.appendTo(key);
    key.appendChar(' ');
    attribute.appendTo(key);
}

// ---- The declaration ----

static const char* failed(LogBase& log, const char* reason) {
    log.LogError(reason);
    return nullptr;
}

const char* _zvXmlDtd::loadDtd(const char* p, const char* end, LogBase& log) {
    LogContextExitor context(log, "loadDtd");
    if (!xmlIsAt(p, end, "<!DOCTYPE")) return failed(log, "Did not find <!DOCTYPE");
    p = nextWord(p + 9, end).end;
    while (p != end && *p != '[' && *p != '>') {
        const char* before = p;
        nextLiteral(p, end);  // of an external identifier
        if (p == before) ++p;
    }
    if (p == end) return failed(log, "Unclosed DOCTYPE");
    return *p == '[' ? loadSubset(p + 1, end, log) : p + 1;
}

const char* _zvXmlDtd::loadSubset(const char* p, const char* end, LogBase& log) {
    while (true) {
        while (p != end && *p != '<' && *p != ']') ++p;
        if (p == end) return failed(log, "No closing ']>'");
        if (*p == ']') {
            const char* close = skipWs(p + 1, end);
            if (close != end && *close == '>') return close + 1;
            ++p;
        } else if (xmlIsAt(p, end, "<!--")) {
            p = xmlSkipPast(p + 4, end, "-->");
            if (!p) return failed(log, "Unterminated comment");
        } else if (xmlIsAt(p, end, "<?")) {
            p = xmlSkipPast(p + 2, end, "?>");
            if (!p) return failed(log, "Unclosed processing instruction.");
        } else if (xmlIsAt(p, end, "<!ATTLIST")) {
            p = consumeAttList(p + 9, end);
        } else if (xmlIsAt(p, end, "<!ENTITY")) {
            p = consumeEntity(p + 8, end);
        } else {
            p = xmlIsAt(p, end, "<!") ? scanForClosingGt(p, end) : p + 1;
        }
    }
}

const char* _zvXmlDtd::consumeAttList(const char* p, const char* end) {
    const XmlSlice element = nextWord(p, end);
    p = skipWs(element.end, end);
    while (p != end && *p != '>') {
        const XmlSlice attribute = nextWord(p, end);
        XmlSlice type = nextWord(attribute.end, end);
        p = type.end;
        if (type.equals("NOTATION")) type = nextWord(p, end);
        if (!type.empty() && *type.begin == '(') {
            const char* close = xmlSkipPast(type.begin, end, ")");
            p = close ? close : end;
        }
        for (const char* tokenized : {"ID", "IDREF", "IDREFS", "NMTOKEN", "NMTOKENS"}) {
            if (!type.equals(tokenized)) continue;
            StringBuffer key;
            makeKey(element, attribute, key);
            m_attrTypes.hashAddKey(key.getString());
        }

        p = skipWs(p, end);
        if (xmlIsAt(p, end, "#"))
            p = skipWs(nextWord(p, end).end, end);  // of the kinds of defaults, #FIXED has a value
        const char* before = p;
        XmlSlice value = nextLiteral(p, end);
        if (p != before && attribute.isName()) insertDefaultAttr(element, attribute, value);
        p = skipWs(p, end);
    }
    return scanForClosingGt(p, end);
}

const char* _zvXmlDtd::consumeEntity(const char* p, const char* end) {
    const XmlSlice name = nextWord(p, end);
    p = skipWs(name.end, end);
    const char* before = p;
    XmlSlice text = nextLiteral(p, end);
    if (p != before) {
        auto* entity = new (std::nothrow) Entity;
        if (!entity || !text.appendTo(entity->m_text)) return end;
        // A reference to "&" that begins another reference counts when the entity is declared.
        entity->m_text.replaceAllOccurances("&#38;#", "&#");
        entity->m_text.replaceAllOccurances("&#x26;#", "&#");
        StringBuffer key;
        name.appendTo(key);
        if (!m_entities.hashInsertSb(key, entity)) delete entity;
    }
    return scanForClosingGt(p, end);
}

_zvXmlDtd::Entity* _zvXmlDtd::lookupEntity(const XmlSlice& name) const {
    if (m_entities.getNumEntries() == 0) return nullptr;
    StringBuffer key;
    name.appendTo(key);
    return static_cast<Entity*>(m_entities.hashLookupSb(key));
}

bool _zvXmlDtd::isTokenized(const XmlSlice& element, const XmlSlice& attribute) const {
    if (m_attrTypes.getNumEntries() == 0) return false;
    StringBuffer key;
    makeKey(element, attribute, key);
    return m_attrTypes.hashContainsSb(key);
}

// ---- Default attributes ----

bool _zvXmlDtd::insertDefaultAttr(const XmlSlice& element, const XmlSlice& attribute, const XmlSlice& value) {
    StringBuffer key;
    makeKey(element, attribute, key);
    auto* found = static_cast<Default*>(m_defaults.hashLookupSb(key));
    if (found) {
        found->m_value.weakClear();
        return value.appendTo(found->m_value);
    }
    StringBuffer elementKey;
    element.appendTo(elementKey);
    auto* ofElement = static_cast<Defaults*>(m_defaultsOfElement.hashLookupSb(elementKey));
    if (!ofElement) {
        ofElement = new (std::nothrow) Defaults;
        if (!ofElement || !m_defaultsOfElement.hashInsertSb(elementKey, ofElement)) {
            delete ofElement;
            return false;
        }
    }
    auto* created = new (std::nothrow) Default;
    if (!created || !m_defaults.hashInsertSb(key, created)) {
        delete created;
        return false;
    }
    return attribute.appendTo(created->m_name) && value.appendTo(created->m_value) &&
           ofElement->m_list.appendPtr(created);
}

void _zvXmlDtd::markGiven(const XmlSlice& element, const char* kind, const XmlSlice& name) {
    StringBuffer key;
    makeKey(element, kind, key);
    name.appendTo(key);
    auto* found = static_cast<Default*>(m_defaults.hashLookupSb(key));
    if (found) found->m_givenIn = m_tagNumber;
}

bool _zvXmlDtd::getDefaultAttrs(_zvXmlTag& tag) {
    if (m_defaults.getNumEntries() == 0) return true;
    StringBuffer elementKey;
    tag.m_name.appendTo(elementKey);
    auto* ofElement = static_cast<Defaults*>(m_defaultsOfElement.hashLookupSb(elementKey));
    if (!ofElement) return true;

    ++m_tagNumber;
    for (const auto& attribute : tag.m_attributes) markGiven(tag.m_name, "", attribute.name);
    for (const auto& declaration : tag.m_declarations) {
        markGiven(tag.m_name, declaration.name.empty() ? "xmlns" : "xmlns:", declaration.name);
    }
    for (int i = 0; i < ofElement->m_list.getSize(); ++i) {
        auto* given = static_cast<const Default*>(ofElement->m_list.elementAt(i));
        if (given->m_givenIn == m_tagNumber) continue;
        if (!tag.add(given->m_name.getString(), given->m_value.getString())) return false;
    }
    return true;
}
