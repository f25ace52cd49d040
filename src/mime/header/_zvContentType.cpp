#include "mime/header/_zvContentType.h"

#include <algorithm>

#include "core/text/_zvCharset.h"
#include "mime/header/ParameterReader.h"

using namespace mimetext;

std::atomic<bool> _zvContentType::m_noFormatFlowed{false};

static constexpr StringBuffer _zvContentType::*kTexts[] = {&_zvContentType::m_mediaType, &_zvContentType::m_name,
                                                           &_zvContentType::m_boundary};
static constexpr CompactText _zvContentType::*kRareTexts[] = {&_zvContentType::m_protocol, &_zvContentType::m_micalg,
                                                              &_zvContentType::m_smimeType, &_zvContentType::m_type,
                                                              &_zvContentType::m_reportType};

void _zvContentType::clear() {
    for (auto text : kTexts) (this->*text).weakClear();
    for (auto text : kRareTexts) (this->*text).clear();
    m_params.clearAllParams();
    m_formatFlowed = false;
}

void _zvContentType::copyFrom(const _zvContentType& other) {
    if (&other == this) return;
    for (auto text : kTexts) (this->*text).setString(other.*text);
    for (auto text : kRareTexts) (this->*text).set(other.*text);
    m_params.copyFrom(other.m_params);
    m_formatFlowed = other.m_formatFlowed;
}

// ---- Parsing ----

static void setLowerCase(CompactText& out, Text text) {
    StringBuffer lowerCase;
    mimetext::setLowerCase(lowerCase, text);
    out.set(lowerCase);
}

void _zvContentType::setParameter(const StringBuffer& nameBuffer, const StringBuffer& valueBuffer,
                                  _zvCharset& charset) {
    const Text name = textOf(nameBuffer), value = textOf(valueBuffer);
    if (equalsNoCase(name, "charset")) {
        charset.clear();
        m_params.removeParam("charset", true);
        if (codePageOf(value) || equalsNoCase(value, "ansi")) {
            charset.setByName(valueBuffer.getString());
        } else if (!value.empty()) {
            m_params.addParam("charset", valueBuffer.getString(), true);  // others may know it
        }
    } else if (equalsNoCase(name, "boundary")) {
        assign(m_boundary, value);
    } else if (equalsNoCase(name, "name")) {
        assign(m_name, value);
    } else if (equalsNoCase(name, "protocol")) {
        setLowerCase(m_protocol, value);
    } else if (equalsNoCase(name, "micalg")) {
        setLowerCase(m_micalg, value);
    } else if (equalsNoCase(name, "smime-type")) {
        setLowerCase(m_smimeType, value);
    } else if (equalsNoCase(name, "type")) {
        setLowerCase(m_type, value);
    } else if (equalsNoCase(name, "report-type")) {
        setLowerCase(m_reportType, value);
    } else if (equalsNoCase(name, "format") && equalsNoCase(value, "flowed")) {
        m_formatFlowed = true;
    } else {
        m_params.addParam(nameBuffer.getString(), valueBuffer.getString(), true);
    }
}

void _zvContentType::loadFromMimeHeaderValue(const char* value, _zvCharset& charset, LogBase& log) {
    charset.clear();
    clear();
    const Text text = trimmed(textOf(value));
    const size_t typeEnd = std::min(text.find_first_of("; \t\r\n"), text.size());
    setLowerCase(m_mediaType, text.substr(0, typeEnd));
    m_mediaType.removeCharOccurances('"');
    if (m_mediaType.equals("text")) m_mediaType.append("/plain");

    ParameterReader reader(text.substr(typeEnd));
    ExtendedValue extended[] = {ExtendedValue("name"), ExtendedValue("boundary"), ExtendedValue("charset"),
                                ExtendedValue("protocol"), ExtendedValue("micalg")};
    for (StringBuffer name, content; reader.next(name, content);) {
        const auto takes = [&](ExtendedValue& value) { return value.take(textOf(name), content); };
        if (std::none_of(std::begin(extended), std::end(extended), takes)) setParameter(name, content, charset);
    }
    for (const ExtendedValue& value : extended) {
        StringBuffer content(equalsNoCase(value.parameter(), "name") ? m_name.getString() : "");
        value.replacePlain(content, log);
        if (content.getSize()) setParameter(value.parameter(), content, charset);
    }
    dropControlBytes(m_name);
    m_name.trim2();
}

// ---- Building ----

bool _zvContentType::mayNameCharset() const { return m_mediaType.beginsWith("text"); }

static void appendQuotedParameter(StringBuffer& out, const char* name, Text value) {
    out.append3("; ", name, "=");
    appendQuotedLine(out, value);
}

static void appendIfAny(StringBuffer& out, const char* name, Text value) {
    if (!value.empty()) appendQuotedParameter(out, name, value);
}

static void appendToken(StringBuffer& out, const char* name, Text value) {
    if (value.find_first_of(";\" \t") != npos) return appendQuotedParameter(out, name, value);
    if (value.empty()) return;
    out.append3("; ", name, "=");
    append(out, value);
}

void _zvContentType::buildMimeHeaderValue(StringBuffer& out, const _zvCharset& charset, bool usAsciiDefault,
                                          bool limitCharset) const {
    out.append(m_mediaType);
    const unsigned int typeEnd = out.getSize();
    if (charset.getCodePage() > 0) {
        if (!limitCharset || mayNameCharset()) out.append2("; charset=", charset.getName());
    } else if (usAsciiDefault && m_mediaType.beginsWithIgnoreCase("text") &&
               !m_mediaType.containsSubstringNoCase("rfc822-headers")) {
        out.append("; charset=us-ascii");
    }
    const bool mayNameOther = out.getSize() == typeEnd && (!limitCharset || mayNameCharset());

    if (!m_mediaType.containsSubstring("multipart") || m_mediaType.equalsIgnoreCase("multipart/related")) {
        appendIfAny(out, "type", textOf(m_type));
    }
    if (m_mediaType.equalsIgnoreCase("multipart/report")) appendIfAny(out, "report-type", textOf(m_reportType));
    appendIfAny(out, "boundary", textOf(m_boundary));
    appendIfAny(out, "name", textOf(m_name));
    appendIfAny(out, "protocol", textOf(m_protocol));
    appendToken(out, "micalg", textOf(m_micalg));
    appendToken(out, "smime-type", textOf(m_smimeType));

    StringBuffer others, name, value;
    bool namesFormat = false;  // such as format=fixed, which one more format would contradict
    for (int i = 0; i < m_params.getNumParams(); i++) {
        name.weakClear();
        value.weakClear();
        m_params.getParamByIndex(i, name, value);
        if (!mayNameOther && name.equalsIgnoreCase("charset")) continue;
        namesFormat = namesFormat || name.equalsIgnoreCase("format");
        appendQuotedParameter(others, name.getString(), textOf(value));
    }
    if (m_formatFlowed && !m_noFormatFlowed && !namesFormat && m_mediaType.equalsIgnoreCase("text/plain"))
        out.append("; format=flowed");
    out.append(others);
}

void _zvContentType::buildWithCharset(const StringBuffer& name, StringBuffer& out) const {
    _zvContentType named;
    named.copyFrom(*this);
    named.m_params.removeParam("charset", true);
    named.m_params.addParam("charset", name.getString(), false);
    named.buildMimeHeaderValue(out, _zvCharset(), false, false);
}
