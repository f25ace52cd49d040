#pragma once

#include "xml/text/XmlSlice.h"

class LogBase;

// A start tag as it stands in a text: names with their prefixes, values without their quotes, nothing decoded. Its
// parts lie in that text. One object serves many tags, and keeps its memory.
class _zvXmlTag {
  public:
    struct Attribute {
        XmlSlice name;  // of a namespace declaration: the prefix, or nothing
        XmlSlice value;
        bool isTokenized = false;  // a list of tokens, in which white space is normalised: the DTD says so
    };

    // In order of appearance.
    class List {
      public:
        List() = default;
        ~List();
        List(const List&) = delete;
        List& operator=(const List&) = delete;

        bool append(const Attribute& attribute);  // false when memory is short
        void clear() { m_size = 0; }
        size_t size() const { return m_size; }
        Attribute* begin() { return m_items; }
        Attribute* end() { return m_items + m_size; }
        const Attribute* begin() const { return m_items; }
        const Attribute* end() const { return m_items + m_size; }
        const Attribute* find(const XmlSlice& name) const;  // null when there is none

      private:
        Attribute* m_items = nullptr;
        size_t m_size = 0;
        size_t m_capacity = 0;
    };

    // Reads the tag whose "<" is at p. Answers where it ends; null, and the reason in the log, when it is no tag or the
    // text ends first.
    const char* captureElementTag(const char* p, const char* end, LogBase& log);

    // An attribute or a namespace declaration, by its whole name. False when memory is short.
    bool add(XmlSlice name, const XmlSlice& value, bool isTokenized = false);

    // Whether the name is that one, with any prefix or none.
    bool isNamed(const char* localName) const { return m_name.isNamed(localName); }

    XmlSlice m_name;
    bool m_isEmpty = false;  // it ends its element, too
    List m_attributes;       // without the declarations
    List m_declarations;     // of namespaces

  private:
    const char* captureAttribute(const char* p, const char* end, LogBase& log);
};
