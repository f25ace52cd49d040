#pragma once

#include "core/strings/StringBuffer.h"

// Appends a code point in UTF-8; surrogate values too, as three bytes.
inline bool appendUtf8Char(StringBuffer& out, unsigned int c) {
    if (c < 0x80) return out.appendUChar(static_cast<unsigned char>(c));
    char bytes[4];
    unsigned int n = c < 0x800 ? 2 : c < 0x10000 ? 3 : 4;
    for (unsigned int i = n; --i > 0; c >>= 6) bytes[i] = static_cast<char>(0x80 | (c & 0x3F));
    bytes[0] = static_cast<char>(0xF00 >> n | c);
    return out.appendN(bytes, n);
}
