#include "html/HtmlTag.h"

#include <cstring>

#include "xml/XmlText.h"

static bool isQuote(char c) { return c == '"' || c == '\''; }

static const char* skipBlanks(const char* p) {
    while (isXmlSpace(*p)) ++p;
    return p;
}

bool HtmlTag::beginsMarkup(const char* p) {
    if (*p != '<') return false;
    const char first = *++p;  // behind a blank it is text: "a < b"
    if (((first | 0x20) >= 'a' && (first | 0x20) <= 'z') || first == '/' || first == '!' || first == '?') return true;
    const char* end = p;
    while (isXmlNameByte(*end)) ++end;
    return end != p && *end == '>';  // a bare name, such as "<5>"
}

const char* HtmlTag::findMarkup(const char* p) {
    while (*(p += strcspn(p, "<")) && !beginsMarkup(p)) ++p;
    return p;
}

// The ">" that isn't within a quoted value; null when there is none. Tells where the last value without quotes ended.
static const char* findClose(const char* p, const char*& bareValueEnd) {
    while (*p != '>') {
        if (!*p) return nullptr;
        if (*p++ != '=') continue;
        p = skipBlanks(p);
        if (isQuote(*p)) {
            p = strchr(p + 1, *p);
            if (!p) return nullptr;
        } else {
            while (*p && *p != '>' && !isXmlSpace(*p)) ++p;
            bareValueEnd = p;
        }
    }
    return p;
}

bool HtmlTag::read(const char* p) {
    const char* bareValueEnd = nullptr;
    m_close = findClose(p, bareValueEnd);
    if (!m_close) return false;

    p = skipBlanks(p + 1);
    m_kind = *p == '/' ? kEnd : kOpening;
    if (m_kind == kEnd) ++p;
    m_name.begin = p;
    while (p != m_close && *p != '/' && !isXmlSpace(*p)) ++p;
    m_next = m_name.end = p;

    const char* last = m_close;
    while (isXmlSpace(last[-1])) --last;
    if (m_kind == kOpening && last[-1] == '/' && last != bareValueEnd) m_kind = kSelfClosing;  // not <a href=/dir/>
    return true;
}

// Markup that was written inside a script's string has backslashes before its quotes.
HtmlTag::Piece HtmlTag::readValue() {
    const char* p = skipBlanks(m_next);
    const bool isEscaped = *p == '\\';
    if (isEscaped) ++p;
    Piece value{p, p};
    const char* firstQuote = nullptr;
    if (isQuote(*p)) {
        const char quote = *p;
        for (value.begin = ++p; p != m_close && (*p != quote || (p[-1] == '\\' && !isEscaped)); ++p)
            if (*p == quote && !firstQuote) firstQuote = p;
        value.end = m_next = p == m_close && firstQuote ? firstQuote : p;
    } else {
        while (p != m_close && !isXmlSpace(*p)) ++p;
        value.end = m_next = p;
        while (value.size() > 0 && isQuote(value.end[-1])) --value.end;
    }
    if (value.size() > 0 && value.end[-1] == '\\') --value.end;
    return value;
}

bool HtmlTag::nextAttribute(Piece& name, Piece& value) {
    const char* p = m_next;
    while (isXmlSpace(*p) || isQuote(*p) || *p == '/') ++p;
    if (p == m_close) return false;
    name.begin = p;
    while (p != m_close && *p != '=' && !isXmlSpace(*p)) ++p;
    name.end = p;
    p = skipBlanks(p);
    m_next = *p == '=' ? p + 1 : p;
    value = *p == '=' ? readValue() : Piece{p, p};
    return true;
}
