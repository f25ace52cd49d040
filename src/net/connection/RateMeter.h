#pragma once

#include <algorithm>
#include <cstdint>

#include "core/platform/Psdk.h"
#include "core/progress/PerformanceMon.h"

// The rate of one transfer, which for the length of a scope is also a chunk of the application's rate events.
class RateMeter {
  public:
    // The events need both pointers.
    RateMeter(unsigned int& bytesPerSec, PerformanceMon* events, ProgressMonitor* monitor, LogBase& log)
        : m_bytesPerSec(bytesPerSec), m_events(monitor ? events : nullptr), m_monitor(monitor), m_log(log) {
        m_bytesPerSec = 0;
        if (m_events) m_events->beginPerformanceChunk(log);
    }
    ~RateMeter() {
        if (m_events) m_events->endPerformanceChunk(m_monitor, m_log);
    }
    RateMeter(const RateMeter&) = delete;
    RateMeter& operator=(const RateMeter&) = delete;

    void add(unsigned int n) {
        m_total += n;
        if (m_events) m_events->updatePerformance32(n, m_monitor, m_log);
        if (const unsigned int ms = Psdk::getTickCount() - m_start)
            m_bytesPerSec = static_cast<unsigned int>(std::min<int64_t>(m_total * 1000 / ms, UINT32_MAX));
    }
    int64_t total() const { return m_total; }

  private:
    unsigned int& m_bytesPerSec;
    PerformanceMon* m_events;
    ProgressMonitor* m_monitor;
    LogBase& m_log;
    unsigned int m_start = Psdk::getTickCount();
    int64_t m_total = 0;
};
