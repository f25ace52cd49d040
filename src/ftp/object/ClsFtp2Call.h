#pragma once

// For the sources of ClsFtp2 only.

#include "core/base/CritSecExitor.h"
#include "core/progress/ProgressMonitorPtr.h"
#include "core/text/_zvCharset.h"
#include "ftp/object/ClsFtp2.h"
#include "ftp/trees/FtpWalk.h"

// The frame of a public method: the object's lock, the log's context, and what the engine is handed.
class ClsFtp2::Call {
  protected:
    ClsFtp2& m_object;

  private:
    CritSecExitor m_lock;
    LogContextExitor m_context;
    ProgressMonitorPtr m_monitor;
    SocketParams m_params;

  public:
    Call(ClsFtp2& object, const char* method, ProgressEvent* sink = nullptr)
        : m_object(object),
          m_lock(&object),
          m_context(object, method),
          m_monitor(sink, object.m_heartbeatMs, object.m_percentDoneScale, 0),
          m_params(m_monitor.getPm()),
          event(sink),
          log(object.m_log),
          io{object, m_params, log} {}

    // Whether the engine is this call's to use. Asked before anything touches it.
    bool mayRun() const {
        return isFree() && _zvCharset::isKnown(m_object.m_ftp.m_commandCharset.copy().getString(), log) &&
               _zvCharset::isKnown(m_object.m_ftp.m_dirListingCharset.copy().getString(), log);
    }
    bool isFree() const {
        return !m_object.m_asyncInProgress || failWith(log, "Asynchronous FTP operation already in progress.");
    }
    void expect(int64_t numBytes) { m_monitor.progressReset(numBytes, log); }
    bool completeIf(bool ok) {
        if (ok) m_monitor.consumeRemaining(log);
        return ok;
    }
    bool finish(bool ok) {
        m_object.logSuccessFailure(ok);
        return ok;
    }
    // The output gets the text also after a failure.
    bool finish(bool ok, const StringBuffer& text, XString& out) { return finish(out.setFromSbUtf8(text) && ok); }

    ProgressEvent* const event;
    LogBase& log;
    const FtpIo io;
};

// One that transfers files. RestartNext counts for it alone, however early it fails, and for the thread that it starts.
class ClsFtp2::TransferCall : public Call {
  public:
    using Call::Call;
    ~TransferCall() {
        if (!m_object.m_asyncInProgress) m_object.m_ftp.m_restartNext = false;
    }
};

inline StringBuffer trimmedUtf8(const XString& text) {
    StringBuffer trimmed(text.getUtf8Sb());
    trimmed.trim2();
    return trimmed;
}
