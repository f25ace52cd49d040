#pragma once

#include "core/base/ClsBase.h"
#include "core/progress/ProgressMonitorPtr.h"
#include "core/progress/SocketParams.h"

// The frame of a public method that talks to a peer: the object's lock, the log's context and the progress monitor.
class EventCall {
    // Made in this order, and `params` from the monitor: the lock comes first and goes last.
    CritSecExitor m_lock;
    LogContextExitor m_context;
    ProgressMonitorPtr m_monitor;

  public:
    EventCall(ClsBase& object, const char* methodName, ProgressEvent* event = nullptr)
        : m_lock(&object),
          m_context(object, methodName),
          m_monitor(event, static_cast<unsigned int>(object.get_HeartbeatMs()),
                    static_cast<unsigned int>(object.get_PercentDoneScale()), 0),
          params(m_monitor.getPm()),
          log(object.mlog()) {}

    ProgressMonitor* monitor() const { return params.m_progressMonitor; }
    bool end(bool ok) {
        if (ok) m_monitor.consumeRemaining(log);
        ClsBase::logSuccessFailure2(ok, log);
        return ok;
    }

    SocketParams params;
    LogBase& log;
};
