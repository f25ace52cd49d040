#pragma once

#include "core/base/ClsBase.h"

// Releases an implementation object at the end of the scope, unless m_object has been set back to null by then.
class _clsOwner {
  public:
    _clsOwner() = default;
    virtual ~_clsOwner() {
        if (m_object) m_object->deleteSelf();
        m_object = nullptr;
    }

    _clsOwner(const _clsOwner&) = delete;
    _clsOwner& operator=(const _clsOwner&) = delete;

    ClsBase* m_object = nullptr;
};
