#include "html/HtmlCharacters.h"

#include <cstdint>
#include <initializer_list>

#include "core/strings/chars/HexDigit.h"
#include "core/strings/chars/HtmlEntities.h"
#include "core/strings/chars/Utf8Char.h"
#include "core/strings/chars/Windows1252.h"
#include "xml/XmlText.h"

namespace {

constexpr uint32_t kLastCharacter = 0x10FFFF, kReplacement = 0xFFFD;

bool isLeadingHalf(uint32_t c) { return c >> 10 == 0xD800 >> 10; }
bool isTrailingHalf(uint32_t c) { return c >> 10 == 0xDC00 >> 10; }
bool isHalf(uint32_t c) { return isLeadingHalf(c) || isTrailingHalf(c); }
uint32_t joinHalves(uint32_t leading, uint32_t trailing) {
    return 0x10000 + ((leading & 0x3FF) << 10 | (trailing & 0x3FF));
}

bool isXmlCharacter(uint32_t c) {
    if (c < ' ') return isXmlSpace(static_cast<char>(c));
    return !isHalf(c) && c != 0xFFFE && c != 0xFFFF && c <= kLastCharacter;
}

}  // namespace

// ---- What XML allows ----

bool isXmlText(const char* p, size_t size) {
    for (const char* const end = p + size; p != end;) {
        if (static_cast<signed char>(*p) >= ' ')
            ++p;
        else if (!isXmlCharacter(nextUtf8Char(p, end)))
            return false;
    }
    return true;
}

bool appendAsXmlText(const char* p, size_t size, StringBuffer& out) {
    for (const char* const end = p + size; p != end;) {
        uint32_t c = nextUtf8Char(p, end);
        if (const char* behind = p; isLeadingHalf(c) && p != end) {
            const uint32_t trailing = nextUtf8Char(behind, end);
            if (isTrailingHalf(trailing)) {
                c = joinHalves(c, trailing);
                p = behind;
            }
        }
        if (c == kNoUtf8Char || isHalf(c)) c = kReplacement;
        if (isXmlCharacter(c) && !appendUtf8Char(out, c)) return false;
    }
    return true;
}

// A colon stands between a prefix and a name. Any other makes parsers that know namespaces refuse the whole document.
static void mendColons(StringBuffer& name) {
    char* const begin = name.pCharAt(0);
    bool hasPrefix = false;
    for (char* p = begin; *p; ++p) {
        if (*p != ':') continue;
        if (hasPrefix || p == begin || !p[1] || needsXmlNamePrefix(p[1]))
            *p = '_';
        else
            hasPrefix = true;
    }
}

bool makeXmlName(const char* p, size_t size, StringBuffer& out) {
    out.weakClear();
    for (const char* const end = p + size; p != end;) {
        if (static_cast<unsigned char>(*p) >= 0x80) {
            const uint32_t c = nextUtf8Char(p, end);
            if (isXmlNameCharacter(c, out.getSize() == 0)) appendUtf8Char(out, c);
            continue;
        }
        const char c = *p++;
        if (!isXmlNameByte(c)) continue;
        if (out.getSize() == 0 && needsXmlNamePrefix(c)) out.appendChar('A');
        out.appendChar(c >= 'A' && c <= 'Z' ? static_cast<char>(c | 0x20) : c);
    }
    if (out.containsChar(':')) mendColons(out);
    return !out.isIncomplete();
}

// ---- References. A reader gets the place of the "&", and answers where the reference ends, or null ----

static const char* readNumber(const char* p, bool ofText, uint32_t& value) {
    if (p[0] != '&' || p[1] != '#') return nullptr;
    const bool isHex = p[2] == 'x' || (p[2] == 'X' && !ofText);
    value = 0;
    for (p += isHex ? 3 : 2;; ++p) {
        const int digit = hexDigitValue(*p);
        if (digit < 0 || (!isHex && digit > 9)) break;
        value = value * (isHex ? 16 : 10) + static_cast<uint32_t>(digit);
        if (value > kLastCharacter) return nullptr;
    }
    return value == 0 ? nullptr : *p == ';' ? p + 1 : ofText ? p : nullptr;
}

static const char* readNumbered(const char* p, bool ofText, uint32_t& c) {
    p = readNumber(p, ofText, c);
    if (!p || !isHalf(c)) return p;
    uint32_t trailing = 0;
    p = readNumber(p, ofText, trailing);
    if (!p || !isLeadingHalf(c) || !isTrailingHalf(trailing)) return nullptr;
    c = joinHalves(c, trailing);
    return p;
}

static bool hasName(const char* p, const char* name) { return p[1] == *name && !strncmp(p + 1, name, strlen(name)); }

static int byteInText(const char* p) {
    if (hasName(p, "Aelig;")) return htmlEntityByte("AElig;");
    if (hasName(p, "aElig;")) return htmlEntityByte("aelig;");
    return hasName(p, "nbsp;") ? -1 : htmlEntityByte(p + 1);
}

static const char* readReference(const char* p, const char* end, HtmlReferences::Set set, uint32_t& c) {
    if (p[1] == '#') {
        if (set == HtmlReferences::kXmlNames || !(p = readNumbered(p, set == HtmlReferences::kOfText, c)))
            return nullptr;
        if (c >= 0x80 && c < 0xA0) c = windows1252ToUnicode(static_cast<unsigned char>(c));  // what writers mean
        return p;
    }
    if (set == HtmlReferences::kXmlNames || set == HtmlReferences::kOfAttribute)
        return xmlReference(p, end, XmlReferences::kNamed, c);
    c = otherHtmlEntity(p + 1);
    if (!c) {
        const int byte = set == HtmlReferences::kAll ? htmlEntityByte(p + 1) : byteInText(p);
        if (byte < 0) return nullptr;
        c = windows1252ToUnicode(static_cast<unsigned char>(byte));
    }
    return strchr(p, ';') + 1;
}

bool HtmlReferences::decode(const char* p, size_t size, StringBuffer& out) const {
    static constexpr char kNbsp[] = "nbsp;";
    for (const char* const end = p + size; p < end;) {
        const auto* const found = static_cast<const char*>(memchr(p, '&', static_cast<size_t>(end - p)));
        out.appendN(p, static_cast<unsigned int>((found ? found : end) - p));
        if (!found) break;
        uint32_t c = 0;
        if (nbsp && hasName(found, kNbsp)) {
            out.append(nbsp);
            p = found + sizeof kNbsp;
        } else if (!(p = readReference(found, end, set, c))) {
            out.appendChar('&');
            p = found + 1;
        } else if (c == '&') {
            out.appendChar(ampersand);
        } else if (isXmlCharacter(c)) {
            appendUtf8Char(out, c);
        }
    }
    return !out.isIncomplete();
}
