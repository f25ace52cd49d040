#pragma once

#include <cstdint>

// Decimal numbers as 60 bits, from which the text comes back as it was written: "-122.4194155" or "12345678901234".
// All with up to 16 digits fit, and those with 17 as they stand for doubles below 1000. Exponents and superfluous zeros
// in front don't.

constexpr unsigned int kDecimalBits = 60;
constexpr unsigned int kDecimalRoom = 50;  // what writing one may touch; the text itself has 20 bytes at most

// False when the text isn't of that kind. It has at least 8 bytes.
bool zvPackDecimal(const char* p, unsigned int n, uint64_t& code);
unsigned int zvUnpackDecimal(uint64_t code, char* out);  // answers the length
