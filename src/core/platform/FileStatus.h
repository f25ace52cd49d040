#pragma once

#include <cstdint>

// What the system knows of a file. Times are seconds since 1970.
struct FileStatus {
    enum Type { kFile, kDirectory, kLink, kSpecial };

    bool isSameFileAs(const FileStatus& other) const {
        return number && number == other.number && device == other.device;
    }

    Type type = kSpecial;
    unsigned int mode = 0;  // the whole mode word of Unix; on Windows it follows from the type and "read-only"
    long long size = 0;
    long long modified = 0;
    long long accessed = 0;
    long long created = 0;  // on Linux, the time of the last change
    uint64_t device = 0;
    uint64_t number = 0;          // on the device; 0 where files have none
    unsigned int attributes = 0;  // as Windows has them; none on Linux
};
