#pragma once

#include "core/base/ZelvaneCritSec.h"
#include "core/containers/ExtPtrArray.h"
#include "core/progress/ProgressEvent.h"

class StringBuffer;

// Names and values of events, oldest first. Any thread may add, read and clear.
class EventHistory : public ZelvaneCritSec {
  public:
    EventHistory() { m_events.m_ownsObjects = true; }

    void appendEvent(const char* name, const char* value);
    int numEvents() const;
    // Replace out; it is empty when there is no such event.
    void getEventName(int index, StringBuffer& out) const;
    void getEventValue(int index, StringBuffer& out) const;
    void clearEvents();

  private:
    ExtPtrArray m_events;  // of StringPair
};

// For objects that run an operation of their own in the background: records its progress when asked to, and passes the
// events on to the application's, when there is one. Events of ZIP archives are ignored.
class EventHistorian : public ProgressEvent {
  public:
    int numEvents() const { return m_history.numEvents(); }
    void getEventName(int index, StringBuffer& out) const { m_history.getEventName(index, out); }
    void getEventValue(int index, StringBuffer& out) const { m_history.getEventValue(index, out); }
    void clearEvents() { m_history.clearEvents(); }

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

    std::atomic<bool> m_keepEventLog{false};
    std::atomic<bool> m_abort{false};  // the answer to abort checks while nobody else is asked
    std::atomic<int> m_percentDone{0};
    ProgressEvent* m_appEvent = nullptr;  // not owned

  private:
    void record(const char* name, int64_t value);

    EventHistory m_history;
};
