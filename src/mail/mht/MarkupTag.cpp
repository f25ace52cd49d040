#include "mail/mht/MarkupTag.h"

#include <cstring>

#include "core/strings/chars/CStrings.h"

static constexpr char kBlanks[] = " \t\r\n\f";

bool MarkupTag::beginsAt(const char* p) {
    if (*p != '<') return false;
    const char first = p[p[1] == '/' ? 2 : 1] | 0x20;
    return first >= 'a' && first <= 'z';
}

MarkupTag::MarkupTag(const char* start) : m_begin(start) {
    const char* const name = start + (isEndTag() ? 2 : 1);
    m_name = {name, strcspn(name, " \t\r\n\f/<>")};
    m_next = name + m_name.size();
    for (Attribute passed; nextAttribute(passed);) continue;
    m_isWhole = *m_next == '>';
    m_end = m_next + m_isWhole;
    m_next = name + m_name.size();
}

bool MarkupTag::is(const char* lowerCaseName) const {
    return m_name.size() == strlen(lowerCaseName) && zvStrNICmp(m_name.data(), lowerCaseName, m_name.size()) == 0;
}

bool MarkupTag::nextAttribute(Attribute& out) {
    const char* p = m_next += strspn(m_next, " \t\r\n\f/");
    if (!*p || *p == '>' || *p == '<') return false;
    out.name = {p, 1 + strcspn(p + 1, " \t\r\n\f/<>=")};  // it may begin with "="
    out.value = {};
    p += out.name.size();
    if (const char* const equals = p + strspn(p, kBlanks); *equals == '=') {
        p = equals + 1 + strspn(equals + 1, kBlanks);
        const char* const closingQuote = *p == '"' || *p == '\'' ? strchr(p + 1, *p) : nullptr;
        out.value = closingQuote ? std::string_view(p + 1, static_cast<size_t>(closingQuote - p - 1))
                                 : std::string_view(p, strcspn(p, " \t\r\n\f<>"));
        p = closingQuote ? closingQuote + 1 : p + out.value.size();
    }
    out.end = m_next = p;
    return true;
}

// A URL may hold commas, but neither begin nor end with one.
SrcsetCandidate::SrcsetCandidate(const char* text)
    : url(text + strspn(text, " \t\r\n\f,")), size(strcspn(url, kBlanks)) {
    next = url + size;
    if (size > 0 && url[size - 1] != ',') next += strcspn(next, ",");
    while (size > 0 && url[size - 1] == ',') --size;
}

const char* CloserSearch::find(const char* from) {
    const char* const found = m_isExhausted ? nullptr : stristr(from, m_text);
    m_isExhausted = !found;
    return found;
}

const char* CloserSearch::behind(const char* from) {
    const char* const found = find(from);
    const char* const close = found ? strchr(found, '>') : nullptr;
    m_isExhausted = !close;
    return close ? close + 1 : nullptr;
}
