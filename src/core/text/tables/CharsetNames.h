#pragma once

// The names are stored in place, so that the tables need no work when the library is loaded.
struct CharsetAlias {
    char name[30];
    unsigned short codePage;
};

struct CharsetName {
    unsigned short codePage;
    char name[30];
};

extern const CharsetAlias charsetAliases[];
extern const int numCharsetAliases;
extern const CharsetName charsetNames[];
extern const int numCharsetNames;
