/*
 * Cuts out the lines between a heading and the next run of three dashes, and hands them out one at
 * a time. open() has to come first, since it fills the text and sets the position that next()
 * moves on.
 */
#include "publickey/formats/PemAttributeLines.h"

#include <initializer_list>

bool PemAttributeLines::open(const char* text, const char* heading) {
    m_text.clear();
    m_position = 0;
    const auto headingLength = static_cast<unsigned int>(strcspn(text, "\r\n"));
    m_line.clear();
    m_line.appendN(text, headingLength);
    m_line.trim2();
    if (!m_line.equalsIgnoreCase(heading)) return false;
    text += headingLength;
    text += strspn(text, "\r\n");
    if (!*text) return true;
    const char* block = strstr(text, "---");
    if (!block || !m_text.appendN(text, static_cast<unsigned int>(block - text))) return false;
    for (const char* section : {"Key Attributes", "subject=/", "issuer=/", "subject=", "issuer="}) {
        const int at = m_text.indexOfNoCase(section);
        if (at < 0) continue;
        m_text.chopAt(static_cast<unsigned int>(at));
        break;
    }
    return true;
}

bool PemAttributeLines::next(StringBuffer& name, StringBuffer& value) {
    while (m_position < m_text.getSize()) {
        const char* start = m_text.pCharAt(m_position);
        const auto length = static_cast<unsigned int>(strcspn(start, "\n"));
        // The one more is for the "\n". After a last line without one the position ends one beyond
        // the size, which the loop takes as the end too.
        m_position += length + 1;
        m_line.clear();
        m_line.appendN(start, length);
        m_line.trim2();
        const char* colon = m_line.findFirstChar(':');
        if (!colon) continue;
        name.clear();
        name.appendN(m_line.getString(), static_cast<unsigned int>(colon - m_line.getString()));
        name.trim2();
        value.setString(colon + 1);
        value.trim2();
        return true;
    }
    return false;
}

bool PemAttributeLines::appendHarmless(const char* text, StringBuffer& out) {
    constexpr size_t kDashesOfMarker = 4;
    for (const char* p = text; *p;) {
        const size_t dashes = strspn(p, "-"), run = dashes ? dashes : 1;
        // Up to three dashes stay as they are, while "-----BEGIN" becomes "_____BEGIN". The cast
        // keeps bytes from 0x80 up, as in UTF-8, from counting as negative and so as control
        // characters.
        const bool isHarmful = dashes >= kDashesOfMarker || static_cast<unsigned char>(*p) < ' ' || *p == 0x7F;
        for (size_t i = 0; i < run; ++i) {
            if (!out.appendChar(isHarmful ? '_' : *p)) return false;
        }
        p += run;
    }
    return true;
}
