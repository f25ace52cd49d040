#include "core/codings/_clsEncode.h"

#include <algorithm>
#include <cctype>
#include <cstring>

#include "core/codings/BinaryEncoding.h"
#include "core/codings/ContentCoding.h"
#include "core/codings/Uu.h"
#include "core/log/LogBase.h"
#include "core/strings/chars/CStrings.h"
#include "core/strings/chars/HexDigit.h"
#include "core/strings/FileText.h"
#include "core/strings/names/Spelling.h"
#include "core/text/_zvCharset.h"

_clsEncode::_clsEncode()
    : m_encodingMode(kEncodingBase64), m_uuMode("644"), m_uuFilename("file.dat"), m_qbCharset("utf-8") {}

// ---- The mode ----

void _clsEncode::get_EncodingMode(XString& out) const { out.setFromUtf8(encodingIdToName(m_encodingMode)); }

void _clsEncode::put_EncodingMode(const char* name) {
    int escapeStyle;
    bool escapeUpper;
    const int mode = parseEncodingName(name, escapeStyle, escapeUpper);
    m_isModeKnown = mode != kEncodingNone || Spelling(name).isEmpty();
    if (mode == kEncodingNone) return;
    m_encodingMode = mode;
    m_escapeStyle = escapeStyle;
    m_escapeUpper = escapeUpper;
}

bool _clsEncode::isEncodingModeKnown(LogBase& log) const { return m_isModeKnown || failWithUnknownEncoding(log); }

int _clsEncode::parseEncodingName(const char* name) { return binaryEncodingFromName(name); }

int _clsEncode::parseEncodingName(const char* name, int& escapeStyle, bool& upperCaseEscapes) {
    return binaryEncodingFromName(name, escapeStyle, upperCaseEscapes);
}

const char* _clsEncode::encodingIdToName(int id) { return binaryEncodingName(id); }

void _clsEncode::logEncodingMode(LogBase& log) const { log.LogData("EncodingMode", encodingIdToName(m_encodingMode)); }

// ---- Bytes ----

bool _clsEncode::encodeBinary(const DataBuffer& bytes, XString& out, bool append, LogBase& log) const {
    if (!isEncodingModeKnown(log)) return false;
    if (!append || m_encodingMode == kEncodingJson || m_encodingMode == kEncodingDecList) out.clear();
    const unsigned char* data = bytes.getData2();
    const unsigned int n = bytes.getSize();
    switch (m_encodingMode) {
        case kEncodingUu: {
            StringBuffer text;
            Uu::uu_encode(bytes, m_uuMode.getString(), m_uuFilename.getAnsi(), text);
            return out.appendAnsi(text.getString());
        }
        case kEncodingQ:
            return ContentCoding().qEncodeData2(data, n, m_qbCharset.getUtf8(), out.getUtf8Sb_rw());
        case kEncodingB:
            return ContentCoding::bEncodeData2(data, n, m_qbCharset.getUtf8(), out.getUtf8Sb_rw());
        default:
            return binaryToText(m_encodingMode, data, n, out.getUtf8Sb_rw());
    }
}

// Carriage returns that an XML document wrote as character references, all in one of these ways.
static bool dropCarriageReturnEntities(StringBuffer& text) {
    return text.replaceAllOccurances("&#xd;", "") || text.replaceAllOccurances("&#13;", "") ||
           text.replaceAllOccurances("&#xD;", "");
}

bool _clsEncode::decodeBinary(const XString& text, DataBuffer& out, bool append, LogBase& log) {
    if (m_encodingMode == kEncodingUu) {
        if (!append) out.clear();
        return decodeUu(text, out, log);
    }
    if (m_encodingMode == kEncodingAnsi) return decodeBinary(m_encodingMode, text.getAnsiSb(), out, append, log);
    const StringBuffer& encoded = text.getUtf8Sb();
    const bool isBase64 = m_encodingMode == kEncodingBase64 || m_encodingMode == kEncodingBase64Mime;
    const bool mayHaveEntities = isBase64 && memchr(encoded.getString(), '&', encoded.getSize());
    if (mayHaveEntities && encoded.containsSubstring("&#")) {
        StringBuffer copy(encoded);
        dropCarriageReturnEntities(copy);
        return decodeBinary(m_encodingMode, copy, out, append, log);
    }
    return decodeBinary(m_encodingMode, encoded, out, append, log);
}

// Whether these bytes are all that the digits mean. Foreign characters don't count. Of a URL-safe text, "base64" passes
// over "-" and "_", and what it leaves isn't cut off for that.
static bool isWholeBase64(const StringBuffer& text, unsigned int numBytes, bool isUrlSafe) {
    const char* const start = text.getString();
    const char* end = start + text.getSize();
    while (end > start && (end[-1] == '=' || static_cast<unsigned char>(end[-1]) <= ' ')) --end;
    if ((end - start) % 4 != 1 && (end - start) * 3LL / 4 == numBytes) return true;
    const auto isDigit = [](char c) { return isalnum(static_cast<unsigned char>(c)) || c == '+' || c == '/'; };
    const auto isUrlDigit = [](char c) { return c == '-' || c == '_'; };
    const int64_t digits = std::count_if(start, end, isDigit), all = digits + std::count_if(start, end, isUrlDigit);
    const int64_t read = isUrlSafe ? all : digits;
    return (read % 4 != 1 || all % 4 != 1) && read * 3 / 4 == numBytes;
}

bool _clsEncode::decodeExactly(const XString& text, DataBuffer& out, LogBase& log) {
    if (!decodeBinary(text, out, false, log)) return false;
    if (!isBase64Encoding(m_encodingMode)) return true;
    const bool isUrlSafe = m_encodingMode == kEncodingBase64Url || m_encodingMode == kEncodingModBase64;
    StringBuffer cleaned;
    if (text.containsSubstringUtf8("&#")) {
        cleaned.setString(text.getUtf8());
        dropCarriageReturnEntities(cleaned);
    }
    if (isWholeBase64(cleaned.getSize() ? cleaned : text.getUtf8Sb(), out.getSize(), isUrlSafe)) return true;
    out.clear();
    return failWith(log, "The base64 is cut off, or goes on behind its end.");
}

bool _clsEncode::decodeData(const XString& text, DataBuffer& out, LogBase& log) {
    const StringBuffer& given = text.getUtf8Sb();
    const bool isUrlSafe = m_encodingMode == kEncodingBase64 && (given.containsChar('-') || given.containsChar('_'));
    return isUrlSafe ? _clsEncode(XString("base64url")).decodeExactly(text, out, log) : decodeExactly(text, out, log);
}

bool _clsEncode::decodeKey(const XString& text, const XString& encoding, DataBuffer& out, LogBase& log) {
    out.clear();
    if (text.isEmpty()) return true;
    return (parseEncodingName(encoding.getUtf8()) ? _clsEncode(encoding).decodeExactly(text, out, log)
                                                  : out.appendEncoded(text.getUtf8(), encoding.getUtf8(), log)) &&
           !out.empty();
}

bool _clsEncode::decodeUu(const XString& text, DataBuffer& out, LogBase& log) {
    if (text.isEmpty()) return true;
    StringBuffer mode, filename;
    if (!Uu::uu_decode2aa(text.getAnsi(), out, mode, filename))
        return failWith(log, "Uuencoded data starts with a line such as \"begin 644 file.dat\", and there is none.");
    m_uuMode.setString(mode);
    m_uuFilename.setFromAnsi(filename.getString());
    return true;
}

static bool canDecode(int id) {
    return id > kEncodingNone && id <= kEncodingAscii85 && id != kEncodingUu && id != 5 && id != 9;
}

bool _clsEncode::decodeBinary(int id, const StringBuffer& text, DataBuffer& out, bool append, LogBase& log) {
    if (!canDecode(id)) {
        log.LogData("encoding", encodingIdToName(id));
        return failWith(log, "This encoding can be written, but not decoded.");
    }
    if (!append) out.clear();
    if (id == kEncodingBase64 || id == kEncodingBase64Mime)
        return base64ToBinary(text.getString(), text.getSize(), out);
    return textToBinary(id, text.getString(), out, log);
}

// ---- Text ----

// Each 16-bit unit on its own, so a character beyond the Basic Multilingual Plane gives two escapes.
void _clsEncode::appendEscaped(const XString& text, StringBuffer& out) const {
    using Write = void (*)(unsigned int unit, char* digits);
    constexpr Write writeDecimal = [](unsigned int unit, char* digits) { zv_uint32_to_str(unit, digits); };
    static constexpr struct {
        const char *open, *close;
        Write lower, upper;
    } styles[] = {
        {"\\u", "", zv_04x, zv_04X}, {"\\u{", "}", zv_04x, zv_04X},           {"u+", "", zv_04x, zv_04X},
        {"&#x", ";", zv_x, zv_X},    {"&#", ";", writeDecimal, writeDecimal}, {"<", ">", zv_04x, zv_04X},
    };
    const auto& style = styles[m_escapeStyle];

    DataBuffer units;
    text.getUtf16_xe(false, units);
    for (unsigned int i = 0; i + 1 < units.getSize(); i += 2) {
        const unsigned int unit = zvGetUnaligned16(zvIsLittleEndian(), units.getDataAt2(i));
        const bool isPlain = (unit >= ' ' && unit <= 0x7F) || unit == '\t' || unit == '\n' || unit == '\r';
        if (isPlain && m_encodingMode == kEncodingUnicodeEscape) {
            out.appendChar(static_cast<char>(unit));
            continue;
        }
        char digits[12];
        (m_escapeUpper ? style.upper : style.lower)(unit, digits);
        out.append3(style.open, digits, style.close);
    }
}

bool _clsEncode::encodeString(const XString& text, const char* charset, bool append, XString& out, LogBase& log) {
    if (!isEncodingModeKnown(log)) return false;
    if (m_encodingMode == kEncodingUnicodeEscape || m_encodingMode == kEncodingUnicodeEscapeAll) {
        StringBuffer escaped;
        escaped.setSecureBuf(text.getSecureX());
        appendEscaped(text, escaped);
        if (!append) out.clear();
        return out.appendSbUtf8(escaped);
    }
    DataBuffer bytes;
    bytes.m_secure = text.getSecureX();
    if (!textForFile(text, charset, false, bytes, &log)) return false;
    _zvCharset named;
    named.setByName(charset);
    if (*named.getName()) m_qbCharset.setFromUtf8(named.getName());
    return encodeBinary(bytes, out, append, log);
}

bool _clsEncode::decodeString(const XString& text, const char* charset, bool append, XString& out, LogBase& log) {
    DataBuffer bytes;
    bytes.m_secure = text.getSecureX() || out.getSecureX();
    if (!decodeBinary(text, bytes, false, log)) return false;
    if (!append) out.clear();
    return bytes.empty() || out.appendFromEncodingDb(bytes, charset && *charset ? charset : "utf-8", &log);
}
