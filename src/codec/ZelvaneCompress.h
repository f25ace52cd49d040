#pragma once

class Codec;
class DataBuffer;
class LogBase;
class XString;
class _zvIoParams;

// One face for every compression algorithm: whole buffers, file to file, and streams in pieces (Begin, any number of
// More, End, all with the same algorithm). Buffers are appended to, but for whole gzip data, which replace the output.
//
// No lock: the owner serialises the calls. After a failure inside a stream, start again with Begin.
class ZelvaneCompress {
  public:
    enum Algorithm { kNone = 0, kDeflate = 1, kBzip2 = 2, kLzw = 3, kPpmd = 4, kZlib = 5, kGzip = 6 };

    ZelvaneCompress() = default;
    virtual ~ZelvaneCompress();

    ZelvaneCompress(const ZelvaneCompress&) = delete;
    ZelvaneCompress& operator=(const ZelvaneCompress&) = delete;

    bool Compress(const DataBuffer& in, DataBuffer& out, _zvIoParams& params, LogBase& log);
    bool Decompress(const DataBuffer& in, DataBuffer& out, _zvIoParams& params, LogBase& log);
    bool CompressFile(const XString& inPath, const XString& outPath, _zvIoParams& params, LogBase& log);
    bool DecompressFile(const XString& inPath, const XString& outPath, _zvIoParams& params, LogBase& log);

    // Not for LZW.
    bool BeginCompress(const DataBuffer& in, DataBuffer& out, _zvIoParams& params, LogBase& log);
    bool MoreCompress(const DataBuffer& in, DataBuffer& out, _zvIoParams& params, LogBase& log);
    bool EndCompress(DataBuffer& out, _zvIoParams& params, LogBase& log);
    // The first piece of gzip data must hold the whole header.
    bool BeginDecompress(const DataBuffer& in, DataBuffer& out, _zvIoParams& params, LogBase& log);
    bool MoreDecompress(const DataBuffer& in, DataBuffer& out, _zvIoParams& params, LogBase& log);
    // False when the data have ended early. Deflate and zlib data may lack a final block, since some peers only flush.
    bool EndDecompress(LogBase& log);
    // Before the End, for who knows that it has given all of a zlib stream.
    bool lacksZlibEnd() const;

    int m_algorithm = kPpmd;  // any number that isn't listed means PPMd, too
    int m_level = 6;          // of whole deflate, zlib and gzip data; streams in pieces always have 6

  private:
    Codec* codec(LogBase& log);  // null when there is none

    Codec* m_codecs[kGzip + 1] = {};  // each made when its algorithm is first used, and kept
};
