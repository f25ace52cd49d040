#include "objects/task/ClsTaskChain.h"

#include <new>

#include "core/base/MethodCall.h"
#include "objects/task/ClsTask.h"

ClsTaskChain* ClsTaskChain::createNewCls() { return new (std::nothrow) ClsTaskChain; }

// With a reference: the array may change while the task is used.
ClsTask* ClsTaskChain::takeTask(int index) {
    m_tasks.tsLock();
    auto* task = static_cast<ClsTask*>(m_tasks.elementAt(index));
    if (task) task->incRefCount();
    m_tasks.tsUnlock();
    return task;
}

bool ClsTaskChain::Append(ClsTask& task) {
    CritSecExitor lock(this);
    LightContext context(*this, "Append");
    if (task.m_gaveBytes) return failWith(m_log, "The task has run, and the bytes that it was given are gone.");
    if (task.m_inChain.exchange(true)) return failWith(m_log, "Task is already contained in a task chain.");
    task.incRefCount();
    if (!m_tasks.appendRefCounted(&task)) {
        task.m_inChain = false;
        task.decRefCount();
        return false;
    }
    // One that waits or runs takes the task along; one that was canceled stays so.
    if (!get_Live() && getTaskStatus() != kCanceled) setTaskStatus(kLoaded);
    return true;
}

int ClsTaskChain::get_NumTasks() {
    CritSecExitor lock(this);
    return m_tasks.getSize();
}

ClsTask* ClsTaskChain::GetTask(int index) {
    CritSecExitor lock(this);
    LightContext context(*this, "GetTask");
    ClsTask* const task = takeTask(index);
    if (!task) notFoundAt(m_log, "task", index);
    return task;
}

void ClsTaskChain::get_Status(XString& out) {
    CritSecExitor lock(this);
    out.setFromUtf8(statusWord(getTaskStatus()));
}

bool ClsTaskChain::checkLoaded() {
    if (getTaskStatus() == kLoaded) return true;
    m_log.LogError("A task chain can only be run when it is in the loaded state.");
    m_log.LogData("taskState", statusWord(getTaskStatus()));
    return false;
}

bool ClsTaskChain::Run() {
    MethodCall call(*this, "Run");
    if (getTaskStatus() == kCanceled) return failWith(m_log, "This task chain has already been canceled.");
    return checkLoaded() && queueOnPool();
}

bool ClsTaskChain::RunSynchronously() {
    MethodCall call(*this, "RunSynchronously");
    return checkLoaded() && callTaskFunction(&m_log);
}

bool ClsTaskChain::Wait(int maxWaitMs) {
    LogContextExitor context(*this, "Wait");
    return waitForEnd(maxWaitMs, m_log);
}

bool ClsTaskChain::Cancel() {
    LogContextExitor context(*this, "Cancel");
    logTaskStatus("initialTaskStatus", getTaskStatus(), m_log);
    if (!get_Live()) return failWith(m_log, "The chain isn't waiting or running.");
    ClsTask* task = takeTask(m_currentIndex);
    if (!task) return true;
    bool canceled = task->Cancel();
    task->decRefCount();
    return canceled;
}

template <class Work>
void ClsTaskChain::forEach(Work work) {
    for (int i = 0; ClsTask* task = takeTask(i); ++i) {
        work(*task);
        task->decRefCount();
    }
}

// Each of these also for the tasks behind the one that stops the chain.
void ClsTaskChain::reserve() {
    forEach([](ClsTask& task) { task.reserve(); });
}
void ClsTaskChain::release() {
    forEach([](ClsTask& task) { task.release(); });
}
void ClsTaskChain::stopFor(const ClsBase& object) {
    forEach([&](ClsTask& task) { task.stopFor(object); });
}

bool ClsTaskChain::runTask(LogBase* log) {
    CritSecExitor lock(this);
    for (int i = 0; i < m_tasks.getSize(); ++i) {
        m_currentIndex = i;
        ClsTask* task = takeTask(i);
        const bool ran = task && task->callTaskFunction(log);
        const bool stop = ran && m_stopOnFailedTask && task->hasFailedResult();
        if (task) task->decRefCount();
        if (!ran && log) log->LogInfo("Task chain internal failure.");
        if (stop && log) {
            log->LogError("A task has failed; its ResultErrorText tells why.");
            log->LogDataLong("taskIndex", i);
        }
        if (!ran || stop) {
            end(kAborted);
            return false;
        }
    }
    end(kCompleted);
    return true;
}
