#include "core/progress/AsyncProgressEvent.h"

#include "core/base/CritSecExitor.h"
#include "core/containers/ExtPtrArray.h"
#include "core/progress/RaiseEvent.h"
#include "core/strings/StringPair.h"
#include "core/strings/XString.h"
#include "objects/ClsTask.h"

AsyncProgressEvent::AsyncProgressEvent() { m_isAsync = true; }

AsyncProgressEvent::~AsyncProgressEvent() {
    CritSecExitor lock(this);
    ZelvaneObject::deleteObject(m_appEvent);
    ZelvaneObject::deleteObject(m_progressInfo);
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
    return m_progressInfo ? m_progressInfo->getSize() : 0;
}

bool AsyncProgressEvent::getPiText(int index, bool value, XString& out) const {
    out.clear();
    CritSecExitor lock(this);
    auto* pair = m_progressInfo ? static_cast<StringPair*>(m_progressInfo->elementAt(index)) : nullptr;
    return pair && out.appendUtf8(value ? pair->getValue() : pair->getKey());
}

bool AsyncProgressEvent::getPiEventName(int index, XString& out) const { return getPiText(index, false, out); }
bool AsyncProgressEvent::getPiEventValue(int index, XString& out) const { return getPiText(index, true, out); }

bool AsyncProgressEvent::removePiEvent(int index) {
    CritSecExitor lock(this);
    if (m_progressInfo) ZelvaneObject::deleteObject(m_progressInfo->removeAt(index));
    return true;
}

void AsyncProgressEvent::clearPiEvents() {
    CritSecExitor lock(this);
    if (m_progressInfo) m_progressInfo->removeAllObjects();
}

// ---- Events ----

void AsyncProgressEvent::pevPercentDone(int percent, bool& abort) {
    m_percentDone = percent;
    bool appAborts = false;
    raiseEvent(m_appEvent, [&](ProgressEvent& event) { event.pevPercentDone(percent, appAborts); });
    abort = m_abortRequested || appAborts;
}

void AsyncProgressEvent::pevAbortCheck(bool& abort) {
    bool appAborts = false;
    raiseEvent(m_appEvent, [&](ProgressEvent& event) { event.pevAbortCheck(appAborts); });
    abort = m_abortRequested || appAborts;
}

void AsyncProgressEvent::pevProgressInfo(const char* name, const char* value) {
    if (m_keepProgressLog) {
        CritSecExitor lock(this);
        if (!m_progressInfo) {
            m_progressInfo = ExtPtrArray::createNewObject();
            if (m_progressInfo) m_progressInfo->m_ownsObjects = true;
        }
        StringPair* pair = m_progressInfo ? StringPair::createNewObject2(name, value) : nullptr;
        if (pair && !m_progressInfo->appendObject(pair)) ZelvaneObject::deleteObject(pair);
    }
    raiseEvent(m_appEvent, [&](ProgressEvent& event) { event.pevProgressInfo(name, value); });
}

void AsyncProgressEvent::pevTaskCompleted(ClsTask* task) {
    if (!task || !task->checkObjectValidity()) return;
    raiseEvent(m_appEvent, [&](ProgressEvent& event) { event.pevTaskCompleted(task); });
}

void AsyncProgressEvent::pevTextData(const char* text) {
    raiseEvent(m_appEvent, [&](ProgressEvent& event) { event.pevTextData(text); });
}

void AsyncProgressEvent::pevBinaryData(const unsigned char* data, unsigned int size) {
    raiseEvent(m_appEvent, [&](ProgressEvent& event) { event.pevBinaryData(data, size); });
}

void AsyncProgressEvent::pevSendRate(int64_t byteCount, unsigned int bytesPerSec) {
    raiseEvent(m_appEvent, [&](ProgressEvent& event) { event.pevSendRate(byteCount, bytesPerSec); });
}

void AsyncProgressEvent::pevReceiveRate(int64_t byteCount, unsigned int bytesPerSec) {
    raiseEvent(m_appEvent, [&](ProgressEvent& event) { event.pevReceiveRate(byteCount, bytesPerSec); });
}

void AsyncProgressEvent::pevFtpBeginDownload(const char* remotePath, bool& skip) {
    raiseEvent(m_appEvent, [&](ProgressEvent& event) { event.pevFtpBeginDownload(remotePath, skip); });
}

void AsyncProgressEvent::pevFtpEndDownload(const char* remotePath, int64_t byteCount) {
    raiseEvent(m_appEvent, [&](ProgressEvent& event) { event.pevFtpEndDownload(remotePath, byteCount); });
}

void AsyncProgressEvent::pevFtpVerifyDownloadDir(const char* remotePath, bool& skip) {
    raiseEvent(m_appEvent, [&](ProgressEvent& event) { event.pevFtpVerifyDownloadDir(remotePath, skip); });
}

void AsyncProgressEvent::pevFtpBeginUpload(const char* localPath, bool& skip) {
    raiseEvent(m_appEvent, [&](ProgressEvent& event) { event.pevFtpBeginUpload(localPath, skip); });
}

void AsyncProgressEvent::pevFtpEndUpload(const char* localPath, int64_t byteCount) {
    raiseEvent(m_appEvent, [&](ProgressEvent& event) { event.pevFtpEndUpload(localPath, byteCount); });
}

void AsyncProgressEvent::pevFtpVerifyUploadDir(const char* localPath, bool& skip) {
    raiseEvent(m_appEvent, [&](ProgressEvent& event) { event.pevFtpVerifyUploadDir(localPath, skip); });
}

void AsyncProgressEvent::pevFtpVerifyDeleteDir(const char* remotePath, bool& skip) {
    raiseEvent(m_appEvent, [&](ProgressEvent& event) { event.pevFtpVerifyDeleteDir(remotePath, skip); });
}

void AsyncProgressEvent::pevFtpVerifyDeleteFile(const char* remotePath, bool& skip) {
    raiseEvent(m_appEvent, [&](ProgressEvent& event) { event.pevFtpVerifyDeleteFile(remotePath, skip); });
}

void AsyncProgressEvent::pevHttpChunked() {
    raiseEvent(m_appEvent, [&](ProgressEvent& event) { event.pevHttpChunked(); });
}

void AsyncProgressEvent::pevHttpBeginReceive() {
    raiseEvent(m_appEvent, [&](ProgressEvent& event) { event.pevHttpBeginReceive(); });
}

void AsyncProgressEvent::pevHttpEndReceive(bool success) {
    raiseEvent(m_appEvent, [&](ProgressEvent& event) { event.pevHttpEndReceive(success); });
}

void AsyncProgressEvent::pevHttpBeginSend() {
    raiseEvent(m_appEvent, [&](ProgressEvent& event) { event.pevHttpBeginSend(); });
}

void AsyncProgressEvent::pevHttpEndSend(bool success) {
    raiseEvent(m_appEvent, [&](ProgressEvent& event) { event.pevHttpEndSend(success); });
}

void AsyncProgressEvent::pevHttpRedirect(const char* oldUrl, const char* newUrl, bool& abort) {
    raiseEvent(m_appEvent, [&](ProgressEvent& event) { event.pevHttpRedirect(oldUrl, newUrl, abort); });
}

void AsyncProgressEvent::pevTarNextFile(const char* path, int64_t size, bool isDirectory, bool& skip) {
    raiseEvent(m_appEvent, [&](ProgressEvent& event) { event.pevTarNextFile(path, size, isDirectory, skip); });
}

void AsyncProgressEvent::pevEmailReceived(const char* subject, const char* fromAddr, const char* fromName,
                                          const char* returnPath, const char* date, const char* uidl, int size) {
    raiseEvent(m_appEvent, [&](ProgressEvent& event) {
        event.pevEmailReceived(subject, fromAddr, fromName, returnPath, date, uidl, size);
    });
}

void AsyncProgressEvent::pevZipToBeAdded(const char* path, int64_t size, bool& exclude) {
    raiseEvent(m_appEvent, [&](ProgressEvent& event) { event.pevZipToBeAdded(path, size, exclude); });
}

void AsyncProgressEvent::pevZipDirToBeAdded(const char* path, bool& exclude) {
    raiseEvent(m_appEvent, [&](ProgressEvent& event) { event.pevZipDirToBeAdded(path, exclude); });
}

void AsyncProgressEvent::pevZipFileAdded(const char* path, int64_t size, bool& abort) {
    raiseEvent(m_appEvent, [&](ProgressEvent& event) { event.pevZipFileAdded(path, size, abort); });
}

void AsyncProgressEvent::pevToBeZipped(const char* path, int64_t size, bool& exclude) {
    raiseEvent(m_appEvent, [&](ProgressEvent& event) { event.pevToBeZipped(path, size, exclude); });
}

void AsyncProgressEvent::pevFileZipped(const char* path, int64_t size, int64_t compressedSize, bool& abort) {
    raiseEvent(m_appEvent, [&](ProgressEvent& event) { event.pevFileZipped(path, size, compressedSize, abort); });
}

void AsyncProgressEvent::pevToBeUnzipped(const char* path, int64_t compressedSize, int64_t size, bool isDirectory,
                                         bool& exclude) {
    raiseEvent(m_appEvent,
               [&](ProgressEvent& event) { event.pevToBeUnzipped(path, compressedSize, size, isDirectory, exclude); });
}

void AsyncProgressEvent::pevSkippedForUnzip(const char* path, int64_t compressedSize, int64_t size, bool isDirectory) {
    raiseEvent(m_appEvent,
               [&](ProgressEvent& event) { event.pevSkippedForUnzip(path, compressedSize, size, isDirectory); });
}

void AsyncProgressEvent::pevFileUnzipped(const char* path, int64_t compressedSize, int64_t size, bool isDirectory,
                                         bool& abort) {
    raiseEvent(m_appEvent,
               [&](ProgressEvent& event) { event.pevFileUnzipped(path, compressedSize, size, isDirectory, abort); });
}

void AsyncProgressEvent::pevZipAddFilesBegin() {
    raiseEvent(m_appEvent, [&](ProgressEvent& event) { event.pevZipAddFilesBegin(); });
}

void AsyncProgressEvent::pevZipAddFilesEnd() {
    raiseEvent(m_appEvent, [&](ProgressEvent& event) { event.pevZipAddFilesEnd(); });
}

void AsyncProgressEvent::pevWriteZipBegin() {
    raiseEvent(m_appEvent, [&](ProgressEvent& event) { event.pevWriteZipBegin(); });
}

void AsyncProgressEvent::pevWriteZipEnd() {
    raiseEvent(m_appEvent, [&](ProgressEvent& event) { event.pevWriteZipEnd(); });
}

void AsyncProgressEvent::pevUnzipBegin() {
    raiseEvent(m_appEvent, [&](ProgressEvent& event) { event.pevUnzipBegin(); });
}

void AsyncProgressEvent::pevUnzipEnd() {
    raiseEvent(m_appEvent, [&](ProgressEvent& event) { event.pevUnzipEnd(); });
}
