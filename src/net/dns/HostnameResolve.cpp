#include "net/dns/HostnameResolve.h"

#include <new>

#include "core/base/ClsRef.h"
#include "core/base/RefCountedObject.h"
#include "core/log/LogContextExitor.h"
#include "core/log/LogNull.h"
#include "core/platform/Psdk.h"
#include "core/progress/ProgressMonitor.h"
#include "core/progress/SocketParams.h"
#include "core/threads/_zvSemaphore.h"
#include "net/dns/DnsCache.h"
#include "net/tcp/ConnectFailReason.h"
#include "net/tcp/SlicedWait.h"

namespace {

void logLookupError(const char* host, int error, LogBase& log) {
    StringBuffer text;
    NetSystem::appendResolveErrorText(error, text);
    log.LogError("Failed to get host address info. (4)");
    log.LogDataLong("gai_error", error);
    log.LogDataSb("gai_errorText", text);
    log.LogData("hostOrIpAddr", host);
}

// A resolver's failure is often a passing one, so it is asked twice.
bool getAddressInfo(HostnameResolve::Resolver resolver, const char* host, NetAddress::Family family,
                    NetAddressList& addresses, LogBase& log) {
    constexpr int kPauseMs = 25;
    LogContextExitor context(log, "getAddressInfo");
    int error = resolver(host, family, addresses, nullptr);
    if (error == 0) return true;
    logLookupError(host, error, log);
    log.LogInfo("Retrying DNS lookup...");
    Psdk::sleepMs(kPauseMs);
    error = resolver(host, family, addresses, nullptr);
    if (error != 0) logLookupError(host, error, log);
    return error == 0;
}

bool failed(ConnectFailReason reason, SocketParams& params) {
    params.m_dnsLookupFailed = true;
    params.m_connectFailReason = reason;
    params.m_aborted = reason == kConnectAborted;
    params.m_timedOut = reason == kConnectDnsTimedOut;
    return false;
}

bool failedToFind(const char* host, SocketParams& params, LogBase& log) {
    StringBuffer cause("The host name has no address: ");
    cause.append(host);
    log.LogDataSb("cause", cause);
    return failed(kConnectDnsFailed, params);
}

// Shared by the caller and the thread, each with a reference.
struct Lookup : RefCountedObject {
    HostnameResolve::Resolver resolver = nullptr;
    StringBuffer host;
    NetAddress::Family family = NetAddress::kAnyFamily;
    NetAddressList addresses;
    bool success = false;
    _zvSemaphore finished;

    bool start(LogBase& log) {
        if (!finished.initSemaphore(0, log)) return false;
        incRefCount();
        if (Psdk::startThread(run, this)) return true;
        decRefCount();
        return false;
    }

    static void* run(void* argument) {
        auto* lookup = static_cast<Lookup*>(argument);
        LogNull quiet;
        lookup->success =
            getAddressInfo(lookup->resolver, lookup->host.getString(), lookup->family, lookup->addresses, quiet);
        lookup->finished.giveGreenLight(quiet);
        lookup->decRefCount();
        return nullptr;
    }
};

}  // namespace

bool HostnameResolve::resolveHostname(const char* host, NetAddress::Family family, unsigned int maxWaitMs,
                                      NetAddressList& addresses, SocketParams& params, LogBase& log) {
    if (NetSystem::kLooksUpOnThread) {
        const bool mayGiveUp = params.m_progressMonitor && params.m_progressMonitor->getHeartbeatMs() != 0;
        if (mayGiveUp || family == NetAddress::kIpv4 || log.hasOption("ForceDnsBgThread"))
            return resolveOnThread(host, family, maxWaitMs, addresses, params, log);
    }
    return getAddressInfo(NetSystem::resolve, host, family, addresses, log) || failedToFind(host, params, log);
}

bool HostnameResolve::resolveOnThread(const char* host, NetAddress::Family family, unsigned int maxWaitMs,
                                      NetAddressList& addresses, SocketParams& params, LogBase& log,
                                      Resolver resolver) {
    const auto lookup = ClsRef<Lookup>::sharing(new (std::nothrow) Lookup);
    if (lookup) {
        lookup->resolver = resolver;
        lookup->host.append(host);
        lookup->family = family;
    }
    if (!lookup || !lookup->start(log)) {
        log.LogError("Failed to start background thread for resolving domain name.");
        return failed(kConnectDnsFailed, params);
    }

    SlicedWait wait(maxWaitMs == 0 ? UINT32_MAX : maxWaitMs, params.m_progressMonitor);
    for (bool timedOut = false; !lookup->finished.waitForGreenLight(wait.nextSliceMs(), timedOut, log);) {
        if (!timedOut) return failed(kConnectDnsFailed, params);
        if (params.spAbortCheck(log)) {
            log.LogError("DNS lookup aborted by application callback");
            return failed(kConnectAborted, params);
        }
        if (wait.isOver()) {
            log.LogError("Timeout in resolving domain name.");
            return failed(kConnectDnsTimedOut, params);
        }
    }
    addresses = lookup->addresses;
    return lookup->success || failedToFind(host, params, log);
}

bool HostnameResolve::dnsCacheLookup(const StringBuffer& host, NetAddress& address) {
    StringBuffer text;
    return DnsCache::dnsCacheLookup(host, text) && address.parse(text.getString());
}
