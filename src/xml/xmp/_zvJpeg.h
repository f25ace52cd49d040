#pragma once

class DataBuffer;
class ExtPtrArray;
class LogBase;
class _zvDataSource;

// JPEG files by their marker segments; the picture itself is never looked at. Sources are read from where they stand
// to the end of what is needed. Results are false when a file ends too early, or isn't one.
class _zvJpeg {
  public:
    // Appends a _zvXmpItem for each XMP packet.
    static bool loadJpeg(_zvDataSource& source, ExtPtrArray& items, LogBase& log);
    // These two replace `out` by the file: with these packets in place of its own, and new ones right before the
    // picture; or without its Exif and XMP segments. A packet has to fit into a segment of 64 KB.
    static bool writeJpeg(_zvDataSource& source, DataBuffer& out, const ExtPtrArray& items, LogBase& log);
    static bool writeJpegWithoutMetaData(_zvDataSource& source, DataBuffer& out, LogBase& log);
    // All are 0, and the result true, when the picture begins without a frame header.
    static bool getJpegInfo(_zvDataSource& source, unsigned int& width, unsigned int& height,
                            unsigned int& bitsPerComponent, unsigned int& numComponents, LogBase& log);
};
