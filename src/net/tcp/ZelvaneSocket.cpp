// State, options and closing.
#include "net/tcp/ZelvaneSocket.h"

#include <zelvane/ZvSettings.h>

#include "core/base/BusyFlag.h"
#include "core/log/LogContextExitor.h"
#include "core/log/LogNull.h"
#include "net/tcp/SlicedWait.h"
#include "net/tcp/ZelvaneFdSet.h"
#include "net/tcp/ZelvaneSocketUse.h"

static constexpr unsigned int kBriefFarewellMs = 10;

std::atomic<bool> ZelvaneSocket::m_discoveredOnlyIpv4{false};

ZelvaneSocket::ZelvaneSocket()
    : m_sndBufSize(static_cast<unsigned int>(ZvSettings::m_socketSendBufSize)),
      m_rcvBufSize(static_cast<unsigned int>(ZvSettings::m_socketRecvBufSize)) {
    m_recvPerf.m_kind = PerformanceMon::kReceive;
    m_sendPerf.m_kind = PerformanceMon::kSend;
}

ZelvaneSocket::~ZelvaneSocket() {
    if (isInvalidSocket()) return;
    LogNull quiet;
    terminateConnection(false, kBriefFarewellMs, nullptr, quiet);
}

// The object has no socket when this is called.
void ZelvaneSocket::adopt(Descriptor* descriptor) {
    CritSecExitor lock(&m_descriptorLock);
    m_finSent = m_peerClosed = false;
    m_lostBy = SocketParams::kNoError;
    m_lastWords.clearWithDeallocate();
    m_descriptor = descriptor;
    m_handle = descriptor ? descriptor->handle : kNoNetHandle;
}

ZelvaneSocket::Descriptor* ZelvaneSocket::detach() {
    CritSecExitor lock(&m_descriptorLock);
    Descriptor* const descriptor = m_descriptor;
    m_descriptor = nullptr;
    m_handle = kNoNetHandle;
    m_connected = m_listening = false;
    return descriptor;
}

bool ZelvaneSocket::TakeSocket(ZelvaneSocket& other) {
    if (&other == this) return true;
    LogNull quiet;
    terminateConnection(false, kBriefFarewellMs, nullptr, quiet);
    const bool connected = other.m_connected;
    adopt(other.detach());
    m_connected = connected;
    m_peerClosed = other.m_peerClosed.load();
    m_lostBy = other.m_lostBy.load();
    m_lastConnectedIp.setString(other.m_lastConnectedIp);
    m_acceptedForTls = other.m_acceptedForTls;
    m_enablePerf = other.m_enablePerf.load();
    m_noDelay = other.m_noDelay;
    m_keepAlive = other.m_keepAlive;
    m_sndBufSize = other.m_sndBufSize;
    m_rcvBufSize = other.m_rcvBufSize;
    setMaxSendBandwidth(static_cast<int>(other.m_sendThrottle.getMaxBytesPerSec()));
    setMaxRecvBandwidth(static_cast<int>(other.m_recvThrottle.getMaxBytesPerSec()));
    return true;
}

// ---- State ----

bool ZelvaneSocket::assertSocketExists(LogBase& log) const {
    if (!isInvalidSocket()) return true;
    return failWith(log, "No socket exists..");
}

bool ZelvaneSocket::sockIsConnected(LogBase& log) {
    if (!m_connected || m_closing) return false;
    if (log.m_recvNoMsgPeek || m_sending || m_receiving) return true;
    NetError error;
    unsigned int got = 0;
    {
        const Use use(*this);
        if (!use) return false;
        unsigned char next;
        error = NetSystem::peek(use.handle(), &next, 1, got);
        if (use.wasGivenUp()) return false;
    }
    if (got > 0 || error.kind == NetError::kWouldBlock) return true;
    if (error) {
        LogContextExitor context(log, "isConnected_recv_peek");
        noteLoss(error, nullptr, log);
    } else {
        passiveClose(log);
    }
    return false;
}

static void tell(const NetAddress& address, StringBuffer& ip, int& port) {
    address.appendText(ip);
    port = address.port;
}

bool ZelvaneSocket::GetPeerName(StringBuffer& ip, int& port) const {
    ip.clear();
    port = 0;
    const Use use(*this);
    NetAddress address;
    if (!use || NetSystem::peerAddress(use.handle(), address)) return false;
    tell(address, ip, port);
    return true;
}

bool ZelvaneSocket::GetSockName2(StringBuffer& ip, int& port, LogBase& log) const {
    ip.clear();
    port = 0;
    const Use use(*this);
    if (!use) return failWith(log, "Cannot get socket name: INVALID_SOCKET.");
    NetAddress address;
    if (const NetError error = NetSystem::ownAddress(use.handle(), address)) {
        log.LogError("Failed to getsockname");
        reportSocketError(error, nullptr, log);
        return false;
    }
    tell(address, ip, port);
    return true;
}

bool ZelvaneSocket::addToFdSet(ZelvaneFdSet& set, int objectId) const { return set.fd_Set(m_handle, objectId); }
bool ZelvaneSocket::isFdSet(const ZelvaneFdSet& set) const { return set.isSet(m_handle); }

// ---- Errors ----

static SocketParams::ErrorKind kindOf(const NetError& error) {
    switch (error.kind) {
        case NetError::kReset:
            return SocketParams::kReset;
        case NetError::kAborted:
            return SocketParams::kConnAborted;
        case NetError::kWouldBlock:
            return SocketParams::kWouldBlock;
        default:
            return SocketParams::kOther;
    }
}

void ZelvaneSocket::reportSocketError(const NetError& error, SocketParams* params, LogBase& log) {
    if (params) params->m_socketErrorKind = kindOf(error);
    if (log.isDiscarding()) return;
    StringBuffer text;
    NetSystem::appendErrorText(error, text);
    log.LogDataLong("socketErrno", error.number);
    log.LogDataSb("socketError", text);
}

void ZelvaneSocket::noteLoss(const NetError& error, SocketParams* params, LogBase& log) {
    m_lostBy = kindOf(error);
    m_connected = false;
    reportSocketError(error, params, log);
    if (params) params->m_fatalError = true;
}

// ---- Options ----

bool ZelvaneSocket::setOption(NetSystem::Option option, int value) {
    const Use use(*this);
    return use && !NetSystem::setOption(use.handle(), option, value);
}

void ZelvaneSocket::setNoDelay(bool on, LogBase& log) {
    m_noDelay = on;
    if (setOption(NetSystem::kNoDelay, on) && log.m_verboseLogging)
        log.LogInfo(on ? "Turning on TCP_NODELAY." : "Turning off TCP_NODELAY.");
}

bool ZelvaneSocket::SetKeepAlive(bool on) {
    m_keepAlive = on;
    setOption(NetSystem::kKeepAlive, on);
    return !isInvalidSocket();
}

void ZelvaneSocket::put_SoReuseAddr(bool on) {
    m_reuseAddress = on;
    setOption(NetSystem::kReuseAddress, on);
}

static constexpr unsigned int kPage = 4096;
static constexpr unsigned int kLargestBuffer = 8388608;

static unsigned int toBufferSize(unsigned int size) { return std::min(size / kPage * kPage, kLargestBuffer); }

void ZelvaneSocket::applyBufferSize(NetSystem::Option option, unsigned int size, LogBase& log) {
    if (size < kPage || size > kLargestBuffer) return;
    size = toBufferSize(size);
    if (!setOption(option, static_cast<int>(size)) || !log.m_verboseLogging) return;
    const bool forSending = option == NetSystem::kSendBuffer;
    log.LogInfo(forSending ? "Setting SO_SNDBUF size" : "Setting SO_RCVBUF size");
    log.LogDataUint32(forSending ? "sendBufSize" : "recvBufSize", size);
}

// Setting a size ends the system's own tuning, and Linux cuts it to far less than long links need.
void ZelvaneSocket::applyOwnBufferSizes(bool send, bool receive, LogBase& log) {
    constexpr unsigned int kDefaultSend = 262144, kDefaultReceive = 4194304;
    if (receive && m_rcvBufSize != kDefaultReceive) applyBufferSize(NetSystem::kReceiveBuffer, m_rcvBufSize, log);
    if (send && m_sndBufSize != kDefaultSend) applyBufferSize(NetSystem::kSendBuffer, m_sndBufSize, log);
}

void ZelvaneSocket::put_sockSndBufSize(unsigned int size, LogBase& log) {
    if (size == m_sndBufSize) return;
    m_sndBufSize = size;
    applyBufferSize(NetSystem::kSendBuffer, size, log);
}

void ZelvaneSocket::put_sockRcvBufSize(unsigned int size, LogBase& log) {
    if (size == m_rcvBufSize) return;
    m_rcvBufSize = size;
    applyBufferSize(NetSystem::kReceiveBuffer, size, log);
}

void ZelvaneSocket::setSoSndBuf(unsigned int size, LogBase& log) {
    if (size >= kPage) put_sockSndBufSize(toBufferSize(size), log);
}

void ZelvaneSocket::setSoRcvBuf(unsigned int size, LogBase& log) {
    if (size >= kPage) put_sockRcvBufSize(toBufferSize(size), log);
}

void ZelvaneSocket::logSocketOptions(LogBase& log) const {
    static constexpr struct {
        NetSystem::Option option;
        const char* name;
    } kOptions[] = {{NetSystem::kSendBuffer, "SO_SNDBUF"},
                    {NetSystem::kReceiveBuffer, "SO_RCVBUF"},
                    {NetSystem::kNoDelay, "TCP_NODELAY"},
                    {NetSystem::kKeepAlive, "SO_KEEPALIVE"}};
    const Use use(*this);
    if (!use || log.isDiscarding()) return;
    LogContextExitor context(log, "socketOptions");
    for (const auto& entry : kOptions) {
        int value = 0;
        if (!NetSystem::getOption(use.handle(), entry.option, value)) log.LogDataLong(entry.name, value);
    }
}

// ---- Transfer rates ----

void ZelvaneSocket::resetPerformanceMon(bool forReceive, LogBase& log) {
    performanceMon(forReceive).resetPerformanceMon(log);
}

void ZelvaneSocket::beginPerformanceChunk(bool forReceive, LogBase& log) {
    performanceMon(forReceive).beginPerformanceChunk(log);
}

void ZelvaneSocket::endPerformanceChunk(bool forReceive, ProgressMonitor* monitor, LogBase& log) {
    performanceMon(forReceive).endPerformanceChunk(monitor, log);
}

void ZelvaneSocket::forcePerfUpdate(bool forReceive, ProgressMonitor* monitor, LogBase& log) {
    if (m_enablePerf && monitor) performanceMon(forReceive).forcePerfUpdate(monitor, log);
}

// ---- Closing ----

NetError ZelvaneSocket::closeDescriptor() {
    Descriptor* const descriptor = detach();
    if (!descriptor) return {};
    descriptor->givenUp = true;
    if (descriptor->references > 1) NetSystem::shutdown(descriptor->handle, NetSystem::kBothWays);  // wakes the others
    return descriptor->release();
}

void ZelvaneSocket::ensureSocketClosed() { closeDescriptor(); }

bool ZelvaneSocket::passiveClose(LogBase& log) {
    if (isInvalidSocket()) return true;
    LogContextExitor context(log, "passiveClose");
    m_peerClosed = true;
    if (const NetError error = closeDescriptor()) {
        log.LogError("error on closesocket.");
        reportSocketError(error, nullptr, log);
        return false;
    }
    if (log.m_verboseLogging) log.LogInfo("Passive socket closing complete.");
    return true;
}

bool ZelvaneSocket::sendFinOnly(LogBase& log) {
    LogContextExitor context(log, "sendFinOnly");
    const Use use(*this);
    if (!use) return true;
    if (m_finSent.exchange(true)) {
        log.LogInfo("Already sent FIN.");
        return true;
    }
    const NetError error = NetSystem::shutdown(use.handle(), NetSystem::kSending);
    if (!error) return true;
    log.LogError("error on socket shutdown(SD_SEND).");
    noteLoss(error, nullptr, log);
    closeDescriptor();
    return false;
}

// Closing with unread data would reset the connection, and the peer could lose what we sent last.
bool ZelvaneSocket::receiveAfterFin(const Use& use, unsigned int maxWaitMs, ProgressMonitor* monitor, LogBase& log) {
    constexpr unsigned int kLongestMs = 30000;
    SlicedWait wait(maxWaitMs == 0 ? kLongestMs : std::min(maxWaitMs, kLongestMs), monitor);
    SocketParams params(monitor);
    do {
        unsigned char dropped[16384];
        unsigned int got = 0;
        const NetError error = NetSystem::receive(use.handle(), dropped, sizeof dropped, got);
        if (!error && got == 0) {
            if (log.m_verboseLogging) log.LogInfo("TCP connection cleanly closed by peer.");
            return true;
        }
        if (!error) continue;
        NetWaitEntry entry{use.handle()};
        int numReady = 0;
        if (error.kind != NetError::kWouldBlock ||
            NetSystem::wait(&entry, 1, NetSystem::kReadable, wait.nextSliceMs(), numReady))
            return false;
    } while (!wait.isOver() && !params.spAbortCheck(log));
    return false;
}

bool ZelvaneSocket::terminateConnection(bool skipFin, unsigned int maxWaitMs, ProgressMonitor* monitor, LogBase& log) {
    if (isInvalidSocket()) return true;
    const BusyFlag closing(m_closing);
    if (!closing) return true;
    LogContextExitor context(log, "terminateConnection");

    const bool wasListening = m_listening;
    bool clean = true;
    if (const Use use(*this); use && !wasListening && !skipFin && !m_finSent.exchange(true)) {
        const NetError error = NetSystem::shutdown(use.handle(), NetSystem::kSending);
        if (error && log.m_verboseLogging) {  // the peer was faster
            log.LogError("error on socket shutdown.");
            reportSocketError(error, nullptr, log);
        }
        clean = !error && receiveAfterFin(use, maxWaitMs, monitor, log);
    }
    if (log.hasOption("AbortiveClose")) setOption(NetSystem::kResetOnClose, 1);
    if (const NetError error = closeDescriptor()) {
        log.LogError("error on closesocket.");
        reportSocketError(error, nullptr, log);
        clean = false;
    }
    if (log.m_verboseLogging) {
        log.LogInfo(wasListening ? "Closed listen socket."
                    : clean      ? "Cleanly terminated TCP connection."
                                 : "Terminated TCP connection.");
    }
    return clean;
}
