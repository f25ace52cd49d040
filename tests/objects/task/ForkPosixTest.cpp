/*
 * Checks that a forked process can run tasks while a task of its parent is stuck halfway. The
 * parent holds a mutex that keeps its own task running, forks, and lets the child run tasks one by
 * one; the child answers through its exit status.
 */
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <mutex>
#include <thread>

#include "core/base/_clsOwner.h"
#include "core/platform/Psdk.h"
#include "core/threads/_zvThreadPool.h"
#include "objects/task/ClsTask.h"

namespace {

std::mutex gate;  // of the parent's task
std::atomic<bool> isAtGate{false};

bool succeed(ClsBase*, ClsTask* self) {
    Psdk::sleepMs(1);  // so that somebody waits for it
    self->setBoolStatusResult(true);
    return true;
}
bool succeedBehindGate(ClsBase* caller, ClsTask* self) {
    isAtGate = true;
    const std::lock_guard<std::mutex> pass(gate);
    return succeed(caller, self);
}

bool runsTask(decltype(succeed) function) {
    _clsOwner caller, task;
    caller.m_object = new ClsBase;
    auto* const t = ClsTask::createNewCls();
    task.m_object = t;
    t->setTaskFunction(caller.m_object, function);
    return t->Run() && t->Wait(60000) && t->get_TaskSuccess();
}

// Also when one of the parent's threads waits for a task.
TEST(Fork, TheNewProcessRunsTasksToo) {
#ifdef __SANITIZE_THREAD__
    GTEST_SKIP() << "The thread sanitizer allows no threads after a fork.";
#endif
    constexpr int kTasks = 64;
    // Taken before the waiter starts and released after the child has ended, so the parent's task
    // is unfinished throughout.
    gate.lock();
    std::thread waiter([] { EXPECT_TRUE(runsTask(succeedBehindGate)); });
    while (!isAtGate) std::this_thread::yield();
    const pid_t child = fork();
    if (child == 0) {
        // SIGALRM ends a child that hangs, so waitpid returns and the status isn't 0.
        alarm(60);
        for (int i = 0; i < kTasks; ++i)
            if (!runsTask(succeed)) _exit(1);
        // Leaves without the exit handlers that the child inherited from the parent.
        _exit(_zvThreadPool::finalizeThreadPool() ? 0 : 1);
    }
    int status = -1;
    EXPECT_EQ(waitpid(child, &status, 0), child);
    EXPECT_EQ(status, 0);
    gate.unlock();
    waiter.join();
    EXPECT_TRUE(_zvThreadPool::finalizeThreadPool());
}

}  // namespace
