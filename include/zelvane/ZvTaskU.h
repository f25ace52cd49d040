#pragma once

#include "zelvane/ZvUtf16Base.h"

class ZvByteData;
class ZvString;

// Written by hand until the generator makes it: the pattern of an exported class.

// A call that runs in the background. Members whose names end in Async prepare one and return it; Run starts it.
class ZV_API ZvTaskU : public ZvUtf16Base {
  public:
    ZvTaskU();
    ~ZvTaskU() override;
    // A new object for the caller to delete; null when memory is short.
    static ZvTaskU* createNew();

    // ---- Properties ----

    // The task is over: completed, aborted or canceled.
    bool get_Finished() const;
    // Kept for the application; the task doesn't use it.
    int get_HeartbeatMs() const;
    void put_HeartbeatMs(int newVal);
    // The task hasn't been started.
    bool get_Inert() const;
    // Record what the running call reports, to be read with ProgressInfoName and ProgressInfoValue.
    bool get_KeepProgressLog() const;
    void put_KeepProgressLog(bool newVal);
    // The task is waiting for a thread, or running.
    bool get_Live() const;
    // How far the call has come, in percent unless the caller's PercentDoneScale says otherwise.
    int get_PercentDone() const;
    // The number of recorded progress infos.
    int get_ProgressLogSize() const;
    // What LastErrorText of the calling object was when the call ended.
    void get_ResultErrorText(ZvString& str) const;
    const uint16_t* resultErrorText();
    // "bool", "int", "int64", "ulong", "string", "bytes", "object", or "void" before there is a result.
    void get_ResultType(ZvString& str) const;
    const uint16_t* resultType();
    // "empty", "loaded", "queued", "running", "canceled", "aborted" or "completed".
    void get_Status(ZvString& str) const;
    const uint16_t* status();
    // The same as a number from 1 to 7.
    int get_StatusInt() const;
    // Differs for every task of the process.
    int get_TaskId() const;
    // The call succeeded.
    bool get_TaskSuccess() const;
    // Any text of the application's.
    void get_UserData(ZvString& str) const;
    const uint16_t* userData();
    void put_UserData(const uint16_t* newVal);

    // ---- Methods ----

    // Stops the task: one that is waiting never runs, one that is running ends at its next abort check.
    bool Cancel();
    void ClearProgressLog();
    // Copies the bytes that the call produced.
    bool CopyResultBytes(ZvByteData& outBytes);
    // The result of a call that answers yes or no.
    bool GetResultBool();
    // Moves the bytes that the call produced to outBytes; a second call finds none.
    bool GetResultBytes(ZvByteData& outBytes);
    // The result of a call that returns a number.
    int GetResultInt();
    // The text that the call produced.
    bool GetResultString(ZvString& outStr);
    const uint16_t* getResultString();
    const uint16_t* resultString();
    // The name of a recorded progress info; they count from 0.
    bool ProgressInfoName(int index, ZvString& outStr);
    const uint16_t* progressInfoName(int index);
    // The value of a recorded progress info.
    bool ProgressInfoValue(int index, ZvString& outStr);
    const uint16_t* progressInfoValue(int index);
    void RemoveProgressInfo(int index);
    // Starts the task on a thread of the library's.
    bool Run();
    // Runs the task on the calling thread. The result says that it ran; TaskSuccess, that the call succeeded.
    bool RunSynchronously();
    // Lets the calling thread sleep.
    void SleepMs(int numMs);
    // Waits until the task is over; false when it isn't after so many milliseconds. 0 waits as long as it takes.
    bool Wait(int maxWaitMs);

    // For the library itself: takes over a reference on the implementation object.
    explicit ZvTaskU(ClsBase& impl) : ZvUtf16Base(&impl) {}
};
