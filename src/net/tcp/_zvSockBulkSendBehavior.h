#pragma once

#include <cstdint>

#include "net/tcp/BandwidthThrottle.h"

// Paces a long upload just below the rate at which the socket last filled up, and raises that limit slowly. Only where
// NetSystem::kPacesBulkSends says that the system needs it.
class _zvSockBulkSendBehavior {
  public:
    void enable(bool on, bool slowStart);
    bool isEnabled() const { return m_enabled; }
    // No host is known to need it.
    static bool domainNeedsSlowStart(const char* /*host*/) { return false; }

    // False when the application aborted.
    bool beforeSend(unsigned int n, ProgressMonitor* monitor, LogBase& log);
    void afterWouldBlock();
    void afterSend(unsigned int n) { m_bytesSent += n; }

  private:
    int64_t bytesPerMs() const;
    void setLimit(int64_t bytesPerSec);

    bool m_enabled = false;
    bool m_slowStart = false;
    unsigned int m_bulkWouldBlockCount = 0;
    unsigned int m_startTick = 0;
    unsigned int m_rateTick = 0;  // of the last change of the limit
    int64_t m_bytesSent = 0;
    BandwidthThrottle m_throttle;
};
