#include "core/codings/_zvUrlEncode.h"
#include "core/containers/_zvHashMap.h"
#include "core/strings/chars/HexDigit.h"
#include "core/strings/StringBuffer.h"
#include "core/text/_zvUtf.h"

namespace {

// The letter that stands for a control character behind a backslash; 0 when it has none.
char escapeLetter(char c) {
    switch (c) {
        case '\b':
            return 'b';
        case '\t':
            return 't';
        case '\n':
            return 'n';
        case '\f':
            return 'f';
        case '\r':
            return 'r';
        case '"':
        case '\\':
            return c;
        default:
            return 0;
    }
}

bool isControl(char c) { return static_cast<unsigned char>(c) < 0x20; }
bool needsEscape(char c) { return isControl(c) || c == '"' || c == '\\'; }

// Four hexadecimal digits; reading stops at what is none.
unsigned int readUnit(const char* p) {
    unsigned int value = 0;
    for (int i = 0; i < 4 && hexDigitValue(p[i]) >= 0; ++i) {
        value = value << 4 | static_cast<unsigned int>(hexDigitValue(p[i]));
    }
    return value;
}

bool isHighSurrogate(unsigned int unit) { return unit >= 0xD800 && unit < 0xDC00; }
bool isLowSurrogate(unsigned int unit) { return unit >= 0xDC00 && unit < 0xE000; }

// Reads the escape behind "\u" at p, and the next one too when the two are halves of one character.
const char* readUnicodeEscape(const char* p, const char* end, unsigned int& codePoint) {
    codePoint = readUnit(p);
    p += 4;
    if (!isHighSurrogate(codePoint) || end - p < 6 || p[0] != '\\' || p[1] != 'u') return p;
    unsigned int low = readUnit(p + 2);
    if (!isLowSurrogate(low)) return p;
    codePoint = 0x10000 + ((codePoint & 0x3FF) << 10 | (low & 0x3FF));
    return p + 6;
}

}  // namespace

// ---- JSON ----

bool StringBuffer::jsonEscape() {
    uint64_t extra = 0;
    for (unsigned int i = 0; i < m_length; ++i) {
        if (needsEscape(m_text[i])) extra += escapeLetter(m_text[i]) ? 1 : 5;
    }
    if (extra == 0) return true;

    StringBuffer out;
    if (!prepareRewrite(out, m_length + extra)) return false;
    const char* end = m_text + m_length;
    for (const char* p = m_text;; ++p) {
        const char* plain = p;
        while (p != end && !needsEscape(*p)) ++p;
        out.appendBytes(plain, p - plain);
        if (p == end) break;
        if (char letter = escapeLetter(*p)) {
            out.appendChar2('\\', letter);
        } else {
            out.append("\\u00");
            out.appendHex(static_cast<unsigned char>(*p), false, 2);
        }
    }
    takeSb(out);
    return true;
}

// An escape that JSON doesn't know is dropped, and so is one that is cut off, but for the digits of "\u".
bool StringBuffer::jsonDecode(const char* p, unsigned int n, StringBuffer& out) {
    if (!p || n == 0) return true;
    const char* end = p + n;
    while (const auto* escape = static_cast<const char*>(memchr(p, '\\', end - p))) {
        if (!out.appendBytes(p, escape - p)) return false;
        p = escape + 2;
        if (p > end) return true;
        bool ok = true;
        switch (escape[1]) {
            case '"':
            case '/':
            case '\\':
                ok = out.appendChar(escape[1]);
                break;
            case 'b':
                ok = out.appendChar('\b');
                break;
            case 'f':
                ok = out.appendChar('\f');
                break;
            case 'n':
                ok = out.appendChar('\n');
                break;
            case 'r':
                ok = out.appendChar('\r');
                break;
            case 't':
                ok = out.appendChar('\t');
                break;
            case 'u':
                if (end - p >= 4) {
                    unsigned int codePoint = 0;
                    char utf8[6];
                    unsigned int size = 0;
                    p = readUnicodeEscape(p, end, codePoint);
                    ok = _zvUtf::oneUtf32ToUtf8(codePoint, utf8, size) && out.appendBytes(utf8, size);
                }
                break;
            default:
                break;
        }
        if (!ok) return false;
    }
    if (!out.appendBytes(p, end - p)) return false;
    out.dropTrailingNulls();
    return true;
}

bool StringBuffer::appendJsonMember(bool comma, const char* name, const char* value) {
    StringBuffer escaped(value), escapedName(name);
    escaped.m_secure = m_secure;
    return escaped.jsonEscape() && escapedName.jsonEscape() && append(comma ? ",\"" : "\"") && append(escapedName) &&
           append("\":\"") && append(escaped) && appendChar('"');
}

// ---- URLs as request signers want them ----

bool StringBuffer::awsNormalizeUriUtf8() {
    return _zvUrlEncode::urlEncodeAllBut("-./_~", _zvUrlEncode::kKeepEscapes, *this);
}

bool StringBuffer::nonAwsNormalizePath() { return _zvUrlEncode::urlEncodeAllBut("!$%'()*+,-./:<=>@_~", 0, *this); }

bool StringBuffer::awsNormalizeQueryParams() { return _zvUrlEncode::urlEncodeAllBut("-./_~%&=?", 0, *this); }

bool StringBuffer::mwsNormalizeQueryParams() { return _zvUrlEncode::urlEncodeAllBut("-._~", 0, *this); }

bool StringBuffer::nonAwsNormalizeAllQueryParams() {
    return _zvUrlEncode::urlEncodeAllBut("!$%&'()-./:<=>?@_~", _zvUrlEncode::kSpaceAsPlus, *this);
}

bool StringBuffer::nonAwsNormalizeQueryParamValue() {
    constexpr int kOptions = _zvUrlEncode::kSpaceAsPlus | _zvUrlEncode::kKeepEscapes;
    return _zvUrlEncode::urlEncodeAllBut("$!'()-./:<>?@_~", kOptions, *this);
}

// ---- Templates ----

bool StringBuffer::variableSubstitute(_zvHashMap& vars, int mode) {
    constexpr int kUrlEncoded = 4;
    constexpr int kJsonEscaped = 22;
    StringBuffer out;
    out.m_secure = m_secure;
    StringBuffer name;
    StringBuffer value;
    value.m_secure = m_secure;
    const char* p = m_text;
    while (const char* start = strstr(p, "{$")) {
        const char* end = strchr(start, '}');
        if (!end) break;
        if (!out.appendBytes(p, start - p)) return false;
        p = end + 1;

        start += 2;
        if (end - start >= 2 && start[1] == '.') start += 2;
        name.weakClear();
        if (!name.appendBytes(start, end - start)) return false;
        if (!vars.hashLookupString(name.m_text, value)) continue;
        if (mode == kJsonEscaped && !value.jsonEscape()) return false;
        if (mode == kUrlEncoded) _zvUrlEncode::urlEncodeSb(value);
        if (!out.append(value)) return false;
    }
    if (p != m_text && out.appendBytes(p, m_text + m_length - p)) takeSb(out);
    return false;
}
