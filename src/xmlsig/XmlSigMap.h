#pragma once

#include <deque>
#include <memory>
#include <string>
#include <vector>

#include "xml/text/XmlSlice.h"

class LogBase;

// Where every element lies in a document's text, from one scan by the reader that the canonicaliser uses, too. So what
// is looked up here is what a signature covers.
//
// - Elements go by their numbers in document order. kNone is none, and every step from it gives none again.
// - Names are local ones, with any prefix, unless a comment says otherwise. Outputs are replaced.
// - The text must stay as it is while the map is used.
class XmlSigMap {
  public:
    static constexpr int kNone = -1;
    struct Element {
        unsigned int begin, contentBegin, contentEnd, end;  // offsets; of an empty tag, the last three are the same
        unsigned int nameSize;
        int parent;
        int behind;  // the first element that isn't inside this one
    };

    XmlSigMap() = default;
    XmlSigMap(const StringBuffer& text, LogBase& log) { scan(text, log); }
    ~XmlSigMap();
    XmlSigMap(const XmlSigMap&) = delete;
    XmlSigMap& operator=(const XmlSigMap&) = delete;

    // False when the text has an error, or something that readers of XML may take in different ways. The map then has
    // what came before.
    bool scan(const StringBuffer& text, LogBase& log);
    bool isReadable() const { return m_isReadable; }
    bool isOneDocument() const { return m_isReadable && size() > 0 && m_elements[0].behind == size(); }
    // False, with the reason in the log, for faults that other programs refuse the whole for. Reads the text again.
    bool isForAllReaders(LogBase& log) const;
    bool hasTextAroundRoot() const;  // which is no XML, though the tree only passes over it

    const StringBuffer& text() const { return *m_text; }
    int size() const { return static_cast<int>(m_size); }
    const Element& operator[](int element) const { return m_elements[element]; }
    XmlSlice slice(unsigned int begin, unsigned int end) const {
        return {m_text->getString() + begin, m_text->getString() + end};
    }
    XmlSlice whole(int element) const { return slice(m_elements[element].begin, m_elements[element].end); }
    XmlSlice name(int element) const;  // with its prefix
    bool isEmptyTag(int element) const { return m_elements[element].contentBegin == m_elements[element].end; }
    bool hasBareStartTag(int element) const;  // <name>, and nothing else
    bool hasAttributes(int element) const;    // besides declarations of namespaces
    bool contains(int outer, int inner) const {
        return outer != kNone && inner >= outer && inner < m_elements[outer].behind;
    }

    // ---- Walking ----
    int parent(int element) const { return element == kNone ? kNone : m_elements[element].parent; }
    int firstChild(int element) const;
    int nextSibling(int element) const;
    int child(int element, const char* name) const { return firstNamed(firstChild(element), name); }
    int nextNamed(int element, const char* name) const { return firstNamed(nextSibling(element), name); }
    int descendant(int element, const char* name) const;
    int elementAt(unsigned int offset) const;  // whose start tag begins there
    int lastAtPath(const char* path) const;    // "a|p:b": the names as written, from the top

    // ---- Reading. Character references are resolved, the entities of a DTD are not. ----
    bool attribute(int element, const char* wholeName, StringBuffer& out) const;
    bool hasAttribute(int element, const char* name, const char* value) const;
    bool content(int element, StringBuffer& out) const;  // its own text, trimmed; false when there is none
    bool declares(int element, const XmlSlice& prefix, StringBuffer& uri) const;
    bool namespaceOf(int element, const XmlSlice& prefix, StringBuffer& uri) const;  // in scope there

    // ---- What signatures need ----
    const std::vector<int>& signatures() const { return m_signatures; }  // level by level
    // In document order: those, and what only has the name and namespace of one.
    const std::vector<int>& signatureLikes() const { return m_signatureLikes; }
    const std::vector<int>& authenticated() const { return m_authenticated; }  // with authenticate="true"
    // Those with that value in an attribute named "id" or "AssertionID", in any case; in document order.
    std::vector<int> withId(const char* id) const;
    // What a reader finds who applies the DTD; it isn't readable when that fails. This one when there is nothing to
    // apply.
    const XmlSigMap& withDtd(LogBase& log) const;
    bool attributeOrdersMayDiffer() const { return m_hasPrefixedAttributes || hasInternalSubset(); }

    // What stands before the content of an element and gives it its meaning: the DOCTYPE, and the start tags of the
    // element and its ancestors, as far up as `top`. And what closes that again.
    bool appendContext(int element, int top, StringBuffer& out) const;
    bool appendEndTags(int element, StringBuffer& out) const;

  private:
    class Scanner;
    struct Id {
        XmlSlice value;
        int element;
        bool operator<(const Id& other) const { return value.compare(other.value) < 0; }
    };

    int firstNamed(int sibling, const char* name) const;
    bool isSignature(int element) const;
    bool hasInternalSubset() const { return m_docType.contains("["); }

    const StringBuffer* m_text = nullptr;
    Element* m_elements = nullptr;  // from malloc
    size_t m_size = 0;
    size_t m_capacity = 0;
    bool m_isReadable = false;
    bool m_hasPrefixedAttributes = false;  // beside others
    XmlSlice m_docType;
    std::vector<int> m_signatures, m_signatureLikes, m_authenticated;
    std::vector<Id> m_ids;  // sorted
    std::deque<std::string> m_decodedIds;

    struct Expanded;
    mutable std::shared_ptr<Expanded> m_expanded;  // made when first needed
};

// Appends the text with its character references resolved.
bool xmlAppendDecoded(const XmlSlice& text, StringBuffer& out);
// Opens the empty tag that ends before `end`, and answers where its content now goes; 0 when memory is short.
unsigned int xmlOpenEmptyTag(StringBuffer& text, unsigned int end, const XmlSlice& name);
