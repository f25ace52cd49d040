#pragma once

// Writes the UTF-8 form of a Windows-1252 character and answers its length, 1 to 3. The five bytes that the code page
// leaves undefined stand for the code points of the same value.
unsigned int windows1252ToUtf8(unsigned char byte, char out[3]);
