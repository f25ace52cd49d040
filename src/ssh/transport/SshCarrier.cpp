#include "ssh/transport/SshCarrier.h"

#include <algorithm>
#include <utility>

#include "core/log/LogNull.h"
#include "core/progress/ProgressMonitor.h"

namespace {

// The socket gets the monitor only to throttle or to tell the rate. Its bytes, which may be other callers', never count
// for the percentage.
class WireParams : public SocketParams {
  public:
    WireParams(ProgressMonitor* monitor, bool isNeeded) : SocketParams(isNeeded ? monitor : nullptr) {
        if (m_progressMonitor) m_wasSuppressed = std::exchange(m_progressMonitor->m_suppressPercent, true);
    }
    ~WireParams() override {
        if (m_progressMonitor) m_progressMonitor->m_suppressPercent = m_wasSuppressed;
    }

    SshCarrier::Outcome outcome() const {
        if (m_fatalError) return SshCarrier::kLost;
        return m_connectionClosed ? SshCarrier::kClosed : SshCarrier::kFine;
    }

  private:
    bool m_wasSuppressed = false;
};

}  // namespace

SshCarrier::Outcome SshSocketCarrier::send(SshBytes bytes, unsigned int& numSent, ProgressMonitor* monitor,
                                           LogBase& log) {
    constexpr unsigned int kThrottledChunk = 8192;
    constexpr bool kNoWait = true;
    const bool isThrottled = m_socket.m_sendThrottle.getMaxBytesPerSec() > 0;
    WireParams params(monitor, isThrottled || m_socket.m_enablePerf);
    const unsigned int n = isThrottled ? std::min(bytes.size, kThrottledChunk) : bytes.size;
    if (m_socket.sockSend(bytes.data, n, ZelvaneSocket::kBulkChunk, kNoWait, 0, numSent, log, params)) return kFine;
    if (m_socket.isInvalidSocket() && params.outcome() == kFine) return kLost;  // another thread has closed it
    return params.outcome();
}

SshCarrier::Outcome SshSocketCarrier::receive(DataBuffer& out, ProgressMonitor* monitor, LogBase& log) {
    WireParams params(monitor, m_socket.m_recvThrottle.getMaxBytesPerSec() > 0 || m_socket.m_enablePerf);
    unsigned int n = m_readSize;
    unsigned char* const room = out.getAppendPtr(n);
    if (!room) return kLost;
    if (!m_socket.sockRecv_nb(room, n, true, 0, params, log)) return params.outcome();
    out.addToSize(n);
    if (n == m_readSize) m_readSize = std::min(2 * n, ZelvaneSocket::kBulkChunk);
    return kFine;
}

bool SshSocketCarrier::wait(NetSystem::Readiness what, unsigned int ms) {
    SocketParams params(nullptr);
    LogNull quiet;
    return m_socket.waitUntilReady(what, ms, params, quiet) || !params.m_timedOut;
}
