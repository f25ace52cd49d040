/*
 * Exercises tasks, task chains and the thread pool behind them: order, limits, cancellation,
 * shutdown, and how arguments and results change hands. The task functions at the top leave their
 * traces in a shared Worker, which is the calling object, and the tests judge by those traces and
 * by each task's status. A test first sets the number of threads, raises the hold flag if tasks
 * have to stay busy, and then runs them. The fixture gives up the objects and ends the pool, so
 * that the next test starts with a new one.
 */
#include <gtest/gtest.h>

#include <atomic>
#include <cstring>
#include <string>
#include <thread>
#include <vector>

#include "core/buffers/DataBuffer.h"
#include "core/log/LogNull.h"
#include "core/platform/Psdk.h"
#include "core/progress/ProgressMonitor.h"
#include "core/streams/_zvIoParams.h"
#include "core/threads/_zvThreadPool.h"
#include "core/threads/_zvThreadPoolLogFile.h"
#include "objects/stream/ClsStream.h"
#include "objects/task/ClsTask.h"
#include "objects/task/ClsTaskChain.h"
#include "support/TempDir.h"
#include "support/Waiting.h"

namespace {

// The counter and the flag are atomic because pool threads and the test use them at once. The
// vector has no lock: tasks may append to it only one at a time, and a test may read it only after
// waiting for them.
struct Worker : ClsBase {
    std::atomic<int> calls{0};
    std::vector<int> order;
    std::atomic<bool> hold{false};
};

bool count(ClsBase* caller, ClsTask* task) {
    auto* worker = static_cast<Worker*>(caller);
    ++worker->calls;
    task->setBoolStatusResult(true);
    return true;
}

// A negative argument makes the task fail while the function itself still returns true. That is
// the failure a chain has to notice.
bool inOrder(ClsBase* caller, ClsTask* task) {
    static_cast<Worker*>(caller)->order.push_back(task->getIntArg(0));
    task->setBoolStatusResult(task->getIntArg(0) >= 0);
    return true;
}

bool logNumber(ClsBase* caller, ClsTask* task) {
    // Several pool threads share the caller's one log. The lock is held until the context is
    // closed, so that the entries of two calls can't mix.
    CritSecExitor lock(caller);
    LogContextExitor context(*caller, "logNumber");
    caller->mlog().LogDataLong("number", task->getIntArg(0));
    // Odd numbers take a millisecond longer than even ones, which varies the moments at which
    // threads change over.
    Psdk::sleepMs(task->getIntArg(0) % 2);
    task->setBoolStatusResult(false);
    return true;
}

// Runs until the task is asked to stop or the test lets it go.
bool untilStopped(ClsBase* caller, ClsTask* task) {
    auto* worker = static_cast<Worker*>(caller);
    ++worker->calls;
    LogNull log;
    ProgressMonitor monitor(task->getTaskProgressEvent(), 1, 100, 0);
    bool abort = false;
    while (!abort && worker->hold) {
        Psdk::sleepMs(1);
        abort = monitor.abortCheck(log);
    }
    // Tells the two ways out apart: let go by the test it is a success, stopped from outside it is
    // a failure.
    task->setBoolStatusResult(!abort);
    return true;
}

class Tasks : public testing::Test {
  protected:
    ~Tasks() override {
        // A test may end while its tasks are still at work, so the pool is finalized after the
        // references are given up. The maximum outlives the pool and has to be set back for the
        // next test.
        for (ClsBase* object : made) object->deleteSelf();
        worker->deleteSelf();
        EXPECT_TRUE(_zvThreadPool::finalizeThreadPool());
        _zvThreadPool::setMaxThreads(100);
    }
    // The number becomes argument 0, so whatever a test pushes afterwards starts at index 1. The
    // task is only loaded here; the caller has to run it. The fixture gives up the reference at
    // the end.
    ClsTask& task(ClsTask::TaskFunction function, int arg = 0) {
        ClsTask* t = ClsTask::createNewCls();
        made.push_back(t);
        t->pushIntArg(arg);
        t->setTaskFunction(worker, function);
        return *t;
    }
    void waitForCalls(int n) {
        waitUntil([&] { return worker->calls >= n; });
        // Also catches calls beyond n. A failure returns from this helper only, and the test goes
        // on.
        ASSERT_EQ(worker->calls, n);
    }
    Worker* worker = new Worker;
    std::vector<ClsBase*> made;
};

TEST_F(Tasks, OneWorkerKeepsTheOrder) {
    _zvThreadPool::setMaxThreads(1);
    for (int i = 0; i < 200; ++i) ASSERT_TRUE(task(inOrder, i).Run());
    // With a single thread, the end of the last task means that all earlier ones are done, so the
    // vector can be read.
    ASSERT_TRUE(static_cast<ClsTask*>(made.back())->Wait(10000));
    ASSERT_EQ(worker->order.size(), 200u);
    for (int i = 0; i < 200; ++i) ASSERT_EQ(worker->order[i], i);
}

TEST_F(Tasks, EachKeepsTheErrorTextOfItsOwnCall) {
    _zvThreadPool::setMaxThreads(4);
    for (int i = 0; i < 200; ++i) ASSERT_TRUE(task(logNumber, i).Run());
    for (int i = 0; i < 200; ++i) {
        auto* t = static_cast<ClsTask*>(made[i]);
        ASSERT_TRUE(t->Wait(10000));
        XString text;
        t->get_ResultErrorText(text);
        // The line end belongs to the pattern: without it "number: 1" would also be found in
        // "number: 10".
        ASSERT_NE(strstr(text.getUtf8(), ("number: " + std::to_string(i) + "\n").c_str()), nullptr) << text.getUtf8();
    }
}

TEST_F(Tasks, AHigherMaximumHelpsWhatWaits) {
    _zvThreadPool::setMaxThreads(1);
    worker->hold = true;
    for (int i = 0; i < 3; ++i) ASSERT_TRUE(task(untilStopped).Run());
    waitForCalls(1);
    // The first task still occupies its thread, so the count reaches 3 only if the two waiting
    // tasks get threads of their own, without another Run.
    _zvThreadPool::setMaxThreads(3);
    waitForCalls(3);
    worker->hold = false;
}

TEST_F(Tasks, ALowerMaximumHoldsForWhatComes) {
    _zvThreadPool::setMaxThreads(8);
    worker->hold = true;
    for (int i = 0; i < 8; ++i) ASSERT_TRUE(task(untilStopped).Run());
    waitForCalls(8);
    worker->hold = false;
    // Eight threads exist by now. They must be through with their tasks before the limit drops, as
    // the next tasks append to the unlocked vector and depend on running singly.
    for (ClsBase* t : made) ASSERT_TRUE(static_cast<ClsTask*>(t)->Wait(10000));
    _zvThreadPool::setMaxThreads(1);
    for (int i = 0; i < 200; ++i) ASSERT_TRUE(task(inOrder, i).Run());
    for (ClsBase* t : made) ASSERT_TRUE(static_cast<ClsTask*>(t)->Wait(10000));
    for (int i = 0; i < 200; ++i) ASSERT_EQ(worker->order[i], i);
}

TEST_F(Tasks, CancelWhileQueuedAndWhileRunning) {
    _zvThreadPool::setMaxThreads(1);
    worker->hold = true;
    ClsTask& running = task(untilStopped);
    ClsTask& queued = task(count);
    EXPECT_FALSE(running.Cancel());  // only loaded
    ASSERT_TRUE(running.Run());
    // The only thread is busy from here on, so the next task is certain to stay in the queue.
    waitForCalls(1);
    ASSERT_TRUE(queued.Run());
    EXPECT_TRUE(queued.Cancel());
    // 5 is the end of a task canceled before it began; the one stopped while running ends with 6
    // below.
    EXPECT_EQ(queued.get_StatusInt(), 5);
    XString text;
    queued.get_ResultErrorText(text);
    EXPECT_TRUE(text.containsSubstringUtf8("canceled"));
    // Canceled is a final state: waiting returns at once, even with no time allowed, and the task
    // can't be run any more.
    EXPECT_TRUE(queued.Wait(0));
    EXPECT_FALSE(queued.Run());
    EXPECT_TRUE(running.Cancel());
    EXPECT_TRUE(running.Wait(10000));
    EXPECT_EQ(running.get_StatusInt(), 6);
    EXPECT_FALSE(running.get_TaskSuccess());
    EXPECT_EQ(worker->calls, 1);
}

// What was written for the task mustn't come out as if the task had worked on it; the next one gets it.
TEST_F(Tasks, AStreamOfATaskThatNeverRuns) {
    _zvThreadPool::setMaxThreads(1);
    worker->hold = true;
    auto* stream = ClsStream::createNewCls();
    made.push_back(stream);
    ASSERT_TRUE(task(untilStopped).Run());
    waitForCalls(1);
    ClsTask& queued = task(count);
    queued.setStream(stream, ClsStream::kPump);
    ASSERT_TRUE(queued.Run());
    DataBuffer bytes, out;
    bytes.appendStr("plain");
    ASSERT_TRUE(stream->WriteBytes(bytes, nullptr));
    // The reader may be blocked already or start only after the Cancel. Either way it has to come
    // back with false and without bytes.
    std::thread reader([&] { EXPECT_FALSE(stream->ReadBytes(out, nullptr)); });
    EXPECT_TRUE(queued.Cancel());
    reader.join();
    EXPECT_TRUE(out.empty());
    EXPECT_FALSE(stream->WriteBytes(bytes, nullptr));

    LogNull log;
    // Opens the stream again. The "plain" written before the cancellation is still in it and the
    // second is added, which makes the 10 bytes compared below.
    ASSERT_TRUE(stream->beginPump(log));
    EXPECT_TRUE(stream->WriteBytes(bytes, nullptr));
    _zvIoParams params;
    bool eof = false;
    EXPECT_TRUE(stream->cls_readBytes(out, false, 0, eof, params, log));
    EXPECT_TRUE(out.equals2("plainplain", 10));
    worker->hold = false;
}

TEST_F(Tasks, AbortCurrentStopsAllThatTheObjectRuns) {
    _zvThreadPool::setMaxThreads(1);
    worker->hold = true;
    worker->put_AbortCurrent(true);  // of an earlier call
    std::vector<ClsTask*> all;
    for (int i = 0; i < 3; ++i) all.push_back(&task(untilStopped));
    for (ClsTask* t : all) ASSERT_TRUE(t->Run());
    waitForCalls(1);
    // The flag set before Run must not have touched this task.
    EXPECT_TRUE(all[0]->get_Live());
    worker->put_AbortCurrent(true);
    // The hold flag is still set, so tasks can't end by themselves. The two that were queued must
    // be stopped like the running one.
    for (ClsTask* t : all) {
        EXPECT_TRUE(t->Wait(10000));
        EXPECT_FALSE(t->get_TaskSuccess());
    }
    worker->hold = false;
}

TEST_F(Tasks, RunsOnceOrIsCanceled) {
    int ran = 0;
    for (int i = 0; i < 300; ++i) {
        ClsTask& t = task(count);
        // Two threads compete for one task while it is also being canceled. Whoever wins, the
        // function may be entered once at most, so the calls must equal the tasks that didn't end
        // as canceled.
        std::thread other([&t] { t.RunSynchronously(); });
        t.Run();
        t.Cancel();
        other.join();
        ASSERT_TRUE(t.Wait(10000));
        if (t.get_StatusInt() != _clsTaskBase::kCanceled) ++ran;
    }
    EXPECT_EQ(worker->calls, ran);
}

TEST_F(Tasks, TheEndOfThePoolStopsEverything) {
    _zvThreadPool::setMaxThreads(2);
    worker->hold = true;
    std::vector<ClsTask*> all;
    for (int i = 0; i < 5; ++i) all.push_back(&task(untilStopped));
    for (ClsTask* t : all) ASSERT_TRUE(t->Run());
    // Two tasks run and three are queued, and nothing lets them go. Only the end of the pool can
    // finish all five; the last never began and so ends with 5.
    waitForCalls(2);
    std::thread end([] { _zvThreadPool::finalizeThreadPool(); });
    EXPECT_TRUE(_zvThreadPool::finalizeThreadPool());  // whoever comes second waits, too
    for (ClsTask* t : all) EXPECT_TRUE(t->Wait(10000));
    end.join();
    EXPECT_EQ(all[4]->get_StatusInt(), 5);
    ClsTask& later = task(count);  // makes a new pool
    ASSERT_TRUE(later.Run());
    EXPECT_TRUE(later.Wait(10000));
}

TEST_F(Tasks, ChainStopsAtTheFirstFailure) {
    auto* chain = ClsTaskChain::createNewCls();
    made.push_back(chain);
    EXPECT_FALSE(chain->Run());
    for (int arg : {1, -1, 2}) EXPECT_TRUE(chain->Append(task(inOrder, arg)));
    // The task at the back was appended a moment ago, and a second time is refused.
    EXPECT_FALSE(chain->Append(*static_cast<ClsTask*>(made.back())));
    ASSERT_TRUE(chain->Run());
    ASSERT_TRUE(chain->Wait(10000));
    EXPECT_EQ(chain->get_StatusInt(), 6);
    EXPECT_EQ(worker->order, (std::vector<int>{1, -1}));
    // The task with -1 failed, so the one with 2 was never started and still has the status of a
    // loaded task.
    EXPECT_EQ(static_cast<ClsTask*>(made.back())->get_StatusInt(), 2);
}

TEST_F(Tasks, AChainThatRunsAgainHasTheSameBytes) {
    const auto takeBytes = [](ClsBase* caller, ClsTask* task) {
        DataBuffer bytes;
        task->getBinaryArg(1, bytes);
        static_cast<Worker*>(caller)->order.push_back(static_cast<int>(bytes.getSize()));
        return true;
    };
    auto* chain = ClsTaskChain::createNewCls();
    made.push_back(chain);
    // The chain runs after each addition: first {3}, then {3, 5}, which leaves 3, 3, 5. The first
    // task must therefore still have its bytes in the second run.
    for (const unsigned int size : {3, 5}) {
        DataBuffer bytes;
        ASSERT_TRUE(bytes.append("bytes", size));
        ClsTask& next = task(takeBytes);
        ASSERT_TRUE(next.pushBinaryArg(bytes));
        ASSERT_TRUE(chain->Append(next));
        ASSERT_TRUE(chain->RunSynchronously());
    }
    EXPECT_EQ(worker->order, (std::vector<int>{3, 3, 5}));

    for (const bool hasBytes : {false, true}) {  // the first run took them
        DataBuffer bytes;
        ASSERT_TRUE(!hasBytes || bytes.append("bytes", 5));
        ClsTask& alone = task(takeBytes);
        ASSERT_TRUE(alone.pushBinaryArg(bytes) && alone.RunSynchronously());
        // A task that ran alone has given its bytes away and can't be repeated in a chain. With an
        // empty argument nothing was lost, and it is accepted.
        EXPECT_EQ(chain->Append(alone), !hasBytes);
    }
}

TEST_F(Tasks, ArgumentsAndResultsKeepTheirKinds) {
    DataBuffer bytes, out;
    const char text[] = "borrowed";
    bytes.borrowData(text, 8);
    ClsTask& t = task(count);
    ASSERT_TRUE(t.pushBinaryArg(bytes));
    ASSERT_TRUE(t.pushObjectArg(worker));
    EXPECT_TRUE(bytes.empty());
    EXPECT_EQ(t.getInt64Arg(0), 0);  // it is an int
    ASSERT_TRUE(t.getBinaryArg(1, out));
    // The buffer only pointed to the caller's text. The task needs a copy of its own, as that
    // memory may be gone by the time it runs.
    EXPECT_NE(static_cast<const void*>(out.getData2()), static_cast<const void*>(text));
    EXPECT_EQ(t.getObjectArg(2), worker);

    t.setBinaryResult(true, out);
    EXPECT_EQ(t.GetResultInt(), 0);
    // Copying leaves the result in the task, while getting it takes it out, so the second
    // GetResultBytes succeeds with nothing.
    EXPECT_TRUE(t.CopyResultBytes(bytes));
    EXPECT_TRUE(t.GetResultBytes(out));
    EXPECT_EQ(out.getSize(), 8u);
    EXPECT_TRUE(t.GetResultBytes(out));
    EXPECT_TRUE(out.empty());

    auto* made = new Worker;  // what a method returns: one reference, nobody else's
    made->m_clsType = 7;
    t.setObjectResult(made);
    EXPECT_EQ(made->getRefCount(), 1);
    // Asking for the wrong type gives null and leaves the object where it is for the next request.
    EXPECT_EQ(t.GetResultObject(8), nullptr);
    EXPECT_EQ(t.GetResultObject(7), made);
}

TEST_F(Tasks, ManyTasksFromManyThreads) {
    TempDir temp;
    _zvThreadPool::setMaxThreads(8);
    constexpr int kThreads = 4, kEach = 25000;
    std::vector<std::thread> threads;
    for (int i = 0; i < kThreads; ++i)
        threads.emplace_back([&] {
            for (int n = 0; n < kEach; ++n) {
                ClsTask* t = ClsTask::createNewCls();
                t->setTaskFunction(worker, count);
                if (!t->Run()) ADD_FAILURE();
                // Gives up the reference while the task may still be queued; it has to live until
                // its function is done. The fixture's list isn't used here because several threads
                // would change it at once.
                t->deleteSelf();
            }
        });
    for (auto& thread : threads) thread.join();
    waitForCalls(kThreads * kEach);
}

TEST_F(Tasks, PoolLogNamesTheTask) {
    TempDir temp;
    // The blanks around the path must be dropped, since the log is read below under the plain
    // path.
    _zvThreadPoolLogFile::setPath(XString((" " + temp.path("log") + " ").c_str()));
    ClsTask& t = task(count);
    t.put_UserData(XString("my task"));
    ASSERT_TRUE(t.Run());
    ASSERT_TRUE(t.Wait(10000));
    // Must come before the log is read: the line about the shutdown is written only then.
    EXPECT_TRUE(_zvThreadPool::finalizeThreadPool());
    std::string log = TempDir::read(temp.path("log"));
    EXPECT_NE(log.find("Thread 1: Calling task function... (my task)\n"), std::string::npos) << log;
    EXPECT_NE(log.find("ThreadPool: Thread pool shutdown complete.\n"), std::string::npos);
}

}  // namespace
