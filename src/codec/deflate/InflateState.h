#pragma once

#include "codec/deflate/InflateDecoder.h"
#include "core/streams/ZipCRC.h"

class DataBuffer;
class LogBase;
class _zvDataSource;
class _zvIoParams;
class _zvOutput;

// Decodes one deflate or zlib stream, piece by piece or whole. A stream that hasn't ended when the input does is no
// failure here: who needs it complete asks isFinished. After a failure the object is of no more use.
class InflateState {
  public:
    explicit InflateState(InflateDecoder::Format format) : m_decoder(format) {}
    ~InflateState() { delete[] m_block; }

    InflateState(const InflateState&) = delete;
    InflateState& operator=(const InflateState&) = delete;

    // Whatever the piece yields has reached the output when the call returns. Once the stream has ended, bytesLeft
    // tells how many bytes before the end of the piece come behind the deflate data; the checksum of a zlib stream is
    // among them.
    bool inflateBlock(const void* input, unsigned int n, unsigned int& bytesLeft, _zvOutput& output,
                      _zvIoParams& params, LogBase& log);

    // These take the whole stream in one call. The first leaves the source on the first byte behind the deflate data,
    // the second appends to the buffer and tells how many bytes are left behind them.
    bool inflateSource(_zvDataSource& source, _zvOutput& output, _zvIoParams& params, unsigned int timeoutMs,
                       LogBase& log);
    bool inflateMemory(const void* input, unsigned int n, unsigned int& bytesLeft, DataBuffer& output,
                       _zvIoParams& params, LogBase& log);

    bool isFinished() const { return m_finished; }
    // Whether it was the data that made a call fail.
    bool isDamaged() const { return m_damaged; }

    // Calls fail once the stream has yielded more bytes than this. The output may have got some of the excess.
    uint64_t m_maxOutput = UINT64_MAX;

    // What is kept over the decoded bytes; set before the first call.
    enum Checksum { kNoChecksum, kAdler32, kCrc32 };
    Checksum m_checksum = kNoChecksum;
    bool isAdlerRight() const { return m_finished && m_adler == m_decoder.trailerAdler(); }
    bool isCutOff() const { return !m_finished && !m_decoder.awaitsBlock(); }  // within a block
    bool awaitsAdler() const { return m_decoder.awaitsTrailer(); }             // behind the final block
    unsigned int crc32() const { return m_crc.endStream(); }
    uint64_t size() const { return m_size; }

  private:
    bool decodePiece(const void* input, unsigned int n, unsigned int& bytesLeft, _zvOutput& output, _zvIoParams& params,
                     LogBase& log);
    bool makeRoom(unsigned int inputSize, _zvOutput& output, LogBase& log);
    bool makeRoomInWindow();
    bool flush(_zvOutput& output, _zvIoParams& params, LogBase& log);
    bool reserve(DataBuffer& output, unsigned int inputSize, LogBase& log);
    void setInput(const void* input, unsigned int n);
    void finishPiece(InflateDecoder::Result result, unsigned int& bytesLeft);
    void account(const unsigned char* data, unsigned int n);
    bool reportDamage(LogBase& log);
    bool isWithinLimit(LogBase& log) const;

    InflateDecoder m_decoder;
    bool m_finished = false;
    bool m_damaged = false;
    unsigned int m_adler = 1;
    ZipCRC m_crc;
    uint64_t m_size = 0;

    // The window, and room behind it, for an output that keeps nothing in memory or gets the stream in pieces. Owned.
    unsigned char* m_block = nullptr;
    unsigned char* m_flushed = nullptr;  // up to here the decoded bytes have been written out
    bool m_inPlace = false;              // they are made where the output keeps them
};
