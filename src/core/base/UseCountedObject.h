#pragma once

#include "core/base/CritSecExitor.h"
#include "core/base/NonRefCountedObj.h"
#include "core/platform/Psdk.h"

// An object that shows how many calls are inside it, so that whoever takes it down can wait for them. The count keeps
// nothing alive.
class UseCountedObject : public ZelvaneCritSec {
  public:
    UseCountedObject() = default;
    ~UseCountedObject() override {
        if (m_useCount != 0) Psdk::badObjectFound(nullptr);
        m_useCount = 0;
    }

    void incUseCount() {
        CritSecExitor lock(this);
        ++m_useCount;
    }
    void decUseCount() {
        CritSecExitor lock(this);
        if (m_useCount > 0) --m_useCount;
    }

  private:
    int m_useCount = 0;
};

// Ends one use at the end of a scope. It doesn't begin it.
class UseCountedObjectOwner : public NonRefCountedObj {
  public:
    UseCountedObjectOwner() = default;
    ~UseCountedObjectOwner() override {
        if (m_object) m_object->decUseCount();
        m_object = nullptr;
    }

    UseCountedObject* m_object = nullptr;
};
