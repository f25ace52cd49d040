#pragma once

#include "core/buffers/DataBuffer.h"

class LogBase;
class ProgressMonitor;
class _zvDataSource;
class _zvIoParams;

// Hands out single bytes of a source that it reads in blocks.
class BufferedSource {
  public:
    BufferedSource();
    virtual ~BufferedSource() = default;

    void put_DataSource(_zvDataSource* source);  // not owned
    void put_BufSize(unsigned int n);            // bytes per read, 100 at least

    // -1 at the end and after a failure; hasFailed tells them apart.
    int getChar(LogBase& log, _zvIoParams& params) {
        if (m_index >= m_buffer.getSize() && !refill(params, log)) return -1;
        return m_buffer.getData2()[m_index++];
    }
    bool readSource2(char* buf, unsigned int n, unsigned int& got, bool& eof, _zvIoParams& params, LogBase& log);

    bool hasFailed() const { return m_failed; }

  private:
    bool refill(_zvIoParams& params, LogBase& log);

    unsigned int m_refillSize = 4000;
    unsigned int m_index = 0;
    DataBuffer m_buffer;
    _zvDataSource* m_source = nullptr;
    bool m_failed = false;
};
