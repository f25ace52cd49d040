#pragma once

#include "core/containers/ExtPtrArrayRc.h"
#include "core/threads/_clsTaskBase.h"

class ClsTask;

// Runs tasks one after the other, as one background job or on the caller's thread. Unless told otherwise, it stops at
// the first task whose call failed.
class ClsTaskChain : public _clsTaskBase {
  public:
    static ClsTaskChain* createNewCls();
    ClsTaskChain() { m_tasks.makeThreadSafe(); }

    // A task belongs to one chain at most. Appending to a finished chain lets it run again, from the first task on.
    bool Append(ClsTask& task);
    int get_NumTasks();
    ClsTask* GetTask(int index);  // with a reference for the caller
    void get_Status(XString& out);
    bool get_StopOnFailedTask() const { return m_stopOnFailedTask; }
    void put_StopOnFailedTask(bool stop) { m_stopOnFailedTask = stop; }

    bool Run();
    bool RunSynchronously();
    bool Wait(int maxWaitMs);
    bool Cancel();  // of the task that runs now
    bool runTask(LogBase* log) override;
    void reserve() override;
    void release() override;
    void stopFor(const ClsBase& object) override;

  private:
    ClsTask* takeTask(int index);
    template <class Work>
    void forEach(Work work);
    bool checkLoaded();

    std::atomic<bool> m_stopOnFailedTask{true};
    std::atomic<int> m_currentIndex{0};
    ExtPtrArrayRc m_tasks;
};
