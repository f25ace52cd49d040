#pragma once

#include "core/progress/ProgressMonitorPtr.h"
#include "core/progress/SocketParams.h"
#include "core/streams/_zvStreamIo.h"
#include "objects/stream/ClsStream.h"

// A Read or Write member at work. The two sides log apart, so that a reader and a writer don't disturb each other; the
// object's log gets what was logged when the call ends.
class ClsStream::Call {
  public:
    Call(ClsStream& stream, _zvLogger& log, const char* method, ProgressEvent* progress)
        : m_stream(stream),
          m_log(log),
          m_monitor(progress, stream.m_heartbeatMs, stream.m_percentDoneScale, 0),
          params(m_monitor.getPm()),
          log(log) {
        m_log.ClearLog();
        m_log.EnterContext(method, true);
        ClsBase::logZelvaneVersion(m_log);
        if (!m_stream.m_running) m_stream.put_AbortCurrent(false);
    }
    ~Call() {
        m_log.LeaveContext();
        m_stream.m_log.takeLogger(m_log);
    }

    Call(const Call&) = delete;
    Call& operator=(const Call&) = delete;

    bool end(bool ok) {
        ClsBase::logSuccessFailure2(ok, m_log);
        return ok;
    }

  private:
    ClsStream& m_stream;
    _zvLogger& m_log;
    ProgressMonitorPtr m_monitor;

  public:
    SocketParams params;
    LogBase& log;
};

// Of an operation that has failed.
inline ClsStream::FailReason reasonOf(bool timedOut, bool wasAborted) {
    if (timedOut) return ClsStream::kTimedOut;
    return wasAborted ? ClsStream::kAborted : ClsStream::kFailed;
}

// One of the stream's I/O objects, kept alive while it is in use.
class ClsStream::IoInUse {
  public:
    IoInUse(const ClsStream& stream, _zvStreamIo* const& slot) {
        CritSecExitor lock(&stream);
        m_io = slot;
        if (m_io) m_io->incRefCount();
    }
    ~IoInUse() {
        if (m_io) m_io->decRefCount();
    }

    IoInUse(const IoInUse&) = delete;
    IoInUse& operator=(const IoInUse&) = delete;

    explicit operator bool() const { return m_io != nullptr; }
    _zvStreamIo* operator->() const { return m_io; }
    _zvStreamIo& operator*() const { return *m_io; }

  private:
    _zvStreamIo* m_io;
};
