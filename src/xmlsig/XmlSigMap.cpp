/*
 * Reads an XML text once and records its elements in document order as offsets into it, so that
 * later questions need no tree. scan resets the map and runs Scanner, whose parser callbacks
 * append elements, collect ids and signature candidates, and note on closing an element where its
 * subtree ends. Walking relies on that array, while questions about attributes and namespaces
 * parse a start tag again through StartTag. Names, ids and contents are slices of the scanned
 * text, which must therefore outlive the map unchanged. withDtd keeps a second map, of the
 * canonicalised text, for documents with an internal DTD subset.
 */
#include "xmlsig/XmlSigMap.h"

#include <algorithm>

#include "core/log/LogNull.h"
#include "core/strings/chars/CStrings.h"
#include "xml/GrowArray.h"
#include "xml/text/_zvXmlDtd.h"
#include "xml/text/_zvXmlSax.h"
#include "xml/text/XmlCanon.h"
#include "xml/text/XmlMarkup.h"
#include "xml/XmlText.h"

bool xmlAppendDecoded(const XmlSlice& text, StringBuffer& out) {
    // Decodes straight into the reserved end of `out`. The size of the raw text is enough room,
    // since a character or predefined reference is longer than what it stands for; the size then
    // grows only by what was written.
    char* room = out.getAppendPtr(static_cast<unsigned int>(text.size()));
    if (!room) return false;
    out.addToSize(static_cast<unsigned int>(xmlDecode(text.begin, text.size(), XmlReferences::kAll, room) - room));
    return true;
}

unsigned int xmlOpenEmptyTag(StringBuffer& text, unsigned int end, const XmlSlice& name) {
    // `end` is the offset behind the empty-element tag. For one of four bytes with the name a, the
    // text goes in at 3, so that the old '>' now closes the new end tag, and the slash at 2 is
    // removed. The result, 3, is the place between the two tags; 0 means failure.
    StringBuffer rest("><");
    if (!rest.appendChar('/') || !name.appendTo(rest) || !text.insertAt(rest, end - 1)) return 0;
    text.removeChunk(end - 2, 1);
    return end - 1;
}

namespace {

bool equalsIgnoringCase(const XmlSlice& text, const char* name) {
    return text.size() == strlen(name) && zvStrNICmp(text.begin, name, text.size()) == 0;
}

bool decodesTo(const XmlSlice& value, const char* wanted) {
    StringBuffer decoded;
    return xmlAppendDecoded(value, decoded) && decoded.equals(wanted);
}

// The tree parser has lenient ends for these two instructions, so a document could hide in one.
bool endsAlikeForAll(const XmlSlice& instruction) {
    // Below 7 bytes, the five at the beginning and the two at the end would overlap. At exactly 7,
    // `inside` is empty and its begin still points at the '?', which can be read.
    if (instruction.size() < 7 || zvStrNICmp(instruction.begin, "<?xml", 5) != 0) return true;
    const XmlSlice inside{instruction.begin + 5, instruction.end - 2};
    if (inside.contains("<")) return false;
    // Only with a blank behind "xml" is it a declaration. Others, such as xml-stylesheet, merely
    // had to be free of '<'.
    if (!isXmlSpace(*inside.begin)) return true;
    // Each quote must open a value and close it on the same line.
    for (const char* p = inside.begin; p != inside.end; ++p) {
        if (*p == '>') return false;
        if (*p != '"' && *p != '\'') continue;
        // In version="1.0", the text before the first quote ends in '=' and the value runs to the
        // next quote of the same kind. Setting p to that one lets the loop go on behind it.
        const XmlSlice before = XmlSlice(inside.begin, p).trimmed();
        const XmlSlice value{p + 1, xmlFind(p + 1, inside.end, *p)};
        if (before.empty() || before.end[-1] != '=' || value.end == inside.end) return false;
        for (const char* foreign : {"\"", "'", "=", ">", "\r", "\n"}) {
            if (value.contains(foreign)) return false;
        }
        p = value.end;
    }
    return true;
}

// Whether two have the same name. The vector is for the function's work; to keep it saves allocations.
enum class Twins { kAny, kWithOtherValue };
bool hasTwins(const _zvXmlTag::List& list, Twins which, std::vector<_zvXmlTag::Attribute>& sorted) {
    if (list.size() < 2) return false;
    sorted.assign(list.begin(), list.end());
    // Sorting brings equal names together, so one pass over neighbours is enough. If equal names
    // have different values, some two neighbours differ, whatever order the sort leaves them in.
    std::sort(sorted.begin(), sorted.end(), [](const auto& a, const auto& b) { return a.name.compare(b.name) < 0; });
    return std::adjacent_find(sorted.begin(), sorted.end(), [which](const auto& a, const auto& b) {
               return a.name.equals(b.name) && (which == Twins::kAny || !a.value.equals(b.value));
           }) != sorted.end();
}

// Outside of CDATA sections.
bool hasBareCdataEnd(const char* p, const char* end) {
    constexpr char kBegin[] = "<![CDATA[", kEnd[] = "]]>";
    for (;;) {
        // Each end found is checked for a section that begins between `p` and it. If there is one,
        // the end belongs to that section and the search goes on behind it.
        const auto* const close = static_cast<const char*>(findBytes(p, static_cast<size_t>(end - p), kEnd, 3));
        if (!close) return false;
        if (!findBytes(p, static_cast<size_t>(close - p), kBegin, sizeof kBegin - 1)) return true;
        p = close + 3;
    }
}

// What only lenient readers take, this one among them.
class StrictReader : public _zvXmlSax {
  public:
    bool takes(const StringBuffer& text, LogBase& log) {
        // One search over the whole text spares the check of every piece if there is no such end
        // at all.
        m_mayHaveEnds = text.containsSubstring("]]>");
        _zvXmlDtd dtd;
        return saxParse(text, dtd, log) && !stoppedAtError() && !m_refused;
    }

  private:
    bool startElement(unsigned int, const _zvXmlTag& tag, LogBase& log) override {
        // Stricter than Scanner, which accepts a declaration that is repeated with the same value.
        return !(hasTwins(tag.m_attributes, Twins::kAny, m_sorted) ||
                 hasTwins(tag.m_declarations, Twins::kAny, m_sorted)) ||
               refuse("The XML has an attribute twice in one tag.", log);
    }
    bool characters(unsigned int, const char* text, unsigned int size, LogBase& log) override {
        return !(m_mayHaveEnds && hasBareCdataEnd(text, text + size)) ||
               refuse("The XML has \"]]>\" in a text. There it has to be \"]]&gt;\".", log);
    }
    bool refuse(const char* why, LogBase& log) {
        m_refused = true;
        return failWith(log, why);
    }

    std::vector<_zvXmlTag::Attribute> m_sorted;
    bool m_mayHaveEnds = false;
    bool m_refused = false;
};

// A start tag of the text, read again.
struct StartTag : _zvXmlTag {
    StartTag(const XmlSigMap& map, int element) {
        // The tag stays empty for kNone, so lookups in it find nothing.
        if (element == XmlSigMap::kNone) return;
        const XmlSlice text = map.slice(map[element].begin, map[element].contentBegin);
        LogNull quiet;
        captureElementTag(text.begin, text.end, quiet);
    }
};

}  // namespace

// ---- Scanning ----

class XmlSigMap::Scanner : public _zvXmlSax {
  public:
    explicit Scanner(XmlSigMap& map) : m_map(map) {}

    bool run(LogBase& log) {
        _zvXmlDtd dtd;
        // m_refused makes a refusal count whatever saxParse returns after a callback's false. The
        // steps below run after a failure too: elements still open are closed at the end of the
        // text, so no offsets are left unset.
        const bool ok = saxParse(m_map.text(), dtd, log) && !stoppedAtError() && !m_refused;
        while (m_open != kNone) close(m_map.text().getSize(), m_map.text().getSize());
        findSignatures();
        // Stable, so that elements with the same id stay in document order.
        std::stable_sort(m_map.m_ids.begin(), m_map.m_ids.end());
        return ok;
    }

    bool startElement(unsigned int offset, const _zvXmlTag& tag, LogBase& log) override {
        // The canonicaliser would take the first declaration, and the tree the last.
        if (hasTwins(tag.m_declarations, Twins::kWithOtherValue, m_sorted))
            return refuse("A namespace prefix is declared twice in one tag.", log);
        if (!growArray(m_map.m_elements, m_map.m_size, m_map.m_capacity)) return refuse("Out of memory.", log);
        // The zeros are placeholders for contentBegin, contentEnd, end and behind. A contentBegin
        // of 0 means not yet known, which is unambiguous because content lies behind at least a
        // start tag.
        m_map.m_elements[m_map.m_size] = {offset, 0, 0, 0, static_cast<unsigned int>(tag.m_name.size()), m_open, 0};
        m_open = static_cast<int>(m_map.m_size++);
        ++m_depth;
        for (const _zvXmlTag::Attribute& attribute : tag.m_attributes) {
            if (!noteAttribute(attribute, tag.m_attributes.size() > 1)) return refuse("Out of memory.", log);
        }
        // Whether a candidate is a signature depends on its children, which haven't been read yet.
        // findSignatures decides once all elements are closed.
        if (tag.isNamed("Signature") || tag.isNamed("AuthSignature"))
            m_candidates.push_back({m_open, m_depth, looksLikeSignature(tag)});
        return true;
    }

    // Comes first in every element that has an end tag.
    bool characters(unsigned int offset, const char*, unsigned int, LogBase&) override {
        Element& open = m_map.m_elements[m_open];
        if (!open.contentBegin) open.contentBegin = offset;
        return true;
    }

    bool endElement(unsigned int start, unsigned int last, const char*, LogBase& log) override {
        // `start` is at the "</" and `last` at the '>', hence the 2 skipped here and the 1 added
        // below. Blanks before the '>' are allowed.
        if (!m_map.slice(start + 2, last).trimmed().equals(m_map.name(m_open)))
            return refuse("An end tag does not match its start tag.", log);
        close(start, last + 1);
        return true;
    }

    bool endElement2(unsigned int, unsigned int last, const char*, LogBase&) override {
        // An empty-element tag has no content, so contentBegin, contentEnd and end all become the
        // offset behind it.
        close(last + 1, last + 1);
        return true;
    }

    bool otherMarkup(const XmlSlice& markup, LogBase& log) override {
        if (!xmlIsAt(markup.begin, markup.end, "<!DOCTYPE"))
            return endsAlikeForAll(markup) || refuse("An XML declaration is malformed.", log);
        // A size above 0 means that the root has begun, so one DOCTYPE is accepted, and only
        // before the root.
        if (m_map.m_size || !m_map.m_docType.empty()) return refuse("A DOCTYPE is out of place.", log);
        m_map.m_docType = markup;
        return true;
    }

  private:
    struct Candidate {
        int element, depth;
        bool looksLikeOne;
    };

    bool refuse(const char* why, LogBase& log) {
        m_refused = true;
        return failWith(log, why);
    }

    void close(unsigned int contentEnd, unsigned int end) {
        Element& element = m_map.m_elements[m_open];
        if (!element.contentBegin) element.contentBegin = contentEnd;
        element.contentEnd = contentEnd;
        element.end = end;
        // All descendants have been appended by now and nothing after them, so the size is the
        // number that the next element will get. If element 2 closes when 4 was the last one
        // appended, its `behind` is 5.
        element.behind = m_map.size();
        m_open = element.parent;
        --m_depth;
    }

    bool noteAttribute(const _zvXmlTag::Attribute& attribute, bool hasOthers) {
        const XmlSlice name = attribute.name.localName();
        // A prefixed attribute that is alone in its tag doesn't set the flag, as there is no order
        // among attributes to speak of.
        if (hasOthers && name.begin != attribute.name.begin) m_map.m_hasPrefixedAttributes = true;
        if (equalsIgnoringCase(name, "authenticate")) {
            std::vector<int>& list = m_map.m_authenticated;
            // One tag can have the attribute twice under different prefixes. As numbers only grow,
            // the last entry shows whether the element is already listed.
            if (decodesTo(attribute.value, "true") && (list.empty() || list.back() != m_open)) list.push_back(m_open);
        } else if (equalsIgnoringCase(name, "id") || equalsIgnoringCase(name, "AssertionID")) {
            XmlSlice value = attribute.value;
            if (value.contains("&")) {
                StringBuffer decoded;
                if (!xmlAppendDecoded(value, decoded)) return false;
                // The text holds only the undecoded form, so the decoded one needs a place of its
                // own. Slices to earlier strings remain in use, so m_decodedIds must not move its
                // strings when it grows.
                value = m_map.m_decodedIds.emplace_back(decoded.getString()).c_str();
            }
            m_map.m_ids.push_back({value.trimmed(), m_open});
        }
        return true;
    }

    static bool looksLikeSignature(const _zvXmlTag& tag) {
        // Judges by the start tag alone. With a prefix other than ds, the tag itself has to
        // declare a namespace with "xmldsig" in it; a declaration further out isn't seen.
        if (tag.m_isEmpty || !tag.isNamed("Signature")) return false;
        return tag.m_name.equals("Signature") || tag.m_name.equals("ds:Signature") ||
               std::any_of(tag.m_declarations.begin(), tag.m_declarations.end(),
                           [](const auto& d) { return d.value.contains("xmldsig"); });
    }

    void findSignatures() {
        std::vector<Candidate> real;
        for (const Candidate& candidate : m_candidates) {
            const bool isReal = m_map.isSignature(candidate.element);
            if (isReal) real.push_back(candidate);
            if (isReal || candidate.looksLikeOne) m_map.m_signatureLikes.push_back(candidate.element);
        }
        // Orders the signatures by depth, the outermost first, and by document order within a
        // depth. m_signatureLikes was filled before that and keeps document order, on which
        // cutSignatures relies.
        std::stable_sort(real.begin(), real.end(),
                         [](const Candidate& a, const Candidate& b) { return a.depth < b.depth; });
        for (const Candidate& signature : real) m_map.m_signatures.push_back(signature.element);
    }

    XmlSigMap& m_map;
    int m_open = kNone;
    int m_depth = 0;
    bool m_refused = false;
    std::vector<Candidate> m_candidates;
    std::vector<_zvXmlTag::Attribute> m_sorted;
};

XmlSigMap::~XmlSigMap() { free(m_elements); }

bool XmlSigMap::scan(const StringBuffer& text, LogBase& log) {
    m_text = &text;
    m_size = 0;
    m_hasPrefixedAttributes = false;
    m_docType = {};
    m_signatures.clear();
    m_signatureLikes.clear();
    m_authenticated.clear();
    m_ids.clear();
    m_decodedIds.clear();
    m_expanded.reset();
    // strlen stops at the first zero byte, so a length below getSize() reveals one. Code that goes
    // by the closing zero would see a shorter document than the parser.
    m_isReadable = Scanner(*this).run(log) &&
                   (strlen(text.getString()) == text.getSize() || failWith(log, "The XML holds a zero byte."));
    return m_isReadable;
}

bool XmlSigMap::isForAllReaders(LogBase& log) const {
    // Stops at the closing zero or at a control character other than tab, CR and LF. The cast
    // keeps bytes from 0x80 up from counting as negative, and the zero is tested apart because
    // strchr would find it.
    const char* p = m_text->getString();
    while (static_cast<unsigned char>(*p) >= ' ' || (*p && strchr("\t\r\n", *p))) ++p;
    if (*p) return failWith(log, "The XML has a control character, which no XML can hold.");
    return StrictReader().takes(*m_text, log);
}

bool XmlSigMap::hasTextAroundRoot() const {
    if (size() == 0) return false;
    const unsigned int textSize = m_text->getSize();
    const XmlSlice around[] = {slice(0, m_elements[0].begin), slice(m_elements[0].end, textSize)};
    LogNull quiet;
    for (const XmlSlice& part : around) {
        for (const char* p = xmlSkipBom(part.begin, part.end); p != part.end;) {
            // Each turn passes a blank, the recorded DOCTYPE as a whole, or a piece that
            // xmlSkipMisc takes; null from that means there is other text.
            p = isXmlSpace(*p) ? p + 1 : p == m_docType.begin ? m_docType.end : xmlSkipMisc(p, part.end, quiet);
            if (!p) return true;
        }
    }
    return false;
}

// As TreeNode::isXmlDSig has it.
bool XmlSigMap::isSignature(int element) const {
    // The parts of an AuthSignature may have any prefix. Otherwise a part needs the signature's
    // own prefix or none, and one with a different prefix is passed over in favour of the next
    // sibling of that name.
    const bool anyPrefix = name(element).isNamed("AuthSignature");
    for (const char* part : {"SignedInfo", "SignatureValue"}) {
        int found = child(element, part);
        while (found != kNone && !anyPrefix && name(found).colon() &&
               !name(found).prefix().equals(name(element).prefix()))
            found = nextNamed(found, part);
        if (found == kNone) return false;
    }
    return true;
}

// ---- Walking ----

XmlSlice XmlSigMap::name(int element) const {
    if (element == kNone) return {};
    return slice(m_elements[element].begin + 1, m_elements[element].begin + 1 + m_elements[element].nameSize);
}

// The name is a slice of the text, so the byte behind it can be read. A '>' there leaves no room
// for attributes, declarations, a blank or a slash.
bool XmlSigMap::hasBareStartTag(int element) const { return *name(element).end == '>'; }

// In document order a first child comes directly after its parent, so the next number is either
// that child or outside.
int XmlSigMap::firstChild(int element) const { return contains(element, element + 1) ? element + 1 : kNone; }

int XmlSigMap::nextSibling(int element) const {
    if (element == kNone) return kNone;
    // For a last child, `behind` is an element further out, or the size at the end of the
    // document. The comparison of parents sorts out the former.
    const int next = m_elements[element].behind;
    return next < size() && parent(next) == parent(element) ? next : kNone;
}

int XmlSigMap::firstNamed(int sibling, const char* wanted) const {
    while (sibling != kNone && !name(sibling).isNamed(wanted)) sibling = nextSibling(sibling);
    return sibling;
}

int XmlSigMap::descendant(int element, const char* wanted) const {
    for (int i = element + 1; contains(element, i); ++i) {
        if (name(i).isNamed(wanted)) return i;
    }
    return kNone;
}

int XmlSigMap::elementAt(unsigned int offset) const {
    // Elements are sorted by `begin`, which allows a binary search. Only the exact offset of a
    // start tag's '<' gives an element.
    const Element* found =
        std::partition_point(m_elements, m_elements + m_size, [&](const Element& e) { return e.begin < offset; });
    return found != m_elements + m_size && found->begin == offset ? static_cast<int>(found - m_elements) : kNone;
}

int XmlSigMap::lastAtPath(const char* path) const {
    // The first step names the root. Every match of one step is followed into the next, so a
    // branch that ends early hides nothing: for "a|b|c" with two b, of which only the first has a
    // c, that c is found.
    std::vector<int> firstSiblings{size() ? 0 : kNone}, matches;
    for (const char* step = path;;) {
        const XmlSlice wanted{step, findCharOrEnd(step, '|')};
        matches.clear();
        for (int element : firstSiblings) {
            for (; element != kNone; element = nextSibling(element)) {
                if (name(element).equals(wanted)) matches.push_back(element);
            }
        }
        if (!*wanted.end) return matches.empty() ? kNone : matches.back();
        firstSiblings.clear();
        for (int element : matches) firstSiblings.push_back(firstChild(element));
        step = wanted.end + 1;
    }
}

// ---- Reading ----

bool XmlSigMap::attribute(int element, const char* wholeName, StringBuffer& out) const {
    out.clear();
    const StartTag tag(*this, element);
    const _zvXmlTag::Attribute* found = tag.m_attributes.find(wholeName);
    return found && xmlAppendDecoded(found->value, out);
}

bool XmlSigMap::hasAttributes(int element) const { return StartTag(*this, element).m_attributes.size() > 0; }

bool XmlSigMap::hasAttribute(int element, const char* wanted, const char* value) const {
    const StartTag tag(*this, element);
    // Goes by the local name, whatever the prefix, and compares the decoded value; attribute()
    // wants the name as it is written.
    return std::any_of(tag.m_attributes.begin(), tag.m_attributes.end(),
                       [&](const auto& a) { return a.name.isNamed(wanted) && decodesTo(a.value, value); });
}

static bool appendCharacters(const XmlSlice& text, StringBuffer& out) {
    static constexpr char kCdata[] = "<![CDATA[";
    LogNull quiet;
    for (const char* p = text.begin; p && p != text.end;) {
        const char* markup = xmlFind(p, text.end, '<');
        if (!xmlAppendDecoded({p, markup}, out)) return false;
        if (markup == text.end) break;
        const bool isCdata = xmlIsAt(markup, text.end, kCdata);
        // References are decoded only outside CDATA sections, whose inside is copied as it is.
        // Comments and instructions add nothing, so the text on both sides of one is joined.
        p = isCdata ? xmlSkipPast(markup, text.end, "]]>") : xmlSkipMisc(markup, text.end, quiet);
        if (p && isCdata && !XmlSlice(markup + strlen(kCdata), p - strlen("]]>")).appendTo(out)) return false;
    }
    return true;
}

bool XmlSigMap::content(int element, StringBuffer& out) const {
    out.clear();
    if (element == kNone) return false;
    // Collects the element's own characters and leaves out those of its children: `from` jumps
    // behind each child. Content of nothing but blanks is trimmed away and gives false, like no
    // content.
    unsigned int from = m_elements[element].contentBegin;
    for (int inner = firstChild(element); inner != kNone; inner = nextSibling(inner)) {
        if (!appendCharacters(slice(from, m_elements[inner].begin), out)) return false;
        from = m_elements[inner].end;
    }
    if (!appendCharacters(slice(from, m_elements[element].contentEnd), out)) return false;
    out.trim2();
    return out.getSize() > 0;
}

bool XmlSigMap::declares(int element, const XmlSlice& prefix, StringBuffer& uri) const {
    uri.clear();
    const StartTag tag(*this, element);
    for (const _zvXmlTag::Attribute& declaration : tag.m_declarations) {
        if (declaration.name.equals(prefix)) return xmlAppendDecoded(declaration.value, uri);
    }
    return false;
}

// Going outwards makes the nearest declaration win, as namespace scoping demands. declares()
// clears `uri` each time, so it is empty if there is none.
bool XmlSigMap::namespaceOf(int element, const XmlSlice& prefix, StringBuffer& uri) const {
    while (element != kNone && !declares(element, prefix, uri)) element = parent(element);
    return element != kNone;
}

// ---- Ids and contexts ----

std::vector<int> XmlSigMap::withId(const char* id) const {
    const auto [first, last] = std::equal_range(m_ids.begin(), m_ids.end(), Id{XmlSlice(id).trimmed(), kNone});
    std::vector<int> elements;
    for (auto at = first; at != last; ++at) {
        // An element that has the same value in two id attributes, say Id and AssertionID, comes
        // twice in a row and is given once. More than one element in the result means that the id
        // isn't unique.
        if (elements.empty() || elements.back() != at->element) elements.push_back(at->element);
    }
    return elements;
}

// The map's slices point into `text`, so the two are kept together and must not be separated.
struct XmlSigMap::Expanded {
    StringBuffer text;
    XmlSigMap map;
};

const XmlSigMap& XmlSigMap::withDtd(LogBase& log) const {
    if (!hasInternalSubset()) return *this;
    if (!m_expanded) {
        // Set before the work is done, so that a failure isn't tried again: later calls get the
        // same map, then one without a successful scan. The next scan of this object drops it.
        m_expanded = std::make_shared<Expanded>();
        if (XmlCanon().xmlCanonicalize(*m_text, nullptr, 0, m_expanded->text, log))
            m_expanded->map.scan(m_expanded->text, log);
    }
    return m_expanded->map;
}

bool XmlSigMap::appendContext(int element, int top, StringBuffer& out) const {
    std::vector<int> path;
    // A parent has a smaller number than its children, so the comparison ends the path at `top`.
    // It is gathered from the inside out and written in reverse, with the outermost start tag
    // first.
    for (; element != kNone && element >= top; element = parent(element)) path.push_back(element);
    bool ok = m_docType.appendTo(out);
    for (auto at = path.rbegin(); ok && at != path.rend(); ++at)
        ok = slice(m_elements[*at].begin, m_elements[*at].contentBegin).appendTo(out);
    return ok;
}

bool XmlSigMap::appendEndTags(int element, StringBuffer& out) const {
    // Goes on up to the root, unlike appendContext, which can stop at `top`. For an empty-element
    // tag the slice is empty, so nothing is added.
    for (; element != kNone; element = parent(element)) {
        if (!slice(m_elements[element].contentEnd, m_elements[element].end).appendTo(out)) return false;
    }
    return true;
}
