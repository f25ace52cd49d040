#pragma once

class DataBuffer;
class LogBase;
class _zvIoParams;

// What each compression algorithm does for ZelvaneCompress, where the calls are explained. An object keeps its streams
// in pieces, and whatever memory it can use again.
class Codec {
  public:
    virtual ~Codec() = default;
    // By its number there; null when it can't be had.
    static Codec* create(int algorithm, LogBase& log);

    // ---- Whole data. The level concerns those algorithms that have some. ----
    virtual bool compress(const DataBuffer& in, DataBuffer& out, int level, _zvIoParams& params, LogBase& log) = 0;
    virtual bool decompress(const DataBuffer& in, DataBuffer& out, _zvIoParams& params, LogBase& log) = 0;
    virtual bool compressFile(const char* from, const char* to, int level, _zvIoParams& params, LogBase& log) = 0;
    virtual bool decompressFile(const char* from, const char* to, _zvIoParams& params, LogBase& log) = 0;

    // ---- Data in pieces ----
    virtual bool beginCompress(const DataBuffer& in, DataBuffer& out, _zvIoParams& params, LogBase& log) = 0;
    virtual bool moreCompress(const DataBuffer& in, DataBuffer& out, _zvIoParams& params, LogBase& log) = 0;
    virtual bool endCompress(DataBuffer& out, _zvIoParams& params, LogBase& log) = 0;
    virtual bool beginDecompress(const DataBuffer& in, DataBuffer& out, _zvIoParams& params, LogBase& log) = 0;
    virtual bool moreDecompress(const DataBuffer& in, DataBuffer& out, _zvIoParams& params, LogBase& log) = 0;
    virtual bool endDecompress(LogBase& log) = 0;
    // Whether the end is missing that endDecompress doesn't insist on.
    virtual bool lacksEnd() const { return false; }
};
