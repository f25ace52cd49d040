#pragma once

#include <algorithm>

#include "core/platform/Psdk.h"
#include "core/progress/ProgressMonitor.h"

// A wait that is cut into slices, so that the waiter can ask for an abort in between. It goes by the clock. The first
// slice is halved, for an early first heartbeat.
class SlicedWait {
  public:
    SlicedWait(unsigned int totalMs, unsigned int sliceMs)
        : m_start(Psdk::getTickCount()), m_totalMs(totalMs), m_sliceMs(sliceMs) {}
    // In slices of the monitor's heartbeat; it may be null.
    SlicedWait(unsigned int totalMs, const ProgressMonitor* monitor) : SlicedWait(totalMs, sliceFor(monitor)) {}

    unsigned int elapsedMs() const { return Psdk::getTickCount() - m_start; }
    unsigned int leftMs() const { return m_totalMs - std::min(elapsedMs(), m_totalMs); }
    bool isOver() const { return leftMs() == 0; }

    unsigned int nextSliceMs() {
        const unsigned int slice = m_isFirst ? (m_sliceMs + 1) / 2 : m_sliceMs;
        m_isFirst = false;
        return std::min(slice, leftMs());
    }

  private:
    static unsigned int sliceFor(const ProgressMonitor* monitor) {
        constexpr unsigned int kShortestMs = 50, kInTaskMs = 66, kLongestMs = 333;
        if (!monitor) return kLongestMs;
        const unsigned int longest = monitor->isWithinThreadPoolBgTask() ? kInTaskMs : kLongestMs;
        return monitor->getHeartbeatMs() == 0 ? longest : std::clamp(monitor->getHeartbeatMs(), kShortestMs, longest);
    }

    unsigned int m_start;
    unsigned int m_totalMs;
    unsigned int m_sliceMs;
    bool m_isFirst = true;
};
