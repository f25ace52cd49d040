#pragma once

#include "core/log/LogBase.h"

class ClsBase;

// Keeps a log context open for the length of a scope.
class LogContextExitor {
  public:
    LogContextExitor() = default;
    LogContextExitor(LogBase& log, const char* name) : m_log(&log) { log.EnterContext(name, true); }
    // Opens the context only on request.
    LogContextExitor(LogBase& log, const char* name, bool open) : m_log(open ? &log : nullptr) {
        if (open) log.EnterContext(name, true);
    }
    // The first line of a public method: clears the object's log and opens the method's context.
    LogContextExitor(ClsBase& object, const char* methodName);
    ~LogContextExitor();

    LogContextExitor(const LogContextExitor&) = delete;
    LogContextExitor& operator=(const LogContextExitor&) = delete;

  private:
    LogBase* m_log = nullptr;     // null for a method
    ClsBase* m_object = nullptr;  // whose method it is
};
