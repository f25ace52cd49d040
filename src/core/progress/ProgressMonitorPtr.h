#pragma once

#include <cstdint>

class LogBase;
class ProgressEvent;
class ProgressMonitor;

// Owns the progress monitor of a public call, or none when nobody listens; then only AbortCurrent can stop the call.
class ProgressMonitorPtr {
  public:
    ProgressMonitorPtr() = default;
    // Holds nothing when the sink is null.
    ProgressMonitorPtr(ProgressEvent* sink, unsigned int heartbeatMs, unsigned int scale, int64_t total);
    ~ProgressMonitorPtr();
    static ProgressMonitorPtr* createNewObject(ProgressEvent* sink, unsigned int heartbeatMs, unsigned int scale,
                                               int64_t total);

    ProgressMonitorPtr(const ProgressMonitorPtr&) = delete;
    ProgressMonitorPtr& operator=(const ProgressMonitorPtr&) = delete;

    // For objects that run background operations of their own: a monitor without a sink, which forceAsyncAbort stops.
    void newAsyncPm_careful(unsigned int scale, int64_t total);
    void forceAsyncAbort();

    ProgressMonitor* getPm();

    // As in ProgressMonitor; without one, the first two answer the log's abort request and clear it.
    bool get_Aborted(LogBase& log);
    bool abortCheck(LogBase& log);
    void clearAbort();
    void consumeRemaining(LogBase& log);
    void progressReset(int64_t total, LogBase& log);
    void reInitializePm(ProgressEvent* sink, unsigned int heartbeatMs, unsigned int scale, int64_t total);

  private:
    ProgressMonitor* m_monitor = nullptr;
};
