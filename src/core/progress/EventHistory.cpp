#include "core/progress/EventHistory.h"

#include "core/base/CritSecExitor.h"
#include "core/strings/StringPair.h"

void EventHistory::appendEvent(const char* name, const char* value) {
    CritSecExitor lock(this);
    m_events.appendStringPair(name, value);
}

int EventHistory::numEvents() const {
    CritSecExitor lock(this);
    return m_events.getSize();
}

bool EventHistory::getEventName(int index, StringBuffer& out) const {
    out.weakClear();
    CritSecExitor lock(this);
    const auto* event = static_cast<const StringPair*>(m_events.elementAt(index));
    return event && out.append(event->getKey());
}

bool EventHistory::getEventValue(int index, StringBuffer& out) const {
    out.weakClear();
    CritSecExitor lock(this);
    const auto* event = static_cast<const StringPair*>(m_events.elementAt(index));
    return event && out.append(event->getValue());
}

void EventHistory::removeEvent(int index) {
    CritSecExitor lock(this);
    ZelvaneObject::deleteObject(m_events.removeAt(index));
}

void EventHistory::clearEvents() {
    CritSecExitor lock(this);
    m_events.removeAllObjects();
}
