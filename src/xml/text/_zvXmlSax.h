#pragma once

#include "xml/text/_zvXmlTag.h"

class LogBase;
class _zvXmlDtd;

// Walks a document's text once and reports elements and text to virtual handlers, with their places in it: bytes from
// the first one, a byte-order mark included. Builds no tree. What a handler is given is good during the call.
class _zvXmlSax {
  public:
    _zvXmlSax() = default;
    virtual ~_zvXmlSax() = default;

    _zvXmlSax(const _zvXmlSax&) = delete;
    _zvXmlSax& operator=(const _zvXmlSax&) = delete;

    // Handlers: false stops the walk. An element without an end tag of its own has endElement2 right after
    // startElement.
    virtual bool startElement(unsigned int /*offset*/, const _zvXmlTag& /*tag*/, LogBase& /*log*/) { return true; }
    // The offsets of the end tag's "<" and ">"; its text begins at `tag`.
    virtual bool endElement(unsigned int /*start*/, unsigned int /*last*/, const char* /*tag*/, LogBase& /*log*/) {
        return true;
    }
    virtual bool endElement2(unsigned int /*start*/, unsigned int /*last*/, const char* /*tag*/, LogBase& /*log*/) {
        return true;
    }
    // What stands between two tags, comments or instructions, maybe nothing. CDATA sections belong to it.
    virtual bool characters(unsigned int /*offset*/, const char* /*text*/, unsigned int /*size*/, LogBase& /*log*/) {
        return true;
    }

    // A comment, an instruction or the DOCTYPE.
    virtual bool otherMarkup(const XmlSlice& /*markup*/, LogBase& /*log*/) { return true; }

    // The DOCTYPE goes into `dtd`. False for an error outside the elements; one inside ends the walk only.
    bool saxParse(const StringBuffer& text, _zvXmlDtd& dtd, LogBase& log);
    // Whether the last walk ended before the document did, and no handler wanted that.
    bool stoppedAtError() const { return m_stoppedAtError; }

    // While m_copyThrough is on, what the walk passes is appended to m_copyOut, unless that is null: a start tag after
    // its handler, an end tag before it.
    bool m_copyThrough = false;
    StringBuffer* m_copyOut = nullptr;

  private:
    enum class Outcome { kGoOn, kStopped, kFailed };

    Outcome parseMarkup(_zvXmlDtd& dtd, LogBase& log);
    Outcome passMarkup(const char* behind, LogBase& log);
    Outcome parseElement(LogBase& log);
    Outcome parseStartTag(LogBase& log);
    Outcome parseEndTag(LogBase& log);
    Outcome parseText(LogBase& log);
    void moveTo(const char* p);
    unsigned int offsetOf(const char* p) const { return static_cast<unsigned int>(p - m_begin); }

    const char* m_begin = nullptr;
    const char* m_end = nullptr;
    const char* m_p = nullptr;
    unsigned int m_depth = 0;  // open elements
    bool m_stoppedAtError = false;
    _zvXmlTag m_tag;
};
