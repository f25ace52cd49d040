#pragma once

#include "core/base/ZelvaneObject.h"

// Deletes an object at the end of a scope. Set m_object to null to take it back.
class ObjectOwner {
  public:
    ObjectOwner() = default;
    virtual ~ObjectOwner() {
        ZelvaneObject::deleteObject(m_object);
        m_object = nullptr;
    }

    ObjectOwner(const ObjectOwner&) = delete;
    ObjectOwner& operator=(const ObjectOwner&) = delete;

    ZelvaneObject* m_object = nullptr;
};
