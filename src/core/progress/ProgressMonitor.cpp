/*
 * Counts finished work against a total, scales it to a percent value and raises an event when that
 * value reaches a new high. consumeProgress and setAmountConsumed both go through advanceTo, which
 * decides, and reportPercent, which raises the event and records the handler's answer. Every way
 * of stopping ends in m_aborted, which the work and check methods answer. Two clocks space out the
 * abort-check events: m_lastCallbackTick is renewed by percent events too, m_lastAbortCheckTick
 * only by fireAbortCheck. A monitor that is no longer alive does no work.
 */
#include "core/progress/ProgressMonitor.h"

#include <algorithm>
#include <new>

#include "core/log/LogBase.h"
#include "core/platform/Psdk.h"
#include "core/progress/RaiseEvent.h"
#include "core/threads/_zvThreadPool.h"
#include "zelvane/ZvSettings.h"

static constexpr unsigned int kDefaultScale = 100;
static constexpr int64_t kDefaultTotal = 100;

ProgressMonitor::ProgressMonitor() { initializePm(nullptr, 0, kDefaultScale, kDefaultTotal); }

ProgressMonitor::ProgressMonitor(ProgressEvent* sink, unsigned int heartbeatMs, unsigned int scale, int64_t total)
    : m_inPoolTask(sink && sink->isAsyncProgressEvent()) {
    initializePm(sink, heartbeatMs, scale, total);
}

ProgressMonitor::~ProgressMonitor() { m_event = nullptr; }

ProgressMonitor* ProgressMonitor::createNewObject(ProgressEvent* sink, unsigned int heartbeatMs, unsigned int scale,
                                                  int64_t total) {
    return new (std::nothrow) ProgressMonitor(sink, heartbeatMs, scale, total);
}

void ProgressMonitor::initializePm(ProgressEvent* sink, unsigned int heartbeatMs, unsigned int scale, int64_t total) {
    static constexpr unsigned int kMinScale = 10, kMaxScale = 100000;
    if (!isAlive()) return;
    m_event = sink ? sink : &m_ownEvent;
    m_heartbeatMs = heartbeatMs;
    // A scale below the minimum becomes the default, not the minimum: 5 gives 100, while 500000
    // gives 100000.
    m_percentScale = scale < kMinScale ? kDefaultScale : std::min(scale, kMaxScale);
    m_totalAmount = total < 0 ? 0 : total;
    m_consumed = 0;
    m_resumeAmount = 0;
    m_lastPercent = 0;
    m_aborted = m_saidWhy = false;
    m_suppressPercent = false;
    m_noAbortCheck = false;
    m_holdFinalPercent = false;
    m_lastCallbackTick = Psdk::getTickCount();
    m_lastAbortCheckTick = 0;
}

// ---- Work done ----

unsigned int ProgressMonitor::percentConsumed64(int64_t consumed, int64_t total) const {
    static constexpr int64_t kMaxExact = 1000000;  // the product below stays far from the limits of 64 bits
    if (!isAlive()) return 0;
    // The total is tested first, so 0 of 0 counts as complete.
    if (total <= 0 || consumed >= total) return m_percentScale;
    if (consumed <= 0) return 0;
    // Both are shortened together, which keeps their ratio nearly the same: 5000000 of 20000000
    // becomes 50000 of 200000, and a scale of 100 gives 25.
    for (; total > kMaxExact; total /= 10) consumed /= 10;
    return static_cast<unsigned int>(m_percentScale * consumed / total);
}

void ProgressMonitor::progressReset(int64_t total, LogBase& log) {
    if (!isAlive()) return;
    if (ZvSettings::m_verboseProgress) log.LogDataInt64("progressReset", total);
    m_totalAmount = total < 0 ? 0 : total;
    m_consumed = 0;
    m_aborted = false;
    m_lastPercent = 0;
    // The resumed part is counted again at once: 250 of a total of 1000 reports 25 percent.
    // m_lastPercent has to be 0 by then, or advanceTo could take the value for an old one.
    if (m_resumeAmount == 0) return;
    if (m_resumeAmount > m_totalAmount) m_resumeAmount = m_totalAmount;
    if (m_resumeAmount < 0) m_resumeAmount = 0;
    // Not read afterwards, because setAmountConsumed also leaves a handler's yes in m_aborted for
    // the next check.
    bool abort = false;
    setAmountConsumed(m_resumeAmount, abort, log);
}

void ProgressMonitor::addToTotal_32(unsigned int n) {
    if (isAlive()) m_totalAmount += n;
}

// Answers true when the amount reaches a percent value that hasn't been reported before.
bool ProgressMonitor::advanceTo(int64_t consumed, const char* logName, LogBase& log) {
    unsigned int before = currentPercentDone();
    m_consumed = consumed;
    unsigned int after = currentPercentDone();
    // The second test matters after addToTotal_32: with 50 of 100 reported, a total of 200 brings
    // the value down to 25, and nothing is raised until it passes 50 again.
    if (after <= before || after <= m_lastPercent) return false;
    m_lastCallbackTick = Psdk::getTickCount();
    // A final percent that is held back still renews the tick and answers true, so consumeProgress
    // raises no abort check in its place.
    if (!m_holdFinalPercent || after != m_percentScale) reportPercent(after, logName, log);
    return true;
}

void ProgressMonitor::reportPercent(unsigned int percent, const char* logName, LogBase& log) {
    m_lastPercent = percent;
    if (ZvSettings::m_verboseProgress) log.LogDataUint32(logName, percent);
    // A variable of its own, so that a handler which leaves it false cannot take back an earlier
    // stop.
    bool abort = false;
    raiseEvent(m_event, [&](ProgressEvent& event) { event.pevPercentDone(static_cast<int>(percent), abort); });
    if (abort) m_aborted = true;
}

bool ProgressMonitor::consumeProgress(int64_t n, LogBase& log) {
    if (!isAlive()) return false;
    if (n < 0) n = 0;
    bool reported = false;
    if (!m_suppressPercent && m_totalAmount > 0) {
        bool verbose = ZvSettings::m_verboseProgress;
        if (verbose) log.LogDataInt64("consumeProgress", n);
        int64_t remaining = m_totalAmount - m_consumed;
        // Compared with the remainder, because m_consumed + n could overflow.
        if (n > remaining) {
            if (verbose) {
                log.LogError("Amount consumed is greater than the total.");
                log.LogDataInt64("m_consumed64", n > INT64_MAX - m_consumed ? INT64_MAX : m_consumed + n);
                log.LogDataInt64("m_totalAmount64", m_totalAmount);
            }
            n = remaining;
        }
        reported = advanceTo(m_consumed + n, "percentDoneCB", log);
    }
    if (m_noAbortCheck) return m_aborted;
    // A percent event has already asked the handler whether to stop, so the abort check is raised
    // only when none was due and the sink has heard nothing for longer than the heartbeat.
    if (!reported && m_heartbeatMs && Psdk::getTickCount() - m_lastCallbackTick > m_heartbeatMs) fireAbortCheck();
    return stopRequested(log);
}

bool ProgressMonitor::consumeProgressA(int64_t n, LogBase& log) {
    if (!isAlive()) return false;
    bool suppressed = m_suppressPercent;
    m_suppressPercent = false;
    bool stop = consumeProgress(n, log);
    m_suppressPercent = suppressed;
    return stop;
}

void ProgressMonitor::consumeProgressNoAbort(int64_t n, LogBase& log) {
    if (!isAlive() || m_suppressPercent || n < 0) return;
    // Skips the abort check and the other sources of a stop. A percent event can still go out, and
    // its handler's yes stays in m_aborted.
    m_noAbortCheck = true;
    consumeProgress(n, log);
    m_noAbortCheck = false;
}

void ProgressMonitor::consumeRemaining(LogBase& log) {
    if (!isAlive()) return;
    consumeProgressNoAbort(m_totalAmount - m_consumed, log);
    if (!m_holdFinalPercent) return;
    m_lastCallbackTick = Psdk::getTickCount();
    bool aborted = m_aborted;  // it is too late to stop
    reportPercent(m_percentScale, "consumeRemainingCB", log);
    m_aborted = aborted;
}

void ProgressMonitor::setAmountConsumed(int64_t n, bool& abort, LogBase& log) {
    abort = false;
    if (!isAlive()) return;
    if (n < 0) n = 0;
    if (ZvSettings::m_verboseProgress) log.LogDataInt64("setAmountConsumed", n);
    // Cleared for the call, so that abort tells only what this report's handler answered; the
    // earlier stop is merged back below.
    bool aborted = m_aborted;
    m_aborted = false;
    // The amount may also go down, which changes m_consumed but raises nothing.
    advanceTo(n < m_totalAmount ? n : m_totalAmount, "setPercentDoneCB", log);
    abort = m_aborted;
    m_aborted = m_aborted || aborted;
}

// ---- Requests to stop ----

// Says so once: the step that stops would name a callback as the cause.
void ProgressMonitor::obeyRequest(LogBase& log) {
    if (!m_saidWhy) log.LogData("cause", "The application has stopped the call, by AbortCurrent or Cancel.");
    m_aborted = m_saidWhy = true;
}

// Looks for those that others have left: the end of the worker pool, the object's AbortCurrent, which is used up by it,
// and a cancelled task.
bool ProgressMonitor::stopRequested(LogBase& log) {
    if (m_inPoolTask && !m_aborted && _zvThreadPool::isFinalizing()) {
        log.LogInfo("Aborting async method call because the thread pool is being finalized.");
        m_aborted = true;
    }
    // The log's request is used up, but the event's flag stays set: after a progressReset the next
    // check stops the operation again.
    if (log.takeAbortRequest() || (m_event && m_event->isEventAlive() && m_event->m_abortRequested)) obeyRequest(log);
    return m_aborted;
}

bool ProgressMonitor::abortCheck(LogBase& log) {
    if (!isAlive()) return false;
    if (stopRequested(log)) return true;
    // Measured from the last abort check, so frequent percent events don't put it off.
    if (m_heartbeatMs && Psdk::getTickCount() - m_lastAbortCheckTick >= m_heartbeatMs) fireAbortCheck();
    return m_aborted;
}

bool ProgressMonitor::get_Aborted(LogBase& log) {
    if (!isAlive()) {
        log.LogError("Invalid ProgressMonitor Object!");
        return true;
    }
    // Looks only at the log and at what is already known; a cancelled task shows here once
    // stopRequested has seen it.
    if (log.takeAbortRequest()) obeyRequest(log);
    return m_aborted;
}

void ProgressMonitor::fireAbortCheck() {
    if (!isAlive()) return;
    m_lastAbortCheckTick = m_lastCallbackTick = Psdk::getTickCount();
    // The handler gets m_aborted itself, so a stop already decided must not reach it, where it
    // could be cleared.
    if (m_aborted) return;
    raiseEvent(m_event, [&](ProgressEvent& event) { event.pevAbortCheck(m_aborted); });
}

void ProgressMonitor::clearAbort() {
    if (!isAlive()) return;
    m_aborted = false;
    // Only the own event's flag is lowered; a request on the caller's sink stays.
    m_ownEvent.m_abortRequested = false;
}

void ProgressMonitor::forceAsyncAbort() {
    // stopRequested reads the flag of m_event, so this stops only a monitor that was given no
    // sink.
    if (isAlive()) m_ownEvent.m_abortRequested = true;
}

// ---- Events passed on ----

void ProgressMonitor::pprogressInfo(ProgressEvent* sink, const char* name, const char* value) {
    if (name && value) raiseEvent(sink, [&](ProgressEvent& event) { event.pevProgressInfo(name, value); });
}

void ProgressMonitor::progressInfo(const char* name, const char* value) {
    if (isAlive()) pprogressInfo(m_event, name, value);
}

void ProgressMonitor::progressInfoInt64(const char* name, int64_t value) {
    if (isAlive() && name) raiseEvent(m_event, [&](ProgressEvent& event) { event._progressInfoInt64(name, value); });
}

void ProgressMonitor::textData(const char* text) {
    if (isAlive() && text) raiseEvent(m_event, [&](ProgressEvent& event) { event.pevTextData(text); });
}
