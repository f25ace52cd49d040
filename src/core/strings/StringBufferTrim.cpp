/*
 * Trims, filters, recases and tests text byte by byte, and rewrites line ends, indents and
 * environment variables. Trimming and filtering work inside the buffer: their helpers get the text
 * and a reference to its length, and keep a zero byte at the end. toCRLF, indent and envReplace
 * build a second buffer and put it in place with takeSb once it is complete, so the old text can
 * be read all the while. Callers must mind the results: some methods return the bytes removed,
 * others a length.
 */
#include "core/platform/Psdk.h"
#include "core/strings/chars/CStrings.h"
#include "core/strings/StringBuffer.h"

namespace {

bool isBlank(char c) { return c == ' ' || c == '\t'; }
bool isSpace(char c) { return c == ' ' || c == '\t' || c == '\n' || c == '\r'; }
bool isLineEnd(char c) { return c == '\n' || c == '\r'; }
bool isOrnament(char c) { return c == '-' || c == '@' || c == '\'' || c == '/' || c == '"' || c == '*'; }

// Shortens the text by the bytes at its end that `drop` accepts; the result is their number.
template <class Drop>
unsigned int trimEnd(char* text, unsigned int& length, Drop drop) {
    unsigned int end = length;
    while (end != 0 && drop(text[end - 1])) --end;
    unsigned int removed = length - end;
    length = end;
    // Written even when nothing was removed, so the text needs a writable byte behind its end.
    text[end] = 0;
    return removed;
}

template <class Drop>
unsigned int trimBothEnds(char* text, unsigned int& length, Drop drop) {
    // The end goes first: a text that is dropped whole is then already empty, and less is left to
    // move.
    unsigned int removed = trimEnd(text, length, drop);
    unsigned int start = 0;
    while (start != length && drop(text[start])) ++start;
    if (start == 0) return removed;
    length -= start;
    // The ranges overlap, hence memmove, and the extra byte is the terminating zero. For two
    // blanks, ab and one blank, this moves 3 bytes and the result is 1 + 2 = 3.
    memmove(text, text + start, length + 1);
    return removed + start;
}

// Removes the bytes from `start` on that `keep` refuses; the result is their number.
template <class Keep>
unsigned int filter(char* text, unsigned int& length, Keep keep, unsigned int start = 0) {
    unsigned int to = start;
    // `keep` sees each byte once and in order, so it may carry state from one to the next, as in
    // unescape. No unread byte is overwritten, since `to` never gets ahead of `from`.
    for (unsigned int from = start; from < length; ++from) {
        const char c = text[from];
        text[to] = c;
        if (keep(c)) ++to;
    }
    // Also catches a `start` behind the end, for which length - to would wrap round.
    if (to >= length) return 0;
    unsigned int removed = length - to;
    length = to;
    text[to] = 0;
    return removed;
}

bool isDigit(char c) { return c >= '0' && c <= '9'; }
bool isAsciiLetter(char c) { return (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z'); }

// Works on single bytes: A to Z, and C0 to DF, which lie 20 hex below E0 to FF, so C4 becomes E4.
// The unsigned copy is needed because such bytes are negative where char is signed.
char lowered(char c) {
    auto u = static_cast<unsigned char>(c);
    bool isUpper = (u >= 'A' && u <= 'Z') || (u >= 0xC0 && u <= 0xDF);
    return static_cast<char>(isUpper ? u + 0x20 : u);
}

char raised(char c) {
    auto u = static_cast<unsigned char>(c);
    bool isLower = (u >= 'a' && u <= 'z') || u >= 0xE0;
    return static_cast<char>(isLower ? u - 0x20 : u);
}

}  // namespace

// ---- Trimming ----

unsigned int StringBuffer::trim() { return trimBothEnds(m_text, m_length, isBlank); }

unsigned int StringBuffer::trim2() { return trimBothEnds(m_text, m_length, isSpace); }

// White space is not in this set and stops it, so * a * keeps the blanks around a.
unsigned int StringBuffer::trim3() { return trimBothEnds(m_text, m_length, isOrnament); }

unsigned int StringBuffer::trimRight2() { return trimEnd(m_text, m_length, isSpace); }

unsigned int StringBuffer::trimTrailingCRLFs() { return trimEnd(m_text, m_length, isLineEnd); }

unsigned int StringBuffer::trimInsideSpaces() {
    bool afterSpace = false;
    // All white space becomes a blank first, so a run of blank, tab and line feed shrinks to one
    // blank. A run at either end keeps one too. Bytes that were merely turned into blanks are not
    // in the result.
    for (unsigned int i = 0; i < m_length; ++i) {
        if (isSpace(m_text[i])) m_text[i] = ' ';
    }
    return filter(m_text, m_length, [&afterSpace](char c) {
        bool keep = c != ' ' || !afterSpace;
        afterSpace = c == ' ';
        return keep;
    });
}

// ---- Case ----

void StringBuffer::toLowerCase() {
    // Ends at the first zero byte, even when m_length goes further.
    for (char* p = m_text; *p; ++p) *p = lowered(*p);
}

void StringBuffer::toUpperCase() {
    for (char* p = m_text; *p; ++p) *p = raised(*p);
}

// For empty text this rewrites the terminating zero with itself.
void StringBuffer::toLowerFirstChar() { m_text[0] = lowered(m_text[0]); }

void StringBuffer::toProperCase() {
    // A blank to begin with, so the first letter is raised too. Other letters are not lowered:
    // jean-luc mcCOY becomes Jean-Luc McCOY.
    char before = ' ';
    for (char* p = m_text; *p; ++p) {
        if (before == ' ' || before == '\t' || before == '\n' || before == '-') *p = raised(*p);
        before = *p;
    }
}

bool StringBuffer::isAllCaps() const { return !containsCharInRange('a', 'z'); }

// ---- English plural forms ----

void StringBuffer::pluralize() {
    if (m_length == 0) return;
    char last = lastChar();
    char before = m_length > 1 ? m_text[m_length - 2] : '\0';
    if (last == 's') return;
    // The first rule that fits wins: box gives boxes, city cities but day days, leaf leaves and
    // knife knives.
    if (last == 'x' || last == 'z' || (last == 'h' && (before == 'c' || before == 's'))) {
        append("es");
    } else if (last == 'y' && before != 0 && !strchr("aeiou", before)) {
        shorten(1);
        append("ies");
    } else if (last == 'f') {
        shorten(1);
        append("ves");
    } else if (last == 'e' && before == 'f') {
        shorten(2);
        append("ves");
    } else {
        appendChar('s');
    }
}

void StringBuffer::unpluralize() {
    if (lastChar() != 's') return;
    char before = m_length > 1 ? m_text[m_length - 2] : '\0';
    // Leaves words such as gas, bus and 1990s alone.
    if (isDigit(before) || before == 'a' || before == 'i' || before == 'o' || before == 'u') return;
    // Behind this point there are at least four bytes, which the read at m_length - 4 below needs.
    if (m_length < 4) {
        shorten(1);
        return;
    }
    bool endsInEs = before == 'e';
    char stem = m_text[m_length - 3];  // the letter before the last two
    char stemBefore = m_length > 4 ? m_text[m_length - 4] : '\0';
    unsigned int drop = 1;
    const char* ending = "";
    switch (stem) {
        case 'a':
            if (before == 's' || equalsIgnoreCase("always")) return;
            break;
        case 'e':
        case 'u':
            if (before == 's') return;
            break;
        case 'o':
            // Both boss and shoes stay as they are.
            if (before == 's' || endsInEs) return;
            break;
        case 'h':
        case 'x':
            if (endsInEs) drop = 2;
            break;
        case 'i':
            if (before == 's') return;
            if (endsInEs) {
                // From cities, ies goes and y comes: city.
                drop = 3;
                ending = "y";
            }
            break;
        case 'v':
            // leaves becomes leaf and wolves wolf, but gloves has an o before the v and just loses
            // its s.
            if (endsInEs && !(stemBefore != 0 && strchr("eio", stemBefore))) {
                drop = 3;
                ending = "f";
            }
            break;
        case 'z':
            // waltzes becomes waltz, while the i in sizes saves the e: size.
            if (endsInEs && m_text[m_length - 4] != 'i') drop = 2;
            break;
        default:
            break;
    }
    shorten(drop);
    append(ending);
}

// ---- Filters ----

unsigned int StringBuffer::removeCharOccurances(char c) {
    return filter(m_text, m_length, [c](char b) { return b != c; });
}

void StringBuffer::eliminateChar(char c, unsigned int start) {
    filter(
        m_text, m_length, [c](char b) { return b != c; }, start);
}

unsigned int StringBuffer::removeCtrl() {
    // Without the cast, bytes from 80 hex up would be negative where char is signed, and be
    // removed too.
    return filter(m_text, m_length,
                  [](char c) { return static_cast<unsigned char>(c) >= 0x20 || c == '\t' || c == '\n' || c == '\r'; });
}

unsigned int StringBuffer::removeFws() {
    filter(m_text, m_length, [](char c) { return !isSpace(c); });
    // The length that is left, not the number removed.
    return m_length;
}

void StringBuffer::drop8bitChars() {
    filter(m_text, m_length, [](char c) { return static_cast<unsigned char>(c) < 0x80; });
}

void StringBuffer::dropNonNumeric() {
    // Signs and points go as well: -1.5 becomes 15.
    filter(m_text, m_length, [](char c) { return isDigit(c) || c == ' '; });
}

void StringBuffer::replaceNullsWithSpaces() { replaceCharAnsi('\0', ' '); }

unsigned int StringBuffer::removeInvalidXmlTagChars() {
    // Bytes from 80 hex up stay, so UTF-8 letters are kept whole.
    filter(m_text, m_length, [](char c) {
        return isAsciiLetter(c) || isDigit(c) || static_cast<unsigned char>(c) >= 0x80 || c == '!' || c == '-' ||
               c == '.' || c == ':' || c == '_';
    });
    return m_length;
}

unsigned int StringBuffer::removeInvalidFilenameChars() {
    unsigned int length = m_length;
    filter(m_text, m_length, [](char c) { return c != '<' && c != '>' && c != '?' && c != '|' && c != '*'; });
    replaceCharAnsi('\\', '/');
    // The length from before the removal.
    return length;
}

unsigned int StringBuffer::toAlphaNumUsAscii() {
    for (unsigned int i = 0; i < m_length; ++i) {
        char c = m_text[i];
        if (isAsciiLetter(c) || isDigit(c)) continue;
        // Clears the top bit, so C1 becomes A; what is no letter or digit even then turns into 0.
        // The length stays the same.
        char without8th = static_cast<char>(c & 0x7F);
        m_text[i] = isAsciiLetter(without8th) || isDigit(without8th) ? without8th : '0';
    }
    return m_length;
}

void StringBuffer::stripDirectory() {
    // Both kinds of slash count. Without one `start` reaches 0 and nothing is removed; with one at
    // the very end nothing is left.
    unsigned int start = m_length;
    while (start != 0 && m_text[start - 1] != '/' && m_text[start - 1] != '\\') --start;
    removeChunk(0, start);
}

void StringBuffer::unescape() {
    bool escaped = false;
    filter(m_text, m_length, [&escaped](char c) {
        // A backslash is dropped unless another one has just escaped it, so two become one.
        // Backslash n becomes n, not a line feed.
        escaped = c == '\\' && !escaped;
        return !escaped;
    });
}

unsigned int StringBuffer::countLoneLineEnds() const {
    const char* const end = m_text + m_length;
    auto next = [end](const char* p, char c) { return static_cast<const char*>(memchr(p, c, end - p)); };
    unsigned int lone = 0;
    // A line feed at the very start has no byte before it to look at.
    for (const char* p = m_text; (p = next(p, '\n')); ++p) lone += p == m_text || p[-1] != '\r';
    // At the last byte p[1] is the terminating zero, so a CR there counts as lone.
    for (const char* p = m_text; (p = next(p, '\r')); ++p) lone += p[1] != '\n';
    return lone;
}

unsigned int StringBuffer::toCRLF() {
    const unsigned int lone = countLoneLineEnds();
    if (lone == 0) return 0;

    const char* const end = m_text + m_length;
    StringBuffer out;
    // Each lone line end grows by one byte, and the sum is made in 64 bits as it may not fit 32.
    // On failure the text stays and the result is 0.
    if (!prepareRewrite(out, uint64_t{m_length} + lone)) return 0;
    char* to = out.m_text;
    for (const char* p = m_text; p != end; ++p) {
        if (!isLineEnd(*p)) {
            *to++ = *p;
            continue;
        }
        // Passes the CR of a pair, so that the pair is written once.
        if (*p == '\r' && p[1] == '\n') ++p;
        *to++ = '\r';
        *to++ = '\n';
    }
    out.addToSize(m_length + lone);
    takeSb(out);
    return lone;
}

void StringBuffer::indent(char c, unsigned int n) {
    if (n == 0) return;
    // One more than the line feeds, so what follows a last line feed is indented too, even if
    // empty.
    uint64_t lines = uint64_t{countCharOccurances('\n')} + 1;
    StringBuffer out;
    if (!prepareRewrite(out, m_length + lines * n)) return;
    auto startLine = [&out, c, n] {
        // Writes without a check and over the terminating zero: room for all lines was reserved
        // above, and the zero is put back after the loop.
        memset(out.m_text + out.m_length, c, n);
        out.m_length += n;
    };
    startLine();
    for (unsigned int i = 0; i < m_length; ++i) {
        out.appendChar(m_text[i]);
        if (m_text[i] == '\n') startLine();
    }
    out.m_text[out.m_length] = 0;
    takeSb(out);
}

// ---- Tests ----

bool StringBuffer::allWhitespace() const {
    for (unsigned int i = 0; i < m_length; ++i) {
        if (!isSpace(m_text[i])) return false;
    }
    // Also reached by empty text.
    return true;
}

bool StringBuffer::is7bit(unsigned int n) const {
    // Zero, or more than there is, means the whole text.
    if (n == 0 || n > m_length) n = m_length;
    unsigned int i = 0;
    for (; i + 8 <= n; i += 8) {
        uint64_t eight;
        // The address need not be aligned for 8 bytes, hence memcpy. The mask has the top bit of
        // each byte, so byte order does not matter.
        memcpy(&eight, m_text + i, sizeof eight);
        if (eight & 0x8080808080808080u) return false;
    }
    for (; i < n; ++i) {
        if (m_text[i] & 0x80) return false;
    }
    return true;
}

bool StringBuffer::is7bitAlpha(unsigned int n) const {
    if (n == 0 || n > m_length) n = m_length;
    for (unsigned int i = 0; i < n; ++i) {
        if (!isAsciiLetter(m_text[i])) return false;
    }
    return true;
}

bool StringBuffer::isIpAddr() const {
    // Checks which characters occur in the first 120 bytes, not their form: 1.2 and empty text
    // pass.
    for (unsigned int i = 0; i < m_length && i < 120; ++i) {
        if (!isDigit(m_text[i]) && m_text[i] != '.' && !isBlank(m_text[i])) return false;
    }
    return true;
}

bool StringBuffer::isDecimalNumber(bool allowDot) const {
    unsigned int dots = 0;
    for (unsigned int i = 0; i < m_length; ++i) {
        if (m_text[i] == '.') {
            ++dots;
        } else if (!isDigit(m_text[i])) {
            return false;
        }
    }
    // Empty text passes, and so does a lone dot when dots are allowed; a sign does not.
    return dots <= (allowDot ? 1u : 0u);
}

void StringBuffer::countImprobableAnsiChars(unsigned int& high, unsigned int& improbable) const {
    high = 0;
    improbable = 0;
    for (unsigned int i = 0; i < m_length; ++i) {
        auto c = static_cast<unsigned char>(m_text[i]);
        if (c < 0x80) continue;
        ++high;
        // These bytes are counted in `high` as well, so `improbable` is at most `high`.
        improbable += c == 0x81 || c == 0x83 || (c >= 0x85 && c <= 0x8C) || (c >= 0xA4 && c <= 0xA8) ||
                      (c >= 0xAA && c <= 0xAD) || (c >= 0xAF && c <= 0xBF);
    }
}

// ---- Environment variables ----

void StringBuffer::envReplace() {
    StringBuffer out;
    out.m_secure = m_secure;
    StringBuffer name;
    const char* p = m_text;
    while (const char* open = strchr(p, '%')) {
        const char* close = strchr(open + 1, '%');
        // A percent sign without a partner stays, with the text behind it.
        if (!close) break;
        name.weakClear();
        if (!out.appendBytes(p, open - p) || !name.appendBytes(open + 1, close - open - 1)) return;
        zvGetEnv(name.m_text, out);
        // Goes on in the source, so percent signs inside a value are not replaced again.
        p = close + 1;
    }
    // `p` is still at the start when no pair was found, and then nothing changes.
    if (p != m_text && out.appendBytes(p, m_text + m_length - p)) takeSb(out);
}
