#pragma once

#include "core/base/ZelvaneCritSec.h"

// An object that several holders share. It starts with a count of 0, and the release that brings the count back to 0
// deletes it. So whoever creates one takes the first reference; a factory that has done so already says so in its
// class, as ClsBase does for all implementation objects. Counting takes no lock.
class RefCountedObject : public ZelvaneCritSec {
  public:
    RefCountedObject() = default;
    ~RefCountedObject() override;

    void incRefCount();
    // Each answers the references that remain; 0 when the object is gone.
    int decRefCount() { return decRefCountBase(1); }
    int decRefCount2() { return decRefCountBase(2); }  // gives two back
    int decRefCountBase(unsigned int n);
    int getRefCount() const;

  private:
    static constexpr uint32_t kAlive = 0xC64D29EA;
    std::atomic<int32_t> m_refCount{0};
    volatile uint32_t m_refMarker = kAlive;
};
