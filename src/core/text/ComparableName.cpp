/*
 * Brings text with accents into a form that doesn't depend on how the accents were written.
 * comparableName takes letters apart into base and accents, and Korean syllables into their parts.
 * composedText takes letters apart as well, but then sorts the accents behind each letter and
 * joins those for which a single letter exists. Both return text of ASCII alone as it came, and
 * both rest on the table accentedLetters, which AccentedParts indexes by letter for taking apart
 * and accented searches for joining.
 */
#include <algorithm>
#include <string>

#include "core/base/Lasting.h"
#include "core/text/_zvUtf.h"
#include "core/text/NameBytes.h"
#include "core/text/tables/AccentedLetters.h"

namespace {

struct Parts {
    char16_t base, accent;
};

struct AccentedParts {
    // The constructor writes by letter without a check, so each accented letter in the table has
    // to be below this.
    static constexpr int kEnd = 0x3100;  // no letter behind it has an accent
    Parts of[kEnd] = {};
    AccentedParts() {
        for (int i = 0; i < numAccentedLetters; ++i)
            for (const char16_t* pair = accentedLetters[i].pairs; *pair; pair += 2)
                of[pair[0]] = {pair[1], accentedLetters[i].accent};
    }
};

// Null for a letter without an accent.
const Parts* partsOf(char16_t letter) {
    const Parts* const parts = letter < AccentedParts::kEnd ? &lasting<AccentedParts>().of[letter] : nullptr;
    return parts && parts->base ? parts : nullptr;
}

void append(uint32_t character, StringBuffer& out) {
    char utf8[6];
    unsigned int n = 0;
    // A character that can't be written as UTF-8 is left out.
    if (_zvUtf::oneUtf32ToUtf8(character, utf8, n)) out.appendN(utf8, n);
}

void appendParts(char16_t letter, StringBuffer& out) {
    // Korean syllables are put together by rule.
    constexpr int kFirstSyllable = 0xAC00, kNumSyllables = 11172, kFirstLead = 0x1100, kFirstVowel = 0x1161,
                  kBeforeFirstTail = 0x11A7, kNumVowels = 21, kNumTails = 28;
    // Syllables are numbered by lead, then vowel, then tail. U+D55C is number 10588: 10588 / 588 =
    // 18 gives the lead U+1112, 378 % 21 = 0 the vowel U+1161, and 10588 % 28 = 4 the tail U+11AB.
    // A remainder of 0 means that there is no tail.
    if (const int syllable = letter - kFirstSyllable; syllable >= 0 && syllable < kNumSyllables) {
        append(kFirstLead + syllable / (kNumVowels * kNumTails), out);
        append(kFirstVowel + syllable / kNumTails % kNumVowels, out);
        if (syllable % kNumTails) append(kBeforeFirstTail + syllable % kNumTails, out);
        return;
    }
    const Parts* const parts = partsOf(letter);
    if (!parts) return append(letter, out);
    // The base may have an accent of its own, so it is taken apart first; the innermost accent
    // then comes right behind the bare letter.
    appendParts(parts->base, out);
    append(parts->accent, out);
}

// Leaves Korean syllables whole, since accented couldn't put them together again.
void appendParts(char16_t letter, std::u32string& out) {
    const Parts* const parts = partsOf(letter);
    if (!parts) return out.push_back(letter);
    appendParts(parts->base, out);
    out.push_back(parts->accent);
}

bool isAccent(char32_t c) {
    return std::any_of(accentedLetters, accentedLetters + numAccentedLetters,
                       [c](const AccentedLetters& row) { return row.accent == c; });
}

// 0 when Unicode has no such letter.
char32_t accented(char32_t base, char32_t accent) {
    for (int i = 0; i < numAccentedLetters; ++i) {
        if (accentedLetters[i].accent != accent) continue;
        for (const char16_t* pair = accentedLetters[i].pairs; *pair; pair += 2)
            if (pair[1] == base) return pair[0];
    }
    return 0;
}

// Those that hang on the letter come first, then those below it, then those above.
int placeOfAccent(char32_t accent) {
    constexpr char32_t kHorn = 0x31B, kCedilla = 0x327, kOgonek = 0x328, kFirstBelow = 0x323, kLastBelow = 0x331;
    // Asked first, because cedilla and ogonek lie within the range that the next line takes for
    // accents below.
    if (accent == kHorn || accent == kCedilla || accent == kOgonek) return 0;
    return accent >= kFirstBelow && accent <= kLastBelow ? 1 : 2;
}

}  // namespace

StringBuffer composedText(const char* text) {
    StringBuffer composed(text);
    if (composed.is7bit(0)) return composed;
    std::u32string letters;
    const StringBuffer given(text);
    const auto* const p = reinterpret_cast<const unsigned char*>(given.getString());
    for (unsigned int i = 0; i < given.getSize();) {
        // This call moves i behind the character; the loop has no other step.
        const uint32_t units = _zvUtf::utf16FromUtf8(p, i);
        const char32_t leading = _zvUtf::leadingUtf16Char(units), trailing = _zvUtf::trailingUtf16Char(units);
        // A surrogate pair becomes one character: D83D and DE00 give 10000 + F400 + 200 = 1F600.
        // Such characters are not looked up for accents.
        if (trailing)
            letters.push_back(0x10000 + ((leading & 0x3FF) << 10) + (trailing & 0x3FF));
        else
            appendParts(static_cast<char16_t>(leading), letters);
    }
    composed.clear();
    for (auto next = letters.begin(); next != letters.end();) {
        // Whatever comes first counts as the letter, even an accent at the start of the text.
        char32_t letter = *next++;
        const auto accents = next;
        next = std::find_if_not(next, letters.end(), isAccent);
        // The sort has to be stable: of two accents in the same place, the one written first stays
        // nearer to the letter.
        std::stable_sort(accents, next, [](char32_t a, char32_t b) { return placeOfAccent(a) < placeOfAccent(b); });
        // letter is captured by reference, so an accent that fits changes the letter on which the
        // next one is tried. Accents without a joint letter are kept and written behind it in
        // their order.
        const auto rest = std::remove_if(accents, next, [&letter](char32_t accent) {
            const char32_t both = accented(letter, accent);
            if (both) letter = both;
            return both != 0;
        });
        append(letter, composed);
        for (auto accent = accents; accent != rest; ++accent) append(*accent, composed);
    }
    return composed;
}

StringBuffer comparableName(const char* text) {
    const StringBuffer given(text);
    if (given.is7bit(0)) return given;
    const auto* const p = reinterpret_cast<const unsigned char*>(given.getString());
    StringBuffer name;
    // start to i are the bytes of one character. One beyond U+FFFF is copied as it stands, since
    // appendParts takes a single unit.
    for (unsigned int i = 0, start; (start = i) < given.getSize();) {
        const uint32_t units = _zvUtf::utf16FromUtf8(p, i);
        if (_zvUtf::trailingUtf16Char(units))
            name.appendN(given.getString() + start, i - start);
        else
            appendParts(_zvUtf::leadingUtf16Char(units), name);
    }
    return name;
}
