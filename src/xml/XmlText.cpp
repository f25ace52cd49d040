#include "xml/XmlText.h"

#include <cstring>

#include "core/strings/chars/HexDigit.h"
#include "core/strings/chars/Utf8Char.h"

char* cleanXmlName(const char* p, size_t n, char* dst) {
    for (const char* end = p + n; p != end; ++p) {
        if (isXmlNameByte(*p)) *dst++ = *p;
    }
    return dst;
}

bool isXmlNameCharacter(uint32_t c, bool isFirst) {
    static constexpr uint32_t kAnywhere[][2] = {
        {0xC0, 0xD6},     {0xD8, 0xF6},     {0xF8, 0x2FF},    {0x370, 0x37D},   {0x37F, 0x1FFF},  {0x200C, 0x200D},
        {0x2070, 0x218F}, {0x2C00, 0x2FEF}, {0x3001, 0xD7FF}, {0xF900, 0xFDCF}, {0xFDF0, 0xFFFD}, {0x10000, 0xEFFFF}};
    for (const auto& range : kAnywhere)
        if (c >= range[0] && c <= range[1]) return true;
    return !isFirst && (c == 0xB7 || (c >= 0x300 && c <= 0x36F) || c == 0x203F || c == 0x2040);
}

bool replaceXmlName(const char* name, StringBuffer& out, char forBlank) {
    const char* end = name;
    while (static_cast<signed char>(*end) > 0 && isXmlNameByte(*end)) ++end;
    if (!*end && !needsXmlNamePrefix(*name)) return false;
    out.weakClear();
    end += strlen(end);
    for (const char* p = name; p != end;) {
        const char* const at = p;
        const uint32_t c = nextUtf8Char(p, end);
        if (c == ' ' && forBlank) out.appendChar(forBlank);
        if (c < 0x80 ? !isXmlNameByte(*at) : !isXmlNameCharacter(c, false)) continue;
        const bool mayBegin = c < 0x80 ? !needsXmlNamePrefix(*at) : isXmlNameCharacter(c, true);
        if (out.getSize() == 0 && !mayBegin) out.appendChar('A');
        out.appendN(at, static_cast<unsigned int>(p - at));
    }
    return !out.equals(name);
}

bool putBehindA(const char* name, StringBuffer& out) {
    return replaceXmlName(name, out) && out.getSize() == strlen(name) + 1;
}

void xmlToLower(char* p, size_t n) {
    for (char* end = p + n; p != end; ++p) {
        if (*p >= 'A' && *p <= 'Z') *p = static_cast<char>(*p + ('a' - 'A'));
    }
}

// ---- Escaping ----

static const char* entityFor(char c) { return c == '&' ? "&amp;" : c == '<' ? "&lt;" : c == '>' ? "&gt;" : nullptr; }

size_t xmlEscapedSize(const char* p, size_t n) {
    size_t size = n;
    for (const char* end = p + n; p != end; ++p) size += *p == '&' ? 4 : *p == '<' || *p == '>' ? 3 : 0;
    return size;
}

char* xmlEscape(const char* p, size_t n, char* dst) {
    for (const char* end = p + n; p != end; ++p) {
        const char* entity = entityFor(*p);
        if (!entity) {
            *dst++ = *p;
            continue;
        }
        size_t size = strlen(entity);
        memcpy(dst, entity, size);
        dst += size;
    }
    return dst;
}

// ---- Decoding ----

// Reads what follows "&#".
static const char* numericReference(const char* p, const char* end, uint32_t& codePoint) {
    constexpr uint32_t kLastCodePoint = 0x10FFFF;
    bool hex = p < end && *p == 'x';
    if (hex) ++p;
    const char* digits = p;
    uint32_t value = 0;
    for (; p < end; ++p) {
        int digit = hexDigitValue(*p);
        if (digit < 0 || (!hex && digit > 9)) break;
        value = value * (hex ? 16 : 10) + static_cast<uint32_t>(digit);
        if (value > kLastCodePoint) return nullptr;
    }
    bool isSurrogate = value >= 0xD800 && value < 0xE000;
    if (p == digits || p == end || *p != ';' || value == 0 || isSurrogate) return nullptr;
    codePoint = value;
    return p + 1;
}

template <size_t Size>
inline bool isAt(const char* p, const char* end, const char (&text)[Size]) {
    return end - p >= static_cast<ptrdiff_t>(Size - 1) && memcmp(p, text, Size - 1) == 0;
}

const char* xmlReference(const char* p, const char* end, XmlReferences which, uint32_t& codePoint) {
    if (end - p > 2 && p[1] == '#')
        return which == XmlReferences::kAll ? numericReference(p + 2, end, codePoint) : nullptr;
    const auto found = [&](char character, int size) {
        codePoint = static_cast<unsigned char>(character);
        return p + size;
    };
    if (isAt(p, end, "&amp;")) return found('&', 5);
    if (isAt(p, end, "&lt;")) return found('<', 4);
    if (isAt(p, end, "&gt;")) return found('>', 4);
    if (isAt(p, end, "&quot;")) return found('"', 6);
    if (isAt(p, end, "&apos;")) return found('\'', 6);
    return nullptr;
}

// A reference is never shorter than its character, so a text can be decoded in place.
char* xmlDecode(const char* p, size_t n, XmlReferences which, char* dst) {
    const char* end = p + n;
    while (p != end) {
        const char* reference = static_cast<const char*>(memchr(p, '&', static_cast<size_t>(end - p)));
        size_t plain = static_cast<size_t>((reference ? reference : end) - p);
        memmove(dst, p, plain);
        dst += plain;
        if (!reference) break;
        uint32_t codePoint = 0;
        p = xmlReference(reference, end, which, codePoint);
        if (p) {
            unsigned int size = 0;
            _zvUtf::oneUtf32ToUtf8(codePoint, dst, size);
            dst += size;
        } else {
            *dst++ = '&';
            p = reference + 1;
        }
    }
    return dst;
}
