/*
 * Guards a pointer with the link's own lock, so that the target can't be cleared while somebody
 * uses it.
 */
#include "core/base/_zvWeakPtr.h"

#include <new>

#include "core/base/CritSecExitor.h"

_zvWeakPtr* _zvWeakPtr::createNewObject(void* target) {
    auto* link = new (std::nothrow) _zvWeakPtr;
    if (!link) return nullptr;
    link->m_target = target;
    // The count starts at 0; this is the caller's reference.
    link->incRefCount();
    return link;
}

void* _zvWeakPtr::lockPointer() {
    if (!enterCriticalSection()) return nullptr;
    void* target = m_target;
    // With a target, the lock stays held on return.
    if (!target) leaveCriticalSection();
    return target;
}

void _zvWeakPtr::setPointer(void* target) {
    CritSecExitor lock(this);
    m_target = target;
}
