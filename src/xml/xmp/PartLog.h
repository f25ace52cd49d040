#pragma once

#include "core/log/LogNull.h"

// Where lines about the parts of a file go. Hostile files have millions of parts: the first ones get their lines, the
// others none.
class PartLog {
  public:
    explicit PartLog(LogBase& log) : m_log(log) {}

    // For the lines about one more part.
    LogBase& next() {
        constexpr int kMaxParts = 100;
        if (m_numParts > kMaxParts) return m_quiet;
        if (m_numParts++ < kMaxParts) return m_log;
        m_log.LogInfo("There are more parts, which the log leaves out.");
        return m_quiet;
    }

  private:
    LogBase& m_log;
    LogNull m_quiet;
    int m_numParts = 0;
};
