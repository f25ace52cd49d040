#pragma once

#include "core/base/ZelvaneCritSec.h"
#include "core/containers/ExtPtrArraySb.h"
#include "core/log/LogBase.h"
#include "core/strings/StringBuffer.h"

// The log of long-running background activity: timestamped lines, indented by context, that go to a file as they come
// and, when asked for, stay in memory for the application to read. A context shows up with its first line; one without
// lines leaves no trace.
//
// Several threads may write at once. Null logging silences only the typed entries.
class ZelvaneLog : public LogBase, public ZelvaneCritSec {
  public:
    ZelvaneLog();
    ~ZelvaneLog() override;

    void setLogFilePath(const char* path);  // empty: no file
    void getLogFilePath(StringBuffer& out) const;
    void copyLog(StringBuffer& out) const;  // appends the lines in memory
    // Empties the memory and ends all contexts; then writes the message, when there is one.
    void clearLog(const char* message);

    bool LogError(const char* text) override { return appendMessage(text); }
    bool LogInfo(const char* text) override { return appendMessage(text); }
    bool LogXml(const char* xml) override { return appendMessage(xml); }
    bool EnterContext(const char* name, bool timed) override;
    bool LeaveContext() override;
    bool LogData(const char* name, const char* value) override { return appendNameVal(name, value); }

    bool appendMessage(const char* text);
    bool appendNameVal(const char* name, const char* value);

    std::atomic<bool> m_keepInMemory{false};

  private:
    bool appendEntry(const char* a, const char* b, const char* c);
    void writeLine(const char* a, const char* b, const char* c);

    int m_depth = 0;
    StringBuffer m_text;
    StringBuffer m_path;
    ExtPtrArraySb m_pending;  // contexts that have been entered and not written yet
};
