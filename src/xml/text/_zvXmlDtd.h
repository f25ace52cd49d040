#pragma once

#include "core/containers/_zvHashMap.h"
#include "xml/text/_zvXmlTag.h"

// What the internal subset of a document type declaration says about entities and attributes. Of several declarations
// of the same thing the first one counts, as for every reader of XML; so a signature covers what others will see.
// External subsets and parameter entities aren't read, nor are the declarations behind a reference to such an entity.
class _zvXmlDtd {
  public:
    struct Entity : public NonRefCountedObj {
        StringBuffer m_text;    // what it stands for
        bool m_isOpen = false;  // its text is being read
    };

    // Reads the declaration whose "<!DOCTYPE" is at p. Answers where it ends; null, and the reason in the log, when it
    // has no end.
    const char* loadDtd(const char* p, const char* end, LogBase& log);

    Entity* lookupEntity(const XmlSlice& name) const;  // a general one; null when none was declared
    bool hasEntities() const { return m_entities.getNumEntries() > 0; }
    // Adds the attributes and namespace declarations that the element has by default and the tag leaves out, and marks
    // those that are lists of tokens. What it adds refers to texts in here. False when memory is short.
    bool getDefaultAttrs(_zvXmlTag& tag);

  private:
    class Attribute;
    class Element;

    const char* loadSubset(const char* p, const char* end, LogBase& log);
    const char* consumeAttList(const char* p, const char* end);
    const char* consumeAttribute(Element& element, const char* p, const char* end);
    const char* consumeEntity(const char* p, const char* end);
    Element* findElement(const XmlSlice& name) const;
    Element* insertElement(const XmlSlice& name);
    Attribute* findAttribute(const Element& element, const char* prefix, const XmlSlice& name) const;
    bool insertAttribute(Element& element, const XmlSlice& name, const XmlSlice& type, const XmlSlice* value);

    _zvHashMap m_entities;         // by name; null: an external one
    _zvHashMap m_elements;         // by name
    _zvHashMap m_attributes;       // by number of element and name; null: without a default, and not tokenized
    unsigned int m_tagNumber = 0;  // tells the marks of one tag from those of others
};
