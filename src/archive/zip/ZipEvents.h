#pragma once

#include "core/progress/ProgressEvent.h"
#include "core/progress/RaiseEvent.h"

inline void raiseInfo(ProgressEvent* event, const char* name, const char* value) {
    raiseEvent(event, [&](ProgressEvent& e) { e.pevProgressInfo(name, value); });
}

// The beginning or end of an operation: its own event, and a line of information.
inline void raiseStage(ProgressEvent* event, void (ProgressEvent::*stage)(), const char* name) {
    raiseEvent(event, [&](ProgressEvent& e) { (e.*stage)(); });
    raiseInfo(event, name, name);
}
