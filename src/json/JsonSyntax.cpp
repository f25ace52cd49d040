/*
 * Judges JSON text before it reaches the parser, and brings it into UTF-8. The skip functions form
 * a small recogniser: each takes one element at p, and isStrictJson combines them in a loop
 * without recursion, with a string of closing brackets as its stack. isCutOffJson is far more
 * lenient and just counts brackets outside strings.
 */
#include "json/JsonSyntax.h"

#include <cstring>
#include <initializer_list>

#include "core/buffers/DataBuffer.h"
#include "core/strings/ConvertText.h"
#include "core/strings/StringBuffer.h"
#include "core/text/_zvUtf.h"
#include "core/text/CodePages.h"

// Each of these moves p behind what it has recognised.

static bool skipOneOf(const char*& p, const char* characters) {
    // The end needs its own test, because strchr also finds the terminating zero of `characters`.
    if (!*p || !strchr(characters, *p)) return false;
    ++p;
    return true;
}

static bool skipRun(const char*& p, const char* characters) {
    const size_t n = strspn(p, characters);
    p += n;
    return n > 0;
}

static void skipBlanks(const char*& p) { skipRun(p, " \t\r\n"); }

static bool skipMark(const char*& p, char mark) {
    skipBlanks(p);
    if (*p != mark) return false;
    ++p;
    return true;
}

static bool skipEscape(const char*& p) {
    if (*p++ != '\\') return false;
    if (skipOneOf(p, "\"\\/bfnrt")) return true;
    if (!skipOneOf(p, "u")) return false;
    for (int digit = 0; digit < 4; ++digit)
        if (!skipOneOf(p, "0123456789abcdefABCDEF")) return false;
    return true;
}

static bool skipString(const char*& p) {
    if (!skipMark(p, '"')) return false;
    while (*p != '"') {
        // This also stops at the terminating zero, so an unclosed string can't lead beyond the
        // text. Without the cast, bytes of UTF-8 from 0x80 on would be negative where char is
        // signed, and be refused.
        if (static_cast<unsigned char>(*p) < ' ') return false;
        if (*p != '\\')
            ++p;
        else if (!skipEscape(p))
            return false;
    }
    ++p;
    return true;
}

static bool skipNumber(const char*& p) {
    static const char kDigits[] = "0123456789";
    skipOneOf(p, "-");
    // A zero in front stands alone: of "012" just the "0" is taken, and the caller then fails at
    // the "12".
    if (!skipOneOf(p, "0") && !skipRun(p, kDigits)) return false;
    if (skipOneOf(p, ".") && !skipRun(p, kDigits)) return false;
    if (!skipOneOf(p, "eE")) return true;
    skipOneOf(p, "+-");
    return skipRun(p, kDigits);
}

static bool skipScalar(const char*& p) {
    for (const char* word : {"true", "false", "null"}) {
        if (strncmp(p, word, strlen(word)) != 0) continue;
        p += strlen(word);
        return true;
    }
    return *p == '"' ? skipString(p) : skipNumber(p);
}

bool isStrictJson(const char* p) {
    StringBuffer closers;  // of the objects and arrays that are open
    for (;;) {
        // Each turn reads one value, after its name and colon when the innermost open container is
        // an object. With {"a":[1]} the closers grow to "}" and then "}]", and both go after the
        // 1.
        if (closers.lastChar() == '}' && !(skipString(p) && skipMark(p, ':'))) return false;
        if (const char closer = skipMark(p, '{') ? '}' : skipMark(p, '[') ? ']' : '\0') {
            // An empty container ends here, before a name or value is demanded. After a comma one
            // is demanded, so "[1,]" fails.
            if (!skipMark(p, closer)) {
                if (!closers.appendChar(closer)) return false;
                continue;
            }
        } else if (!skipScalar(p)) {
            return false;
        }
        while (closers.getSize() > 0 && skipMark(p, closers.lastChar())) closers.shorten(1);
        skipBlanks(p);
        if (closers.getSize() == 0) return !*p;
        if (!skipMark(p, ',')) return false;
    }
}

bool jsonToUtf8(DataBuffer& text, LogBase& log) {
    const unsigned int size = text.getSize();
    if (size == 0 || unicodeToUtf8(text, log) || _zvUtf::isValidUtf8(text.getData2(), size, size)) return true;
    // The file that is saved is UTF-8, too: on the way by UTF-16 other bytes become letters.
    constexpr int kUtf16 = 1200;
    DataBuffer units;
    // The copy holds the same text, so it must be as secure as the original.
    units.m_secure = text.m_secure;
    convertText(kUtf8, kUtf16, text.getData2(), size, units, &log);
    text.clear();
    convertText(kUtf16, kUtf8, units.getData2(), units.getSize(), text, &log);
    return !units.isIncomplete() && !text.isIncomplete();
}

bool isCutOffJson(std::string_view text) {
    int depth = 0;
    for (size_t at = 0; at < text.size(); ++at) {
        const char c = text[at];
        if (c == '{' || c == '[') ++depth;
        if (c == '}' || c == ']') --depth;
        if (c != '"' || depth <= 0) continue;
        // A backslash takes the next character with it, so \" doesn't end the string. That step
        // may lead beyond the end, hence the >= below.
        for (++at; at < text.size() && text[at] != '"'; ++at) at += text[at] == '\\';
        if (at >= text.size()) return true;
    }
    return depth > 0;
}
