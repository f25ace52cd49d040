#include "net/tls/TlsEndpoint.h"

#include <algorithm>
#include <new>

#include "core/base/ClsRef.h"
#include "core/base/CritSecExitor.h"
#include "core/log/LogContextExitor.h"
#include "core/progress/ProgressMonitor.h"
#include "net/connection/Socket2.h"

// A whole TLS record, and four of them for a connection under load.
static constexpr unsigned int kSmallBuffer = 17 * 1024, kLargeBuffer = 4 * kSmallBuffer;

// The carrier, for the length of one call. At most one of the two is set.
class TlsEndpoint::Carrier {
  public:
    explicit Carrier(const TlsEndpoint& endpoint) {
        CritSecExitor lock(&endpoint.m_carrierLock);
        channel = ClsRef<Socket2>::sharing(endpoint.m_sshChannel);
        if (!channel) tcp = endpoint.m_tcpSocket;
    }

    ZelvaneSocket* tcp = nullptr;
    ClsRef<Socket2> channel;
};

static bool noConnection(SocketParams& params, LogBase& log) {
    log.LogError("No connection anymore.");
    params.m_fatalError = true;
    return false;
}

// ---- The carrier ----

TlsEndpoint::~TlsEndpoint() {
    initializeEndpoint();
    delete m_tcpSocket;
}

void TlsEndpoint::initializeEndpoint() {
    if (Socket2* channel = takeSshTunnel()) channel->decRefCount();
    if (ZelvaneSocket* socket = Carrier(*this).tcp) socket->ensureSocketClosed();
    m_dropReadAhead = true;
}

ZelvaneSocket* TlsEndpoint::getUnderlyingZelvaneSocket2() {
    CritSecExitor lock(&m_carrierLock);
    if (m_sshChannel) return m_sshChannel->getUnderlyingZelvaneSocket2();
    if (!m_tcpSocket) m_tcpSocket = new (std::nothrow) ZelvaneSocket;
    return m_tcpSocket;
}

void TlsEndpoint::terminateEndpoint(unsigned int maxWaitMs, ProgressMonitor* monitor, LogBase& log, bool skipFin) {
    const Carrier carrier(*this);
    if (carrier.channel) carrier.channel->sockClose(Farewell::kTcp, maxWaitMs, log, monitor);
    if (carrier.tcp && !carrier.tcp->isInvalidSocket())
        carrier.tcp->terminateConnection(skipFin, maxWaitMs, monitor, log);
    m_dropReadAhead = true;
}

bool TlsEndpoint::sendFinOnly(LogBase& log) {
    if (ZelvaneSocket* socket = Carrier(*this).tcp) socket->sendFinOnly(log);
    return true;
}

bool TlsEndpoint::tlsIsConnected(LogBase& log) {
    if (numReadAhead()) return true;
    const Carrier carrier(*this);
    return carrier.channel ? carrier.channel->isSock2Connected(true, log)
                           : carrier.tcp && carrier.tcp->sockIsConnected(log);
}

bool TlsEndpoint::isInvalidSocket() {
    const Carrier carrier(*this);
    return carrier.channel ? carrier.channel->isInvalidSocket() : !carrier.tcp || carrier.tcp->isInvalidSocket();
}

// ---- Inside an SSH tunnel ----

void TlsEndpoint::setSshTunnel(Socket2* channel) {
    if (channel) channel->incRefCount();
    initializeEndpoint();
    CritSecExitor lock(&m_carrierLock);
    m_sshChannel = channel;
}

void TlsEndpoint::setSshTransport(TunnelTransport* transport) {
    if (!transport) return;
    Socket2* channel = Socket2::createNewSocket2();
    setSshTunnel(channel);
    if (channel) {
        channel->takeSshTunnel(transport, -1);
    } else {
        transport->decRefCount();
    }
}

Socket2* TlsEndpoint::takeSshTunnel() {
    CritSecExitor lock(&m_carrierLock);
    Socket2* channel = m_sshChannel;
    m_sshChannel = nullptr;
    return channel;
}

Socket2* TlsEndpoint::sshChannel() const {
    CritSecExitor lock(&m_carrierLock);
    return m_sshChannel;
}

TunnelTransport* TlsEndpoint::getSshTunnel() {
    const Carrier carrier(*this);
    return carrier.channel ? carrier.channel->getSshTunnel() : nullptr;
}

int TlsEndpoint::getSshChannelNum() {
    const Carrier carrier(*this);
    return carrier.channel ? carrier.channel->getSshChannelNum() : 0;
}

void TlsEndpoint::setSshChannelNum(int channelNum) {
    const Carrier carrier(*this);
    if (carrier.channel) carrier.channel->setSshChannelNum(channelNum);
}

bool TlsEndpoint::sshOpenChannel(const char* host, int port, SshReadParams& readParams, SocketParams& params,
                                 LogBase& log) {
    constexpr unsigned int kPacketSize = 4096;
    const Carrier carrier(*this);
    if (carrier.channel) return carrier.channel->sshOpenChannel(host, port, kPacketSize, readParams, params, log);
    return failWith(log, "Cannot open SSH channel -- no SSH connection exists.");
}

TunnelTransport* TlsEndpoint::sshCloseChannel(SshReadParams& readParams, SocketParams& params, LogBase& log) {
    LogContextExitor context(log, "sshTlsEndpointCloseChannel");
    const Carrier carrier(*this);
    if (!carrier.channel) {
        log.LogError("No SSH tunnel connection exists.");
        return nullptr;
    }
    carrier.channel->sshCloseChannel(readParams, params, log);
    initializeEndpoint();
    return carrier.channel->extractSshTunnel();
}

bool TlsEndpoint::sshCloseTunnel(SocketParams& params, LogBase& log) {
    LogContextExitor context(log, "sshTlsEndpointCloseTunnel");
    const Carrier carrier(*this);
    if (!carrier.channel) {
        log.LogError("No SSH tunnel connection exists.");
        return true;
    }
    initializeEndpoint();
    return carrier.channel->sshCloseTunnel(params, log);
}

// ---- Sending ----

bool TlsEndpoint::tlsSendBytes(const DataBuffer& data, unsigned int idleTimeoutMs, unsigned int& numSent, LogBase& log,
                               SocketParams& params) {
    return tlsSendBytes2(data.getData2(), data.getSize(), idleTimeoutMs, numSent, log, params);
}

bool TlsEndpoint::tlsSendBytes2(const unsigned char* data, unsigned int n, unsigned int idleTimeoutMs,
                                unsigned int& numSent, LogBase& log, SocketParams& params) {
    params.m_sendConnType = SocketParams::kTls;
    numSent = 0;
    const Carrier carrier(*this);
    if (carrier.tcp) return carrier.tcp->sockSend(data, n, 0, false, idleTimeoutMs, numSent, log, params);
    if (!carrier.channel) return noConnection(params, log);
    if (carrier.channel->s2_SendBytes2(data, n, 0, false, idleTimeoutMs, numSent, log, params)) return true;
    numSent = std::max(numSent, 1u);  // a channel doesn't tell how far it came
    return false;
}

// ---- Reading ----

void TlsEndpoint::obeyDropRequest() {
    if (!m_dropReadAhead) return;
    m_numUnread = 0;
    m_readAhead.clear();
    m_dropReadAhead = false;
}

// Moves what is unread to the front. The buffer is large while reads fill it, and small again after a small one.
bool TlsEndpoint::makeRoom(unsigned int needed) {
    const unsigned int capacity = m_readAhead.getBufSize();
    const bool wasFilled = capacity && m_readAhead.getSize() == capacity;
    m_readAhead.removeHead(m_readAhead.getSize() - m_numUnread);
    const bool isQuiet = m_readAhead.empty() && m_lastReadSize < kSmallBuffer / 4;
    const unsigned int wanted = std::max(needed, wasFilled && !isQuiet ? kLargeBuffer : kSmallBuffer);
    const bool fits = isQuiet ? capacity == wanted : capacity >= wanted;
    return fits || m_readAhead.reallocate(wanted);
}

void TlsEndpoint::limitReading(unsigned int totalMs) {
    m_readingLimit.reset();
    if (totalMs) m_readingLimit.emplace(totalMs, nullptr);
}

bool TlsEndpoint::receiveMore(unsigned int needed, unsigned int idleTimeoutMs, SocketParams& params, LogBase& log) {
    if (m_readingLimit) {
        const unsigned int leftMs = m_readingLimit->leftMs();
        params.m_timedOut = leftMs == 0;
        if (params.m_timedOut) return false;
        idleTimeoutMs = idleTimeoutMs ? std::min(idleTimeoutMs, leftMs) : leftMs;
    }
    if (!makeRoom(needed)) {
        log.LogError("Out of memory for receive buffer..");
        log.LogDataUint32("numBytesRequested", needed);
        params.m_fatalError = true;
        return false;
    }
    const unsigned int size = m_readAhead.getSize();
    unsigned int n = m_readAhead.getBufSize() - size;
    const Carrier carrier(*this);
    bool received;
    if (carrier.tcp) {
        received = carrier.tcp->sockRecv_nb(m_readAhead.getData2() + size, n, false, idleTimeoutMs, params, log);
        if (received) m_readAhead.addToSize(n);
    } else if (carrier.channel) {
        received = carrier.channel->receiveBytes2a(m_readAhead, n, idleTimeoutMs, params, log);
        if (m_readAhead.getSize() == size && (params.m_sshChannelEof || params.m_sshChannelClosed)) {
            params.m_connectionClosed = true;
            received = false;
        }
    } else {
        return noConnection(params, log);
    }
    m_lastReadSize = m_readAhead.getSize() - size;
    m_numUnread = m_readAhead.getSize();
    return received || m_lastReadSize;
}

const unsigned char* TlsEndpoint::peek(unsigned int n, unsigned int idleTimeoutMs, SocketParams& params, LogBase& log) {
    obeyDropRequest();
    while (m_numUnread < n) {
        if (!receiveMore(n, idleTimeoutMs, params, log)) return nullptr;
    }
    return firstUnread();
}

void TlsEndpoint::consume(unsigned int n) { m_numUnread -= std::min<unsigned int>(n, m_numUnread); }

bool TlsEndpoint::tlsRecvN(unsigned int n, DataBuffer& out, unsigned int idleTimeoutMs, SocketParams& params,
                           LogBase& log) {
    const unsigned char* bytes = peek(n, idleTimeoutMs, params, log);
    if (!bytes || !out.append(bytes, n)) return false;
    consume(n);
    return true;
}

bool TlsEndpoint::tlsRecvN_nb(unsigned char* dest, unsigned int n, unsigned int idleTimeoutMs, SocketParams& params,
                              LogBase& log) {
    if (n == 0) return true;
    const unsigned char* bytes = dest ? peek(n, idleTimeoutMs, params, log) : nullptr;
    if (!bytes) return false;
    memcpy(dest, bytes, n);
    consume(n);
    return true;
}

bool TlsEndpoint::readToNextEndOfLine(DataBuffer& out, unsigned int idleTimeoutMs, LogBase& log, SocketParams& params) {
    constexpr unsigned int kMostOfALine = 64 * 1024;
    params.initFlags();
    for (unsigned int n = 1; n <= kMostOfALine; ++n) {
        const unsigned char* bytes = peek(n, idleTimeoutMs, params, log);
        if (!bytes) return false;
        if (bytes[n - 1] == '\n') return tlsRecvN(n, out, idleTimeoutMs, params, log);
        if (n == m_numUnread && params.spAbortCheck(log)) {
            params.m_aborted = true;
            return false;
        }
    }
    log.LogError("The line is too long.");
    params.m_fatalError = true;
    return false;
}

bool TlsEndpoint::addReadAhead(const DataBuffer& bytes) {
    obeyDropRequest();
    if (!m_readAhead.append(bytes)) return false;
    m_numUnread += bytes.getSize();
    return true;
}

bool TlsEndpoint::takeReadAhead(DataBuffer& out) {
    obeyDropRequest();
    if (!out.append(firstUnread(), m_numUnread)) return false;
    m_numUnread = 0;
    m_readAhead.clearWithDeallocate();
    return true;
}

bool TlsEndpoint::pollDataAvailable(SocketParams& params, LogBase& log) {
    return waitForDataHB(ZelvaneSocket::kPollOnce, params, log);
}

bool TlsEndpoint::waitForDataHB(unsigned int maxWaitMs, SocketParams& params, LogBase& log) {
    return numReadAhead() || waitForMoreData(maxWaitMs, params, log);
}

bool TlsEndpoint::waitForMoreData(unsigned int maxWaitMs, SocketParams& params, LogBase& log) {
    const bool polls = maxWaitMs == ZelvaneSocket::kPollOnce;
    const Carrier carrier(*this);
    if (carrier.channel) {
        return polls ? carrier.channel->pollDataAvailable(params, log)
                     : carrier.channel->waitForDataHB(maxWaitMs, params, log);
    }
    if (!carrier.tcp) return noConnection(params, log);
    return polls ? carrier.tcp->pollDataAvailable(params, log) : carrier.tcp->waitReadableMsHB(maxWaitMs, params, log);
}
