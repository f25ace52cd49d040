#include "core/threads/_clsTaskBase.h"

#include "core/platform/Psdk.h"
#include "core/threads/_zvThreadPool.h"

static const char* const kWords[] = {"empty", "loaded", "queued", "running", "canceled", "aborted", "completed"};

static std::atomic<int> lastTaskId{0};

_clsTaskBase::_clsTaskBase() : m_taskId(++lastTaskId & 0x7FFFFFFF) {}

_clsTaskBase::~_clsTaskBase() { m_taskMarker = 0; }

const char* _clsTaskBase::statusWord(int status) {
    return status >= kEmpty && status <= kCompleted ? kWords[status - kEmpty] : "";
}

bool _clsTaskBase::callTaskFunction(LogBase* log) {
    if (!isTaskAlive()) return false;
    int status = getTaskStatus();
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

bool _clsTaskBase::waitForEnd(int maxWaitMs, LogBase& log) const {
    constexpr int kSliceMs = 2;
    constexpr int kTenMinutes = 600000;
    if (maxWaitMs < 0) maxWaitMs = kTenMinutes;
    logTaskStatus("initialTaskStatus", getTaskStatus(), log);
    if (get_Inert()) return false;
    const unsigned int start = Psdk::getTickCount();
    while (get_Live()) {
        if (maxWaitMs != 0 && Psdk::getTickCount() - start >= static_cast<unsigned int>(maxWaitMs)) return false;
        Psdk::sleepMs(kSliceMs);
    }
    logTaskStatus("endingTaskStatus", getTaskStatus(), log);
    return true;
}

bool _clsTaskBase::queueOnPool() {
    _zvThreadPool* pool = _zvThreadPool::checkCreateThreadPool(m_log);
    if (!pool) {
        m_log.LogError("Failed to get thread pool.");
        return false;
    }
    bool queued = pool->queueNewTask(this, &m_log);
    pool->decRefCount();
    return queued;
}

_clsTaskBase::LightContext::LightContext(const _clsTaskBase& task, const char* name)
    : m_context((task.m_log.ClearLog(), task.m_log), name) {
    logZelvaneVersion(task.m_log);
}
