#pragma once

#include "core/progress/ProgressEvent.h"

class _zvWeakPtr;
class ZvClassWithCallbacksU;

// Turns engine events into calls of the application's callback object, with texts in the form that the object takes and
// answers on the way back. Events that the object's kind doesn't know, or that come after its end, are dropped.
//
// A call has one on the stack and passes ifAttached(). A task owns one, so it keeps the callback object that was
// attached when the task was made.
class PevCallbackRouter : public ProgressEvent {
  public:
    PevCallbackRouter(_zvWeakPtr* callback, int kind);
    explicit PevCallbackRouter(const ZvClassWithCallbacksU& object);
    ~PevCallbackRouter() override;
    static PevCallbackRouter* createNewObject(_zvWeakPtr* callback, int kind);  // null when memory is short

    // Null when no object was attached: then engines needn't report at all.
    ProgressEvent* ifAttached() { return m_callbackObj ? this : nullptr; }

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

  private:
    template <class Call>
    void withObject(Call call);
    template <class Interface, class Call>
    void deliver(Call call);
    template <class Call>
    void deliverToTable(Call call);

    int m_callbackKind;
    _zvWeakPtr* m_callbackObj;  // one reference
};
