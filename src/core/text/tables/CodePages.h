#pragma once

// The mapping of a code page, as a text of runs: the first code, the number of codes, and the character of each. Two
// lists of them follow each other, both ended by a code of 0: the mapping itself, and characters that are only written.
// What comes first counts where a code or a character occurs again. Last of all comes what another page has.
struct CodePageText {
    int codePage;
    bool isLowerAscii;  // 00 to 7F stand for themselves and aren't in the text
    int rest;           // the code page that has the rest of the mapping, or 0
    const char16_t* runs;
};

// In ascending order of their numbers.
extern const CodePageText codePageTexts[];
extern const int numCodePageTexts;
constexpr int kMaxCodePageTexts = 128;
