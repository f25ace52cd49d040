#pragma once

#include <atomic>
#include <string>

#include "api/frame/Wrapper.h"
#include "core/platform/Psdk.h"
#include "core/progress/ProgressMonitor.h"
#include "zelvane/ZvHttpProgressU.h"
#include "zelvane/ZvTaskU.h"
#include "zelvane/ZvText.h"

// An exported class with events, background members and objects as arguments and results, over an implementation that
// tests can steer.

class ClsSample : public ClsBase {
  public:
    static constexpr int kClassId = 990;
    ClsSample() { m_clsType = kClassId; }

    // Reports, and goes on until it is told to stop.
    bool Work(const XString& text, XString& out, ProgressEvent* event) {
        CritSecExitor lock(this);
        LogContextExitor context(*this, "Work");
        ProgressMonitor monitor(event, 1, 100, 0);
        ++m_calls;
        bool abort = false;
        if (event) event->pevHttpRedirect(text.getUtf8(), "b", abort);
        if (event) event->pevSendRate(5000000000, 7);
        while (!abort && m_hold) {
            Psdk::sleepMs(1);
            abort = monitor.abortCheck(m_log);
        }
        out.appendX(text);
        logSuccessFailure(!abort);
        return !abort;
    }

    bool Join(ClsSample& other, const DataBuffer& bytes, DataBuffer& out, ProgressEvent*) {
        out.append(bytes);
        out.append(bytes);
        return other.checkObjectValidity();
    }

    ClsSample* Make(int number, ProgressEvent*) {
        if (number < 0) return nullptr;
        auto* made = new ClsSample;
        made->m_number = number;
        return made;
    }

    std::atomic<bool> m_hold{false};
    std::atomic<int> m_calls{0};
    int m_number = 0;
};

inline bool fn_sample_work(ClsBase* caller, ClsTask* task) {
    if (!isRunnable(caller, task)) return false;
    XString out;
    const bool ok = static_cast<ClsSample*>(caller)->Work(TaskText(*task, 0), out, task->getTaskProgressEvent());
    task->setStringResult(ok, out);
    return true;
}

inline bool fn_sample_join(ClsBase* caller, ClsTask* task) {
    if (!isRunnable(caller, task)) return false;
    auto* other = static_cast<ClsSample*>(task->getObjectArg(0));
    if (!other) return false;
    DataBuffer out;
    const bool ok =
        static_cast<ClsSample*>(caller)->Join(*other, TaskBytes(*task, 1), out, task->getTaskProgressEvent());
    task->setBinaryResult(ok, out);
    return true;
}

inline bool fn_sample_make(ClsBase* caller, ClsTask* task) {
    if (!isRunnable(caller, task)) return false;
    task->setObjectResult(static_cast<ClsSample*>(caller)->Make(task->getIntArg(0), task->getTaskProgressEvent()));
    return true;
}

class ZvSampleU : public ZvClassWithCallbacksU {
  public:
    explicit ZvSampleU(bool ownsCallbackObject = false)
        : ZvClassWithCallbacksU(new (std::nothrow) ClsSample, ownsCallbackObject) {}
    explicit ZvSampleU(ClsBase& impl) : ZvClassWithCallbacksU(&impl) {}

    ZvHttpProgressU* get_EventCallbackObject() const { return static_cast<ZvHttpProgressU*>(attachedCallback()); }
    void put_EventCallbackObject(ZvHttpProgressU* callback) { attachCallback(callback, 23); }

    bool Work(const uint16_t* text, ZvString& out) {
        const MemoryWatch memory;
        ClsSample* impl = startCall<ClsSample>(*this);
        XString* outText = out.getImpl();
        if (!impl || !outText) return false;
        PevCallbackRouter events(*this);
        return endCall(*impl, memory, impl->Work(TextArg(text), *outText, events.ifAttached()));
    }
    ZvTaskU* WorkAsync(const uint16_t* text) {
        TaskBuilder task(*this);
        task.push(text);
        return task.finish(fn_sample_work, "WorkAsync");
    }
    ZvTaskU* JoinAsync(const ZvSampleU& other, ZvByteData& bytes) {
        TaskBuilder task(*this);
        task.push(other);
        task.push(bytes);
        return task.finish(fn_sample_join, "JoinAsync");
    }
    ZvSampleU* Make(int number) {
        const MemoryWatch memory;
        ClsSample* impl = startCall<ClsSample>(*this);
        if (!impl) return nullptr;
        PevCallbackRouter events(*this);
        return wrapResult<ZvSampleU>(*impl, memory, impl->Make(number, events.ifAttached()));
    }
    ZvTaskU* MakeAsync(int number) {
        TaskBuilder task(*this);
        task.push(number);
        return task.finish(fn_sample_make, "MakeAsync");
    }
    bool LoadTaskCaller(const ZvTaskU& task) { return loadTaskCaller(*this, task, ClsSample::kClassId); }
    bool LoadTaskResult(const ZvTaskU& task) { return loadTaskResult(*this, task, ClsSample::kClassId); }

    ClsSample* impl() const { return implOf<ClsSample>(*this); }
};

// Leaves an object as one is whose implementation couldn't be created.
inline void makeHollow(ZvHandle& object) {
    struct Opened : ZvHandle {
        using ZvHandle::releaseImpl;
    };
    (object.*&Opened::releaseImpl)();
}

inline std::u16string textOf(const uint16_t* s) { return s ? reinterpret_cast<const char16_t*>(s) : u"(null)"; }
