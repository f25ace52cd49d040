#pragma once

#include "core/progress/ProgressMonitor.h"

// Keeps what the socket moves from counting as work done: only the bytes of bodies count, and they are counted apart.
class PercentPause {
  public:
    explicit PercentPause(ProgressMonitor* monitor) : m_monitor(monitor), m_was(monitor && monitor->m_suppressPercent) {
        if (monitor) monitor->m_suppressPercent = true;
    }
    ~PercentPause() {
        if (m_monitor) m_monitor->m_suppressPercent = m_was;
    }
    PercentPause(const PercentPause&) = delete;

  private:
    ProgressMonitor* const m_monitor;
    const bool m_was;
};
