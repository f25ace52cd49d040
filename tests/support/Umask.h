#pragma once

#include <sys/stat.h>

// The process's umask for the length of a test.
class Umask {
  public:
    explicit Umask(mode_t mask) : m_before(umask(mask)) {}
    ~Umask() { umask(m_before); }

  private:
    mode_t m_before;
};
