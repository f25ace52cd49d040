#pragma once

struct HexDigitValues {
    constexpr HexDigitValues() {
        for (signed char& value : of) value = -1;
        for (int i = 0; i < 10; ++i) of['0' + i] = static_cast<signed char>(i);
        for (int i = 10; i < 16; ++i) of['A' + i - 10] = of['a' + i - 10] = static_cast<signed char>(i);
    }
    signed char of[256] = {};
};
inline constexpr HexDigitValues hexDigitValues;

// The value of a hexadecimal digit of either case; -1 for any other character.
inline int hexDigitValue(char c) { return hexDigitValues.of[static_cast<unsigned char>(c)]; }

// Writes a byte as two digits, in upper case unless told otherwise, and answers the place behind them.
inline char* writeHexByte(char* to, unsigned char byte, bool lowerCase = false) {
    const char* const digits = lowerCase ? "0123456789abcdef" : "0123456789ABCDEF";
    to[0] = digits[byte >> 4];
    to[1] = digits[byte & 15];
    return to + 2;
}
