#include "core/strings/names/Spelling.h"

#include <cstring>

// The letter or digit as it counts, or 0. A plus isn't a mark: "1.2+" is no 1.2.
static char counted(char c) {
    if (c >= 'A' && c <= 'Z') return static_cast<char>(c + ('a' - 'A'));
    return strchr(" \t\r\n-_/.,:;#()", c) ? '\0' : c;
}

Spelling::Spelling(const char* name) {
    for (; name && *name; ++name) {
        if (const char c = counted(*name)) m_rest.appendChar(c);
    }
}

bool Spelling::take(const char* part) { return m_rest.replaceFirstOccurance(part, "", false); }

bool Spelling::is(const char* word) const {
    const char* rest = m_rest.getString();
    for (; *word; ++word) {
        const char c = counted(*word);
        if (c && c != *rest++) return false;
    }
    return !*rest;
}
