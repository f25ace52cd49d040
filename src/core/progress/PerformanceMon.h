#pragma once

#include <cstdint>

class LogBase;
class ProgressEvent;
class ProgressMonitor;

// Measures how fast one direction of a transfer goes and tells the application at most every 400 ms. The rate covers
// all chunks since the last reset.
class PerformanceMon {
  public:
    enum Kind { kUnspecified = 0, kSend = 1, kReceive = 2 };

    PerformanceMon();
    virtual ~PerformanceMon() = default;

    void resetPerformanceMon(LogBase& log);
    void beginPerformanceChunk(LogBase& log);
    void updatePerformance32(unsigned int n, ProgressMonitor* monitor, LogBase& log);
    void updatePerformance32_2(unsigned int a, unsigned int b, ProgressMonitor* monitor, LogBase& log);
    void endPerformanceChunk(ProgressMonitor* monitor, LogBase& log);
    void forcePerfUpdate(ProgressMonitor* monitor, LogBase& log);
    void checkFireEvent(bool force, ProgressEvent* event, LogBase& log);
    // Keeps the last values current while nobody listens.
    void updateLastCallbackInfo();

    uint64_t m_prevMs = 0;
    uint64_t m_prevBytes = 0;
    unsigned int m_chunkStartTick;
    uint64_t m_chunkBytes = 0;
    unsigned int m_lastEventTick = 0;
    uint64_t m_lastReportedBytes = 0;
    uint64_t m_lastReportedRate = 0;
    unsigned int m_minEventIntervalMs = 400;
    int m_kind = kUnspecified;

  private:
    void addBytes(uint64_t n, const char* logName, ProgressMonitor* monitor, LogBase& log);
    bool measure(unsigned int now, uint64_t& bytes, uint64_t& rate) const;
    const char* byKind(const char* send, const char* receive, const char* other) const;
};
