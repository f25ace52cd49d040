// Connecting, listening and accepting.
#include <new>

#include "core/log/LogContextExitor.h"
#include "core/log/LogNull.h"
#include "crypto/random/ZelvaneRand.h"
#include "net/dns/DnsCache.h"
#include "net/dns/HostnameResolve.h"
#include "net/options/_clsTcp.h"
#include "net/tcp/SlicedWait.h"
#include "net/tcp/ZelvaneSocketUse.h"

static constexpr int kHighestPort = 65535;

static bool checkPort(int port, LogBase& log) {
    if (port >= 0 && port <= kHighestPort) return true;
    log.LogError("The port number is out of range.");
    log.LogDataLong("port", port);
    return false;
}

static bool failed(int reason, SocketParams& params) {
    params.m_connectFailReason = reason;
    return false;
}

bool ZelvaneSocket::createSocket(NetAddress::Family family, const _clsTcp& options, LogBase& log) {
    LogContextExitor context(log, "createSocket", log.m_verboseLogging);
    ensureSocketClosed();
    if (!NetSystem::start(log)) return false;
    NetHandle handle = kNoNetHandle;
    if (const NetError error = NetSystem::open(family, NetSystem::kStream, handle)) {
        reportSocketError(error, nullptr, log);
        log.LogError(family == NetAddress::kIpv6 ? "Failed to create TCP socket (AF_INET6 / SOCK_STREAM)"
                                                 : "Failed to create TCP socket (AF_INET / SOCK_STREAM)");
        return false;
    }
    if (!adoptHandle(handle)) return false;
    m_acceptedForTls = false;
    applyOwnBufferSizes(!options.m_soSndBufUnset, !options.m_soRcvBufUnset, log);
    if (m_keepAlive) setOption(NetSystem::kKeepAlive, 1);
    if (m_reuseAddress) setOption(NetSystem::kReuseAddress, 1);
    if (m_noDelay) setOption(NetSystem::kNoDelay, 1);
    return true;
}

bool ZelvaneSocket::adoptHandle(NetHandle handle) {
    auto* descriptor = new (std::nothrow) Descriptor(handle);
    if (!descriptor) NetSystem::close(handle);
    adopt(descriptor);
    return descriptor != nullptr;
}

// An empty text is any address.
NetError ZelvaneSocket::bindToPort2(NetAddress::Family family, int port, const StringBuffer& ip, LogBase& log) {
    constexpr NetError kUnusable{NetError::kOther, 0};
    NetAddress address;
    address.family = family;
    address.port = port;
    if (ip.getSize() > 0 && !(address.parse(ip.getString()) && address.family == family)) {
        log.LogError(family == NetAddress::kIpv6 ? "Invalid IPv6 address" : "Invalid IPv4 address");
        log.LogDataSb(family == NetAddress::kIpv6 ? "ipv6Addr" : "ipv4Addr", ip);
        return kUnusable;
    }
    const Use use(*this);
    if (!use || !checkPort(port, log)) return kUnusable;
    const NetError error = NetSystem::bind(use.handle(), address);
    if (error) {
        reportSocketError(error, nullptr, log);
        log.LogError("Socket bind failed.");
        StringBuffer cause("Port ");
        cause.append(port);
        if (ip.getSize() > 0) cause.append2(" of ", ip.getString());
        cause.append(" can't be used: ");
        NetSystem::appendErrorText(error, cause);
        log.LogDataSb("cause", cause);
    } else if (log.m_verboseLogging) {
        log.LogInfo("Socket bind successful.");
    }
    return error;
}

// ---- Connecting ----

void ZelvaneSocket::logConnectFailReason(int reason, LogBase& log) {
    static constexpr struct {
        int reason;
        const char* text;
        const char* causes[4];
    } kReasons[] = {
        {kConnectEmptyHost, "Empty hostname", {}},
        {kConnectDnsFailed, "DNS lookup failed", {}},
        {kConnectDnsTimedOut, "DNS timeout", {}},
        {kConnectAborted, "App aborted in event callback", {}},
        {kConnectInternalError, "Internal error", {}},
        {kConnectTimedOut,
         "Timeout",
         {"A few possible causes for a connection timeout are:",
          "- The remote host is not reachable (perhaps a firewall is blocking the connection on the remote end).",
          "- Your ISP is blocking the outbound connection (this is common for SMTP port 25).",
          "- If your timeout is too short, then maybe the server is just too slow to accept the connection."}},
        {kConnectRejected,
         "Connection rejected",
         {"A few possible causes for a connection being rejected are:",
          "- A firewall (software or hardware) is blocking the connection.",
          "- Nothing is listening at the remote host:port"}},
        {kConnectNoServerCert, "No server certificate", {}},
        {kConnectCertNotVerified, "Server certificate validation failed", {}},
        {kConnectCertRequirementFailed, "App-defined server certificate requirements failure", {}},
    };
    for (const auto& known : kReasons) {
        if (known.reason != reason) continue;
        log.LogData("ConnectFailReason", known.text);
        for (const char* cause : known.causes) {
            if (cause) log.LogError(cause);
        }
        return;
    }
    log.LogDataLong("ConnectFailReason", reason);
}

static bool normalizeConnectHostname(StringBuffer& host, SocketParams& params, LogBase& log) {
    host.trim2();
    for (const char* scheme : {"ftp://", "http://", "https://"}) host.replaceFirstOccurance(scheme, "", false);
    host.removeCharOccurances('/');
    host.trim2();
    if (host.beginsWith("[") && host.containsChar(':')) {
        host.removeCharOccurances('[');
        host.removeCharOccurances(']');
    }
    // Whatever PreferIpv6 says: many local servers listen at no other address.
    if (host.equalsIgnoreCase("localhost")) host.setString("127.0.0.1");
    if (host.getSize() == 0) {
        log.LogError("Cannot connect, hostname is zero length");
        return failed(kConnectEmptyHost, params);
    }
    return true;
}

bool ZelvaneSocket::checkDestination(const StringBuffer& host, int port, SocketParams& params, LogBase& log) {
    if (!checkPort(port, log)) return failed(kConnectRejected, params);
    for (unsigned int i = 0; i < host.getSize(); ++i) {
        const auto byte = static_cast<unsigned char>(host.charAt(i));
        if (byte > ' ' && byte != 0x7F) continue;
        log.LogError("The hostname contains a space or a control character.");
        params.m_dnsLookupFailed = true;
        return failed(kConnectDnsFailed, params);
    }
    return true;
}

static void reportConnect(const char* name, const StringBuffer& host, int port, SocketParams& params) {
    if (!params.m_progressMonitor) return;
    StringBuffer text(host);
    text.appendChar(':');
    text.append(port);
    params.m_progressMonitor->progressInfo(name, text.getString());
}

bool ZelvaneSocket::connectSocket(const StringBuffer& host, int port, const _clsTcp& options, SocketParams& params,
                                  LogBase& log) {
    LogContextExitor context(log, "connectSocket");
    if (log.m_verboseLogging) {
        log.LogDataSb("domainOrIpAddress", host);
        log.LogDataLong("port", port);
        log.LogDataLong("connectTimeoutMs", options.m_connectTimeoutMs);
    }
    params.initFlags();
    ensureSocketClosed();
    m_lastConnectedIp.clear();
    reportConnect("SocketConnect", host, port, params);

    StringBuffer bareHost(host);
    if (!normalizeConnectHostname(bareHost, params, log) || !checkDestination(bareHost, port, params, log) ||
        !connectToHost(bareHost, port, options, params, log))
        return false;
    reportConnect("SocketConnected", host, port, params);
    return true;
}

// 0 is no limit and stays so, and no other time becomes 0.
static unsigned int halfOf(unsigned int timeoutMs) { return timeoutMs - timeoutMs / 2; }

bool ZelvaneSocket::connectToHost(const StringBuffer& host, int port, const _clsTcp& options, SocketParams& params,
                                  LogBase& log) {
    auto timeoutMs = static_cast<unsigned int>(options.m_connectTimeoutMs);
    NetAddress address;
    if (address.parse(host.getString())) return connectToAddress(address, port, timeoutMs, options, params, log);

    const bool cached = HostnameResolve::dnsCacheLookup(host, address);
    if (cached && connectToAddress(address, port, halfOf(timeoutMs), options, params, log)) return true;
    if (params.m_aborted) return false;
    if (params.m_timedOut) timeoutMs = halfOf(timeoutMs);

    const int reasonSoFar = params.m_connectFailReason;
    NetAddressList addresses;
    const unsigned int waitMs = HostnameResolve::waitToConnect(options.m_connectTimeoutMs);
    if (!(NetSystem::kLooksUpAlike ? lookUpTolerantly(host, NetAddress::kAnyFamily, waitMs, addresses, params, log)
                                   : HostnameResolve::resolveHostname(host.getString(), NetAddress::kAnyFamily, waitMs,
                                                                      addresses, params, log))) {
        log.LogError("getAddressInfo failed.");
        return cached && !params.m_aborted && !params.m_timedOut ? failed(reasonSoFar, params) : false;
    }
    if (!connectToAny(addresses, port, timeoutMs, options, params, log)) return false;
    DnsCache::dnsCacheInsert(host, m_lastConnectedIp.getString());
    return true;
}

bool ZelvaneSocket::connectToAny(NetAddressList& addresses, int port, unsigned int timeoutMs, const _clsTcp& options,
                                 SocketParams& params, LogBase& log) {
    const bool ipv6First = options.m_preferIpv6 && !m_discoveredOnlyIpv4;
    const auto preferred = ipv6First ? NetAddress::kIpv6 : NetAddress::kIpv4;
    std::stable_partition(addresses.begin(), addresses.end(),
                          [&](const NetAddress& address) { return address.family == preferred; });
    // A client address of one family rules the other out.
    NetAddress local;
    const bool isBound = local.parse(options.m_clientIpAddress.getString());
    const auto fits = [&](const NetAddress& address) { return address.family == local.family; };
    if (isBound && std::any_of(addresses.begin(), addresses.end(), fits))
        addresses.count =
            static_cast<int>(std::stable_partition(addresses.begin(), addresses.end(), fits) - addresses.begin());

    const SlicedWait wait(timeoutMs, nullptr);
    const auto connect = [&](const NetAddress& address, bool isLast) {
        const unsigned int leftMs = timeoutMs == 0 ? 0 : std::max(wait.leftMs(), 1u);
        return connectToAddress(address, port, isLast ? leftMs : halfOf(leftMs), options, params, log);
    };
    const NetAddress* silent = nullptr;
    bool ipv6Failed = false;
    for (const NetAddress& address : addresses) {
        if (connect(address, &address + 1 == addresses.end())) {
            if (ipv6First && ipv6Failed && address.family == NetAddress::kIpv4) m_discoveredOnlyIpv4 = true;
            return true;
        }
        if (params.m_aborted) return false;
        if (params.m_timedOut && !silent) silent = &address;
        ipv6Failed = ipv6Failed || address.family == NetAddress::kIpv6;
    }
    return silent && !wait.isOver() && connect(*silent, true);
}

bool ZelvaneSocket::bindToClientAddress(NetAddress::Family family, const _clsTcp& options, LogBase& log) {
    if (options.m_clientIpAddress.getSize() == 0 && options.m_clientPort == 0) return true;
    log.LogDataSb("bindIpAddr", options.m_clientIpAddress);
    if (options.m_clientPort != 0) log.LogDataLong("bindPort", options.m_clientPort);
    if (!bindToPort2(family, options.m_clientPort, options.m_clientIpAddress, log)) return true;
    return failWith(log, "Failed to bind to local IP address");
}

int ZelvaneSocket::connectFailReasonOf(const SocketParams& params) {
    if (params.m_aborted) return kConnectAborted;
    return params.m_timedOut ? kConnectTimedOut : kConnectRejected;
}

bool ZelvaneSocket::connectToAddress(NetAddress address, int port, unsigned int timeoutMs, const _clsTcp& options,
                                     SocketParams& params, LogBase& log) {
    log.goOn();
    params.initFlags();
    address.port = port;
    m_lastConnectedIp.clear();
    address.appendText(m_lastConnectedIp);
    if (log.m_verboseLogging) log.LogDataSb("ipAddress", m_lastConnectedIp);

    if (!createSocket(address.family, options, log) || !bindToClientAddress(address.family, options, log)) {
        log.LogError("Failed to create socket for connecting.");
        ensureSocketClosed();
        return failed(kConnectInternalError, params);
    }
    if (!connectSocketInner(address, timeoutMs, params, log)) {
        ensureSocketClosed();
        return failed(connectFailReasonOf(params), params);
    }
    m_connected = true;
    m_recvPerf.resetPerformanceMon(log);
    m_sendPerf.resetPerformanceMon(log);
    if (log.m_verboseLogging) {
        StringBuffer ownIp;
        int ownPort = 0;
        GetSockName2(ownIp, ownPort, log);
        log.LogDataSb("myIP", ownIp);
        log.LogDataLong("myPort", ownPort);
        log.LogInfo("socket connect successful.");
    }
    return true;
}

static void logNoConnection(const NetAddress& address, const char* why, LogBase& log) {
    StringBuffer cause("No connection to ");
    address.appendText(cause);
    cause.append(", port ");
    cause.append(address.port);
    cause.append2(": ", why);
    log.LogDataSb("cause", cause);
}

bool ZelvaneSocket::connectSocketInner(const NetAddress& address, unsigned int timeoutMs, SocketParams& params,
                                       LogBase& log) {
    LogContextExitor context(log, "connect", log.m_verboseLogging);
    const Use use(*this);
    if (!use) return false;
    NetError error = NetSystem::connect(use.handle(), address);
    if (error.kind == NetError::kInProgress) {
        if (log.m_verboseLogging) log.LogInfo("Waiting for the connect to complete...");
        if (!waitWriteableMsHB(timeoutMs, params, log)) {
            params.logSocketResults("failedWaitToConnect", log);
            if (params.m_timedOut) {
                log.LogError("timeout waiting for connect to complete;");
                logNoConnection(address, "no answer came in time", log);
            }
            return false;
        }
        error = NetSystem::pendingError(use.handle());
        if (error) log.LogError("getsockopt indicates an error.");
    }
    if (!error) return true;
    reportSocketError(error, &params, log);
    StringBuffer why;
    NetSystem::appendErrorText(error, why);
    logNoConnection(address, why.getString(), log);
    return false;
}

// ---- Listening ----

static NetAddress::Family listeningFamily(const _clsTcp& options) {
    return options.m_preferIpv6 ? NetAddress::kIpv6 : NetAddress::kIpv4;
}

bool ZelvaneSocket::createForListening(const _clsTcp& options, LogBase& log) {
    LogContextExitor context(log, "createForListening");
    if (createSocket(listeningFamily(options), options, log)) return true;
    return failWith(log, "Failed to create socket.");
}

NetError ZelvaneSocket::bindForListening(const _clsTcp& options, int port, LogBase& log) {
    return bindToPort2(listeningFamily(options), port, options.m_clientIpAddress, log);
}

bool ZelvaneSocket::startListening(int backlog, const char* failure, LogBase& log) {
    const Use use(*this);
    if (!use) return false;
    if (const NetError error = NetSystem::listen(use.handle(), backlog)) {
        log.LogError(failure);
        reportSocketError(error, nullptr, log);
        ensureSocketClosed();
        return false;
    }
    m_listening = true;
    return true;
}

bool ZelvaneSocket::listenOnPort(const _clsTcp& options, int& port, int backlog, SocketParams& params, LogBase& log) {
    constexpr int kLongestRetryMs = 2000, kPauseMs = 100;
    LogContextExitor context(log, "listenOnPort");
    if (!createForListening(options, log)) return false;

    const int retryMs =
        options.m_connectTimeoutMs > 0 ? std::min(options.m_connectTimeoutMs, kLongestRetryMs) : kLongestRetryMs;
    const SlicedWait window(static_cast<unsigned int>(retryMs), params.m_progressMonitor);
    NetError error = bindForListening(options, port, log);
    for (LogNull quiet; error.kind == NetError::kAddressInUse && !window.isOver() && !params.spAbortCheck(log);) {
        Psdk::sleepMs(kPauseMs);
        error = bindForListening(options, port, quiet);
    }
    StringBuffer ip;
    if (error || (port == 0 && !GetSockName2(ip, port, log))) {
        if (!error) log.LogError("Failed to get allocated port for listening.");
        ensureSocketClosed();
        return false;
    }
    return startListening(backlog, "listen failed.", log);
}

bool ZelvaneSocket::NewSocketAndListenAtPort(const _clsTcp& options, int port, LogBase& log) {
    if (!createForListening(options, log)) return false;
    if (bindForListening(options, port, log)) {
        log.LogError("Failed to bind socket.");
        ensureSocketClosed();
        return false;
    }
    return startListening(1, "Failed to listen on socket.", log);
}

bool ZelvaneSocket::NewSocketAndListenAtPortRange(const _clsTcp& options, int first, int last, int backlog, int& port,
                                                  LogBase& log) {
    port = 0;
    const int lowest = std::max(first, 1), highest = std::min(last, kHighestPort);
    const int count = highest < lowest ? 0 : highest - lowest + 1;
    const int start = count > 0 ? ZelvaneRand::randomInt(lowest, highest) - lowest : 0;
    if (!createForListening(options, log)) return false;
    LogNull quiet;
    for (int i = 0; i < count; ++i) {
        const int candidate = lowest + (start + i) % count;
        if (bindForListening(options, candidate, quiet)) continue;
        log.LogDataLong("port", candidate);
        if (!startListening(backlog, "Failed to listen on socket.", log)) return false;
        port = candidate;
        return true;
    }
    log.LogError("Failed to find usable port in range");
    log.LogDataLong("startingPort", first);
    log.LogDataLong("endingPort", last);
    ensureSocketClosed();
    return false;
}

bool ZelvaneSocket::acceptNextConnection(ZelvaneSocket& target, bool forTls, unsigned int maxWaitMs,
                                         SocketParams& params, LogBase& log) {
    LogContextExitor context(log, "acceptNextConnection");
    params.initFlags();
    const Use use(*this);
    if (!use) {
        log.LogError("No socket for accepting a connection.");
        params.m_fatalError = true;
        return false;
    }
    NetHandle accepted = kNoNetHandle;
    const SlicedWait wait(toReceiveWaitMs(maxWaitMs), params.m_progressMonitor);
    while (const NetError error = NetSystem::accept(use.handle(), accepted)) {
        if (error.kind != NetError::kWouldBlock) {
            reportSocketError(error, &params, log);
            log.LogError("accept socket call returned INVALID_SOCKET");
            params.m_fatalError = true;
            return false;
        }
        if (!waitFor(use, NetSystem::kReadable, wait.leftMs(), params, log)) return false;
    }

    target.ensureSocketClosed();
    if (!target.adoptHandle(accepted)) return false;
    target.applyOwnBufferSizes(true, true, log);
    target.m_acceptedForTls = forTls;
    target.m_connected = true;
    return true;
}
