/*
 * Hands empty work to other threads in two ways and reports both through beside. The two sides
 * bump one shared counter, numRun, which goes back to zero before a batch and shows when, or
 * whether, the whole batch has run. The pool side shuts its pool down at the end of a batch, and
 * the queue side starts and joins its threads within the call. Each side is a callable that
 * returns false on failure.
 */
#include <condition_variable>
#include <deque>
#include <future>
#include <mutex>
#include <thread>

#include "Beside.h"
#include "core/platform/Psdk.h"
#include "core/threads/_zvThreadPool.h"
#include "objects/task/ClsTask.h"

// What it costs to hand work over: 100,000 empty tasks, made, queued, run and released, beside as many of the standard
// library's with a result each, on the same number of threads behind a plain queue. And 100 one after the other, each
// waited for.

static constexpr int kTasks = 100000;
static constexpr int kWaitedFor = 100;

static std::atomic<int> numRun;

static bool nothing(ClsBase*, ClsTask* task) {
    task->setBoolStatusResult(true);
    ++numRun;
    return true;
}

static bool runOurs() {
    ClsBase caller;
    numRun = 0;
    for (int i = 0; i < kTasks; ++i) {
        ClsTask* task = ClsTask::createNewCls();
        task->setTaskFunction(&caller, nothing);
        if (!task->Run()) return false;
        // Our reference goes right after Run, perhaps before a worker has reached the task.
        task->deleteSelf();
    }
    while (numRun < kTasks) std::this_thread::yield();
    // A worker may still be busy with the last task after counting it, and caller lives on this
    // stack, so the pool is finalized before the return.
    return _zvThreadPool::finalizeThreadPool();
}

static bool waitForOurs() {
    auto* caller = new ClsBase;  // the worker may be busy with it a moment longer than we wait
    bool ok = true;
    for (int i = 0; i < kWaitedFor; ++i) {
        ClsTask* task = ClsTask::createNewCls();
        task->setTaskFunction(caller, nothing);
        // ok stands last so that one failure does not keep the later tasks from running.
        ok = task->Run() && task->Wait(0) && ok;
        task->deleteSelf();
    }
    caller->deleteSelf();
    return ok;
}

static bool runQueue(int numThreads, int numTasks = kTasks, bool waits = false) {
    std::mutex mutex;
    std::condition_variable work;
    std::deque<std::packaged_task<bool()>> queue;
    bool ended = false;
    std::vector<std::thread> threads;
    numRun = 0;
    for (int i = 0; i < numThreads; ++i)
        threads.emplace_back([&] {
            std::unique_lock<std::mutex> lock(mutex);
            while (true) {
                work.wait(lock, [&] { return ended || !queue.empty(); });
                // Waking with an empty queue means that ended is set, so whatever was still queued
                // has been run before a worker leaves.
                if (queue.empty()) return;
                std::packaged_task<bool()> task = std::move(queue.front());
                queue.pop_front();
                lock.unlock();
                task();
                lock.lock();
            }
        });
    for (int i = 0; i < numTasks; ++i) {
        std::packaged_task<bool()> task([] {
            ++numRun;
            return true;
        });
        std::future<bool> result;
        // The future must be taken before the task is moved into the queue.
        if (waits) result = task.get_future();
        {
            std::lock_guard<std::mutex> lock(mutex);
            queue.push_back(std::move(task));
        }
        work.notify_one();
        if (waits) result.wait();
    }
    {
        // Set under the lock; otherwise a worker that has just tested the condition could miss the
        // wake-up and sleep for ever.
        std::lock_guard<std::mutex> lock(mutex);
        ended = true;
    }
    work.notify_all();
    for (auto& thread : threads) thread.join();
    return numRun == numTasks;
}

static void EmptyTasks(benchmark::State& state) {
    const int numThreads = static_cast<int>(state.range(0));
    _zvThreadPool::setMaxThreads(numThreads);
    beside(state, runOurs, [&] { return runQueue(numThreads); });
}
BENCHMARK(EmptyTasks)->Arg(1)->Arg(4)->Arg(100)->UseManualTime()->Unit(benchmark::kMillisecond);

static void TasksWaitedFor(benchmark::State& state) {
    // One worker is enough, as the next task is made after the last one has finished.
    beside(state, waitForOurs, [] { return runQueue(1, kWaitedFor, true); });
}
BENCHMARK(TasksWaitedFor)->UseManualTime()->Unit(benchmark::kMillisecond);
