#pragma once

#include "core/log/LogBase.h"

// For guard clauses: logs the error and answers false.
inline bool failWith(LogBase& log, const char* message) {
    log.LogError(message);
    return false;
}

// For a name that means nothing here: `"qqq" names no charset that is known here.` A long name is cut.
bool failWithName(LogBase& log, const char* name, const char* kind, const char* taken = nullptr);
