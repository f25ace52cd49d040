#pragma once

#include "codec/gzip/GzipHeader.h"
#include "codec/RewindableSource.h"
#include "codec/SourceReader.h"

class _zvOutput;

// Reads the members of gzip data one after the other: a header, then its body. It reads ahead in the source.
class GzipReader {
  public:
    GzipReader(_zvDataSource& source, unsigned int timeoutMs, _zvIoParams& params, LogBase& log);

    // The header that stands next in the source.
    bool readHeader(GzipHeader& header);
    // The next header, behind whatever other bytes. Those behind the last member are no failure.
    enum Search { kFound, kEnd, kFailed };
    Search findHeader(GzipHeader& header);

    // False when the data are damaged or cut off, or differ from their trailer. The trailer may be missing as a whole.
    bool readBody(_zvOutput& output);

  private:
    enum class Signature { kHere, kFurtherOn, kNone };
    bool meetsDamagedSignature();
    Signature findSignature(unsigned char signature[2]);

    RewindableSource m_source;
    SourceReader m_reader;
    const unsigned int m_timeoutMs;
    _zvIoParams& m_params;
    LogBase& m_log;
    bool m_isFirst = true;
    unsigned char m_start[GzipHeader::kFixedSize];  // of the data
    unsigned int m_startSize = 0;
};
