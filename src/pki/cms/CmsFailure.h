#pragma once

#include "core/log/LogBase.h"

// Logs an error and answers false.
inline bool failWith(const char* message, LogBase& log) {
    log.LogError(message);
    return false;
}
