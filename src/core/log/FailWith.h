#pragma once

#include "core/log/LogBase.h"

// For guard clauses: logs the error and answers false.
inline bool failWith(LogBase& log, const char* message) {
    log.LogError(message);
    return false;
}

// For a name that means nothing here: `"qqq" names no charset that is known here.` A long name is cut.
bool failWithName(LogBase& log, const char* name, const char* kind, const char* taken = nullptr);

// For look-ups: "There is no element named x.", or "... named x at index 2." when it isn't about the first.
bool notFound(LogBase& log, const char* what, const char* name, int index = 0);
bool notFoundAt(LogBase& log, const char* what, int index);  // "There is no entry at index 2."
