#pragma once

#include "core/streams/_zvOutput.h"

// Drops what it receives and keeps count of the position.
class OutputNull : public _zvOutput {
  public:
    bool _writeBytes(const char* data, unsigned int n, _zvIoParams& params, LogBase& log) override;
    bool fseekAbsolute64(long long pos, LogBase& log) override;
    long long ftell64() override { return m_position; }
    bool resetOutput(LogBase& log) override;

  private:
    long long m_position = 0;
};
