#pragma once

#include "core/strings/StringBuffer.h"
#include "core/text/_zvUtf.h"

// Appends a code point in UTF-8; surrogate values too, as three bytes.
inline bool appendUtf8Char(StringBuffer& out, unsigned int codePoint) {
    char utf8[6];
    unsigned int n = 0;
    return _zvUtf::oneUtf32ToUtf8(codePoint, utf8, n) && out.appendN(utf8, n);
}
