#include "core/base/ClsBase.h"

#include <algorithm>
#include <cstring>
#include <new>

#include "core/base/_clsBaseHolder.h"
#include "core/base/BuildInfo.h"
#include "core/base/PasswordRounds.h"
#include "core/platform/Psdk.h"
#include "core/strings/chars/CStrings.h"
#include "core/strings/StringBuffer.h"
#include "core/strings/XString.h"
#include "core/threads/_zvThreadPool.h"
#include "zelvane/ZvSettings.h"

int ClsBase::m_progLang = 0;

ClsBase::ClsBase() { incRefCount(); }

ClsBase::~ClsBase() {
    isIntact();
    m_clsMarker = 0;
}

bool ClsBase::isIntact() const {
    if (m_clsMarker == kAlive) return true;
    Psdk::badObjectFound(nullptr);
    return false;
}

bool ClsBase::checkObjectValidity() const {
    if (m_clsMarker == kAlive) return true;
    Psdk::corruptObjectFound(nullptr);
    return false;
}

bool ClsBase::checkClsArg(const ClsBase& arg, LogBase& log) {
    if (arg.m_clsMarker == kAlive) return true;
    log.LogError("Invalid Zelvane object arg.");
    log.LeaveContext();
    return false;
}

void ClsBase::deleteSelf() {
    if (isIntact()) decRefCount();
}

// ---- Properties ----

bool ClsBase::_toString(XString& out) const {
    out.clear();
    return false;
}

bool ClsBase::get_VerboseLogging() const {
    if (!isIntact()) return false;
    CritSecExitor lock(this);
    return m_log.m_verboseLogging;
}

void ClsBase::put_VerboseLogging(bool verbose) {
    if (!isIntact()) return;
    CritSecExitor lock(this);
    m_log.m_verboseLogging = verbose;
}

bool ClsBase::get_AbortCurrent() const { return isIntact() && m_log.m_abortCurrent.load(std::memory_order_relaxed); }

void ClsBase::put_AbortCurrent(bool abort) {
    if (!isIntact()) return;
    m_log.m_abortCurrent.store(abort, std::memory_order_relaxed);
    if (abort) _zvThreadPool::stopTasksOf(*this);
}

int ClsBase::get_HeartbeatMs() const { return isIntact() ? static_cast<int>(m_heartbeatMs) : 0; }

void ClsBase::put_HeartbeatMs(int ms) {
    if (isIntact()) m_heartbeatMs = static_cast<unsigned int>(ms);
}

int ClsBase::get_PercentDoneScale() const { return isIntact() ? static_cast<int>(m_percentDoneScale) : 100; }

void ClsBase::put_PercentDoneScale(int scale) {
    if (!isIntact()) return;
    m_percentDoneScale = scale < 10 ? 100 : static_cast<unsigned int>(std::min(scale, 100000));
}

void ClsBase::get_Version(XString& out) const { out.setFromUtf8(zvVersion()); }

void ClsBase::get_UncommonOptions(XString& out) const {
    CritSecExitor lock(this);
    out.setFromUtf8(m_log.uncommonOptions());
}

void ClsBase::put_UncommonOptions(const XString& keywords) {
    CritSecExitor lock(this);
    m_log.setUncommonOptions(keywords.getUtf8());
    if (m_log.hasOption("SingleThreaded")) {
        ZelvaneCritSec::setSingleThreaded(true);
    } else if (m_log.hasOption("MultiThreaded")) {
        ZelvaneCritSec::setSingleThreaded(false);
    }
    if (m_log.hasOption("VerboseProgress")) ZvSettings::m_verboseProgress = true;
}

void ClsBase::get_DebugLogFilePath(XString& out) const {
    out.clear();
    if (!isIntact()) return;
    CritSecExitor lock(this);
    m_log.get_DebugLogFilePath(out);
}

void ClsBase::put_DebugLogFilePath(const XString& path) {
    if (!isIntact()) return;
    CritSecExitor lock(this);
    m_log.put_DebugLogFilePath(path);
}

void ClsBase::copyText(const XString& from, XString& to) const {
    CritSecExitor lock(this);
    to.copyFromX(from);
}

void ClsBase::noteProperty(const char* name, bool isWhole) {
    static constexpr char kSeveral[] = "several";  // nobody can set them all again
    const char *const first = m_lostProperty, *const second = m_alsoLost;
    const bool isFirst = first && strcmp(first, name) == 0, isSecond = second && strcmp(second, name) == 0;
    if (isWhole) {
        if (isFirst) m_lostProperty = second;
        if (isFirst || isSecond) m_alsoLost = nullptr;
    } else if (!first) {
        m_lostProperty = name;
    } else if (!isFirst && !isSecond) {
        m_alsoLost = second ? kSeveral : name;
    }
}

// ---- The log, as applications read it ----

void ClsBase::renderLog(Render render, XString& out) const {
    out.clear();
    if (!isIntact()) return;
    CritSecExitor lock(this);
    StringBuffer text;
    (m_log.*render)(text);
    if (useCrlf()) text.toCRLF();
    out.takeFromUtf8Sb(text);
}

void ClsBase::get_LastErrorText(XString& out) const { renderLog(&_zvLogger::getText, out); }
void ClsBase::get_LastErrorXml(XString& out) const { renderLog(&_zvLogger::getXml, out); }
void ClsBase::get_LastErrorHtml(XString& out) const { renderLog(&_zvLogger::getHtml, out); }

static thread_local ClsBase::CallLog* currentCallLog = nullptr;
std::atomic<int> ClsBase::CallLog::s_numLogs{0};

ClsBase::CallLog::CallLog(const ClsBase& object, XString& text)
    : m_object(object), m_text(text), m_outer(currentCallLog) {
    currentCallLog = this;
    s_numLogs.fetch_add(1, std::memory_order_relaxed);
}
ClsBase::CallLog::~CallLog() {
    currentCallLog = m_outer;
    s_numLogs.fetch_sub(1, std::memory_order_relaxed);
    if (m_text.isEmpty()) keep();  // the call has no context of its own
}

void ClsBase::CallLog::keepIfWatched(const ClsBase& object) {
    if (currentCallLog && &currentCallLog->m_object == &object) currentCallLog->keep();
}

// While another call runs on the object, the log is that one's, and it may take long.
void ClsBase::CallLog::keep() {
    if (!m_object.tryEnterCriticalSection()) return;
    m_object.get_LastErrorText(m_text);
    m_object.leaveCriticalSection();
}

ClsJsonObject* ClsBase::LastJsonData() {
    CritSecExitor lock(this);
    return m_log.cloneLastJsonData();
}

bool ClsBase::SaveLastError(const XString& path) const {
    if (!isIntact()) return false;
    CritSecExitor lock(this);
    StringBuffer trimmed(path.getUtf8());
    trimmed.trim2();
    return trimmed.getSize() != 0 && m_log.SaveXML(true, trimmed.getString());
}

// ---- The frame of every public call ----

void ClsBase::logSuccessFailure2(bool ok, LogBase& log) {
    if (ok)
        log.LogSuccess();
    else
        log.LogError("Failed.");
}

void ClsBase::injectStatus(const char* methodName, bool ok) {
    CritSecExitor lock(this);
    LogContextExitor context(*this, methodName);
    logSuccessFailure(ok);
}

void ClsBase::injectError(const char* methodName, const char* text) {
    CritSecExitor lock(this);
    LogContextExitor context(*this, methodName);
    m_log.LogError(text);
}

LogContextExitor::LogContextExitor(ClsBase& object, const char* methodName) : m_object(&object) {
    object.enterContextBase(methodName);
}

LogContextExitor::~LogContextExitor() {
    if (m_object)
        m_object->leaveContextBase();
    else if (m_log)
        m_log->LeaveContext();
}

void ClsBase::enterMethod(const char* methodName) {
    enterCriticalSection();
    enterContextBase(methodName);
}

void ClsBase::leaveMethod() {
    leaveContextBase();
    leaveCriticalSection();
}

void ClsBase::enterContextBase(const char* methodName) {
    if (ZvSettings::m_calledCleanupMemory) return enterAfterCleanup(methodName);
    enterContextBase2(methodName, m_log);
}

void ClsBase::enterAfterCleanup(const char* methodName) {
    enterContextBase2(methodName, m_log);
    m_log.LogError(
        "ERROR: ZvSettings::cleanupMemory was previously called.  No Zelvane objects should exist or be used after "
        "calling ZvSettings::cleanupMemory.");
}

void ClsBase::enterContextBase2(const char* methodName, _zvLogger& log) {
    PasswordRounds::beginCall();
    log.beginMethod(methodName, _zvLogger::kWholeHeader);
}

void ClsBase::logMethodHeader(int progLang, LogBase& log) {
    log.LogData("DllDate", zvBuildDate());
    logZelvaneVersion(log);
    logProgrammingLanguage2(progLang, log);
    log.LogData("VerboseLogging", log.m_verboseLogging ? "1" : "0");
}

void ClsBase::logZelvaneVersion(LogBase& log) { log.LogData("ZelvaneVersion", zvVersion()); }

// ---- _clsBaseHolder ----

_clsBaseHolder::~_clsBaseHolder() {
    if (m_object) m_object->deleteSelf();
    m_object = nullptr;
}

_clsBaseHolder* _clsBaseHolder::createNewObject() { return new (std::nothrow) _clsBaseHolder; }

void _clsBaseHolder::holdReference(ClsBase* object) {
    if (!object || object == m_object) return;
    object->incRefCount();
    setClsBasePtr(object);
}

void _clsBaseHolder::setClsBasePtr(ClsBase* object) {
    if (!object || object == m_object) return;
    ClsBase* previous = m_object;  // released last: it may hold the new one's only other reference
    m_object = object;
    if (previous) previous->deleteSelf();
}
