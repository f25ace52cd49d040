#include "core/progress/AsyncProgressEvent.h"

#include "objects/task/ClsTask.h"

AsyncProgressEvent::AsyncProgressEvent() { m_isAsync = true; }

AsyncProgressEvent::~AsyncProgressEvent() { ZelvaneObject::deleteObject(m_appEvent); }

bool AsyncProgressEvent::setAppProgressEvent(ProgressEvent* event) {
    if (event == m_appEvent) return true;
    ZelvaneObject::deleteObject(m_appEvent);
    m_appEvent = event;
    return true;
}

bool AsyncProgressEvent::getPiEventName(int index, XString& out) const {
    out.clear();
    return m_progressInfo.getEventName(index, out.getUtf8Sb_rw());
}
bool AsyncProgressEvent::getPiEventValue(int index, XString& out) const {
    out.clear();
    return m_progressInfo.getEventValue(index, out.getUtf8Sb_rw());
}
bool AsyncProgressEvent::removePiEvent(int index) {
    m_progressInfo.removeEvent(index);
    return true;
}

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
    if (m_keepProgressLog) m_progressInfo.appendEvent(name, value);
    EventForwarder::pevProgressInfo(name, value);
}

void AsyncProgressEvent::pevTaskCompleted(ClsTask* task) {
    if (!task || !task->checkObjectValidity()) return;
    EventForwarder::pevTaskCompleted(task);
}
