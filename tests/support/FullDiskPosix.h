#pragma once

#include <sys/resource.h>

#include <csignal>

// In this scope no file grows beyond 1,000 bytes.
class FullDisk {
  public:
    FullDisk() : m_handler(signal(SIGXFSZ, SIG_IGN)) {
        getrlimit(RLIMIT_FSIZE, &m_before);
        const rlimit small{1000, m_before.rlim_max};
        setrlimit(RLIMIT_FSIZE, &small);
    }
    ~FullDisk() {
        setrlimit(RLIMIT_FSIZE, &m_before);
        signal(SIGXFSZ, m_handler);
    }
    FullDisk(const FullDisk&) = delete;

  private:
    void (*m_handler)(int);
    rlimit m_before;
};
