#include "zelvane/ZvTaskW.h"

#include "api/frame/HandleCalls.h"

// A missing task reads as one that was aborted.
static constexpr int kAborted = _clsTaskBase::kAborted;

ZvTaskW::ZvTaskW() : ZvWideCharBase(ClsTask::createNewCls()) {}
ZvTaskW::~ZvTaskW() = default;
ZvTaskW* ZvTaskW::createNew() { return new (std::nothrow) ZvTaskW; }

// ---- Properties ----

bool ZvTaskW::get_Finished() const { return valueOf(*this, &ClsTask::get_Finished, true); }
int ZvTaskW::get_HeartbeatMs() const { return valueOf(*this, &ClsTask::get_HeartbeatMs, 0); }
void ZvTaskW::put_HeartbeatMs(int ms) { putValue(*this, &ClsTask::put_HeartbeatMs, ms); }
bool ZvTaskW::get_Inert() const { return valueOf(*this, &ClsTask::get_Inert, false); }
bool ZvTaskW::get_KeepProgressLog() const { return valueOf(*this, &ClsTask::get_KeepProgressLog, false); }
void ZvTaskW::put_KeepProgressLog(bool keep) { putValue(*this, &ClsTask::put_KeepProgressLog, keep); }
bool ZvTaskW::get_Live() const { return valueOf(*this, &ClsTask::get_Live, false); }
int ZvTaskW::get_PercentDone() const { return valueOf(*this, &ClsTask::get_PercentDone, 0); }
int ZvTaskW::get_ProgressLogSize() const { return valueOf(*this, &ClsTask::get_ProgressLogSize, 0); }
int ZvTaskW::get_StatusInt() const { return valueOf(*this, &ClsTask::get_StatusInt, kAborted); }
int ZvTaskW::get_TaskId() const { return valueOf(*this, &ClsTask::get_TaskId, 0); }
bool ZvTaskW::get_TaskSuccess() const { return valueOf(*this, &ClsTask::get_TaskSuccess, false); }

// The task; without one, the text says so.
static ClsTask* taskOf(const ZvTaskW& self, ZvString& out) {
    ClsTask* task = out.getImpl() ? implOf<ClsTask>(self) : nullptr;
    if (!task) out.setStringUtf8("Invalid task object");
    return task;
}

static void getText(const ZvTaskW& self, void (ClsTask::*getter)(XString&) const, ZvString& out) {
    if (ClsTask* task = taskOf(self, out)) (task->*getter)(*out.getImpl());
}

void ZvTaskW::get_ResultErrorText(ZvString& out) const { getText(*this, &ClsTask::get_ResultErrorText, out); }
void ZvTaskW::get_ResultType(ZvString& out) const { getText(*this, &ClsTask::get_ResultType, out); }
void ZvTaskW::get_Status(ZvString& out) const { getText(*this, &ClsTask::get_Status, out); }
void ZvTaskW::get_UserData(ZvString& out) const { getText(*this, &ClsTask::get_UserData, out); }
void ZvTaskW::put_UserData(const wchar_t* text) { putValue(*this, &ClsTask::put_UserData, WideArg(text)); }

const wchar_t* ZvTaskW::resultOf(TextGetter getter) {
    ZvString* slot = nextResult();
    if (slot) (this->*getter)(*slot);
    return rtnWideString(slot);
}

const wchar_t* ZvTaskW::resultErrorText() { return resultOf(&ZvTaskW::get_ResultErrorText); }
const wchar_t* ZvTaskW::resultType() { return resultOf(&ZvTaskW::get_ResultType); }
const wchar_t* ZvTaskW::status() { return resultOf(&ZvTaskW::get_Status); }
const wchar_t* ZvTaskW::userData() { return resultOf(&ZvTaskW::get_UserData); }

// ---- Methods ----

bool ZvTaskW::Cancel() { return valueOf(*this, &ClsTask::Cancel, false); }

bool ZvTaskW::Run() {
    const MemoryWatch memory;
    ClsTask* task = startCall<ClsTask>(*this);
    RefCountedObjectOwner kept(task);  // the application may delete this handle when the task ends
    return task && endCall(*task, memory, task->Run());
}

bool ZvTaskW::RunSynchronously() {
    const MemoryWatch memory;
    ClsTask* task = startCall<ClsTask>(*this);
    RefCountedObjectOwner kept(task);  // the application may delete this handle when the task ends
    return task && endCall(*task, memory, task->RunSynchronously());
}

bool ZvTaskW::Wait(int maxWaitMs) { return attempt(*this, &ClsTask::Wait, maxWaitMs); }
void ZvTaskW::SleepMs(int ms) { perform(*this, &ClsTask::SleepMs, ms); }
bool ZvTaskW::GetResultBool() { return valueOf(*this, &ClsTask::GetResultBool, false); }
int ZvTaskW::GetResultInt() { return valueOf(*this, &ClsTask::GetResultInt, 0); }
bool ZvTaskW::GetResultBytes(ZvByteData& out) { return fill(out, *this, &ClsTask::GetResultBytes); }
bool ZvTaskW::CopyResultBytes(ZvByteData& out) { return fill(out, *this, &ClsTask::CopyResultBytes); }

bool ZvTaskW::GetResultString(ZvString& out) {
    return taskOf(*this, out) && fill(out, *this, &ClsTask::GetResultString);
}

const wchar_t* ZvTaskW::getResultString() {
    ZvString* slot = nextResult();
    return slot && GetResultString(*slot) ? rtnWideString(slot) : nullptr;
}

// ---- Recorded progress infos ----

bool ZvTaskW::ProgressInfoName(int index, ZvString& out) {
    return taskOf(*this, out) && fill(out, *this, &ClsTask::ProgressInfoName, index);
}

const wchar_t* ZvTaskW::progressInfoName(int index) {
    ZvString* slot = nextResult();
    return slot && ProgressInfoName(index, *slot) ? rtnWideString(slot) : nullptr;
}

bool ZvTaskW::ProgressInfoValue(int index, ZvString& out) {
    return taskOf(*this, out) && fill(out, *this, &ClsTask::ProgressInfoValue, index);
}

const wchar_t* ZvTaskW::progressInfoValue(int index) {
    ZvString* slot = nextResult();
    return slot && ProgressInfoValue(index, *slot) ? rtnWideString(slot) : nullptr;
}

void ZvTaskW::ClearProgressLog() { perform(*this, &ClsTask::ClearProgressLog); }
void ZvTaskW::RemoveProgressInfo(int index) { perform(*this, &ClsTask::RemoveProgressInfo, index); }
