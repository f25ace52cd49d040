#include "http/connection/HttpConnectionRc.h"

#include <new>

#include "core/log/LogNull.h"
#include "core/progress/PercentPause.h"
#include "http/HttpControl.h"
#include "net/options/_clsTls.h"
#include "net/tls/TlsSessionInfo.h"

HttpConnectionRc::HttpConnectionRc() {
    authValue.setSecureBuf(true);
    poolKey.setSecureBuf(true);
}

HttpConnectionRc* HttpConnectionRc::createNewObject() { return new (std::nothrow) HttpConnectionRc; }

HttpConnectionRc::~HttpConnectionRc() { objectTag = 0; }

void HttpConnectionRc::setSessionLogFilename(const XString& path) {
    socket.m_logToFile = !path.isEmpty();
    if (socket.m_logToFile) socket.m_sessionLogPath.copyFromX(path);
}

// ---- Opening ----

bool HttpConnectionRc::isUsable(SocketParams& params, LogBase& log) {
    Socket2* const layer = socket.getSock2_careful();
    if (!m_isOpen || !layer || numUnread() > 0) return false;
    LogNull quiet(log);
    SocketParams probe(nullptr);
    // What can be read is a close or a stray response, unless it turns out to be a message of TLS itself.
    for (int i = 0; layer->pollDataAvailable(probe, quiet); ++i) {
        constexpr int kMostMessages = 8;
        if (!layer->isTls() || i == kMostMessages || layer->getRumAlreadyBufferedSize() > 0) return false;
        DataBuffer stray;
        const bool ok = layer->receiveBytes2a(stray, 1, ReadUntilMatchSrc::kNoWait, probe, quiet);
        if (!stray.empty() || (!ok && !probe.hasOnlyTimeout())) return false;
    }
    params.initFlags();
    return !probe.hasNonTimeoutError() && !layer->isInvalidSocket();
}

void HttpConnectionRc::logOpening(const _clsTls& options, LogBase& log) const {
    if (origin.port == 80 && origin.tls)
        log.LogError(
            "SSL on port 80 is probably incorrect!  Normally HTTP on port 80 is non-SSL and port 443 is for SSL.");
    if (origin.port == 443 && !origin.tls)
        log.LogError(
            "No SSL on port 443 is probably incorrect!  Normally HTTP on port 80 is non-SSL and port 443 is for SSL.");
    if (route == HttpRoute::kDirect) {
        log.LogInfo("Opening connection directly to HTTP server.");
    } else {
        log.LogInfo("Opening connection through an HTTP proxy.");
        log.LogDataX("proxyDomain", options.m_httpProxyHostname);
        log.LogDataLong("proxyPort", options.m_httpProxyPort);
    }
    log.LogDataSb("httpHostname", origin.host);
    log.LogDataLong("httpPort", origin.port);
    log.LogDataBool("tls", origin.tls);
    if (options.m_clientIpAddress.getSize() > 0) log.LogDataSb("bindIp", options.m_clientIpAddress);
    if (route == HttpRoute::kForwarded) log.LogInfo("Connecting to the HTTP proxy without using a CONNECT tunnel.");
    if (route == HttpRoute::kTunnel && log.m_verboseLogging) log.LogInfo("Using a CONNECT tunnel...");
}

bool HttpConnectionRc::connect(HttpControl& control, _clsTls& options, SocketParams& params, LogBase& log) {
    const PercentPause pause(params.m_progressMonitor);
    params.m_resumeTlsSession = origin.tls && tlsSession && tlsSession->containsValidSessionInfo();
    params.m_tlsSessionToResume = params.m_resumeTlsSession ? tlsSession.get() : nullptr;
    params.m_httpProxyResponseHeader.clear();
    const bool ok =
        socket.socket2Connect(origin.host, origin.port, origin.tls, options, control.ReadTimeoutMs, params, log);
    params.m_resumeTlsSession = false;
    params.m_tlsSessionToResume = nullptr;
    tlsSession.reset(ok && origin.tls ? new (std::nothrow) TlsSessionInfo : nullptr);
    if (tlsSession) socket.getSslSessionInfo(*tlsSession);
    if (!ok) params.logSocketResults("connect", log);
    return ok;
}

bool HttpConnectionRc::openHttpConnection(HttpControl& control, _clsTls& options, const HttpOrigin& to,
                                          SocketParams& params, LogBase& log) {
    LogContextExitor context(log, "openHttpConnection");
    params.initFlags();
    openedNow = !isUsable(params, log);
    if (openedNow) {
        quickCloseHttpConnection(params.m_progressMonitor, log);
        dropReceived();
        origin = to;
        route = httpRouteOf(options, to.tls, log);
    }
    control.connectTunnel = route == HttpRoute::kTunnel;
    if (route == HttpRoute::kForwarded && !options.checkHttpProxy(log)) return false;
    if (!openedNow) {
        log.LogInfo("Using existing connection.");
        return true;
    }
    logOpening(options, log);
    if (!connect(control, options, params, log)) return false;

    m_isOpen = true;
    if (options.m_soRcvBuf != 0 && !options.m_soRcvBufUnset) socket.setSoRcvBuf(options.m_soRcvBuf, log);
    if (options.m_soSndBuf != 0 && !options.m_soSndBufUnset) socket.setSoSndBuf(options.m_soSndBuf, log);
    socket.SetKeepAlive(true);
    options.m_tcpNoDelay = true;
    socket.SetTcpNoDelay(true, log);
    socket.put_EnablePerf(true);
    if (log.m_verboseLogging) socket.logSocketOptions(log);
    log.LogInfo(origin.tls ? "HTTPS secure channel established." : "HTTP connection succeeded.");
    return true;
}

void HttpConnectionRc::adoptSocket(Socket2* connection) {
    socket.adoptSocket(connection);
    dropReceived();
    m_isOpen = connection != nullptr;
    route = connection && connection->isForwarded() ? HttpRoute::kForwarded : HttpRoute::kDirect;
    proxyChallenge.clear();
    if (connection)
        origin = HttpOrigin(connection->getLastConnectedHost().getString(), connection->getLastConnectedPort(),
                            connection->isTls());
}

Socket2* HttpConnectionRc::releaseSocket() {
    Socket2* const connection = socket.getSock2_careful();
    if (connection) {
        connection->incRefCount();
        received.removeHead(m_numRead);
        connection->putBackRumBuffered(received);
    }
    adoptSocket(nullptr);
    return connection;
}

// ---- Closing ----

void HttpConnectionRc::quickCloseHttpConnection(ProgressMonitor* monitor, LogBase& log, Farewell farewell) {
    constexpr unsigned int kFarewellMs = 10;
    m_isOpen = false;
    if (socket.isNullSocketPtr()) return;
    LogContextExitor context(log, "quickCloseHttpConnection");
    socket.sockClose(farewell, kFarewellMs, log, monitor);
}

void HttpConnectionRc::cleanCloseHttpConnection(bool waitForServer, unsigned int timeoutMs, ProgressMonitor* monitor,
                                                LogBase& log) {
    LogContextExitor context(log, "cleanCloseHttpConnection");
    m_isOpen = false;
    socket.sockClose(Farewell::kTls, waitForServer ? timeoutMs : 1, log, monitor);
}

void HttpConnectionRc::closeIdle() {
    constexpr unsigned int kShortestMs = 1;
    LogNull quiet;
    Socket2* const layer = m_isOpen && !m_answeredEarly ? socket.getSock2_careful() : nullptr;
    if (!layer || layer->isSsh() || !layer->isSock2Connected(true, quiet)) return;
    ZelvaneSocket* const tcp = layer->getUnderlyingZelvaneSocket2();
    if (!NetSystem::hasUnconfirmed(tcp->getSocketHandle64()))
        tcp->terminateConnection(false, kShortestMs, nullptr, quiet);
}

void HttpConnectionRc::returnAfterReceive(SocketParams& params) {
    if (!params.m_tlsRenegotiated) return;
    tlsSession.reset();
    params.m_tlsRenegotiated = false;
}

void HttpConnectionRc::noteLoss(const SocketParams& params) {
    const bool wasReset =
        params.m_socketErrorKind == SocketParams::kReset || params.m_socketErrorKind == SocketParams::kConnAborted;
    lostBeforeResponse =
        !m_heardFromPeer && !params.m_timedOut && !params.m_aborted && (params.m_connectionClosed || wasReset);
}

bool HttpConnectionRc::hasAnswered() const {
    const Socket2* const layer = socket.getSock2_careful();
    return layer && layer->getBytesReceived() > 0;
}

bool HttpConnectionRc::mayActTwice(const char* verb) {
    const StringBuffer sent(verb);
    return sent.equalsIgnoreCase("POST") || sent.equalsIgnoreCase("PATCH");
}

void HttpConnectionRc::warnOfRepeat(const char* verb, LogBase& log) {
    if (mayActTwice(verb))
        log.LogData("warning", "The request was sent twice, since the server closed the connection without an answer.");
}

// ---- Events ----

static ProgressEvent* eventsOf(ProgressMonitor* monitor) { return monitor ? monitor->getProgEvent_CAREFUL() : nullptr; }

void HttpConnectionRc::fireHttpBeginSend(ProgressMonitor* monitor) {
    if (ProgressEvent* events = eventsOf(monitor)) events->pevHttpBeginSend();
}
void HttpConnectionRc::fireHttpEndSend(bool success, ProgressMonitor* monitor) {
    if (ProgressEvent* events = eventsOf(monitor)) events->pevHttpEndSend(success);
}
void HttpConnectionRc::fireHttpBeginReceive(ProgressMonitor* monitor) {
    if (ProgressEvent* events = eventsOf(monitor)) events->pevHttpBeginReceive();
}
void HttpConnectionRc::fireHttpEndReceive(bool success, ProgressMonitor* monitor) {
    if (ProgressEvent* events = eventsOf(monitor)) events->pevHttpEndReceive(success);
}

bool HttpConnectionRc::fireHttpRedirect(ProgressMonitor* monitor, const char* fromUrl, const char* location,
                                        const char* newUrl) {
    if (!monitor || !location || !newUrl) return true;
    monitor->progressInfo("HttpRedirect", location);
    bool abort = false;
    if (ProgressEvent* events = eventsOf(monitor)) events->pevHttpRedirect(fromUrl, newUrl, abort);
    return !abort;
}
