#pragma once

#include "core/base/NonRefCountedObj.h"
#include "core/base/RefCountedObject.h"

// Keeps one reference on a shared object for as long as it lives itself.
class RefCountedObjectOwner : public NonRefCountedObj {
  public:
    RefCountedObjectOwner() = default;
    // Takes a reference of its own.
    explicit RefCountedObjectOwner(RefCountedObject* object) : m_object(object) {
        if (object) object->incRefCount();
    }
    ~RefCountedObjectOwner() override {
        if (m_object) m_object->decRefCount();
        m_object = nullptr;
    }

    // Adopts a reference that the caller has. Null when memory is short: then the caller keeps it.
    static RefCountedObjectOwner* createRcOwner(RefCountedObject* object);

    RefCountedObject* m_object = nullptr;
};
