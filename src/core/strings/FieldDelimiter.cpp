/*
 * Keeps the first UTF-8 character of a text as the delimiter. Unless it is plain, mask puts the
 * one byte kStandIn in its place, and unmask turns each such byte back into the character.
 */
#include "core/strings/FieldDelimiter.h"

#include "core/strings/XString.h"
#include "text/_zvUtf.h"

FieldDelimiter::FieldDelimiter(const XString& text) {
    const char* p = text.getUtf8();
    m_character.appendN(p, _zvUtf::NumUtf8Bytes(reinterpret_cast<const unsigned char*>(p), text.getSizeUtf8()));
}

void FieldDelimiter::mask(StringBuffer& text) const {
    if (!isPlain()) text.replaceAllWithUchar(m_character.getString(), static_cast<unsigned char>(kStandIn));
}

void FieldDelimiter::unmask(StringBuffer& text) const {
    const char standIn[] = {kStandIn, 0};
    if (!isPlain()) text.replaceAllOccurances(standIn, m_character.getString());
}
