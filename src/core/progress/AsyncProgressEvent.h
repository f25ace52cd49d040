#pragma once

#include "core/base/ZelvaneCritSec.h"
#include "core/progress/ProgressEvent.h"

class ExtPtrArray;
class XString;

// The event sink of a background task. It passes every event on to the application's, when there is one, answers each
// abort question also with the task's own request to stop, and keeps the progress infos when asked to.
//
// Events arrive on the task's thread; the list of progress infos is locked, so that the application can read it
// meanwhile. What an application's handler throws is dropped.
class AsyncProgressEvent : public ProgressEvent, public ZelvaneCritSec {
  public:
    AsyncProgressEvent();
    ~AsyncProgressEvent() override;

    // Takes the event over and deletes the one held before. To be called before the task runs.
    bool setAppProgressEvent(ProgressEvent* event);

    // The recorded progress infos, oldest first.
    int getNumPiEvents() const;
    bool getPiEventName(int index, XString& out) const;
    bool getPiEventValue(int index, XString& out) const;
    bool removePiEvent(int index);
    void clearPiEvents();

    void pevPercentDone(int percent, bool& abort) override;
    void pevAbortCheck(bool& abort) override;
    void pevProgressInfo(const char* name, const char* value) override;
    void pevTaskCompleted(ClsTask* task) override;
    void pevTextData(const char* text) override;
    void pevBinaryData(const unsigned char* data, unsigned int size) override;
    void pevSendRate(int64_t byteCount, unsigned int bytesPerSec) override;
    void pevReceiveRate(int64_t byteCount, unsigned int bytesPerSec) override;
    void pevFtpBeginDownload(const char* remotePath, bool& skip) override;
    void pevFtpEndDownload(const char* remotePath, int64_t byteCount) override;
    void pevFtpVerifyDownloadDir(const char* remotePath, bool& skip) override;
    void pevFtpBeginUpload(const char* localPath, bool& skip) override;
    void pevFtpEndUpload(const char* localPath, int64_t byteCount) override;
    void pevFtpVerifyUploadDir(const char* localPath, bool& skip) override;
    void pevFtpVerifyDeleteDir(const char* remotePath, bool& skip) override;
    void pevFtpVerifyDeleteFile(const char* remotePath, bool& skip) override;
    void pevHttpChunked() override;
    void pevHttpBeginReceive() override;
    void pevHttpEndReceive(bool success) override;
    void pevHttpBeginSend() override;
    void pevHttpEndSend(bool success) override;
    void pevHttpRedirect(const char* oldUrl, const char* newUrl, bool& abort) override;
    void pevTarNextFile(const char* path, int64_t size, bool isDirectory, bool& skip) override;
    void pevEmailReceived(const char* subject, const char* fromAddr, const char* fromName, const char* returnPath,
                          const char* date, const char* uidl, int size) override;
    void pevZipToBeAdded(const char* path, int64_t size, bool& exclude) override;
    void pevZipDirToBeAdded(const char* path, bool& exclude) override;
    void pevZipFileAdded(const char* path, int64_t size, bool& abort) override;
    void pevToBeZipped(const char* path, int64_t size, bool& exclude) override;
    void pevFileZipped(const char* path, int64_t size, int64_t compressedSize, bool& abort) override;
    void pevToBeUnzipped(const char* path, int64_t compressedSize, int64_t size, bool isDirectory,
                         bool& exclude) override;
    void pevSkippedForUnzip(const char* path, int64_t compressedSize, int64_t size, bool isDirectory) override;
    void pevFileUnzipped(const char* path, int64_t compressedSize, int64_t size, bool isDirectory,
                         bool& abort) override;
    void pevZipAddFilesBegin() override;
    void pevZipAddFilesEnd() override;
    void pevWriteZipBegin() override;
    void pevWriteZipEnd() override;
    void pevUnzipBegin() override;
    void pevUnzipEnd() override;

    std::atomic<bool> m_keepProgressLog{false};
    std::atomic<int> m_percentDone{0};  // the last value reported

  private:
    bool getPiText(int index, bool value, XString& out) const;

    ExtPtrArray* m_progressInfo = nullptr;  // owned, of owned StringPair; created with the first entry
    ProgressEvent* m_appEvent = nullptr;    // owned
};
