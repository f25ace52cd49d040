// The routes of a connect.
#include <zelvane/ZvSettings.h>

#include "core/log/LogContextExitor.h"
#include "core/log/LogNull.h"
#include "net/connection/Socket2.h"
#include "net/options/_clsTls.h"
#include "net/proxy/HttpProxyClient.h"
#include "net/proxy/SocksClient.h"

void Socket2::applyThrottles(const _clsTcp& options) {
    if (options.m_bandwidthThrottleDown != 0) setMaxRecvBandwidth(options.m_bandwidthThrottleDown);
    if (options.m_bandwidthThrottleUp != 0) setMaxSendBandwidth(options.m_bandwidthThrottleUp);
}

// To applications no reason means that nothing failed. A proxy or a tunnel may refuse without giving one.
static bool failedWithReason(SocketParams& params) {
    if (!params.m_connectFailReason) params.m_connectFailReason = ZelvaneSocket::connectFailReasonOf(params);
    return false;
}

bool Socket2::socket2Connect(const StringBuffer& host, int port, bool useTls, _clsTls& options,
                             unsigned int idleTimeoutMs, SocketParams& params, LogBase& log) {
    LogContextExitor context(log, "socket2Connect");
    StringBuffer destination(host);  // the argument may be m_lastConnectedHost
    destination.trim2();
    m_lastConnectedHost.clear();
    m_lastConnectedPort = 0;
    m_connectedViaProxy = m_isForwarded = false;
    m_idleTimeoutMs = idleTimeoutMs;
    params.initFlags();

    if (!connectByRoute(destination, port, useTls, options, params, log)) return failedWithReason(params);
    setBulkSendBehavior(ZvSettings::m_defaultBulkSendBehavior,
                        _zvSockBulkSendBehavior::domainNeedsSlowStart(destination.getString()));
    applyThrottles(options);
    return true;
}

bool Socket2::connectByRoute(const StringBuffer& host, int port, bool useTls, _clsTls& options, SocketParams& params,
                             LogBase& log) {
    // A proxy was the way to the tunnel's server; to use it again would go round the tunnel.
    if (isSsh()) return connect2(host, port, useTls, options, params, log);
    if (options.get_SocksVersion() != 0) return socksConnect(host, port, useTls, options, params, log);
    if (!options.hasHttpProxy()) return connect2(host, port, useTls, options, params, log);

    const bool needsConnect = useTls || !options.m_httpProxyForHttp || options.httpProxyAuthRequiresConnectTunnel() ||
                              log.hasOption("UseHttpProxyConnect");
    if (needsConnect && !options.m_httpProxyDirectTls)
        return httpProxyConnect(host, port, useTls, options, params, log);
    if (options.m_httpProxyForHttp) return connectToForwardingProxy(host, port, useTls, options, params, log);
    return connect2(host, port, useTls, options, params, log);
}

// ---- Through a proxy ----

bool Socket2::socksConnect(const StringBuffer& host, int port, bool useTls, _clsTls& options, SocketParams& params,
                           LogBase& log) {
    const bool isVersion4 = options.get_SocksVersion() == 4;
    becomePlainTcp(log);
    params.m_proxiedDestHost.clear();

    StringBuffer address;
    int boundPort = 0;
    if (!(isVersion4
              ? SocksClient::socks4Connect(m_tcpSocket, host, port, m_idleTimeoutMs, options, address, params, log)
              : SocksClient::socks5Connect(m_tcpSocket, host, port, m_idleTimeoutMs, options, address, boundPort,
                                           params, log)))
        return false;
    return finishProxyConnect(host, port, useTls, options,
                              isVersion4 ? "Failed to establish SSL/TLS channel after SOCKS4 connection."
                                         : "Failed to establish SSL/TLS channel after SOCKS5 connection.",
                              params, log);
}

bool Socket2::httpProxyConnect(const StringBuffer& host, int port, bool useTls, _clsTls& options, SocketParams& params,
                               LogBase& log) {
    if (log.m_verboseLogging) log.LogInfo("Using HTTP proxy CONNECT...");
    becomePlainTcp(log);
    return HttpProxyClient::httpProxyConnect(useTls, m_tcpSocket, host, port, m_idleTimeoutMs, options, params, log) &&
           finishProxyConnect(host, port, useTls, options,
                              "Failed to establish SSL/TLS channel after HTTP proxy connection.", params, log);
}

bool Socket2::finishProxyConnect(const StringBuffer& host, int port, bool useTls, _clsTls& options,
                                 const char* tlsFailure, SocketParams& params, LogBase& log) {
    params.m_proxiedDestHost.setString(host);
    if (m_tcpNoDelay) m_tcpSocket.setNoDelay(true, log);
    if (useTls && !convertToTls(host, options, m_idleTimeoutMs, params, log)) {
        log.LogError(tlsFailure);
        m_tcpSocket.ensureSocketClosed();
        return false;
    }
    m_lastConnectedHost.setString(host);
    m_lastConnectedPort = port;
    m_connectedViaProxy = true;
    return true;
}

bool Socket2::connectToForwardingProxy(const StringBuffer& host, int port, bool useTls, _clsTls& options,
                                       SocketParams& params, LogBase& log) {
    if (log.m_verboseLogging) log.LogInfo("Using HTTP proxy without CONNECT...");
    StringBuffer proxyHost;
    int proxyPort = 0;
    options.getEffectiveProxy(proxyHost, proxyPort);
    const StringBuffer ownSni(options.m_sniHostname.getUtf8());
    if (useTls) options.m_sniHostname.setFromSbUtf8(host);
    const bool ok = connect2(proxyHost, proxyPort, useTls, options, params, log);
    options.m_sniHostname.setFromSbUtf8(ownSni);
    if (!ok) return false;
    m_lastConnectedHost.setString(host);
    m_lastConnectedPort = port;
    m_isForwarded = true;
    return true;
}

// ---- Directly, or through the tunnel ----

bool Socket2::connect2(const StringBuffer& host, int port, bool useTls, _clsTls& options, SocketParams& params,
                       LogBase& log) {
    LogContextExitor context(log, "connect2");
    params.initFlags();
    m_lastConnectedHost.setString(host);
    m_lastConnectedHost.trim2();
    m_lastConnectedPort = port;
    if (log.m_verboseLogging) {
        log.LogDataSb("hostname", m_lastConnectedHost);
        log.LogDataLong("port", port);
        log.LogDataBool("ssl", useTls);
    }
    if (isSsh()) return connectThroughTunnel(port, useTls, options, params, log);

    ZelvaneSocket::keepName(m_lastConnectedHost);  // the server's certificate has no port either
    becomePlainTcp(log);
    if (!(useTls ? connectTlsWithRetry(port, options, params, log)
                 : m_tcpSocket.connectSocket(m_lastConnectedHost, port, options, params, log))) {
        ZelvaneSocket::logConnectFailReason(params.m_connectFailReason, log);
        return false;
    }
    if (useTls) m_connType = SocketParams::kTls;
    if (m_tcpNoDelay) bottom().setNoDelay(true, log);
    return true;
}

// Some servers answer a hello that offers TLS 1.3 with a close, or with silence.
bool Socket2::connectTlsWithRetry(int port, _clsTls& options, SocketParams& params, LogBase& log) {
    m_tcpSocket.ensureSocketClosed();
    if (tlsConnect(port, options, params, log)) return true;
    const int reason = params.m_connectFailReason;
    if (reason != kConnectNoServerHello && reason != kConnectTls13Failed) {
        log.LogDataLong("connectFailReason", reason);
        return false;
    }
    if (params.m_aborted || options.requiresTls13() || !tlsOffers13()) return false;

    LogNull quiet;
    tlsCloseSocket(false, quiet);
    set_tls13_enabled(false);
    log.LogError("Failed to read the TLS server hello.  Retry without TLS 1.3");
    return tlsConnect(port, options, params, log);
}

bool Socket2::shouldRetryWithTls12(const _clsTls& options, const SocketParams& params) {
    return params.m_connectFailReason == kConnectTls13RetryFailed && !params.m_aborted && !options.requiresTls13();
}

bool Socket2::connectThroughTunnel(int port, bool useTls, _clsTls& options, SocketParams& params, LogBase& log) {
    constexpr unsigned int kMaxPacketSize = 32768;
    LogNull quiet;
    closeChannel(params.m_progressMonitor, quiet);
    m_rumBuffer.clear();
    SshReadParams read;
    read.setIdleTimeoutMs(m_idleTimeoutMs);
    return ZelvaneSocket::checkDestination(m_lastConnectedHost, port, params, log) &&
           sshOpenChannel(m_lastConnectedHost, port, kMaxPacketSize, read, params, log) &&
           (!useTls || convertToTls(m_lastConnectedHost, options, m_idleTimeoutMs, params, log));
}
