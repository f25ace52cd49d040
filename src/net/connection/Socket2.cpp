// Life, state, listening, changing to and from TLS, and closing.
#include "net/connection/Socket2.h"

#include <algorithm>
#include <new>

#include "core/base/CritSecExitor.h"
#include "core/log/LogContextExitor.h"
#include "core/log/LogNull.h"
#include "core/progress/ProgressMonitor.h"
#include "core/strings/XString.h"
#include "net/tls/TlsArrivals.h"

Socket2::Socket2() : _zvOutput(kConnection) {}

Socket2* Socket2::createNewSocket2() { return new (std::nothrow) Socket2; }

Socket2::~Socket2() {
    constexpr unsigned int kFarewellMs = 60;
    sockCloseNoLogging(Farewell::kTcp, kFarewellMs);
    dropSshTunnel();
    tlsDestroy();
}

// ---- State ----

ZelvaneSocket* Socket2::getUnderlyingZelvaneSocket2() {
    if (m_connType == SocketParams::kTcp && !isTcpSsh()) return &m_tcpSocket;
    if (TunnelTransport* const tunnel = getSshTunnel()) return tunnel->getUnderlyingZelvaneSocket2();
    ZelvaneSocket* const socket = isTls() ? tlsSocket() : nullptr;
    return socket ? socket : &m_tcpSocket;
}

bool Socket2::hasBufferedData() {
    return m_rumBuffer.getViewSize() > 0 || (isTls() && tlsHasBufferedData()) || channelHasBufferedData();
}

bool Socket2::isSock2Connected(bool checkChannel, LogBase& log) {
    if (hasBufferedData()) return true;
    if (isSsh()) return isTunnelConnected(checkChannel, log);
    return isTls() ? tlsIsConnected(log) : m_tcpSocket.sockIsConnected(log);
}

void Socket2::logConnectionType(LogBase& log) {
    log.LogData("ConnectionType", isSsh() ? (isTls() ? "TLS inside SSH Tunnel" : "TCP inside SSH Tunnel")
                                          : (isTls() ? "SSL/TLS" : "Unencrypted TCP/IP"));
}

void Socket2::get_RemoteIpAddress(XString& out) {
    int port = 0;
    GetPeerName(out.getUtf8Sb_rw(), port);
}

int Socket2::get_RemotePort() {
    StringBuffer ip;
    int port = 0;
    GetPeerName(ip, port);
    return port;
}

void Socket2::get_LocalIpAddress(XString& out, LogBase& log) {
    int port = 0;
    GetSockName2(out.getUtf8Sb_rw(), port, log);
}

int Socket2::get_LocalPort(LogBase& log) {
    StringBuffer ip;
    int port = 0;
    GetSockName2(ip, port, log);
    return port;
}

void Socket2::put_IdleTimeoutMs(unsigned int ms) {
    m_idleTimeoutMs = ms;
    if (TunnelTransport* const tunnel = getSshTunnel()) tunnel->setIdleTimeoutMs(ms);
}

void Socket2::setTcpNoDelay(bool on, LogBase& log) {
    m_tcpNoDelay = on;
    bottom().setNoDelay(on, log);
}

// ---- Listening ----

bool Socket2::bindAndListen(const _clsTcp& options, int& port, int backlog, SocketParams& params, LogBase& log) {
    if (isSsh()) return failWith(log, "Cannot bind and listen on an SSH connection.");
    becomePlainTcp(log);
    return m_tcpSocket.listenOnPort(options, port, backlog, params, log);
}

bool Socket2::NewSocketAndListen(const _clsTcp& options, LogBase& log) {
    if (m_connType == SocketParams::kTcp) return m_tcpSocket.NewSocketAndListen(options, log);
    return failWith(log, "Listen socket incorrectly marked as TLS or SSH.");
}

bool Socket2::NewSocketAndListenAtPort(const _clsTcp& options, int port, LogBase& log) {
    return m_connType == SocketParams::kTcp && m_tcpSocket.NewSocketAndListenAtPort(options, port, log);
}

bool Socket2::NewSocketAndListenAtPortRange(const _clsTcp& options, int first, int last, int backlog, int& port,
                                            LogBase& log) {
    port = 0;
    return m_connType == SocketParams::kTcp &&
           m_tcpSocket.NewSocketAndListenAtPortRange(options, first, last, backlog, port, log);
}

Socket2* Socket2::acceptNextConnectionHB(bool useTls, _clsTls& options, bool forTls, unsigned int maxWaitMs,
                                         SocketParams& params, LogBase& log) {
    constexpr unsigned int kPlausibleWaitMs = 100;
    LogContextExitor context(log, "acceptNextConnectionHB");
    if (maxWaitMs > 0 && maxWaitMs < kPlausibleWaitMs) {
        log.LogDataUint32("maxAcceptWaitMs", maxWaitMs);
        log.LogInfo("Warning: The max time to wait for the connection to be accepted seems very small.");
        log.LogInfo(
            "The timeout related properties having names ending in \"Ms\", such as IdleTimeoutMs, have values in "
            "milliseconds, NOT seconds.");
    }
    Socket2* const client =
        useTls ? tlsAcceptNext(options, maxWaitMs, params, log) : acceptPlain(forTls, maxWaitMs, params, log);
    if (!client) {
        params.logSocketResults("socketErr", log);
    } else if (m_tcpNoDelay) {
        client->setTcpNoDelay(true, log);
    }
    return client;
}

Socket2* Socket2::acceptPlain(bool forTls, unsigned int maxWaitMs, SocketParams& params, LogBase& log) {
    Socket2* const client = createNewSocket2();
    if (!client) return nullptr;
    client->incRefCount();
    TlsArrivals* const arrivals = tlsArrivals();  // TLS may have been turned off meanwhile
    if ((arrivals && arrivals->takeFirst(client->m_tcpSocket)) ||
        m_tcpSocket.acceptNextConnection(client->m_tcpSocket, forTls, maxWaitMs, params, log))
        return client;
    client->decRefCount();
    return nullptr;
}

// ---- Waiting for a listener, whose clients may have connected already ----

bool Socket2::addToFdSet(ZelvaneFdSet& set, int objectId) {
    TlsArrivals* const arrivals = tlsArrivals();
    return bottom().addToFdSet(set, objectId) && (!arrivals || arrivals->addToFdSet(set, objectId));
}

bool Socket2::isFdSet(const ZelvaneFdSet& set) {
    TlsArrivals* const arrivals = tlsArrivals();
    return bottom().isFdSet(set) || (arrivals && arrivals->isFdSet(set));
}

// ---- To and from TLS ----

bool Socket2::convertToTls(const StringBuffer& host, _clsTls& options, unsigned int idleTimeoutMs, SocketParams& params,
                           LogBase& log) {
    params.initFlags();
    if (isTls()) return failWith(log, "The connection is already SSL/TLS.");
    // What came behind the answer to STARTTLS must never pass for something that came through TLS.
    DataBuffer received;
    if (!takeRumBuffered(received)) return false;
    if (isTcpSsh()) return startTlsInChannel(host, options, received, idleTimeoutMs, params, log);
    if (tlsStart(host, options, received, idleTimeoutMs, params, log)) {
        m_connType = SocketParams::kTls;
        return true;
    }
    // Where TLS refused before it took the socket, the plain connection goes on.
    if (!m_tcpSocket.isInvalidSocket()) m_rumBuffer.appendTaking(received);
    return false;
}

bool Socket2::convertFromTls(unsigned int timeoutMs, SocketParams& params, LogBase& log) {
    LogContextExitor context(log, "convertFromTls");
    if (!isTls()) return failWith(log, "Not a TLS connection.");
    CritSecExitor sending(&m_sendLock), receiving(&m_receiveLock);
    DataBuffer unread;
    const bool left = tlsLeave(unread, timeoutMs, params, log);
    m_bytesReceived += unread.getSize();
    if (!m_rumBuffer.appendTaking(unread) || !left) return false;
    if (m_innerChannel) {
        takeChannelBackFromTls();
        return true;
    }
    m_tcpSocket.TakeSocket(bottom());
    m_connType = SocketParams::kTcp;
    if (!m_tcpSocket.isInvalidSocket()) return true;
    return failWith(log, "Socket is invalid after converting from TLS.");
}

bool Socket2::tlsRenegotiate(_clsTls& options, unsigned int timeoutMs, LogBase& log, SocketParams& params) {
    LogContextExitor context(log, "socket2_tlsRenegotiate");
    if (!isTls()) {
        log.LogError(isTcpSsh() ? "No TLS renegotiation supported within an SSH tunnel."
                                : "This is not a TLS connection.");
        return false;
    }
    CritSecExitor sending(&m_sendLock), receiving(&m_receiveLock);
    if (!tlsRunRenegotiation(options, timeoutMs, params, log)) return false;
    if (!params.m_progressMonitor || !params.m_progressMonitor->abortCheck(log)) return true;
    log.LogError("Socket SendBytes2 aborted by application.");
    params.m_aborted = true;
    return false;
}

// ---- Closing ----

// Ends what an earlier connection has left, before the next one begins.
void Socket2::becomePlainTcp(LogBase& log) {
    if (isTls()) tlsCloseSocket(false, log);
    if (TlsArrivals* const arrivals = tlsArrivals()) arrivals->sendAllAway();
    m_connType = SocketParams::kTcp;
    m_rumBuffer.clear();
}

void Socket2::sockClose(Farewell farewell, unsigned int maxWaitMs, LogBase& log, ProgressMonitor* monitor) {
    const bool skipFin = farewell == Farewell::kNone;
    m_rumBuffer.clear();
    if (isTls() && farewell == Farewell::kTls) tlsShutDown(maxWaitMs, monitor, log);
    if (isSsh()) {
        closeChannel(monitor, log);
    } else if (isTls()) {
        tlsCloseSocket(skipFin, log);
    } else {
        if (TlsArrivals* const arrivals = tlsArrivals()) arrivals->sendAllAway();
        m_tcpSocket.terminateConnection(skipFin, maxWaitMs, monitor, log);
    }
}

static constexpr unsigned int kBriefCloseMs = 100;

void Socket2::sockCloseNoLogging(Farewell farewell, unsigned int maxWaitMs) {
    LogNull quiet;
    const unsigned int ms = maxWaitMs == 0 ? kBriefCloseMs : std::min(maxWaitMs, kBriefCloseMs);
    sockClose(farewell, ms, quiet);
}

void Socket2::forcefulClose2(LogBase& log) {
    m_rumBuffer.clear();
    if (TunnelTransport* const tunnel = m_sshTransport) {
        tunnel->forcefulClose(log);
        dropSshTunnel();
    } else {
        sockClose(Farewell::kTcp, kBriefCloseMs, log);
    }
}
