#pragma once

#include <atomic>

#include "core/base/RefCountedObject.h"

class LogBase;
class ClsBase;
class _clsTaskBase;

// The process-wide pool that runs background tasks, the oldest first. It comes into being with the first task.
//
// Workers fetch their tasks themselves. A task that finds nobody idle starts another worker, up to the maximum; beyond
// ten of them, a worker that has had nothing to do for a minute ends.
class _zvThreadPool : public RefCountedObject {
  public:
    // One counted reference for the caller; null, with the reason in the log, while the pool is being shut down.
    static _zvThreadPool* checkCreateThreadPool(LogBase& log);
    // Takes a reference on the task until it has run.
    bool queueNewTask(_clsTaskBase* task, LogBase* log);

    // Cancels what waits, stops what runs at its next abort check, and waits for it, 30 s at most. False when something
    // still runs then. The next task creates a new pool. With letThreadsExit, the threads themselves get a moment to
    // end, for a program that unloads the library next.
    static bool finalizeThreadPool(bool letThreadsExit = false);

    // Lets all that wait or run for an object stop, for its AbortCurrent: the request in its log is for one call only,
    // and forgotten when the next one begins.
    static void stopTasksOf(const ClsBase& object);

    static int getMaxThreads() { return s_maxThreads.load(std::memory_order_relaxed); }
    static void setMaxThreads(int n);  // 1 to 500; it holds at once, but for what runs
    // Running tasks are asked to stop.
    static bool isFinalizing() { return s_finalizing.load(std::memory_order_relaxed); }

  private:
    struct State;
    class Lock;

    explicit _zvThreadPool(State* state) : m_state(state) {}
    ~_zvThreadPool() override;

    static _zvThreadPool* getPool();
    void followMaximum();
    bool startWorker(int number);
    static void* workerThread(void* start);
    void runWorker(int number);
    void runTask(_clsTaskBase* task, int number);
    void shutdown();

    static std::atomic<int> s_maxThreads;
    static std::atomic<bool> s_finalizing;

    State* m_state;  // owned
};
