#pragma once

#include "core/progress/ProgressEvent.h"

// Passes every event on to another one; a derived class overrides those that it treats differently. What a handler
// throws is dropped: the operation goes on.
class EventForwarder : public ProgressEvent {
  public:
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

  protected:
    ProgressEvent* m_appEvent = nullptr;  // gets the events

    // For a receiver that may go away, instead of m_appEvent: called before each event, to hold it, and afterwards, to
    // let it go. Null drops the event. The answer is the raiser's, null when it asks nothing.
    virtual ProgressEvent* beginEvent(bool* /*answer*/) { return nullptr; }
    virtual void endEvent() {}

  private:
    template <class Raise>
    void pass(bool* answer, Raise raise);
};
