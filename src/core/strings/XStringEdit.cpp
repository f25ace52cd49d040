/*
 * Edits the text in place: replaces, trims, cuts, changes case and swaps single characters. An
 * edit chooses the form that suits it, UTF-8 for strings, UTF-16 for letters and ranges, or
 * whichever 8-bit form is there, and afterwards changed, changedUtf8 or changedWide tells which
 * form now holds the text. Without that call the other forms could still pass for current with the
 * old text. Ranges are given in UTF-16 units, and findInUtf8 maps near ones to UTF-8 bytes to save
 * a conversion.
 */
#include <climits>
#include <cstring>

#include "core/platform/Psdk.h"
#include "core/strings/chars/AsciiText.h"
#include "core/strings/chars/CStrings.h"
#include "core/strings/ConvertText.h"
#include "core/strings/XString.h"
#include "core/text/_zvUtf.h"
#include "core/text/CaseMapping.h"
#include "core/text/CodePages.h"

namespace {

// A zero byte is not counted as ASCII here, since the value must be above 0.
bool isAsciiChar(char c) { return static_cast<signed char>(c) > 0; }

// The UTF-16 unit that a character begins with; 0 when there is none.
unsigned short firstUnit(int codePage, const void* character, unsigned int size) {
    DataBuffer units;
    convertText(codePage, kNativeUtf16, character, size, units);
    // Only the first unit is returned, so a character of two units is represented by its high
    // surrogate.
    return units.getSize() < 2 ? 0 : zvGetUnaligned16(zvIsLittleEndian(), units.getData2());
}
unsigned short firstUnit(char ansi) { return firstUnit(Psdk::getAnsiCodePage(), &ansi, 1); }
unsigned short firstUnit(wchar_t c) {
    // A wchar_t of two bytes is a UTF-16 unit already; a wider one is converted from UTF-32.
    return sizeof c == 2 ? static_cast<unsigned short>(c) : firstUnit(kNativeUtf32, &c, sizeof c);
}

}  // namespace

// ---- In the UTF-8 form ----

int XString::replaceAllOccurancesUtf8(const char* from, const char* to, bool ignoreCase) {
    makeUtf8();
    int count;
    if (!ignoreCase) {
        count = static_cast<int>(m_utf8.replaceAllOccurances(from, to));
    } else if (zv_is7bit(from) && zv_is7bit(to)) {
        count = static_cast<int>(m_utf8.replaceAllOccurancesNoCase(from, to));
    } else {
        XString wanted, replacement;
        const bool ready = wanted.setFromUtf8(from) && replacement.setFromUtf8(to) && makeWide(true);
        count = ready ? m_wide.replaceAllOccurancesUtf16NoCase(wanted, replacement) : 0;
        // No match means that m_wide was not edited, so the UTF-8 form still holds the text and
        // nothing has to be announced.
        if (count == 0) return 0;
        changedWide(true);
        // The UTF-8 form is made anew from the edited wide one. Should that fail, the replacement
        // still stands in the wide form, so the count is returned.
        if (!makeUtf8()) return count;
    }
    if (count) changedUtf8();
    return count;
}

bool XString::replaceFirstOccuranceUtf8(const char* from, const char* to, bool ignoreCase) {
    if (ignoreCase && !zv_is7bit(from)) return replaceFirstNoCase(XString(from), XString(to));
    makeUtf8();
    return changed(m_utf8, m_utf8.replaceFirstOccurance(from, to, ignoreCase));
}

bool XString::replaceFirstNoCase(const XString& from, const XString& to) {
    if (!makeWide(true) || !from.makeWide(true)) return false;
    const uint16_t* const text = getUtf16i_xe();
    const unsigned int size = from.wideTextSize() / 2;
    const uint16_t* const found = stristrU(text, wideTextSize() / 2, from.getUtf16i_xe(), size);
    if (!found) return false;
    // Both pointers are to 16-bit units, so the difference is an index in units, as getSubstring
    // and removeChunk expect.
    const auto start = static_cast<int>(found - text);
    XString rest;
    rest.setSecureX(m_secure);
    // The tail has to be saved before removeChunk drops everything from the match on. In "abXcd"
    // with "x" to replace, start is 2 and rest "cd"; the text shrinks to "ab", then takes on the
    // replacement and "cd".
    return getSubstring(start + static_cast<int>(size), INT_MAX, rest) && removeChunk(start, INT_MAX) && appendX(to) &&
           appendX(rest);
}

bool XString::replaceLastOccuranceUtf8(const char* from, const char* to) {
    makeUtf8();
    return changed(m_utf8, m_utf8.replaceLastOccurance(from, to));
}

bool XString::replaceAfterFinalUtf8(const char* marker, const char* text) {
    makeUtf8();
    return changed(m_utf8, m_utf8.replaceAfterFinal(marker, text));
}

bool XString::replaceAllBetweenUtf8(const char* begin, const char* end, const char* text, bool dropMarkers) {
    makeUtf8();
    return changed(m_utf8, m_utf8.replaceAllBetween(begin, end, text, dropMarkers));
}

int XString::replaceAllOccurancesBetweenUtf8(const char* begin, const char* end, const char* from, const char* to) {
    makeUtf8();
    return changed(m_utf8, m_utf8.replaceAllOccurancesBetween(begin, end, from, to));
}

// Letters and digits of the code page make words, with "_", all letters that have another case, and the accents that
// stand behind their letter. Whatever else is in the text ends them.
const char* XString::findWord(const char* text, const char* from, const char* word, int codePage) {
    constexpr unsigned short kFirstAccent = 0x300, kLastAccent = 0x36F;
    const size_t n = zvStrLen(word);
    auto isLetter = [codePage](const char* p) {
        // Gathers the whole character at p, at most four bytes, by counting the continuation bytes
        // that follow the first.
        unsigned int length = 1;
        while (length < 4 && (p[length] & 0xC0) == 0x80) ++length;
        DataBuffer letter;
        if (isAsciiChar(*p)) return StringBuffer::isAlphaNumeric(*p);
        const unsigned short unit = firstUnit(kUtf8, p, length);
        if (unit >= kFirstAccent && unit <= kLastAccent) return true;
        if (CaseMapping::upperToLower(unit) != unit || CaseMapping::lowerToUpper(unit) != unit) return true;
        return convertText(kUtf8, codePage, p, length, letter) &&
               StringBuffer::isAlphaNumeric(static_cast<char>(letter.firstByte()));
    };
    // The search goes on one byte after a rejected match, as the next may overlap it. In "ax-x-x"
    // the word "x-x" is found at 1, right behind a letter, and then at 3, where it stands alone; a
    // step of three bytes would miss that. An empty word finds nothing.
    for (const char* found = n ? strstr(from, word) : nullptr; found; found = strstr(found + 1, word)) {
        const char* before = found;
        // Steps back to the first byte of the character in front of the match, so that isLetter
        // gets a whole character.
        while (before > text && (*--before & 0xC0) == 0x80) {
        }
        if ((found == text || !isLetter(before)) && (!found[n] || !isLetter(found + n))) return found;
    }
    return nullptr;
}

int XString::replaceAllWordOccurances(const char* from, const char* to, int codePage) {
    const StringBuffer& text = getUtf8Sb();
    const char* rest = text.getString();
    // The result grows in a buffer of its own. The text stays whole if an append fails, and
    // replacements are not searched again.
    StringBuffer edited;
    edited.setSecureBuf(m_secure);
    int count = 0;
    // The start of the text is passed along with the place to search from, because the character
    // before a match may lie in front of rest.
    while (const char* found = findWord(text.getString(), rest, from, codePage)) {
        if (!edited.appendN(rest, static_cast<unsigned int>(found - rest)) || !edited.append(to)) return 0;
        rest = found + strlen(from);
        ++count;
    }
    if (count == 0 || !edited.append(rest)) return 0;
    takeFromUtf8Sb(edited);
    return count;
}

bool XString::chopAtSubstrUtf8(const char* s, bool keepSubstr) {
    makeUtf8();
    return changed(m_utf8, m_utf8.chopAtSubstr(s, keepSubstr));
}

void XString::shortenNumUtf8Bytes(int n) {
    if (!makeUtf8()) return;
    // The number is one of bytes in the UTF-8 form, whereas shortenNumChars counts UTF-16 units.
    if (n > 0) m_utf8.shorten(static_cast<unsigned int>(n));
    changedUtf8();
}

bool XString::variableSubstitute(_zvHashMap& vars, int mode) {
    if (m_marker != kAlive) {
        Psdk::badObjectFound(nullptr);
        return false;
    }
    if (!makeUtf8()) return false;
    // Announced first, because the substitution edits m_utf8 and its result is returned directly.
    changedUtf8();
    return m_utf8.variableSubstitute(vars, mode);
}

void XString::autoLinkUrls() {
    if (!makeUtf8()) return;
    m_utf8.autoLinkUrls();
    changedUtf8();
}

// ---- In whichever 8-bit form is there ----

int XString::trim() {
    StringBuffer& text = utf8First();
    return changed(text, text.trim());
}

int XString::trim2() {
    StringBuffer& text = utf8First();
    return changed(text, text.trim2());
}

int XString::trimInsideSpaces() {
    StringBuffer& text = utf8First();
    const unsigned int removed = text.trimInsideSpaces();
    changed(text);  // tabs and line ends may have become spaces
    return static_cast<int>(removed);
}

int XString::toCRLF() {
    if (!m_ansiValid && !makeUtf8()) return -1;
    StringBuffer& text = utf8First();
    const unsigned int count = text.toCRLF();
    // A count of 0 alone does not tell whether there was nothing to do or the edit failed. Lone
    // line ends that are still there show the failure, which is reported as -1.
    return count == 0 && text.countLoneLineEnds() > 0 ? -1 : changed(text, count);
}

int XString::toLF() {
    StringBuffer& text = utf8First();
    return changed(text, text.toLF());
}

int XString::encodeXMLSpecial() {
    // The characters that are special in XML are ASCII, so they look the same in both 8-bit forms.
    StringBuffer& text = ansiFirst();
    return changed(text, text.encodeXMLSpecial());
}

int XString::decodeXMLSpecial() {
    StringBuffer& text = ansiFirst();
    return changed(text, text.decodeXMLSpecial());
}

// Names are those of Windows-1252, whatever the ANSI code page is. What it lacks becomes a numeric reference.
void XString::entityEncode_A() {
    DataBuffer bytes;
    StringBuffer encoded, run;
    encoded.setSecureBuf(m_secure);
    run.setSecureBuf(m_secure);
    // A text that fits into Windows-1252 as a whole becomes a single run. Otherwise it is taken
    // apart character by character below.
    if (getConverted_cp(kWindows1252, bytes)) {
        run.append(bytes);
    } else {
        // UTF-32 gives each character four bytes, so the loop never sees half of a surrogate pair.
        if (!makeWide(false)) return;
        for (unsigned int i = 0; i < wideTextSize(); i += 4) {
            const unsigned char* character = m_wide.getData2() + i;
            DataBuffer byte;
            if (convertText(kNativeUtf32, kWindows1252, character, 4, byte) && !byte.empty()) {
                run.append(byte);
                continue;
            }
            // What has gathered so far is encoded before the reference is added; done later, the
            // "&" of the reference would itself be encoded. The character U+0416 becomes
            // "&#1046;".
            run.encodeAllXmlSpecial();
            encoded.append(run);
            run.weakClear();
            encoded.append("&#");
            encoded.append(zvGetUnaligned32(zvIsLittleEndian(), character));
            encoded.appendChar(';');
        }
    }
    run.encodeAllXmlSpecial();
    encoded.append(run);
    // The encoded text consists of Windows-1252 bytes, so it has to be read back in that code page
    // and not in the ANSI one.
    bytes.takeString(encoded);
    setFromDb_cp(kWindows1252, bytes);
}

bool XString::toLowerCase() {
    // In ASCII the cases have the same length and need no tables, so no wide form is made. Other
    // letters may change their length in UTF-8 and are converted in UTF-16.
    if (m_utf8Valid && asciiOnly(m_utf8.getString(), m_utf8.getSize())) {
        m_utf8.toLowerCase();
        changedUtf8();
    } else {
        if (!makeWide(true)) return false;
        m_wide.toLowercaseW();
        changedWide(true);
    }
    return true;
}

bool XString::toUpperCase() {
    if (m_utf8Valid && asciiOnly(m_utf8.getString(), m_utf8.getSize())) {
        m_utf8.toUpperCase();
        changedUtf8();
    } else {
        if (!makeWide(true)) return false;
        m_wide.toUppercaseW();
        changedWide(true);
    }
    return true;
}

// ---- Single characters ----

StringBuffer* XString::formWithByte(char c) {
    // An ASCII character is one byte in UTF-8 and cannot be mistaken for part of another. Null
    // means that no 8-bit form will do, and the callers then work on UTF-16 units.
    if (isAsciiChar(c)) return makeUtf8() ? &m_utf8 : nullptr;
    // In multi-byte code pages a byte may be just a part of a character, so only the Windows and
    // ISO 8859 pages are edited bytewise.
    return m_ansiValid && isWindowsOrIso8859(Psdk::getAnsiCodePage()) ? &m_ansi : nullptr;
}

void XString::removeCharOccurances(char c) {
    StringBuffer* text = formWithByte(c);
    if (!text) return removeUnit(firstUnit(c));
    text->removeCharOccurances(c);
    changed(*text);
}

void XString::replaceChar(char from, char to) {
    // The character that is not ASCII decides on the form, because both must be single bytes in
    // it. For 'a' and 0xE9 that is the second one; if both are ASCII, UTF-8 is used.
    StringBuffer* text = formWithByte(isAsciiChar(from) ? to : from);
    if (!text) return replaceUnit(firstUnit(from), firstUnit(to));
    text->replaceCharAnsi(from, to);
    changed(*text);
}

bool XString::chopAtFirstChar(char c) {
    StringBuffer* text = formWithByte(c);
    if (!text) return chopAtUnit(firstUnit(c), false);
    return changed(*text, text->chopAtFirstChar(c));
}

bool XString::chopAtLastChar(char c) {
    StringBuffer* text = formWithByte(c);
    if (!text) return chopAtUnit(firstUnit(c), true);
    return changed(*text, text->chopAtLastChar(c));
}

void XString::removeWideCharOccurances(wchar_t c) { removeUnit(firstUnit(c)); }

void XString::replaceWideChar(wchar_t from, wchar_t to) { replaceUnit(firstUnit(from), firstUnit(to)); }

bool XString::chopAtFirstWideChar(wchar_t c) { return chopAtUnit(firstUnit(c), false); }

void XString::removeUnit(unsigned short unit) {
    if (!makeWide(true)) return;
    m_wide.removeCharOccurancesW(unit);
    changedWide(true);
}

void XString::replaceUnit(unsigned short from, unsigned short to) {
    if (!makeWide(true)) return;
    m_wide.replaceCharW(from, to);
    changedWide(true);
}

bool XString::chopAtUnit(unsigned short unit, bool last) {
    // False stands for a failed conversion as well as for a unit that does not occur, and no
    // change is announced in either case.
    if (!makeWide(true) || !(last ? m_wide.chopAtLastCharW(unit) : m_wide.chopAtFirstCharW(unit))) return false;
    changedWide(true);
    return true;
}

void XString::replaceEuroAccented(wchar_t* text) {
    // Ranges in ascending order, each with one plain letter or sign for all its characters: 0xE9
    // lies in 0xE8 to 0xEB and becomes 'e'. Characters in no range, such as 0xC6 or 0xDF, stay as
    // they are. One character replaces one, so the length does not change.
    static const struct {
        unsigned short first, last;
        char plain;
    } letters[] = {
        {0xC0, 0xC5, 'A'},   {0xC7, 0xC7, 'C'},   {0xC8, 0xCB, 'E'},   {0xCC, 0xCF, 'I'},     {0xD0, 0xD0, 'D'},
        {0xD1, 0xD1, 'N'},   {0xD2, 0xD6, 'O'},   {0xD7, 0xD7, 'x'},   {0xD8, 0xD8, 'O'},     {0xD9, 0xDC, 'U'},
        {0xDD, 0xDD, 'Y'},   {0xE0, 0xE5, 'a'},   {0xE7, 0xE7, 'c'},   {0xE8, 0xEB, 'e'},     {0xEC, 0xEF, 'i'},
        {0xF0, 0xF0, 'd'},   {0xF1, 0xF1, 'n'},   {0xF2, 0xF6, 'o'},   {0xF7, 0xF7, '-'},     {0xF8, 0xF8, 'o'},
        {0xF9, 0xFC, 'u'},   {0xFD, 0xFD, 'y'},   {0x102, 0x102, 'A'}, {0x103, 0x103, 'a'},   {0x106, 0x106, 'C'},
        {0x107, 0x107, 'c'}, {0x10C, 0x10C, 'C'}, {0x10D, 0x10D, 'c'}, {0x10E, 0x10E, 'D'},   {0x10F, 0x10F, 'd'},
        {0x110, 0x110, 'D'}, {0x111, 0x111, 'd'}, {0x118, 0x118, 'E'}, {0x119, 0x119, 'e'},   {0x11A, 0x11A, 'E'},
        {0x11B, 0x11B, 'e'}, {0x139, 0x139, 'L'}, {0x13A, 0x13A, 'l'}, {0x143, 0x143, 'N'},   {0x144, 0x144, 'n'},
        {0x147, 0x147, 'N'}, {0x148, 0x148, 'n'}, {0x151, 0x151, 'o'}, {0x154, 0x154, 'R'},   {0x155, 0x155, 'r'},
        {0x158, 0x158, 'R'}, {0x159, 0x159, 'r'}, {0x162, 0x162, 'T'}, {0x163, 0x163, 't'},   {0x16E, 0x16E, 'U'},
        {0x16F, 0x16F, 'u'}, {0x170, 0x170, 'U'}, {0x171, 0x171, 'u'}, {0x1EA3, 0x1EA3, 'a'}, {0x1EC6, 0x1EC6, 'E'},
    };
    for (; text && *text; text++) {
        auto c = static_cast<uint32_t>(*text);
        // The first entry has the lowest code, so plain ASCII text gets past the table quickly.
        if (c < letters[0].first) continue;
        for (const auto& letter : letters) {
            if (c < letter.first || c > letter.last) continue;
            *text = letter.plain;
            break;
        }
    }
}

// ---- Ranges of UTF-16 units ----

bool XString::cutRange(int& index, int& count) const {
    // Cuts the range down to what the text holds: with 10 units, index 7 and count 5, the count
    // becomes 3. False means an empty range, an index outside the text or a failed conversion, and
    // callers ask makeWide again to tell the last case from the others.
    if (count < 1 || index < 0 || !makeWide(true)) return false;
    unsigned int held = wideTextSize() / 2;
    if (static_cast<unsigned int>(index) >= held) return false;
    // The index is below held at this point, so the subtraction cannot wrap around.
    unsigned int rest = held - static_cast<unsigned int>(index);
    if (static_cast<unsigned int>(count) > rest) count = static_cast<int>(rest);
    return true;
}

static bool isUtf8Mark(const char* text) { return strncmp(text, "\xEF\xBB\xBF", 3) == 0; }

// Passes over so many UTF-16 units, or to the end. False when that leads into a character, or over broken ones. Units
// becomes the number that the text lacks.
static bool passUnits(const char*& p, const char* end, int& units) {
    const auto* byte = reinterpret_cast<const unsigned char*>(p);
    const auto* last = reinterpret_cast<const unsigned char*>(end);
    while (units > 0 && byte < last) {
        if (*byte < 0x80) {
            ++byte;
            --units;
            continue;
        }
        const unsigned int n = _zvUtf::NumUtf8Bytes(byte, static_cast<unsigned int>(last - byte));
        // A length of 1 for a byte from 0x80 up means that no valid character starts here. Broken
        // bytes have no certain number of units, so the caller has to use the wide form.
        if (n == 1 || !_zvUtf::isWellFormedUtf8(byte, n)) return false;
        // Four bytes in UTF-8 are a surrogate pair, two units, in UTF-16. If just one was left to
        // pass, units becomes -1 and the result is false, as the range would cut the pair.
        units -= n == 4 ? 2 : 1;
        byte += n;
    }
    p = reinterpret_cast<const char*>(byte);
    return units >= 0;
}

// Gives the place of a range of units in the UTF-8 bytes: in "héllo", index 1 and count 2 give
// start 1 and size 3. On false the count is unchanged, so the caller can go on with cutRange and
// the same range.
bool XString::findInUtf8(int index, int& count, unsigned int& start, unsigned int& size) const {
    constexpr int kNear = 1000;  // farther on, one conversion of the text serves many calls
    if (!m_utf8Valid || index < 0 || index > kNear || count < 1) return false;
    const char* const text = m_utf8.getString();
    const char* const end = text + m_utf8.getSize();
    const char* from = text;
    // An index at or behind the end is left to cutRange.
    if (!passUnits(from, end, index) || from == end) return false;
    const char* to = from;
    int missing = count;
    if (!passUnits(to, end, missing)) return false;
    // What the text lacks is taken off, so count tells the units really covered: with 5 units,
    // index 3 and INT_MAX it becomes 2.
    count -= missing;
    start = static_cast<unsigned int>(from - text);
    size = static_cast<unsigned int>(to - from);
    return true;
}

bool XString::getSubstring(int index, int count, XString& out) const {
    // A negative index means the start and a negative count everything to the end. removeChunk and
    // extractChunk do not do this and take such a range as empty.
    if (index < 0) index = 0;
    if (count < 0) count = INT_MAX;
    unsigned int start, size;
    // If the wide form is there, indexing into it is cheaper than walking through UTF-8.
    if (!m_wideValid && findInUtf8(index, count, start, size)) return out.setUtf8(m_utf8.getString() + start, size);
    if (!cutRange(index, count)) {
        out.weakClear();
        // An empty range is a success with an empty result; only a failed conversion gives false.
        return makeWide(true);
    }
    return out.setFromUtf16N_xe(m_wide.getData2() + 2 * static_cast<size_t>(index), count);
}

bool XString::removeChunk(int index, int count) {
    unsigned int start, size;
    // A byte-order mark may not come to stand at the start of this form.
    if (findInUtf8(index, count, start, size) && !isUtf8Mark(m_utf8.getString() + start + size)) {
        // Both numbers describe the same stretch at the start of the text and are saved before
        // changedUtf8. If the removed range lies wholly inside that stretch, they are put back
        // less the removed bytes and units; otherwise they no longer fit the text.
        const unsigned int counted = m_countedBytes, units = m_countedUnits;
        m_utf8.removeChunk(start, size);
        changedUtf8();
        if (start + size <= counted) {
            m_countedBytes = counted - size;
            m_countedUnits = units - static_cast<unsigned int>(count);
        }
        return true;
    }
    if (!cutRange(index, count)) return makeWide(true);
    // The factor 2 turns units into bytes, and 64 bits keep the product from overflowing.
    m_wide.removeChunk(2 * static_cast<int64_t>(index), 2 * static_cast<int64_t>(count));
    changedWide(true);
    return true;
}

bool XString::extractChunk(int index, int count, XString& out) {
    unsigned int start, size;
    if (!m_wideValid && findInUtf8(index, count, start, size)) {
        // The chunk is added to what out already holds, whereas getSubstring replaces it. Nothing
        // is removed unless the append succeeded, so a failure does not lose text.
        return out.appendUtf8N(m_utf8.getString() + start, size) && removeChunk(index, count);
    }
    if (!cutRange(index, count)) return makeWide(true);
    // This points into m_wide, so the chunk must be copied before removeChunk moves the data.
    const unsigned char* chunk = m_wide.getData2() + 2 * static_cast<size_t>(index);
    return out.appendUtf16N_xe(chunk, static_cast<unsigned int>(count)) && removeChunk(index, count);
}

bool XString::delSubstring(int index, int count) { return removeChunk(index, count); }

bool XString::shortenNumChars(int n) {
    if (n <= 0) return true;
    if (!makeWide(true)) return false;
    const unsigned int units = wideTextSize() / 2;
    const auto dropped = static_cast<unsigned int>(n);
    // Dropping as many units as there are, or more, empties the text and is no error.
    if (dropped >= units) {
        weakClear();
        return true;
    }
    // The new size also cuts off the zero unit at the end, which the next line puts back.
    m_wide.setDataSize_CAUTION((units - dropped) * 2);
    m_wide.appendChar2(0, 0);
    // An 8-bit form of as many bytes as there are units loses the same characters, and may stay.
    m_ansiValid = m_ansiValid && m_ansi.getSize() == units;
    // The text "héllo" has 5 units but 6 bytes in UTF-8, so that form is given up, while an ANSI
    // form of 5 bytes is shortened along with the wide one.
    m_utf8Valid = m_utf8Valid && m_utf8.getSize() == units;
    if (m_ansiValid) m_ansi.shorten(dropped);
    if (m_utf8Valid) m_utf8.shorten(dropped);
    m_countedBytes = 0;
    // Set by hand because changedWide is not called here: it would name the wide form alone, and
    // the shortened 8-bit forms are to stay valid.
    m_edited = true;
    return true;
}

int XString::utf16CharAt(int i) const {
    // Outside the text the result is 0, the same as for a failed conversion.
    if (!makeWide(true) || i < 0 || static_cast<unsigned int>(i) >= wideTextSize() / 2) return 0;
    return zvGetUnaligned16(zvIsLittleEndian(), m_wide.getData2() + 2 * static_cast<size_t>(i));
}

int XString::utf32CharAt(int i) const {
    // The index counts whole characters here, while utf16CharAt counts units, so the two drift
    // apart after a character beyond U+FFFF.
    if (!makeWide(false) || i < 0 || static_cast<unsigned int>(i) >= wideTextSize() / 4) return 0;
    return static_cast<int>(zvGetUnaligned32(zvIsLittleEndian(), m_wide.getData2() + 4 * static_cast<size_t>(i)));
}

int XString::wideCharAt(int i) const { return sizeof(wchar_t) == 2 ? utf16CharAt(i) : utf32CharAt(i); }

// The cast to int comes before the subtraction, so a size of 0 gives -1, for which wideCharAt
// returns 0.
int XString::lastWideChar() const { return wideCharAt(static_cast<int>(getSizeWideChar() / sizeof(wchar_t)) - 1); }

char XString::ansiCharAt(int i) const { return i < 0 ? '\0' : getAnsiSb().charAt(static_cast<unsigned int>(i)); }

// ---- Values ----

int XString::intValue() const { return getUtf8Sb().intValue(); }

double XString::doubleValue() const { return getUtf8Sb().doubleValue(); }

bool XString::isValidUtf8() const { return getUtf8Sb().isValidUtf8(); }

bool XString::isHexidecimal() const { return ansiFirst().isHexidecimal(); }

bool XString::is7bit() const { return ansiFirst().is7bit(0); }

void XString::canonicalizeHexString() {
    // Two digits make a byte, so an odd number of them gets a leading zero: "ABC" becomes "0ABC".
    if (getUsAsciiSb().getSize() % 2) prependUtf8("0");
}

int XString::toMemoryAddress() const {
    const StringBuffer& hex = getUsAsciiSb();
    // Exactly eight digits fill the four bytes of the int; anything else gives 0.
    if (hex.getSize() != 8 || !hex.isHexidecimal()) return 0;
    int address = 0;
    // The bytes go into memory in the order of the text, the reverse of what appendMemoryAddress
    // does for a pointer of four bytes. On a little-endian machine "01000000" gives 1.
    zv_hexStringToBinary(hex.getString(), 8, reinterpret_cast<unsigned char*>(&address));
    return address;
}
