#include "pdf/syntax/PdfScanner.h"

#include <algorithm>

#include "core/strings/chars/CStrings.h"
#include "pdf/syntax/PdfStrings.h"

namespace {

bool isDigit(char c) { return c >= '0' && c <= '9'; }
bool isOfNumber(char c) { return isDigit(c) || c == '+' || c == '-' || c == '.'; }

constexpr size_t kLongestNumber = 63;

}  // namespace

bool PdfScanner::endsName(char c) {
    switch (c) {
        case '(':
        case ')':
        case '<':
        case '>':
        case '[':
        case ']':
        case '{':
        case '}':
        case '/':
        case '%':
            return true;
        default:
            return isWhiteSpace(c);
    }
}

// ---- Steps ----

bool PdfScanner::advance(size_t n) {
    const bool fits = n <= m_text.size() - m_at;
    m_at = fits ? m_at + n : m_text.size();
    return fits;
}

bool PdfScanner::skipWs_Only() {
    const size_t start = m_at;
    while (!atEnd() && isWhiteSpace(m_text[m_at])) ++m_at;
    return m_at != start;
}

void PdfScanner::skipWs() {
    for (skipWs_Only(); peek() == '%'; skipWs_Only()) {
        while (!atEnd() && peek() != '\n' && peek() != '\r') ++m_at;
    }
}

bool PdfScanner::skip(PdfText keyword) {
    return peek() == keyword[0] && beginsWith(rest(), keyword) && advance(keyword.size());
}

bool PdfScanner::scanDecimalDigits(uint32_t& value) {
    if (!isDigit(peek())) return false;
    uint64_t sum = 0;
    for (; isDigit(peek()); ++m_at) sum = std::min<uint64_t>(sum * 10 + (peek() - '0'), UINT32_MAX);
    value = static_cast<uint32_t>(sum);
    return true;
}

bool PdfScanner::scanTwoDecimalNumbers(uint32_t& first, uint32_t& second) {
    PdfScanner ahead = *this;
    if (!ahead.scanDecimalDigits(first)) return false;
    ahead.skipWs();
    if (!ahead.scanDecimalDigits(second)) return false;
    *this = ahead;
    return true;
}

bool PdfScanner::scanReference(PdfId& id) {
    PdfScanner ahead = *this;
    if (!ahead.scanDecimalDigits(id.objNum) || !ahead.skipWs_Only() || !ahead.scanDecimalDigits(id.genNum) ||
        !ahead.skipWs_Only() || !ahead.skip("R"))
        return false;
    *this = ahead;
    return true;
}

// Blanks belong to the data unless a line end follows them.
void PdfScanner::skipStreamLineEnd() {
    PdfScanner ahead = *this;
    while (ahead.skip(" ") || ahead.skip("\t")) continue;
    if (ahead.skip("\r\n") || ahead.skip("\n") || ahead.skip("\r")) *this = ahead;
}

// ---- Values ----

bool PdfScanner::parseDirectObject(PdfText& token, LogBase& log) {
    const size_t start = m_at;
    if (!skipValue(0, log)) return false;
    token = m_text.substr(start, m_at - start);
    return true;
}

bool PdfScanner::skipValue(int depth, LogBase& log) {
    const char first = peek();
    if (isOfNumber(first)) {
        skipNumber();
        return true;
    }
    switch (first) {
        case '/':
            for (++m_at; !endsName(peek());) ++m_at;
            return true;
        case '(':
            return skipLiteralString(log);
        case '[':
            ++m_at;
            return atEnd() ? pdfParseError(3456, log) : skipElements("]", depth, 3457, log);
        case '<':
            if (skip("<<")) return atEnd() ? pdfParseError(3454, log) : skipElements(">>", depth, 3455, log);
            while (!atEnd() && m_text[m_at] != '>') ++m_at;
            return advance(1) || pdfParseError(3453, log);
        case 't':
        case 'f':
            return skip("true") || skip("false") || pdfParseError(3459, log);
        case 'n':
            return skip("null") || pdfParseError(3460, log);
        default:
            log.LogError("Unrecognized PDF object (2)");
            logRawPdfBytesQP("pdfDirectObjectData", rest(), 10, log);
            return false;
    }
}

void PdfScanner::skipNumber() {
    PdfId id;
    if (scanReference(id)) return;
    while (isOfNumber(peek())) ++m_at;
}

bool PdfScanner::skipElements(PdfText closing, int depth, int code, LogBase& log) {
    if (depth == kMaxNesting) return failWith(log, "Arrays and dictionaries are nested too deeply.");
    for (skipWs(); !skip(closing); skipWs()) {
        if (!skipValue(depth + 1, log)) return depth == 0 && pdfParseError(code, log);
    }
    return true;
}

bool PdfScanner::skipLiteralString(LogBase& log) {
    for (size_t depth = 0; !atEnd();) {
        const char c = m_text[m_at++];
        if (c == '\\') advance(1);
        if (c == '(') ++depth;
        if (c == ')' && --depth == 0) return true;
    }
    return pdfParseError(3451, log);
}

// ---- About tokens ----

PdfKind PdfScanner::kindOf(PdfText token) {
    if (token.empty()) return PdfKind::kNothing;
    switch (token[0]) {
        case '(':
            return PdfKind::kString;
        case '<':
            return beginsWith(token, "<<") ? PdfKind::kDictionary : PdfKind::kString;
        case '/':
            return PdfKind::kName;
        case '[':
            return PdfKind::kArray;
        case 't':
        case 'f':
            return PdfKind::kBoolean;
        case 'n':
            return PdfKind::kNull;
        default:
            return isDigit(token[0]) && token.back() == 'R' ? PdfKind::kReference : PdfKind::kNumeric;
    }
}

int64_t PdfScanner::integerOf(PdfText token) {
    PdfScanner scanner(token.substr(0, kLongestNumber));
    const bool negative = !scanner.skip("+") && scanner.skip("-");
    uint32_t value = 0;
    scanner.scanDecimalDigits(value);
    return negative ? -int64_t{value} : value;
}

double PdfScanner::numberOf(PdfText token) {
    char digits[kLongestNumber + 1] = {};
    token.copy(digits, kLongestNumber);
    return zv_atof(digits);
}

// ---- Elements ----

bool PdfElements::next(PdfText& element) {
    m_scanner.skipWs();
    const char first = m_scanner.peek();
    return first != ']' && first != '>' && m_scanner.parseDirectObject(element, m_quiet);
}

PdfText PdfElements::findValue(PdfText dictionary, PdfText key) {
    if (!beginsWith(dictionary, "<<")) return {};
    PdfElements elements(dictionary);
    for (PdfText name, value; elements.next(name) && elements.next(value);) {
        if (name == key) return value;
    }
    return {};
}
