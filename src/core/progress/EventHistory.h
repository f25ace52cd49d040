#pragma once

#include "core/base/ZelvaneCritSec.h"
#include "core/containers/ExtPtrArray.h"

class StringBuffer;

// Names and values of events, oldest first. Any thread may add, read and remove.
class EventHistory : public ZelvaneCritSec {
  public:
    EventHistory() { m_events.m_ownsObjects = true; }

    void appendEvent(const char* name, const char* value);
    int numEvents() const;
    // Replace out. False, and it is empty, when there is no such event.
    bool getEventName(int index, StringBuffer& out) const;
    bool getEventValue(int index, StringBuffer& out) const;
    void removeEvent(int index);
    void clearEvents();

  private:
    ExtPtrArray m_events;  // of StringPair
};
