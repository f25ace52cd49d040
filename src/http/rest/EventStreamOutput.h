#pragma once

#include "core/buffers/DataBuffer.h"
#include "core/streams/_zvOutput.h"

// Passes a stream of server-sent events on, unchanged and at once, and raises each event, with the empty line that ends
// it, as the text data of the monitor. An event above 16 MiB is a failure.
class EventStreamOutput : public _zvOutput {
  public:
    explicit EventStreamOutput(_zvOutput& sink) : m_sink(sink) {}
    bool _writeBytes(const char* data, unsigned int n, _zvIoParams& params, LogBase& log) override;

  private:
    void raise(ProgressMonitor* monitor);

    _zvOutput& m_sink;
    DataBuffer m_event;
    bool m_isAtLineStart = true;
    bool m_isAfterCr = false;
};
