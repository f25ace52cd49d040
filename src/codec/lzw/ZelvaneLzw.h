#pragma once

class DataBuffer;
class LogBase;
class _zvDataSource;
class _zvIoParams;
class _zvOutput;

// The LZW data of the Unix compress program (.Z files), whole streams only: codes of 9 to 16 bits behind a byte of
// flags and, where asked for, two magic bytes before it.
class ZelvaneLzw {
  public:
    ZelvaneLzw() = default;
    virtual ~ZelvaneLzw() = default;

    static bool compressLzwSource64(_zvDataSource& source, _zvOutput& output, bool withMagic, _zvIoParams& params,
                                    LogBase& log);
    static bool decompressLzwSource64(_zvDataSource& source, _zvOutput& output, bool withMagic, _zvIoParams& params,
                                      LogBase& log);

    // ---- Without the magic bytes ----
    static bool CompressLzw(_zvDataSource& source, _zvOutput& output, _zvIoParams& params, LogBase& log);
    static bool UncompressLzw(_zvDataSource& source, _zvOutput& output, _zvIoParams& params, LogBase& log);
    // These append; nothing gives nothing.
    static bool CompressDb(const DataBuffer& in, DataBuffer& out, _zvIoParams& params, LogBase& log);
    static bool UncompressDb(const DataBuffer& in, DataBuffer& out, _zvIoParams& params, LogBase& log);
    static bool CompressFileLzw(const char* inPath, const char* outPath, _zvIoParams& params, LogBase& log);
    static bool UncompressFileLzw(const char* inPath, const char* outPath, _zvIoParams& params, LogBase& log);
};
