#include "pdf/document/PdfJson.h"

#include "pdf/document/_zvPdf.h"
#include "pdf/syntax/PdfStrings.h"
#include "pdf/syntax/PdfSyntax.h"

// Two bytes of a file make a value, and the JSON object that it is loaded into takes dozens for it.
static constexpr uint32_t kMostValues = 4000000;

static const char* wrapperOf(PdfText token) {
    switch (PdfScanner::kindOf(token)) {
        case PdfKind::kBoolean:
        case PdfKind::kNull:
            return "bool";
        case PdfKind::kNumeric:
            return "numeric";
        case PdfKind::kString:
            return token[0] == '<' ? "hexString" : "string";
        case PdfKind::kName:
            return "name";
        case PdfKind::kReference:
            return "ref";
        default:
            return nullptr;
    }
}

bool PdfJson::toJson(PdfText token, Form form) {
    const char* wrapper = form == kWrapped ? wrapperOf(token) : nullptr;
    if (wrapper) m_out.append3("{\"", wrapper, "\":");
    writeValue(token, {{}, m_follow == kAllReferences, 0});
    if (wrapper) m_out.appendChar('}');
    return m_numValues <= kMostValues ? !m_out.isIncomplete() : failWith(m_log, "Too many values to show as JSON.");
}

// One more is counted than is shown, which tells that some are missing.
bool PdfJson::takeRoomForValue() {
    if (m_numValues > kMostValues) return false;
    ++m_numValues;
    return m_numValues <= kMostValues;
}

bool PdfJson::toJsonObject(PdfText token) {
    if (!beginsWith(token, "[")) return toJson(token, kWrapped);
    return m_out.append("{\"pdfArray\":") && toJson(token) && m_out.appendChar('}');
}

void PdfJson::writeValue(PdfText token, const Place& place) {
    constexpr int kMaxDepth = 50;
    if (place.depth > kMaxDepth) pdfParseError(17344, m_log);
    switch (place.depth > kMaxDepth ? PdfKind::kNull : PdfScanner::kindOf(token)) {
        case PdfKind::kArray:
            return writeArray(token, place);
        case PdfKind::kDictionary:
            return writeDictionary(token, place);
        case PdfKind::kReference:
            return writeReference(token, place);
        case PdfKind::kString:
            return writeString(token, place.key);
        case PdfKind::kNumeric:
            return writeNumber(token);
        case PdfKind::kName:
            return writeText(token);
        case PdfKind::kBoolean:
            m_out.append(token[0] == 't' ? "true" : "false");
            return;
        default:
            m_out.append("null");
    }
}

void PdfJson::writeArray(PdfText token, const Place& place) {
    PdfElements elements(token);
    PdfText element;
    m_out.appendChar('[');
    for (const char* comma = ""; elements.next(element) && takeRoomForValue(); comma = ",") {
        m_out.append(comma);
        writeValue(element, {{}, place.followRefs, place.depth + 1});
    }
    m_out.appendChar(']');
}

void PdfJson::writeDictionary(PdfText token, const Place& place) {
    PdfElements elements(token);
    PdfText key, value;
    m_out.appendChar('{');
    for (const char* comma = ""; elements.next(key) && takeRoomForValue(); comma = ",") {
        if (key[0] != '/' || !elements.next(value)) {
            pdfParseError(19401, m_log);
            break;
        }
        m_out.append(comma);
        writeText(key);
        m_out.appendChar(':');
        writeValue(value, {key, place.followRefs || (m_follow == kFieldValues && key == "/V"), place.depth + 1});
    }
    m_out.appendChar('}');
}

// Sound documents share objects, so those are shown again; but not inside themselves, and not without end.
void PdfJson::writeReference(PdfText token, const Place& place) {
    enum Mark : uint8_t { kNew, kOpen, kShown };
    constexpr uint64_t kMostRepeated = 16 << 20, kLeastCost = 16;
    PdfId id;
    PdfScanner::readReference(token, id);
    const uint8_t mark = m_marks.get(id.objNum);
    const bool follows = place.followRefs && mark != kOpen && (mark == kNew || m_repeatedBytes < kMostRepeated);
    LogNull quiet;
    const PdfObject target = follows ? m_doc.fetchPdfObject(id, quiet) : PdfObject();
    if (!target || !m_marks.set(id.objNum, kOpen)) {
        PdfSyntax('"', id, follows ? " nonexist\"" : "\"").appendTo(m_out);
        return;
    }
    if (mark == kShown) m_repeatedBytes += kLeastCost + target->token().size();
    writeValue(target->token(), {place.key, true, place.depth + 1});
    m_marks.set(id.objNum, kShown);
}

void PdfJson::writeString(PdfText token, PdfText key) {
    constexpr unsigned int kLongestShown = 128;
    DataBuffer bytes;
    if (m_doc.m_inputEncrypt.isLocked() && key != "/Contents") {
        m_out.append("null");  // nobody can read it
    } else if (!unescapePdfString(token, bytes, m_log)) {
        m_out.append("\"ERROR\"");
    } else if (beginsWith(textOf(bytes), "\xFE\xFF")) {
        writeText(textOf(bytes));  // some programs write all texts in hexadecimal
    } else if (token[0] == '<' && bytes.getSize() > kLongestShown) {
        m_out.append("\"<hex_data>\"");
    } else if (token[0] == '<') {
        PdfSyntax("\"<", PdfSyntax::Hex{textOf(bytes)}, ">\"").appendTo(m_out);
    } else if (key == "/Cert") {
        StringBuffer base64;
        bytes.encodeDB("base64", base64);
        m_out.append3("\"", base64.getString(), "\"");
    } else {
        writeText(textOf(bytes));
    }
}

void PdfJson::writeNumber(PdfText token) {
    PdfText digits = token;
    if (beginsWith(token, "-")) digits.remove_prefix(1);
    const bool isInteger = !digits.empty() && digits.find_first_not_of("0123456789") == PdfText::npos;
    if (!isInteger || (digits[0] == '0' && digits.size() > 1)) return writeText(token);
    m_out.appendN(token.data(), sizeOf(token));
}

void PdfJson::writeText(PdfText bytes) {
    StringBuffer text;
    m_out.append3("\"", decodePdfTextString(bytes, text) && text.jsonEscape() ? text.getString() : "ERROR", "\"");
}
