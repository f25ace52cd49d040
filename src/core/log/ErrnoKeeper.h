#pragma once

#include <cerrno>

// Leaves errno as it was: callers log between a failed system call and the look at its reason.
class ErrnoKeeper {
  public:
    ErrnoKeeper() : m_saved(errno) {}
    ~ErrnoKeeper() { errno = m_saved; }

    ErrnoKeeper(const ErrnoKeeper&) = delete;
    ErrnoKeeper& operator=(const ErrnoKeeper&) = delete;

  private:
    int m_saved;
};
