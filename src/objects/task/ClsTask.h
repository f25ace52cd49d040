#pragma once

#include "core/containers/ExtPtrArray.h"
#include "core/progress/AsyncProgressEvent.h"
#include "core/threads/_clsTaskBase.h"
#include "objects/task/_zvTaskArg.h"

class ClsStream;

// One call of an implementation method that runs later, on a worker of the pool or on the caller's thread. It holds the
// object, the arguments, a thunk that unpacks them and calls the method, and the result.
//
// The application's thread builds it: push the arguments in order, then setTaskFunction. The thunk reads them by index
// and stores the outcome with exactly one result setter. After the run the result belongs to whoever reads it.
class ClsTask : public _clsTaskBase {
  public:
    using TaskFunction = bool (*)(ClsBase* caller, ClsTask* task);

    static ClsTask* createNewCls();
    ~ClsTask() override;

    // ---- Building
    void setAppProgressEvent(ProgressEvent* event) { m_progress.setAppProgressEvent(event); }  // owned from now on
    void setTaskFunction(ClsBase* caller, TaskFunction function);
    // False when memory is short; then nothing was appended.
    bool pushIntArg(int value) { return pushNumber(_zvTaskArg::kInt, value); }
    bool pushInt64Arg(int64_t value) { return pushNumber(_zvTaskArg::kInt64, value); }
    bool pushULongArg(uint32_t value) { return pushNumber(_zvTaskArg::kULong, value); }
    bool pushBoolArg(bool value) { return pushNumber(_zvTaskArg::kBool, value); }
    bool pushStringArgU(const uint16_t* text);
    bool pushStringArgW(const wchar_t* text);
    bool pushStringArg(const char* text, bool utf8);
    bool pushXStringArg(XString* text);    // owned from now on
    bool pushBinaryArg(DataBuffer& data);  // empties the caller's buffer
    bool pushBinaryArg_copy(const DataBuffer& data);
    bool pushObjectArg(ClsBase* object);  // takes a reference of its own
    // The method works on this stream, which the application may use from Run on. It must be the caller or an argument.
    void setStream(ClsStream* stream, int use) {
        m_stream = stream;
        m_streamUse = use;
    }

    // ---- For the thunk. A missing argument, or one of another kind, reads as 0, false or null.
    int getArgType(int index) const;
    int getIntArg(unsigned int index) const;
    int64_t getInt64Arg(unsigned int index) const;
    uint32_t getULongArg(unsigned int index) const;
    bool getBoolArg(unsigned int index) const;
    bool getStringArg(unsigned int index, XString& out) const;
    bool getBinaryArg(unsigned int index, DataBuffer& out) const;  // moves the bytes, unless a chain may run it again
    ClsBase* getObjectArg(unsigned int index) const;               // without a new reference
    ProgressEvent* getTaskProgressEvent() { return &m_progress; }

    // Those with a status say whether the call succeeded, too.
    void setBoolStatusResult(bool ok);
    void setBoolResult(bool value);
    void setIntStatusResult(int value, bool ok);
    void setIntResult(int value);
    void setULongStatusResult(uint32_t value, bool ok);
    void setULongResult(uint32_t value);
    void setInt64Result(int64_t value);
    void setStringResult(bool ok, const XString& text);
    void setBinaryResult(bool ok, DataBuffer& data);  // takes the bytes over
    // Takes over the reference that a newly made object carries; of an object that others hold, too, one of its own.
    void setObjectResult(ClsBase* object);

    // ---- Running
    bool runTask(LogBase* log) override;
    void reserve() override;
    void release() override;
    void stopFor(const ClsBase& object) override {
        if (m_caller == &object) m_progress.m_abortRequested = true;
    }
    bool Run();
    bool RunSynchronously();
    bool Wait(int maxWaitMs);
    // A queued task never runs; a running one is asked to stop.
    bool Cancel();

    // ---- Properties
    void get_Status(XString& out) const;
    void get_ResultType(XString& out) const;
    void get_ResultErrorText(XString& out) const;
    void get_UserData(XString& out) const;
    bool get_TaskSuccess() const { return isTaskAlive() && m_taskSuccess; }
    int get_PercentDone() const { return isTaskAlive() ? m_progress.m_percentDone.load() : 0; }
    bool get_KeepProgressLog() const { return isTaskAlive() && m_progress.m_keepProgressLog; }
    void put_KeepProgressLog(bool keep) { m_progress.m_keepProgressLog = keep; }
    int get_ProgressLogSize() const { return isTaskAlive() ? m_progress.getNumPiEvents() : 0; }
    bool ProgressInfoName(int index, XString& out) const;
    bool ProgressInfoValue(int index, XString& out) const;
    bool RemoveProgressInfo(int index) { return m_progress.removePiEvent(index); }
    void ClearProgressLog() { m_progress.clearPiEvents(); }

    // ---- The result
    bool GetResultBool();
    int GetResultInt();
    bool GetResultString(XString& out);
    bool GetResultBytes(DataBuffer& out);  // moves the bytes: a second call gives none
    bool CopyResultBytes(DataBuffer& out);
    // Null when the object is of another class. Without a new reference.
    ClsBase* GetResultObject(unsigned int classType);
    ClsBase* GetCallerObject(unsigned int classType);

    // The thunk's result said that the call failed. For task chains.
    bool hasFailedResult() const { return m_resultHasStatus && !m_resultOk; }

    // Surrounds the handler that is told of the task's end, which can't run, cancel or wait for the task.
    class CompletionCallback {
      public:
        explicit CompletionCallback(const ClsTask& task);
        ~CompletionCallback();

      private:
        const ClsTask* m_outer;
    };

    std::atomic<bool> m_inChain{false};
    mutable std::atomic<bool> m_gaveBytes{false};  // to its method, so that a second run would have none

  private:
    bool pushArg(int kind, ZelvaneObject* owned);
    bool pushNumber(int kind, int64_t value);
    const _zvTaskArg* argAt(int index, int kind) const;
    void storeNumber(int kind, int64_t value);
    void storeOwned(int kind, ZelvaneObject* value, bool ok);
    void storeStatus(bool ok);
    class Reading;
    bool checkLoaded();
    bool isUsable(const char* methodName);
    bool invalidText(XString& out) const;

    ClsBase* m_caller = nullptr;    // one reference
    ClsStream* m_stream = nullptr;  // that the method works on
    int m_streamUse = 0;            // a ClsStream::Use
    TaskFunction m_function = nullptr;
    ExtPtrArray m_args;                   // of _zvTaskArg
    mutable ZelvaneCritSec m_resultLock;  // of the two below
    _zvTaskArg m_result;
    XString m_resultErrorText;
    std::atomic<bool> m_taskSuccess{false};
    std::atomic<bool> m_wasCanceled{false};
    AsyncProgressEvent m_progress;
    bool m_resultHasStatus = false;
    bool m_resultOk = true;
};
