#pragma once

class DataBuffer;
class InflateState;
class LogBase;
class ProgressMonitor;
class ZeeStream;
class _zvDataSource;
class _zvIoParams;
class _zvOutput;

// Deflate data (RFC 1951) and zlib streams (RFC 1950), whole or in pieces. Wherever `zlib` is false the data are raw.
// Levels are 0 to 9; any other counts as 6. Outputs that are buffers are appended to.
//
// An object holds one stream of each direction and belongs to one thread at a time.
class ZelvaneDeflate {
  public:
    ZelvaneDeflate() = default;
    virtual ~ZelvaneDeflate();
    static ZelvaneDeflate* createZelvaneDeflate();

    ZelvaneDeflate(const ZelvaneDeflate&) = delete;
    ZelvaneDeflate& operator=(const ZelvaneDeflate&) = delete;

    // ---- Whole streams ----
    static bool deflateFromSource(bool zlib, _zvDataSource& source, _zvOutput& output, int level, _zvIoParams& params,
                                  LogBase& log);
    // The same for many short streams in turn, whose memory the object keeps. Ends a stream in pieces.
    bool deflateNext(bool zlib, _zvDataSource& source, _zvOutput& output, int level, _zvIoParams& params, LogBase& log);
    static bool deflateDb(bool zlib, const DataBuffer& input, DataBuffer& output, int level, ProgressMonitor* monitor,
                          LogBase& log);
    static bool deflateFile(bool zlib, const char* inPath, const char* outPath, int level, ProgressMonitor* monitor,
                            LogBase& log);

    // A zlib stream must be complete and have the right checksum. Of a raw stream that ends early the output gets what
    // is there, with success. The source is left behind the deflate data.
    static bool inflateFromSource(bool zlib, _zvDataSource& source, _zvOutput& output, bool deflate64,
                                  _zvIoParams& params, unsigned int timeoutMs, LogBase& log);
    static bool inflateFromSourcePM(bool zlib, _zvDataSource& source, _zvOutput& output, bool deflate64,
                                    ProgressMonitor* monitor, LogBase& log);
    static bool inflateDb(bool zlib, const DataBuffer& input, DataBuffer& output, bool deflate64, _zvIoParams& params,
                          LogBase& log);
    static bool inflateDbPM(bool zlib, const DataBuffer& input, DataBuffer& output, bool deflate64,
                            ProgressMonitor* monitor, LogBase& log);
    // Tells also how many bytes are left behind the deflate data.
    static bool inflateMemory(bool zlib, const void* data, unsigned int n, unsigned int& bytesLeft, DataBuffer& output,
                              bool deflate64, _zvIoParams& params, LogBase& log);
    // With a decoder of the caller's, who can ask it afterwards about the data.
    static bool inflateFromSource(InflateState& decoder, _zvDataSource& source, _zvOutput& output, _zvIoParams& params,
                                  unsigned int timeoutMs, LogBase& log);
    static bool inflateMemory(InflateState& decoder, const void* data, unsigned int n, unsigned int& bytesLeft,
                              DataBuffer& output, _zvIoParams& params, LogBase& log);
    static bool inflateFile(bool zlib, const char* inPath, const char* outPath, bool deflate64,
                            ProgressMonitor* monitor, LogBase& log);

    // Writes a file's deflate data as C arrays.
    static bool createCodeBinary(const char* inPath, const char* outPath);

    // ---- A raw stream in pieces, at m_level ----
    bool BeginCompress(const void* data, unsigned int n, DataBuffer& output, LogBase& log, ProgressMonitor* monitor);
    bool BeginCompress(const DataBuffer& input, DataBuffer& output, LogBase& log, ProgressMonitor* monitor);
    bool MoreCompress(const void* data, unsigned int n, DataBuffer& output, LogBase& log, ProgressMonitor* monitor);
    bool MoreCompress(const DataBuffer& input, DataBuffer& output, LogBase& log, ProgressMonitor* monitor);
    bool EndCompress(DataBuffer& output, LogBase& log, ProgressMonitor* monitor);

    // ---- A zlib stream of packets: what a call produces decodes without any later data. To end the stream, call
    // EndCompress, then endCompressZlib for the checksum. ----
    bool zlibStartCompress(DataBuffer& output);
    // With storedOnly the bytes are passed on uncompressed.
    bool zlibMoreCompress(const DataBuffer& input, bool storedOnly, DataBuffer& output, LogBase& log,
                          ProgressMonitor* monitor);
    bool endCompressZlib(DataBuffer& output, LogBase& log);

    // ---- Decompression in pieces. A final block isn't required, but behind one a zlib stream must have the right
    // checksum. Bytes behind the end are ignored. ----
    bool BeginDecompress(bool zlib, const DataBuffer& input, DataBuffer& output, LogBase& log,
                         ProgressMonitor* monitor);
    bool beginDecompress2(bool zlib, const void* data, unsigned int n, DataBuffer& output, LogBase& log,
                          ProgressMonitor* monitor);
    bool MoreDecompress(const DataBuffer& input, DataBuffer& output, LogBase& log, ProgressMonitor* monitor);
    bool moreDecompress2(const void* data, unsigned int n, DataBuffer& output, LogBase& log, ProgressMonitor* monitor);
    bool awaitsInput() const;  // a stream has begun and not ended
    bool EndDecompress(LogBase& log);

    int m_level = 6;

  private:
    ZeeStream* m_compressor = nullptr;  // owned, as are the next
    unsigned char* m_pieces = nullptr;  // one of input and one of output
    InflateState* m_decoder = nullptr;
};
