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
    virtual ~LogContextExitor();

    LogContextExitor(const LogContextExitor&) = delete;
    LogContextExitor& operator=(const LogContextExitor&) = delete;

  private:
    static constexpr uint32_t kAlive = 0xCC38A8B8;
    volatile uint32_t m_marker = kAlive;
    LogBase* m_log = nullptr;
    const ClsBase* m_object = nullptr;  // whose method it is
};
