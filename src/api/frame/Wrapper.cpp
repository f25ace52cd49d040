#include "api/frame/Wrapper.h"

#include "core/base/_zvWeakPtr.h"
#include "core/log/LogNull.h"
#include "core/text/_zvCharset.h"
#include "objects/stream/ClsStream.h"
#include "zelvane/ZvDateTimeTypes.h"
#include "zelvane/ZvTaskU.h"

// ---- Arguments ----

BytesArg::BytesArg(const void* data, uint32_t size) { borrowData(data, size); }

DateArg::DateArg(const _SYSTEMTIME& date, bool isLocal) { fromSYSTEMTIME(date, isLocal); }

DateOut::~DateOut() {
    if (m_year != 0) toLocalSysTime();  // "no date" stays all 0
    toSYSTEMTIME(m_out);
}

FileTimeOut::~FileTimeOut() { toFILETIME(m_out); }

XString* emptied(ZvString& out) {
    out.clear();
    return out.getImpl();
}

// ---- The call ----

static constexpr char kShort[] = "There is not enough memory.";

// While another call runs on the object, the log is that one's.
template <class Explain>
static bool fail(ClsBase& impl, Explain explain) {
    impl.put_LastMethodSuccess(false);
    if (!impl.enterIfFree()) return false;
    try {
        explain(impl.getLogBase());
    } catch (const std::exception&) {
    }
    impl.leaveCriticalSection();
    return false;
}

bool endThrown(ClsBase& impl, const std::exception& reason) {
    return fail(impl, [&](LogBase& log) {
        log.LogError(kShort);
        log.LogData("reason", reason.what());
    });
}

bool endShort(ClsBase& impl) {
    return fail(impl, [](LogBase& log) { log.LogError(kShort); });
}

bool refuseCall(ClsBase& impl) {
    return fail(impl, [&](LogBase& log) {
        log.ClearLog();
        log.LogError(kShort);
        if (!impl.lostProperty()) return;
        log.LogError("This property didn't fit into it. Set it again first.");
        log.LogData("property", impl.lostProperty());
    });
}

bool isCharset(ClsBase& impl, const char* memberName, const XString& name) {
    LogNull discard;
    return _zvCharset::isKnown(name.getUtf8(), discard) || fail(impl, [&](LogBase& log) {
               const LogContextExitor context(impl, memberName);
               impl.logSuccessFailure(_zvCharset::isKnown(name.getUtf8(), log));
           });
}

PropertyCall::~PropertyCall() {
    const bool isWhole = !m_memory.hasLost() && std::uncaught_exceptions() == m_numExceptions;
    if (m_impl && (!isWhole || m_impl->lostProperty())) m_impl->noteProperty(m_name, isWhole);
}

const uint16_t* resultText(const ZvHandle& object, ZvString* text) {
    const uint16_t* const units = text ? text->getUtf16() : nullptr;
    if (units && text->getImpl()->getUtf16Ready()) return units;
    if (ClsBase* impl = object.getImpl()) impl->put_LastMethodSuccess(false);
    return nullptr;
}

// ---- Members that return a task ----

TaskBuilder::TaskBuilder(const ZvClassWithCallbacksU& object) : m_caller(object.getImpl()) {
    if (!m_caller || !m_caller->checkObjectValidity() || (m_caller->lostProperty() && !refuseCall(*m_caller))) return;
    m_task = ClsTask::createNewCls();
    if (!m_task) return;
    m_caller->put_LastMethodSuccess(false);
    m_task->setAppProgressEvent(PevCallbackRouter::createNewObject(
        static_cast<_zvWeakPtr*>(object._getEventCallbackObj()), object.callbackKind()));
    m_ok = true;
}

TaskBuilder::~TaskBuilder() {
    if (m_task) m_task->deleteSelf();
}

void TaskBuilder::push(const uint16_t* text) { m_ok = m_ok && m_task->pushStringArgU(text); }
void TaskBuilder::push(int value) { m_ok = m_ok && m_task->pushIntArg(value); }
void TaskBuilder::push(bool value) { m_ok = m_ok && m_task->pushBoolArg(value); }
void TaskBuilder::push(uint32_t value) { m_ok = m_ok && m_task->pushULongArg(value); }
void TaskBuilder::push(ZvByteData& data) { m_ok = m_ok && data.getImpl() && m_task->pushBinaryArg(*data.getImpl()); }
void TaskBuilder::push(const ZvHandle& object) { m_ok = m_ok && m_task->pushObjectArg(object.getImpl()); }
void TaskBuilder::useStream(const ZvHandle& stream, int use) {
    if (m_ok) m_task->setStream(implOf<ClsStream>(stream), use);
}

ZvTaskU* TaskBuilder::finish(ClsTask::TaskFunction function, const char* memberName) {
    if (!m_ok) return nullptr;
    m_task->setTaskFunction(m_caller, function);
    auto* handle = new (std::nothrow) ZvTaskU(*m_task);
    if (!handle) return nullptr;
    m_task = nullptr;
    // While another call runs on the object, the log is that one's, and waiting for it would defeat the purpose.
    if (m_caller->enterIfFree()) {
        m_caller->injectStatus(memberName, true);
        m_caller->leaveCriticalSection();
    }
    m_caller->put_LastMethodSuccess(true);
    return handle;
}

// ---- Objects out of tasks ----

static bool share(ZvHandle& object, ClsBase* impl) {
    if (!impl) return false;
    impl->incRefCount();
    object.inject(impl);
    return true;
}

bool loadTaskCaller(ZvHandle& object, const ZvHandle& task, unsigned int classId) {
    auto* impl = implOf<ClsTask>(task);
    return impl && share(object, impl->GetCallerObject(classId));
}

bool loadTaskResult(ZvHandle& object, const ZvHandle& task, unsigned int classId) {
    auto* impl = implOf<ClsTask>(task);
    return impl && share(object, impl->GetResultObject(classId));
}

bool isRunnable(const ClsBase* caller, const ClsTask* task) {
    return caller && task && task->checkObjectValidity() && caller->checkObjectValidity();
}
