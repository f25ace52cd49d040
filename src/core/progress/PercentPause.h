#pragma once

#include "core/progress/ProgressMonitor.h"
#include "core/progress/SocketParams.h"

// Keeps what the socket moves from counting as work done: commands, headers and handshakes are no part of what the
// application transfers.
class PercentPause {
  public:
    explicit PercentPause(ProgressMonitor* monitor) : m_monitor(monitor), m_was(monitor && monitor->m_suppressPercent) {
        if (monitor) monitor->m_suppressPercent = true;
    }
    explicit PercentPause(const SocketParams& params) : PercentPause(params.m_progressMonitor) {}
    ~PercentPause() {
        if (m_monitor) m_monitor->m_suppressPercent = m_was;
    }
    PercentPause(const PercentPause&) = delete;

  private:
    ProgressMonitor* const m_monitor;
    const bool m_was;
};
