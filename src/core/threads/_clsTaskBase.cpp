/*
 * Moves a task through its life by atomic changes of one status, so that whoever sets it to
 * running owns the run. callTaskFunction claims the task for the calling thread, queueOnPool hands
 * it to a worker, and cancelQueued takes it from the queue. Each way finishes in end, which
 * publishes the final status and wakes the threads that block in awaitEnd. Those wait in a few
 * shared rooms, picked by task identifier.
 */
#include "core/threads/_clsTaskBase.h"

#include <chrono>
#include <condition_variable>

#include "core/base/Lasting.h"
#include "core/base/ProcessLock.h"
#include "core/platform/ProcessEnd.h"
#include "core/platform/Psdk.h"
#include "core/threads/_zvThreadPool.h"

static const char* const kWords[] = {"empty", "loaded", "queued", "running", "canceled", "aborted", "completed"};

static std::atomic<int> lastTaskId{0};

// The mask keeps the identifier from going negative when the counter wraps, as waitingRoom takes
// it modulo the number of rooms for an index.
_clsTaskBase::_clsTaskBase() : m_taskId(++lastTaskId & 0x7FFFFFFF) {}

_clsTaskBase::~_clsTaskBase() { m_taskMarker = 0; }

const char* _clsTaskBase::statusWord(int status) {
    return status >= kEmpty && status <= kCompleted ? kWords[status - kEmpty] : "";
}

bool _clsTaskBase::callTaskFunction(LogBase* log) {
    if (!isTaskAlive()) return false;
    int status = getTaskStatus();
    // A failed exchange loads the present status into the variable, so both checks are repeated
    // for what another thread has set meanwhile.
    do {
        if (status == kCanceled) {
            if (log) log->LogInfo("Task already canceled.");
            return true;
        }
        if (status == kEmpty || status == kRunning) {
            if (log) logTaskStatus("cannotRunTaskInState", status, *log);
            return false;
        }
    } while (!m_status.compare_exchange_weak(status, kRunning, std::memory_order_acq_rel));
    return runTask(log);
}

void _clsTaskBase::get_UserData(XString& out) const {
    CritSecExitor lock(&m_textLock);
    out.copyFromX(m_userData);
}

void _clsTaskBase::put_UserData(const XString& text) {
    CritSecExitor lock(&m_textLock);
    m_userData.copyFromX(text);
}

void _clsTaskBase::SleepMs(int ms) { Psdk::sleepMs(ms); }

void _clsTaskBase::logTaskStatus(const char* name, int status, LogBase& log) {
    static const char* const names[] = {"TASK_STATUS_EMPTY",    "TASK_STATUS_LOADED",   "TASK_STATUS_QUEUED",
                                        "TASK_STATUS_RUNNING",  "TASK_STATUS_CANCELED", "TASK_STATUS_ABORTED",
                                        "TASK_STATUS_COMPLETED"};
    if (status >= kEmpty && status <= kCompleted)
        log.LogData(name, names[status - kEmpty]);
    else
        log.LogDataLong(name, status);
}

// ---- The task of this thread ----

static thread_local const _clsTaskBase* currentTask = nullptr;

// Scopes nest: when the method of task A runs task B on the same thread, the current task goes
// from A to B, back to A, then to null.
_clsTaskBase::Current::Current(const _clsTaskBase& task) : m_outer(currentTask) { currentTask = &task; }
_clsTaskBase::Current::~Current() { currentTask = m_outer; }
const _clsTaskBase* _clsTaskBase::current() { return currentTask; }

// ---- The end ----

// Tasks are many and short, and few are waited for: a handful of these serves them all.
struct _clsTaskBase::WaitingRoom : ProcessLock {
    std::condition_variable ended;
    std::atomic<int> numWaiting{0};

  private:
    void forgetParent() override {
        new (&ended) std::condition_variable;  // the old one would wait for the waiters to leave
        numWaiting = 0;
    }
};

_clsTaskBase::WaitingRoom& _clsTaskBase::waitingRoom() const {
    constexpr int kRooms = 16;
    struct Rooms {
        WaitingRoom all[kRooms];
    };
    // Identifiers 19 and 35 both lead to room 3, so a wake-up may be meant for another task, and
    // each waiter checks its own status again.
    return lasting<Rooms>().all[m_taskId % kRooms];
}

// The status is set before anybody looks for waiters, and a waiter is counted before it looks at the status.
void _clsTaskBase::end(int status) {
    release();
    // Sequentially consistent, unlike setTaskStatus: with a release store, the count below could
    // be read too early, and a new waiter be missed.
    m_status.store(status);
    WaitingRoom& room = waitingRoom();
    if (room.numWaiting == 0) return;
    { std::lock_guard<std::mutex> lock(room); }
    // Taking the lock once lets a waiter that still saw the old status fall asleep first, so that
    // this reaches it.
    room.ended.notify_all();
}

bool _clsTaskBase::cancelQueued() {
    // Passing through running shuts out a worker, whose own change from queued then fails.
    if (!changeStatus(kQueued, kRunning)) return false;
    end(kCanceled);
    return true;
}

bool _clsTaskBase::awaitEnd(unsigned int maxWaitMs) const {
    const auto hasEnded = [this] {
        const int status = m_status;
        return status != kQueued && status != kRunning;
    };
    if (isProcessEnding()) return hasEnded();
    WaitingRoom& room = waitingRoom();
    std::unique_lock<std::mutex> lock(room);
    ++room.numWaiting;
    if (maxWaitMs == 0) room.ended.wait(lock, hasEnded);
    // After an unlimited wait this returns at once, since the condition holds already.
    const bool ended = room.ended.wait_for(lock, std::chrono::milliseconds(maxWaitMs), hasEnded);
    --room.numWaiting;
    return ended;
}

bool _clsTaskBase::waitForEnd(int maxWaitMs, LogBase& log) const {
    constexpr int kTenMinutes = 600000;
    if (maxWaitMs < 0) maxWaitMs = kTenMinutes;
    logTaskStatus("initialTaskStatus", getTaskStatus(), log);
    if (get_Inert()) return failWith(log, "Nothing has been started that could end.");
    if (get_Live() && !awaitEnd(static_cast<unsigned int>(maxWaitMs))) return failWith(log, "It hasn't ended in time.");
    logTaskStatus("endingTaskStatus", getTaskStatus(), log);
    return true;
}

bool _clsTaskBase::queueOnPool() {
    _zvThreadPool* pool = _zvThreadPool::checkCreateThreadPool(m_log);
    if (!pool) return failWith(m_log, "Failed to get thread pool.");
    // Comes before queueing, because a worker may start the task at once.
    reserve();
    const bool queued = pool->queueNewTask(this, &m_log);
    if (!queued) release();
    pool->decRefCount();
    return queued;
}

// The comma expression clears the log before the context is opened in it.
_clsTaskBase::LightContext::LightContext(const _clsTaskBase& task, const char* name)
    : m_context((task.m_log.ClearLog(), task.m_log), name) {
    logZelvaneVersion(task.m_log);
}
