#pragma once

class DataBuffer;
class LogBase;
class ProgressMonitor;
class _zvDataSource;
class _zvOutput;
struct Bzip2Stream;

// bzip2 data, whole or in pieces. Outputs that are buffers are appended to.
//
// Empty input gives empty output; only an empty file is compressed to a valid stream. Decompression also reads several
// streams in a row, as parallel compressors write them; it ignores other bytes behind a stream. Data that end early are
// a failure, though the output gets what is there.
//
// An object holds one stream in pieces and belongs to one thread at a time.
class ZelvaneBzip2 {
  public:
    ZelvaneBzip2() = default;
    virtual ~ZelvaneBzip2();

    ZelvaneBzip2(const ZelvaneBzip2&) = delete;
    ZelvaneBzip2& operator=(const ZelvaneBzip2&) = delete;

    // ---- Whole streams, as the bzip2 program reads and writes them. "NoHeader": without that of bzipWithHeader. ----
    static bool CompressStream(_zvDataSource& source, _zvOutput& output, LogBase& log, ProgressMonitor* monitor);
    static bool DecompressStream(_zvDataSource& source, _zvOutput& output, LogBase& log, ProgressMonitor* monitor);
    static bool bzipNoHeader(const DataBuffer& in, DataBuffer& out, LogBase& log, ProgressMonitor* monitor);
    static bool unBzipNoHeader(const DataBuffer& in, DataBuffer& out, LogBase& log, ProgressMonitor* monitor);
    static bool CompressFileNoHeader(const char* inPath, const char* outPath, LogBase& log, ProgressMonitor* monitor);
    static bool DecompressFileNoHeader(const char* inPath, const char* outPath, LogBase& log, ProgressMonitor* monitor);

    // ---- In pieces: Begin, any number of More, End. Each call uses up its whole source. ----
    bool BeginCompressStream(_zvDataSource& source, _zvOutput& output, LogBase& log, ProgressMonitor* monitor);
    bool MoreCompressStream(_zvDataSource& source, _zvOutput& output, LogBase& log, ProgressMonitor* monitor);
    bool EndCompressStream(_zvOutput& output, LogBase& log, ProgressMonitor* monitor);
    bool BeginDecompressStream(_zvDataSource& source, _zvOutput& output, LogBase& log, ProgressMonitor* monitor);
    bool MoreDecompressStream(_zvDataSource& source, _zvOutput& output, LogBase& log, ProgressMonitor* monitor);
    bool EndDecompressStream(LogBase& log);

    bool BeginCompress(const void* data, unsigned int n, DataBuffer& out, LogBase& log, ProgressMonitor* monitor);
    bool BeginCompress(const DataBuffer& in, DataBuffer& out, LogBase& log, ProgressMonitor* monitor);
    bool MoreCompress(const void* data, unsigned int n, DataBuffer& out, LogBase& log, ProgressMonitor* monitor);
    bool MoreCompress(const DataBuffer& in, DataBuffer& out, LogBase& log, ProgressMonitor* monitor);
    bool EndCompress(DataBuffer& out, LogBase& log, ProgressMonitor* monitor);
    bool BeginDecompress(const DataBuffer& in, DataBuffer& out, LogBase& log, ProgressMonitor* monitor);
    bool MoreDecompress(const DataBuffer& in, DataBuffer& out, LogBase& log, ProgressMonitor* monitor);
    bool EndDecompress(LogBase& log);

    // ---- A stream behind a magic number and the length of its content. The output is replaced; after a failure it is
    // empty, or untouched when the magic number is missing. ----
    static bool bzipWithHeader(const DataBuffer& in, DataBuffer& out);
    static bool unBzipWithHeader(const DataBuffer& in, DataBuffer& out, LogBase& log);

  private:
    enum Kind { kNone, kDecompressing, kCompressing };

    bool start(Kind kind, LogBase& log);
    bool run(Kind kind, _zvDataSource& source, _zvOutput& output, LogBase& log, ProgressMonitor* monitor);
    bool compressPiece(int action, _zvOutput& output, LogBase& log, ProgressMonitor* monitor);
    bool decompressPiece(_zvOutput& output, LogBase& log, ProgressMonitor* monitor);
    bool joinNextStream(LogBase& log);
    void reportForeignData(LogBase& log) const;
    bool writeProduced(_zvOutput& output, const char* failure, LogBase& log, ProgressMonitor* monitor);
    void release();

    bool m_ended = false;             // all streams have been decompressed
    Kind m_kind = kNone;              // what m_stream does
    Bzip2Stream* m_stream = nullptr;  // owned; kept for the next run
};
