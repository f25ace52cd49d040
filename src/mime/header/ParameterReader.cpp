#include "mime/header/ParameterReader.h"

#include <algorithm>

#include "core/codings/ContentCoding.h"
#include "core/strings/chars/HexDigit.h"

using namespace mimetext;

void ParameterReader::readQuoted(StringBuffer& out) {
    const size_t close = std::min(closingQuote(m_rest, 0), m_rest.size());
    appendUnescaped(out, m_rest.substr(1, close - 1));
    m_rest.remove_prefix(std::min(close + 1, m_rest.size()));
}

void ParameterReader::readUpTo(char stop, StringBuffer& out) {
    out.weakClear();
    while (!m_rest.empty()) {
        const char c = m_rest[0];
        if (c == '"') {
            readQuoted(out);
            continue;
        }
        m_rest.remove_prefix(1);
        if (c == stop) return;
        if (!isSpace(c)) out.appendChar(c);
    }
}

// Mailers that forget the quotes still mean "my report.pdf".
void ParameterReader::readBareFilename(StringBuffer& out) {
    const size_t end = std::min(m_rest.find(';'), m_rest.size());
    out.weakClear();
    append(out, m_rest.substr(0, end));
    out.trimInsideSpaces();
    out.trim2();
    m_rest.remove_prefix(std::min(end + 1, m_rest.size()));
}

bool ParameterReader::next(StringBuffer& name, StringBuffer& value) {
    while (!m_rest.empty() && (m_rest[0] == ';' || isSpace(m_rest[0]))) m_rest.remove_prefix(1);
    if (findUnquoted(m_rest, '=') == npos) return false;
    readUpTo('=', name);
    m_rest = trimmedLeft(m_rest);
    const bool isFilename = isOneOf(textOf(name), {"name", "filename"});
    if (isFilename && !contains(m_rest.substr(0, m_rest.find(';')), '"')) {
        readBareFilename(value);
        return true;
    }
    if (!beginsWith(m_rest, "\"")) {
        readUpTo(';', value);
        return true;
    }
    value.weakClear();
    readQuoted(value);
    StringBuffer ignored;
    readUpTo(';', ignored);
    return true;
}

bool ExtendedValue::take(Text name, const StringBuffer& value) {
    if (!beginsWithNoCase(name, m_parameter) || !beginsWith(name.substr(m_parameter.size()), "*")) return false;
    if (name.substr(m_parameter.size()) == "*0*") m_encoded.weakClear();
    for (const char* p = value.getString(); *p; p++) {
        // Segments without a star at the end of their name hold text as it is, such as "50% off".
        const bool isBarePercent = *p == '%' && (hexDigitValue(p[1]) < 0 || hexDigitValue(p[2]) < 0);
        m_encoded.appendChar(*p);
        if (isBarePercent) m_encoded.append("25");
    }
    return true;
}

void ExtendedValue::replacePlain(StringBuffer& out, LogBase& log) const {
    if (m_encoded.getSize() == 0) return;
    StringBuffer decoded, charset;
    const bool isSound = ContentCoding::decodeStarEncoded(m_encoded, nullptr, decoded, charset, log);
    dropControlBytes(decoded);
    if (decoded.getSize() && (isSound || out.getSize() == 0)) out.takeSb(decoded);
}
