#include "zelvane/ZvTask.h"

#include "api/frame/HandleCalls.h"

// A missing task reads as one that was aborted.
static constexpr int kAborted = _clsTaskBase::kAborted;

ZvTask::ZvTask() : ZvMultiByteBase(ClsTask::createNewCls()) {}
ZvTask::~ZvTask() = default;
ZvTask* ZvTask::createNew() { return new (std::nothrow) ZvTask; }

// ---- Properties ----

bool ZvTask::get_Finished() const { return valueOf(*this, &ClsTask::get_Finished, true); }
int ZvTask::get_HeartbeatMs() const { return valueOf(*this, &ClsTask::get_HeartbeatMs, 0); }
void ZvTask::put_HeartbeatMs(int ms) { putValue(*this, &ClsTask::put_HeartbeatMs, ms); }
bool ZvTask::get_Inert() const { return valueOf(*this, &ClsTask::get_Inert, false); }
bool ZvTask::get_KeepProgressLog() const { return valueOf(*this, &ClsTask::get_KeepProgressLog, false); }
void ZvTask::put_KeepProgressLog(bool keep) { putValue(*this, &ClsTask::put_KeepProgressLog, keep); }
bool ZvTask::get_Live() const { return valueOf(*this, &ClsTask::get_Live, false); }
int ZvTask::get_PercentDone() const { return valueOf(*this, &ClsTask::get_PercentDone, 0); }
int ZvTask::get_ProgressLogSize() const { return valueOf(*this, &ClsTask::get_ProgressLogSize, 0); }
int ZvTask::get_StatusInt() const { return valueOf(*this, &ClsTask::get_StatusInt, kAborted); }
int ZvTask::get_TaskId() const { return valueOf(*this, &ClsTask::get_TaskId, 0); }
bool ZvTask::get_TaskSuccess() const { return valueOf(*this, &ClsTask::get_TaskSuccess, false); }

static void getText(const ZvTask& self, void (ClsTask::*getter)(XString&) const, ZvString& out) {
    ClsTask* task = out.getImpl() ? implOf<ClsTask>(self) : nullptr;
    if (task) (task->*getter)(*out.getImpl());
}

void ZvTask::get_ResultErrorText(ZvString& out) const { getText(*this, &ClsTask::get_ResultErrorText, out); }
void ZvTask::get_ResultType(ZvString& out) const { getText(*this, &ClsTask::get_ResultType, out); }
void ZvTask::get_Status(ZvString& out) const { getText(*this, &ClsTask::get_Status, out); }
void ZvTask::get_UserData(ZvString& out) const { getText(*this, &ClsTask::get_UserData, out); }
void ZvTask::put_UserData(const char* text) { putValue(*this, &ClsTask::put_UserData, CharArg(text, get_Utf8())); }

const char* ZvTask::resultOf(TextGetter getter) {
    ZvString* slot = nextResult();
    if (slot) (this->*getter)(*slot);
    return rtnMbString(slot);
}

const char* ZvTask::resultErrorText() { return resultOf(&ZvTask::get_ResultErrorText); }
const char* ZvTask::resultType() { return resultOf(&ZvTask::get_ResultType); }
const char* ZvTask::status() { return resultOf(&ZvTask::get_Status); }
const char* ZvTask::userData() { return resultOf(&ZvTask::get_UserData); }

// ---- Methods ----

bool ZvTask::Cancel() { return valueOf(*this, &ClsTask::Cancel, false); }

bool ZvTask::Run() {
    const MemoryWatch memory;
    ClsTask* task = startCall<ClsTask>(*this);
    RefCountedObjectOwner kept(task);  // the application may delete this handle when the task ends
    return task && endCall(*task, memory, task->Run());
}

bool ZvTask::RunSynchronously() {
    const MemoryWatch memory;
    ClsTask* task = startCall<ClsTask>(*this);
    RefCountedObjectOwner kept(task);  // the application may delete this handle when the task ends
    return task && endCall(*task, memory, task->RunSynchronously());
}

bool ZvTask::Wait(int maxWaitMs) { return attempt(*this, &ClsTask::Wait, maxWaitMs); }
void ZvTask::SleepMs(int ms) { perform(*this, &ClsTask::SleepMs, ms); }
bool ZvTask::GetResultBool() { return valueOf(*this, &ClsTask::GetResultBool, false); }
int ZvTask::GetResultInt() { return valueOf(*this, &ClsTask::GetResultInt, -1); }
bool ZvTask::GetResultBytes(ZvByteData& out) { return fill(out, *this, &ClsTask::GetResultBytes); }
bool ZvTask::CopyResultBytes(ZvByteData& out) { return fill(out, *this, &ClsTask::CopyResultBytes); }
bool ZvTask::GetResultString(ZvString& out) { return fill(out, *this, &ClsTask::GetResultString); }

const char* ZvTask::getResultString() {
    ZvString* slot = nextResult();
    return slot && GetResultString(*slot) ? rtnMbString(slot) : nullptr;
}

// ---- Recorded progress infos ----

bool ZvTask::ProgressInfoName(int index, ZvString& out) { return fill(out, *this, &ClsTask::ProgressInfoName, index); }

const char* ZvTask::progressInfoName(int index) {
    ZvString* slot = nextResult();
    return slot && ProgressInfoName(index, *slot) ? rtnMbString(slot) : nullptr;
}

bool ZvTask::ProgressInfoValue(int index, ZvString& out) {
    return fill(out, *this, &ClsTask::ProgressInfoValue, index);
}

const char* ZvTask::progressInfoValue(int index) {
    ZvString* slot = nextResult();
    return slot && ProgressInfoValue(index, *slot) ? rtnMbString(slot) : nullptr;
}

void ZvTask::ClearProgressLog() { perform(*this, &ClsTask::ClearProgressLog); }
void ZvTask::RemoveProgressInfo(int index) { perform(*this, &ClsTask::RemoveProgressInfo, index); }
