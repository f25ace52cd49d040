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
    Target(const Target&) = delete;
    Target& operator=(const Target&) = delete;

    explicit operator bool() const { return m_event; }
    ProgressEvent* operator->() const { return static_cast<ProgressEvent*>(m_event); }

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
    if (Target target{m_target}) target->pevPercentDone(percent, abort);
}

void ProgressEventPtr::pevAbortCheck(bool& abort) {
    abort = false;
    if (Target target{m_target}) target->pevAbortCheck(abort);
}

void ProgressEventPtr::pevProgressInfo(const char* name, const char* value) {
    if (Target target{m_target}) target->pevProgressInfo(name, value);
}

void ProgressEventPtr::pevTaskCompleted(ClsTask* task) {
    if (Target target{m_target}) target->pevTaskCompleted(task);
}

void ProgressEventPtr::pevTextData(const char* text) {
    if (Target target{m_target}) target->pevTextData(text);
}

void ProgressEventPtr::pevBinaryData(const unsigned char* data, unsigned int size) {
    if (Target target{m_target}) target->pevBinaryData(data, size);
}

void ProgressEventPtr::pevSendRate(int64_t byteCount, unsigned int bytesPerSec) {
    if (Target target{m_target}) target->pevSendRate(byteCount, bytesPerSec);
}

void ProgressEventPtr::pevReceiveRate(int64_t byteCount, unsigned int bytesPerSec) {
    if (Target target{m_target}) target->pevReceiveRate(byteCount, bytesPerSec);
}

void ProgressEventPtr::pevFtpBeginDownload(const char* remotePath, bool& skip) {
    skip = false;
    if (Target target{m_target}) target->pevFtpBeginDownload(remotePath, skip);
}

void ProgressEventPtr::pevFtpEndDownload(const char* remotePath, int64_t byteCount) {
    if (Target target{m_target}) target->pevFtpEndDownload(remotePath, byteCount);
}

void ProgressEventPtr::pevFtpVerifyDownloadDir(const char* remotePath, bool& skip) {
    skip = false;
    if (Target target{m_target}) target->pevFtpVerifyDownloadDir(remotePath, skip);
}

void ProgressEventPtr::pevFtpBeginUpload(const char* localPath, bool& skip) {
    skip = false;
    if (Target target{m_target}) target->pevFtpBeginUpload(localPath, skip);
}

void ProgressEventPtr::pevFtpEndUpload(const char* localPath, int64_t byteCount) {
    if (Target target{m_target}) target->pevFtpEndUpload(localPath, byteCount);
}

void ProgressEventPtr::pevFtpVerifyUploadDir(const char* localPath, bool& skip) {
    skip = false;
    if (Target target{m_target}) target->pevFtpVerifyUploadDir(localPath, skip);
}

void ProgressEventPtr::pevFtpVerifyDeleteDir(const char* remotePath, bool& skip) {
    skip = false;
    if (Target target{m_target}) target->pevFtpVerifyDeleteDir(remotePath, skip);
}

void ProgressEventPtr::pevFtpVerifyDeleteFile(const char* remotePath, bool& skip) {
    skip = false;
    if (Target target{m_target}) target->pevFtpVerifyDeleteFile(remotePath, skip);
}

void ProgressEventPtr::pevHttpChunked() {
    if (Target target{m_target}) target->pevHttpChunked();
}

void ProgressEventPtr::pevHttpBeginReceive() {
    if (Target target{m_target}) target->pevHttpBeginReceive();
}

void ProgressEventPtr::pevHttpEndReceive(bool success) {
    if (Target target{m_target}) target->pevHttpEndReceive(success);
}

void ProgressEventPtr::pevHttpBeginSend() {
    if (Target target{m_target}) target->pevHttpBeginSend();
}

void ProgressEventPtr::pevHttpEndSend(bool success) {
    if (Target target{m_target}) target->pevHttpEndSend(success);
}

void ProgressEventPtr::pevHttpRedirect(const char* oldUrl, const char* newUrl, bool& abort) {
    abort = false;
    if (Target target{m_target}) target->pevHttpRedirect(oldUrl, newUrl, abort);
}

void ProgressEventPtr::pevTarNextFile(const char* path, int64_t size, bool isDirectory, bool& skip) {
    skip = false;
    if (Target target{m_target}) target->pevTarNextFile(path, size, isDirectory, skip);
}

void ProgressEventPtr::pevEmailReceived(const char* subject, const char* fromAddr, const char* fromName,
                                        const char* returnPath, const char* date, const char* uidl, int size) {
    if (Target target{m_target}) target->pevEmailReceived(subject, fromAddr, fromName, returnPath, date, uidl, size);
}

void ProgressEventPtr::pevZipToBeAdded(const char* path, int64_t size, bool& exclude) {
    exclude = false;
    if (Target target{m_target}) target->pevZipToBeAdded(path, size, exclude);
}

void ProgressEventPtr::pevZipDirToBeAdded(const char* path, bool& exclude) {
    exclude = false;
    if (Target target{m_target}) target->pevZipDirToBeAdded(path, exclude);
}

void ProgressEventPtr::pevZipFileAdded(const char* path, int64_t size, bool& abort) {
    abort = false;
    if (Target target{m_target}) target->pevZipFileAdded(path, size, abort);
}

void ProgressEventPtr::pevToBeZipped(const char* path, int64_t size, bool& exclude) {
    exclude = false;
    if (Target target{m_target}) target->pevToBeZipped(path, size, exclude);
}

void ProgressEventPtr::pevFileZipped(const char* path, int64_t size, int64_t compressedSize, bool& abort) {
    abort = false;
    if (Target target{m_target}) target->pevFileZipped(path, size, compressedSize, abort);
}

void ProgressEventPtr::pevToBeUnzipped(const char* path, int64_t compressedSize, int64_t size, bool isDirectory,
                                       bool& exclude) {
    exclude = false;
    if (Target target{m_target}) target->pevToBeUnzipped(path, compressedSize, size, isDirectory, exclude);
}

void ProgressEventPtr::pevSkippedForUnzip(const char* path, int64_t compressedSize, int64_t size, bool isDirectory) {
    if (Target target{m_target}) target->pevSkippedForUnzip(path, compressedSize, size, isDirectory);
}

void ProgressEventPtr::pevFileUnzipped(const char* path, int64_t compressedSize, int64_t size, bool isDirectory,
                                       bool& abort) {
    abort = false;
    if (Target target{m_target}) target->pevFileUnzipped(path, compressedSize, size, isDirectory, abort);
}

void ProgressEventPtr::pevZipAddFilesBegin() {
    if (Target target{m_target}) target->pevZipAddFilesBegin();
}

void ProgressEventPtr::pevZipAddFilesEnd() {
    if (Target target{m_target}) target->pevZipAddFilesEnd();
}

void ProgressEventPtr::pevWriteZipBegin() {
    if (Target target{m_target}) target->pevWriteZipBegin();
}

void ProgressEventPtr::pevWriteZipEnd() {
    if (Target target{m_target}) target->pevWriteZipEnd();
}

void ProgressEventPtr::pevUnzipBegin() {
    if (Target target{m_target}) target->pevUnzipBegin();
}

void ProgressEventPtr::pevUnzipEnd() {
    if (Target target{m_target}) target->pevUnzipEnd();
}
