#pragma once

#include "core/buffers/DataBuffer.h"
#include "core/log/LogNull.h"
#include "core/streams/_zvOutput.h"

// Gathers single bytes and small writes for another sink. What is left must be flushed explicitly: the destructor drops
// it. A failure stays until another sink is set.
class BufferedOutput : public _zvOutput {
  public:
    BufferedOutput();

    void put_Output(_zvOutput* downstream);  // not owned
    void put_BufSize(unsigned int n);        // how much may wait, 100 at least

    bool putChar(int c, _zvIoParams& params, LogBase& log) {
        m_block[m_used++] = static_cast<unsigned char>(c);
        return m_used < kBlock ? !m_writeFailed : blockFilled(params, log);
    }
    bool putChar(int c, _zvIoParams& params) { return putChar(c, params, m_quietLog); }
    // Always count, unless there is nothing to write: failures show in hasFailed and flush.
    unsigned int fwrite2(const void* data, unsigned int size, unsigned int count, _zvIoParams& params, LogBase& log);
    unsigned int fwrite2(const void* data, unsigned int size, unsigned int count, _zvIoParams& params) {
        return fwrite2(data, size, count, params, m_quietLog);
    }
    bool flush(_zvIoParams& params, LogBase& log);
    bool flush(_zvIoParams& params) { return flush(params, m_quietLog); }

    bool hasFailed() const { return m_writeFailed; }

    bool _writeBytes(const char* data, unsigned int n, _zvIoParams& params, LogBase& log) override;

  private:
    static constexpr unsigned int kBlock = 1024;
    bool blockFilled(_zvIoParams& params, LogBase& log);
    bool gatherBlock();
    void flushIfFull(_zvIoParams& params, LogBase& log);

    unsigned char m_block[kBlock];
    unsigned int m_used = 0;
    unsigned int m_threshold = 4000;
    DataBuffer m_waiting;
    _zvOutput* m_downstream = nullptr;
    LogNull m_quietLog;
    bool m_writeFailed = false;
};
