#pragma once

#include <exception>

#include "core/progress/ProgressEvent.h"

// Calls an application's handler. What it throws ends here, and the operation goes on; but a thread that is ended
// within the handler, as interpreters do when they shut down, must end.
template <class Handler>
void callHandler(Handler handler) {
    try {
        handler();
    } catch (...) {
        if (!std::current_exception()) throw;  // the end of a thread is no exception of C++
    }
}

// Raises an event unless its object is gone.
template <class Raise>
void raiseEvent(ProgressEvent* event, Raise raise) {
    if (event && event->isEventAlive()) callHandler([&] { raise(*event); });
}
