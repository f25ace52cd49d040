/*
 * Moves m_p through the text from one markup to the next and calls the virtual handlers on the
 * way. saxParse deals with what lies outside the elements, parseElement with an outermost element
 * and all inside it; m_depth, a mere count, tells when that one is closed. Each advance goes
 * through moveTo, which also copies, so the order of moveTo and a handler decides whether the
 * handler can still keep that piece out of the copy.
 */
#include "xml/text/_zvXmlSax.h"

#include "core/log/LogContextExitor.h"
#include "xml/text/_zvXmlDtd.h"
#include "xml/text/XmlMarkup.h"

void _zvXmlSax::moveTo(const char* p) {
    if (m_copyThrough && m_copyOut) m_copyOut->appendN(m_p, static_cast<unsigned int>(p - m_p));
    m_p = p;
}

bool _zvXmlSax::saxParse(const StringBuffer& text, _zvXmlDtd& dtd, LogBase& log) {
    LogContextExitor context(log, "saxParse");
    m_begin = m_p = text.getString();
    m_end = m_begin + strlen(m_begin);
    m_depth = 0;
    m_stoppedAtError = false;
    // The walk starts at the byte-order mark and moves over it, so that it is copied like the
    // rest.
    moveTo(xmlSkipBom(m_begin, m_end));
    while (true) {
        moveTo(xmlFind(m_p, m_end, '<'));
        if (m_p == m_end) return true;
        bool isElement = m_p[1] != '?' && m_p[1] != '!';
        Outcome outcome = isElement ? parseElement(log) : parseMarkup(dtd, log);
        m_stoppedAtError = outcome == Outcome::kFailed;
        // A stop by a handler also gives true, as does an error inside an element; stoppedAtError
        // tells the two apart.
        if (outcome != Outcome::kGoOn) return isElement || !m_stoppedAtError;
    }
}

_zvXmlSax::Outcome _zvXmlSax::parseMarkup(_zvXmlDtd& dtd, LogBase& log) {
    bool isDocType = xmlIsAt(m_p, m_end, "<!DOCTYPE");
    return passMarkup(isDocType ? dtd.loadDtd(m_p, m_end, log) : xmlSkipMisc(m_p, m_end, log), log);
}

_zvXmlSax::Outcome _zvXmlSax::passMarkup(const char* behind, LogBase& log) {
    if (!behind) return Outcome::kFailed;
    if (!otherMarkup({m_p, behind}, log)) return Outcome::kStopped;
    moveTo(behind);
    return Outcome::kGoOn;
}

// With everything in it.
_zvXmlSax::Outcome _zvXmlSax::parseElement(LogBase& log) {
    LogContextExitor context(log, "parseDocTree");
    Outcome outcome = parseStartTag(log);
    while (outcome == Outcome::kGoOn && m_depth > 0) {
        outcome = parseText(log);
        if (outcome != Outcome::kGoOn) break;
        // A "<" as the last byte gives 0 and goes to parseStartTag, which fails and logs it.
        char kind = m_end - m_p > 1 ? m_p[1] : 0;
        if (kind == '/') {
            outcome = parseEndTag(log);
        } else if (kind == '?' || kind == '!') {
            outcome = passMarkup(xmlSkipMisc(m_p, m_end, log), log);
        } else {
            outcome = parseStartTag(log);
        }
    }
    return outcome;
}

_zvXmlSax::Outcome _zvXmlSax::parseStartTag(LogBase& log) {
    const char* tag = m_p;
    const char* behind = m_tag.captureElementTag(tag, m_end, log);
    if (!behind) {
        log.LogError(m_depth ? "Failed to capture inner element node." : "Failed to capture initial doc node.");
        return Outcome::kFailed;
    }
    if (!startElement(offsetOf(tag), m_tag, log)) return Outcome::kStopped;
    moveTo(behind);
    if (!m_tag.m_isEmpty) {
        ++m_depth;
        return Outcome::kGoOn;
    }
    // m_depth stays as it was, for nothing was opened. For a tag of four bytes at offset 10 the
    // handler gets 10 and 13.
    return endElement2(offsetOf(tag), offsetOf(behind) - 1, tag, log) ? Outcome::kGoOn : Outcome::kStopped;
}

_zvXmlSax::Outcome _zvXmlSax::parseEndTag(LogBase& log) {
    const char* tag = m_p;
    const char* last = xmlFind(tag, m_end, '>');
    if (last == m_end) return Outcome::kFailed;
    moveTo(last + 1);
    --m_depth;
    return endElement(offsetOf(tag), offsetOf(last), tag, log) ? Outcome::kGoOn : Outcome::kStopped;
}

// Up to the next markup, which isn't a CDATA section.
_zvXmlSax::Outcome _zvXmlSax::parseText(LogBase& log) {
    const char* text = m_p;
    const char* p = xmlFind(text, m_end, '<');
    while (xmlIsAt(p, m_end, "<![CDATA[")) {
        const char* behind = xmlSkipPast(p, m_end, "]]>");
        // Without its "]]>" the section takes the rest of the text; the handler still gets that,
        // and then the walk fails.
        p = behind ? xmlFind(behind, m_end, '<') : m_end;
    }
    if (!characters(offsetOf(text), text, static_cast<unsigned int>(p - text), log)) return Outcome::kStopped;
    moveTo(p);
    return p == m_end ? Outcome::kFailed : Outcome::kGoOn;
}
