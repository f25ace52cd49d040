#include "pdf/syntax/PdfStrings.h"

#include "asn1/Asn1.h"
#include "asn1/BerSlice.h"
#include "core/log/LogNull.h"
#include "core/strings/chars/HexDigit.h"
#include "core/strings/chars/Utf8Char.h"

namespace {

// What stands behind a backslash, and what it means.
struct Escape {
    char letter, byte;
};
constexpr Escape kEscapes[] = {{'n', '\n'}, {'r', '\r'}, {'t', '\t'}, {'b', '\b'},
                               {'f', '\f'}, {'(', '('},  {')', ')'},  {'\\', '\\'}};

// 0 for a byte that has none.
char escapeLetterOf(char byte) {
    for (const Escape& escape : kEscapes) {
        if (escape.byte == byte) return escape.letter;
    }
    return 0;
}

// The places in this file that refuse a string, as `pdfParseError` logs them.
enum { kNoString = 5100, kOpenLiteral = 5101, kOpenHex = 5103, kOpenEscape = 5278 };

bool unescapeHex(PdfText token, DataBuffer& out, LogBase& log) {
    const size_t end = token.find('>');
    if (end == PdfText::npos) return pdfParseError(kOpenHex, log);
    int high = -1;
    for (const char c : token.substr(1, end - 1)) {
        const int digit = hexDigitValue(c);
        if (digit < 0) continue;
        if (high >= 0) out.appendChar(static_cast<unsigned char>(high << 4 | digit));
        high = high < 0 ? digit : -1;
    }
    if (high >= 0) out.appendChar(static_cast<unsigned char>(high << 4));
    return !out.isIncomplete();
}

bool isOctal(PdfText text, size_t at) { return at < text.size() && text[at] >= '0' && text[at] <= '7'; }
size_t behindLineEnd(PdfText text, size_t at) { return at + (text.substr(at, 2) == "\r\n" ? 2 : 1); }

// `at` is behind the backslash. Answers where the escape ends.
size_t readEscape(PdfText text, size_t at, DataBuffer& out) {
    const char c = text[at];
    if (c == '\r' || c == '\n') return behindLineEnd(text, at);
    if (!isOctal(text, at)) {
        char meant = c;
        for (const Escape& escape : kEscapes) {
            if (escape.letter == c) meant = escape.byte;
        }
        out.appendChar(static_cast<unsigned char>(meant));
        return at + 1;
    }
    unsigned int value = 0;
    for (const size_t end = at + 3; at < end && isOctal(text, at); ++at) value = value * 8 + (text[at] - '0');
    out.appendChar(static_cast<unsigned char>(value));
    return at;
}

enum LineEnds { kKeepLineEnds, kUnifyLineEnds };

// Answers where the string ends; 0 for a failure.
size_t unescapeLiteral(PdfText text, LineEnds lineEnds, DataBuffer& out, LogBase& log) {
    size_t depth = 1;
    for (size_t at = 1; at < text.size();) {
        const char c = text[at];
        if (c == '\\') {
            if (at + 1 == text.size()) return pdfNoResult<size_t>(kOpenEscape, log);
            at = readEscape(text, at + 1, out);
        } else if (c == '\r' && lineEnds == kUnifyLineEnds) {
            out.appendChar('\n');
            at = behindLineEnd(text, at);
        } else {
            ++at;
            if (c == '(') ++depth;
            if (c == ')' && --depth == 0) return out.isIncomplete() ? 0 : at;
            out.appendChar(static_cast<unsigned char>(c));
        }
    }
    return pdfNoResult<size_t>(kOpenLiteral, log);
}

// Where it isn't Latin-1: ISO 32000-1, table D.2.
unsigned int fromPdfDocEncoding(unsigned char byte) {
    static constexpr char16_t kFrom18[] = u"˘ˇˆ˙˝˛˚˜", kFrom80[] = u"•†‡…—–ƒ⁄‹›−‰„“”‘’‚™ﬁﬂŁŒŠŸŽıłœšž\uFFFD€";
    if (byte >= 0x18 && byte <= 0x1F) return kFrom18[byte - 0x18];
    return byte >= 0x80 && byte <= 0xA0 ? kFrom80[byte - 0x80] : byte;
}

bool isUtf8(PdfText bytes) {
    while (!bytes.empty()) {
        const unsigned int n = _zvUtf::NumUtf8Bytes(bytesOf(bytes), sizeOf(bytes));
        if (!_zvUtf::isLegalUtf8(bytesOf(bytes), n)) return false;
        bytes.remove_prefix(n);
    }
    return true;
}

}  // namespace

bool unescapePdfString(PdfText token, DataBuffer& out, LogBase& log) {
    if (beginsWith(token, "<")) return unescapeHex(token, out, log);
    if (beginsWith(token, "(")) return unescapeLiteral(token, kKeepLineEnds, out, log) != 0;
    return pdfParseError(kNoString, log);
}

size_t unescapeShownString(PdfText text, DataBuffer& out) {
    LogNull quiet;
    return beginsWith(text, "(") ? unescapeLiteral(text, kUnifyLineEnds, out, quiet) : 0;
}

bool pdfEscapeString(PdfText bytes, bool escapeAll, DataBuffer& out) {
    for (const char c : bytes) {
        const auto byte = static_cast<unsigned char>(c);
        const char letter = escapeLetterOf(c);
        if (letter && (escapeAll || c != '\t')) {
            out.appendChar2('\\', static_cast<unsigned char>(letter));
        } else if (escapeAll && (byte < 0x20 || byte > 0x7E)) {
            out.appendChar('\\');
            for (const int shift : {6, 3, 0}) out.appendChar(static_cast<unsigned char>('0' + (byte >> shift & 7)));
        } else {
            out.appendChar(byte);
        }
    }
    return !out.isIncomplete();
}

bool decodePdfTextString(PdfText bytes, StringBuffer& out) {
    if (bytes.empty()) return true;
    if (beginsWith(bytes, "\xFE\xFF"))
        return BerSlice::appendString(Asn1::kBmpString, bytesOf(bytes) + 2, (sizeOf(bytes) - 2) & ~1u, out);
    // UTF-8 has a mark of its own only since PDF 2.0, and many programs write it without. Text in PDFDocEncoding that
    // isn't ASCII is hardly ever valid UTF-8.
    if (isUtf8(bytes)) {
        if (beginsWith(bytes, "\xEF\xBB\xBF")) bytes.remove_prefix(3);
        return BerSlice::appendString(Asn1::kUtf8String, bytesOf(bytes), sizeOf(bytes), out);
    }
    for (const char c : bytes) {
        if (!appendUtf8Char(out, fromPdfDocEncoding(static_cast<unsigned char>(c)))) return false;
    }
    return true;
}

void logRawPdfBytesQP(const char* name, PdfText bytes, size_t maxLen, LogBase& log) {
    log.LogDataQP2(name, bytes.data(), sizeOf(bytes.substr(0, maxLen)));
}
