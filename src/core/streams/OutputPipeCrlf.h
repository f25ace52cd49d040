#pragma once

#include "core/streams/_zvOutput.h"

// Writes line ends of one kind into another sink, whatever kinds come in and however the text is cut into writes.
class OutputPipeCrlf : public _zvOutput {
  public:
    enum Mode { kUnchanged = 0, kCrLf = 1, kLf = 2, kCr = 3 };

    OutputPipeCrlf() : _zvOutput(kLineEnds) {}

    bool _writeBytes(const char* data, unsigned int n, _zvIoParams& params, LogBase& log) override;
    bool seekToEnd(LogBase& log) override;
    bool fseekAbsolute64(long long pos, LogBase& log) override;
    long long ftell64() override;
    bool resetOutput(LogBase& log) override;

    _zvOutput* m_downstream = nullptr;  // not owned
    int m_mode = kCrLf;
    int m_lastByte = 0;  // of the previous write: a CR LF pair may be split between two
};
