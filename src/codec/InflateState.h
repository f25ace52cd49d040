#pragma once

#include "codec/InflateDecoder.h"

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
    // Set before the first call by whoever asks for the next.
    bool m_computeAdler = false;
    bool isAdlerRight() const { return m_finished && m_adler == m_decoder.trailerAdler(); }

  private:
    bool prepareWindow();
    void slideWindow();
    bool flush(_zvOutput& output, _zvIoParams& params, LogBase& log);
    bool reserve(DataBuffer& output, unsigned int inputSize, LogBase& log);
    void setInput(const void* input, unsigned int n);
    void finishPiece(InflateDecoder::Result result, unsigned int& bytesLeft);
    void addToAdler(const unsigned char* data, unsigned int n);
    void logDamage(LogBase& log) const;

    InflateDecoder m_decoder;
    bool m_finished = false;
    unsigned int m_adler = 1;

    // What inflateBlock decodes into: the window, and room behind it. Owned.
    unsigned char* m_block = nullptr;
    unsigned char* m_flushed = nullptr;  // up to here it has been written out
};
