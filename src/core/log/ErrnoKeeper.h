#pragma once

#include <cerrno>

// Leaves errno as it was: callers log between a failed system call and the look at its reason.
class ErrnoKeeper {
  public:
#ifdef _WIN32
    ErrnoKeeper();  // and the thread's last error
    ~ErrnoKeeper();
#else
    ErrnoKeeper() : m_saved(errno) {}
    ~ErrnoKeeper() { errno = m_saved; }
#endif

    ErrnoKeeper(const ErrnoKeeper&) = delete;
    ErrnoKeeper& operator=(const ErrnoKeeper&) = delete;

  private:
#ifdef _WIN32
    unsigned int m_lastError;
#endif
    int m_saved;
};
