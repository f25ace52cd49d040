#pragma once

#include "core/containers/_zvHashMap.h"
#include "xml/text/_zvXmlTag.h"

// What the internal subset of a document type declaration says about entities and attributes. External subsets and
// parameter entities aren't read. A later declaration of the same thing wins, also one of a second DOCTYPE.
class _zvXmlDtd {
  public:
    struct Entity : public NonRefCountedObj {
        StringBuffer m_text;           // what it stands for
        unsigned int m_expansion = 0;  // the last one that it took part in
    };

    // Reads the declaration whose "<!DOCTYPE" is at p. Answers where it ends; null, and the reason in the log, when it
    // has no end.
    const char* loadDtd(const char* p, const char* end, LogBase& log);

    Entity* lookupEntity(const XmlSlice& name) const;  // a general one; null when none was declared
    unsigned int newExpansion() { return ++m_numExpansions; }
    // Whether values of this attribute are lists of tokens, in which white space is normalised.
    bool isTokenized(const XmlSlice& element, const XmlSlice& attribute) const;
    // Adds the attributes and namespace declarations that the element has by default and the tag leaves out. They refer
    // to texts in here. False when memory is short.
    bool getDefaultAttrs(_zvXmlTag& tag);

  private:
    class Default;
    class Defaults;

    const char* loadSubset(const char* p, const char* end, LogBase& log);
    const char* consumeAttList(const char* p, const char* end);
    const char* consumeEntity(const char* p, const char* end);
    bool insertDefaultAttr(const XmlSlice& element, const XmlSlice& attribute, const XmlSlice& value);
    void markGiven(const XmlSlice& element, const char* kind, const XmlSlice& name);

    _zvHashMap m_entities;   // by name
    _zvHashMap m_attrTypes;  // the tokenized ones, by element and attribute
    _zvHashMap m_defaults;   // by element and attribute
    _zvHashMap m_defaultsOfElement;
    unsigned int m_numExpansions = 0;
    unsigned int m_tagNumber = 0;  // tells the marks of one tag from those of others
};
