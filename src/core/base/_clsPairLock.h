#pragma once

#include "core/base/CritSecExitor.h"

// Holds the locks of two objects that one call works on, always taken in the same order, whichever is the target.
class _clsPairLock {
  public:
    _clsPairLock(const ZelvaneCritSec& a, const ZelvaneCritSec& b)
        : m_first(&a < &b ? &a : &b), m_second(&a < &b ? &b : &a) {}

  private:
    CritSecExitor m_first;
    CritSecExitor m_second;
};
