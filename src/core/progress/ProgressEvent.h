#pragma once

#include <atomic>
#include <cstdint>

#include "core/base/NonRefCountedObj.h"

class ClsTask;

// How every long operation reports progress and asks whether to stop. Each event does nothing by default, so a subclass
// overrides only what it needs.
//
// Engines get a ProgressEvent*, null when nobody listens, and never own it. Events arrive on the thread that raises
// them, which waits for the handler. Texts are UTF-8. The last argument of many events is the handler's answer: the
// raiser sets it to false before, the handler to true to say yes.
class ProgressEvent : public NonRefCountedObj {
  public:
    ProgressEvent() = default;
    ~ProgressEvent() override;

    virtual void pevPercentDone(int /*percent*/, bool& /*abort*/) {}
    virtual void pevAbortCheck(bool& /*abort*/) {}
    virtual void pevProgressInfo(const char* /*name*/, const char* /*value*/) {}
    virtual void pevTaskCompleted(ClsTask* /*task*/) {}
    virtual void pevTextData(const char* /*text*/) {}
    virtual void pevBinaryData(const unsigned char* /*data*/, unsigned int /*size*/) {}
    virtual void pevSendRate(int64_t /*byteCount*/, unsigned int /*bytesPerSec*/) {}
    virtual void pevReceiveRate(int64_t /*byteCount*/, unsigned int /*bytesPerSec*/) {}

    virtual void pevFtpBeginDownload(const char* /*remotePath*/, bool& /*skip*/) {}
    virtual void pevFtpEndDownload(const char* /*remotePath*/, int64_t /*byteCount*/) {}
    virtual void pevFtpVerifyDownloadDir(const char* /*remotePath*/, bool& /*skip*/) {}
    virtual void pevFtpBeginUpload(const char* /*localPath*/, bool& /*skip*/) {}
    virtual void pevFtpEndUpload(const char* /*localPath*/, int64_t /*byteCount*/) {}
    virtual void pevFtpVerifyUploadDir(const char* /*localPath*/, bool& /*skip*/) {}
    virtual void pevFtpVerifyDeleteDir(const char* /*remotePath*/, bool& /*skip*/) {}
    virtual void pevFtpVerifyDeleteFile(const char* /*remotePath*/, bool& /*skip*/) {}

    virtual void pevHttpChunked() {}
    virtual void pevHttpBeginReceive() {}
    virtual void pevHttpEndReceive(bool /*success*/) {}
    virtual void pevHttpBeginSend() {}
    virtual void pevHttpEndSend(bool /*success*/) {}
    virtual void pevHttpRedirect(const char* /*oldUrl*/, const char* /*newUrl*/, bool& /*abort*/) {}

    virtual void pevTarNextFile(const char* /*path*/, int64_t /*size*/, bool /*isDirectory*/, bool& /*skip*/) {}
    virtual void pevEmailReceived(const char* /*subject*/, const char* /*fromAddr*/, const char* /*fromName*/,
                                  const char* /*returnPath*/, const char* /*date*/, const char* /*uidl*/,
                                  int /*size*/) {}

    virtual void pevZipToBeAdded(const char* /*path*/, int64_t /*size*/, bool& /*exclude*/) {}
    virtual void pevZipDirToBeAdded(const char* /*path*/, bool& /*exclude*/) {}
    virtual void pevZipFileAdded(const char* /*path*/, int64_t /*size*/, bool& /*abort*/) {}
    virtual void pevToBeZipped(const char* /*path*/, int64_t /*size*/, bool& /*exclude*/) {}
    virtual void pevFileZipped(const char* /*path*/, int64_t /*size*/, int64_t /*compressedSize*/, bool& /*abort*/) {}
    virtual void pevToBeUnzipped(const char* /*path*/, int64_t /*compressedSize*/, int64_t /*size*/,
                                 bool /*isDirectory*/, bool& /*exclude*/) {}
    virtual void pevSkippedForUnzip(const char* /*path*/, int64_t /*compressedSize*/, int64_t /*size*/,
                                    bool /*isDirectory*/) {}
    virtual void pevFileUnzipped(const char* /*path*/, int64_t /*compressedSize*/, int64_t /*size*/,
                                 bool /*isDirectory*/, bool& /*abort*/) {}
    virtual void pevZipAddFilesBegin() {}
    virtual void pevZipAddFilesEnd() {}
    virtual void pevWriteZipBegin() {}
    virtual void pevWriteZipEnd() {}
    virtual void pevUnzipBegin() {}
    virtual void pevUnzipEnd() {}

    // Raise pevProgressInfo with the number in decimal.
    void _progressInfoUInt32(const char* name, unsigned int value);
    void _progressInfoInt64(const char* name, int64_t value);

    // True for the event sink of a background task.
    bool isAsyncProgressEvent() const { return m_isAsync; }
    // False once the event has been destroyed. Who holds a pointer of uncertain life asks before each event.
    bool isEventAlive() const { return m_eventMarker == kEventAlive; }

    // Set from any thread to stop the running operation at its next check.
    std::atomic<bool> m_abortRequested{false};

  protected:
    bool m_isAsync = false;

  private:
    static constexpr uint32_t kEventAlive = 0x77109ACD;
    volatile uint32_t m_eventMarker = kEventAlive;
};
