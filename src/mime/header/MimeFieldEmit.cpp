// A field's value on its way out: charset, encoded words and folding.
#include <algorithm>
#include <cstring>

#include "core/buffers/DataBuffer.h"
#include "core/codings/ContentCoding.h"
#include "core/containers/ExtPtrArray.h"
#include "core/log/LogBase.h"
#include "core/text/CharsetNaming.h"
#include "mime/header/_zvEmailAddress.h"
#include "mime/header/MimeField.h"
#include "mime/header/MimeText.h"

using namespace mimetext;

static constexpr size_t kLongestLine = 78;
static constexpr size_t kLongestEncodedLine = 76;
static constexpr size_t kLeastColumnToFold = 32;
static constexpr size_t kColumnToFoldAtSpace = 68;
static constexpr size_t kColumnTooFar = 900;
static constexpr size_t kLongestThatServersTake = 998;

static bool isIso2022(int codePage) { return codePage >= kIso2022Jp && codePage <= 50225; }

// Works on the UTF-8 value and converts piece by piece, so that no byte of another charset is taken for a separator.
class MimeField::Emitter {
  public:
    Emitter(const MimeField& field, int codePage, const MimeControl& control, LogBase& log)
        : m_field(field), m_value(textOf(field.m_value)), m_control(control), m_log(log) {
        chooseEncoding(codePage);
    }

    void emitMfData(StringBuffer& out);

  private:
    void chooseEncoding(int codePage);
    bool canBeWrittenIn(int codePage) const;
    bool needsEncoding(Text text) const;
    void emitMfText(Text text, StringBuffer& out) { emitMfText(text, out.getSize(), out); }
    void emitMfText(Text text, size_t column, StringBuffer& out);
    void emitMfAttributes(StringBuffer& out);
    void emitAttrValue(Text attribute, Text raw, StringBuffer& out);
    bool emitMfAddressList(StringBuffer& out);
    void appendWithFolding(Text text, StringBuffer& out) const;
    size_t fold(Text text, size_t column, StringBuffer& out) const;

    const MimeField& m_field;
    const Text m_value;
    const MimeControl& m_control;
    LogBase& m_log;
    int m_codePage = kUtf8;
    bool m_useQ = true;
};

bool MimeField::Emitter::canBeWrittenIn(int codePage) const {
    DataBuffer bytes;
    // Text that comes out as plain ASCII wouldn't be encoded, and nothing would name its charset.
    return convertToLabelled(codePage, m_value, bytes) && (isIso2022(codePage) || !is7bit(textOf(bytes)));
}

void MimeField::Emitter::chooseEncoding(int codePage) {
    const bool isPlain = is7bit(m_value);
    if (codePage <= 0 || codePage == kUtf8 || codePage == kUtf7 || codePage == kUsAscii || isWideCodePage(codePage)) {
        m_useQ = isPlain;
        return;
    }
    m_useQ = !prefersBase64(codePage);
    if (isPlain || canBeWrittenIn(codePage)) {
        m_codePage = codePage;
    } else if ((codePage == kWindows1252 || codePage == kLatin1) && canBeWrittenIn(kLatin2)) {
        m_codePage = kLatin2;
    }
}

void MimeField::Emitter::emitMfData(StringBuffer& out) {
    if (isIso2022(m_codePage) && is7bit(m_value) && m_value.find_first_of("\x1B\x0E") != npos) {
        append(out, m_value);  // is ISO-2022 text already, whose bytes only look like spaces and separators
    } else if (m_field.m_mfKind == kAttributeList) {
        emitMfAttributes(out);
    } else if (m_field.m_mfKind != kAddressList || !emitMfAddressList(out)) {
        emitMfText(m_value, out);
    }
}

// A "?b?" alone is ordinary text.
static bool hasEncodedWord(Text text) {
    const size_t start = find(text, "=?"), end = text.rfind("?=");
    return start != npos && end != npos && start < end && hasQBIndicators(text.substr(start, end - start));
}

// For text that isn't 7-bit.
bool MimeField::Emitter::needsEncoding(Text text) const {
    if (!m_field.m_allowEncoding) return false;
    if (!hasEncodedWord(text)) return true;
    if (m_log.m_verboseLogging) m_log.LogInfo("Not encoding because the data is already Q/B encoded.");
    return false;
}

void MimeField::Emitter::emitMfText(Text text, size_t column, StringBuffer& out) {
    if (is7bit(text)) return appendWithFolding(text, out);
    DataBuffer bytes;
    convertToLabelled(m_codePage, text, bytes);
    if (!needsEncoding(text)) return appendWithFolding(textOf(bytes), out);

    StringBuffer charset;
    CharsetNaming::GetCharsetName(m_codePage, charset);
    const bool folds = m_field.m_allowFolding;
    ContentCoding coding;
    coding.m_firstColumn = static_cast<unsigned int>(column);
    coding.m_encodeCommas = m_field.m_mfKind == kAddressList;
    coding.m_encodeSpecials = m_field.m_mfKind == kAttributeList && textOf(bytes).find_first_of("\"\\") != npos;
    if (m_useQ) {
        coding.qEncodeForMimeField(bytes.getData2(), bytes.getSize(), folds, m_codePage, charset.getString(), out);
    } else {
        coding.bEncodeForMimeField(bytes.getData2(), bytes.getSize(), folds, m_codePage, charset.getString(), out);
    }
}

// ---- Address lists ----

// False when the value is to be written as it stands.
bool MimeField::Emitter::emitMfAddressList(StringBuffer& out) {
    if (!contains(m_value, '@')) return false;
    const bool isRecipientList =
        m_control.m_emailHeader && !m_field.nameEquals("From") && !containsNoCase(m_value, "undisclosed-recipients");
    // An address inside an encoded word is none: only the names may be encoded.
    if (!isRecipientList && (is7bit(m_value) || !m_field.m_allowEncoding)) return false;

    ExtPtrArray list;
    list.m_ownsObjects = true;
    _zvEmailAddress::parseAndLoadList(m_field.getValue(), list, 0, m_log);
    if (list.getSize() == 0) return false;

    for (int i = 0; i < list.getSize(); i++) {
        // Words beside other text would end up inside quotes or inside another word, where nobody decodes them.
        auto* address = static_cast<_zvEmailAddress*>(list.elementAt(i));
        const Text name = textOf(address->m_friendlyName);
        if (!is7bit(name) || contains(name, "?==?") || _zvEmailAddress::hasSpecials(name.data()))
            address->decodeFriendlyName(m_log);
        StringBuffer asciiForm;
        const Text given = textOf(address->m_address);
        _zvEmailAddress::appendAsciiForm(given.data(), sizeOf(given), asciiForm);
        address->m_address.set(asciiForm);
    }
    StringBuffer text;
    _zvEmailAddress::emitAsMimeField(list, m_codePage, true, true, m_useQ, text, m_log);
    if (!m_field.m_allowFolding) text.replaceAllOccurances("\r\n", "");
    out.append(text);
    return true;
}

// ---- Attribute lists ----

static bool attrValueNeedsQuotes(Text attribute, Text value) {
    const char* specials = " \t;=-.()'/,:@<>[]?\\\"";
    if (equalsNoCase(attribute, "charset")) {
        specials = " \t;\"";
    } else if (endsWith(attribute, "*")) {  // RFC 2231 allows none around a value such as utf-8''%C3%A4.txt
        specials = " \t;=()/,:@<>[]?\\\"";
    }
    return value.find_first_of(specials) != npos;
}

void MimeField::Emitter::emitAttrValue(Text attribute, Text raw, StringBuffer& out) {
    StringBuffer value, emitted;
    const bool wasQuoted = captureAttrValue(raw, value);
    emitMfText(textOf(value), attribute.size() + strlen(" =\""), emitted);
    const bool mayQuote = wasQuoted || !m_control.m_httpHeader;
    if (value.getSize() ? mayQuote && attrValueNeedsQuotes(attribute, textOf(emitted)) : wasQuoted) {
        appendQuoted(out, textOf(emitted));
    } else {
        out.append(emitted);
    }
}

// A parameter with encoded words gets a line of its own when that of the others would become too long.
static void breakBefore(size_t parameter, StringBuffer& out) {
    const Text text = textOf(out), added = text.substr(parameter);
    if (!isBlank(out.charAt(static_cast<int>(parameter))) || !contains(added, "=?")) return;
    const size_t lineStart = text.rfind('\n', parameter) + 1, lineEnd = text.find('\r', parameter);
    if (std::min(lineEnd, text.size()) - lineStart <= kLongestEncodedLine) return;
    const StringBuffer moved(added.data());
    out.rollback(static_cast<unsigned int>(parameter));
    out.append("\r\n");
    out.append(moved);
}

void MimeField::Emitter::emitMfAttributes(StringBuffer& out) {
    for (Text rest = m_value; !rest.empty();) {
        const size_t separator = rest.find_first_of(";="), start = out.getSize();
        const Text piece = rest.substr(0, separator);
        emitMfText(piece, out);
        if (separator == npos) return;
        const bool hasValue = rest[separator] == '=';
        out.appendChar(rest[separator]);
        rest.remove_prefix(separator + 1);
        if (!hasValue) continue;

        const size_t end = findUnquoted(rest, ';');
        emitAttrValue(trimmedLeft(piece), rest.substr(0, end), out);
        if (m_field.m_allowFolding) breakBefore(start, out);
        if (end == npos) return;
        out.appendChar(';');
        rest.remove_prefix(end + 1);
        while (rest.size() > 1 && isBlank(rest[0]) && isBlank(rest[1])) rest.remove_prefix(1);
    }
}

// ---- Folding ----

// Whether the next word would make the line too long for one with encoded words, of which it is one or follows one.
static bool isBesideEncodedWord(Text text, size_t space, size_t column) {
    const Text next = text.substr(space + 1, text.find(' ', space + 1) - space - 1);
    return column + 1 + next.size() > kLongestEncodedLine &&
           (beginsWith(next, "=?") || endsWith(text.substr(0, space), "?="));
}

// Appends the text with a line end before each space where a line is to break. Answers the highest column.
size_t MimeField::Emitter::fold(Text text, size_t column, StringBuffer& out) const {
    const bool isList = m_field.m_mfKind != kUnstructuredText;
    bool inQuotes = false;
    size_t lineStart = 0, highest = 0;
    size_t textEnd = 1;  // a line of white space alone would end the header for some readers
    for (size_t i = 0; i < text.size(); i++) {
        const char c = text[i], before = i ? text[i - 1] : '\0';
        if (c == '"' && before != '\\') inQuotes = !inQuotes;
        if (!isBlank(c)) textEnd = i + 1;
        const bool breaksHere = column > kColumnToFoldAtSpace ||
                                (isList && column > kLeastColumnToFold + 1 && (before == ',' || before == ';')) ||
                                (c == ' ' && isBesideEncodedWord(text, i, column));
        const bool isLast = i + 1 == text.size();
        if (c == ' ' && breaksHere && !inQuotes && !isLast && text[i + 1] != '>' && textEnd > lineStart) {
            append(out, text.substr(lineStart, i - lineStart));
            out.append("\r\n");
            lineStart = i;
            column = 0;
        } else {
            highest = std::max(highest, ++column + (lineStart > 0));  // the space that begins a further line
        }
    }
    append(out, text.substr(lineStart));
    return highest;
}

void MimeField::Emitter::appendWithFolding(Text text, StringBuffer& out) const {
    const unsigned int start = out.getSize();
    if (!m_field.m_allowFolding || start + text.size() <= kLongestLine) {
        append(out, text);
        return;
    }
    const size_t longest = fold(text, start, out);
    const bool comesBackAsItCame = m_field.m_hadEncodedWords && longest > kLongestThatServersTake;
    if (!comesBackAsItCame && (longest < kColumnTooFar || !m_log.hasOption("B_ENCODE_FOLD_LONG_HEADERS") ||
                               isOneOf(textOf(m_field.m_mfName), {"Authorization", "idToken", "Cookie"}))) {
        return;
    }
    out.rollback(start);
    StringBuffer charset;
    CharsetNaming::GetCharsetName(m_codePage, charset);
    ContentCoding coding;
    coding.m_firstColumn = start;
    coding.bEncodeForMimeField(text.data(), sizeOf(text), true, m_codePage, charset.getString(), out);
}

// ---- The field's members ----

void MimeField::emitMfEncodedValue(StringBuffer& out, int codePage, const MimeControl& control, LogBase& log) const {
    if (m_value.getSize()) Emitter(*this, codePage, control, log).emitMfData(out);
}

void MimeField::emitMfEncoded(StringBuffer& out, int codePage, const MimeControl& control, LogBase& log) const {
    out.weakClear();
    out.append(m_mfName);
    out.appendChar2(':', ' ');
    emitMfEncodedValue(out, codePage, control, log);
}
