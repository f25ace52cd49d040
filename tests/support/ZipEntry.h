#pragma once

#include <string>

// The one entry of an archive, through which other programs read and write the bare streams of a compression method.
struct ZipEntry {
    int method = 0, flags = 0;
    std::string stream;
    unsigned int crc = 0, size = 0;  // of the content

    ZipEntry(int method, int flags, const std::string& stream, const std::string& content);
    // Of an archive whose first entry has its sizes in front.
    explicit ZipEntry(const std::string& archive);

    // The entry's name is "data".
    std::string archive() const;
};
