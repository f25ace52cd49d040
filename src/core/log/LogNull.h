#pragma once

#include "core/log/LogBase.h"

// Discards everything. Made from another log, it keeps that log's option keywords, so that an engine that is called
// without diagnostics still honours them.
class LogNull : public LogBase {
  public:
    LogNull() { m_discardsAll = true; }
    explicit LogNull(const LogBase& optionsFrom) : LogNull() { setUncommonOptions(optionsFrom.uncommonOptions()); }
};
