// Lookups, the local host and Wake-on-LAN.
#include "core/base/CritSecExitor.h"
#include "core/log/LogContextExitor.h"
#include "core/log/LogNull.h"
#include "core/strings/XString.h"
#include "net/dns/DnsCache.h"
#include "net/dns/HostnameResolve.h"
#include "net/tcp/SlicedWait.h"
#include "net/tcp/ZelvaneSocket.h"
#include "net/url/UrlObject.h"
#include "net/url/ZelvaneUrl.h"

static constexpr char kLoopback[] = "127.0.0.1";

bool ZelvaneSocket::isDottedIpAddress(const StringBuffer& host) {
    unsigned char bytes[4];
    return inet_pton4(host.getString(), bytes);
}

bool ZelvaneSocket::isNonRoutableAddress(const StringBuffer& host) {
    unsigned char bytes[4];
    if (!inet_pton4(host.getString(), bytes)) return false;
    return host.equals(kLoopback) || bytes[0] == 10 || (bytes[0] == 192 && bytes[1] == 168) ||
           (bytes[0] == 172 && bytes[1] >= 16 && bytes[1] <= 31);
}

bool ZelvaneSocket::keepName(StringBuffer& host) {
    if (!NetSystem::kLooksUpAlike) return true;
    StringBuffer name(host);
    name.removeChunk(0, static_cast<unsigned int>(strspn(name.getString(), "/")));
    for (const char* scheme : {"http://", "https://"}) {
        if (name.beginsWithIgnoreCase(scheme)) name.removeChunk(0, static_cast<unsigned int>(strlen(scheme)));
    }
    if (const char* const end = strpbrk(name.getString(), ":/")) {
        const size_t numDigits = strspn(end + 1, "0123456789");
        const char next = end[1 + numDigits];
        if (*end == '/' || next == '\0' || (next == '/' && numDigits > 0))
            name.chopAt(static_cast<unsigned int>(end - name.getString()));
    }
    return name.getSize() > 0 && host.setString(name);
}

// The name as it is, then without what can't be part of one, then a bare domain with "www." before it: programs pass on
// what their users type.
bool ZelvaneSocket::lookUpTolerantly(const StringBuffer& given, NetAddress::Family family, unsigned int timeoutMs,
                                     NetAddressList& addresses, SocketParams& params, LogBase& log) {
    LogContextExitor context(log, family == NetAddress::kIpv4 ? "domainLookup_ipv4" : "domainLookup");
    StringBuffer host(given);
    if (!keepName(host)) {  // no name would be this computer
        params.m_dnsLookupFailed = true;
        params.m_connectFailReason = kConnectDnsFailed;
        log.LogDataSb("hostname", given);
        return failWith(log, "Invalid hostname for resolving hostname to IP address.");
    }
    if (params.m_progressMonitor) params.m_progressMonitor->progressInfo("HostnameResolve", host.getString());
    const SlicedWait wait(timeoutMs == 0 ? UINT32_MAX : timeoutMs, params.m_progressMonitor);
    const auto found = [&](const StringBuffer& name) {
        if (params.m_aborted || params.m_timedOut) return false;
        params.initFlags();
        return HostnameResolve::resolveHostname(name.getString(), family, std::max(wait.leftMs(), 1u), addresses,
                                                params, log);
    };
    if (found(host)) return true;
    NetAddress literal;
    if (literal.parse(host.getString())) return false;  // an IPv6 address has no IPv4 one

    StringBuffer cleaned(host);
    for (const char* unwanted = " \t\r\n'\"<>:/@?"; *unwanted; ++unwanted) cleaned.removeCharOccurances(*unwanted);
    if (cleaned.getSize() == 0) return false;
    cleaned.toLowerCase();
    log.pushNullLogging(true);  // why not is told of the name that was given
    const bool ok = (cleaned.getSize() != host.getSize() && found(cleaned)) ||
                    (ZelvaneUrl::canonicalizeDomain(cleaned) && found(cleaned));
    log.popNullLogging();
    return ok;
}

bool ZelvaneSocket::dnsLookup(const StringBuffer& host, unsigned int timeoutMs, SocketParams& params, LogBase& log,
                              XString& ip) {
    LogContextExitor context(log, "dnsLookup");
    if (log.m_verboseLogging) log.LogDataSb("domain", host);
    params.initFlags();
    ip.clear();
    StringBuffer name(host);
    name.trim2();
    if (name.getSize() == 0) return failWith(log, "DNS lookup failed; domain name is empty");
    if (isDottedIpAddress(name)) return ip.setFromSbUtf8(name);
    if (name.equalsIgnoreCase("localhost")) return ip.setFromUtf8(kLoopback);

    NetAddress cached;
    if (NetSystem::kLooksUpAlike && HostnameResolve::dnsCacheLookup(name, cached) &&
        cached.family == NetAddress::kIpv4) {
        cached.appendText(ip.getUtf8Sb_rw());
        return true;
    }
    NetAddressList addresses;
    if (lookUpTolerantly(name, NetAddress::kIpv4, timeoutMs, addresses, params, log)) {
        addresses.items[0].appendText(ip.getUtf8Sb_rw());
        if (!ip.equalsUtf8("0.0.0.0")) {
            if (NetSystem::kLooksUpAlike) DnsCache::dnsCacheInsert(name, ip.getUtf8());
            return true;
        }
        log.LogError("Failed to get host IP address by name.");
        ip.clear();
    }
    log.LogError("DNS lookup failed.");
    log.LogDataSb("domain", name);
    return false;
}

bool ZelvaneSocket::GetFirstIpAddress(const StringBuffer& host, StringBuffer& out) {
    StringBuffer name(host);
    name.trim2();
    if (name.getSize() == 0 || name.equalsIgnoreCase("localhost")) return out.append(kLoopback);
    NetAddressList addresses;
    if (NetSystem::resolve(name.getString(), NetAddress::kIpv4, addresses, nullptr) != 0) return false;
    addresses.items[0].appendText(out);
    return true;
}

bool ZelvaneSocket::ZvGetOfficialHostname(const StringBuffer& host, StringBuffer& out) {
    NetAddressList addresses;
    StringBuffer official;
    return NetSystem::resolve(host.getString(), NetAddress::kIpv4, addresses, &official) == 0 &&
           out.setString(official);
}

bool ZelvaneSocket::GetLocalHostName(StringBuffer& out, unsigned int maxWaitMs, SocketParams& params, LogBase& log) {
    // Written once, by the thread that moves the state on from kUnknown.
    enum State { kUnknown, kBeingStored, kKnown };
    static std::atomic<State> state{kUnknown};
    static char known[200];
    if (state == kKnown) return out.setString(known);

    LogContextExitor context(log, "getLocalHostname", log.m_verboseLogging);
    if (!NetSystem::hostName(out) || !HostnameResolve::officialName(out.getString(), maxWaitMs, out, params, log))
        return false;
    State expected = kUnknown;
    if (out.getSize() < sizeof known && state.compare_exchange_strong(expected, kBeingStored)) {
        memcpy(known, out.getString(), out.getSize() + 1);
        state = kKnown;
    }
    return true;
}

bool ZelvaneSocket::GetMyIp(StringBuffer& out, LogBase& log) {
    StringBuffer name;
    SocketParams params(nullptr);
    GetLocalHostName(name, 0, params, log);
    out.clear();
    return GetFirstIpAddress(name, out);
}

void ZelvaneSocket::canonicalize2(const char* url, StringBuffer& out) {
    UrlObject parts;
    ZelvaneUrl::crackHttpUrl(url, parts);
    if (parts.m_path.beginsWithIgnoreCase("/default.") || parts.m_path.beginsWithIgnoreCase("/index."))
        parts.m_path.setString("/");
    StringBuffer official;
    if (ZvGetOfficialHostname(parts.m_host, official) && parts.m_host.endsWith(official.getString()))
        parts.m_host.setString(official);

    out.setString(parts.m_isTls ? "https://" : "http://");
    parts.appendHost(out);
    if (parts.m_port != 80 && parts.m_port != 443) {
        out.appendChar(':');
        out.append(parts.m_port);
    }
    parts.getPathWithExtra(out);
}

// ---- Wake-on-LAN ----

static bool buildMagicPacket(const char* macHex, const char* passwordHex, DataBuffer& packet, LogBase& log) {
    constexpr unsigned int kMacSize = 6, kRepeats = 16;
    DataBuffer mac, password;
    mac.appendEncoded(macHex, "hex");
    if (mac.getSize() != kMacSize) {
        log.LogError("MAC address must be 6 bytes in length");
        log.LogData("macAddrHex", macHex);
        return false;
    }
    password.appendEncoded(passwordHex, "hex");
    if (!password.empty() && password.getSize() != 4 && password.getSize() != 6) {
        log.LogError("The SecureOn password for the Wake-on-LAN should be 0, 4, or 6 bytes.");
        log.LogDataUint32("passwordLen", password.getSize());
        return false;
    }
    packet.appendCharN(0xFF, kMacSize);
    for (unsigned int i = 0; i < kRepeats; ++i) packet.append(mac);
    return packet.append(password) && !packet.isIncomplete();
}

static NetError broadcast(const DataBuffer& packet, const NetAddress& to) {
    NetHandle handle = kNoNetHandle;
    NetError error = NetSystem::open(to.family, NetSystem::kDatagram, handle);
    if (error) return error;
    error = NetSystem::setOption(handle, NetSystem::kBroadcast, 1);
    if (!error) error = NetSystem::sendDatagram(handle, packet.getData2(), packet.getSize(), to);
    NetSystem::close(handle);
    return error;
}

bool ZelvaneSocket::SendWakeOnLan(const char* macHex, int port, const char* broadcastIp, const char* passwordHex,
                                  LogBase& log) {
    constexpr int kDiscardPort = 9;
    LogContextExitor context(log, "sendWakeOnLan");
    DataBuffer packet;
    if (!buildMagicPacket(macHex, passwordHex, packet, log)) return false;
    log.LogData("broadcastIpAddress", broadcastIp);

    NetAddress to;
    to.port = port == 0 ? kDiscardPort : port;
    SocketParams params(nullptr);
    if (!checkDestination("", to.port, params, log)) return false;
    if (!to.parse(broadcastIp)) inet_pton4("255.255.255.255", to.bytes);
    if (const NetError error = broadcast(packet, to)) {
        reportSocketError(error, nullptr, log);
        return failWith(log, "Failed to send Wake on Lan");
    }
    log.LogInfo("Sent Wake on Lan.");
    return true;
}
