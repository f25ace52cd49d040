#pragma once

#include "core/base/ZelvaneObject.h"

class ClsBase;

// Holds one reference to an implementation object, or none.
class _clsBaseHolder : public ZelvaneObject {
  public:
    _clsBaseHolder() = default;
    ~_clsBaseHolder() override;
    static _clsBaseHolder* createNewObject();

    // Both release what was held, and ignore null and the object that is held already.
    void holdReference(ClsBase* object);  // takes a reference of its own
    void setClsBasePtr(ClsBase* object);  // takes the caller's over
    ClsBase* getClsBasePtr() const { return m_object; }

  private:
    ClsBase* m_object = nullptr;
};
