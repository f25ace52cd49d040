#pragma once

#include "core/base/RefCountedObject.h"

// A link to something that may go away at any time. The target's owner creates the link and clears it with
// setPointer(nullptr), which waits for users inside it; everybody else holds a reference on the link and goes through
// lockPointer each time.
class _zvWeakPtr : public RefCountedObject {
  public:
    _zvWeakPtr() = default;
    ~_zvWeakPtr() override { m_target = nullptr; }

    // With one reference, the caller's. Null when memory is short.
    static _zvWeakPtr* createNewObject(void* target);

    // The target, held until unlockPointer; or null, and then there is nothing to unlock.
    void* lockPointer();
    void unlockPointer() { leaveCriticalSection(); }
    void setPointer(void* target);

  private:
    void* m_target = nullptr;
};
