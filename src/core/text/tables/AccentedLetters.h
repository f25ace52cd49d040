#pragma once

// The letters that Unicode also has as another letter and an accent (version 14), in pairs: with and without it.
struct AccentedLetters {
    char16_t accent;
    const char16_t* pairs;
};
extern const AccentedLetters accentedLetters[];
extern const int numAccentedLetters;
