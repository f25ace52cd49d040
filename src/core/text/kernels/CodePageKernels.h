#pragma once

class CodePageTable;

// The loops between a code page's bytes and UTF-16, with the contract of UtfKernels.h: they convert the characters that
// start before `limit`, stop in front of one without a mapping, and answer the end of what they wrote.

// Writes at most 2 bytes for each byte read.
unsigned char* codePageToUtf16(const CodePageTable& table, const unsigned char*& in, const unsigned char* limit,
                               const unsigned char* end, unsigned char* out);

// Writes at most 2 bytes for each unit, and may touch one more. An odd last byte is left.
unsigned char* utf16ToCodePage(const CodePageTable& table, const unsigned char*& in, const unsigned char* limit,
                               unsigned char* out);
