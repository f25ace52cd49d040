#pragma once

#include <cstdint>

#include "core/streams/ZipCRC.h"

class DataBuffer;
class DataTransform;
class LogBase;
class ProgressMonitor;
class _zvIoParams;
class _zvOutput;

// Where every codec, archive writer, hash and upload pulls its bytes from. A kind overrides the operations that begin
// with an underscore; callers use the others, which count, checksum, decode and ask the monitor whether to go on.
//
// A read answers false only on a real failure. It may bring nothing; the end is where _endOfStream says so.
class _zvDataSource {
  public:
    _zvDataSource() = default;
    virtual ~_zvDataSource();

    _zvDataSource(const _zvDataSource&) = delete;
    _zvDataSource& operator=(const _zvDataSource&) = delete;

    // ---- What a kind implements
    virtual void _disposeSrc() {}
    // waitMs matters to network kinds alone; 0 is their default.
    virtual bool _readSource(char* buf, unsigned int max, unsigned int& got, bool& eof, _zvIoParams& params,
                             unsigned int waitMs, LogBase& log);
    // Appends at most maxBytes.
    virtual bool _readSourceDb(DataBuffer& out, bool& eof, _zvIoParams& params, unsigned int maxBytes,
                               unsigned int waitMs, LogBase& log);
    virtual bool _endOfStream() { return true; }
    virtual bool _fseekAbsolute64(long long pos, LogBase& log);
    virtual bool _fseekRelative64(long long delta, LogBase& log);
    virtual long long _getCurIdx64() { return 0; }
    virtual void _rewindDataSource() {}
    // Moves just behind the next place where the value stands in little-endian order, or to the end.
    virtual bool _scanForLong(unsigned int value, LogBase& log);
    virtual bool _discard64(long long n, _zvIoParams& params, LogBase& log);
    // A kind that holds its bytes in memory hands out up to max of them in place, and moves past them; null otherwise.
    virtual const char* _takeInPlace(unsigned int max, unsigned int& got);
    // A kind that reads a file offers it to the sink, which may copy up to max bytes by itself; see _zvOutput.
    virtual unsigned int _copyFile(_zvOutput& out, unsigned int max);

    void disposeSrc() { _disposeSrc(); }
    bool endOfStream() { return _endOfStream(); }
    bool fseekAbsolute64(long long pos, LogBase& log) { return _fseekAbsolute64(pos, log); }
    bool fseekRelative64(long long delta, LogBase& log) { return _fseekRelative64(delta, log); }
    void rewindDataSource() { _rewindDataSource(); }
    bool scanForLong(unsigned int value, LogBase& log) { return _scanForLong(value, log); }
    bool discard64(long long n, _zvIoParams& params, LogBase& log) { return _discard64(n, params, log); }

    // ---- Reading
    bool readSource(char* buf, unsigned int max, unsigned int& got, bool& eof, _zvIoParams& params, unsigned int waitMs,
                    LogBase& log);
    // The same without a copy where the source holds its bytes in memory: then `data` isn't `buf` and is good until the
    // next read, and it may be as many as maxInPlace.
    bool takeSource(char* buf, unsigned int max, unsigned int maxInPlace, const char*& data, unsigned int& got,
                    _zvIoParams& params, unsigned int waitMs, LogBase& log);
    bool readSourcePM(char* buf, unsigned int max, unsigned int& got, ProgressMonitor* monitor, LogBase& log);
    // Answers the number of bytes; 0 at the end, on failure and on abort.
    unsigned int readBytes(char* buf, unsigned int max, _zvIoParams& params, unsigned int waitMs, LogBase& log);
    unsigned int readBytesPM(char* buf, unsigned int max, ProgressMonitor* monitor, LogBase& log);

    // ---- Copying
    bool copyToOutput(_zvOutput& out, long long& copied, _zvIoParams& params, unsigned int waitMs, LogBase& log);
    bool copyToOutputPM(_zvOutput& out, long long& copied, ProgressMonitor* monitor, LogBase& log);
    // Exactly n bytes, or false.
    bool copyNToOutput(_zvOutput& out, long long n, _zvIoParams& params, unsigned int waitMs, LogBase& log);
    bool copyNToOutputPM(_zvOutput& out, long long n, ProgressMonitor* monitor, LogBase& log);
    // Through the caller's buffer.
    bool copyNToOutput2(_zvOutput& out, long long n, char* buf, unsigned int bufSize, _zvIoParams& params,
                        unsigned int waitMs, LogBase& log);
    bool copyNToOutput2PM(_zvOutput& out, long long n, char* buf, unsigned int bufSize, ProgressMonitor* monitor,
                          LogBase& log);

    // Reads the rest and tells its CRC-32 and length; the source's own counters stay as they are. An abort ends it
    // early with what was counted so far.
    bool scanForCrc(unsigned int& crc, long long& count, ProgressMonitor* monitor, LogBase& log);

    // ---- Counters and the decoder
    uint64_t getByteCount64() const { return m_byteCount; }
    // Over the bytes as they are stored, before the decoder.
    unsigned int getFinalCrc() const { return m_crc.endStream(); }
    // Owned from now on; a different one that was set before is deleted.
    void setDecoder(DataTransform* decoder);
    // Gives the decoder back to the caller.
    void dropDecoder() { m_decoder = nullptr; }

    bool m_computeCrc = false;       // set before reading by whoever wants getFinalCrc
    bool m_consumeProgress = false;  // reads advance the monitor's percentage; otherwise it is only asked for an abort

  private:
    void account(const char* data, unsigned int n);
    bool stopRequested(unsigned int n, _zvIoParams& params, LogBase& log) const;
    bool mayGoOn(unsigned int n, _zvIoParams& params, LogBase& log) const;
    struct Copy;
    bool copyStep(const Copy& copy, long long most, unsigned int& got, LogBase& log);
    bool copyUpTo(const Copy& copy, long long n, long long& copied, LogBase& log);

    ZipCRC m_crc;
    DataTransform* m_decoder = nullptr;
    uint64_t m_byteCount = 0;
};
