#pragma once

#include <utility>

#include "core/log/LogContextExitor.h"
#include "core/progress/ProgressMonitor.h"
#include "core/progress/SocketParams.h"
#include "core/strings/StringBuffer.h"

class _clsTls;

// What every operation of the FTP engine gets from the public call that it works for.
struct FtpIo {
    _clsTls& options;
    SocketParams& params;
    LogBase& log;
    // For one of many files: the routine steps stay out of the log unless that is verbose, and a data connection that
    // fails is tried once more.
    bool quiet = false;

    FtpIo quietly() const { return {options, params, log, true}; }
    FtpIo aloud() const { return {options, params, log, false}; }
    bool showsSteps() const { return !quiet || log.m_verboseLogging; }
    ProgressMonitor* monitor() const { return params.m_progressMonitor; }
    bool isAborted() const { return params.m_aborted || params.spAbortCheck(log); }
    void tell(const char* name, const char* value) const {
        if (monitor()) monitor()->progressInfo(name, value);
    }
    void logStep(const char* text) const {
        if (showsSteps()) log.LogInfo(text);
    }
    // False when the application aborts meanwhile.
    bool pause(unsigned int ms) const;
};

struct FtpReply {
    int code = 0;       // 0 when there was none
    StringBuffer text;  // all its lines

    // Pure-FTPd ends a download that was broken off with a 150, too: "150 0.5 seconds (measured here), …".
    bool isPreliminary() const { return code / 100 == 1 && !text.matches("*(measured here), *bytes per second", true); }
    bool isSuccess() const { return code / 100 == 2; }
    bool wantsMore() const { return code / 100 == 3; }
    bool says(const char* words) const { return text.containsSubstringNoCase(words); }
    const char* afterCode() const;
};

// Gives a setting another value for the length of a scope.
template <class Value, class Setting = Value>
class Temporarily {
  public:
    Temporarily(Setting& setting, const Value& value) : m_setting(setting), m_saved(setting) { setting = value; }
    ~Temporarily() { m_setting = m_saved; }
    Temporarily(const Temporarily&) = delete;
    Temporarily& operator=(const Temporarily&) = delete;

  private:
    Setting& m_setting;
    const Value m_saved;
};

// For the length of a scope, what goes over the network doesn't count for the percentage.
class UncountedTraffic {
  public:
    explicit UncountedTraffic(ProgressMonitor* monitor)
        : m_monitor(monitor), m_wasSuppressed(!monitor || std::exchange(monitor->m_suppressPercent, true)) {}
    ~UncountedTraffic() {
        if (m_monitor) m_monitor->m_suppressPercent = m_wasSuppressed;
    }
    UncountedTraffic(const UncountedTraffic&) = delete;
    UncountedTraffic& operator=(const UncountedTraffic&) = delete;

    bool wasCounted() const { return !m_wasSuppressed; }

  private:
    ProgressMonitor* m_monitor;
    bool m_wasSuppressed;
};

// For the length of a scope, nothing is logged. Unlike a LogNull, the log still hears of AbortCurrent.
class MutedLog {
  public:
    MutedLog(LogBase& log, bool mute) : m_log(log) { log.pushNullLogging(mute || log.m_nullLogging); }
    ~MutedLog() { m_log.popNullLogging(); }
    MutedLog(const MutedLog&) = delete;
    MutedLog& operator=(const MutedLog&) = delete;

  private:
    LogBase& m_log;
};
