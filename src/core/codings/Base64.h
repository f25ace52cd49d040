#pragma once

#include <cstddef>

// The loops under ContentCoding's base64 members.

extern const char kBase64Standard[65];
extern const char kBase64UrlSafe[65];

// Writes 4 characters for each of the `groups` three bytes.
void base64EncodeGroups(const unsigned char* in, size_t groups, const char* alphabet, char* out);

// Values of characters: below 64 a digit, else one of these.
constexpr unsigned char kBase64Skip = 0x80;
constexpr unsigned char kBase64End = 0xC0;
struct Base64Values {
    unsigned char of[256];
};
extern const Base64Values kBase64StandardValues;

// Decodes to the first ending character, skipping others, and answers the number of bytes. Bits that fill no byte are
// dropped. `out` has room for n / 4 * 3 + 3 bytes, and may get bytes written behind the result within that room.
size_t base64Decode(const unsigned char* text, size_t n, const Base64Values& values, unsigned char* out);
