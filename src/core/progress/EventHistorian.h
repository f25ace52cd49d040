#pragma once

#include "core/progress/EventForwarder.h"
#include "core/progress/EventHistory.h"

// For objects that run an operation of their own in the background: records its progress when asked to, and passes the
// events on to the application's, when there is one. Events of ZIP archives are ignored.
class EventHistorian : public EventForwarder {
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

    void pevZipToBeAdded(const char*, int64_t, bool&) override {}
    void pevZipDirToBeAdded(const char*, bool&) override {}
    void pevZipFileAdded(const char*, int64_t, bool&) override {}
    void pevToBeZipped(const char*, int64_t, bool&) override {}
    void pevFileZipped(const char*, int64_t, int64_t, bool&) override {}
    void pevToBeUnzipped(const char*, int64_t, int64_t, bool, bool&) override {}
    void pevSkippedForUnzip(const char*, int64_t, int64_t, bool) override {}
    void pevFileUnzipped(const char*, int64_t, int64_t, bool, bool&) override {}
    void pevZipAddFilesBegin() override {}
    void pevZipAddFilesEnd() override {}
    void pevWriteZipBegin() override {}
    void pevWriteZipEnd() override {}
    void pevUnzipBegin() override {}
    void pevUnzipEnd() override {}

    std::atomic<bool> m_keepEventLog{false};
    std::atomic<bool> m_abort{false};  // the answer to abort checks while nobody else is asked
    std::atomic<int> m_percentDone{0};
    using EventForwarder::m_appEvent;  // not owned

  private:
    void record(const char* name, int64_t value);

    EventHistory m_history;
};
