#pragma once

#include "core/base/OptThreadSafe.h"
#include "core/containers/ExtPtrArray.h"

class RefCountedObject;
class RefCountedObjectOwner;

// A list of shared objects that keeps one reference on each. After makeThreadSafe, threads may share it: every
// operation takes its lock, and no reference is released while that is held.
class ExtPtrArrayRc : public OptThreadSafe {
  public:
    ExtPtrArrayRc() { m_holders.m_ownsObjects = true; }
    ~ExtPtrArrayRc() override { removeAllObjects(); }

    static ExtPtrArrayRc* createNewObject();

    int getSize() const;
    // Adopts the caller's reference; when it answers false, the caller keeps it.
    bool appendRefCounted(RefCountedObject* object);
    // Adds no reference: the object is safe only while the list holds it.
    RefCountedObject* elementAt(int i) const;
    // Hands the list's reference to the caller.
    RefCountedObject* removeRefCountedAt(int i);
    // Adopts the caller's reference to `object` and hands over that to the object replaced, if any.
    RefCountedObject* replaceRefCountedAt(int i, RefCountedObject* object);
    bool transferTo(ExtPtrArrayRc& dest);
    void trimNulls();
    void removeAllObjects();

  private:
    RefCountedObjectOwner* holderAt(int i) const;

    ExtPtrArray m_holders;  // of RefCountedObjectOwner
};
