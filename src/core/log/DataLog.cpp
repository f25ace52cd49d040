#include "core/log/DataLog.h"

#include "core/base/CritSecExitor.h"
#include "core/base/ZelvaneInt.h"
#include "core/buffers/DataBuffer.h"
#include "core/strings/chars/CStrings.h"
#include "core/strings/XString.h"

static constexpr char kLineBreak[] = "\r\n\t";

DataLog::DataLog() { m_names.m_ownsObjects = m_chunks.m_ownsObjects = true; }

// ---- Recording ----

void DataLog::append1(const char* name, const DataBuffer& data, unsigned int start) {
    append2(name, data.getData2(), data.getSize(), start);
}

void DataLog::append2(const char* name, const unsigned char* bytes, unsigned int length, unsigned int start) {
    CritSecExitor lock(this);
    if (!bytes || start >= length) return;
    int id = idOf(name ? name : "unnamed");
    DataBuffer* chunk = id >= 0 ? DataBuffer::createNewObject() : nullptr;
    if (!chunk) return;
    bool added = chunk->append(bytes + start, length - start) && m_chunkNames.append(id);
    if (added && m_chunks.appendPtr(chunk)) return;
    if (added) m_chunkNames.pop();
    ZelvaneObject::deleteObject(chunk);
}

// A new name gets the next id. -1 when memory is short.
int DataLog::idOf(const char* name) {
    if (const auto* known = static_cast<const ZelvaneInt*>(m_ids.hashLookup(name))) return known->m_value;
    int id = m_names.getSize();
    ZelvaneInt* value = ZelvaneInt::createNewObject2(id);
    if (value && m_names.appendString(name)) {
        if (m_ids.hashInsert(name, value)) return id;
        ZelvaneObject::deleteObject(m_names.pop());
    }
    ZelvaneObject::deleteObject(value);
    return -1;
}

void DataLog::clear() {
    CritSecExitor lock(this);
    m_chunks.removeAllObjects();
    m_chunkNames.clear();
}

void DataLog::toString(const char* format, XString& out) const {
    constexpr int kLineWidth = 80;
    CritSecExitor lock(this);
    bool isHex = zvStrICmp(format, "hex") == 0;
    for (int i = 0; i < m_chunks.getSize(); ++i) {
        const auto* chunk = static_cast<const DataBuffer*>(m_chunks.elementAt(i));
        if (!chunk) continue;
        out.appendUsAscii("\r\n");
        out.appendAnsi(m_names.strAt(m_chunkNames.elementAt(i)));
        out.appendUsAscii(": ");
        if (isHex)
            toHex(*chunk, out, kLineWidth);
        else
            toEscapedString(*chunk, out, kLineWidth);
    }
    out.appendUsAscii("\r\n");
}

// ---- Text forms ----

// The letter that stands behind a backslash for a control character, or 0.
static char letterFor(unsigned char byte) {
    switch (byte) {
        case 0x00:
            return '0';
        case 0x07:
            return 'a';
        case 0x08:
            return 'b';
        case '\n':
            return 'n';
        case 0x0B:
            return 'v';
        case 0x0C:
            return 'f';
        case '\r':
            return 'r';
        default:
            return 0;
    }
}

static void appendHexEscape(unsigned char byte, StringBuffer& out) {
    char digits[3];
    zv_02X(byte, digits);
    out.append2("\\x", digits);
}

void DataLog::toEscapedString(const DataBuffer& data, XString& out, int lineWidth) {
    StringBuffer text;
    unsigned int lineStart = 0;
    for (unsigned int i = 0; i < data.getSize(); ++i) {
        unsigned char byte = data.byteAt(i);
        char c = static_cast<char>(byte);
        char letter = letterFor(byte);
        if (letter || c == '"' || c == '\'' || c == '?' || c == '\\')
            text.appendChar2('\\', letter ? letter : c);
        else if (byte > 0x20 && byte < 0x7F)
            text.appendChar(c);
        else
            appendHexEscape(byte, text);
        if (byte != '\n' && static_cast<int>(text.getSize() - lineStart) < lineWidth) continue;
        text.append(kLineBreak);
        lineStart = text.getSize();
    }
    out.appendAnsiN(text.getString(), text.getSize());
}

void DataLog::toEscapedString2(const DataBuffer& data, XString& out) {
    StringBuffer text;
    for (unsigned int i = 0; i < data.getSize(); ++i) {
        unsigned char byte = data.byteAt(i);
        if ((byte >= 0x20 && byte < 0x7F) || byte == '\t' || byte == '\n' || byte == '\r')
            text.appendChar(static_cast<char>(byte));
        else if (char letter = letterFor(byte))
            text.appendChar2('\\', letter);
        else
            appendHexEscape(byte, text);
    }
    out.appendAnsiN(text.getString(), text.getSize());
}

void DataLog::toHex(const DataBuffer& data, XString& out, int lineWidth) {
    StringBuffer text;
    int column = 0;
    for (unsigned int i = 0; i < data.getSize(); ++i) {
        char digits[3];
        zv_02X(data.byteAt(i), digits);
        text.appendChar2(digits[0], digits[1]);
        column += 2;
        if (column < lineWidth) continue;
        text.append(kLineBreak);
        column = 0;
    }
    out.appendAnsiN(text.getString(), text.getSize());
}

void DataLog::fromEscapedString(const XString& text, DataBuffer& out) {
    static constexpr char kLetters[] = "0abfnrtv\"'?\\";
    static constexpr char kBytes[] = "\0\a\b\f\n\r\t\v\"'?\\";
    for (const char* p = text.getAnsi(); *p; ++p) {
        if (*p == '\r' || *p == '\n' || *p == ' ') continue;
        if (*p != '\\') {
            out.appendChar(static_cast<unsigned char>(*p));
            continue;
        }
        if (!*++p) return;
        if (*p == 'x') {
            unsigned char byte;
            if (!p[1] || !p[2]) return;
            zv_hexStringToBinary(p + 1, 2, &byte);
            out.appendChar(byte);
            p += 2;
        } else if (const char* letter = strchr(kLetters, *p)) {
            out.appendChar(static_cast<unsigned char>(kBytes[letter - kLetters]));
        }
    }
}
