// Connecting, listening, accepting and closing.
#include <algorithm>
#include <initializer_list>

#include "core/base/BusyFlag.h"
#include "net/socket/ClsSocketCall.h"
#include "net/socket/SocketReader.h"
#include "net/url/UrlObject.h"

// ---- Connecting ----

// Leaves what isn't a URL as it is.
static bool extractHost(StringBuffer& host, LogBase& log) {
    if (!host.beginsWith("https://") && !host.beginsWith("http://") && !host.beginsWith("wss://") &&
        !host.beginsWith("ws://"))
        return true;
    log.LogError("The 1st arg SHOULD be a hostname (i.e. a domain name or IP address).  It should NOT be a URL.");
    UrlObject url;
    if (!url.loadUrlUtf8(host.getString(), log)) {
        return failWith(log, "Sorry, unable to parse the malformed URL that was passed in arg1.");
    }
    log.LogDataSb("arg1", url.m_url);
    log.LogDataSb("extractedHostname", url.m_host);
    return host.setString(url.m_host);
}

bool ClsSocket::Connect(const XString& host, int port, bool ssl, int maxWaitMs, ProgressEvent* event) {
    constexpr int kShortestWaitMs = 100;
    Call call(*this, "Connect_Socket", event);
    if (port == 0) {
        call.log.LogError(
            "Warning: Trying to connect to port 0 will likely cause the error: WSAEADDRNOTAVAIL Cannot assign "
            "requested address");
    }
    if (maxWaitMs > 0 && maxWaitMs < kShortestWaitMs) maxWaitMs = kShortestWaitMs;
    return call.finish(call->clsSocketConnect(host, port, ssl, maxWaitMs, call.params, call.log));
}

bool ClsSocket::clsSocketConnect(const XString& host, int port, bool ssl, int maxWaitMs, SocketParams& params,
                                 LogBase& log) {
    CritSecExitor lock(this);
    LogContextExitor context(log, "clsSocketConnect");
    const BusyFlag connecting(m_connectInProgress);
    StringBuffer name(host.getUtf8());
    m_lastMethodFailed = true;
    m_connectFailReason = kConnectAsyncInProgress;
    if (!checkAsyncInProgress(kBothWays, log)) return false;
    m_connectFailReason = kConnectMalformedUrl;
    if (!extractHost(name, log)) return false;
    m_connectFailReason = 0;

    log.LogDataSb("hostname", name);
    log.LogDataLong("port", port);
    log.LogDataBool("tls", ssl);
    log.LogDataLong("maxWaitMs", maxWaitMs);
    m_connectTimeoutMs = maxWaitMs;
    m_lastMethodFailed = !connectToHost(name, port, ssl, params, log);
    if (!m_lastMethodFailed) return true;
    m_connectFailReason = params.m_connectFailReason;
    if (const ClsRef<Socket2> held = connection(); held && !held->isSsh()) setConnection(nullptr);
    return false;
}

bool ClsSocket::connectToHost(const StringBuffer& host, int port, bool ssl, SocketParams& params, LogBase& log) {
    const bool resumes = m_tlsSessionInfo.containsValidSessionInfo() && host.equalsIgnoreCase(m_tlsSessionHost);
    params.m_resumeTlsSession = resumes;
    params.m_tlsSessionToResume = resumes ? &m_tlsSessionInfo : nullptr;
    bool ok = connectOnce(host, port, ssl, params, log);
    if (!ok && Socket2::shouldRetryWithTls12(*this, params)) {
        const int protocol = m_sslProtocol;
        m_sslProtocol = kTls12Exactly;
        ok = connectOnce(host, port, ssl, params, log);
        m_sslProtocol = protocol;
    }
    params.m_resumeTlsSession = false;
    params.m_tlsSessionToResume = nullptr;
    return ok;
}

// MaxReadIdleMs is 0 at first, and a peer that accepts and then falls silent mustn't hold a connect for hours.
unsigned int ClsSocket::answerWaitMs() const {
    constexpr int kLeastMs = 10000;
    const bool isLimited = readIdleMs() == 0 && m_connectTimeoutMs > 0;
    return isLimited ? static_cast<unsigned int>(std::max(m_connectTimeoutMs, kLeastMs)) : readIdleMs();
}

bool ClsSocket::connectOnce(const StringBuffer& host, int port, bool ssl, SocketParams& params, LogBase& log) {
    const bool renewed = checkRecreate(true, params.m_progressMonitor, log);
    const ClsRef<Socket2> held = connection();
    if (!renewed || !held) {
        params.m_connectFailReason = kConnectInternalError;
        return false;
    }
    if (log.m_verboseLogging) log.LogDataLong("maxReadIdleMs", m_settings.maxReadIdleMs);
    held->put_IdleTimeoutMs(answerWaitMs());
    const bool ok = held->socket2Connect(host, port, ssl, *this, answerWaitMs(), params, log);
    held->put_IdleTimeoutMs(readIdleMs());
    if (!ok) return false;
    applyOptions(*held, log);
    held->put_EnablePerf(true);
    if (ssl) {
        held->getSslSessionInfo(m_tlsSessionInfo);
        m_tlsSessionHost.setString(host);
    }
    return true;
}

// ---- Listening ----

bool ClsSocket::BindAndListen(int port, int backlog, ProgressEvent* event) {
    Call call(*this, "BindAndListen");
    return call.finish(call->bindAndListen(port, backlog, event, call.log));
}

int ClsSocket::BindAndListenPortRange(int first, int last, int backlog, ProgressEvent*) {
    Call call(*this, "BindAndListenPortRange");
    const int port = call->bindAndListenPortRange(first, last, backlog, call.log);
    call.finish(port >= 0);
    return port;
}

ClsRef<Socket2> ClsSocket::prepareListening(LogBase& log) {
    m_listenPort = 0;
    const bool keepsCertificate = m_settings.isSslServer && connection();
    if (!checkAsyncInProgress(kBothWays, log) || !(keepsCertificate || checkRecreate(false, nullptr, log)))
        return nullptr;
    if (const ClsRef<Socket2> held = connection()) {
        held->put_SoReuseAddr(m_soReuseAddr);
        held->SetKeepAlive(m_keepAlive);
    }
    return connection();
}

bool ClsSocket::bindAndListen(int port, int backlog, ProgressEvent* event, LogBase& log) {
    CritSecExitor lock(this);
    LogContextExitor context(log, "bindAndListen");
    log.LogDataLong("port", port);
    log.LogDataLong("backlog", backlog);
    ProgressMonitorPtr monitor(event, m_heartbeatMs, m_percentDoneScale, 0);
    SocketParams params(monitor.getPm());
    const ClsRef<Socket2> listener = prepareListening(log);
    m_lastMethodFailed = !listener || !listener->bindAndListen(*this, port, backlog, params, log);
    if (m_lastMethodFailed) return false;
    log.LogDataLong("listenPort", port);
    m_listenPort = port;
    return true;
}

int ClsSocket::bindAndListenPortRange(int first, int last, int backlog, LogBase& log) {
    CritSecExitor lock(this);
    LogContextExitor context(log, "bindAndListenPortRange");
    log.LogDataLong("startPort", first);
    log.LogDataLong("endPort", last);
    log.LogDataLong("backlog", backlog);
    int port = 0;
    const ClsRef<Socket2> listener = prepareListening(log);
    m_lastMethodFailed = !listener || !listener->NewSocketAndListenAtPortRange(*this, first, last, backlog, port, log);
    m_listenPort = port;
    if (m_lastMethodFailed) port = -1;
    log.LogDataLong("retval", port);
    return port;
}

// ---- Accepting ----

ClsSocket* ClsSocket::AcceptNextConnection(int maxWaitMs, ProgressEvent* event) {
    const Selected socket(*this);
    const BusyFlag exclusive(socket->m_inExclusiveCall);
    if (!exclusive) return nullptr;
    Call call(*socket, "AcceptNextConnection", event, Call::kOnItself);
    socket->m_acceptFailReason = kAsyncInProgress;
    if (!socket->checkAsyncInProgress(kBothWays, call.log)) return call.finish<ClsSocket>(nullptr);

    const ClsRef<Socket2> accepted(socket->accept(maxWaitMs, call.params, call.log));
    ClsSocket* const client = accepted ? socket->wrapAccepted(accepted, call.log) : nullptr;
    // A client that came in vain says more than the time-out behind it.
    const int handshakeReason = call.params.m_aborted ? 0 : call.params.m_connectFailReason;
    if (client) {
        socket->m_acceptFailReason = kNoFailure;
    } else if (socket->m_listenPort == 0) {
        socket->m_acceptFailReason = kNotListening;
    } else {
        socket->m_acceptFailReason = handshakeReason ? handshakeReason : failReasonOf(call.params, kOtherFailure);
    }
    return call.finish(client);
}

Socket2* ClsSocket::accept(int maxWaitMs, SocketParams& params, LogBase& log) {
    log.LogDataLong("listenPort", m_listenPort);
    const ClsRef<Socket2> listener = connection();
    if (!listener || m_listenPort == 0) {
        log.LogError("Need to first Listen on a port");
        return nullptr;
    }
    listener->put_IdleTimeoutMs(readIdleMs());
    return listener->acceptNextConnectionHB(m_settings.ssl, *this, true, static_cast<unsigned int>(maxWaitMs), params,
                                            log);
}

ClsSocket* ClsSocket::wrapAccepted(const ClsRef<Socket2>& accepted, LogBase& log) {
    ClsSocket* const client = createNewCls();
    if (!client) return nullptr;
    client->setConnection(accepted);
    client->m_sessionLogEncoding.clear();
    client->_clsTcp::put_SoSndBuf(m_soSndBuf);
    client->_clsTcp::put_SoRcvBuf(m_soRcvBuf);
    client->m_tcpNoDelay = m_tcpNoDelay;
    client->m_keepAlive = m_keepAlive;
    client->m_preferIpv6 = m_preferIpv6;
    client->m_tlsVersion.setString(m_tlsVersion);
    client->m_tlsCipherSuite.setString(m_tlsCipherSuite);
    client->put_SslAllowedCiphers(m_sslAllowedCiphers);
    client->m_sslProtocol = m_sslProtocol;
    client->m_unknownSslProtocol.setString(m_unknownSslProtocol);
    client->applyOptions(*accepted, log);
    accepted->put_EnablePerf(true);
    return client;
}

// ---- Asking ----

int ClsSocket::CheckWriteable(int maxWaitMs, ProgressEvent* event) {
    Call call(*this, "CheckWriteable", event);
    const ClsRef<Socket2> held = call->connection();
    if (!held) return -1;
    const bool isReady = held->getUnderlyingZelvaneSocket2()->waitUntilReady(
        NetSystem::kWritable, static_cast<unsigned int>(maxWaitMs), call.params, call.log);
    if (call.params.m_timedOut) call.log.LogError("socket is not ready for writing;");
    return isReady;
}

bool ClsSocket::PollDataAvailable(ProgressEvent* event) {
    Call call(*this, "PollDataAvailable", event, Call::kTransfer);
    const ClsRef<Socket2> held = call->connection();
    if (!held) return false;
    if (held->isListening()) return held->pollDataAvailable(call.params, call.log);
    if (!call->checkAsyncInProgress(kReading, call.log)) return false;
    if (call->readerOf(*held, call.params, call.log).prefetch()) return true;
    if (call.params.hasNonTimeoutError()) call.params.logSocketResults("pollSocketForReading", call.log);
    return false;
}

// ---- Closing ----

bool ClsSocket::Close(int maxWaitMs, ProgressEvent* event) {
    const Selected socket(*this);
    const bool closed = socket->closeOwnConnection(maxWaitMs, event);
    if (!socket.isMember()) return closed;
    CritSecExitor lock(this);
    deleteSocketInSet(findSocketWithObjectId(socket->m_objectId));
    return true;
}

bool ClsSocket::closeOwnConnection(int maxWaitMs, ProgressEvent* event) {
    const BusyFlag exclusive(m_inExclusiveCall);
    if (!exclusive) return false;
    Call call(*this, "Close", event, Call::kOnItself);
    m_lastMethodFailed = false;
    for (const AsyncKind kind : {kAsyncConnect, kAsyncAccept, kAsyncSend, kAsyncReceive}) abortOwnAsync(kind);

    const ClsRef<Socket2> held = connection();
    if (!held) {
        call.log.LogError("No connection to close");
        return true;
    }
    // The layers of a connection that a background connect is still building are that thread's.
    if (!isAsyncRunning(kAsyncConnect))
        held->sockClose(Farewell::kTls, static_cast<unsigned int>(maxWaitMs), call.log, call.params.m_progressMonitor);
    m_listenPort = 0;
    if (held->isSsh()) {
        call.log.LogInfo("The SSH tunnel remains open for new tunneled connections...");
    } else {
        setConnection(nullptr);
    }
    return true;
}

bool ClsSocket::forceClose(int maxWaitMs, LogBase& log) {
    CritSecExitor lock(this);
    if (const ClsRef<Socket2> held = connection())
        held->sockClose(Farewell::kTls, static_cast<unsigned int>(maxWaitMs), log);
    m_listenPort = 0;
    return true;
}
