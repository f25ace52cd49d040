#pragma once

#include <cstddef>

class DataBuffer;
class StringBuffer;

// Bytes as one big number, most significant first, and the same number written with other digits. `digits` is the
// alphabet, its length the base. Leading zeros are left to the caller: the number zero is no text and no bytes. The
// time grows with the square of the length. Both append, and fail only when memory is short.
bool bytesToNumeral(const unsigned char* bytes, size_t n, const char* digits, StringBuffer& out);
// All n characters must be digits.
bool numeralToBytes(const char* text, size_t n, const char* digits, DataBuffer& out);
