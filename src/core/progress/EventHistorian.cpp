#include "core/progress/EventHistorian.h"

#include "core/base/CritSecExitor.h"
#include "core/strings/StringPair.h"

// ---- EventHistory ----

void EventHistory::appendEvent(const char* name, const char* value) {
    CritSecExitor lock(this);
    m_events.appendStringPair(name, value);
}

int EventHistory::numEvents() const {
    CritSecExitor lock(this);
    return m_events.getSize();
}

void EventHistory::getEventName(int index, StringBuffer& out) const {
    out.weakClear();
    CritSecExitor lock(this);
    if (auto* event = static_cast<StringPair*>(m_events.elementAt(index))) out.append(event->getKey());
}

void EventHistory::getEventValue(int index, StringBuffer& out) const {
    out.weakClear();
    CritSecExitor lock(this);
    if (auto* event = static_cast<StringPair*>(m_events.elementAt(index))) out.append(event->getValue());
}

void EventHistory::clearEvents() {
    CritSecExitor lock(this);
    m_events.removeAllObjects();
}

// ---- EventHistorian ----

void EventHistorian::record(const char* name, int64_t value) {
    if (!m_keepEventLog) return;
    StringBuffer digits;
    digits.appendInt64(value);
    m_history.appendEvent(name, digits.getString());
}

void EventHistorian::pevPercentDone(int percent, bool& abort) {
    m_percentDone = percent;
    record("PercentDone", percent);
    if (!m_appEvent) abort = m_abort;
    EventForwarder::pevPercentDone(percent, abort);
}

void EventHistorian::pevAbortCheck(bool& abort) {
    if (!m_appEvent) abort = m_abort;
    EventForwarder::pevAbortCheck(abort);
}

void EventHistorian::pevProgressInfo(const char* name, const char* value) {
    if (m_keepEventLog) m_history.appendEvent(name, value);
    if (!name || !value) return;
    EventForwarder::pevProgressInfo(name, value);
}

void EventHistorian::pevTaskCompleted(ClsTask* task) {
    if (!task) return;
    EventForwarder::pevTaskCompleted(task);
}

void EventHistorian::pevTextData(const char* text) {
    if (!text) return;
    EventForwarder::pevTextData(text);
}

void EventHistorian::pevBinaryData(const unsigned char* data, unsigned int size) {
    if (!data) return;
    EventForwarder::pevBinaryData(data, size);
}

void EventHistorian::pevSendRate(int64_t byteCount, unsigned int bytesPerSec) {
    record("SendByteCount", byteCount);
    record("SendBytesPerSec", bytesPerSec);
    EventForwarder::pevSendRate(byteCount, bytesPerSec);
}

void EventHistorian::pevReceiveRate(int64_t byteCount, unsigned int bytesPerSec) {
    record("RecvByteCount", byteCount);
    record("RecvBytesPerSec", bytesPerSec);
    EventForwarder::pevReceiveRate(byteCount, bytesPerSec);
}
