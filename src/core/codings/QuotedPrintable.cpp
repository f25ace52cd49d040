#include <algorithm>
#include <cstring>

#include "core/buffers/DataBuffer.h"
#include "core/codings/ContentCoding.h"
#include "core/streams/_zvOutput.h"
#include "core/strings/chars/CStrings.h"
#include "core/strings/chars/HexDigit.h"
#include "core/strings/StringBuffer.h"

// The byte that two digits spell, or -1.
static int hexByte(const unsigned char* p) {
    const int high = hexDigitValue(p[0]), low = hexDigitValue(p[1]);
    return high < 0 || low < 0 ? -1 : high << 4 | low;
}

static bool isBlank(unsigned char c) { return c == ' ' || c == '\t'; }
static bool isLineEnd(unsigned char c) { return c == '\r' || c == '\n'; }

// ---- Encoding ----

namespace {

// Collects the text of one encoding and breaks its lines.
template <typename Emit>
class QpWriter {
  public:
    QpWriter(unsigned int lineLength, Emit emit) : m_lineLength(lineLength), m_emit(emit) {}

    unsigned int column() const { return m_column; }
    void put(char c) {
        m_block[m_used++] = c;
        m_column++;
    }
    void escape(unsigned char c) {
        m_block[m_used++] = '=';
        writeHexByte(m_block + m_used, c);
        m_used += 2;
        m_column += 3;
    }
    void hardBreak() {
        m_block[m_used++] = '\r';
        m_block[m_used++] = '\n';
        m_column = 0;
    }
    void softBreak() {
        m_block[m_used++] = '=';
        hardBreak();
    }
    void breakBeforeEscape() {
        if (m_column >= m_lineLength - 3) softBreak();
    }
    // Between bytes of the input. False when the output fails.
    bool step(bool atLineEnd) {
        if (m_column >= m_lineLength - 1 && !atLineEnd) softBreak();
        return m_used < sizeof m_block - 16 || flush();
    }
    bool flush() {
        const unsigned int n = m_used;
        m_used = 0;
        return n == 0 || m_emit(m_block, n);
    }

  private:
    const unsigned int m_lineLength;
    Emit m_emit;
    unsigned int m_column = 0;
    unsigned int m_used = 0;
    char m_block[2000];
};

}  // namespace

template <typename Emit>
static bool encodeQp(const unsigned char* p, unsigned int n, unsigned int lineLength, Emit emit) {
    QpWriter<Emit> out(lineLength, emit);
    const unsigned char* const end = p + n;
    auto atLineEnd = [end](const unsigned char* at) { return end - at >= 2 && at[0] == '\r' && at[1] == '\n'; };
    while (p < end) {
        const unsigned char c = *p;
        // Neither a line of a single dot nor one that begins with "From " survives every mail system.
        const bool harmedAtLineStart = c == '.' || (c == 'F' && end - p >= 5 && memcmp(p, "From ", 5) == 0);
        const bool lastOnLine = p + 1 == end || atLineEnd(p + 1);
        if (atLineEnd(p)) {
            out.hardBreak();
            p++;
        } else if ((c > ' ' && c < 0x7F && c != '=' && !(out.column() == 0 && harmedAtLineStart)) ||
                   (isBlank(c) && !lastOnLine)) {
            out.put(static_cast<char>(c));
        } else {
            out.breakBeforeEscape();
            out.escape(c);
        }
        p++;
        if (!out.step(atLineEnd(p))) return false;
    }
    return out.flush();
}

bool ContentCoding::encodeQuotedPrintable(const void* data, unsigned int n, StringBuffer& out) const {
    if (!data || n == 0) return true;
    if (!out.expectNumBytes(n)) return false;
    return encodeQp(static_cast<const unsigned char*>(data), n, m_lineLength,
                    [&out](const char* text, unsigned int length) { return out.appendN(text, length); });
}

bool ContentCoding::encodeQpToOutput(const void* data, unsigned int n, _zvOutput& out, _zvIoParams& io,
                                     LogBase& log) const {
    if (!data || n == 0) return true;
    return encodeQp(static_cast<const unsigned char*>(data), n, m_lineLength,
                    [&](const char* text, unsigned int length) { return out.writeBytes(text, length, io, log); });
}

char* ContentCoding::encodeQuotedPrintable(const void* data, unsigned int n, unsigned int* outLen) const {
    if (!outLen) return nullptr;
    *outLen = 0;
    StringBuffer text;
    if (!data || n == 0 || !encodeQuotedPrintable(data, n, text)) return nullptr;
    return text.extractString(outLen);
}

bool ContentCoding::encodeDkimQuotedPrintable(const void* data, unsigned int n, StringBuffer& out) const {
    if (!data || n == 0) return true;
    auto emit = [&out](const char* text, unsigned int length) { return out.appendN(text, length); };
    QpWriter<decltype(emit)> writer(m_lineLength, emit);
    const unsigned char* p = static_cast<const unsigned char*>(data);
    for (const unsigned char* const end = p + n; p < end;) {
        const unsigned char c = *p++;
        if (c > ' ' && c < 0x7F && c != ';' && c != '=') {
            writer.put(static_cast<char>(c));
        } else {
            writer.escape(c);
        }
        if (!writer.step(end - p >= 2 && p[0] == '\r' && p[1] == '\n')) return false;
    }
    return writer.flush();
}

// ---- Decoding ----

// Decoders write behind `out`, where there is room, and move it along.

// One escape, p at its "=". Answers where the text goes on.
static const unsigned char* decodeEscape(const unsigned char* p, const unsigned char* end, bool entities,
                                         unsigned char*& out) {
    const size_t rest = end - p;
    const int value = rest >= 3 ? hexByte(p + 1) : -1;
    if (value < 0) {
        *out++ = '=';
        return p + 1;
    }
    // Some senders write a byte as a sign-extended integer.
    if (value == 0xFF && rest >= 9 && memcmp(p + 1, "FFFFFF", 6) == 0) {
        const int high = hexDigitValue(p[7]), low = hexDigitValue(p[8]);
        *out++ = static_cast<unsigned char>((high < 0 ? 0 : high) << 4 | (low < 0 ? 0 : low));
        return p + 9;
    }
    if (entities && value == 0 && rest >= 8 && p[7] == ';' && hexByte(p + 3) >= 0 && hexByte(p + 5) >= 0) {
        char reference[16] = "&#";
        zv_uint32_to_str(static_cast<unsigned int>(hexByte(p + 3) << 8 | hexByte(p + 5)), reference + 2);
        strcat(reference, ";");
        out = std::copy(reference, reference + strlen(reference), out);
        return p + 8;
    }
    *out++ = static_cast<unsigned char>(value);
    return p + 3;
}

// False when the line ends in a soft break.
static bool decodeLine(const unsigned char* p, const unsigned char* end, bool entities, unsigned char*& out) {
    while (p < end) {
        const void* found = *p == '=' ? p : memchr(p, '=', end - p);
        const unsigned char* escape = found ? static_cast<const unsigned char*>(found) : end;
        out = std::copy(p, escape, out);
        if (escape == end) break;
        if (escape + 1 == end) return false;
        p = decodeEscape(escape, end, entities, out);
    }
    return true;
}

// A line's end without the white space that transport may have added. A line of nothing else keeps its blanks.
static const unsigned char* trimmedEnd(const unsigned char* start, const unsigned char* end) {
    const unsigned char* trimmed = end;
    while (trimmed > start && (isBlank(trimmed[-1]) || isLineEnd(trimmed[-1]))) trimmed--;
    if (trimmed > start) return trimmed;
    while (end > start && isLineEnd(end[-1])) end--;
    return end;
}

bool ContentCoding::decodeQuotedPrintable(const void* text, unsigned int n, DataBuffer& out) const {
    const unsigned char* p = static_cast<const unsigned char*>(text);
    if (!p || n == 0 || *p == 0) return false;
    const unsigned char* const end = p + strnlen(static_cast<const char*>(text), n);
    // Only line ends can become longer.
    const uint64_t room = static_cast<uint64_t>(end - p) + std::count(p, end, '\n');
    unsigned char* const start = room <= UINT32_MAX ? out.getAppendPtr(static_cast<unsigned int>(room)) : nullptr;
    if (!start) return false;
    unsigned char* to = start;
    while (p < end) {
        const void* found = memchr(p, '\n', end - p);
        const unsigned char* lineEnd = found ? static_cast<const unsigned char*>(found) : end;
        if (decodeLine(p, trimmedEnd(p, lineEnd), m_entityEscapes, to) && found) {
            *to++ = '\r';
            *to++ = '\n';
        }
        p = found ? lineEnd + 1 : end;
    }
    out.addToSize(static_cast<unsigned int>(to - start));
    return true;
}

bool ContentCoding::decodeDkimQuotedPrintable(const void* text, unsigned int n, DataBuffer& out) {
    const unsigned char* p = static_cast<const unsigned char*>(text);
    if (!p) return true;
    for (const unsigned char* const end = p + n; p < end; p++) {
        if (isBlank(*p) || isLineEnd(*p)) continue;
        const int value = *p == '=' && end - p >= 3 ? hexByte(p + 1) : -1;
        if (!out.appendChar(value < 0 ? *p : static_cast<unsigned char>(value))) return false;
        if (value >= 0) p += 2;
    }
    return true;
}
