/*
 * Keeps the namespaces of the open elements and writes start tags in canonical form. `openElement`
 * comes first and records the declarations and xml: attributes of a tag; `beginHere` follows for a
 * selected element inside others, and `startTag` for what is written. Declared and written
 * namespaces are bound separately, and their difference decides which declarations a tag needs.
 * Attribute values and namespace names both go through `writeValue`, which expands references and
 * escapes again. Lists and marks are used anew for each tag, the marks by means of
 * `m_elementNumber`.
 */
#include "xml/text/XmlCanonWriter.h"

#include <algorithm>
#include <cstdlib>

#include "core/log/LogBase.h"
#include "xml/GrowArray.h"
#include "xml/text/XmlBase.h"

struct XmlCanonWriter::SortedAttribute {
    const _zvXmlTag::Attribute* attribute;
    XmlSlice uri;  // the first key
    XmlSlice name;

    // Sorts by namespace, then by name. The address decides between equal keys, so that they keep
    // their order in the tag; `std::sort` alone doesn't promise that.
    bool operator<(const SortedAttribute& other) const {
        int order = uri.compare(other.uri);
        if (order == 0) order = name.compare(other.name);
        return order < 0 || (order == 0 && attribute < other.attribute);
    }
};

static constexpr char kXmlNamespace[] = "http://www.w3.org/XML/1998/namespace";
static constexpr size_t kMaxNamespace = 2000;  // they are compared often
// Bytes that namespace names may take on elements that don't declare them, since exclusive output
// can repeat a long name on many small elements. A text of 1000000 bytes gets 100000000 +
// 32000000.
static constexpr uint64_t kRoomForRepeats = 100000000;
static constexpr uint64_t kRepeatsPerByte = 32;

XmlCanonWriter::XmlCanonWriter(const XmlCanon& settings, _zvXmlDtd& dtd, XmlExpander& expander, size_t textSize,
                               StringBuffer& out, LogBase& log)
    : m_settings(settings),
      m_dtd(dtd),
      m_expander(expander),
      m_out(out),
      m_log(log),
      m_keepsWhiteSpace(settings.m_formerForm),
      m_roomForRepeats(kRoomForRepeats + kRepeatsPerByte * textSize) {
    m_rewrittenUris.m_ownsObjects = true;
    if (settings.m_method != XmlCanon::kExclusive) return;
    for (int i = 0; i < settings.m_inclusivePrefixes.getSize(); ++i) {
        const XmlSlice name = settings.m_inclusivePrefixes.strAt(i);
        const bool isDefault = !settings.m_formerForm && name.equals("#default");
        XmlNamespaces::Prefix* prefix = m_names.prefix(isDefault ? XmlSlice() : name);
        if (prefix) prefix->isInclusive = true;
        // A constructor can't answer false, so a lack of memory is kept in `m_complete`.
        m_complete = m_complete && prefix;
    }
}

XmlCanonWriter::~XmlCanonWriter() {
    free(m_chosen);
    free(m_sorted);
}

bool XmlCanonWriter::failed(const char* reason) { return failWith(m_log, reason); }

// ---- Elements ----

// What the items from that one on take.
static size_t sizeFrom(size_t first, const _zvXmlTag::List& list) {
    size_t size = 0;
    for (auto* item = list.begin() + first; item != list.end(); ++item) {
        size += sizeof *item + item->name.size() + item->value.size();
    }
    return size;
}

bool XmlCanonWriter::openElement(_zvXmlTag& tag) {
    // Taken before the DTD adds its defaults, so that `sizeFrom` measures only what was added.
    // That counts against the expander's limit, as a short tag may gain much text.
    size_t numAttributes = tag.m_attributes.size();
    size_t numDeclarations = tag.m_declarations.size();
    if (!m_names.openElement() || !m_dtd.getDefaultAttrs(tag)) return outOfMemory();
    size_t added = sizeFrom(numAttributes, tag.m_attributes) + sizeFrom(numDeclarations, tag.m_declarations);
    if (!m_expander.count(added)) return false;
    for (_zvXmlTag::Attribute& declaration : tag.m_declarations) {
        if (!m_settings.m_formerForm && !normalizeUri(declaration.value)) return false;
        if (declaration.value.size() > kMaxNamespace) return failed("The name of a namespace is too long.");
        XmlNamespaces::Prefix* prefix = m_names.prefix(declaration.name);
        // Of several declarations of one prefix in a tag the first holds.
        bool ok = prefix && (m_names.isDeclaredHere(*prefix) ||
                             m_names.bind(XmlNamespaces::kDeclared, *prefix, declaration.value));
        if (!ok) return outOfMemory();
    }
    // Noted for elements that aren't written, too, as `inheritAttributes` may need them further
    // inside.
    for (const _zvXmlTag::Attribute& attribute : tag.m_attributes) {
        if (!attribute.name.prefix().equals("xml")) continue;
        XmlNamespaces::Prefix* name = m_names.prefix(attribute.name);
        if (!name || !m_names.bind(XmlNamespaces::kXmlAttribute, *name, attribute.value)) return outOfMemory();
    }
    return true;
}

// So that those are equal that only have other references for the same character.
bool XmlCanonWriter::normalizeUri(XmlSlice& uri) {
    if (!uri.contains("&")) return true;
    // The end of `m_out` serves as scratch space: the value is written there, copied to
    // `m_rewrittenUris` and cut off again. So "a&#38;b" becomes "a&amp;b" and equals a name that
    // was written that way.
    const unsigned int begin = m_out.getSize();
    const bool isRead = writeValue(uri);
    const bool ok = isRead && m_complete && m_rewrittenUris.appendString(m_out.getString() + begin);
    m_out.shorten(m_out.getSize() - begin);  // also where what comes behind the selected element is damaged
    if (!isRead) return false;
    if (ok) uri = m_rewrittenUris.strAt(m_rewrittenUris.getSize() - 1);
    return ok || outOfMemory();
}

bool XmlCanonWriter::beginHere(_zvXmlTag& tag) {
    // Makes the next `chooseNamespaces` look at the declarations of all open elements. Exclusive
    // canonicalisation takes over no xml: attributes, and neither does the former form.
    m_isOutermost = true;
    return m_settings.m_formerForm || m_settings.m_method == XmlCanon::kExclusive || inheritAttributes(tag);
}

// Attributes with the prefix xml count for the elements inside, too.
bool XmlCanonWriter::inheritAttributes(_zvXmlTag& tag) {
    constexpr auto kKind = XmlNamespaces::kXmlAttribute;
    const bool is11 = m_settings.m_method == XmlCanon::kInclusive11;
    const uint32_t firstOwn = m_names.first(kKind);
    bool hasBase = false;
    ++m_elementNumber;
    // Goes from the innermost binding outwards and marks each name at its first sight, so an inner
    // xml:lang hides an outer one. The element's own attributes mark their names, too, but aren't
    // added a second time.
    for (uint32_t i = m_names.size(kKind); i-- > 0;) {
        const XmlNamespaces::Binding& attribute = m_names.binding(kKind, i);
        const XmlSlice& name = attribute.prefix->name;
        // Has to stand before the test of the mark, because an xml:base of the element itself
        // would hide those around it, and they must be joined.
        if (is11 && i < firstOwn && name.equals("xml:base")) hasBase = true;
        if (attribute.prefix->lastChosen == m_elementNumber) continue;
        attribute.prefix->lastChosen = m_elementNumber;
        // Version 1.1 takes over just xml:lang and xml:space as they are. Others, such as xml:id,
        // stay where they were, and xml:base is left to `joinBases`.
        if (i >= firstOwn || (is11 && !name.equals("xml:lang") && !name.equals("xml:space"))) continue;
        if (!tag.m_attributes.append({name, attribute.uri})) return outOfMemory();
    }
    return !hasBase || joinBases(tag);
}

bool XmlCanonWriter::joinBases(_zvXmlTag& tag) {
    std::string joined;
    bool isInnermost = true;
    for (uint32_t i = m_names.size(XmlNamespaces::kXmlAttribute); i-- > 0;) {
        const XmlNamespaces::Binding& attribute = m_names.binding(XmlNamespaces::kXmlAttribute, i);
        if (!attribute.prefix->name.equals("xml:base")) continue;
        std::string value(attribute.uri.size(), 0);
        value.resize(xmlDecode(attribute.uri.begin, value.size(), XmlReferences::kAll, value.data()) - value.data());
        joined = isInnermost ? value : joinXmlBases(value, joined);
        isInnermost = false;
        if (joined.size() > kMaxNamespace) return failed("The xml:base attributes are too long.");
    }
    m_base.clear();
    // Encoded again, because `writeValue` expects references in attribute values. The text is in a
    // member since it must last until `startTag` has written it.
    m_base.appendAndXmlEntityEncode(joined.c_str(), static_cast<unsigned int>(joined.size()));
    for (_zvXmlTag::Attribute& own : tag.m_attributes) {
        if (!own.name.equals("xml:base")) continue;
        own.value = m_base.getString();
        return true;
    }
    return joined.empty() || tag.m_attributes.append({"xml:base", m_base.getString()}) || outOfMemory();
}

bool XmlCanonWriter::startTag(const _zvXmlTag& tag) {
    put("<", 1);
    put(tag.m_name);
    if (!chooseNamespaces(tag) || !writeNamespaces() || !sortAttributes(tag)) return false;
    for (size_t i = 0; i < m_numSorted; ++i) {
        if (!writeAttribute(*m_sorted[i].attribute)) return false;
    }
    put(">", 1);
    return true;
}

// ---- Namespaces ----

bool XmlCanonWriter::chooseNamespaces(const _zvXmlTag& tag) {
    constexpr auto kKind = XmlNamespaces::kDeclared;
    // A new number makes all marks of earlier elements void, those of `inheritAttributes`
    // included.
    ++m_elementNumber;
    m_numChosen = 0;
    bool isExclusive = m_settings.m_method == XmlCanon::kExclusive;
    if (isExclusive) {
        if (!chooseNamespace(tag.m_name.prefix())) return false;
        for (const _zvXmlTag::Attribute& attribute : tag.m_attributes) {
            // An attribute without a prefix is in no namespace, so it doesn't ask for the default
            // one, as an element without a prefix does.
            if (attribute.name.colon() && !chooseNamespace(attribute.name.prefix())) return false;
        }
    }
    // The first element of a selection must also declare what it has from its ancestors; others
    // look at their own declarations. The binding gives just the prefix here, and
    // `chooseNamespace` looks up the value that holds now.
    uint32_t i = m_isOutermost ? 0 : m_names.first(kKind);
    m_isOutermost = false;
    for (; m_settings.m_emitNsDecls && i < m_names.size(kKind); ++i) {
        XmlNamespaces::Prefix& prefix = *m_names.binding(kKind, i).prefix;
        if ((!isExclusive || prefix.isInclusive) && !chooseNamespace(prefix)) return false;
    }
    return true;
}

bool XmlCanonWriter::chooseNamespace(const XmlSlice& prefix) {
    XmlNamespaces::Prefix* known = m_names.prefix(prefix);
    return known ? chooseNamespace(*known) : outOfMemory();
}

// Only what the output around the element doesn't say already.
bool XmlCanonWriter::chooseNamespace(XmlNamespaces::Prefix& prefix) {
    if (prefix.lastChosen == m_elementNumber) return true;
    const XmlSlice* declared = m_names.uri(XmlNamespaces::kDeclared, prefix);
    const XmlSlice* written = m_names.uri(XmlNamespaces::kWritten, prefix);
    const XmlSlice uri = declared ? *declared : XmlSlice();
    if (prefix.name.empty() && uri.empty()) {
        bool isOfDocument = m_names.depth() == 1 && m_names.isDeclaredHere(prefix);
        // An empty default namespace is written where it undoes another one in the output: in a
        // "b" with xmlns="" inside an "a" written with xmlns="u", but not if that "u" was never
        // written.
        bool isNeeded = (written && !written->empty()) || (m_settings.m_formerForm && isOfDocument);
        if (!isNeeded) return true;
    } else {
        bool isXml = prefix.name.equals("xml") && uri.equals(kXmlNamespace);
        if (!declared || isXml || (written && written->equals(uri))) return true;
    }
    prefix.lastChosen = m_elementNumber;
    if (!growArray(m_chosen, m_numChosen, m_chosenCapacity)) return outOfMemory();
    m_chosen[m_numChosen++] = &prefix;
    // Bound as written, so that the elements inside don't repeat it.
    return m_names.bind(XmlNamespaces::kWritten, prefix, uri) || outOfMemory();
}

bool XmlCanonWriter::writeNamespaces() {
    // By prefix; the default namespace has an empty one and so comes first.
    std::sort(m_chosen, m_chosen + m_numChosen, [](const XmlNamespaces::Prefix* a, const XmlNamespaces::Prefix* b) {
        return a->name.compare(b->name) < 0;
    });
    for (size_t i = 0; i < m_numChosen; ++i) {
        const XmlNamespaces::Prefix& prefix = *m_chosen[i];
        const XmlSlice& uri = *m_names.uri(XmlNamespaces::kWritten, prefix);
        // A name declared in this tag is paid for by the text itself. The size is compared before
        // it is subtracted, as the unsigned rest would wrap around.
        if (!m_names.isDeclaredHere(prefix)) {
            if (uri.size() > m_roomForRepeats) return failed("The namespaces take too much room.");
            m_roomForRepeats -= uri.size();
        }
        put(prefix.name.empty() ? " xmlns" : " xmlns:");
        put(prefix.name);
        put("=\"", 2);
        if (!writeValue(uri)) return false;
        put("\"", 1);
    }
    return true;
}

// ---- Attributes ----

bool XmlCanonWriter::sortAttributes(const _zvXmlTag& tag) {
    m_numSorted = 0;
    // A single attribute needs no keys, which saves the lookups.
    bool isSorted = tag.m_attributes.size() < 2;
    for (const _zvXmlTag::Attribute& attribute : tag.m_attributes) {
        if (!growArray(m_sorted, m_numSorted, m_sortedCapacity)) return outOfMemory();
        SortedAttribute& sorted = m_sorted[m_numSorted++];
        sorted = {&attribute, {}, attribute.name};
        if (isSorted || m_settings.m_attrSortingBug) continue;
        sorted.name = attribute.name.localName();
        // Its namespace stays empty, which puts it before those that have one. The former form
        // goes on and looks up the default namespace. With a prefix the namespace counts and not
        // the prefix: if a is "urn:2" and b is "urn:1", b:y stands before a:x.
        if (!m_settings.m_formerForm && !attribute.name.colon()) continue;
        const XmlNamespaces::Prefix* prefix = m_names.prefix(attribute.name.prefix());
        if (!prefix) return outOfMemory();
        const XmlSlice* uri = m_names.uri(XmlNamespaces::kDeclared, *prefix);
        if (uri) sorted.uri = *uri;
        // The prefix xml has its namespace without a declaration.
        if (!uri && !m_settings.m_formerForm && prefix->name.equals("xml")) sorted.uri = kXmlNamespace;
    }
    std::sort(m_sorted, m_sorted + m_numSorted);
    return true;
}

bool XmlCanonWriter::writeAttribute(const _zvXmlTag::Attribute& attribute) {
    put(" ", 1);
    put(attribute.name);
    put("=\"", 2);
    const unsigned int begin = m_out.getSize();
    m_keepsWhiteSpace = m_settings.m_formerForm && !attribute.isTokenized;
    if (!writeValue(attribute.value)) return false;
    // Works on the written value, where a tab from a reference is "&#x9;" by now and can't be
    // taken for a blank between tokens.
    if (attribute.isTokenized) normalizeTokens(begin);
    put("\"", 1);
    return true;
}

// One blank between tokens, and none around them. Other white space is a reference by now.
void XmlCanonWriter::normalizeTokens(unsigned int begin) {
    StringBuffer tokens(m_out.getString() + begin);
    tokens.trim2();
    tokens.trimInsideSpaces();
    m_out.shorten(m_out.getSize() - begin);
    put(tokens.getString(), tokens.getSize());
}

// Unlike in text, ">" stays here, while quotes and white space are replaced.
static const char* escapeInValue(uint32_t c) {
    switch (c) {
        case '&':
            return "&amp;";
        case '<':
            return "&lt;";
        case '"':
            return "&quot;";
        case '\t':
            return "&#x9;";
        case '\n':
            return "&#xA;";
        case '\r':
            return "&#xD;";
        default:
            return nullptr;
    }
}

// White space means blanks, unless references stand for it; an end of line is one.
bool XmlCanonWriter::writeValue(const XmlSlice& value, bool isOfEntity) {
    for (const char* p = value.begin; p != value.end;) {
        const char* plain = p;
        while (p != value.end && (*p == '<' || !escapeInValue(static_cast<unsigned char>(*p)))) ++p;
        put(plain, static_cast<size_t>(p - plain));
        if (p == value.end) break;
        if (*p != '&') {
            const bool isBlank = isXmlSpace(*p) && !m_keepsWhiteSpace;
            // In the document "\r\n" gives one blank. In an entity each of the two gives one, for
            // a carriage return there came from a reference and is no part of a line end.
            const bool isLineEnd = isBlank && !isOfEntity && *p == '\r' && value.end - p > 1 && p[1] == '\n';
            put(isBlank ? " " : escapeInValue(static_cast<unsigned char>(*p)));
            p += isLineEnd ? 2 : 1;
            continue;
        }
        XmlExpander::Result reference;
        if (!m_expander.read(p, value.end, reference)) return false;
        p = reference.end;
        // A line feed from "&#10;" is written as "&#xA;", though one that stands in the value
        // itself becomes a blank.
        const char* escaped = escapeInValue(reference.character);
        if (reference.entity) {
            m_expander.enterEntity(*reference.entity);
            // An entity's text may hold references, too, so it is read by the same rules. After a
            // failure `leaveEntity` isn't called, as the error is passed up.
            if (!writeValue(reference.entity->m_text.getString(), true)) return false;
            m_expander.leaveEntity();
        } else if (escaped) {
            put(escaped);
        } else {
            putCharacter(reference.character);
        }
    }
    return true;
}
