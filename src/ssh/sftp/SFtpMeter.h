#pragma once

#include "core/progress/PerformanceMon.h"
#include "core/progress/SocketParams.h"
#include "ssh/sftp/SFtpChannel.h"

// Counts the bytes of one transfer for the application, and tells it the rate; a last time at the end of the scope.
class SFtpMeter {
  public:
    SFtpMeter(PerformanceMon& rate, std::atomic<int64_t>& count, SFtpIo io) : m_rate(rate), m_count(count), m_io(io) {
        rate.beginPerformanceChunk(io.log);
    }
    ~SFtpMeter() { m_rate.endPerformanceChunk(m_io.params.m_progressMonitor, m_io.log); }

    void add(unsigned int n) {
        m_count += n;
        m_rate.updatePerformance32(n, m_io.params.m_progressMonitor, m_io.log);
    }

  private:
    PerformanceMon& m_rate;
    std::atomic<int64_t>& m_count;
    SFtpIo m_io;
};
