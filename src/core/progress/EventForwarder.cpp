#include "core/progress/EventForwarder.h"

#include "core/progress/RaiseEvent.h"

template <class Raise>
void EventForwarder::pass(bool* answer, Raise raise) {
    ProgressEvent* to = m_appEvent ? m_appEvent : beginEvent(answer);
    if (!to) return;
    raiseEvent(to, raise);
    if (!m_appEvent) endEvent();
}

void EventForwarder::pevPercentDone(int percent, bool& abort) {
    pass(&abort, [&](auto& to) { to.pevPercentDone(percent, abort); });
}
void EventForwarder::pevAbortCheck(bool& abort) {
    pass(&abort, [&](auto& to) { to.pevAbortCheck(abort); });
}
void EventForwarder::pevProgressInfo(const char* name, const char* value) {
    pass(nullptr, [&](auto& to) { to.pevProgressInfo(name, value); });
}
void EventForwarder::pevTaskCompleted(ClsTask* task) {
    pass(nullptr, [&](auto& to) { to.pevTaskCompleted(task); });
}
void EventForwarder::pevTextData(const char* text) {
    pass(nullptr, [&](auto& to) { to.pevTextData(text); });
}
void EventForwarder::pevBinaryData(const unsigned char* data, unsigned int size) {
    pass(nullptr, [&](auto& to) { to.pevBinaryData(data, size); });
}
void EventForwarder::pevSendRate(int64_t byteCount, unsigned int bytesPerSec) {
    pass(nullptr, [&](auto& to) { to.pevSendRate(byteCount, bytesPerSec); });
}
void EventForwarder::pevReceiveRate(int64_t byteCount, unsigned int bytesPerSec) {
    pass(nullptr, [&](auto& to) { to.pevReceiveRate(byteCount, bytesPerSec); });
}
void EventForwarder::pevFtpBeginDownload(const char* remotePath, bool& skip) {
    pass(&skip, [&](auto& to) { to.pevFtpBeginDownload(remotePath, skip); });
}
void EventForwarder::pevFtpEndDownload(const char* remotePath, int64_t byteCount) {
    pass(nullptr, [&](auto& to) { to.pevFtpEndDownload(remotePath, byteCount); });
}
void EventForwarder::pevFtpVerifyDownloadDir(const char* remotePath, bool& skip) {
    pass(&skip, [&](auto& to) { to.pevFtpVerifyDownloadDir(remotePath, skip); });
}
void EventForwarder::pevFtpBeginUpload(const char* localPath, bool& skip) {
    pass(&skip, [&](auto& to) { to.pevFtpBeginUpload(localPath, skip); });
}
void EventForwarder::pevFtpEndUpload(const char* localPath, int64_t byteCount) {
    pass(nullptr, [&](auto& to) { to.pevFtpEndUpload(localPath, byteCount); });
}
void EventForwarder::pevFtpVerifyUploadDir(const char* localPath, bool& skip) {
    pass(&skip, [&](auto& to) { to.pevFtpVerifyUploadDir(localPath, skip); });
}
void EventForwarder::pevFtpVerifyDeleteDir(const char* remotePath, bool& skip) {
    pass(&skip, [&](auto& to) { to.pevFtpVerifyDeleteDir(remotePath, skip); });
}
void EventForwarder::pevFtpVerifyDeleteFile(const char* remotePath, bool& skip) {
    pass(&skip, [&](auto& to) { to.pevFtpVerifyDeleteFile(remotePath, skip); });
}
void EventForwarder::pevHttpChunked() {
    pass(nullptr, [&](auto& to) { to.pevHttpChunked(); });
}
void EventForwarder::pevHttpBeginReceive() {
    pass(nullptr, [&](auto& to) { to.pevHttpBeginReceive(); });
}
void EventForwarder::pevHttpEndReceive(bool success) {
    pass(nullptr, [&](auto& to) { to.pevHttpEndReceive(success); });
}
void EventForwarder::pevHttpBeginSend() {
    pass(nullptr, [&](auto& to) { to.pevHttpBeginSend(); });
}
void EventForwarder::pevHttpEndSend(bool success) {
    pass(nullptr, [&](auto& to) { to.pevHttpEndSend(success); });
}
void EventForwarder::pevHttpRedirect(const char* oldUrl, const char* newUrl, bool& abort) {
    pass(&abort, [&](auto& to) { to.pevHttpRedirect(oldUrl, newUrl, abort); });
}
void EventForwarder::pevTarNextFile(const char* path, int64_t size, bool isDirectory, bool& skip) {
    pass(&skip, [&](auto& to) { to.pevTarNextFile(path, size, isDirectory, skip); });
}
void EventForwarder::pevEmailReceived(const char* subject, const char* fromAddr, const char* fromName,
                                      const char* returnPath, const char* date, const char* uidl, int size) {
    pass(nullptr, [&](auto& to) { to.pevEmailReceived(subject, fromAddr, fromName, returnPath, date, uidl, size); });
}
void EventForwarder::pevZipToBeAdded(const char* path, int64_t size, bool& exclude) {
    pass(&exclude, [&](auto& to) { to.pevZipToBeAdded(path, size, exclude); });
}
void EventForwarder::pevZipDirToBeAdded(const char* path, bool& exclude) {
    pass(&exclude, [&](auto& to) { to.pevZipDirToBeAdded(path, exclude); });
}
void EventForwarder::pevZipFileAdded(const char* path, int64_t size, bool& abort) {
    pass(&abort, [&](auto& to) { to.pevZipFileAdded(path, size, abort); });
}
void EventForwarder::pevToBeZipped(const char* path, int64_t size, bool& exclude) {
    pass(&exclude, [&](auto& to) { to.pevToBeZipped(path, size, exclude); });
}
void EventForwarder::pevFileZipped(const char* path, int64_t size, int64_t compressedSize, bool& abort) {
    pass(&abort, [&](auto& to) { to.pevFileZipped(path, size, compressedSize, abort); });
}
void EventForwarder::pevToBeUnzipped(const char* path, int64_t compressedSize, int64_t size, bool isDirectory,
                                     bool& exclude) {
    pass(&exclude, [&](auto& to) { to.pevToBeUnzipped(path, compressedSize, size, isDirectory, exclude); });
}
void EventForwarder::pevSkippedForUnzip(const char* path, int64_t compressedSize, int64_t size, bool isDirectory) {
    pass(nullptr, [&](auto& to) { to.pevSkippedForUnzip(path, compressedSize, size, isDirectory); });
}
void EventForwarder::pevFileUnzipped(const char* path, int64_t compressedSize, int64_t size, bool isDirectory,
                                     bool& abort) {
    pass(&abort, [&](auto& to) { to.pevFileUnzipped(path, compressedSize, size, isDirectory, abort); });
}
void EventForwarder::pevZipAddFilesBegin() {
    pass(nullptr, [&](auto& to) { to.pevZipAddFilesBegin(); });
}
void EventForwarder::pevZipAddFilesEnd() {
    pass(nullptr, [&](auto& to) { to.pevZipAddFilesEnd(); });
}
void EventForwarder::pevWriteZipBegin() {
    pass(nullptr, [&](auto& to) { to.pevWriteZipBegin(); });
}
void EventForwarder::pevWriteZipEnd() {
    pass(nullptr, [&](auto& to) { to.pevWriteZipEnd(); });
}
void EventForwarder::pevUnzipBegin() {
    pass(nullptr, [&](auto& to) { to.pevUnzipBegin(); });
}
void EventForwarder::pevUnzipEnd() {
    pass(nullptr, [&](auto& to) { to.pevUnzipEnd(); });
}
