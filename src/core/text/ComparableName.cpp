#include <algorithm>
#include <unordered_map>

#include "core/text/_zvUtf.h"
#include "core/text/NameBytes.h"
#include "core/text/tables/AccentedLetters.h"

namespace {

struct Parts {
    char16_t base, accent;
};

const std::unordered_map<char16_t, Parts>& partsOfLetters() {
    static const std::unordered_map<char16_t, Parts> all = [] {
        std::unordered_map<char16_t, Parts> found;
        for (int i = 0; i < numAccentedLetters; ++i)
            for (const char16_t* pair = accentedLetters[i].pairs; *pair; pair += 2)
                found[pair[0]] = {pair[1], accentedLetters[i].accent};
        return found;
    }();
    return all;
}

void append(uint32_t character, StringBuffer& out) {
    char utf8[6];
    unsigned int n = 0;
    if (_zvUtf::oneUtf32ToUtf8(character, utf8, n)) out.appendN(utf8, n);
}

void appendParts(char16_t letter, StringBuffer& out) {
    // Korean syllables are put together by rule.
    constexpr int kFirstSyllable = 0xAC00, kNumSyllables = 11172, kFirstLead = 0x1100, kFirstVowel = 0x1161,
                  kBeforeFirstTail = 0x11A7, kNumVowels = 21, kNumTails = 28;
    if (const int syllable = letter - kFirstSyllable; syllable >= 0 && syllable < kNumSyllables) {
        append(kFirstLead + syllable / (kNumVowels * kNumTails), out);
        append(kFirstVowel + syllable / kNumTails % kNumVowels, out);
        if (syllable % kNumTails) append(kBeforeFirstTail + syllable % kNumTails, out);
        return;
    }
    const auto found = partsOfLetters().find(letter);
    if (found == partsOfLetters().end()) return append(letter, out);
    appendParts(found->second.base, out);
    append(found->second.accent, out);
}

}  // namespace

StringBuffer comparableName(const char* text) {
    const StringBuffer given(text);
    if (given.is7bit(0)) return given;
    const auto* const p = reinterpret_cast<const unsigned char*>(given.getString());
    StringBuffer name;
    for (unsigned int i = 0, start; (start = i) < given.getSize();) {
        const uint32_t units = _zvUtf::utf16FromUtf8(p, i);
        if (_zvUtf::trailingUtf16Char(units))
            name.appendN(given.getString() + start, i - start);
        else
            appendParts(_zvUtf::leadingUtf16Char(units), name);
    }
    return name;
}
