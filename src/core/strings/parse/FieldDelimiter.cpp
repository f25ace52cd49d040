/*
 * Takes the first UTF-8 character of a text as delimiter and swaps it for a single byte and back.
 */
#include "core/strings/parse/FieldDelimiter.h"

#include "core/strings/XString.h"
#include "core/text/_zvUtf.h"

FieldDelimiter::FieldDelimiter(const XString& text) {
    const char* p = text.getUtf8();
    m_character.appendN(p, _zvUtf::NumUtf8Bytes(reinterpret_cast<const unsigned char*>(p), text.getSizeUtf8()));
}

void FieldDelimiter::replaceByStandIn(StringBuffer& text) const {
    text.replaceAllWithUchar(m_character.getString(), static_cast<unsigned char>(kStandIn));
}

void FieldDelimiter::replaceStandIn(StringBuffer& text) const {
    // The search wants a C string, hence the null behind the byte.
    const char standIn[] = {kStandIn, 0};
    text.replaceAllOccurances(standIn, m_character.getString());
}
