#pragma once

#include <string>

#include "core/buffers/DataBuffer.h"

// Bytes as hexadecimal in the tables of tests; blanks may stand between the digits.
inline std::string fromHex(const std::string& hex) {
    auto value = [](char c) { return c <= '9' ? c - '0' : (c | 0x20) - 'a' + 10; };
    std::string bytes;
    int high = -1;
    for (char c : hex) {
        if (c == ' ') continue;
        if (high >= 0) bytes += static_cast<char>(high << 4 | value(c));
        high = high < 0 ? value(c) : -1;
    }
    return bytes;
}

inline std::string toHex(const void* data, size_t n) {
    std::string hex;
    for (size_t i = 0; i < n; ++i) {
        const unsigned char byte = static_cast<const unsigned char*>(data)[i];
        hex += "0123456789abcdef"[byte >> 4];
        hex += "0123456789abcdef"[byte & 15];
    }
    return hex;
}
inline std::string toHex(const std::string& bytes) { return toHex(bytes.data(), bytes.size()); }
inline std::string toHex(const DataBuffer& bytes) { return toHex(bytes.getData2(), bytes.getSize()); }

inline std::string stringOf(const DataBuffer& bytes) {
    return std::string(reinterpret_cast<const char*>(bytes.getDataSafe4()), bytes.getSize());
}
inline const unsigned char* bytesOf(const std::string& s) { return reinterpret_cast<const unsigned char*>(s.data()); }
