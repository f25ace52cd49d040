#include "core/progress/EventHistorian.h"

#include "core/base/CritSecExitor.h"
#include "core/progress/RaiseEvent.h"
#include "core/strings/StringPair.h"

// ---- EventHistory ----

void EventHistory::appendEvent(const char* name, const char* value) {
    StringPair* event = StringPair::createNewObject2(name, value);
    if (!event) return;
    CritSecExitor lock(this);
    if (!m_events.appendObject(event)) ZelvaneObject::deleteObject(event);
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
    raiseEvent(m_appEvent, [&](ProgressEvent& event) { event.pevPercentDone(percent, abort); });
}

void EventHistorian::pevAbortCheck(bool& abort) {
    if (!m_appEvent) abort = m_abort;
    raiseEvent(m_appEvent, [&](ProgressEvent& event) { event.pevAbortCheck(abort); });
}

void EventHistorian::pevProgressInfo(const char* name, const char* value) {
    if (m_keepEventLog) m_history.appendEvent(name, value);
    if (!name || !value) return;
    raiseEvent(m_appEvent, [&](ProgressEvent& event) { event.pevProgressInfo(name, value); });
}

void EventHistorian::pevTaskCompleted(ClsTask* task) {
    if (!task) return;
    raiseEvent(m_appEvent, [&](ProgressEvent& event) { event.pevTaskCompleted(task); });
}

void EventHistorian::pevTextData(const char* text) {
    if (!text) return;
    raiseEvent(m_appEvent, [&](ProgressEvent& event) { event.pevTextData(text); });
}

void EventHistorian::pevBinaryData(const unsigned char* data, unsigned int size) {
    if (!data) return;
    raiseEvent(m_appEvent, [&](ProgressEvent& event) { event.pevBinaryData(data, size); });
}

void EventHistorian::pevSendRate(int64_t byteCount, unsigned int bytesPerSec) {
    record("SendByteCount", byteCount);
    record("SendBytesPerSec", bytesPerSec);
    raiseEvent(m_appEvent, [&](ProgressEvent& event) { event.pevSendRate(byteCount, bytesPerSec); });
}

void EventHistorian::pevReceiveRate(int64_t byteCount, unsigned int bytesPerSec) {
    record("RecvByteCount", byteCount);
    record("RecvBytesPerSec", bytesPerSec);
    raiseEvent(m_appEvent, [&](ProgressEvent& event) { event.pevReceiveRate(byteCount, bytesPerSec); });
}

void EventHistorian::pevFtpBeginDownload(const char* remotePath, bool& skip) {
    raiseEvent(m_appEvent, [&](ProgressEvent& event) { event.pevFtpBeginDownload(remotePath, skip); });
}

void EventHistorian::pevFtpEndDownload(const char* remotePath, int64_t byteCount) {
    raiseEvent(m_appEvent, [&](ProgressEvent& event) { event.pevFtpEndDownload(remotePath, byteCount); });
}

void EventHistorian::pevFtpVerifyDownloadDir(const char* remotePath, bool& skip) {
    raiseEvent(m_appEvent, [&](ProgressEvent& event) { event.pevFtpVerifyDownloadDir(remotePath, skip); });
}

void EventHistorian::pevFtpBeginUpload(const char* localPath, bool& skip) {
    raiseEvent(m_appEvent, [&](ProgressEvent& event) { event.pevFtpBeginUpload(localPath, skip); });
}

void EventHistorian::pevFtpEndUpload(const char* localPath, int64_t byteCount) {
    raiseEvent(m_appEvent, [&](ProgressEvent& event) { event.pevFtpEndUpload(localPath, byteCount); });
}

void EventHistorian::pevFtpVerifyUploadDir(const char* localPath, bool& skip) {
    raiseEvent(m_appEvent, [&](ProgressEvent& event) { event.pevFtpVerifyUploadDir(localPath, skip); });
}

void EventHistorian::pevFtpVerifyDeleteDir(const char* remotePath, bool& skip) {
    raiseEvent(m_appEvent, [&](ProgressEvent& event) { event.pevFtpVerifyDeleteDir(remotePath, skip); });
}

void EventHistorian::pevFtpVerifyDeleteFile(const char* remotePath, bool& skip) {
    raiseEvent(m_appEvent, [&](ProgressEvent& event) { event.pevFtpVerifyDeleteFile(remotePath, skip); });
}

void EventHistorian::pevHttpChunked() {
    raiseEvent(m_appEvent, [&](ProgressEvent& event) { event.pevHttpChunked(); });
}

void EventHistorian::pevHttpBeginReceive() {
    raiseEvent(m_appEvent, [&](ProgressEvent& event) { event.pevHttpBeginReceive(); });
}

void EventHistorian::pevHttpEndReceive(bool success) {
    raiseEvent(m_appEvent, [&](ProgressEvent& event) { event.pevHttpEndReceive(success); });
}

void EventHistorian::pevHttpBeginSend() {
    raiseEvent(m_appEvent, [&](ProgressEvent& event) { event.pevHttpBeginSend(); });
}

void EventHistorian::pevHttpEndSend(bool success) {
    raiseEvent(m_appEvent, [&](ProgressEvent& event) { event.pevHttpEndSend(success); });
}

void EventHistorian::pevHttpRedirect(const char* oldUrl, const char* newUrl, bool& abort) {
    raiseEvent(m_appEvent, [&](ProgressEvent& event) { event.pevHttpRedirect(oldUrl, newUrl, abort); });
}

void EventHistorian::pevTarNextFile(const char* path, int64_t size, bool isDirectory, bool& skip) {
    raiseEvent(m_appEvent, [&](ProgressEvent& event) { event.pevTarNextFile(path, size, isDirectory, skip); });
}

void EventHistorian::pevEmailReceived(const char* subject, const char* fromAddr, const char* fromName,
                                      const char* returnPath, const char* date, const char* uidl, int size) {
    raiseEvent(m_appEvent, [&](ProgressEvent& event) {
        event.pevEmailReceived(subject, fromAddr, fromName, returnPath, date, uidl, size);
    });
}
