#pragma once

// GB18030 is GBK with more characters, most of them in codes of four bytes that mean nothing in GBK. So code page 936,
// which stands for both, reads them; it writes GBK.

// The character that GB18030 adds and that begins at p, with its length in bytes. 0 when there is none.
char32_t readGb18030(const unsigned char* p, const unsigned char* end, unsigned int& length);
// How many of the bytes are whole characters. The text begins with one.
unsigned int wholeGb18030(const unsigned char* text, unsigned int n);

// The tables. Up to the next row's code the characters follow each other, or there are none, behind a row with 0. Codes
// of four bytes go by their number.
struct Gb18030Run {
    char16_t code, character;
};
extern const Gb18030Run gb18030Pairs[], gb18030Quads[];
extern const int numGb18030Pairs, numGb18030Quads;
