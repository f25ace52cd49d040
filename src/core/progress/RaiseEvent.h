#pragma once

#include "core/progress/ProgressEvent.h"

// Raises an event unless its object is gone. What an application's handler throws ends here: the operation goes on.
template <class Raise>
void raiseEvent(ProgressEvent* event, Raise raise) {
    if (!event || !event->isEventAlive()) return;
    try {
        raise(*event);
    } catch (...) {
    }
}
