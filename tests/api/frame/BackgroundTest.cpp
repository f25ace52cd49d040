#include <gtest/gtest.h>

#include <memory>
#include <thread>
#include <vector>

#include "api/frame/SampleU.h"
#include "core/threads/_zvThreadPool.h"
#include "support/Waiting.h"

// Members that return a task, from the handle down to the thunk.

namespace {

using Task = std::unique_ptr<ZvTaskU>;

// Counts, and answers as it is told. Its members must outlive its handlers.
class Listener : public ZvHttpProgressU {
  public:
    ~Listener() override {
        stopEvents();
        m_last = u"gone";
    }
    void HttpRedirect(const uint16_t* from, const uint16_t*, bool* abort) override {
        m_last = textOf(from);
        if (m_slow) std::this_thread::sleep_for(std::chrono::milliseconds(20));
        *abort = m_refuse;
        EXPECT_TRUE(m_last == textOf(from));
    }
    void TaskCompleted(ZvTaskU& task) override {
        m_waited = task.Cancel() || task.Run() || task.RunSynchronously() || task.Wait(0);
        m_toldWhy = textOf(task.lastErrorText()).find(u"can read its result") != std::u16string::npos;
        ZvHttpProgressU::TaskCompleted(task);
    }
    void TaskIdCompleted(int id) override { m_completedId = id; }

    std::u16string m_last;
    std::atomic<bool> m_slow{false}, m_refuse{false}, m_waited{false}, m_toldWhy{false};
    std::atomic<int> m_completedId{0};
};

class Background : public testing::Test {
  protected:
    ~Background() override { EXPECT_TRUE(_zvThreadPool::finalizeThreadPool()); }
    ZvSampleU sample;
};

TEST_F(Background, TextThereAndBack) {
    Listener listener;
    sample.put_EventCallbackObject(&listener);
    Task task(sample.WorkAsync(zvText(u"päris ✓ \U0001F600")));
    ASSERT_TRUE(task);
    EXPECT_TRUE(sample.get_LastMethodSuccess());
    EXPECT_NE(textOf(sample.lastErrorText()).find(u"WorkAsync:"), std::u16string::npos);

    // The callback object that was attached when the task was made hears of it.
    sample.put_EventCallbackObject(nullptr);
    ASSERT_TRUE(task->Run());
    waitUntil([&] { return listener.m_completedId != 0; });  // the next call begins the log that the handler reads
    ASSERT_TRUE(task->Wait(10000));
    EXPECT_TRUE(task->get_TaskSuccess());
    EXPECT_TRUE(textOf(task->getResultString()) == u"päris ✓ \U0001F600");
    EXPECT_EQ(listener.m_completedId, task->get_TaskId());
    EXPECT_TRUE(!listener.m_waited && listener.m_toldWhy);
    EXPECT_TRUE(listener.m_last == u"päris ✓ \U0001F600");
}

TEST_F(Background, BytesMoveAndObjectsAreShared) {
    ZvSampleU other;
    ZvByteData bytes;
    bytes.appendStr("ab");
    Task task(sample.JoinAsync(other, bytes));
    ASSERT_TRUE(task);
    EXPECT_EQ(bytes.getSize(), 0u);
    ASSERT_TRUE(task->RunSynchronously());
    ASSERT_TRUE(task->GetResultBytes(bytes));
    EXPECT_TRUE(bytes.equals2("abab", 4));

    // Lent bytes may be gone by the time the task runs.
    std::string lent = "xy";
    bytes.borrowData(lent.data(), 2);
    task.reset(sample.JoinAsync(other, bytes));
    lent = "--";
    ASSERT_TRUE(task->RunSynchronously() && task->GetResultBytes(bytes));
    EXPECT_TRUE(bytes.equals2("xyxy", 4));
}

TEST_F(Background, EmptyHandlesFail) {
    ZvSampleU empty;
    makeHollow(empty);
    ZvByteData bytes;
    bytes.appendStr("ab");
    EXPECT_EQ(empty.JoinAsync(sample, bytes), nullptr);
    EXPECT_EQ(bytes.getSize(), 2u);
    EXPECT_EQ(empty.Make(1), nullptr);

    // As an argument, it makes the task fail without a call.
    Task task(sample.JoinAsync(empty, bytes));
    ASSERT_TRUE(task);
    EXPECT_FALSE(task->RunSynchronously());
    EXPECT_FALSE(task->get_TaskSuccess());
    EXPECT_TRUE(textOf(task->resultType()) == u"void");
    EXPECT_TRUE(textOf(task->status()) == u"completed");
}

TEST_F(Background, ObjectsOutOfTasks) {
    std::unique_ptr<ZvSampleU> made(sample.Make(7));
    ASSERT_TRUE(made);
    EXPECT_EQ(made->impl()->m_number, 7);
    EXPECT_EQ(made->impl()->getRefCount(), 1);
    EXPECT_EQ(sample.Make(-1), nullptr);
    EXPECT_FALSE(sample.get_LastMethodSuccess());

    Task task(sample.MakeAsync(8));
    ZvSampleU loaded;
    ClsBase* before = loaded.getImpl();
    EXPECT_FALSE(loaded.LoadTaskResult(*task));
    EXPECT_EQ(loaded.getImpl(), before);
    ASSERT_TRUE(task->RunSynchronously());
    ASSERT_TRUE(loaded.LoadTaskResult(*task));
    EXPECT_EQ(loaded.impl()->m_number, 8);
    ASSERT_TRUE(loaded.LoadTaskCaller(*task));
    EXPECT_EQ(loaded.getImpl(), sample.getImpl());
    EXPECT_FALSE(loaded.LoadTaskCaller(ZvTaskU()));
}

TEST_F(Background, MakingATaskDoesNotWaitForTheOneThatRuns) {
    sample.impl()->m_hold = true;
    Task running(sample.WorkAsync(nullptr));
    ASSERT_TRUE(running->Run());
    ASSERT_TRUE(waitUntil([&] { return sample.impl()->m_calls > 0; }));
    Task next(sample.WorkAsync(zvText(u"next")));
    EXPECT_TRUE(next);
    EXPECT_TRUE(running->get_Live());
    EXPECT_TRUE(running->Cancel());
    EXPECT_TRUE(running->Wait(10000));
    EXPECT_TRUE(textOf(running->status()) == u"aborted");
    EXPECT_FALSE(running->get_TaskSuccess());
}

// Nothing is left hanging or touched too late, whatever the application lets go of first.
TEST_F(Background, LetGoAtAnyMoment) {
    std::vector<Task> tasks;
    for (int round = 0; round < 150; round++) {
        auto object = std::make_unique<ZvSampleU>();
        auto listener = std::make_unique<Listener>();
        object->put_EventCallbackObject(listener.get());
        object->impl()->m_hold = true;
        ClsSample* impl = object->impl();
        impl->incRefCount();
        Task task(object->WorkAsync(zvText(u"x")));
        ASSERT_TRUE(task->Run());
        std::this_thread::sleep_for(std::chrono::microseconds(round * 7 % 400));
        switch (round % 4) {
            case 0:
                listener.reset();
                break;
            case 1:
                object.reset();
                break;
            case 2:
                task->Cancel();
                break;
            default:
                break;
        }
        impl->m_hold = false;
        impl->decRefCount();
        if (round % 3) tasks.push_back(std::move(task));
    }
    for (Task& task : tasks) EXPECT_TRUE(task->Wait(10000));
}

}  // namespace
