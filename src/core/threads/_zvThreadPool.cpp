#include "core/threads/_zvThreadPool.h"

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <new>
#include <vector>

#include "core/base/Lasting.h"
#include "core/base/ProcessLock.h"
#include "core/log/LogBase.h"
#include "core/platform/ProcessEnd.h"
#include "core/platform/Psdk.h"
#include "core/strings/XString.h"
#include "core/threads/_clsTaskBase.h"
#include "core/threads/_zvThreadPoolLogFile.h"

using PoolLog = _zvThreadPoolLogFile;

std::atomic<int> _zvThreadPool::s_maxThreads{100};
std::atomic<bool> _zvThreadPool::s_finalizing{false};

// Of this pool and of earlier ones, whose last tasks may not have stopped yet.
static std::atomic<int> numWorkersLeft{0};

static void release(_clsTaskBase*& task) {
    if (task) task->decRefCount();
    task = nullptr;
}

struct _zvThreadPool::State {
    std::mutex mutex;
    std::condition_variable work;     // a task was queued, or the pool ends
    std::condition_variable ended;    // a worker has ended
    std::deque<_clsTaskBase*> queue;  // each with one reference
    std::vector<_clsTaskBase*> running;
    void removeRunning(_clsTaskBase* task) { running.erase(std::find(running.begin(), running.end(), task)); }
    int numWorkers = 0;
    int numServing = 0;  // of them, those that don't leave already
    int numIdle = 0;
    int nextNumber = 1;
    bool stopping = false;

    // Idle workers are woken one at a time, each by the one before when there is more to do, so that a burst of short
    // tasks doesn't pay for waking somebody with each of them. True when the caller is to notify one.
    bool wakesNext() {
        const bool wakes = !waking && numIdle > 0 && !queue.empty();
        waking = waking || wakes;
        return wakes;
    }
    bool waking = false;  // one was woken and hasn't come yet

    // The number of a new worker, to be started, or 0 when there are enough for what waits.
    int hireWorker() {
        if (static_cast<int>(queue.size()) <= numIdle) return 0;
        if (numServing >= getMaxThreads()) {
            PoolLog::logString(0, "max number of thread already running.");
            PoolLog::logDataInt(0, "threadPoolSize", getMaxThreads());
            return 0;
        }
        countWorker(1);
        ++numServing;
        return nextNumber++;
    }
    void countWorker(int change) {
        numWorkers += change;
        numWorkersLeft += change;
        if (change < 0) ended.notify_all();
    }

    // Waits for a task, or for another reason to look. False when that has taken too long and other workers are enough.
    bool awaitWork(std::unique_lock<std::mutex>& lock) {
        constexpr int kKeptWorkers = 10;
        constexpr auto kLongestIdle = std::chrono::seconds(60);
        ++numIdle;
        const bool timedOut = work.wait_for(lock, kLongestIdle) == std::cv_status::timeout;
        --numIdle;
        waking = false;
        if (!timedOut || stopping || !queue.empty() || numServing <= kKeptWorkers) return true;
        PoolLog::logString(0, "Stopping a thread that has been idle for too long...");
        PoolLog::logDataInt(0, "numThreadsLeft", numWorkers - 1);
        return false;
    }
};

namespace {

// The one pool.
_zvThreadPool* thePool = nullptr;  // one reference

thread_local const _zvThreadPool* poolOfWorker = nullptr;

void cancelTasks(const std::deque<_clsTaskBase*>& tasks) {
    for (_clsTaskBase* task : tasks) {
        task->cancelQueued();
        task->decRefCount();
    }
}

}  // namespace

_zvThreadPool::~_zvThreadPool() { delete m_state; }

// Threads don't survive a fork, so that the child makes a pool of its own.
class _zvThreadPool::Lock : public ProcessLock {
    void forgetParent() override {
        thePool = nullptr;
        numWorkersLeft = 0;
        s_finalizing = false;
    }
};

_zvThreadPool* _zvThreadPool::checkCreateThreadPool(LogBase& log) {
    std::lock_guard<std::mutex> lock(lasting<Lock>());
    if (isFinalizing()) {
        log.LogError("The thread pool must be in the pristine state to be created.");
        return nullptr;
    }
    if (!thePool) {
        auto* state = new (std::nothrow) State;
        thePool = state ? new (std::nothrow) _zvThreadPool(state) : nullptr;
        if (!thePool) {
            delete state;
            return nullptr;
        }
        thePool->incRefCount();
        PoolLog::logString(0, "---- Starting threadPool thread ----");
        PoolLog::logDataInt(0, "threadPoolSize", getMaxThreads());
    }
    thePool->incRefCount();
    return thePool;
}

bool _zvThreadPool::queueNewTask(_clsTaskBase* task, LogBase* log) {
    if (!task || !task->checkObjectValidity()) return false;
    int newWorker;
    bool wake;
    {
        std::lock_guard<std::mutex> lock(m_state->mutex);
        if (m_state->stopping) {
            if (log) log->LogError("The thread pool is being shut down.");
            return false;
        }
        if (!task->changeStatus(_clsTaskBase::kLoaded, _clsTaskBase::kQueued)) {
            if (log) log->LogError("The task already runs.");
            return false;
        }
        task->incRefCount();
        m_state->queue.push_back(task);
        newWorker = m_state->hireWorker();
        wake = m_state->wakesNext();
    }
    if (wake) m_state->work.notify_one();
    if (newWorker == 0 || startWorker(newWorker)) return true;

    // Others will come to the task. When there is nobody, it goes back to the caller.
    std::deque<_clsTaskBase*> stranded;
    {
        std::lock_guard<std::mutex> lock(m_state->mutex);
        m_state->countWorker(-1);
        if (--m_state->numServing > 0) return true;
        stranded.swap(m_state->queue);
    }
    const bool returned = std::find(stranded.begin(), stranded.end(), task) != stranded.end() &&
                          task->changeStatus(_clsTaskBase::kQueued, _clsTaskBase::kLoaded);
    cancelTasks(stranded);
    if (returned && log) log->LogError("Failed to start worker thread.");
    return !returned;
}

// With a reference; null while there is none.
_zvThreadPool* _zvThreadPool::getPool() {
    std::lock_guard<std::mutex> lock(lasting<Lock>());
    if (thePool) thePool->incRefCount();
    return thePool;
}

void _zvThreadPool::setMaxThreads(int n) {
    s_maxThreads = std::clamp(n, 1, 500);
    _zvThreadPool* const pool = getPool();
    if (!pool) return;
    pool->followMaximum();
    pool->decRefCount();
}

// Starts workers for tasks that wait since there could be no more of them, or lets those go that are too many now.
void _zvThreadPool::followMaximum() {
    std::unique_lock<std::mutex> lock(m_state->mutex);
    if (m_state->numServing > getMaxThreads()) m_state->work.notify_all();
    for (size_t n = m_state->queue.size(); n > 0; --n) {
        const int newWorker = m_state->hireWorker();
        if (newWorker == 0) return;
        lock.unlock();
        const bool started = startWorker(newWorker);
        lock.lock();
        if (started) continue;
        m_state->countWorker(-1);
        --m_state->numServing;
        return;
    }
}

// ---- Workers ----

namespace {
struct WorkerStart {
    _zvThreadPool* pool;  // with a reference of the worker's own
    int number;
};
}  // namespace

bool _zvThreadPool::startWorker(int number) {
    PoolLog::logString(0, "Creating worker thread...");
    auto* start = new (std::nothrow) WorkerStart{this, number};
    if (!start) return false;
    incRefCount();
    if (Psdk::startThread(workerThread, start)) return true;
    PoolLog::logString(0, "Failed to start worker thread.");
    delete start;
    decRefCount();
    return false;
}

void* _zvThreadPool::workerThread(void* argument) {
    const WorkerStart start = *static_cast<WorkerStart*>(argument);
    delete static_cast<WorkerStart*>(argument);
    poolOfWorker = start.pool;
    const struct Reference {
        _zvThreadPool* pool;
        ~Reference() { pool->decRefCount(); }
    } reference{start.pool};
    start.pool->runWorker(start.number);
    return nullptr;
}

void _zvThreadPool::runWorker(int number) {
    PoolLog::logString(number, "Thread loop starting...");
    State& s = *m_state;
    _clsTaskBase* done = nullptr;  // the last one, which is released without the lock
    std::unique_lock<std::mutex> lock(s.mutex);
    while (!s.stopping && s.numServing <= getMaxThreads()) {
        if (s.queue.empty() && done) {
            lock.unlock();
            release(done);
            lock.lock();
            continue;
        }
        if (s.queue.empty()) {
            if (s.awaitWork(lock)) continue;
            break;
        }
        _clsTaskBase* task = s.queue.front();
        s.queue.pop_front();
        const bool wake = s.wakesNext();
        s.running.push_back(task);
        lock.unlock();
        if (wake) s.work.notify_one();
        release(done);
        runTask(task, number);
        lock.lock();
        s.removeRunning(task);
        done = task;
    }
    --s.numServing;  // at once, so that no more than the surplus leaves
    PoolLog::logString(number, "Exiting thread procedure.");
    lock.unlock();
    release(done);
    lock.lock();
    s.countWorker(-1);
    const bool wake = s.wakesNext();  // in place of this one, when there are too many now
    lock.unlock();
    if (wake) s.work.notify_one();
}

// Runs a task, unless it was canceled meanwhile.
void _zvThreadPool::runTask(_clsTaskBase* task, int number) {
    const bool runs = task->changeStatus(_clsTaskBase::kQueued, _clsTaskBase::kRunning);
    if (PoolLog::isOn()) {
        XString userData;
        task->get_UserData(userData);
        PoolLog::logString(number, runs ? "Calling task function..." : "Task is already canceled, discarding it.",
                           userData.getUtf8());
    }
    if (runs) {
        try {
            task->runTask(nullptr);
        } catch (...) {  // a handler of the application's has ended this thread
            if (task->getTaskStatus() == _clsTaskBase::kRunning) task->end(_clsTaskBase::kAborted);
            std::unique_lock<std::mutex> lock(m_state->mutex);
            m_state->removeRunning(task);
            --m_state->numServing;
            lock.unlock();
            task->decRefCount();
            lock.lock();
            m_state->countWorker(-1);
            throw;
        }
        PoolLog::logData(0, "taskStatus", _clsTaskBase::statusWord(task->getTaskStatus()));
    }
}

void _zvThreadPool::stopTasksOf(const ClsBase& object) {
    _zvThreadPool* const pool = getPool();
    if (!pool) return;
    {
        std::lock_guard<std::mutex> lock(pool->m_state->mutex);
        for (_clsTaskBase* task : pool->m_state->queue) task->stopFor(object);
        for (_clsTaskBase* task : pool->m_state->running) task->stopFor(object);
    }
    pool->decRefCount();
}

// ---- The end ----

static constexpr unsigned int kLongestWaitMs = 30000;
static std::atomic<unsigned int> endBegan{0};  // the tick of the last time

void _zvThreadPool::shutdown() {
    State& s = *m_state;
    std::deque<_clsTaskBase*> waiting;
    {
        std::lock_guard<std::mutex> lock(s.mutex);
        PoolLog::logString(0, "Shutting down thread pool...");
        PoolLog::logDataInt(0, "numExistingThreads", s.numWorkers);
        s.stopping = true;
        waiting.swap(s.queue);
    }
    s.work.notify_all();
    if (!waiting.empty()) {
        PoolLog::logString(0, "Canceling waiting tasks...");
        PoolLog::logDataInt(0, "numWaitingTasks", static_cast<int>(waiting.size()));
    }
    cancelTasks(waiting);

    // A task that ends the pool doesn't wait for itself.
    const int myself = poolOfWorker == this ? 1 : 0;
    std::unique_lock<std::mutex> lock(s.mutex);
    s.ended.wait_for(lock, std::chrono::milliseconds(kLongestWaitMs), [&] { return s.numWorkers <= myself; });
    PoolLog::logString(0, "Thread pool shutdown complete.");
}

// A pool that was ended before, or is right now, may have tasks that are about to stop. A task doesn't wait for others,
// which may do the same.
static bool waitForEarlierWorkers() {
    while (!poolOfWorker && numWorkersLeft > 0 && Psdk::getTickCount() - endBegan < kLongestWaitMs) Psdk::sleepMs(1);
    return numWorkersLeft == 0;
}

bool _zvThreadPool::finalizeThreadPool(bool letThreadsExit) {
    if (isProcessEnding()) return true;
    constexpr int kThreadExitMs = 100;
    _zvThreadPool* pool;
    {
        std::lock_guard<std::mutex> lock(lasting<Lock>());
        pool = isFinalizing() ? nullptr : thePool;
        if (pool) {
            thePool = nullptr;
            endBegan = Psdk::getTickCount();
            s_finalizing = true;
        }
    }
    if (!pool) return waitForEarlierWorkers();
    pool->shutdown();
    pool->decRefCount();
    if (letThreadsExit) Psdk::sleepMs(kThreadExitMs);
    PoolLog::setPath(XString());
    s_finalizing = false;
    return numWorkersLeft == 0;
}
