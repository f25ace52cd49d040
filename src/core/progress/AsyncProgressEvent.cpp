#include "core/progress/AsyncProgressEvent.h"

#include "core/base/CritSecExitor.h"
#include "core/strings/StringPair.h"
#include "core/strings/XString.h"
#include "objects/task/ClsTask.h"

AsyncProgressEvent::AsyncProgressEvent() {
    m_isAsync = true;
    m_progressInfo.m_ownsObjects = true;
}

AsyncProgressEvent::~AsyncProgressEvent() {
    CritSecExitor lock(this);
    ZelvaneObject::deleteObject(m_appEvent);
    m_progressInfo.removeAllObjects();
}

bool AsyncProgressEvent::setAppProgressEvent(ProgressEvent* event) {
    if (event == m_appEvent) return true;
    ZelvaneObject::deleteObject(m_appEvent);
    m_appEvent = event;
    return true;
}

// ---- Recorded progress infos ----

int AsyncProgressEvent::getNumPiEvents() const {
    CritSecExitor lock(this);
    return m_progressInfo.getSize();
}

bool AsyncProgressEvent::getPiText(int index, bool value, XString& out) const {
    out.clear();
    CritSecExitor lock(this);
    auto* pair = static_cast<StringPair*>(m_progressInfo.elementAt(index));
    return pair && out.appendUtf8(value ? pair->getValue() : pair->getKey());
}

bool AsyncProgressEvent::getPiEventName(int index, XString& out) const { return getPiText(index, false, out); }
bool AsyncProgressEvent::getPiEventValue(int index, XString& out) const { return getPiText(index, true, out); }

bool AsyncProgressEvent::removePiEvent(int index) {
    CritSecExitor lock(this);
    ZelvaneObject::deleteObject(m_progressInfo.removeAt(index));
    return true;
}

void AsyncProgressEvent::clearPiEvents() {
    CritSecExitor lock(this);
    m_progressInfo.removeAllObjects();
}

// ---- Events ----

void AsyncProgressEvent::pevPercentDone(int percent, bool& abort) {
    m_percentDone = percent;
    bool appAborts = false;
    EventForwarder::pevPercentDone(percent, appAborts);
    abort = m_abortRequested || appAborts;
}

void AsyncProgressEvent::pevAbortCheck(bool& abort) {
    bool appAborts = false;
    EventForwarder::pevAbortCheck(appAborts);
    abort = m_abortRequested || appAborts;
}

void AsyncProgressEvent::pevProgressInfo(const char* name, const char* value) {
    if (m_keepProgressLog) {
        CritSecExitor lock(this);
        m_progressInfo.appendStringPair(name, value);
    }
    EventForwarder::pevProgressInfo(name, value);
}

void AsyncProgressEvent::pevTaskCompleted(ClsTask* task) {
    if (!task || !task->checkObjectValidity()) return;
    EventForwarder::pevTaskCompleted(task);
}
