#include "objects/task/ClsTask.h"

#include <new>

#include "core/base/_clsBaseHolder.h"
#include "core/base/_clsOwner.h"
#include "core/base/MemoryWatch.h"
#include "core/base/MethodCall.h"
#include "core/buffers/DataBuffer.h"
#include "objects/stream/ClsStream.h"

ClsTask* ClsTask::createNewCls() { return new (std::nothrow) ClsTask; }

ClsTask::~ClsTask() {
    m_function = nullptr;
    if (m_caller) m_caller->decRefCount();
    m_caller = nullptr;
    m_args.removeAllObjects();
}

// ---- Building ----

void ClsTask::setTaskFunction(ClsBase* caller, TaskFunction function) {
    if (!isTaskAlive()) return;
    if (caller != m_caller) {
        if (caller) caller->incRefCount();
        if (m_caller) m_caller->decRefCount();
        m_caller = caller;
    }
    m_function = function;
    setTaskStatus(m_caller ? kLoaded : kEmpty);
}

bool ClsTask::pushNumber(int kind, int64_t value) {
    _zvTaskArg* arg = _zvTaskArg::createNewObject();
    if (!arg) return false;
    arg->setNumber(kind, value);
    if (m_args.appendPtr(arg)) return true;
    delete arg;
    return false;
}

// Owns the value in any case.
bool ClsTask::pushArg(int kind, ZelvaneObject* owned) {
    _zvTaskArg* arg = owned ? _zvTaskArg::createNewObject() : nullptr;
    if (!arg) {
        ZelvaneObject::deleteObject(owned);
        return false;
    }
    arg->setOwned(kind, owned);
    if (m_args.appendPtr(arg)) return true;
    delete arg;
    return false;
}

bool ClsTask::pushXStringArg(XString* text) { return pushArg(_zvTaskArg::kString, text); }

bool ClsTask::pushStringArgU(const uint16_t* text) {
    XString* copy = XString::createNewObject();
    if (copy) copy->setFromUtf16_xe(reinterpret_cast<const unsigned char*>(text));
    return pushXStringArg(copy);
}

bool ClsTask::pushStringArgW(const wchar_t* text) {
    XString* copy = XString::createNewObject();
    if (copy) copy->setFromWideStr(text);
    return pushXStringArg(copy);
}

bool ClsTask::pushStringArg(const char* text, bool utf8) {
    XString* copy = XString::createNewObject();
    if (copy) copy->setFromDual(text, utf8);
    return pushXStringArg(copy);
}

bool ClsTask::pushBinaryArg(DataBuffer& data) {
    DataBuffer* bytes = DataBuffer::createNewObject();
    if (!bytes) return false;
    bytes->m_secure = data.m_secure;
    // Borrowed bytes may be gone by the time the task runs.
    if (data.isBorrowed()) {
        if (!bytes->append(data)) {
            delete bytes;
            return false;
        }
        data.clear();
    } else {
        bytes->takeData(data);
    }
    return pushArg(_zvTaskArg::kBytes, bytes);
}

bool ClsTask::pushBinaryArg_copy(const DataBuffer& data) {
    DataBuffer* bytes = DataBuffer::createNewObject();
    if (!bytes) return false;
    bytes->m_secure = data.m_secure;
    if (!bytes->append(data)) {
        delete bytes;
        return false;
    }
    return pushArg(_zvTaskArg::kBytes, bytes);
}

static _clsBaseHolder* hold(ClsBase* object) {
    _clsBaseHolder* holder = _clsBaseHolder::createNewObject();
    if (holder) holder->holdReference(object);
    return holder;
}

bool ClsTask::pushObjectArg(ClsBase* object) { return pushArg(_zvTaskArg::kObject, hold(object)); }

// ---- Arguments ----

const _zvTaskArg* ClsTask::argAt(int index, int kind) const {
    if (!isTaskAlive()) return nullptr;
    auto* arg = static_cast<const _zvTaskArg*>(m_args.elementAt(index));
    return arg && arg->getKind() == kind ? arg : nullptr;
}

int ClsTask::getArgType(int index) const {
    auto* arg = isTaskAlive() ? static_cast<const _zvTaskArg*>(m_args.elementAt(index)) : nullptr;
    return arg ? arg->getKind() : _zvTaskArg::kVoid;
}

static int64_t numberOf(const _zvTaskArg* arg) { return arg ? arg->getNumber() : 0; }

int ClsTask::getIntArg(unsigned int i) const { return static_cast<int>(numberOf(argAt(i, _zvTaskArg::kInt))); }
int64_t ClsTask::getInt64Arg(unsigned int i) const { return numberOf(argAt(i, _zvTaskArg::kInt64)); }
uint32_t ClsTask::getULongArg(unsigned int i) const {
    return static_cast<uint32_t>(numberOf(argAt(i, _zvTaskArg::kULong)));
}
bool ClsTask::getBoolArg(unsigned int i) const { return numberOf(argAt(i, _zvTaskArg::kBool)) != 0; }

bool ClsTask::getStringArg(unsigned int i, XString& out) const {
    const _zvTaskArg* arg = argAt(i, _zvTaskArg::kString);
    out.clear();
    return arg && arg->getText() && out.copyFromX(*arg->getText());
}

bool ClsTask::getBinaryArg(unsigned int i, DataBuffer& out) const {
    const _zvTaskArg* arg = argAt(i, _zvTaskArg::kBytes);
    out.clear();
    if (!arg || !arg->getBytes()) return false;
    out.m_secure = out.m_secure || arg->getBytes()->m_secure;
    if (m_inChain) return out.append(*arg->getBytes());
    if (!arg->getBytes()->empty()) m_gaveBytes = true;
    out.takeData(*arg->getBytes());
    return true;
}

ClsBase* ClsTask::getObjectArg(unsigned int i) const {
    const _zvTaskArg* arg = argAt(i, _zvTaskArg::kObject);
    return arg ? arg->getObject() : nullptr;
}

// ---- Storing the result ----

// Somebody may read the result while the task runs.
void ClsTask::storeNumber(int kind, int64_t value) {
    if (!isTaskAlive()) return;
    CritSecExitor lock(&m_resultLock);
    m_result.setNumber(kind, value);
    m_resultHasStatus = false;
}

void ClsTask::storeOwned(int kind, ZelvaneObject* value, bool ok) {
    CritSecExitor lock(&m_resultLock);
    m_result.setOwned(kind, value);
    m_resultHasStatus = true;
    m_resultOk = ok;
}

void ClsTask::storeStatus(bool ok) {
    CritSecExitor lock(&m_resultLock);
    m_resultHasStatus = true;
    m_resultOk = ok;
}

void ClsTask::setBoolResult(bool value) { storeNumber(_zvTaskArg::kBool, value); }
void ClsTask::setIntResult(int value) { storeNumber(_zvTaskArg::kInt, value); }
void ClsTask::setULongResult(uint32_t value) { storeNumber(_zvTaskArg::kULong, value); }
void ClsTask::setInt64Result(int64_t value) { storeNumber(_zvTaskArg::kInt64, value); }

void ClsTask::setBoolStatusResult(bool ok) {
    setBoolResult(ok);
    storeStatus(ok);
}
void ClsTask::setIntStatusResult(int value, bool ok) {
    setIntResult(value);
    storeStatus(ok);
}
void ClsTask::setULongStatusResult(uint32_t value, bool ok) {
    setULongResult(value);
    storeStatus(ok);
}

void ClsTask::setStringResult(bool ok, const XString& text) {
    if (!isTaskAlive()) return;
    storeOwned(_zvTaskArg::kString, ok ? text.cloneX() : nullptr, ok);
}

void ClsTask::setBinaryResult(bool ok, DataBuffer& data) {
    if (!isTaskAlive()) return;
    DataBuffer* bytes = DataBuffer::createNewObject();
    if (bytes) {
        bytes->m_secure = data.m_secure;
        bytes->takeData(data);
    }
    storeOwned(_zvTaskArg::kBytes, bytes, ok);
}

void ClsTask::setObjectResult(ClsBase* object) {
    if (!isTaskAlive()) return;
    _clsBaseHolder* holder = object ? hold(object) : nullptr;
    // The method's own reference and the holder's: nobody else knows the object, so the first one ends here.
    if (holder && object->getRefCount() == 2) object->decRefCount();
    storeOwned(_zvTaskArg::kObject, holder, holder != nullptr);
}

// ---- Running ----

void ClsTask::reserve() {
    m_progress.m_abortRequested = m_wasCanceled = false;  // of an earlier run
    if (m_stream) m_stream->reserveFor(*this, static_cast<ClsStream::Use>(m_streamUse));
}

void ClsTask::release() {
    if (m_stream) m_stream->releaseFrom(*this);
}

bool ClsTask::runTask(LogBase* log) {
    if (!m_caller->checkObjectValidity() || !m_function) {
        if (log) log->LogError("Internal error -- missing caller object or async function.");
        end(kAborted);
        return false;
    }
    // Both stay alive until the run is over, whatever the application releases meanwhile.
    _clsOwner self, caller;
    incRefCount();
    self.m_object = this;
    m_caller->incRefCount();
    caller.m_object = m_caller;

    m_taskSuccess = false;
    if (log && log->m_verboseLogging) log->LogInfo("About to call task function...");
    XString errorText;
    const MemoryWatch memory;
    bool ran;
    {
        const Current current(*this);
        CallLog callLog(*m_caller, errorText);
        ran = m_function(m_caller, this);
    }
    if (MemoryWatch::hasLost()) storeStatus(false);
    if (!ran || MemoryWatch::hasLost())
        m_taskSuccess = false;
    else if (m_result.getKind() == _zvTaskArg::kBool)
        m_taskSuccess = m_result.isTrue();
    else
        m_taskSuccess = m_resultHasStatus ? m_resultOk : m_caller->get_LastMethodSuccess();
    {
        CritSecExitor lock(&m_resultLock);
        m_resultErrorText.copyFromX(errorText);
    }
    // Whoever sees the final status sees the result, too.
    end(m_wasCanceled ? kAborted : kCompleted);
    m_progress.pevTaskCompleted(this);
    return ran;
}

// The task whose end this thread tells the application.
static thread_local const ClsTask* completingTask = nullptr;

ClsTask::CompletionCallback::CompletionCallback(const ClsTask& task) : m_outer(completingTask) {
    completingTask = &task;
}
ClsTask::CompletionCallback::~CompletionCallback() { completingTask = m_outer; }

bool ClsTask::isUsable(const char* methodName) {
    if (!isTaskAlive() || completingTask != this) return isTaskAlive();
    LogContextExitor context(*this, methodName);
    return failWith(m_log,
                    "A handler that is told of the end of a task can read its result, but not run, cancel or "
                    "wait for it.");
}

bool ClsTask::checkLoaded() {
    if (getTaskStatus() == kLoaded) return true;
    m_log.LogError("A task can only be run when it is in the loaded state.");
    m_log.LogData("taskState", statusWord(getTaskStatus()));
    return false;
}

bool ClsTask::Run() {
    if (!isUsable("Run")) return false;
    MethodCall call(*this, "Run");
    LogContextExitor nested(m_log, "runTask");
    logTaskStatus("initialTaskStatus", getTaskStatus(), m_log);
    if (getTaskStatus() == kCanceled) return failWith(m_log, "This task has already been canceled.");
    return checkLoaded() && queueOnPool();
}

bool ClsTask::RunSynchronously() {
    if (!isUsable("RunSynchronously")) return false;
    MethodCall call(*this, "RunSynchronously");
    return checkLoaded() && callTaskFunction(&m_log);
}

bool ClsTask::Wait(int maxWaitMs) {
    if (!isUsable("Wait")) return false;
    LogContextExitor context(*this, "Wait");
    return waitForEnd(maxWaitMs, m_log);
}

bool ClsTask::Cancel() {
    if (!isUsable("Cancel")) return false;
    LogContextExitor context(*this, "Cancel");
    logTaskStatus("currentTaskStatus", getTaskStatus(), m_log);
    if (!cancelQueued() && getTaskStatus() != kRunning) return failWith(m_log, "The task isn't waiting or running.");
    m_wasCanceled = true;
    m_progress.m_abortRequested = true;
    return true;
}

// ---- Properties ----

// What texts read as once the object has been destroyed.
bool ClsTask::invalidText(XString& out) const {
    if (isTaskAlive()) return false;
    out.setFromUtf8("Invalid task object");
    return true;
}

void ClsTask::get_Status(XString& out) const {
    if (!invalidText(out)) out.setFromUtf8(statusWord(getTaskStatus()));
}

void ClsTask::get_ResultType(XString& out) const {
    if (invalidText(out)) return;
    CritSecExitor lock(&m_resultLock);
    out.setFromUtf8(_zvTaskArg::kindName(m_result.getKind()));
}

void ClsTask::get_ResultErrorText(XString& out) const {
    if (invalidText(out)) return;
    if (getTaskStatus() == kCanceled) {
        out.setFromUtf8("The task was canceled before it ran.");
        return;
    }
    CritSecExitor lock(&m_resultLock);
    out.copyFromX(m_resultErrorText);
}

void ClsTask::get_UserData(XString& out) const {
    if (!invalidText(out)) _clsTaskBase::get_UserData(out);
}

bool ClsTask::ProgressInfoName(int index, XString& out) const {
    return !invalidText(out) && m_progress.getPiEventName(index, out);
}
bool ClsTask::ProgressInfoValue(int index, XString& out) const {
    return !invalidText(out) && m_progress.getPiEventValue(index, out);
}

// ---- Reading the result ----

// How each of them begins.
class ClsTask::Reading {
  public:
    Reading(const ClsTask& task, const char* name)
        : m_task(&task), m_context(task, name), m_result(&task.m_resultLock) {}

  private:
    CritSecExitor m_task;
    LightContext m_context;
    CritSecExitor m_result;
};

bool ClsTask::GetResultBool() {
    if (!isTaskAlive()) return false;
    Reading reading(*this, "GetResultBool");
    const int kind = m_result.getKind();
    return kind != _zvTaskArg::kInt64 && kind != _zvTaskArg::kULong && m_result.isTrue();
}

int ClsTask::GetResultInt() {
    if (!isTaskAlive()) return 0;
    Reading reading(*this, "GetResultInt");
    const int kind = m_result.getKind();
    return kind == _zvTaskArg::kInt || kind == _zvTaskArg::kULong ? static_cast<int>(m_result.getNumber()) : 0;
}

bool ClsTask::GetResultString(XString& out) {
    if (invalidText(out)) return false;
    Reading reading(*this, "GetResultString");
    out.clear();
    return m_result.getText() ? out.copyFromX(*m_result.getText()) : failWith(m_log, "The result is no text.");
}

static constexpr char kNoBytes[] = "The result isn't bytes.";

bool ClsTask::GetResultBytes(DataBuffer& out) {
    if (!isTaskAlive()) return false;
    Reading reading(*this, "GetResultBytes");
    out.clear();
    if (!m_result.getBytes()) return failWith(m_log, kNoBytes);
    out.takeData(*m_result.getBytes());
    return m_resultOk || failWith(m_log, "The method has failed: ResultErrorText says why.");
}

bool ClsTask::CopyResultBytes(DataBuffer& out) {
    if (!isTaskAlive()) return false;
    Reading reading(*this, "CopyResultBytes");
    out.clear();
    if (!m_result.getBytes()) return failWith(m_log, kNoBytes);
    return out.append(*m_result.getBytes()) &&
           (m_resultOk || failWith(m_log, "The method has failed: ResultErrorText says why."));
}

static ClsBase* ifOfType(ClsBase* object, unsigned int classType) {
    return object && object->m_clsType == static_cast<int>(classType) ? object : nullptr;
}

ClsBase* ClsTask::GetResultObject(unsigned int classType) {
    if (!isTaskAlive()) return nullptr;
    Reading reading(*this, "GetResultObject");
    return ifOfType(m_result.getObject(), classType);
}

ClsBase* ClsTask::GetCallerObject(unsigned int classType) {
    if (!isTaskAlive()) return nullptr;
    Reading reading(*this, "GetCallerObject");
    return ifOfType(m_caller, classType);
}
