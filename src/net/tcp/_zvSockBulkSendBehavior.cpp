/*
 * Holds a long upload just under the speed at which the socket last refused more data. beforeSend
 * comes ahead of each piece and afterSend behind it, while afterWouldBlock turns the average speed
 * so far into a limit. Until that has happened, pieces go out unpaced, apart from the slow start.
 */
#include "net/tcp/_zvSockBulkSendBehavior.h"

#include <algorithm>
#include <climits>

#include "core/platform/Psdk.h"

// Less than this says nothing about a rate.
static constexpr int64_t kMeasuredFrom = 65536;

void _zvSockBulkSendBehavior::enable(bool on, bool slowStart) {
    if (on == m_enabled) return;
    if (on) m_bytesSent = 0;
    m_enabled = on;
    m_slowStart = slowStart;
}

int64_t _zvSockBulkSendBehavior::bytesPerMs() const {
    constexpr int64_t kAssumed = 4096;
    // Unsigned subtraction stays right when the tick count wraps past zero. In the first
    // millisecond the assumed rate avoids a division by zero.
    const unsigned int ms = Psdk::getTickCount() - m_startTick;
    return ms == 0 ? kAssumed : m_bytesSent / ms;
}

void _zvSockBulkSendBehavior::setLimit(int64_t bytesPerSec) {
    constexpr int64_t kLowestLimit = 10485760;
    m_throttle.setMaxBytesPerSec(static_cast<int>(std::clamp<int64_t>(bytesPerSec, kLowestLimit, INT_MAX)));
    m_rateTick = Psdk::getTickCount();
}

bool _zvSockBulkSendBehavior::beforeSend(unsigned int n, ProgressMonitor* monitor, LogBase& log) {
    constexpr int64_t kSlowStartBytes = 262144, kSlowStartBytesPerMs = 2048;
    constexpr unsigned int kRaiseEveryMs = 5000;
    if (m_bytesSent == 0) m_startTick = Psdk::getTickCount();
    if (m_bytesSent <= kMeasuredFrom) return true;
    if (m_slowStart && m_bytesSent <= kSlowStartBytes && m_bulkWouldBlockCount == 0) {
        if (bytesPerMs() > kSlowStartBytesPerMs) Psdk::sleepMs(1);
        return true;
    }
    const int64_t limit = m_throttle.getMaxBytesPerSec();
    if (limit == 0) return true;
    // Every 5 s the limit grows by a 59th, for example from 10485760 to 10663484.
    if (Psdk::getTickCount() - m_rateTick >= kRaiseEveryMs) setLimit(limit * 60 / 59);
    return !m_throttle.waitForGo(n, monitor, log);
}

void _zvSockBulkSendBehavior::afterWouldBlock() {
    constexpr int64_t kPacedFromBytesPerMs = 128, kJustBelowASecondMs = 972;
    ++m_bulkWouldBlockCount;
    // At 20000 bytes per ms the limit becomes 19440000 per second.
    if (m_bytesSent >= kMeasuredFrom && bytesPerMs() > kPacedFromBytesPerMs)
        setLimit(bytesPerMs() * kJustBelowASecondMs);
}
