#pragma once

#include <cstddef>
#include <cstdint>

class StringBuffer;

// Bytes and texts as the XML tree takes them. Destinations have room for the whole result; the functions that write
// answer where it ends.

inline bool isXmlSpace(char c) { return c == ' ' || c == '\n' || c == '\r' || c == '\t'; }

// The bytes that may stand in a tag or an attribute name; new names lose all others.
struct XmlNameBytes {
    bool legal[256] = {};
    constexpr XmlNameBytes() {
        for (int c = 0; c < 256; ++c) {
            legal[c] = c >= 0x80 || (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= ':') ||
                       c == '_' || c == '-' || c == '.';
        }
    }
};
inline constexpr XmlNameBytes kXmlNameBytes;
inline bool isXmlNameByte(char c) { return kXmlNameBytes.legal[static_cast<unsigned char>(c)]; }
char* cleanXmlName(const char* p, size_t n, char* dst);  // dst may be p
// Attribute names don't begin with these.
inline bool needsXmlNamePrefix(char c) { return (c >= '0' && c <= '9') || c == '-' || c == '.'; }
// Whether a character beyond ASCII may stand in a name, or begin one.
bool isXmlNameCharacter(uint32_t c, bool isFirst);
// What a name becomes when other programs shall read it: without the characters that no name may have (or with another
// one for each blank), and behind an "A" if it couldn't begin so. Leaves one that they read as it is, and then answers
// false.
bool replaceXmlName(const char* name, StringBuffer& out, char forBlank = 0);
// The same for a name that lacks nothing but the "A"; false for all others.
bool putBehindA(const char* name, StringBuffer& out);

void xmlToLower(char* p, size_t n);  // ASCII letters only: the text is UTF-8

// "&", "<" and ">" as references.
size_t xmlEscapedSize(const char* p, size_t n);
char* xmlEscape(const char* p, size_t n, char* dst);

enum class XmlReferences { kNamed, kAll };
// The five named references by their characters, and numeric ones too when it's all; others stay. dst may be p.
char* xmlDecode(const char* p, size_t n, XmlReferences which, char* dst);
// Reads the reference that begins at p. Answers its end, or null when it stands for no character.
const char* xmlReference(const char* p, const char* end, XmlReferences which, uint32_t& codePoint);
