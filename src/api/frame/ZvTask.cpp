#include "zelvane/ZvTask.h"

#include "api/frame/Wrapper.h"

// A missing task reads as one that was aborted.
static constexpr int kAborted = _clsTaskBase::kAborted;

ZvTask::ZvTask() : ZvMultiByteBase(ClsTask::createNewCls()) {}
ZvTask::~ZvTask() = default;
ZvTask* ZvTask::createNew() { return new (std::nothrow) ZvTask; }

// ---- Properties ----

bool ZvTask::get_Finished() const {
    ClsTask* task = implOf<ClsTask>(*this);
    return !task || task->get_Finished();
}

int ZvTask::get_HeartbeatMs() const {
    ClsTask* task = implOf<ClsTask>(*this);
    return task ? task->get_HeartbeatMs() : 0;
}

void ZvTask::put_HeartbeatMs(int ms) {
    if (ClsTask* task = implOf<ClsTask>(*this)) task->put_HeartbeatMs(ms);
}

bool ZvTask::get_Inert() const {
    ClsTask* task = implOf<ClsTask>(*this);
    return task && task->get_Inert();
}

bool ZvTask::get_KeepProgressLog() const {
    ClsTask* task = implOf<ClsTask>(*this);
    return task && task->get_KeepProgressLog();
}

void ZvTask::put_KeepProgressLog(bool keep) {
    if (ClsTask* task = implOf<ClsTask>(*this)) task->put_KeepProgressLog(keep);
}

bool ZvTask::get_Live() const {
    ClsTask* task = implOf<ClsTask>(*this);
    return task && task->get_Live();
}

int ZvTask::get_PercentDone() const {
    ClsTask* task = implOf<ClsTask>(*this);
    return task ? task->get_PercentDone() : 0;
}

int ZvTask::get_ProgressLogSize() const {
    ClsTask* task = implOf<ClsTask>(*this);
    return task ? task->get_ProgressLogSize() : 0;
}

int ZvTask::get_StatusInt() const {
    ClsTask* task = implOf<ClsTask>(*this);
    return task ? task->get_StatusInt() : kAborted;
}

int ZvTask::get_TaskId() const {
    ClsTask* task = implOf<ClsTask>(*this);
    return task ? task->get_TaskId() : 0;
}

bool ZvTask::get_TaskSuccess() const {
    ClsTask* task = implOf<ClsTask>(*this);
    return task && task->get_TaskSuccess();
}

static void getText(const ZvTask& self, void (ClsTask::*getter)(XString&) const, ZvString& out) {
    ClsTask* task = out.getImpl() ? implOf<ClsTask>(self) : nullptr;
    if (task) (task->*getter)(*out.getImpl());
}

void ZvTask::get_ResultErrorText(ZvString& out) const { getText(*this, &ClsTask::get_ResultErrorText, out); }
void ZvTask::get_ResultType(ZvString& out) const { getText(*this, &ClsTask::get_ResultType, out); }
void ZvTask::get_Status(ZvString& out) const { getText(*this, &ClsTask::get_Status, out); }
void ZvTask::get_UserData(ZvString& out) const { getText(*this, &ClsTask::get_UserData, out); }

void ZvTask::put_UserData(const char* text) {
    if (ClsTask* task = implOf<ClsTask>(*this)) task->put_UserData(CharArg(text, get_Utf8()));
}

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

bool ZvTask::Cancel() {
    ClsTask* task = implOf<ClsTask>(*this);
    return task && task->Cancel();
}

bool ZvTask::Run() {
    ClsTask* task = startCall<ClsTask>(*this);
    RefCountedObjectOwner kept(task);  // the application may delete this handle when the task ends
    return task && endCall(*task, task->Run());
}

bool ZvTask::RunSynchronously() {
    ClsTask* task = startCall<ClsTask>(*this);
    RefCountedObjectOwner kept(task);  // the application may delete this handle when the task ends
    return task && endCall(*task, task->RunSynchronously());
}

bool ZvTask::Wait(int maxWaitMs) {
    ClsTask* task = startCall<ClsTask>(*this);
    return task && endCall(*task, task->Wait(maxWaitMs));
}

void ZvTask::SleepMs(int ms) {
    if (ClsTask* task = startCall<ClsTask>(*this, true)) task->SleepMs(ms);
}

bool ZvTask::GetResultBool() {
    ClsTask* task = implOf<ClsTask>(*this);
    return task && task->GetResultBool();
}

int ZvTask::GetResultInt() {
    ClsTask* task = implOf<ClsTask>(*this);
    return task ? task->GetResultInt() : -1;
}

bool ZvTask::GetResultBytes(ZvByteData& out) {
    ClsTask* task = out.getImpl() ? startCall<ClsTask>(*this) : nullptr;
    return task && endCall(*task, task->GetResultBytes(*out.getImpl()));
}

bool ZvTask::CopyResultBytes(ZvByteData& out) {
    ClsTask* task = out.getImpl() ? startCall<ClsTask>(*this) : nullptr;
    return task && endCall(*task, task->CopyResultBytes(*out.getImpl()));
}

bool ZvTask::GetResultString(ZvString& out) {
    ClsTask* task = out.getImpl() ? startCall<ClsTask>(*this) : nullptr;
    return task && endCall(*task, task->GetResultString(*out.getImpl()));
}

const char* ZvTask::getResultString() {
    ZvString* slot = nextResult();
    return slot && GetResultString(*slot) ? rtnMbString(slot) : nullptr;
}

// ---- Recorded progress infos ----

bool ZvTask::ProgressInfoName(int index, ZvString& out) {
    ClsTask* task = out.getImpl() ? startCall<ClsTask>(*this) : nullptr;
    return task && endCall(*task, task->ProgressInfoName(index, *out.getImpl()));
}

const char* ZvTask::progressInfoName(int index) {
    ZvString* slot = nextResult();
    return slot && ProgressInfoName(index, *slot) ? rtnMbString(slot) : nullptr;
}

bool ZvTask::ProgressInfoValue(int index, ZvString& out) {
    ClsTask* task = out.getImpl() ? startCall<ClsTask>(*this) : nullptr;
    return task && endCall(*task, task->ProgressInfoValue(index, *out.getImpl()));
}

const char* ZvTask::progressInfoValue(int index) {
    ZvString* slot = nextResult();
    return slot && ProgressInfoValue(index, *slot) ? rtnMbString(slot) : nullptr;
}

void ZvTask::ClearProgressLog() {
    if (ClsTask* task = startCall<ClsTask>(*this, true)) task->ClearProgressLog();
}

void ZvTask::RemoveProgressInfo(int index) {
    if (ClsTask* task = startCall<ClsTask>(*this, true)) task->RemoveProgressInfo(index);
}
