/*
 * Runs the LZW coders without the magic bytes, on sources, buffers or files. The buffer and file
 * variants only set up the two ends and pass them to the source variants, so the format is decided
 * in one place.
 */
#include "codec/lzw/ZelvaneLzw.h"

#include "codec/BufferToBuffer.h"
#include "codec/FileToFile.h"
#include "core/streams/_zvIoParams.h"

bool ZelvaneLzw::CompressLzw(_zvDataSource& source, _zvOutput& output, _zvIoParams& params, LogBase& log) {
    return compressLzwSource64(source, output, false, params, log);
}

bool ZelvaneLzw::UncompressLzw(_zvDataSource& source, _zvOutput& output, _zvIoParams& params, LogBase& log) {
    return decompressLzwSource64(source, output, false, params, log);
}

bool ZelvaneLzw::CompressDb(const DataBuffer& in, DataBuffer& out, _zvIoParams& params, LogBase& log) {
    BufferToBuffer ends(in, out);
    // Without this check, empty input would still yield the flags byte; in the other direction it
    // would fail for want of a header.
    return in.empty() || CompressLzw(ends.m_source, ends.m_output, params, log);
}

bool ZelvaneLzw::UncompressDb(const DataBuffer& in, DataBuffer& out, _zvIoParams& params, LogBase& log) {
    BufferToBuffer ends(in, out);
    return in.empty() || UncompressLzw(ends.m_source, ends.m_output, params, log);
}

bool ZelvaneLzw::CompressFileLzw(const char* inPath, const char* outPath, _zvIoParams& params, LogBase& log) {
    FileToFile files;
    // The coder runs only once both paths are open, and close() is then reached even if coding
    // failed.
    return files.open(inPath, outPath, params.m_progressMonitor, log) &&
           files.close(CompressLzw(files.m_source, files.m_output, params, log), log);
}

bool ZelvaneLzw::UncompressFileLzw(const char* inPath, const char* outPath, _zvIoParams& params, LogBase& log) {
    FileToFile files;
    return files.open(inPath, outPath, params.m_progressMonitor, log) &&
           files.close(UncompressLzw(files.m_source, files.m_output, params, log), log);
}
