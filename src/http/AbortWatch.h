#pragma once

#include "core/progress/EventForwarder.h"
#include "core/progress/ProgressMonitor.h"

// A monitor for a wait that something else than the application's events may end: it asks wantsToStop many times a
// second. The application's own monitor, which may be null, keeps its heartbeat and gets all other events.
class AbortWatch : public EventForwarder {
  public:
    AbortWatch(ProgressMonitor* outer, int percentScale, LogBase& log)
        : monitor(this, kLookEveryMs, static_cast<unsigned int>(percentScale), 0), m_outer(outer), m_log(log) {
        m_appEvent = outer ? outer->getProgressEvent() : nullptr;
    }
    void pevAbortCheck(bool& abort) final { abort = wantsToStop() || (m_outer && m_outer->abortCheck(m_log)); }

    ProgressMonitor monitor;

  private:
    static constexpr unsigned int kLookEveryMs = 50;
    virtual bool wantsToStop() = 0;

    ProgressMonitor* const m_outer;
    LogBase& m_log;
};
