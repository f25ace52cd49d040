#include "zelvane/ZvTaskW.h"

#include "api/frame/Wrapper.h"

// A missing task reads as one that was aborted.
static constexpr int kAborted = _clsTaskBase::kAborted;

ZvTaskW::ZvTaskW() : ZvWideCharBase(ClsTask::createNewCls()) {}
ZvTaskW::~ZvTaskW() = default;
ZvTaskW* ZvTaskW::createNew() { return new (std::nothrow) ZvTaskW; }

// ---- Properties ----

bool ZvTaskW::get_Finished() const {
    ClsTask* task = implOf<ClsTask>(*this);
    return !task || task->get_Finished();
}

int ZvTaskW::get_HeartbeatMs() const {
    ClsTask* task = implOf<ClsTask>(*this);
    return task ? task->get_HeartbeatMs() : 0;
}

void ZvTaskW::put_HeartbeatMs(int ms) {
    if (ClsTask* task = implOf<ClsTask>(*this)) task->put_HeartbeatMs(ms);
}

bool ZvTaskW::get_Inert() const {
    ClsTask* task = implOf<ClsTask>(*this);
    return task && task->get_Inert();
}

bool ZvTaskW::get_KeepProgressLog() const {
    ClsTask* task = implOf<ClsTask>(*this);
    return task && task->get_KeepProgressLog();
}

void ZvTaskW::put_KeepProgressLog(bool keep) {
    if (ClsTask* task = implOf<ClsTask>(*this)) task->put_KeepProgressLog(keep);
}

bool ZvTaskW::get_Live() const {
    ClsTask* task = implOf<ClsTask>(*this);
    return task && task->get_Live();
}

int ZvTaskW::get_PercentDone() const {
    ClsTask* task = implOf<ClsTask>(*this);
    return task ? task->get_PercentDone() : 0;
}

int ZvTaskW::get_ProgressLogSize() const {
    ClsTask* task = implOf<ClsTask>(*this);
    return task ? task->get_ProgressLogSize() : 0;
}

int ZvTaskW::get_StatusInt() const {
    ClsTask* task = implOf<ClsTask>(*this);
    return task ? task->get_StatusInt() : kAborted;
}

int ZvTaskW::get_TaskId() const {
    ClsTask* task = implOf<ClsTask>(*this);
    return task ? task->get_TaskId() : 0;
}

bool ZvTaskW::get_TaskSuccess() const {
    ClsTask* task = implOf<ClsTask>(*this);
    return task && task->get_TaskSuccess();
}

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

void ZvTaskW::put_UserData(const wchar_t* text) {
    if (ClsTask* task = implOf<ClsTask>(*this)) task->put_UserData(WideArg(text));
}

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

bool ZvTaskW::Cancel() {
    ClsTask* task = implOf<ClsTask>(*this);
    return task && task->Cancel();
}

bool ZvTaskW::Run() {
    ClsTask* task = startCall<ClsTask>(*this);
    RefCountedObjectOwner kept(task);  // the application may delete this handle when the task ends
    return task && endCall(*task, task->Run());
}

bool ZvTaskW::RunSynchronously() {
    ClsTask* task = startCall<ClsTask>(*this);
    RefCountedObjectOwner kept(task);  // the application may delete this handle when the task ends
    return task && endCall(*task, task->RunSynchronously());
}

bool ZvTaskW::Wait(int maxWaitMs) {
    ClsTask* task = startCall<ClsTask>(*this);
    return task && endCall(*task, task->Wait(maxWaitMs));
}

void ZvTaskW::SleepMs(int ms) {
    if (ClsTask* task = startCall<ClsTask>(*this, true)) task->SleepMs(ms);
}

bool ZvTaskW::GetResultBool() {
    ClsTask* task = implOf<ClsTask>(*this);
    return task && task->GetResultBool();
}

int ZvTaskW::GetResultInt() {
    ClsTask* task = implOf<ClsTask>(*this);
    return task ? task->GetResultInt() : 0;
}

bool ZvTaskW::GetResultBytes(ZvByteData& out) {
    ClsTask* task = out.getImpl() ? startCall<ClsTask>(*this) : nullptr;
    return task && endCall(*task, task->GetResultBytes(*out.getImpl()));
}

bool ZvTaskW::CopyResultBytes(ZvByteData& out) {
    ClsTask* task = out.getImpl() ? startCall<ClsTask>(*this) : nullptr;
    return task && endCall(*task, task->CopyResultBytes(*out.getImpl()));
}

bool ZvTaskW::GetResultString(ZvString& out) {
    ClsTask* task = taskOf(*this, out);
    return task && endCall(*task, task->GetResultString(*out.getImpl()));
}

const wchar_t* ZvTaskW::getResultString() {
    ZvString* slot = nextResult();
    return slot && GetResultString(*slot) ? rtnWideString(slot) : nullptr;
}

// ---- Recorded progress infos ----

bool ZvTaskW::ProgressInfoName(int index, ZvString& out) {
    ClsTask* task = taskOf(*this, out);
    return task && endCall(*task, task->ProgressInfoName(index, *out.getImpl()));
}

const wchar_t* ZvTaskW::progressInfoName(int index) {
    ZvString* slot = nextResult();
    return slot && ProgressInfoName(index, *slot) ? rtnWideString(slot) : nullptr;
}

bool ZvTaskW::ProgressInfoValue(int index, ZvString& out) {
    ClsTask* task = taskOf(*this, out);
    return task && endCall(*task, task->ProgressInfoValue(index, *out.getImpl()));
}

const wchar_t* ZvTaskW::progressInfoValue(int index) {
    ZvString* slot = nextResult();
    return slot && ProgressInfoValue(index, *slot) ? rtnWideString(slot) : nullptr;
}

void ZvTaskW::ClearProgressLog() {
    if (ClsTask* task = startCall<ClsTask>(*this, true)) task->ClearProgressLog();
}

void ZvTaskW::RemoveProgressInfo(int index) {
    if (ClsTask* task = startCall<ClsTask>(*this, true)) task->RemoveProgressInfo(index);
}
