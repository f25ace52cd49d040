#pragma once

#include <cstdint>

class DataBuffer;
class DataTransform;
class LogBase;
class PerformanceMon;
class ProgressMonitor;
class StringBuffer;
class ZelvaneHandle;
class _zvIoParams;

// Where everything that is produced as a stream of bytes goes. A kind overrides the five virtual operations; callers
// write through the others, which encode, checksum, count and ask the monitor whether to go on.
class _zvOutput {
  public:
    enum Kind { kPlain = 0, kMemory = 1, kFile = 2, kLineEnds = 3, kConnection = 5, kTar = 6, kLoggedConnection = 8 };

    explicit _zvOutput(int kind = kPlain) : m_kind(kind) {}
    virtual ~_zvOutput();

    _zvOutput(const _zvOutput&) = delete;
    _zvOutput& operator=(const _zvOutput&) = delete;

    // ---- What a kind implements. _writeBytes takes all n bytes or fails.
    virtual bool _writeBytes(const char* data, unsigned int n, _zvIoParams& params, LogBase& log);
    virtual bool seekToEnd(LogBase& log);
    virtual bool fseekAbsolute64(long long pos, LogBase& log);
    virtual long long ftell64() { return 0; }
    virtual bool resetOutput(LogBase& log);  // starts over, empty
    // A kind that writes a file may let the system copy up to n bytes from another one; see ZelvaneHandle.
    virtual unsigned int _copyFromFile(ZelvaneHandle& file, unsigned int n);
    // A kind that keeps its bytes in memory lets the next ones be made where they will stand: `room` bytes, at least
    // `least` and if it must grow `wanted`, behind those that it has. Null otherwise.
    virtual unsigned char* _roomInPlace(unsigned int least, unsigned int wanted, unsigned int& room, LogBase& log);

    // ---- Writing. Nothing to write is a success.
    bool writeBytes(const char* data, unsigned int n, _zvIoParams& params, LogBase& log);
    bool writeUBytes(const unsigned char* data, unsigned int n, _zvIoParams& params, LogBase& log);
    bool writeStringN(const char* data, unsigned int n, _zvIoParams& params, LogBase& log);
    bool writeString(const char* text, _zvIoParams& params, LogBase& log);
    bool writeSb(const StringBuffer& sb, _zvIoParams& params, LogBase& log);
    bool writeDb(const DataBuffer& db, _zvIoParams& params, LogBase& log);
    bool writeSbPM(const StringBuffer& sb, _zvIoParams& params, LogBase& log) { return writeSb(sb, params, log); }
    bool writeDbPM(const DataBuffer& db, _zvIoParams& params, LogBase& log) { return writeDb(db, params, log); }
    // Up to n bytes of a file that nobody needs to see on their way; 0 when they are to be read and written. What was
    // copied is counted separately, since that asks the application whether to go on.
    unsigned int copyFromFile(ZelvaneHandle& file, unsigned int n);
    bool countCopied(unsigned int n, _zvIoParams& params, LogBase& log);
    // For who then writes from there, which copies nothing. The bytes written before stand in front of it.
    unsigned char* roomInPlace(unsigned int least, unsigned int wanted, unsigned int& room, LogBase& log) {
        return m_encoder ? nullptr : _roomInPlace(least, wanted, room, log);
    }
    // Past the encoder: for bytes that are encoded already.
    bool writeEncodedBytes(const char* data, unsigned int n, _zvIoParams& params, LogBase& log);
    // Past the encoder and without asking for an abort.
    bool putChar(int c, _zvIoParams& params, LogBase& log);
    // Encoded, without asking for an abort.
    bool writeLittleEndianUInt16(unsigned short value, _zvIoParams& params, LogBase& log);
    bool writeLittleEndianUInt32(unsigned int value, _zvIoParams& params, LogBase& log);
    bool writeLittleEndianInt64(long long value, _zvIoParams& params, LogBase& log);

    bool writeBytesPM(const char* data, unsigned int n, ProgressMonitor* monitor, LogBase& log);
    bool writeUBytesPM(const unsigned char* data, unsigned int n, ProgressMonitor* monitor, LogBase& log);
    bool writeStringPM(const char* text, ProgressMonitor* monitor, LogBase& log);
    bool writeStringNPM(const char* data, unsigned int n, ProgressMonitor* monitor, LogBase& log);
    bool writeSbPM(const StringBuffer& sb, ProgressMonitor* monitor, LogBase& log);
    bool writeDbPM(const DataBuffer& db, ProgressMonitor* monitor, LogBase& log);
    bool writeLittleEndianUInt16PM(unsigned short value, ProgressMonitor* monitor, LogBase& log);
    bool writeLittleEndianUInt32PM(unsigned int value, ProgressMonitor* monitor, LogBase& log);
    bool writeLittleEndianInt64PM(long long value, ProgressMonitor* monitor, LogBase& log);

    // Owned from now on; a different one that was set before is deleted.
    void setEncoder(DataTransform* encoder);
    // Gives the encoder back to the caller.
    void dropEncoder() { m_encoder = nullptr; }

    // ---- Rate and percentage of a transfer, into the places that the fields below point at
    void rtPerfMonBegin(ProgressMonitor* monitor, LogBase& log);
    void rtPerfMonUpdate(unsigned int n, ProgressMonitor* monitor, LogBase& log);
    void rtPerfMonEnd(ProgressMonitor* monitor, LogBase& log);

    int getOutputKind() const { return m_kind; }
    uint64_t getByteCount64() const { return m_byteCount; }

    bool m_failed = false;        // a write failed or was aborted; stays set
    bool m_computeAdler = false;  // keep m_adler32 over every byte that reaches the kind
    unsigned int m_adler32 = 1;
    bool m_consumeProgress = false;  // writes advance the monitor's percentage; otherwise it is only asked for an abort

    // Set by a download before it starts and cleared after it. None is owned.
    unsigned int* m_bytesPerSecTarget = nullptr;
    uint64_t* m_byteCountTarget = nullptr;
    PerformanceMon* m_performanceMon = nullptr;
    long long m_expectedTotal = 0;
    unsigned int* m_percentDoneTarget = nullptr;

  private:
    bool writeDirect(const char* data, unsigned int n, bool quiet, _zvIoParams& params, LogBase& log);
    bool countWritten(unsigned int n, _zvIoParams& params, LogBase& log);
    bool writeInteger(unsigned long long value, unsigned int n, _zvIoParams& params, LogBase& log);

    DataTransform* m_encoder = nullptr;
    int m_kind;
    uint64_t m_byteCount = 0;
    unsigned int m_rateStartTick = 0;
};
