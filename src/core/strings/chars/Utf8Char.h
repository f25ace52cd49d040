#pragma once

#include <cstdint>

#include "core/strings/StringBuffer.h"
#include "core/text/_zvUtf.h"

// Appends a code point in UTF-8; U+FFFD for what is no character, such as half a surrogate pair.
inline bool appendUtf8Char(StringBuffer& out, unsigned int codePoint) {
    char utf8[6];
    unsigned int n = 0;
    return _zvUtf::oneUtf32ToUtf8(codePoint, utf8, n) && out.appendN(utf8, n);
}

// Moves behind one sequence, or one byte of an ill-formed one, which is no character.
inline constexpr uint32_t kNoUtf8Char = UINT32_MAX;
inline uint32_t nextUtf8Char(const char*& p, const char* end) {
    constexpr uint32_t kLeast[] = {0, 0x80, 0x800, 0x10000}, kLast = 0x10FFFF;
    const auto lead = static_cast<unsigned char>(*p++);
    if (lead < 0x80) return lead;
    const int more = lead >= 0xF0 ? 3 : lead >= 0xE0 ? 2 : 1;
    if (lead < 0xC0 || lead > 0xF4 || end - p < more) return kNoUtf8Char;
    uint32_t c = lead & (0x3Fu >> more);
    for (int i = 0; i < more; ++i) {
        if ((p[i] & 0xC0) != 0x80) return kNoUtf8Char;
        c = c << 6 | (p[i] & 0x3F);
    }
    if (c < kLeast[more] || c > kLast) return kNoUtf8Char;
    p += more;
    return c;
}
