#pragma once

#include <cstddef>

// The loops under ContentCoding's base64 members.

// The quick variants know the alphabets, and the values below, by their addresses; of a copy the work is slower.
extern const char kBase64Standard[65];
extern const char kBase64UrlSafe[65];

// Writes 4 characters for each of the `groups` three bytes. Up to kBase64Excess characters behind them may be written
// too; `available` bytes can be read at `in`.
constexpr size_t kBase64Excess = 28;
void base64EncodeGroups(const unsigned char* in, size_t groups, size_t available, const char* alphabet, char* out);

// Values of characters: below 64 a digit, else one of these.
constexpr unsigned char kBase64Skip = 0x80;
constexpr unsigned char kBase64End = 0xC0;
struct Base64Values {
    unsigned char of[256];
};
extern const Base64Values kBase64StandardValues;

// Decodes to the first ending character, skipping others, and answers the number of bytes. Bits that fill no byte are
// dropped. `out` has room for n * 3 / 4 + 8 bytes, all of which may be written. It may run into the text when it
// begins at least kBase64InPlaceLead bytes before it.
constexpr size_t kBase64InPlaceLead = 32;
size_t base64Decode(const unsigned char* text, size_t n, const Base64Values& values, unsigned char* out);

// The variants for processors with AVX2, for the alphabets above. They do what they can of the start: encoding answers
// how many groups that was; decoding moves `text` along, answers the number of bytes, and writes up to 8 more behind
// them.
size_t base64EncodeAvx2(const unsigned char* in, size_t groups, size_t available, const char* alphabet, char* out);
size_t base64DecodeAvx2(const unsigned char*& text, const unsigned char* end, unsigned char* out);

// The same for processors with AVX-512 VBMI. Encoding reads and writes no more than the groups; decoding writes exactly
// what it answers.
size_t base64EncodeVbmi(const unsigned char* in, size_t groups, const char* alphabet, char* out);
size_t base64DecodeVbmi(const unsigned char*& text, const unsigned char* end, unsigned char* out);
