#pragma once

#include <cstdint>

class LogBase;
class ProgressMonitor;

// What one second sent or received.
class BandwidthBucket {
  public:
    virtual ~BandwidthBucket() = default;
    unsigned int m_startTick = 0;  // 0 while free
    long long m_byteCount = 0;
};

// Keeps one direction of a connection below a limit by sleeping before a send or receive that would exceed it, judged
// over the last five seconds.
class BandwidthThrottle {
  public:
    virtual ~BandwidthThrottle() = default;

    void setMaxBytesPerSec(int limit) { m_maxBytesPerSec = limit; }  // 0: no limit
    long long getMaxBytesPerSec() const { return m_maxBytesPerSec; }
    void clearAll();
    long long getCurrentBytesPerSecond2(long long& totalBytes, unsigned int& oldestStart);
    long long getCurrentBytesPerSecond();

    // Reserves byteCount bytes and sleeps as long as they need, 10 s at most. True only when the application aborted.
    bool waitForGo(unsigned int byteCount, ProgressMonitor* monitor, LogBase& log);
    // Corrects the last reservation to what was really moved.
    void adjustLastBucket(int delta);

  private:
    static constexpr unsigned int kBuckets = 5;
    BandwidthBucket* takeBucket(unsigned int now);

    BandwidthBucket m_buckets[kBuckets];
    unsigned int m_currentBucket = 0;
    long long m_maxBytesPerSec = 0;
};
