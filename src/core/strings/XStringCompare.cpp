/*
 * Compares strings, matches them against patterns and searches in them, leaving the text as it is.
 * Const methods may still build a missing form, since getUtf8, makeAnsi and makeWide convert on
 * demand. Many comparisons run on UTF-8, and the ANSI and UTF-16 variants on their own forms.
 * Ignoring case in UTF-8 rests on passNoCase, which walks two texts side by side and serves whole
 * texts, beginnings and ends.
 */
#include <algorithm>
#include <cstring>
#include <initializer_list>

#include "core/strings/chars/AsciiText.h"
#include "core/strings/chars/CStrings.h"
#include "core/strings/XString.h"
#include "core/text/_zvUtf.h"
#include "core/text/CaseMapping.h"

namespace {

// Null stays null, so callers test for it after the call or before.
const char* skipMark(const char* s) { return s && !strncmp(s, "\xEF\xBB\xBF", 3) ? s + 3 : s; }

bool equalsNoCaseAscii(unsigned int a, unsigned int b) {
    return a == b || zv_toupper(static_cast<int>(a)) == zv_toupper(static_cast<int>(b));
}

bool equalsNoCaseUnit(unsigned int a, unsigned int b) {
    if (a == b) return true;
    if (a < 0x80 && b < 0x80) return equalsNoCaseAscii(a, b);
    // An ASCII character matches only ASCII ones, so the Kelvin sign U+212A does not equal "k"
    // here, whatever case folding says.
    if (a < 0x80 || b < 0x80) return false;
    return CaseMapping::fold(static_cast<uint16_t>(a)) == CaseMapping::fold(static_cast<uint16_t>(b));
}

// The length of a sequence as its first byte announces it, cut short by a zero byte.
unsigned int sequenceLength(const unsigned char* p, bool& whole) {
    const unsigned int announced = _zvUtf::lengthByLead(*p);
    // The first byte may promise more than the text holds. For E2 82 and then the final zero, 3
    // bytes are announced, n stops at 2 and whole becomes false, so nothing behind the end is
    // read.
    unsigned int n = 1;
    while (n < announced && p[n]) n++;
    whole = n == announced;
    return n;
}

// Where the text goes on behind a beginning; null when it has another one.
const char* passNoCase(const char* text, const char* beginning) {
    const auto* a = reinterpret_cast<const unsigned char*>(text);
    const auto* b = reinterpret_cast<const unsigned char*>(beginning);
    while (*a && *b) {
        if (*a < 0x80 || *b < 0x80) {
            // The OR reaches 0x80 when just one of the two is ASCII, and such a pair never
            // matches.
            if ((*a | *b) >= 0x80 || !equalsNoCaseAscii(*a, *b)) return nullptr;
            a++;
            b++;
            continue;
        }
        bool wholeA, wholeB;
        unsigned int lengthA = sequenceLength(a, wholeA);
        unsigned int lengthB = sequenceLength(b, wholeB);
        // Identical sequences pass without being decoded, even malformed ones. Those that differ
        // must both be whole, but may differ in length, because the two cases of a letter can take
        // different numbers of bytes.
        if (lengthA != lengthB || memcmp(a, b, lengthA) != 0) {
            if (!wholeA || !wholeB) return nullptr;
            unsigned int at = 0;
            uint32_t unitsA = _zvUtf::utf16FromUtf8(a, at);
            at = 0;
            uint32_t unitsB = _zvUtf::utf16FromUtf8(b, at);
            // Characters of two units have no case, and malformed bytes may all give 0.
            if ((unitsA | unitsB) > 0xFFFF || unitsA == 0 || !equalsNoCaseUnit(unitsA, unitsB)) return nullptr;
        }
        a += lengthA;
        b += lengthB;
    }
    // The text may go on after the beginning, and the returned pointer shows where. equalsNoCase
    // asks in addition that nothing is left.
    return *b ? nullptr : reinterpret_cast<const char*>(a);
}

bool equalsNoCase(const char* text, const char* other) {
    const char* const rest = passNoCase(text, other);
    return rest && !*rest;
}

unsigned int countCharacters(const char* text, const char* end) {
    // Continuation bytes have the form 10xxxxxx and are not counted, so C3 A9 for "é" makes one
    // character.
    return static_cast<unsigned int>(std::count_if(text, end, [](char c) { return (c & 0xC0) != 0x80; }));
}

bool sameText(const StringBuffer& a, const StringBuffer& b) {
    // memcmp with the size looks beyond zero bytes, where strcmp would stop.
    return a.getSize() == b.getSize() && !memcmp(a.getString(), b.getString(), a.getSize());
}

}  // namespace

// ---- Whole texts ----

bool XString::equalsX(const XString& other) const {
    if (!other.m_utf8Valid && other.m_wideValid) {
        // When the other string has a wide form but no UTF-8, this one is brought to the same unit
        // width, since buffers of 2-byte and 4-byte units cannot be compared directly.
        makeWide(other.m_wideIsUtf16);
        return m_wide.equals(other.m_wide);
    }
    return sameText(getUtf8Sb(), other.getUtf8Sb());
}

bool XString::equalsUtf8(const char* s) const {
    s = skipMark(s);
    // Null, an empty string and a bare mark are all equal to an empty text.
    if (!s || !*s) return isEmpty();
    return !strcmp(getUtf8(), s);
}

bool XString::equalsAnsi(const char* s) const { return makeAnsi() && !strcmp(m_ansi.getString(), s ? s : ""); }

bool XString::equalsIgnoreCaseAnsi(const char* s) const { return makeAnsi() && m_ansi.equalsIgnoreCase(s ? s : ""); }

bool XString::equalsIgnoreCaseUsAscii(const char* s) const {
    const char* text = getUtf8();
    if (!s) s = "";
    // As a signed value, both the final zero and bytes from 0x80 up end the loop, so a text with a
    // non-ASCII character comes out unequal below. If s is shorter, its zero byte differs from the
    // text's character and the loop returns before s runs past its end.
    for (; static_cast<signed char>(*text) > 0; text++, s++) {
        if (!equalsNoCaseAscii(static_cast<unsigned char>(*text), static_cast<unsigned char>(*s))) return false;
    }
    return !*text && !*s;
}

bool XString::equalsIgnoreCaseUtf8(const char* s) const {
    s = skipMark(s);
    return equalsNoCase(getUtf8(), s ? s : "");
}

bool XString::equalsIgnoreCaseUtf16_xe(const unsigned char* p) const {
    if (p && ((p[0] == 0xFF && p[1] == 0xFE) || (p[0] == 0xFE && p[1] == 0xFF))) p += 2;
    const size_t n = p ? units16Length(p) : 0;
    if (n == 0) return isEmpty();
    const unsigned char* text = getUtf16_xe();
    // Both pointers are the same when a string is compared with its own wide form.
    if (text == p) return true;
    // Units are compared one to one, so texts of different length cannot match. n counts units and
    // wideTextSize bytes, hence the factor 2.
    if (wideTextSize() != n * 2) return false;
    for (size_t i = 0; i < n * 2; i += 2) {
        if (!equalsNoCaseUnit(zvGetUnaligned16(zvIsLittleEndian(), text + i),
                              zvGetUnaligned16(zvIsLittleEndian(), p + i)))
            return false;
    }
    return true;
}

bool XString::equalsIgnoreCaseX(const XString& other) const {
    // Forms other than UTF-8 are used only while neither string has UTF-8, which saves converting
    // both. If one has it already, only the other may need a conversion.
    if (!other.m_utf8Valid && !m_utf8Valid) {
        if (m_ansiValid && other.m_ansiValid) return equalsIgnoreCaseAnsi(other.m_ansi.getString());
        if ((m_wideValid && m_wideIsUtf16) || (other.m_wideValid && other.m_wideIsUtf16))
            return equalsIgnoreCaseUtf16_xe(other.getUtf16_xe());
    }
    return equalsIgnoreCaseUtf8(other.getUtf8());
}

// The bytes of UTF-8 order as the code points do.
int XString::compareX(const XString& other) const { return strcmp(getUtf8(), other.getUtf8()); }

bool XString::matchesUtf8(const char* pattern, bool caseSensitive) const {
    return pattern && wildcardMatch(getUtf8(), skipMark(pattern), caseSensitive);
}

bool XString::matchesAnsi(const char* pattern, bool caseSensitive) const {
    return pattern && wildcardMatch(getAnsi(), pattern, caseSensitive);
}

// ---- Beginnings and ends ----

bool XString::beginsWithUtf8(const char* s, bool ignoreCase) const {
    if (!s) return false;
    s = skipMark(s);
    return ignoreCase ? passNoCase(getUtf8(), s) != nullptr : getUtf8Sb().beginsWith(s);
}

bool XString::beginsWithAnsi(const char* s, bool ignoreCase) const {
    const StringBuffer& text = getAnsiSb();
    return ignoreCase ? text.beginsWithIgnoreCase(s) : text.beginsWith(s);
}

bool XString::endsWithUtf8(const char* s, bool ignoreCase) const {
    if (!s) return false;
    s = skipMark(s);
    const StringBuffer& text = getUtf8Sb();
    if (!ignoreCase) return text.endsWith(s);
    // A letter may be longer in the other case.
    const char* tail = text.getString() + text.getSize();
    // Goes back from the end of the text by as many characters as s has. The count drops only when
    // tail reaches the first byte of a character: for "aé" and s = "É", tail passes A9 with n
    // still 1, then C3 brings n to 0 and the comparison starts there. Running out of text first
    // means no match.
    for (unsigned int n = countCharacters(s, s + strlen(s)); n > 0; n -= (*tail & 0xC0) != 0x80) {
        if (tail-- == text.getString()) return false;
    }
    return equalsNoCase(tail, s);
}

// Null counts as a match here, unlike in endsWithUtf8, and a mark in s is not skipped.
bool XString::tailEqualsUtf8(const char* s) const { return !s || getUtf8Sb().endsWith(s); }

// ---- Searching ----

bool XString::containsSubstringUtf8(const char* s) const { return s && strstr(getUtf8(), skipMark(s)); }

bool XString::containsSubstringNoCaseUtf8(const char* s) const {
    if (!s) return false;
    // An ASCII byte in UTF-8 is never part of a longer character, so ASCII can be looked for in
    // the bytes. Other letters are compared as UTF-16 units below.
    if (asciiOnly(s, strlen(s))) return stristr(getUtf8(), s) != nullptr;
    XString wanted;
    if (!wanted.setFromUtf8(s)) return false;
    makeWide(true);
    wanted.makeWide(true);
    return stristrU(getUtf16i_xe(), wideTextSize() / 2, wanted.getUtf16i_xe(), wanted.wideTextSize() / 2) != nullptr;
}

bool XString::containsSubstringNoCaseAnsi(const char* s) const { return s && stristr(getAnsi(), s); }

bool XString::containsAnyOf(const XString& chars) const {
    // One bit for each of the 65536 possible units, so each text is read only once, however many
    // characters are wanted. Unit 0x41 is 65 and has bit 1 of word 1.
    uint64_t wanted[0x10000 / 64] = {};
    chars.makeWide(true);
    for (unsigned int i = 0; i < chars.wideTextSize(); i += 2) {
        unsigned int unit = zvGetUnaligned16(zvIsLittleEndian(), chars.m_wide.getData2() + i);
        wanted[unit / 64] |= uint64_t{1} << unit % 64;
    }
    makeWide(true);
    for (unsigned int i = 0; i < wideTextSize(); i += 2) {
        unsigned int unit = zvGetUnaligned16(zvIsLittleEndian(), m_wide.getData2() + i);
        if (wanted[unit / 64] >> unit % 64 & 1) return true;
    }
    return false;
}

bool XString::containsWord(const XString& word, bool caseSensitive, int codePage) const {
    if (caseSensitive) return findWord(getUtf8(), getUtf8(), word.getUtf8(), codePage) != nullptr;
    // The search runs over lower-case copies, as neither string may change. The call at the end
    // passes true for caseSensitive, so it does not come back here.
    XString text, wanted;
    text.setSecureX(m_secure);
    text.copyFromX(*this);
    wanted.copyFromX(word);
    text.toLowerCase();
    wanted.toLowerCase();
    return text.containsWord(wanted, true, codePage);
}

int XString::indexOfUtf8(const char* s) const {
    const char* text = getUtf8();
    const char* found = s ? strstr(text, s) : nullptr;
    if (!found) return -1;
    // The index counts characters, not bytes: in "aéb", "b" is at byte 3 and the result is 2. A
    // character of four bytes counts once here, but as two in the UTF-16 ranges of getSubstring.
    return static_cast<int>(countCharacters(text, found));
}

const char* XString::findLastCharUtf8(char c) const { return getUtf8Sb().findLastChar(c); }

// `out` may be this string, and may hold the markers: it changes last.
bool XString::getDelimited(const char* after1, const char* after2, const char* before, XString& out) const {
    const char* p = getUtf8();
    for (const char* marker : {after1, after2}) {
        // Null or empty markers are passed over. A marker that is not found leaves p null, which
        // skips the rest and gives false. In "a=[x]" with "=", "[" and "]", p ends up at "x" and
        // the result is "x".
        if (!p || !marker || !*marker) continue;
        p = strstr(p, marker);
        if (p) p += strlen(marker);
    }
    const char* end = nullptr;
    // Without a closing marker the result goes to the end of the text; one that is given but
    // missing makes the call fail.
    if (p) end = before && *before ? strstr(p, before) : p + strlen(p);
    if (end) return out.setUtf8(p, static_cast<unsigned int>(end - p));
    out.weakClear();
    return false;
}
