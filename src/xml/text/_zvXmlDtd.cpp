/*
 * Reads a DOCTYPE's internal subset into three hash maps and answers from them what a tag or an
 * entity's name needs. loadDtd finds the subset, and loadSubset goes through it, handing
 * declarations of attributes and entities to consumeAttList and consumeEntity. Each of these takes
 * a place in the text and answers the place where reading goes on. Elements get a number, which
 * forms the keys of their attributes. getDefaultAttrs completes a tag by these keys, so it has an
 * effect only after loadDtd has run.
 */
#include "xml/text/_zvXmlDtd.h"

#include <new>

#include "core/containers/ExtPtrArray.h"
#include "core/log/LogContextExitor.h"
#include "core/strings/chars/Utf8Char.h"
#include "xml/text/XmlMarkup.h"

class _zvXmlDtd::Attribute : public NonRefCountedObj {
  public:
    bool m_isTokenized = false;
    StringBuffer m_name;  // of one with a default, as the next ones are
    StringBuffer m_value;
    unsigned int m_givenIn = 0;  // the number of the last tag that had the attribute
};

class _zvXmlDtd::Element : public NonRefCountedObj {
  public:
    int m_number = 0;
    ExtPtrArray m_defaults;  // attributes; m_attributes owns them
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
    // Even an empty literal moves p by two, so callers compare p with its old value to tell ""
    // from no literal at all.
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

// ---- The declaration ----

static const char* failed(LogBase& log, const char* reason) {
    log.LogError(reason);
    return nullptr;
}

const char* _zvXmlDtd::loadDtd(const char* p, const char* end, LogBase& log) {
    LogContextExitor context(log, "loadDtd");
    if (!xmlIsAt(p, end, "<!DOCTYPE")) return failed(log, "Did not find <!DOCTYPE");
    p += strlen("<!DOCTYPE");
    // A literal is passed as a whole, because a "[" or ">" in it doesn't end this part, as in
    // SYSTEM "a>b".
    while (p != end && *p != '[' && *p != '>') {
        const char* before = p;
        nextLiteral(p, end);  // of an external identifier
        if (p == before) ++p;
    }
    if (p == end) return failed(log, "Unclosed DOCTYPE");
    return *p == '[' ? loadSubset(p + 1, end, log) : p + 1;
}

const char* _zvXmlDtd::loadSubset(const char* p, const char* end, LogBase& log) {
    bool counts = true;
    while (true) {
        while (p != end && *p != '<' && *p != ']' && *p != '%') ++p;
        if (p == end) return failed(log, "No closing ']>'");
        if (*p == ']') {
            const char* close = skipWs(p + 1, end);
            if (close != end && *close == '>') return close + 1;
            ++p;
        } else if (*p == '%') {
            counts = false;  // what comes now may have been declared there
            ++p;
        } else if (xmlIsAt(p, end, "<!--")) {
            p = xmlSkipPast(p + 4, end, "-->");
            if (!p) return failed(log, "Unterminated comment");
        } else if (xmlIsAt(p, end, "<?")) {
            p = xmlSkipPast(p + 2, end, "?>");
            if (!p) return failed(log, "Unclosed processing instruction.");
        } else if (counts && xmlIsAt(p, end, "<!ATTLIST")) {
            p = consumeAttList(p + 9, end);
        } else if (counts && xmlIsAt(p, end, "<!ENTITY")) {
            p = consumeEntity(p + 8, end);
        } else if (xmlIsAt(p, end, "<!") && !xmlIsAt(p, end, "<![")) {
            // Takes the other declarations, such as ELEMENT, and after a "%" those of attributes
            // and entities too, which are then passed over unread.
            p = scanForClosingGt(p, end);
        } else {
            return failed(log, "No closing ']>'");  // a tag or CDATA: the document has begun
        }
    }
}

// ---- Attributes ----

const char* _zvXmlDtd::consumeAttList(const char* p, const char* end) {
    const XmlSlice name = nextWord(p, end);
    Element* element = findElement(name);
    if (!element) element = insertElement(name);
    // With memory short the rest is given up: loadSubset finds itself at the end of the text and
    // fails.
    if (!element) return end;
    p = skipWs(name.end, end);
    while (p != end && *p != '>') p = skipWs(consumeAttribute(*element, p, end), end);
    return scanForClosingGt(p, end);
}

const char* _zvXmlDtd::consumeAttribute(Element& element, const char* p, const char* end) {
    // The caller stands on neither white space nor ">", so the name takes at least one byte and
    // the caller's loop can't stall.
    const XmlSlice name = nextWord(p, end);
    XmlSlice type = nextWord(name.end, end);
    p = type.end;
    if (type.equals("NOTATION")) type = nextWord(p, end);
    // A list of choices may have spaces in it. For lang (en | de) "en" the word is only "(en"; p
    // goes behind the ")", and the default is found there. As the type isn't CDATA, it counts as
    // tokenized.
    if (!type.empty() && *type.begin == '(') {
        const char* close = xmlSkipPast(type.begin, end, ")");
        p = close ? close : end;
    }
    p = skipWs(p, end);
    if (xmlIsAt(p, end, "#")) p = skipWs(nextWord(p, end).end, end);  // of the kinds of defaults, #FIXED has a value
    const char* before = p;
    const XmlSlice value = nextLiteral(p, end);
    if (name.isName()) insertAttribute(element, name, type, p != before ? &value : nullptr);
    return p;
}

_zvXmlDtd::Element* _zvXmlDtd::findElement(const XmlSlice& name) const {
    if (m_elements.getNumEntries() == 0) return nullptr;
    StringBuffer key;
    name.appendTo(key);
    return static_cast<Element*>(m_elements.hashLookupSb(key));
}

_zvXmlDtd::Element* _zvXmlDtd::insertElement(const XmlSlice& name) {
    StringBuffer key;
    auto* element = new (std::nothrow) Element;
    if (element && name.appendTo(key) && m_elements.hashInsertSb(key, element)) {
        // Counted after the insert, so the first element gets 1; nothing is taken out of the map,
        // so no number comes twice.
        element->m_number = m_elements.getNumEntries();
        return element;
    }
    delete element;
    return nullptr;
}

static bool isTokenized(const XmlSlice& type) { return !type.equals("CDATA"); }

// Element 3 with "xmlns:" and "ds" gives "3 xmlns:ds", the same key as with an empty prefix and
// "xmlns:ds". The space keeps the number apart from a name that starts with a digit.
static void makeKey(int element, const char* prefix, const XmlSlice& attribute, StringBuffer& key) {
    key.append(element);
    key.append2(" ", prefix);
    attribute.appendTo(key);
}

// Unless it was declared before. False when memory is short.
bool _zvXmlDtd::insertAttribute(Element& element, const XmlSlice& name, const XmlSlice& type, const XmlSlice* value) {
    StringBuffer key;
    makeKey(element.m_number, "", name, key);
    if (m_attributes.hashContainsSb(key)) return true;
    // Keeps the bare key, so a later declaration of the same attribute is still turned away above,
    // while findAttribute answers null for it.
    if (!isTokenized(type) && !value) return m_attributes.hashAddKey(key.getString());
    auto* attribute = new (std::nothrow) Attribute;
    if (!attribute || !m_attributes.hashInsertSb(key, attribute)) {
        delete attribute;
        return false;
    }
    attribute->m_isTokenized = isTokenized(type);
    return !value || (name.appendTo(attribute->m_name) && value->appendTo(attribute->m_value) &&
                      element.m_defaults.appendPtr(attribute));
}

// Null for one without a default whose type doesn't matter.
_zvXmlDtd::Attribute* _zvXmlDtd::findAttribute(const Element& element, const char* prefix, const XmlSlice& name) const {
    StringBuffer key;
    makeKey(element.m_number, prefix, name, key);
    return static_cast<Attribute*>(m_attributes.hashLookupSb(key));
}

bool _zvXmlDtd::getDefaultAttrs(_zvXmlTag& tag) {
    const Element* element = findElement(tag.m_name);
    if (!element) return true;
    // A new number makes the marks of earlier tags stale without clearing them. Attributes begin
    // with 0 and the first tag has 1, so none passes for given beforehand.
    ++m_tagNumber;
    for (_zvXmlTag::Attribute& given : tag.m_attributes) {
        Attribute* declared = findAttribute(*element, "", given.name);
        if (!declared) continue;
        declared->m_givenIn = m_tagNumber;
        given.isTokenized = declared->m_isTokenized;
    }
    for (const _zvXmlTag::Attribute& given : tag.m_declarations) {
        // The tag keeps declarations without their "xmlns" or "xmlns:", but the keys have them, so
        // they are put back for the lookup.
        Attribute* declared = findAttribute(*element, given.name.empty() ? "xmlns" : "xmlns:", given.name);
        if (declared) declared->m_givenIn = m_tagNumber;
    }
    // Runs after both loops, since add appends to the lists that they walk. The whole name is
    // passed, so that add can sort a default such as "xmlns:ds" among the declarations.
    for (int i = 0; i < element->m_defaults.getSize(); ++i) {
        auto* declared = static_cast<const Attribute*>(element->m_defaults.elementAt(i));
        if (declared->m_givenIn == m_tagNumber) continue;
        if (!tag.add(declared->m_name.getString(), declared->m_value.getString(), declared->m_isTokenized))
            return false;
    }
    return true;
}

// ---- Entities ----

// References to characters count when the entity is declared; so they may make up its markup. Ends of lines are line
// feeds then, and what remains of carriage returns isn't one.
static bool appendEntityText(const XmlSlice& declared, StringBuffer& out) {
    StringBuffer lines;
    if (!xmlAppendLines(declared, lines)) return false;
    const XmlSlice text = lines.getString();
    for (const char* p = text.begin; p != text.end;) {
        const char* reference = xmlFind(p, text.end, '&');
        if (!XmlSlice{p, reference}.appendTo(out)) return false;
        p = reference;
        if (p == text.end) break;
        uint32_t character = 0;
        // Reading p[1] behind a last "&" meets the closing zero of the string. A reference to an
        // entity by name stays as text. Of "&#38;lt;" the first five bytes become "&" and "lt;" is
        // copied after it, so "&lt;" is stored and not decoded again here.
        const char* behind = p[1] == '#' ? xmlReference(p, text.end, XmlReferences::kAll, character) : nullptr;
        if (!(behind ? appendUtf8Char(out, character) : out.appendChar('&'))) return false;
        p = behind ? behind : p + 1;
    }
    return true;
}

const char* _zvXmlDtd::consumeEntity(const char* p, const char* end) {
    // For a parameter entity this word is "%". No literal follows directly, so null is stored
    // under "%", and the scan at the end passes the rest.
    const XmlSlice name = nextWord(p, end);
    p = skipWs(name.end, end);
    const char* before = p;
    const XmlSlice text = nextLiteral(p, end);
    bool isInternal = p != before;
    StringBuffer key;
    name.appendTo(key);
    if (!m_entities.hashContainsSb(key)) {
        auto* entity = isInternal ? new (std::nothrow) Entity : nullptr;
        // When memory is short the name is stored with null, like an external entity, so a later
        // declaration can't take its place.
        if (isInternal && !(entity && appendEntityText(text, entity->m_text))) {
            delete entity;
            entity = nullptr;
        }
        if (!m_entities.hashInsertSb(key, entity)) delete entity;
    }
    return scanForClosingGt(p, end);
}

_zvXmlDtd::Entity* _zvXmlDtd::lookupEntity(const XmlSlice& name) const {
    if (m_entities.getNumEntries() == 0) return nullptr;
    StringBuffer key;
    name.appendTo(key);
    // Null stands for an external entity as well as for an undeclared name.
    return static_cast<Entity*>(m_entities.hashLookupSb(key));
}
