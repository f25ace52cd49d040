#include "core/strings/chars/CStrings.h"
#include "core/strings/chars/Utf8Char.h"
#include "core/strings/chars/Windows1252.h"
#include "core/strings/StringBuffer.h"

namespace {

// Latin-1 letters.
bool isHighLetter(unsigned char c) { return c >= 0xC0 && c != 0xD7 && c != 0xF7; }

bool isWordChar(char c, bool cidMode) { return cidMode ? StringBuffer::isCidChar(c) : StringBuffer::isAlphaNumeric(c); }

// The first whole word at or after `from`; `text` is where its surroundings begin.
const char* findWord(const char* text, const char* from, const char* word, bool caseSensitive, bool cidMode) {
    size_t n = zvStrLen(word);
    if (n == 0 || !from) return nullptr;
    while (const char* found = caseSensitive ? strstr(from, word) : stristr(from, word)) {
        bool startsWord = found == text || !isWordChar(found[-1], cidMode);
        bool endsWord = found[n] == 0 || !isWordChar(found[n], cidMode);
        if (startsWord && endsWord) return found;
        from = found + 1;
    }
    return nullptr;
}

// How the replace-all operations find the next occurrence of `what` at or after `from`.
using Finder = const char* (*)(const char* text, const char* from, const char* what);

const char* findExact(const char*, const char* from, const char* what) { return strstr(from, what); }
const char* findNoCase(const char*, const char* from, const char* what) { return stristr(from, what); }
const char* findExactWord(const char* text, const char* from, const char* what) {
    return findWord(text, from, what, true, false);
}
const char* findCidWord(const char* text, const char* from, const char* what) {
    return findWord(text, from, what, true, true);
}
const char* findWordNoCase(const char* text, const char* from, const char* what) {
    return findWord(text, from, what, false, false);
}

}  // namespace

// ---- One occurrence ----

bool StringBuffer::replaceFirstOccurance(const char* find, const char* repl, bool ignoreCase) {
    if (!find || !*find) return false;
    const char* found = ignoreCase ? stristr(m_text, find) : strstr(m_text, find);
    if (!found) return false;
    return !repl || splice(offsetOf(found), zvStrLen(find), repl, strlen(repl));
}

bool StringBuffer::replaceLastOccurance(const char* find, const char* repl) {
    const char* found = findFinal(find);
    if (!found) return false;
    return !repl || splice(offsetOf(found), zvStrLen(find), repl, strlen(repl));
}

bool StringBuffer::replaceAfterFinal(const char* find, const char* repl) {
    const char* found = findFinal(find);
    if (!found) return false;
    unsigned int end = offsetOf(found) + zvStrLen(find);
    if (end == m_length) return append(repl);
    return splice(end, m_length - end, repl, zvStrLen(repl));
}

bool StringBuffer::replaceFirstWordOccurance(const char* word, const char* repl, bool cidMode) {
    const char* found = findWord(m_text, m_text, word, true, cidMode);
    if (!found) return false;
    return !repl || splice(offsetOf(found), zvStrLen(word), repl, strlen(repl));
}

// ---- All occurrences ----

// One pass to count, one exact allocation, one pass to copy.
unsigned int StringBuffer::replaceAll(Finder next, const char* find, const char* repl) {
    if (!find || !*find) return 0;
    if (!repl) repl = "";
    size_t findSize = strlen(find);
    size_t replSize = strlen(repl);
    unsigned int count = 0;
    for (const char* p = m_text; (p = next(m_text, p, find)); p += findSize) ++count;
    if (count == 0) return 0;

    StringBuffer out;
    if (!prepareRewrite(out, m_length - count * findSize + count * uint64_t{replSize})) return 0;
    const char* from = m_text;
    for (unsigned int i = 0; i < count; ++i) {
        const char* found = next(m_text, from, find);
        out.appendBytes(from, found - from);
        out.appendBytes(repl, replSize);
        from = found + findSize;
    }
    out.appendBytes(from, m_text + m_length - from);
    takeSb(out);
    return count;
}

unsigned int StringBuffer::replaceAllOccurances(const char* find, const char* repl) {
    return replaceAll(findExact, find, repl);
}

unsigned int StringBuffer::replaceAllOccurancesNoCase(const char* find, const char* repl) {
    return replaceAll(findNoCase, find, repl);
}

unsigned int StringBuffer::replaceAllWordOccurances(const char* word, const char* repl, bool cidMode) {
    return replaceAll(cidMode ? findCidWord : findExactWord, word, repl);
}

unsigned int StringBuffer::replaceAllWordOccurancesNoCase(const char* word, const char* repl) {
    return replaceAll(findWordNoCase, word, repl);
}

unsigned int StringBuffer::replaceAllWithUchar(const char* find, unsigned int byteValue) {
    if (!find || !*find) return 0;
    char byte = static_cast<char>(byteValue);
    if (!find[1]) return replaceCharAnsi(*find, byte);

    size_t findSize = strlen(find);
    unsigned int count = 0;
    char* to = m_text;
    const char* from = m_text;
    while (const char* found = strstr(from, find)) {
        if (count != 0) memmove(to, from, found - from);
        to += found - from;
        *to++ = byte;
        from = found + findSize;
        ++count;
    }
    if (count == 0) return 0;
    memmove(to, from, m_text + m_length - from + 1);
    m_length -= count * static_cast<unsigned int>(findSize - 1);
    return count;
}

unsigned int StringBuffer::replaceAllWithUcharUtf8(const char* find, unsigned int code) {
    if (code < 128) return replaceAllWithUchar(find, code);
    if (code > 255) return 0;
    StringBuffer utf8;
    appendUtf8Char(utf8, windows1252ToUnicode(static_cast<unsigned char>(code)));
    return replaceAllOccurances(find, utf8.m_text);
}

unsigned int StringBuffer::toLF() { return replaceAllWithUchar("\r\n", '\n'); }

// ---- Words ----

const char* StringBuffer::findWordOnly(const char* text, const char* word, bool caseSensitive, bool cidMode) {
    return findWord(text, text, word, caseSensitive, cidMode);
}

bool StringBuffer::isAlphaNumeric(char c) {
    auto u = static_cast<unsigned char>(c);
    return (u >= '0' && u <= '9') || (u >= 'A' && u <= 'Z') || (u >= 'a' && u <= 'z') || u == '_' || isHighLetter(u);
}

bool StringBuffer::isCidChar(char c) {
    auto u = static_cast<unsigned char>(c);
    return u == '!' || u == '%' || u == '&' || (u >= '-' && u <= ';') || (u >= '?' && u <= 'Z') || u == '_' ||
           (u >= 'a' && u <= 'z') || isHighLetter(u);
}

// ---- Bytes ----

unsigned int StringBuffer::replaceCharAnsi(char from, char to) {
    unsigned int count = 0;
    for (unsigned int i = 0; i < m_length; ++i) {
        if (m_text[i] != from) continue;
        m_text[i] = to;
        ++count;
    }
    return count;
}

void StringBuffer::replaceAnyOf(const char* set, unsigned int setSize, char to) {
    for (unsigned int i = 0; set && i < m_length; ++i) {
        if (memchr(set, static_cast<unsigned char>(m_text[i]), setSize)) m_text[i] = to;
    }
}

void StringBuffer::replaceChar5(const char* set, char to) { replaceAnyOf(set, 5, to); }

void StringBuffer::replaceChar10(const char* set, char to) { replaceAnyOf(set, 10, to); }

void StringBuffer::replaceChar20(const char* set, char to) { replaceAnyOf(set, 20, to); }

unsigned int StringBuffer::replaceCharInOccurances(const char* pattern, char from, char to) {
    if (!pattern || !*pattern) return 0;
    size_t n = strlen(pattern);
    unsigned int count = 0;
    for (char* p = m_text; (p = strstr(p, pattern)); p += n) {
        for (size_t i = 0; i < n; ++i) {
            if (p[i] == from) p[i] = to;
        }
        ++count;
    }
    return count;
}

void StringBuffer::replaceModBase64Chars() {
    replaceCharAnsi('-', '+');
    replaceCharAnsi('_', '/');
}

// ---- Sections between markers ----

bool StringBuffer::replaceAllBetween(const char* begin, const char* end, const char* repl, bool dropMarkers) {
    if (!begin || !end || !repl) return false;
    const char* first = strstr(m_text, begin);
    if (!first) return false;
    const char* from = first + strlen(begin);
    const char* to = strstr(from, end);
    if (!to) return false;
    if (dropMarkers) {
        from = first;
        to += strlen(end);
    }
    return splice(offsetOf(from), static_cast<unsigned int>(to - from), repl, strlen(repl));
}

unsigned int StringBuffer::replaceAllOccurancesBetween(const char* begin, const char* end, const char* find,
                                                       const char* repl) {
    if (!begin || !*begin || !end || !*end || !find || !repl) return 0;
    size_t beginSize = strlen(begin);
    StringBuffer out;
    StringBuffer section;
    out.m_secure = section.m_secure = m_secure;
    unsigned int count = 0;
    const char* rest = m_text;
    while (const char* first = strstr(rest, begin)) {
        const char* from = first + beginSize;
        const char* to = strstr(from, end);
        if (!to) break;
        section.weakClear();
        if (!section.appendBytes(from, to - from)) return 0;
        section.replaceAllOccurances(find, repl);
        if (!out.appendBytes(rest, from - rest) || !out.appendBytes(section.m_text, section.m_length)) return 0;
        if (!out.append(end)) return 0;
        rest = to + strlen(end);
        ++count;
    }
    if (count == 0 || !out.appendBytes(rest, m_text + m_length - rest)) return 0;
    takeSb(out);
    return count;
}

bool StringBuffer::removeDelimited(const char* begin, const char* end, bool caseSensitive) {
    if (!begin || !*begin || !end || !*end) return true;
    Finder next = caseSensitive ? findExact : findNoCase;
    size_t beginSize = strlen(begin);
    size_t endSize = strlen(end);
    char* to = m_text;
    const char* rest = m_text;
    while (const char* first = next(m_text, rest, begin)) {
        const char* last = next(m_text, first + beginSize, end);
        if (!last) break;
        memmove(to, rest, first - rest);
        to += first - rest;
        rest = last + endSize;
    }
    size_t tail = m_text + m_length - rest;
    memmove(to, rest, tail + 1);
    m_length = offsetOf(to) + static_cast<unsigned int>(tail);
    return true;
}
