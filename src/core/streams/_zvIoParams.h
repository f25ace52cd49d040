#pragma once

class LogBase;
class ProgressMonitor;

// What one public call hands down every read and write. Network code derives SocketParams from it, which also carries
// the outcome back.
class _zvIoParams {
  public:
    _zvIoParams() = default;
    explicit _zvIoParams(ProgressMonitor* monitor) : m_progressMonitor(monitor) {}
    virtual ~_zvIoParams() { m_progressMonitor = nullptr; }

    _zvIoParams(const _zvIoParams&) = delete;
    _zvIoParams& operator=(const _zvIoParams&) = delete;

    virtual bool iop_endOfStream() { return false; }
    virtual bool iop_hasAnyError() { return false; }
    virtual bool iop_wasAborted(LogBase& log);
    virtual bool iop_timedOut() { return false; }
    virtual void iop_setDisconnected() {}
    virtual void iop_setTimedOut() {}

    ProgressMonitor* m_progressMonitor = nullptr;  // not owned; null when nobody listens
    bool m_isSocketParams = false;                 // network sources and sinks refuse a block without it
};
