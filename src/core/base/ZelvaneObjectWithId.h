#pragma once

#include "core/base/NonRefCountedObj.h"

// Carries a number that no other object of the process has had before it.
class ZelvaneObjectWithId : public NonRefCountedObj {
  public:
    ZelvaneObjectWithId();
    ~ZelvaneObjectWithId() override;

  protected:
    uint64_t m_objectId;
};
