#pragma once

#include "codec/deflate/InflateState.h"
#include "core/buffers/DataBuffer.h"

// Decodes what follows the header of a gzip member, piece by piece. Bytes behind the trailer are ignored.
class GzipPieces {
  public:
    GzipPieces() { m_decoder.m_checksum = InflateState::kCrc32; }

    bool more(const unsigned char* data, unsigned int n, DataBuffer& out, _zvIoParams& params, LogBase& log);
    // Whether the member was whole.
    bool end(LogBase& log) const;

  private:
    InflateState m_decoder{InflateDecoder::kRaw};
    DataBuffer m_last;  // the trailer as far as it has come; before that the last bytes, which may turn out to begin it
};
