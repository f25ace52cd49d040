/*
 * Appends markup piece by piece to one text that the caller owns, putting the same prefix before
 * each element name. The public calls return the writer, so they chain in the order of the output;
 * nothing here checks that a start gets its end.
 */
#include "xmlsig/XmlSigWriter.h"

#include "xml/XmlText.h"

XmlSigWriter& XmlSigWriter::raw(const char* xml) {
    m_out.append(xml);
    return *this;
}

XmlSigWriter& XmlSigWriter::line(int level) {
    if (m_lineEnd && m_out.append(m_lineEnd)) m_out.appendCharN(' ', 2 * static_cast<unsigned int>(level));
    return *this;
}

void XmlSigWriter::appendName(const char* name) { m_out.append3(m_prefix, *m_prefix ? ":" : "", name); }

XmlSigWriter& XmlSigWriter::start(const char* name) {
    raw("<").appendName(name);
    return *this;
}

XmlSigWriter& XmlSigWriter::end(const char* name) {
    raw("</").appendName(name);
    return open();
}

XmlSigWriter& XmlSigWriter::attribute(const char* name, const StringBuffer& value) {
    return raw(" ").raw(name).raw("=\"").text(value).raw("\"");
}

XmlSigWriter& XmlSigWriter::declare(const char* prefix, const StringBuffer& uri) {
    return raw(*prefix ? " xmlns:" : " xmlns").raw(prefix).raw("=\"").text(uri).raw("\"");
}

XmlSigWriter& XmlSigWriter::text(const StringBuffer& text) {
    const char* end = text.getString() + text.getSize();
    uint32_t character;
    for (const char* p = text.getString(); p != end; ++p) {
        if (*p == '<' || *p == '"') {
            raw(*p == '<' ? "&lt;" : "&quot;");
        } else if (*p == '&' && !xmlReference(p, end, XmlReferences::kAll, character)) {
            // An ampersand that begins a reference stays as it is, so text that came escaped isn't
            // escaped twice. In "a & b" it begins none and is escaped.
            raw("&amp;");
        } else {
            m_out.appendChar(*p);
        }
    }
    return *this;
}
