/*
 * Cuts each piece where it can be converted by itself and keeps the remainder in m_waiting, which
 * goes in front of the next piece. With `last` set the remainder is 0, so even an incomplete group
 * or character is converted. The caller has to set it on the final call, or those bytes stay
 * behind.
 */
#include "codec/TextPieces.h"

#include "core/base/ClsBase.h"
#include "core/codings/_clsEncode.h"
#include "core/codings/BinaryEncoding.h"
#include "core/strings/XString.h"
#include "core/text/WholeCharacters.h"

// ---- Encodings ----

bool EncodedPieces::encode(const _clsEncode& encoder, const DataBuffer& bytes, bool last, XString& out, LogBase& log) {
    constexpr unsigned int kGroup = 3;
    constexpr unsigned int kMimeLine = 57;
    const int mode = encoder.get_EncodingModeInt();
    if (!isBase64Encoding(mode)) return encoder.encodeBinary(bytes, out, true, log);

    DataBuffer ready;
    ready.takeData(m_waiting);
    if (!ready.append(bytes)) return false;
    // Three bytes make four digits without padding, and 57 make the 76 of a full MIME line. Of 100
    // bytes, 1 waits in plain base64 and 43 in MIME.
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
    if (!isBase64Encoding(encoder.get_EncodingModeInt())) return encoder.decodeBinary(text, out, true, log);

    StringBuffer digits(text.getUtf8());
    // This comes before the filter, which lets only the standard digits and '=' through.
    digits.replaceModBase64Chars();
    for (const char* p = digits.getString(); *p; ++p)
        if (isBase64Digit(*p)) m_waiting.appendChar(*p);
    // Line breaks are gone by now, so the count is of digits alone. From "QUJD\r\nRA" six are
    // waiting: "QUJD" is decoded and "RA" stays until "==" arrives.
    const unsigned int rest = last ? 0 : m_waiting.getSize() % kGroup;
    const unsigned int ready = m_waiting.getSize() - rest;
    if (ready == 0) return true;
    digits.setString(m_waiting);
    digits.shorten(rest);
    m_waiting.removeChunk(0, ready);
    return textToBinary(kEncodingBase64, digits.getString(), out, log);
}

// ---- Charsets ----

bool CharacterPieces::toText(int codePage, const DataBuffer& bytes, bool last, XString& out, LogBase& log) {
    DataBuffer ready;
    ready.takeData(m_waiting);
    if (!ready.append(bytes)) return false;
    if (ready.empty()) return true;
    // A UTF-8 piece that ends in C3 keeps that byte back until the one that completes the
    // character arrives.
    const unsigned int rest = last ? 0 : ready.getSize() - wholeCharacters(ready.getData2(), ready.getSize(), codePage);
    if (!m_waiting.append(ready.getData2() + ready.getSize() - rest, rest)) return false;
    ready.shorten(rest);
    if (ready.empty()) return true;

    const unsigned int before = out.getSizeUtf8();
    if (!ClsBase::dbToXStringLossy_cp(codePage, ready, out, log)) return false;
    // If the conversion added nothing although there were bytes, they are appended as ANSI text
    // instead, with a zero behind them to end the string.
    if (out.getSizeUtf8() != before) return true;
    return ready.appendChar(0) && out.appendAnsi(reinterpret_cast<const char*>(ready.getData2()));
}
