#pragma once

#include "codec/deflate/ZelvaneDeflate.h"
#include "codec/ZelvaneBzip2.h"
#include "core/buffers/DataBuffer.h"
#include "core/streams/_zvOutput.h"
#include "core/streams/ZipCRC.h"

// Compresses what it is given into another output, as one gzip member or bzip2 stream.
class CompressedOutput : public _zvOutput {
  public:
    enum Format { kGzip, kBzip2 };
    CompressedOutput(Format format, _zvOutput& target) : m_format(format), m_target(target) {}

    bool _writeBytes(const char* data, unsigned int n, _zvIoParams& params, LogBase& log) override;
    // Writes what is still missing, once at least one byte was given.
    bool end(_zvIoParams& params, LogBase& log);

  private:
    bool flush(_zvIoParams& params, LogBase& log);

    const Format m_format;
    _zvOutput& m_target;
    ZelvaneDeflate m_deflate;
    ZelvaneBzip2 m_bzip2;
    DataBuffer m_packed;
    ZipCRC m_crc;
    uint64_t m_size = 0;
};
