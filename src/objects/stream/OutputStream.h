#pragma once

#include "core/streams/_zvOutput.h"

class ClsStream;

// Lets any engine that writes to an output write into a stream. The stream's setupForOutputDriven comes first and its
// finalizeOutputDriven last.
class OutputStream : public _zvOutput {
  public:
    explicit OutputStream(ClsStream* stream);  // keeps a reference; null: every write fails
    ~OutputStream() override;

    bool _writeBytes(const char* data, unsigned int n, _zvIoParams& params, LogBase& log) override;

  private:
    ClsStream* m_stream;
};
