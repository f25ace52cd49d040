/*
 * Guards each forwarded event with a weak cell: beginEvent locks the cell and hands out its
 * target, and endEvent unlocks it.
 */
#include "core/progress/ProgressEventPtr.h"

#include <new>

#include "core/base/_zvWeakPtr.h"

ProgressEventPtr::ProgressEventPtr(_zvWeakPtr* target) : m_target(target) {
    if (m_target) m_target->incRefCount();
}

ProgressEventPtr::~ProgressEventPtr() {
    if (m_target) m_target->decRefCount();
}

ProgressEventPtr* ProgressEventPtr::createNewObject(_zvWeakPtr* target) {
    return new (std::nothrow) ProgressEventPtr(target);
}

ProgressEvent* ProgressEventPtr::beginEvent(bool* answer) {
    if (answer) *answer = false;
    return m_target ? static_cast<ProgressEvent*>(m_target->lockPointer()) : nullptr;
}

// Has no null test, so it may only follow a beginEvent that returned an event.
void ProgressEventPtr::endEvent() { m_target->unlockPointer(); }
