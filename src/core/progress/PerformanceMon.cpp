/*
 * Averages a transfer's rate over several chunks and hands it to the progress event.
 * beginPerformanceChunk opens a chunk, the update calls add to it through addBytes, and
 * endPerformanceChunk folds it into m_prevMs and m_prevBytes when there is a listener. The time
 * between an end and the next begin is left out, since the begin restarts the chunk's clock.
 * checkFireEvent spaces out and raises the events; without a listener, updateLastCallbackInfo only
 * stores the figures.
 */
#include "core/progress/PerformanceMon.h"

#include "core/log/LogBase.h"
#include "core/log/LogNull.h"
#include "core/platform/Psdk.h"
#include "core/progress/ProgressEvent.h"
#include "core/progress/ProgressMonitor.h"
#include "zelvane/ZvSettings.h"

// A monitor without a sink still yields its own event, so null means no monitor or a dead one.
static ProgressEvent* listener(ProgressMonitor* monitor) { return monitor ? monitor->getProgEvent_CAREFUL() : nullptr; }

PerformanceMon::PerformanceMon() : m_chunkStartTick(Psdk::getTickCount()) {}

const char* PerformanceMon::byKind(const char* send, const char* receive, const char* other) const {
    if (m_kind == kSend) return send;
    return m_kind == kReceive ? receive : other;
}

void PerformanceMon::resetPerformanceMon(LogBase& log) {
    if (ZvSettings::m_verboseProgress)
        log.LogInfo(byKind("resetSendPerfMon", "resetReceivePerfMon", "resetPerformanceMon"));
    m_prevMs = m_prevBytes = m_chunkBytes = 0;
    m_lastEventTick = 0;
    m_lastReportedBytes = m_lastReportedRate = 0;
    m_chunkStartTick = Psdk::getTickCount();
}

void PerformanceMon::beginPerformanceChunk(LogBase& log) {
    if (ZvSettings::m_verboseProgress) log.LogInfo("beginPerformanceChunk");
    m_chunkBytes = 0;
    m_lastEventTick = 0;
    m_chunkStartTick = Psdk::getTickCount();
}

void PerformanceMon::addBytes(uint64_t n, const char* logName, ProgressMonitor* monitor, LogBase& log) {
    if (n == 0) return;
    if (ZvSettings::m_verboseProgress) log.LogDataInt64(logName, static_cast<long long>(n));
    m_chunkBytes += n;
    if (ProgressEvent* event = listener(monitor))
        checkFireEvent(false, event, log);
    else
        updateLastCallbackInfo();
}

void PerformanceMon::updatePerformance32(unsigned int n, ProgressMonitor* monitor, LogBase& log) {
    addBytes(n, byKind("updateSendPerf", "updateReceivePerf", "updatePerformance32"), monitor, log);
}

void PerformanceMon::updatePerformance32_2(unsigned int a, unsigned int b, ProgressMonitor* monitor, LogBase& log) {
    // Widened before the product, which may not fit 32 bits: 70000 * 70000 is 4900000000.
    addBytes(static_cast<uint64_t>(a) * b, "updatePerformance32_2", monitor, log);
}

// False when the rate is beyond what the events can carry.
bool PerformanceMon::measure(unsigned int now, uint64_t& bytes, uint64_t& rate) const {
    bytes = m_prevBytes + m_chunkBytes;
    // The subtraction in 32 bits survives one wrap of the tick count: from 0xFFFFFFF0 to 0x10
    // gives 32 ms. With 500 ms and 3000 bytes from before, 1500 ms and 1000 bytes here give 4000 *
    // 1000 / 2000 = 2000 bytes per second.
    uint64_t ms = m_prevMs + (now - m_chunkStartTick);
    rate = bytes * 1000 / (ms ? ms : 1);
    return rate <= 0xFFFFFFFFu;
}

void PerformanceMon::checkFireEvent(bool force, ProgressEvent* event, LogBase& log) {
    if (!event) return;
    const bool verbose = ZvSettings::m_verboseProgress;
    unsigned int now = Psdk::getTickCount();
    // The tick count wrapped or went back: the totals are dropped and nothing is raised. A forced
    // call goes on, since measure copes with a wrap.
    if (!force && (now < m_chunkStartTick || now < m_lastEventTick)) {
        resetPerformanceMon(log);
        return;
    }
    if (verbose) log.LogInfo("checkFireEvent...");
    if (!force && now - m_lastEventTick < m_minEventIntervalMs) return;
    // Set before the next test, so an update in the chunk's first millisecond uses up the
    // interval: begun and updated at 5000, the next unforced report comes at 5400 or later.
    m_lastEventTick = now;
    if (!force && now == m_chunkStartTick) return;

    uint64_t bytes, rate;
    if (!measure(now, bytes, rate)) return;
    if (verbose) log.LogDataInt64("bytesPerSec", static_cast<long long>(rate));
    // Equal figures are not sent twice, as when forcePerfUpdate directly follows a report. Any
    // kind but kSend is reported as receiving.
    if (bytes != m_lastReportedBytes || rate != m_lastReportedRate) {
        auto count = static_cast<long long>(bytes);
        auto perSec = static_cast<unsigned int>(rate);
        if (m_kind == kSend) {
            if (verbose) log.LogInfo("firing peSendRate");
            event->pevSendRate(count, perSec);
        } else {
            if (verbose) log.LogInfo("firing peReceiveRate");
            event->pevReceiveRate(count, perSec);
        }
        event->_progressInfoInt64(m_kind == kSend ? "SendByteCount" : "RcvByteCount", count);
        event->_progressInfoInt64(m_kind == kSend ? "SendBytesPerSec" : "RcvBytesPerSec", perSec);
        m_lastReportedBytes = bytes;
    }
    m_lastReportedRate = rate;
}

void PerformanceMon::updateLastCallbackInfo() {
    unsigned int now = Psdk::getTickCount();
    if (now < m_chunkStartTick) {
        LogNull discard;
        resetPerformanceMon(discard);
        return;
    }
    uint64_t bytes, rate;
    if (now == m_chunkStartTick || !measure(now, bytes, rate)) return;
    m_lastReportedBytes = bytes;
    m_lastReportedRate = rate;
}

void PerformanceMon::endPerformanceChunk(ProgressMonitor* monitor, LogBase& log) {
    if (ZvSettings::m_verboseProgress) log.LogInfo("endPerformanceChunk");
    ProgressEvent* event = listener(monitor);
    if (!event) return;
    checkFireEvent(true, event, log);
    // Read again, so the time that the handlers took counts for this chunk.
    unsigned int now = Psdk::getTickCount();
    if (now < m_chunkStartTick) {
        resetPerformanceMon(log);
        return;
    }
    m_prevMs += now - m_chunkStartTick;
    m_prevBytes += m_chunkBytes;
    // Now part of m_prevBytes; measure adds both and would count these bytes twice.
    m_chunkBytes = 0;
    m_lastEventTick = 0;
    m_chunkStartTick = now;
}

void PerformanceMon::forcePerfUpdate(ProgressMonitor* monitor, LogBase& log) {
    ProgressEvent* event = listener(monitor);
    if (!event) return;
    if (ZvSettings::m_verboseProgress) log.LogInfo("forcePerfUpdate");
    checkFireEvent(true, event, log);
}
