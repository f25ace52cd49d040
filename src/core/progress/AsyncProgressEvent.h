#pragma once

#include "core/progress/EventForwarder.h"
#include "core/progress/EventHistory.h"

class XString;

// The event sink of a background task. It passes every event on to the application's, when there is one, answers each
// abort question also with the task's own request to stop, and keeps the progress infos when asked to.
//
// Events arrive on the task's thread; the application can read the progress infos meanwhile. What an application's
// handler throws is dropped.
class AsyncProgressEvent : public EventForwarder {
  public:
    AsyncProgressEvent();
    ~AsyncProgressEvent() override;

    // Takes the event over and deletes the one held before. To be called before the task runs.
    bool setAppProgressEvent(ProgressEvent* event);

    // The recorded progress infos, oldest first.
    int getNumPiEvents() const { return m_progressInfo.numEvents(); }
    bool getPiEventName(int index, XString& out) const;
    bool getPiEventValue(int index, XString& out) const;
    bool removePiEvent(int index);
    void clearPiEvents() { m_progressInfo.clearEvents(); }

    void pevPercentDone(int percent, bool& abort) override;
    void pevAbortCheck(bool& abort) override;
    void pevProgressInfo(const char* name, const char* value) override;
    void pevTaskCompleted(ClsTask* task) override;

    std::atomic<bool> m_keepProgressLog{false};
    std::atomic<int> m_percentDone{0};  // the last value reported

  private:
    EventHistory m_progressInfo;
};
