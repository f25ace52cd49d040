#pragma once

// Characters whose codes the tables of two bytes don't have: four bytes in GB18030, which also has a few pairs for what
// UTF-16 writes in two units, and three in EUC-JP, behind 8F. GB18030 is GBK with more characters, so code page 936,
// which stands for both, reads them all but the private ones; it writes GBK.

// The character that begins at p, with its length in bytes. 0 when there is none.
char32_t readLongCode(int codePage, const unsigned char* p, const unsigned char* end, unsigned int& length);
// Its code, of up to four bytes. Answers how many; 0 when there is none.
unsigned int writeLongCode(int codePage, char32_t character, unsigned char* out);

// How many of the bytes are whole characters, for GB18030 and EUC-JP. The text begins with one.
unsigned int wholeLongCodes(int codePage, const unsigned char* text, unsigned int n);

// So many characters follow each other from one number on. The numbers count the codes of four bytes.
struct Gb18030Run {
    char16_t number, character, size;
};
extern const Gb18030Run gb18030Quads[];  // in ascending order of both
extern const int numGb18030Quads;
