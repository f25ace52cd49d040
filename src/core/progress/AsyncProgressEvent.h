#pragma once

#include "core/base/ZelvaneCritSec.h"
#include "core/containers/ExtPtrArray.h"
#include "core/progress/EventForwarder.h"

class XString;

// The event sink of a background task. It passes every event on to the application's, when there is one, answers each
// abort question also with the task's own request to stop, and keeps the progress infos when asked to.
//
// Events arrive on the task's thread; the list of progress infos is locked, so that the application can read it
// meanwhile. What an application's handler throws is dropped.
class AsyncProgressEvent : public EventForwarder, public ZelvaneCritSec {
  public:
    AsyncProgressEvent();
    ~AsyncProgressEvent() override;

    // Takes the event over and deletes the one held before. To be called before the task runs.
    bool setAppProgressEvent(ProgressEvent* event);

    // The recorded progress infos, oldest first.
    int getNumPiEvents() const;
    bool getPiEventName(int index, XString& out) const;
    bool getPiEventValue(int index, XString& out) const;
    bool removePiEvent(int index);
    void clearPiEvents();

    void pevPercentDone(int percent, bool& abort) override;
    void pevAbortCheck(bool& abort) override;
    void pevProgressInfo(const char* name, const char* value) override;
    void pevTaskCompleted(ClsTask* task) override;

    std::atomic<bool> m_keepProgressLog{false};
    std::atomic<int> m_percentDone{0};  // the last value reported

  private:
    bool getPiText(int index, bool value, XString& out) const;

    ExtPtrArray m_progressInfo;  // of StringPair
};
