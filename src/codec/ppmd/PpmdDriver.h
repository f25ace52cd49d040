#pragma once

#include "codec/ppmd/PpmdState.h"
#include "core/base/ZelvaneCritSec.h"

class DataBuffer;
class _zvDataSource;
class _zvOutput;

// The "ppmd" data of the compressor: what the coder writes and nothing else, so that only an end marker tells where
// they stop. Bytes behind it are ignored. Data that end before it are a failure, though the output gets what is there.
// Buffers are appended to; an empty input buffer gives nothing.
//
// An object holds the memory of its model from the first call on. It runs one stream at a time: each call but More and
// End begins a new one.
class PpmdDriver : public ZelvaneCritSec {
  public:
    // ---- Whole streams ----
    bool EncodeDb(const DataBuffer& in, DataBuffer& out, _zvIoParams& params, LogBase& log);
    bool DecodeDb(const DataBuffer& in, DataBuffer& out, _zvIoParams& params, LogBase& log);
    bool EncodeFileNoHeader(const char* inPath, const char* outPath, _zvIoParams& params, LogBase& log);
    bool DecodeFileNoHeader(const char* inPath, const char* outPath, _zvIoParams& params, LogBase& log);

    // ---- In pieces of any size, but Begin needs at least a byte ----
    bool BeginCompress(const DataBuffer& in, DataBuffer& out, _zvIoParams& params, LogBase& log);
    bool MoreCompress(const DataBuffer& in, DataBuffer& out, _zvIoParams& params, LogBase& log);
    bool EndCompress(DataBuffer& out, _zvIoParams& params, LogBase& log);
    bool BeginDecompress(const DataBuffer& in, DataBuffer& out, _zvIoParams& params, LogBase& log);
    bool MoreDecompress(const DataBuffer& in, DataBuffer& out, _zvIoParams& params, LogBase& log);
    bool EndDecompress(LogBase& log);

  private:
    enum Run { kNone, kEncoding, kDecoding };

    bool start(Run run, LogBase& log);
    // These code all that the source has; with `last` or behind the end marker the run is over.
    bool encode(_zvDataSource& source, _zvOutput& output, bool last, _zvIoParams& params, LogBase& log);
    bool decode(_zvDataSource& source, _zvOutput& output, _zvIoParams& params, LogBase& log);
    bool finishDecoding(LogBase& log);

    PpmdState m_model;
    PpmdRangeEncoder m_encoder;
    PpmdRangeDecoder m_decoder;
    Run m_run = kNone;  // in pieces
};
