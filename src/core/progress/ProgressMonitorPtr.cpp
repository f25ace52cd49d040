/*
 * Lets a public call use its monitor without asking whether there is one: most calls pass through
 * to it, and do nothing or turn to the log when it is null. The monitor is created by the
 * constructor or by newAsyncPm_careful and deleted with this object.
 */
#include "core/progress/ProgressMonitorPtr.h"

#include <new>

#include "core/log/LogBase.h"
#include "core/progress/ProgressMonitor.h"

ProgressMonitorPtr::ProgressMonitorPtr(ProgressEvent* sink, unsigned int heartbeatMs, unsigned int scale, int64_t total)
    : m_monitor(sink ? ProgressMonitor::createNewObject(sink, heartbeatMs, scale, total) : nullptr) {}

ProgressMonitorPtr::~ProgressMonitorPtr() { ZelvaneObject::deleteObject(m_monitor); }

ProgressMonitorPtr* ProgressMonitorPtr::createNewObject(ProgressEvent* sink, unsigned int heartbeatMs,
                                                        unsigned int scale, int64_t total) {
    return new (std::nothrow) ProgressMonitorPtr(sink, heartbeatMs, scale, total);
}

void ProgressMonitorPtr::newAsyncPm_careful(unsigned int scale, int64_t total) {
    static constexpr unsigned int kHeartbeatMs = 100;
    // Ends the old monitor first, so a pointer obtained earlier from getPm must not be used after
    // this.
    ZelvaneObject::deleteObject(m_monitor);
    m_monitor = ProgressMonitor::createNewObject(nullptr, kHeartbeatMs, scale, total);
}

void ProgressMonitorPtr::forceAsyncAbort() {
    if (m_monitor) m_monitor->forceAsyncAbort();
}

ProgressMonitor* ProgressMonitorPtr::getPm() {
    // A monitor that is no longer alive is forgotten, not deleted.
    if (m_monitor && !m_monitor->isAlive()) m_monitor = nullptr;
    return m_monitor;
}

bool ProgressMonitorPtr::get_Aborted(LogBase& log) {
    return m_monitor ? m_monitor->get_Aborted(log) : log.takeAbortRequest();
}

bool ProgressMonitorPtr::abortCheck(LogBase& log) {
    if (!m_monitor) return log.takeAbortRequest();
    // The order matters for a dead monitor: get_Aborted answers true for it, abortCheck alone
    // would answer false.
    return m_monitor->get_Aborted(log) || m_monitor->abortCheck(log);
}

void ProgressMonitorPtr::clearAbort() {
    if (m_monitor) m_monitor->clearAbort();
}

void ProgressMonitorPtr::consumeRemaining(LogBase& log) {
    if (m_monitor) m_monitor->consumeRemaining(log);
}

void ProgressMonitorPtr::progressReset(int64_t total, LogBase& log) {
    if (m_monitor) m_monitor->progressReset(total, log);
}

void ProgressMonitorPtr::reInitializePm(ProgressEvent* sink, unsigned int heartbeatMs, unsigned int scale,
                                        int64_t total) {
    // Creates nothing: without a monitor, the new sink gets no events.
    if (m_monitor) m_monitor->initializePm(sink, heartbeatMs, scale, total);
}
