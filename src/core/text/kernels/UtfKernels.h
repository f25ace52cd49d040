#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>

// The loops between UTF-8 and UTF-16 (little-endian, at any address), on plain memory. They convert the characters that
// start before `limit` and may read on to `end`; when they return with `in` below `limit`, what stands there is no
// character. They answer the end of what they wrote.

// Writes at most 2 bytes for each byte read, and a pair of units for a character that reaches past the limit.
unsigned char* utf8ToUtf16(const unsigned char*& in, const unsigned char* limit, const unsigned char* end,
                           unsigned char* out);

// Writes at most 3 bytes for each unit and 3 more. Zero units vanish; a surrogate without a partner becomes U+FFFD.
// With allow4Byte off, the halves of a pair are written as three bytes each. Never stops early; an odd last byte is
// left.
unsigned char* utf16ToUtf8(const unsigned char*& in, const unsigned char* limit, const unsigned char* end,
                           unsigned char* out, bool allow4Byte);

// How many bytes so many units take at most; a pair counts as six.
size_t utf8RoomOf(const unsigned char* in, size_t units);

inline uint16_t loadUnit(const unsigned char* p) {
    uint16_t unit;
    memcpy(&unit, p, sizeof unit);
    return unit;
}

inline void storeUnit(unsigned char* p, unsigned int unit) {
    uint16_t u = static_cast<uint16_t>(unit);
    memcpy(p, &u, sizeof u);
}

// From a character's first byte on: passes over well-formed UTF-8, surrogates excluded, as far as it comes in long
// steps. What it answers begins a character, too, or is wrong.
const unsigned char* passUtf8(const unsigned char* p, const unsigned char* limit);

// As many ASCII bytes from `in` as come in blocks of 16, widened to units.
void widenAscii(const unsigned char*& in, const unsigned char* end, unsigned char*& out);
// The same back, for units from U+0001 to U+007F.
void narrowAscii(const unsigned char*& in, const unsigned char* end, unsigned char*& out);

#if defined(__x86_64__)
// Where the character of up to three bytes begins that doesn't end in front of `in`; without one, `in`.
inline const unsigned char* unfinishedCharacter(const unsigned char* in) {
    return in[-1] >= 0xC0 ? in - 1 : in[-2] >= 0xE0 ? in - 2 : in;
}

// Variants for processors with SSSE3, for the common characters: they stop at others, and near the limit.
// This one looks at the two bytes in front of `in`, which have to end a character.
unsigned char* utf8ToUtf16Ssse3(const unsigned char*& in, const unsigned char* limit, unsigned char* out);
// Only characters of three bytes, eight at a time.
unsigned char* utf8ThreesToUtf16Ssse3(const unsigned char*& in, const unsigned char* limit, unsigned char* out);
unsigned char* utf16ToUtf8Ssse3(const unsigned char*& in, const unsigned char* limit, unsigned char* out);
// The same for processors with AVX-512 VBMI, for all lengths up to three bytes.
// What utf8RoomOf counts beyond one byte a unit. Sets `done` to how many units it has looked at.
size_t utf8RoomBeyondVbmi(const unsigned char* in, size_t units, size_t& done);
unsigned char* utf8ToUtf16Vbmi(const unsigned char*& in, const unsigned char* limit, unsigned char* out);
unsigned char* utf16ToUtf8Vbmi(const unsigned char*& in, const unsigned char* limit, unsigned char* out);
// For those with AVX2, and at least 32 bytes.
const unsigned char* passUtf8Avx2(const unsigned char* p, const unsigned char* limit);
#endif
