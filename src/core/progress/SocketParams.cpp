/*
 * Gathers the outcome of a socket operation in flags that initFlags clears and logSocketResults
 * turns into log lines. Requests to stop come from the log or from the progress monitor, which may
 * be null.
 */
#include "core/progress/SocketParams.h"

#include "core/log/LogBase.h"
#include "core/progress/ProgressMonitor.h"

SocketParams::SocketParams(ProgressMonitor* monitor) : _zvIoParams(monitor) { m_isSocketParams = true; }

void SocketParams::initFlags() {
    m_timedOut = m_aborted = m_fatalError = m_connectionClosed = false;
    m_sendWouldBlock = m_sshChannelClosed = m_sshChannelEof = m_dnsLookupFailed = false;
    m_socketErrorKind = kNoError;
    m_connectFailReason = 0;
}

bool SocketParams::spAbortCheck(LogBase& log) {
    // Only reads the log's request, so it is still there for iop_wasAborted to take; the monitor
    // isn't asked in that case.
    return log.m_abortCurrent || (m_progressMonitor && m_progressMonitor->abortCheck(log));
}

bool SocketParams::isInThreadPoolBgTask() const {
    return m_progressMonitor && m_progressMonitor->isWithinThreadPoolBgTask();
}

bool SocketParams::iop_wasAborted(LogBase& log) {
    // Takes the request and clears it in one step. m_aborted then keeps the answer until
    // initFlags.
    if (log.m_abortCurrent.exchange(false)) m_aborted = true;
    return m_aborted;
}

void SocketParams::logSocketResults(const char* tag, LogBase& log) const {
    const struct {
        bool set;
        const char* text;
    } outcomes[] = {
        {m_timedOut && m_logTimeouts, "Socket operation timeout."},
        {m_aborted, "Socket operation aborted by application."},
        {m_connectionClosed, "Socket connection closed."},
        {m_fatalError, "Socket fatal error."},
        {m_sshChannelEof, "SSH channel EOF."},
        {m_sshChannelClosed, "SSH channel closed."},
        {m_sendWouldBlock, "Socket send would block on poll."},
    };
    for (const auto& outcome : outcomes)
        if (outcome.set) log.LogData(tag, outcome.text);
    // Several outcomes may be listed above, but at most one error follows, and a closed connection
    // goes before a timeout. A timeout together with an abort gives its two lines and no error.
    if (m_connectionClosed)
        log.LogError("The other side has closed the connection.");
    else if (m_timedOut && m_logTimeouts && !m_aborted)
        log.LogError("Timed out while waiting for the other side.");
}
