#pragma once

// For text that arrives in pieces: how many of the bytes can be converted while more is to come. They begin with a
// whole character, and what is left belongs to the next piece. In code pages that shift between character sets a piece
// ends with a line; without a line end the answer there is 0.
unsigned int wholeCharacters(const unsigned char* text, unsigned int n, int codePage);
// Whether the code page is of those, so that who mustn't wait for a line end takes the text as it comes.
bool isConvertedByLines(int codePage);
