#pragma once

#include "core/log/LogBase.h"

// The log of the worker pool: one line per event, appended to a file as it happens. Without a path it costs a look at a
// flag. Every instance writes to the same file.
class _zvThreadPoolLogFile : public LogBase {
  public:
    static bool isOn();
    static void getPath(XString& out);
    static void setPath(const XString& path);  // empty: off

    // False when nothing was written. Thread 0 is the pool itself. extra, which may be null, follows in parentheses.
    static bool logString(int threadNumber, const char* message, const char* extra = nullptr);
    static bool logData(int threadNumber, const char* name, const char* value);
    static void logDataInt(int threadNumber, const char* name, int value);

    bool LogError(const char* text) override;
    bool LogInfo(const char* text) override;
    bool LogXml(const char* xml) override;
    bool LogData(const char* name, const char* value) override;
};
