#pragma once

#include <cstdint>

#include "xml/text/XmlSlice.h"

// What prefixes stand for while elements open and close: once as the document declares it, and once as its canonical
// form does. Attributes such as xml:lang, which count for inner elements too, are kept likewise, by their whole names.
// The time that anything takes doesn't grow with the depth of the document or the number of its prefixes. Slices refer
// to the caller's texts. Results of type bool are false when memory is short.
class XmlNamespaces {
  public:
    enum Kind { kDeclared, kWritten, kXmlAttribute };
    static constexpr int kNumKinds = 3;

    struct Prefix {
        XmlSlice name;            // empty: the default namespace; in memory of its own
        bool isInclusive;         // for the user of this class, as the next one is
        unsigned int lastChosen;  // a number of an element
        uint32_t hash;
        int binding[kNumKinds];  // the one in force; -1: none
    };

    XmlNamespaces() = default;
    ~XmlNamespaces();
    XmlNamespaces(const XmlNamespaces&) = delete;
    XmlNamespaces& operator=(const XmlNamespaces&) = delete;

    Prefix* prefix(const XmlSlice& name);  // null when memory is short

    bool openElement();
    void closeElement();  // with what was bound since it opened
    size_t depth() const { return m_numElements; }

    bool bind(Kind kind, Prefix& prefix, const XmlSlice& uri);
    // Null when the prefix isn't bound. Good until the next change.
    const XmlSlice* uri(Kind kind, const Prefix& prefix) const;

    struct Binding {
        Prefix* prefix;
        int previous;  // the one that comes back into force
        XmlSlice uri;  // or the attribute's value
    };
    // All of the open elements, from the outermost inwards. Those from first to size - 1 are the innermost's own.
    const Binding& binding(Kind kind, uint32_t number) const { return m_stacks[kind].items[number]; }
    uint32_t first(Kind kind) const { return m_elements[m_numElements - 1].sizes[kind]; }
    uint32_t size(Kind kind) const { return static_cast<uint32_t>(m_stacks[kind].size); }
    bool isDeclaredHere(const Prefix& prefix) const {
        return prefix.binding[kDeclared] >= static_cast<int>(first(kDeclared));
    }

  private:
    struct Stack {
        Binding* items = nullptr;
        size_t size = 0;
        size_t capacity = 0;
    };
    struct Element {
        uint32_t sizes[kNumKinds];  // of the stacks before it
    };

    void unbind(Kind kind);
    bool resizeTable();

    Stack m_stacks[kNumKinds];
    Element* m_elements = nullptr;
    size_t m_numElements = 0;
    size_t m_elementCapacity = 0;
    Prefix** m_table = nullptr;  // by hash; a power of two of slots, at most half full
    size_t m_tableSize = 0;
    size_t m_numPrefixes = 0;
};
