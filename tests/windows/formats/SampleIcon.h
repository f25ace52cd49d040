#pragma once

#include <string>
#include <vector>

inline std::string littleEndian(uint64_t value, size_t size) {
    std::string bytes;
    for (; bytes.size() < size; value >>= 8) bytes += static_cast<char>(value);
    return bytes;
}

// An .ico file with these for images.
inline std::string iconFileOf(const std::vector<std::string>& images) {
    std::string file = littleEndian(0x10000, 4) + littleEndian(images.size(), 2), data;
    for (const std::string& image : images) {
        file += littleEndian(0x1010, 4) + littleEndian(1, 2) + littleEndian(32, 2) + littleEndian(image.size(), 4) +
                littleEndian(6 + 16 * images.size() + data.size(), 4);
        data += image;
    }
    return file + data;
}
