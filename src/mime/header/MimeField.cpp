#include "mime/header/MimeField.h"

#include <algorithm>
#include <new>

#include "core/codings/ContentCoding.h"
#include "core/log/LogBase.h"
#include "core/log/SecretNames.h"
#include "mime/header/MimeParser.h"
#include "mime/header/MimeText.h"

using namespace mimetext;

MimeField* MimeField::createNewObject() { return new (std::nothrow) MimeField; }

MimeField* MimeField::cloneMimeField() const {
    MimeField* copy = createNewObject();
    if (!copy || !copy->m_mfName.append(m_mfName) || !copy->m_value.append(m_value)) {
        delete copy;
        return nullptr;
    }
    copy->m_allowFolding = m_allowFolding;
    copy->m_allowEncoding = m_allowEncoding;
    copy->m_mfKind = m_mfKind;
    copy->m_hadEncodedWords = m_hadEncodedWords;
    return copy;
}

// ---- Setting ----

void MimeField::setMfContents(const char* name, const char* valueUtf8, const MimeControl& control, LogBase& log) {
    m_mfName.setString(name);
    m_mfName.trim2();
    m_value.setString(valueUtf8);
    setMfPostProcess(control, log);
}

bool MimeField::setMfContentsSb(const StringBuffer& line, const MimeControl& control, LogBase& log) {
    const Text text = textOf(line);
    const size_t colon = text.find(':');
    if (colon == npos) return false;
    assign(m_mfName, trimmed(text.substr(0, colon)));
    assign(m_value, trimmed(text.substr(colon + 1)));
    setMfPostProcess(control, log);
    return true;
}

bool MimeField::replaceInValue(const char* pattern, const char* replacement) {
    if (!pattern || !*pattern || !m_value.replaceAllOccurances(pattern, replacement ? replacement : "")) return false;
    cleanValue();
    return true;
}

void MimeField::cleanName() {
    for (char *p = m_mfName.pCharAt(0), *end = p + m_mfName.getSize(); p < end; p++) {
        const char c = *p;
        if (static_cast<unsigned char>(c) <= ' ' || c == ':' || c == '<' || c == '>' || c == '"' || c == '\'') *p = '-';
    }
}

void MimeField::cleanValue() {
    if (strcspn(m_value.getString(), "\r\n") < m_value.getSize()) {  // which stops at a zero byte too
        StringBuffer line;
        appendOneLine(line, textOf(m_value), m_allowEncoding);  // credentials for HTTP go on behind a line end
        m_value.setString(line);
    }
    if (isBlank(m_value.charAt(0)) || isBlank(m_value.lastChar())) m_value.trim();
}

void MimeField::classify() {
    const Text name = textOf(m_mfName);
    if (isOneOf(name, {"to", "from", "cc", "bcc", "sender", "reply-to", "resent-to", "resent-cc", "resent-bcc",
                       "resent-from", "zvx-bounce-address"})) {
        m_mfKind = kAddressList;
    } else if (isOneOf(name, {"content-type", "content-disposition"})) {
        m_mfKind = kAttributeList;
    } else if (isOneOf(name, {"received", "return-path", "content-transfer-encoding"})) {
        m_allowEncoding = m_allowFolding = false;
    } else if (isOneOf(name, {"user-agent", "content-location"})) {
        m_allowFolding = false;  // a location must stay equal to the link that names it
    }
}

void MimeField::setMfPostProcess(const MimeControl& control, LogBase& log) {
    m_mfKind = kUnstructuredText;
    m_hadEncodedWords = false;
    m_allowFolding = m_allowEncoding = !control.m_httpHeader;
    cleanName();
    cleanValue();
    if (control.m_httpHeader) return;

    classify();
    if (m_mfKind != kAddressList && hasQBIndicators(textOf(m_value))) {
        if (m_value.containsSubstring("name*0=")) {
            combineStarQB(m_value.containsSubstring("filename*0=") ? "filename" : "name");
        }
        const StringBuffer source(m_value);
        m_hadEncodedWords = true;
        bool isWhole = true;
        if (m_mfKind == kAttributeList) {
            decodeAttributes(log, isWhole);
        } else {
            ContentCoding::QB_DecodeToUtf8(m_value, log, &isWhole);
        }
        if (!isWhole && is7bit(textOf(source))) m_value.setString(source);
        cleanValue();
    }

    const Text name = textOf(m_mfName);
    if (control.m_emailHeader && isOneOf(name, {"received", "dkim-signature", "domainkey-signature"})) {
        m_value.trimInsideSpaces();
    } else if (m_mfKind == kAttributeList || !m_allowEncoding || equalsNoCase(name, "content-location")) {
        m_value.replaceCharAnsi('\t', ' ');
    }
}

// Some mailers cut encoded words anywhere to spread them over name*0="…"; name*1="…". They become one name="…".
void MimeField::combineStarQB(const char* parameter) {
    constexpr int kMostSegments = 100;
    StringBuffer value(m_value), joined;
    size_t place = npos;
    for (int i = 0; i < kMostSegments; i++) {
        StringBuffer key(parameter);
        key.append_d("*%d=", i);
        const Text text = textOf(value);
        const size_t start = find(text, textOf(key), text.find(';'));
        const size_t open = text.find('"', start);
        const size_t close = open == npos ? npos : text.find('"', open + 1);
        if (close == npos) break;
        append(joined, text.substr(open + 1, close - open - 1));

        size_t from = start;
        if (i == 0) {
            place = start;
        } else {
            const size_t before = trimmedRight(text.substr(0, start)).size();
            if (before && text[before - 1] == ';') from = before - 1;
            if (from < place) place -= std::min(place, close + 1) - from;
        }
        value.removeChunk(static_cast<unsigned int>(from), static_cast<unsigned int>(close + 1 - from));
    }
    if (place == npos) return;
    joined.prepend("=\"");
    joined.prepend(parameter);
    joined.appendChar('"');
    if (value.insertAt(joined, static_cast<unsigned int>(place))) m_value.takeSb(value);
}

// What a word decodes to inside a quoted string stays inside it, also when it is a quote.
void MimeField::decodeAttributes(LogBase& log, bool& isWhole) {
    StringBuffer decoded, run;
    const auto decodeRun = [&] {
        bool runIsWhole;
        ContentCoding::QB_DecodeToUtf8(run, log, &runIsWhole);
        isWhole = isWhole && runIsWhole;
    };
    for (Text rest = textOf(m_value); !rest.empty();) {
        const bool isQuoted = rest[0] == '"';
        const size_t close = isQuoted ? closingQuote(rest, 0) : npos;
        size_t end = isQuoted ? close : rest.find('"');
        if (close != npos) end++;
        const Text piece = rest.substr(0, end);
        rest.remove_prefix(piece.size());
        run.weakClear();
        if (!hasQBIndicators(piece)) {
            append(decoded, piece);
        } else if (close != npos) {
            appendUnescaped(run, piece.substr(1, close - 1));
            decodeRun();
            appendQuotedLine(decoded, textOf(run));
        } else {
            append(run, piece);
            decodeRun();
            decoded.append(run);
        }
    }
    m_value.takeSb(decoded);
}

// ---- Logging ----

static bool isAuthorization(Text name) { return isOneOf(name, {"authorization", "proxy-authorization"}); }

static bool isSecret(Text name) {
    return isAuthorization(name) || isOneOf(name, {"cookie", "set-cookie"}) || SecretNames::isSecret(name);
}

static void appendMask(Text name, Text value, StringBuffer& out) {
    value = trimmed(value);
    const size_t space = value.find(' ');
    const Text scheme = value.substr(0, space);
    const auto isSchemeChar = [](char c) { return isLetter(c) || isDigit(c) || c == '-'; };
    if (isAuthorization(name) && space != npos && std::all_of(scheme.begin(), scheme.end(), isSchemeChar)) {
        append(out, value.substr(0, space + 1));
    }
    out.append("***");
}

bool MimeField::isSecretName(const char* name) { return isSecret(trimmed(textOf(name))); }

void MimeField::appendMaskedValue(const char* name, const char* value, StringBuffer& out) {
    if (isSecretName(name)) {
        appendMask(trimmed(textOf(name)), textOf(value), out);
    } else {
        out.append(value);
    }
}

void MimeField::appendMaskedHeader(const char* headerText, StringBuffer& out) {
    for (Text rest = textOf(headerText); !rest.empty();) {
        const Text field = rest.substr(0, MimeParser::fieldLength(rest.data(), rest.size()));
        rest.remove_prefix(field.size());

        const size_t colon = field.find(':');
        const Text name = trimmed(field.substr(0, colon));
        const bool isFirstLine = name.find(' ') != npos;
        if (isFirstLine || isOneOf(name, {"location", "referer"})) {
            SecretNames::appendMaskedUrl(field, out);
            continue;
        }
        if (colon == npos || !isSecret(name)) {
            append(out, field);
            continue;
        }
        append(out, name);
        out.append(": ");
        appendMask(name, field.substr(colon + 1), out);
        append(out, field.substr(trimmedRight(field).size()));
    }
}

void MimeField::logMfValue(LogBase& log) const {
    if (log.isDiscarding()) return;
    StringBuffer shown;
    appendMaskedValue(getName(), getValue(), shown);
    log.LogDataSb("mimeFieldValue", shown);
}

void MimeField::logMfNameAndValue(LogBase& log) const {
    log.LogDataSb("mimeFieldName", m_mfName);
    logMfValue(log);
}
