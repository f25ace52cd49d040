#pragma once

#include <cstdint>

#include "codec/gzip/GzipHeader.h"

class InflateState;
class LogBase;
class ProgressMonitor;
class _zvDataSource;
class _zvIoParams;
class _zvOutput;

// The gzip container (RFC 1952): single members, from the header to the CRC-32 and length of the data.
//
// Data that end inside the deflate stream, or differ from their trailer, are a failure; the output has what was decoded
// by then. Only a trailer that is missing as a whole is forgiven.
class Gzip {
  public:
    // ---- Writing; outputs that are buffers are appended to ----
    // Compresses the rest of the source.
    static bool gzipSource(_zvDataSource& source, int level, _zvOutput& output, const GzipHeader& header,
                           _zvIoParams& params, LogBase& log);
    static bool gzipSourceToDb(_zvDataSource& source, int level, DataBuffer& out, _zvIoParams& params, LogBase& log);
    static bool gzipDb(const DataBuffer& in, int level, DataBuffer& out, LogBase& log, ProgressMonitor* monitor);
    // With the file's name and time in the header.
    static bool gzipFile(const char* inPath, const char* outPath, ProgressMonitor* monitor, LogBase& log);

    static void writeDefaultGzipHeader(DataBuffer& out) { GzipHeader().write(out); }
    static void writeGzipTrailer(DataBuffer& out, unsigned int crc, uint64_t size);

    // ---- Reading one member ----
    // Answers the header's length, 0 on failure.
    static unsigned int consumeGzipHeader(_zvDataSource& source, unsigned int timeoutMs, _zvIoParams& params,
                                          LogBase& log);
    // May read further in the source than the member goes.
    static bool unGzipSource(_zvDataSource& source, _zvOutput& output, _zvIoParams& params, LogBase& log,
                             unsigned int timeoutMs);
    // These replace the output.
    static bool unGzipData(const DataBuffer& in, DataBuffer& out, LogBase& log, ProgressMonitor* monitor);
    static bool unGzipFile(const char* path, DataBuffer& out, LogBase& log, ProgressMonitor* monitor);
    static bool unGzipFile2(const char* inPath, const char* outPath, LogBase& log, ProgressMonitor* monitor);
    // Replaces a file by its content. The gzip data begin at gzBeginIndex; what stands before them stays.
    static bool inPlaceUnGzipFile(const char* path, long long gzBeginIndex, LogBase& log, ProgressMonitor* monitor);

    static constexpr unsigned int kTrailerSize = 8;
    // Whether a member that has no more input was whole, by the n bytes that followed its deflate data.
    static bool checkEnd(const InflateState& decoder, const unsigned char* trailer, unsigned int n, LogBase& log);
};
