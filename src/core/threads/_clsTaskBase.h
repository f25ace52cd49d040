#pragma once

#include <atomic>

#include "core/base/ClsBase.h"
#include "core/strings/XString.h"

// What tasks and task chains have in common, and what the worker pool runs: an identifier, a status, and the function
// that does the work.
class _clsTaskBase : public ClsBase {
  public:
    // Applications see these numbers and words.
    enum Status { kEmpty = 1, kLoaded, kQueued, kRunning, kCanceled, kAborted, kCompleted };
    static const char* statusWord(int status);  // "empty" to "completed"

    _clsTaskBase();
    ~_clsTaskBase() override;

    // Does the work on the calling thread, also again, but never on two threads at a time. True for a canceled task, of
    // which nothing runs. The log may be null.
    bool callTaskFunction(LogBase* log);
    // The same for who has set the status to running already. It calls end when it is done.
    virtual bool runTask(LogBase* log) = 0;
    // Sets the final status, and wakes whoever waits for it.
    void end(int status);
    // For a task that waits in the queue and will never run: false when it runs or has ended already.
    bool cancelQueued();

    int getTaskStatus() const { return m_status.load(std::memory_order_acquire); }
    // What was written before is seen by everybody who sees the status.
    void setTaskStatus(int status) { m_status.store(status, std::memory_order_release); }
    // Only one of those who want to run, cancel or discard a task succeeds.
    bool changeStatus(int from, int to) {
        return m_status.compare_exchange_strong(from, to, std::memory_order_acq_rel);
    }

    bool isTaskAlive() const { return m_taskMarker == kTaskAlive; }

    // A failure value of these properties tells that the object has been destroyed.
    int get_TaskId() const { return isTaskAlive() ? m_taskId : 0; }
    int get_StatusInt() const { return isTaskAlive() ? getTaskStatus() : int{kAborted}; }
    bool get_Inert() const { return get_StatusInt() <= kLoaded; }
    bool get_Live() const { return get_StatusInt() == kQueued || get_StatusInt() == kRunning; }
    bool get_Finished() const { return get_StatusInt() >= kCanceled; }
    void get_UserData(XString& out) const;
    void put_UserData(const XString& text);
    void SleepMs(int ms);

    // Until the task has left the queue and finished. 0 waits as long as it takes, a negative value ten minutes.
    bool waitForEnd(int maxWaitMs, LogBase& log) const;

    // From the moment that the task is queued, the application may use what the task is going to work on: reserve makes
    // that ready, and release gives back what the task never came to. Each may be called again.
    virtual void reserve() {}
    virtual void release() {}
    // Asks the task to stop if its method is one of this object.
    virtual void stopFor(const ClsBase& object) = 0;

    // The task whose method this thread runs; null outside of one.
    static const _clsTaskBase* current();

    static void logTaskStatus(const char* name, int status, LogBase& log);

  protected:
    // Clears the object's log and opens the short form of a method's context.
    class LightContext {
      public:
        LightContext(const _clsTaskBase& task, const char* name);

      private:
        LogContextExitor m_context;
    };

    // Makes a task the current one for the length of a scope.
    class Current {
      public:
        explicit Current(const _clsTaskBase& task);
        ~Current();

      private:
        const _clsTaskBase* m_outer;
    };

    // Queues this object on the worker pool; the messages go to its log.
    bool queueOnPool();

  private:
    struct WaitingRoom;
    WaitingRoom& waitingRoom() const;
    bool awaitEnd(unsigned int maxWaitMs) const;

    static constexpr uint32_t kTaskAlive = 0xB92A11CE;
    volatile uint32_t m_taskMarker = kTaskAlive;
    int m_taskId;
    std::atomic<int> m_status{kEmpty};

    // Texts have a lock of their own: the object's own is held for a whole synchronous run.
    mutable ZelvaneCritSec m_textLock;
    XString m_userData;
};
