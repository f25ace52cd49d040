#pragma once

#include "core/log/LogBase.h"

// For guard clauses: logs the error and answers false.
inline bool failWith(LogBase& log, const char* message) {
    log.LogError(message);
    return false;
}
