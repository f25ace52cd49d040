/*
 * Scans a text held in memory from left to right with a cursor. Skips move the cursor, captures
 * also append what they pass to a buffer of the caller, and seeks look for a string and leave the
 * cursor alone when it isn't there. Captures up to a delimiter end in captureTo, which copies as
 * far as an end pointer and moves there, so the delimiter itself is still to be read. The text is
 * walked as a C string, and its null is the end.
 */
#include "core/strings/parse/ParseEngine.h"

#include <cstring>

#include "core/buffers/DataBuffer.h"
#include "core/strings/chars/CStrings.h"
#include "core/strings/XString.h"

namespace {

bool isQuote(char c) { return c == '"' || c == '\''; }

// The first c, or the end.
const char* find(const char* p, char c) {
    const char* found = c ? strchr(p, c) : nullptr;
    return found ? found : p + strlen(p);
}

}  // namespace

ParseEngine::ParseEngine(const DataBuffer& data) { m_text.append(data); }

ParseEngine::ParseEngine(const char* path, bool& ok, LogBase* log) { ok = m_text.loadFromFile(XString(path), log); }

void ParseEngine::setString(const char* s) {
    // The cursor goes back only when the new text is in place; after a failure the old position
    // stands.
    if (m_text.setString(s)) m_cursor = 0;
}

void ParseEngine::setStringSb(const StringBuffer& sb) {
    if (m_text.setString(sb)) m_cursor = 0;
}

bool ParseEngine::peAppend(const char* s) { return s && m_text.append(s); }

bool ParseEngine::appendN(const char* p, unsigned int n) { return p && n && m_text.appendN(p, n); }

void ParseEngine::eliminateChar(char c) { m_text.eliminateChar(c, m_cursor); }

// ---- At the cursor ----

char ParseEngine::consumeOneChar() {
    char c = *current();
    if (c) advance(1);
    return c;
}

bool ParseEngine::captureChar(StringBuffer& out) {
    char c = consumeOneChar();
    return c && out.appendChar(c);
}

bool ParseEngine::captureInteger(int& value) {
    const char* p = current();
    const size_t digits = strspn(p, "0123456789");
    value = digits ? zvIntValue(p) : 0;
    advance(digits);
    return digits > 0;
}

bool ParseEngine::lookaheadForChar(char c, const char* stops) const {
    // The stops are tested first, so a c that is also a stop is never found. The cursor doesn't
    // move.
    for (const char* p = current(); *p && !(stops && strchr(stops, *p)); p++) {
        if (*p == c) return true;
    }
    return false;
}

// ---- Skips ----

void ParseEngine::skipChars(const char* set) {
    if (set) advance(strspn(current(), set));
}

// Without a set nothing stops the skip, and it goes to the end. captureToNext does the opposite
// there and takes nothing.
void ParseEngine::skipUntil(const char* set) { advance(strcspn(current(), set ? set : "")); }

void ParseEngine::skipUntilChar(char c) { advance(static_cast<size_t>(find(current(), c) - current())); }

int ParseEngine::skipUntilNotChar(char c) {
    const char set[] = {c, 0};
    size_t n = strspn(current(), set);
    advance(n);
    return static_cast<int>(n);
}

void ParseEngine::skipUntilNotChar4(char a, char b, char c, char d) {
    const char set[] = {a, b, c, d, 0};
    advance(strspn(current(), set));
}

bool ParseEngine::skipUntilChar2(char stop, char fail) {
    const char set[] = {stop, fail, 0};
    advance(strcspn(current(), set));
    // The end counts as success; only the fail character gives false.
    return *current() == stop || atEnd();
}

bool ParseEngine::skipUntilCloseParen() {
    const char* p = current();
    // Begins at depth 1, for a "(" that the cursor has passed already. In "a(b)c)d" it stops on
    // the second ")", without stepping over it.
    for (int depth = 1; *p; p++) {
        if (*p == '(') depth++;
        if (*p == ')' && --depth == 0) break;
    }
    advance(static_cast<size_t>(p - current()));
    return !atEnd();
}

// ---- Captures ----

void ParseEngine::captureTo(const char* end, StringBuffer& out) {
    const auto n = static_cast<unsigned int>(end - current());
    out.appendN(current(), n);
    advance(n);
}

void ParseEngine::captureToNextChar(char c, StringBuffer& out) { captureTo(find(current(), c), out); }

int ParseEngine::captureToNext(const char* set, StringBuffer& out) {
    if (!set || !*set) return 0;
    size_t n = strcspn(current(), set);
    captureTo(current() + n, out);
    return static_cast<int>(n);
}

void ParseEngine::captureToNextOf(const char* set, unsigned int n, StringBuffer& out) {
    char stops[8] = {};
    if (set) memcpy(stops, set, n);
    captureTo(current() + strcspn(current(), stops), out);
}

void ParseEngine::captureToNextSkipBackslash(const char* set, StringBuffer& out) {
    if (!set) set = "";
    const char* const begin = current();
    const char* p = begin + strcspn(begin, set);
    // Looks only at the one byte before the stop, and never before the cursor. With ";" as the
    // stop, a\;b;c gives a\;b, the backslash included.
    while (*p && p > begin && p[-1] == '\\') {
        p++;
        p += strcspn(p, set);
    }
    captureTo(p, out);
}

void ParseEngine::captureToNextUnescapedChar(char c, StringBuffer& out) {
    const char* p = current();
    while (*p && *p != c) {
        // Here a backslash takes the next byte with it, so two of them before c are a pair and c
        // ends the capture, unlike above. The test of p[1] keeps a last backslash from leading
        // past the null.
        if (*p == '\\' && p[1]) p++;
        p++;
    }
    captureTo(p, out);
}

void ParseEngine::captureToNextUnquotedChar(char c, StringBuffer& out) {
    char quote = 0;  // of the run that the walk is in
    for (const char* p = current(); *p; p++) {
        if (quote) {
            if (*p == quote) quote = 0;
        } else if (*p == c) {
            return captureTo(p, out);
        } else if (isQuote(*p)) {
            quote = *p;
        }
    }
    // No c stood outside quotes, perhaps because a quote was never closed, as in "it's;". Then the
    // first c counts, quoted or not.
    captureToNextChar(c, out);
}

void ParseEngine::captureToEndOfHtmlTag(char c, StringBuffer& out) {
    // Each of them means to read the text to its end.
    constexpr int kMostUnclosedTags = 100;
    // After a hundred walks to the end without a result, quotes are no longer heeded and the plain
    // search is used at once.
    if (m_unclosedTags == kMostUnclosedTags) return captureToNextChar(c, out);
    char quote = 0;
    const char* closed = nullptr;  // the byte after the last closing quote; a quote there opens nothing
    bool doubleByte = false;       // in such a run, a byte that looks like a quote is half a character
    for (const char* p = current(); *p; p++) {
        if (*p == '\x1B') {
            // ESC $ B switches ISO-2022-JP to two-byte characters, ESC ( B back to ASCII.
            if (!strncmp(p + 1, "$B", 2)) doubleByte = true;
            if (!strncmp(p + 1, "(B", 2)) doubleByte = false;
        } else if (!quote && *p == c) {
            return captureTo(p, out);
        } else if (!doubleByte && quote && *p == quote) {
            quote = 0;
            // In a="x""> the extra quote directly behind the run is ignored, so the tag still ends
            // at this ">".
            closed = p + 1;
        } else if (!doubleByte && !quote && isQuote(*p) && p != closed) {
            quote = *p;
        }
    }
    m_unclosedTags++;
    captureToNextChar(c, out);
}

// ---- Seeks ----

bool ParseEngine::seek(const char* s) {
    // Case doesn't count here; the cursor comes to stand on the match, not behind it.
    const char* found = stristr(current(), s);
    if (found) advance(static_cast<size_t>(found - current()));
    return found != nullptr;
}

bool ParseEngine::seekAndSkip(const char* s) {
    if (!seek(s)) return false;
    advance(strlen(s));
    return true;
}

bool ParseEngine::seekAndSkipExact(const char* s) {
    const char* found = s ? strstr(current(), s) : nullptr;
    if (!found) return false;
    advance(static_cast<size_t>(found - current()) + strlen(s));
    return true;
}

bool ParseEngine::seekAndCopy(const char* s, StringBuffer& out) {
    const char* found = stristr(current(), s);
    if (!found) return false;
    // Copies the match itself, too, as it is spelled in the text, and ends behind it.
    captureTo(found + strlen(s), out);
    return true;
}

bool ParseEngine::seekAndCopyToClosing(char open, char close, int depth, StringBuffer& out) {
    const char* p = current();
    // The depth counts the levels that are open already. With depth 1 and parentheses, "a(b)c)d"
    // gives "a(b)c)", the closing one included. If the text ends first, the rest is captured all
    // the same and the answer is false.
    while (depth != 0 && *p) {
        if (*p == close) {
            depth--;
        } else if (*p == open) {
            depth++;
        }
        p++;
    }
    captureTo(p, out);
    return depth == 0;
}
