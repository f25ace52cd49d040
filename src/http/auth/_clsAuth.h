#pragma once

#include "core/base/ClsBase.h"
#include "core/strings/XString.h"

// The base of the objects that hold credentials for others to use, perhaps from other threads: their texts are copied
// in and out under the lock.
class _clsAuth : public ClsBase {
  protected:
    void copyTrimmed(const XString& from, XString& to) const {
        CritSecExitor lock(this);
        to.copyFromX(from);
        to.trim2();
    }
};
