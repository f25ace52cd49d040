#pragma once

#include "core/buffers/DataBuffer.h"
#include "core/streams/_zvDataSource.h"

// Lets a decoder that has read too far step back, also where the bytes come from a pipe or a connection: over what the
// last read brought, and a few bytes more.
class RewindableSource : public _zvDataSource {
  public:
    explicit RewindableSource(_zvDataSource& source) : m_source(source) {}

    bool _readSource(char* buf, unsigned int max, unsigned int& got, bool& eof, _zvIoParams& params,
                     unsigned int waitMs, LogBase& log) override;
    bool _endOfStream() override { return m_next == m_held.getSize() && m_source.endOfStream(); }
    bool _fseekRelative64(long long delta, LogBase& log) override;
    long long _getCurIdx64() override { return m_dropped + m_next; }
    const char* _takeInPlace(unsigned int max, unsigned int& got) override;

  private:
    bool refill(_zvIoParams& params, unsigned int waitMs, LogBase& log);

    _zvDataSource& m_source;
    DataBuffer m_held;
    unsigned int m_next = 0;
    long long m_dropped = 0;  // in front of what is held
};
