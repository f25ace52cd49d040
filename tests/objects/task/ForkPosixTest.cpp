#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include "core/base/_clsOwner.h"
#include "core/threads/_zvThreadPool.h"
#include "objects/task/ClsTask.h"

namespace {

bool runsTask() {
    _clsOwner caller, task;
    caller.m_object = new ClsBase;
    auto* const t = ClsTask::createNewCls();
    task.m_object = t;
    t->setTaskFunction(caller.m_object, [](ClsBase*, ClsTask* self) {
        self->setBoolStatusResult(true);
        return true;
    });
    return t->Run() && t->Wait(10000) && t->get_TaskSuccess();
}

TEST(Fork, TheNewProcessRunsTasksToo) {
#ifdef __SANITIZE_THREAD__
    GTEST_SKIP() << "The thread sanitizer allows no threads after a fork.";
#endif
    ASSERT_TRUE(runsTask());
    const pid_t child = fork();
    if (child == 0) _exit(runsTask() && _zvThreadPool::finalizeThreadPool() ? 0 : 1);
    int status = -1;
    ASSERT_EQ(waitpid(child, &status, 0), child);
    EXPECT_EQ(status, 0);
    EXPECT_TRUE(_zvThreadPool::finalizeThreadPool());
}

}  // namespace
