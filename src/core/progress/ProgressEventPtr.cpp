#include "core/progress/ProgressEventPtr.h"

#include <new>

#include "core/base/_zvWeakPtr.h"

namespace {

// Keeps the cell locked, and so the target alive, while an event is handled; also when the handler throws.
class Target {
  public:
    explicit Target(_zvWeakPtr* cell) : m_cell(cell), m_event(cell ? cell->lockPointer() : nullptr) {}
    ~Target() {
        if (m_event) m_cell->unlockPointer();
    }
    ProgressEvent* event() const { return static_cast<ProgressEvent*>(m_event); }

  private:
    _zvWeakPtr* m_cell;
    void* m_event;
};

}  // namespace

ProgressEventPtr::ProgressEventPtr(_zvWeakPtr* target) : m_target(target) {
    if (m_target) m_target->incRefCount();
}

ProgressEventPtr::~ProgressEventPtr() {
    if (m_target) m_target->decRefCount();
}

ProgressEventPtr* ProgressEventPtr::createNewObject(_zvWeakPtr* target) {
    return new (std::nothrow) ProgressEventPtr(target);
}

void ProgressEventPtr::pevPercentDone(int percent, bool& abort) {
    abort = false;
    if (ProgressEvent* event = Target(m_target).event()) event->pevPercentDone(percent, abort);
}

void ProgressEventPtr::pevAbortCheck(bool& abort) {
    abort = false;
    if (ProgressEvent* event = Target(m_target).event()) event->pevAbortCheck(abort);
}

void ProgressEventPtr::pevProgressInfo(const char* name, const char* value) {
    if (ProgressEvent* event = Target(m_target).event()) event->pevProgressInfo(name, value);
}

void ProgressEventPtr::pevTaskCompleted(ClsTask* task) {
    if (ProgressEvent* event = Target(m_target).event()) event->pevTaskCompleted(task);
}

void ProgressEventPtr::pevTextData(const char* text) {
    if (ProgressEvent* event = Target(m_target).event()) event->pevTextData(text);
}

void ProgressEventPtr::pevBinaryData(const unsigned char* data, unsigned int size) {
    if (ProgressEvent* event = Target(m_target).event()) event->pevBinaryData(data, size);
}

void ProgressEventPtr::pevSendRate(int64_t byteCount, unsigned int bytesPerSec) {
    if (ProgressEvent* event = Target(m_target).event()) event->pevSendRate(byteCount, bytesPerSec);
}

void ProgressEventPtr::pevReceiveRate(int64_t byteCount, unsigned int bytesPerSec) {
    if (ProgressEvent* event = Target(m_target).event()) event->pevReceiveRate(byteCount, bytesPerSec);
}

void ProgressEventPtr::pevFtpBeginDownload(const char* remotePath, bool& skip) {
    skip = false;
    if (ProgressEvent* event = Target(m_target).event()) event->pevFtpBeginDownload(remotePath, skip);
}

void ProgressEventPtr::pevFtpEndDownload(const char* remotePath, int64_t byteCount) {
    if (ProgressEvent* event = Target(m_target).event()) event->pevFtpEndDownload(remotePath, byteCount);
}

void ProgressEventPtr::pevFtpVerifyDownloadDir(const char* remotePath, bool& skip) {
    skip = false;
    if (ProgressEvent* event = Target(m_target).event()) event->pevFtpVerifyDownloadDir(remotePath, skip);
}

void ProgressEventPtr::pevFtpBeginUpload(const char* localPath, bool& skip) {
    skip = false;
    if (ProgressEvent* event = Target(m_target).event()) event->pevFtpBeginUpload(localPath, skip);
}

void ProgressEventPtr::pevFtpEndUpload(const char* localPath, int64_t byteCount) {
    if (ProgressEvent* event = Target(m_target).event()) event->pevFtpEndUpload(localPath, byteCount);
}

void ProgressEventPtr::pevFtpVerifyUploadDir(const char* localPath, bool& skip) {
    skip = false;
    if (ProgressEvent* event = Target(m_target).event()) event->pevFtpVerifyUploadDir(localPath, skip);
}

void ProgressEventPtr::pevFtpVerifyDeleteDir(const char* remotePath, bool& skip) {
    skip = false;
    if (ProgressEvent* event = Target(m_target).event()) event->pevFtpVerifyDeleteDir(remotePath, skip);
}

void ProgressEventPtr::pevFtpVerifyDeleteFile(const char* remotePath, bool& skip) {
    skip = false;
    if (ProgressEvent* event = Target(m_target).event()) event->pevFtpVerifyDeleteFile(remotePath, skip);
}

void ProgressEventPtr::pevHttpChunked() {
    if (ProgressEvent* event = Target(m_target).event()) event->pevHttpChunked();
}

void ProgressEventPtr::pevHttpBeginReceive() {
    if (ProgressEvent* event = Target(m_target).event()) event->pevHttpBeginReceive();
}

void ProgressEventPtr::pevHttpEndReceive(bool success) {
    if (ProgressEvent* event = Target(m_target).event()) event->pevHttpEndReceive(success);
}

void ProgressEventPtr::pevHttpBeginSend() {
    if (ProgressEvent* event = Target(m_target).event()) event->pevHttpBeginSend();
}

void ProgressEventPtr::pevHttpEndSend(bool success) {
    if (ProgressEvent* event = Target(m_target).event()) event->pevHttpEndSend(success);
}

void ProgressEventPtr::pevHttpRedirect(const char* oldUrl, const char* newUrl, bool& abort) {
    abort = false;
    if (ProgressEvent* event = Target(m_target).event()) event->pevHttpRedirect(oldUrl, newUrl, abort);
}

void ProgressEventPtr::pevTarNextFile(const char* path, int64_t size, bool isDirectory, bool& skip) {
    skip = false;
    if (ProgressEvent* event = Target(m_target).event()) event->pevTarNextFile(path, size, isDirectory, skip);
}

void ProgressEventPtr::pevEmailReceived(const char* subject, const char* fromAddr, const char* fromName,
                                        const char* returnPath, const char* date, const char* uidl, int size) {
    if (ProgressEvent* event = Target(m_target).event())
        event->pevEmailReceived(subject, fromAddr, fromName, returnPath, date, uidl, size);
}

void ProgressEventPtr::pevZipToBeAdded(const char* path, int64_t size, bool& exclude) {
    exclude = false;
    if (ProgressEvent* event = Target(m_target).event()) event->pevZipToBeAdded(path, size, exclude);
}

void ProgressEventPtr::pevZipDirToBeAdded(const char* path, bool& exclude) {
    exclude = false;
    if (ProgressEvent* event = Target(m_target).event()) event->pevZipDirToBeAdded(path, exclude);
}

void ProgressEventPtr::pevZipFileAdded(const char* path, int64_t size, bool& abort) {
    abort = false;
    if (ProgressEvent* event = Target(m_target).event()) event->pevZipFileAdded(path, size, abort);
}

void ProgressEventPtr::pevToBeZipped(const char* path, int64_t size, bool& exclude) {
    exclude = false;
    if (ProgressEvent* event = Target(m_target).event()) event->pevToBeZipped(path, size, exclude);
}

void ProgressEventPtr::pevFileZipped(const char* path, int64_t size, int64_t compressedSize, bool& abort) {
    abort = false;
    if (ProgressEvent* event = Target(m_target).event()) event->pevFileZipped(path, size, compressedSize, abort);
}

void ProgressEventPtr::pevToBeUnzipped(const char* path, int64_t compressedSize, int64_t size, bool isDirectory,
                                       bool& exclude) {
    exclude = false;
    if (ProgressEvent* event = Target(m_target).event())
        event->pevToBeUnzipped(path, compressedSize, size, isDirectory, exclude);
}

void ProgressEventPtr::pevSkippedForUnzip(const char* path, int64_t compressedSize, int64_t size, bool isDirectory) {
    if (ProgressEvent* event = Target(m_target).event())
        event->pevSkippedForUnzip(path, compressedSize, size, isDirectory);
}

void ProgressEventPtr::pevFileUnzipped(const char* path, int64_t compressedSize, int64_t size, bool isDirectory,
                                       bool& abort) {
    abort = false;
    if (ProgressEvent* event = Target(m_target).event())
        event->pevFileUnzipped(path, compressedSize, size, isDirectory, abort);
}

void ProgressEventPtr::pevZipAddFilesBegin() {
    if (ProgressEvent* event = Target(m_target).event()) event->pevZipAddFilesBegin();
}

void ProgressEventPtr::pevZipAddFilesEnd() {
    if (ProgressEvent* event = Target(m_target).event()) event->pevZipAddFilesEnd();
}

void ProgressEventPtr::pevWriteZipBegin() {
    if (ProgressEvent* event = Target(m_target).event()) event->pevWriteZipBegin();
}

void ProgressEventPtr::pevWriteZipEnd() {
    if (ProgressEvent* event = Target(m_target).event()) event->pevWriteZipEnd();
}

void ProgressEventPtr::pevUnzipBegin() {
    if (ProgressEvent* event = Target(m_target).event()) event->pevUnzipBegin();
}

void ProgressEventPtr::pevUnzipEnd() {
    if (ProgressEvent* event = Target(m_target).event()) event->pevUnzipEnd();
}
