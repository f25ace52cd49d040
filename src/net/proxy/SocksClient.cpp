#include "net/proxy/SocksClient.h"

#include <iterator>

#include "core/progress/ProgressMonitor.h"
#include "core/strings/chars/CStrings.h"
#include "net/dns/HostnameResolve.h"
#include "net/options/_clsTcp.h"
#include "net/proxy/ProxyExchange.h"
#include "net/proxy/SocksCodes.h"

namespace {

class SocksExchange : public ProxyExchange {
  public:
    SocksExchange(ZelvaneSocket& socket, unsigned int maxWaitMs, const _clsTcp& options, SocketParams& params,
                  LogBase& log)
        : ProxyExchange(socket, maxWaitMs, params, log), m_options(options) {}

    bool runVersion4(const StringBuffer& host, int port, StringBuffer& resolvedIp);
    bool runVersion5(const StringBuffer& host, int port, StringBuffer& boundAddress, int& boundPort);

  private:
    bool begin(const char* contextName, const char* event, const char* noProxy);
    bool connectToProxy(const char* failure);
    bool sendMessage(const DataBuffer& message, const char* failure) {
        return send(message.getData2(), message.getSize(), failure);
    }
    bool buildRequest5(const StringBuffer& host, int port, DataBuffer& request);
    bool chooseMethod();
    bool logIn();
    bool receiveReply5(StringBuffer& boundAddress, int& boundPort);

    const _clsTcp& m_options;
};

void appendCounted(DataBuffer& message, const char* text) {
    message.appendChar(static_cast<unsigned char>(zvStrLen(text)));
    message.appendStr(text);
}

bool SocksExchange::begin(const char* contextName, const char* event, const char* noProxy) {
    StringBuffer proxy(m_options.getSocksHostnameAnsi());
    {
        LogContextExitor context(m_log, contextName);
        m_log.LogDataSb("socksHostname", proxy);
        m_log.LogDataLong("socksPort", m_options.get_SocksPort());
        m_log.LogDataAnsi("socksUsername", m_options.getSocksUsernameAnsi());
    }
    if (proxy.getSize() == 0 || m_options.get_SocksPort() == 0) return fail(noProxy);
    proxy.appendChar(':');
    proxy.append(m_options.get_SocksPort());
    if (m_params.m_progressMonitor) m_params.m_progressMonitor->progressInfo(event, proxy.getString());
    return true;
}

bool SocksExchange::connectToProxy(const char* failure) {
    const StringBuffer proxy(m_options.getSocksHostnameAnsi());
    if (m_socket.connectSocket(proxy, m_options.get_SocksPort(), m_options, m_params, m_log)) return true;
    fail(failure, "socksHostname", proxy);
    m_log.LogDataLong("socksPort", m_options.get_SocksPort());
    return false;
}

bool SocksExchange::runVersion4(const StringBuffer& host, int port, StringBuffer& resolvedIp) {
    if (!begin("SOCKS4", "Socks4Connect", "No SOCKS4 hostname and/or port") ||
        !ZelvaneSocket::checkDestination(host, port, m_params, m_log))
        return false;
    XString ip;
    if (!ZelvaneSocket::dnsLookup(host, HostnameResolve::waitToConnect(m_options.m_connectTimeoutMs), m_params, m_log,
                                  ip))
        return fail("DNS lookup of target hostname failed. (for SOCKS4)", "hostname", host);
    resolvedIp.append(ip.getUtf8());
    unsigned char address[4];
    if (!inet_pton4(ip.getUtf8(), address)) return fail("Invalid SOCKS4 destination IP address", "ipAddr", resolvedIp);

    DataBuffer request;
    request.appendChar2(4, socks::kConnect);
    request.appendUint16_be(static_cast<unsigned int>(port));
    request.append(address, sizeof address);
    request.appendStr(m_options.getSocksUsernameAnsi());
    request.appendChar(0);
    unsigned char reply[8];
    return connectToProxy("Failed to connect to SOCKS4 server.") &&
           sendMessage(request, "Failed to send connect request to SOCKS4 server.") &&
           receive(reply, sizeof reply, "Failed to receive reply to SOCKS4 connect request.") &&
           (reply[1] == socks::kGranted4 || fail("SOCKS4 connect request denied.", "resultCode", reply[1]));
}

bool SocksExchange::buildRequest5(const StringBuffer& host, int port, DataBuffer& request) {
    StringBuffer destination(host);
    destination.trim2();
    if (destination.getSize() == 0) return fail("No target hostname for SOCKS5 connection.");
    if (!ZelvaneSocket::checkDestination(destination, port, m_params, m_log)) return false;
    if (!destination.containsAnyOf(".:")) {
        m_log.LogInfo("Dest hostname has no dot chars. Perhaps it is a name ffrom the hosts file on this machine.");
        XString ip;
        if (ZelvaneSocket::dnsLookup(destination, HostnameResolve::waitToConnect(m_options.m_connectTimeoutMs),
                                     m_params, m_log, ip))
            destination.setString(ip.getUtf8());
        if (m_params.m_aborted) return false;
    }

    request.appendChar2(5, socks::kConnect);
    unsigned char address[4];
    if (inet_pton4(destination.getString(), address)) {
        request.appendChar2(0, socks::kIpv4);
        request.append(address, sizeof address);
    } else if (strspn(destination.getString(), "0123456789.") == destination.getSize()) {
        return fail("Invalid SOCKS5 destination IP address", "ipAddress3", destination);
    } else if (destination.getSize() > socks::kLongestText) {
        return fail("The destination hostname is too long for SOCKS5.");
    } else {
        // An IPv6 address goes like this, too: proxies look it up as they do names.
        request.appendChar2(0, socks::kName);
        appendCounted(request, destination.getString());
    }
    if (m_log.m_verboseLogging) m_log.LogDataSb("destHostname", destination);
    return request.appendUint16_be(static_cast<unsigned int>(port));
}

bool SocksExchange::chooseMethod() {
    const bool canLogIn = *m_options.getSocksUsernameAnsi() && *m_options.getSocksPasswordAnsi();
    if (!canLogIn) m_log.LogInfo("No SOCKS5 username and/or password, requesting No-Authentication...");
    const unsigned char offer[] = {5, static_cast<unsigned char>(canLogIn ? 2 : 1), socks::kNoLogin, socks::kPassword};
    unsigned char choice[2];
    if (!send(offer, 2u + offer[1], "Failed to send version identifier to SOCKS5 server.") ||
        !receive(choice, sizeof choice, "Failed to receive method-select reply from SOCKS5 server."))
        return false;
    if (choice[1] != socks::kNoLogin && choice[1] != socks::kPassword) {
        const bool isSocks5 = choice[0] == 5;
        if (isSocks5 && !canLogIn) m_log.LogError("The SOCKS proxy wants a user name and a password.");
        return fail(isSocks5 ? "No acceptable SOCKS5 methods" : "The proxy's answer is not one of SOCKS5.", "method",
                    choice[1]);
    }
    if (m_log.m_verboseLogging) {
        m_log.LogInfo(choice[1] == socks::kNoLogin ? "SOCKS5 server is allowing no authentication."
                                                   : "SOCKS5 server selected username/password authentication.");
    }
    return choice[1] == socks::kNoLogin || logIn();
}

bool SocksExchange::logIn() {
    const char* const name = m_options.getSocksUsernameAnsi();
    if (!*name) return fail("SOCKS5 username is empty.");
    if (!*m_options.getSocksPasswordAnsi()) return fail("SOCKS5 password is empty.");
    DataBuffer request;
    request.m_secure = true;
    request.appendChar(socks::kLoginVersion);
    appendCounted(request, name);
    appendCounted(request, m_options.getSocksPasswordAnsi());
    unsigned char reply[2];
    return sendMessage(request, "Failed to send username/password to SOCKS5 server.") &&
           receive(reply, sizeof reply, "Failed to receive username/password reply from SOCKS5 server.") &&
           (reply[1] == socks::kSucceeded || fail("SOCKS5 server rejected username/password", "username", name));
}

const char* reasonOf(unsigned char status) {
    static const char* const kReasons[] = {"",
                                           "general failure",
                                           "not allowed by the proxy's rules",
                                           "network unreachable",
                                           "host unreachable",
                                           "connection refused",
                                           "timeout",
                                           "command not supported",
                                           "address type not supported"};
    return status < std::size(kReasons) ? kReasons[status] : "no known reason";
}

bool SocksExchange::receiveReply5(StringBuffer& boundAddress, int& boundPort) {
    unsigned char head[4], address[16], port[2];
    if (!receive(head, sizeof head, "Failed to receive response from SOCKS5 server..")) return false;
    if (head[1] != socks::kSucceeded) {
        StringBuffer message("The SOCKS proxy can't connect to the server: ");
        message.append(reasonOf(head[1]));
        m_log.LogError(message.getString());
        return fail("SOCKS5 server rejected connection request", "status", head[1]);
    }
    if (head[3] == socks::kName) {
        if (!receiveCounted(boundAddress, "Failed to receive domain name length from SOCKS5 server.",
                            "Failed to receive domain name from SOCKS5 server."))
            return false;
    } else if (head[3] == socks::kIpv4) {
        if (!receive(address, 4, "Failed to receive IPv4 address from SOCKS5 server.")) return false;
        inet_ntop4(address, boundAddress);
    } else if (head[3] == socks::kIpv6) {
        if (!receive(address, sizeof address, "Failed to receive IPv6 address from SOCKS5 server.")) return false;
    } else {
        return fail("Invalid response from SOCKS5 server");
    }
    if (!receive(port, sizeof port, "Failed to receive port reply from SOCKS5 server.")) return false;
    boundPort = zvGetUnaligned16(false, port);
    return true;
}

bool SocksExchange::runVersion5(const StringBuffer& host, int port, StringBuffer& boundAddress, int& boundPort) {
    if (!begin("SOCKS5", "Socks5Connect", "No SOCKS5 hostname and/or port")) return false;
    if (zvStrLen(m_options.getSocksUsernameAnsi()) > socks::kLongestText ||
        zvStrLen(m_options.getSocksPasswordAnsi()) > socks::kLongestText)
        return fail("The username or password is too long for SOCKS5.");
    DataBuffer request;
    return buildRequest5(host, port, request) && connectToProxy("Failed to connect to SOCKS5 server.") &&
           chooseMethod() && sendMessage(request, "Failed to send connection request to SOCKS5 server.") &&
           receiveReply5(boundAddress, boundPort);
}

}  // namespace

bool SocksClient::socks4Connect(ZelvaneSocket& socket, const StringBuffer& host, int port, unsigned int maxWaitMs,
                                const _clsTcp& options, StringBuffer& resolvedIp, SocketParams& params, LogBase& log) {
    LogContextExitor context(log, "socks4Connect");
    resolvedIp.clear();
    if (SocksExchange(socket, maxWaitMs, options, params, log).runVersion4(host, port, resolvedIp)) return true;
    socket.ensureSocketClosed();
    return false;
}

bool SocksClient::socks5Connect(ZelvaneSocket& socket, const StringBuffer& host, int port, unsigned int maxWaitMs,
                                const _clsTcp& options, StringBuffer& boundAddress, int& boundPort,
                                SocketParams& params, LogBase& log) {
    LogContextExitor context(log, "socks5Connect");
    boundAddress.clear();
    boundPort = 0;
    if (SocksExchange(socket, maxWaitMs, options, params, log).runVersion5(host, port, boundAddress, boundPort))
        return true;
    socket.ensureSocketClosed();
    return false;
}
