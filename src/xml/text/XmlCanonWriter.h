#pragma once

#include "core/containers/ExtPtrArraySb.h"
#include "core/strings/chars/Utf8Char.h"
#include "xml/text/XmlCanon.h"
#include "xml/text/XmlExpander.h"
#include "xml/text/XmlNamespaces.h"

// Writes canonical tags, and knows the namespaces that are in force. Results of type bool are false after an error,
// whose reason is in the log.
class XmlCanonWriter {
  public:
    XmlCanonWriter(const XmlCanon& settings, _zvXmlDtd& dtd, XmlExpander& expander, size_t textSize, StringBuffer& out,
                   LogBase& log);
    ~XmlCanonWriter();
    XmlCanonWriter(const XmlCanonWriter&) = delete;
    XmlCanonWriter& operator=(const XmlCanonWriter&) = delete;

    // ---- Elements, whether they are written or not. The tag gets what the DTD adds to it. ----
    bool openElement(_zvXmlTag& tag);
    void closeElement() { m_names.closeElement(); }
    size_t depth() const { return m_names.depth(); }
    // The open element will be written, and nothing around it: the tag gets what it has from there.
    bool beginHere(_zvXmlTag& tag);
    bool startTag(const _zvXmlTag& tag);  // of the open element

    // ---- Output ----
    void put(const char* text, size_t size) {
        m_complete = m_out.appendN(text, static_cast<unsigned int>(size)) && m_complete;
    }
    void put(const XmlSlice& text) { put(text.begin, text.size()); }
    void putCharacter(uint32_t codePoint) { m_complete = appendUtf8Char(m_out, codePoint) && m_complete; }
    bool isComplete() const { return m_complete; }  // false when memory was short

  private:
    struct SortedAttribute;

    bool normalizeUri(XmlSlice& uri);
    bool inheritAttributes(_zvXmlTag& tag);
    bool joinBases(_zvXmlTag& tag);
    bool chooseNamespaces(const _zvXmlTag& tag);
    bool chooseNamespace(const XmlSlice& prefix);
    bool chooseNamespace(XmlNamespaces::Prefix& prefix);
    bool writeNamespaces();
    bool sortAttributes(const _zvXmlTag& tag);
    bool writeAttribute(const _zvXmlTag::Attribute& attribute);
    void normalizeTokens(unsigned int begin);
    bool writeValue(const XmlSlice& value, bool isOfEntity = false);
    bool failed(const char* reason);
    bool outOfMemory() { return failed("Out of memory."); }

    const XmlCanon& m_settings;
    _zvXmlDtd& m_dtd;
    XmlExpander& m_expander;
    StringBuffer& m_out;
    LogBase& m_log;
    bool m_complete = true;
    bool m_keepsWhiteSpace;     // in the value that is being written: as references
    uint64_t m_roomForRepeats;  // of namespaces that the text declares once and many elements need

    XmlNamespaces m_names;
    unsigned int m_elementNumber = 0;
    bool m_isOutermost = false;  // nothing is written around the element
    ExtPtrArraySb m_rewrittenUris;
    StringBuffer m_base;                         // what the xml:base attributes around it come to
    XmlNamespaces::Prefix** m_chosen = nullptr;  // to be declared in the tag that is being written
    size_t m_numChosen = 0;
    size_t m_chosenCapacity = 0;
    SortedAttribute* m_sorted = nullptr;
    size_t m_numSorted = 0;
    size_t m_sortedCapacity = 0;
};
