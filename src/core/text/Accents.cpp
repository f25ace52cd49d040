#include "core/text/Accents.h"

#include <algorithm>
#include <string>

#include "core/base/Lasting.h"
#include "core/strings/chars/Utf8Char.h"
#include "core/text/tables/AccentedLetters.h"

namespace {

struct Parts {
    char16_t base, accent;
};

struct AccentedParts {
    static constexpr int kEnd = 0x3100;  // no letter behind it has an accent
    Parts of[kEnd] = {};
    AccentedParts() {
        for (int i = 0; i < numAccentedLetters; ++i)
            for (const char16_t* pair = accentedLetters[i].pairs; *pair; pair += 2)
                of[pair[0]] = {pair[1], accentedLetters[i].accent};
    }
};

void appendParts(char32_t letter, std::u32string& out) {
    const Parts parts = letter < AccentedParts::kEnd ? lasting<AccentedParts>().of[letter] : Parts{};
    if (!parts.base) return out.push_back(letter);
    appendParts(parts.base, out);
    out.push_back(parts.accent);
}

// The letters without their accents, each followed by those.
std::u32string takenApart(const StringBuffer& text) {
    std::u32string letters;
    for (const char *p = text.getString(), *const end = p + text.getSize(); p < end;)
        appendParts(nextUtf8Char(p, end), letters);
    return letters;
}

// Korean syllables are put together by rule.
void appendSyllableParts(char32_t letter, StringBuffer& out) {
    constexpr char32_t kFirstSyllable = 0xAC00, kNumSyllables = 11172, kFirstLead = 0x1100, kFirstVowel = 0x1161,
                       kBeforeFirstTail = 0x11A7, kNumVowels = 21, kNumTails = 28;
    const char32_t syllable = letter - kFirstSyllable;
    if (letter < kFirstSyllable || syllable >= kNumSyllables) {
        appendUtf8Char(out, letter);
        return;
    }
    appendUtf8Char(out, kFirstLead + syllable / (kNumVowels * kNumTails));
    appendUtf8Char(out, kFirstVowel + syllable / kNumTails % kNumVowels);
    if (syllable % kNumTails) appendUtf8Char(out, kBeforeFirstTail + syllable % kNumTails);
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
    if (accent == kHorn || accent == kCedilla || accent == kOgonek) return 0;
    return accent >= kFirstBelow && accent <= kLastBelow ? 1 : 2;
}

}  // namespace

StringBuffer comparableName(const char* text) {
    StringBuffer name(text);
    if (name.is7bit(0)) return name;
    const std::u32string letters = takenApart(name);
    name.clear();
    for (const char32_t letter : letters) appendSyllableParts(letter, name);
    return name;
}

StringBuffer composedText(const char* text) {
    StringBuffer composed(text);
    if (composed.is7bit(0)) return composed;
    std::u32string letters = takenApart(composed);
    composed.clear();
    for (auto next = letters.begin(); next != letters.end();) {
        char32_t letter = *next++;
        const auto accents = next;
        next = std::find_if_not(next, letters.end(), isAccent);
        std::stable_sort(accents, next, [](char32_t a, char32_t b) { return placeOfAccent(a) < placeOfAccent(b); });
        const auto rest = std::remove_if(accents, next, [&letter](char32_t accent) {
            const char32_t both = accented(letter, accent);
            if (both) letter = both;
            return both != 0;
        });
        appendUtf8Char(composed, letter);
        for (auto accent = accents; accent != rest; ++accent) appendUtf8Char(composed, *accent);
    }
    return composed;
}
