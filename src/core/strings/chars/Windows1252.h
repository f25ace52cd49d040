#pragma once

// The code point of a Windows-1252 character. The five bytes that the code page leaves undefined stand for the code
// points of the same value.
unsigned int windows1252ToUnicode(unsigned char byte);
