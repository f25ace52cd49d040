#pragma once

#include <cstdint>

class DataBuffer;
class ExtPtrArray;
class LogBase;
class _zvDataSource;

// The XMP packets of TIFF files. A source is read from its beginning, and `size` is that of the whole file. Files whose
// parts overlap so much, or whose directories lead back to each other, that reading them takes more than twice the file
// are refused.
class _zvTiff {
  public:
    static bool isTiffSrc(_zvDataSource& source, LogBase& log);

    // Appends a _zvXmpItem for each packet.
    static bool loadTiff(_zvDataSource& source, uint64_t size, ExtPtrArray& items, LogBase& log);
    // Replaces `out` by the file with these packets in place of its own. New ones take the place of removed ones at
    // the end, or come last in the last directory. Everything moves, and pictures stay the same byte for byte; so files
    // that point to data in ways that aren't known here are refused.
    static bool writeTiff(_zvDataSource& source, uint64_t size, DataBuffer& out, const ExtPtrArray& items,
                          LogBase& log);
};
