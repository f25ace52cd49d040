#include "net/proxy/SocksProxyServer.h"

#include "core/log/LogContextExitor.h"
#include "core/strings/chars/CStrings.h"
#include "net/connection/Socket2.h"
#include "net/proxy/ProxyExchange.h"
#include "net/proxy/SocksCodes.h"

static ProxyExchange exchangeWith(Socket2& client, unsigned int maxWaitMs, SocketParams& params, LogBase& log) {
    return {*client.getUnderlyingZelvaneSocket2(), maxWaitMs, params, log};
}

bool SocksProxyServer::initConnection(Socket2& client, SocketParams& params, LogBase& log, bool& noMethod) {
    LogContextExitor context(log, "socksServerInit");
    m_authRequested = noMethod = false;
    m_socks5State = kNothingUsable;
    m_username.clear();
    m_password.secureClear();
    ProxyExchange exchange = exchangeWith(client, client.get_IdleTimeoutMs(), params, log);
    unsigned char head[2];
    if (!exchange.receive(head, sizeof head, "Failed to receive first data bytes on SOCKS connection.")) return false;
    if (head[0] != 4 && head[0] != 5) return exchange.fail("Invalid data on SOCKS4 connection (1st two bytes)");
    m_socksVersion = head[0];
    log.LogInfo(m_socksVersion == 4 ? "Received SOCKS4 connect request" : "Received SOCKS5 connect request");
    return m_socksVersion == 4 ? receiveSocks4Request(exchange, head[1]) : negotiateSocks5(exchange, head[1], noMethod);
}

bool SocksProxyServer::receiveSocks4Request(ProxyExchange& exchange, unsigned char command) {
    unsigned char port[2], address[4];
    if (!exchange.receive(port, sizeof port, "Failed to receive destination port on SOCKS4 connection.") ||
        !exchange.receive(address, sizeof address, "Failed to receive destination IP on SOCKS4 connection."))
        return false;
    m_destPort = zvGetUnaligned16(false, port);
    m_destHost.clear();
    inet_ntop4(address, m_destHost);
    exchange.m_log.LogDataLong("destPort", m_destPort);
    exchange.m_log.LogDataSb("destIP", m_destHost);
    m_reply.clear();
    m_reply.appendChar2(0, 0);
    m_reply.append(port, sizeof port);
    m_reply.append(address, sizeof address);

    StringBuffer userId;
    const bool hasUserId = exchange.m_socket.ReadUntilByte(userId, 0, exchange.m_maxWaitMs, exchange.m_log,
                                                           exchange.m_params, socks::kLongestText + 1);
    const char* const refusal = !hasUserId                   ? "Failed to receive user ID on SOCKS4 connection."
                                : command != socks::kConnect ? "The SOCKS4 command is not CONNECT."
                                : !m_allowNoAuth             ? "A password is required, and SOCKS4 has none."
                                                             : nullptr;
    if (refusal) {
        if (hasUserId || userId.getSize() > socks::kLongestText)
            sendReply(exchange, socks::kRejected4, "Failed to send SOCKS4 reject response.");
        return exchange.fail(refusal);
    }
    m_username.setFromAnsi(userId.getString());
    exchange.m_log.LogDataX("userID", m_username);
    return true;
}

static void logMethods(const unsigned char* methods, unsigned int count, LogBase& log) {
    static constexpr const char* kNames[] = {"No authentication", "GSSAPI", "Username/Password"};
    LogContextExitor context(log, "ClientSupportedAuthMethods");
    for (const unsigned char* method = methods; method < methods + count; ++method) {
        if (*method <= socks::kPassword) {
            log.LogInfo(kNames[*method]);
        } else {
            log.LogDataLong("method", *method);
        }
    }
}

bool SocksProxyServer::negotiateSocks5(ProxyExchange& exchange, unsigned int numMethods, bool& noMethod) {
    if (numMethods == 0) return exchange.fail("Number of SOCKS5 authentication methods = 0");
    unsigned char methods[255];
    if (!exchange.receive(methods, numMethods, "Failed to receive auth methods on SOCKS5 connection.")) return false;
    logMethods(methods, numMethods, exchange.m_log);

    const unsigned char method = m_allowNoAuth && memchr(methods, socks::kNoLogin, numMethods) ? socks::kNoLogin
                                 : memchr(methods, socks::kPassword, numMethods)               ? socks::kPassword
                                                                                               : socks::kNoMethod;
    m_authRequested = method == socks::kPassword;
    noMethod = method == socks::kNoMethod;
    if (noMethod) exchange.fail("No authentication methods match what is supported by this SOCKS5 server.");
    const unsigned char choice[] = {5, method};
    if (!exchange.send(choice, sizeof choice, "Failed to send initial SOCKS5 response.")) return false;
    if (noMethod) return exchange.fail("No supported authentication methods...");
    if (m_authRequested) return receiveSocks5Login(exchange);
    exchange.m_log.LogInfo("No SOCKS5 authentication necessary.");
    return receiveSocks5ConnectRequest(exchange);
}

bool SocksProxyServer::receiveSocks5Login(ProxyExchange& exchange) {
    unsigned char version;
    StringBuffer name, password;
    password.setSecureBuf(true);
    if (!exchange.receive(&version, 1, "Failed to receive 1st byte of auth request on SOCKS5 connection.") ||
        !exchange.receiveCounted(name, "Failed to receive username length on SOCKS5 connection.",
                                 "Failed to receive username on SOCKS5 connection.") ||
        !exchange.receiveCounted(password, "Failed to receive password length on SOCKS5 connection.",
                                 "Failed to receive password on SOCKS5 connection."))
        return false;
    m_username.setFromAnsi(name.getString());
    m_password.setFromAnsi(password.getString());
    m_socks5State = kLoginReceived;
    return true;
}

bool SocksProxyServer::receiveSocks5ConnectRequest(ProxyExchange& exchange) {
    LogBase& log = exchange.m_log;
    LogContextExitor context(log, "receiveSocks5ConnectRequest");
    m_socks5State = kNothingUsable;
    unsigned char head[4], address[4], port[2];
    if (!exchange.receive(head, sizeof head, "Failed to receive SOCKS5 connect request (1).")) return false;
    if (head[0] != 5) return exchange.fail("1st byte of SOCKS5 connect request must be 0x05.");
    if (head[1] != socks::kConnect)
        return exchange.fail("The SOCKS5 proxy server says that UDP and TCP/IP port binding not yet supported.");

    const unsigned char type = head[3];
    m_destHost.clear();
    m_reply.clear();
    m_reply.appendChar2(5, 0);
    m_reply.appendChar2(0, type);
    if (type == socks::kIpv4) {
        if (!exchange.receive(address, sizeof address, "Failed to receive destination IP on SOCKS5 connection."))
            return false;
        inet_ntop4(address, m_destHost);
        m_reply.append(address, sizeof address);
    } else if (type == socks::kName) {
        if (!exchange.receiveCounted(m_destHost, "Failed to receive domain name length on SOCKS5 connection.",
                                     "Failed to receive domain on SOCKS5 connection."))
            return false;
        m_reply.appendChar(static_cast<unsigned char>(m_destHost.getSize()));
        m_reply.append(m_destHost);
    } else if (type == socks::kIpv6) {
        return exchange.fail("The SOCKS5 proxy server says it does not support IPv6 addresses.");
    } else {
        return exchange.fail("Unrecognized address type in SOCKS5 connect request.", "requestType", type);
    }
    log.LogDataSb(type == socks::kIpv4 ? "destIP" : "destDomain", m_destHost);

    if (!exchange.receive(port, sizeof port, "Failed to receive destination port on SOCKS5 connection.")) return false;
    m_reply.append(port, sizeof port);
    m_destPort = zvGetUnaligned16(false, port);
    log.LogDataLong("destPort", m_destPort);
    m_socks5State = kRequestReceived;
    return true;
}

bool SocksProxyServer::proceedSocks5(Socket2& client, SocketParams& params, unsigned int maxWaitMs, LogBase& log) {
    LogContextExitor context(log, "proceedSocks5");
    const unsigned char accepted[] = {socks::kLoginVersion, socks::kSucceeded};
    if (!exchangeWith(client, maxWaitMs, params, log)
             .send(accepted, sizeof accepted, "Failed to send SOCKS5 authentication success response."))
        return false;
    ProxyExchange exchange = exchangeWith(client, client.get_IdleTimeoutMs(), params, log);
    return receiveSocks5ConnectRequest(exchange);
}

bool SocksProxyServer::sendReply(ProxyExchange& exchange, unsigned char status, const char* failure) {
    unsigned char* const place = m_reply.getDataAt2(1);
    if (!place || m_reply.isIncomplete()) return exchange.fail(failure);
    *place = status;
    if (exchange.m_log.m_verboseLogging) exchange.m_log.LogDataHexDb("response", m_reply);
    return exchange.send(m_reply.getData2(), m_reply.getSize(), failure);
}

bool SocksProxyServer::rejectConnection(Socket2& client, SocketParams& params, unsigned int maxWaitMs, LogBase& log) {
    LogContextExitor context(log, "rejectConnection");
    ProxyExchange exchange = exchangeWith(client, maxWaitMs, params, log);
    if (m_socksVersion == 4) return sendReply(exchange, socks::kRejected4, "Failed to send SOCKS4 reject response.");
    if (m_socks5State == kRequestReceived)
        return sendReply(exchange, socks::kNotSupported, "Failed to send SOCKS5 reject response.");
    const unsigned char refused[] = {socks::kLoginVersion, 255};
    return m_socks5State == kLoginReceived &&
           exchange.send(refused, sizeof refused, "Failed to send SOCKS5 authentication reject response.");
}

static unsigned char statusFor(int connectFailReason) {
    switch (connectFailReason) {
        case kConnectDnsFailed:
        case kConnectDnsTimedOut:
        case kConnectTimedOut:
            return socks::kHostUnreachable;
        case kConnectRejected:
            return socks::kRefused;
        case kConnectTunnelDown:
            return socks::kNotSupported;
        default:
            return socks::kGeneralFailure;
    }
}

bool SocksProxyServer::sendFinalSocksResponse(bool success, Socket2& client, SocketParams& params,
                                              unsigned int maxWaitMs, LogBase& log) {
    LogContextExitor context(log, "sendFinalSocksResponse");
    ProxyExchange exchange = exchangeWith(client, maxWaitMs, params, log);
    if (m_socksVersion == 4) {
        return success ? sendReply(exchange, socks::kGranted4, "Failed to send SOCKS4 success response.")
                       : sendReply(exchange, socks::kRejected4, "Failed to send SOCKS4 failed response.");
    }
    if (m_socks5State != kRequestReceived) return exchange.fail("SOCKS5 handshake not in correct state (3)");
    return success ? sendReply(exchange, socks::kSucceeded, "Failed to send SOCKS5 connect response.")
                   : sendReply(exchange, statusFor(params.m_connectFailReason),
                               "Failed to send SOCKS5 connect response (after failing to connect to server).");
}

Socket2* SocksProxyServer::connectToDest(_clsTls& options, unsigned int maxWaitMs, SocketParams& params, LogBase& log) {
    LogContextExitor context(log, "connectToSocksDest");
    log.LogInfo("Connecting to the SOCKS destination server...");
    log.LogDataSb("socksDestIp", m_destHost);
    log.LogDataLong("socksDestPort", m_destPort);
    if (m_destHost.getSize() == 0 || m_destPort == 0) {
        log.LogError("Non-existent dest IP and/or port.");
        return nullptr;
    }
    Socket2* const connection = Socket2::createNewSocket2();
    if (!connection) return nullptr;
    connection->incRefCount();
    if (connection->socket2Connect(m_destHost, m_destPort, false, options, maxWaitMs, params, log)) return connection;
    log.LogError("Failed to connect to SOCKS destination.");
    ZelvaneSocket::logConnectFailReason(params.m_connectFailReason, log);
    connection->decRefCount();
    return nullptr;
}
