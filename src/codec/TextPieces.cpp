#include "codec/TextPieces.h"

#include "core/base/ClsBase.h"
#include "core/codings/_clsEncode.h"
#include "core/codings/BinaryEncoding.h"
#include "core/strings/XString.h"
#include "core/text/CodePageTables.h"
#include "core/text/HashConvert.h"

// ---- Encodings ----

static bool isBase64(int mode) {
    return mode == kEncodingBase64 || mode == kEncodingBase64Url || mode == kEncodingBase64Mime ||
           mode == kEncodingModBase64;
}

bool EncodedPieces::encode(const _clsEncode& encoder, const DataBuffer& bytes, bool last, XString& out, LogBase& log) {
    constexpr unsigned int kGroup = 3;
    constexpr unsigned int kMimeLine = 57;
    const int mode = encoder.get_EncodingModeInt();
    if (!isBase64(mode)) return encoder.encodeBinary(bytes, out, true, log);

    DataBuffer ready;
    ready.takeData(m_waiting);
    if (!ready.append(bytes)) return false;
    const unsigned int unit = mode == kEncodingBase64Mime ? kMimeLine : kGroup;
    const unsigned int rest = last ? 0 : ready.getSize() % unit;
    m_waiting.append(ready.getData2() + ready.getSize() - rest, rest);
    ready.shorten(rest);
    return encoder.encodeBinary(ready, out, true, log);
}

static bool isBase64Digit(char c) {
    return (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') || (c >= '0' && c <= '9') || c == '+' || c == '/' ||
           c == '=';
}

bool DecodedPieces::decode(_clsEncode& encoder, const XString& text, bool last, DataBuffer& out, LogBase& log) {
    constexpr unsigned int kGroup = 4;
    if (!isBase64(encoder.get_EncodingModeInt())) return encoder.decodeBinary(text, out, true, log);

    StringBuffer digits(text.getUtf8());
    digits.replaceModBase64Chars();
    for (const char* p = digits.getString(); *p; ++p)
        if (isBase64Digit(*p)) m_waiting.appendChar(*p);
    const unsigned int rest = last ? 0 : m_waiting.getSize() % kGroup;
    const unsigned int ready = m_waiting.getSize() - rest;
    if (ready == 0) return true;
    digits.setString(m_waiting);
    digits.shorten(rest);
    m_waiting.removeChunk(0, ready);
    return textToBinary(kEncodingBase64, digits.getString(), out, log);
}

// ---- Charsets ----

static unsigned int utf8Rest(const unsigned char* data, unsigned int n) {
    for (unsigned int back = 1; back <= 3 && back <= n; ++back) {
        const unsigned char b = data[n - back];
        if (b < 0x80) return 0;
        if (b < 0xC0) continue;  // continues a character
        const unsigned int length = b >= 0xF0 ? 4 : b >= 0xE0 ? 3 : 2;
        return back < length ? back : 0;
    }
    return 0;
}

static unsigned int utf16Rest(const unsigned char* data, unsigned int n, bool bigEndian) {
    const unsigned int odd = n % 2;
    if (n < 2) return odd;
    const unsigned char high = data[n - odd - (bigEndian ? 2 : 1)];
    const bool isLeadingHalf = high >= 0xD8 && high <= 0xDB;
    return odd + (isLeadingHalf ? 2 : 0);
}

// A byte that can't lead ends a character, so in a row of possible leads at the end every second one does.
static unsigned int doubleByteRest(const HashConvert& table, const unsigned char* data, unsigned int n) {
    unsigned int leads = 0;
    while (leads < n && table.isLeadByte(data[n - leads - 1])) ++leads;
    return leads % 2;
}

// How many bytes at the end may belong to a character that goes on.
static unsigned int unfinishedBytes(int codePage, const unsigned char* data, unsigned int n) {
    switch (codePage) {
        case 65001:
            return utf8Rest(data, n);
        case 1200:
        case 1201:
            return utf16Rest(data, n, codePage == 1201);
        case 12000:
        case 12001:
            return n % 4;
    }
    // Without a table, text changes its meaning by what came before: ISO-2022 and UTF-7. It has to wait for its end.
    const HashConvert* table = nullptr;
    ensureHashToUnicode(codePage, table);
    if (!table) return n;
    return table->isDoubleByte() ? doubleByteRest(*table, data, n) : 0;
}

bool CharacterPieces::toText(int codePage, const DataBuffer& bytes, bool last, XString& out, LogBase& log) {
    DataBuffer ready;
    ready.takeData(m_waiting);
    if (!ready.append(bytes)) return false;
    if (ready.empty()) return true;
    const unsigned int rest = last ? 0 : unfinishedBytes(codePage, ready.getData2(), ready.getSize());
    if (!m_waiting.append(ready.getData2() + ready.getSize() - rest, rest)) return false;
    ready.shorten(rest);
    if (ready.empty()) return true;

    const unsigned int before = out.getSizeUtf8();
    if (!ClsBase::dbToXStringLossy_cp(codePage, ready, out, log)) return false;
    if (out.getSizeUtf8() != before) return true;
    return ready.appendChar(0) && out.appendAnsi(reinterpret_cast<const char*>(ready.getData2()));
}
