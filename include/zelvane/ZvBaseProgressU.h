#pragma once

#include "zelvane/ZvObject.h"

class ZvTaskU;

// What an application overrides to follow an operation and to stop it.
//
// Create an object of a derived class and attach it with put_EventCallbackObject; it may be attached to several objects
// and must be destroyed by the application. Handlers run on the thread that does the work, for a task a thread of the
// library's, one at a time for each callback object. Texts and out-arguments are valid during the call only. To answer
// yes, set the bool that the last argument points to; it is false before.
//
// A handler may run on another thread while the object is being destroyed. So a derived class with members of its own
// calls stopEvents() first in its destructor.
//
// ZvTaskU's Wait can return shortly before TaskCompleted comes: an object that is destroyed then misses that event.
class ZV_API ZvBaseProgressU : public ZvObject {
  public:
    ZvBaseProgressU();
    ZvBaseProgressU(const ZvBaseProgressU&);  // a copy receives no events
    ZvBaseProgressU& operator=(const ZvBaseProgressU&) { return *this; }
    ~ZvBaseProgressU() override;

    // Asked again and again while an operation runs, every HeartbeatMs.
    virtual void AbortCheck(bool* /*abort*/) {}
    virtual void PercentDone(int /*percentDone*/, bool* /*abort*/) {}
    virtual void ProgressInfo(const uint16_t* /*name*/, const uint16_t* /*value*/) {}
    // A background task has finished. Override one of the two: the first can read the result, but can't run, cancel or
    // wait for the task.
    virtual void TaskCompleted(ZvTaskU& task);
    virtual void TaskIdCompleted(int /*taskId*/) {}
    virtual void TextData(const uint16_t* /*text*/) {}
    virtual void BinaryData(const unsigned char* /*data*/, uint32_t /*size*/) {}

    // For the library itself: the link through which it reaches this object.
    void* getProgressImpl() const { return m_progressImpl; }
    int adapterKind() const { return m_adapterKind; }

  protected:
    // Waits for a handler that runs on another thread; afterwards no event arrives any more.
    void stopEvents();

    int m_adapterKind = 0;  // of the library's own adapters for C programs; leave it at 0

  private:
    void* m_progressImpl;  // one reference
};
