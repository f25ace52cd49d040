#pragma once

#include <cstddef>
#include <cstdint>

// The quick way for text that is plain ASCII, 16 bytes at a time: it has the same units in every form but for their
// width. Zero units don't count as plain text. The pointers may have any alignment.

bool asciiOnly(const void* text, size_t n);

// False when another character occurs; out may hold part of the text then.
bool asciiToUnits16(const char* text, size_t n, void* out);
bool asciiToUnits32(const char* text, size_t n, void* out);
bool units16ToAscii(const void* units, size_t n, char* out);
bool units32ToAscii(const void* units, size_t n, char* out);

// The units before the zero unit.
size_t units16Length(const void* text);
size_t units32Length(const void* text);
