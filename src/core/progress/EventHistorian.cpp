#include "core/progress/EventHistorian.h"

#include "core/strings/StringBuffer.h"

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
