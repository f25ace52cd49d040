#include "net/dns/HostnameResolve.h"

#include <algorithm>
#include <atomic>
#include <new>

#include "core/base/ClsRef.h"
#include "core/base/RefCountedObject.h"
#include "core/log/LogContextExitor.h"
#include "core/log/LogNull.h"
#include "core/platform/Psdk.h"
#include "core/progress/SocketParams.h"
#include "core/threads/_zvSemaphore.h"
#include "net/dns/DnsCache.h"
#include "net/tcp/ConnectFailReason.h"
#include "net/tcp/SlicedWait.h"

namespace {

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

std::atomic<int> numThreads{0};

enum class Outcome { kFound, kNotFound, kGivenUp };

// Shared by the caller and the thread, each with a reference.
struct Lookup : RefCountedObject {
    Lookup(HostnameResolve::Resolver asked, const char* name, NetAddress::Family wanted)
        : resolver(asked), host(name), family(wanted) {}

    HostnameResolve::Resolver resolver;
    StringBuffer host;
    NetAddress::Family family;
    NetAddressList addresses;
    bool wantsName = false;
    StringBuffer officialName;
    int error = 0;  // the resolver's
    _zvSemaphore finished;

    Outcome runQuietly(SlicedWait& wait, SocketParams& params, LogBase& log) {
        if (asksItself || !startThread(log)) {
            askResolver();
        } else if (!awaitThread(wait, params, log)) {
            return Outcome::kGivenUp;
        }
        return error == 0 ? Outcome::kFound : Outcome::kNotFound;
    }

    Outcome run(SlicedWait& wait, SocketParams& params, LogBase& log) {
        const Outcome outcome = runQuietly(wait, params, log);
        if (outcome != Outcome::kNotFound) return outcome;
        StringBuffer text;
        NetSystem::appendResolveErrorText(error, text);
        log.LogError("Failed to get host address info. (4)");
        log.LogDataLong("gai_error", error);
        log.LogDataSb("gai_errorText", text);
        log.LogDataSb("hostOrIpAddr", host);
        return Outcome::kNotFound;
    }

  private:
    std::atomic<bool> isAsked{false};  // by the thread, or by the caller when the thread doesn't come to it
    bool asksItself = false;           // the caller

    void askResolver() { error = resolver(host.getString(), family, addresses, wantsName ? &officialName : nullptr); }

    bool awaitThread(SlicedWait& wait, SocketParams& params, LogBase& log) {
        constexpr unsigned int kMostMsToBegin = 500;
        const SlicedWait beginning(kMostMsToBegin, params.m_progressMonitor);
        for (bool timedOut = false; !finished.waitForGreenLight(wait.nextSliceMs(), timedOut, log);) {
            if (!timedOut) return failed(kConnectDnsFailed, params);
            if (params.spAbortCheck(log)) {
                log.LogError("DNS lookup aborted by application callback");
                return failed(kConnectAborted, params);
            }
            if (wait.isOver()) {
                log.LogError("Timeout in resolving domain name.");
                return failed(kConnectDnsTimedOut, params);
            }
            if (beginning.isOver() && !isAsked.exchange(true)) {
                asksItself = true;
                askResolver();
                return true;
            }
        }
        return true;
    }

    bool startThread(LogBase& log) {
        if (!finished.initSemaphore(0, log)) return false;
        isAsked = false;
        incRefCount();
        ++numThreads;
        if (Psdk::startThread(runThread, this)) return true;
        --numThreads;
        decRefCount();
        return false;
    }

    static void* runThread(void* argument) {
        auto* lookup = static_cast<Lookup*>(argument);
        LogNull quiet;
        NetSystem::beginLookupThread();
        if (!lookup->isAsked.exchange(true)) {
            lookup->askResolver();
            lookup->finished.giveGreenLight(quiet);
        }
        lookup->decRefCount();
        --numThreads;
        return nullptr;
    }
};

// A resolver's failure is often a passing one, so it is asked twice. When time runs out then, its first word counts.
Outcome getAddressInfo(Lookup& lookup, SlicedWait& wait, SocketParams& params, LogBase& log) {
    constexpr int kPauseMs = 25;
    LogContextExitor context(log, "getAddressInfo");
    const Outcome first = lookup.run(wait, params, log);
    if (first != Outcome::kNotFound) return first;
    log.LogInfo("Retrying DNS lookup...");
    Psdk::sleepMs(kPauseMs);
    const Outcome second = lookup.run(wait, params, log);
    return second == Outcome::kGivenUp && !params.m_aborted ? first : second;
}

}  // namespace

bool HostnameResolve::resolveHostname(const char* host, NetAddress::Family family, unsigned int maxWaitMs,
                                      NetAddressList& addresses, SocketParams& params, LogBase& log,
                                      Resolver resolver) {
    const auto lookup = ClsRef<Lookup>::sharing(new (std::nothrow) Lookup(resolver, host, family));
    if (!lookup) return failed(kConnectDnsFailed, params);
    SlicedWait wait(maxWaitMs == 0 ? UINT32_MAX : maxWaitMs, params.m_progressMonitor);
    const Outcome outcome = getAddressInfo(*lookup, wait, params, log);
    if (outcome == Outcome::kFound) addresses = lookup->addresses;
    return outcome == Outcome::kFound || (outcome == Outcome::kNotFound && failedToFind(host, params, log));
}

bool HostnameResolve::officialName(const char* host, unsigned int maxWaitMs, StringBuffer& name, SocketParams& params,
                                   LogBase& log, Resolver resolver) {
    const auto lookup = ClsRef<Lookup>::sharing(new (std::nothrow) Lookup(resolver, host, NetAddress::kIpv4));
    if (!lookup) return failed(kConnectDnsFailed, params);
    lookup->wantsName = true;
    SlicedWait wait(maxWaitMs == 0 ? UINT32_MAX : maxWaitMs, params.m_progressMonitor);
    return lookup->runQuietly(wait, params, log) == Outcome::kFound && name.setString(lookup->officialName);
}

unsigned int HostnameResolve::waitToConnect(int connectTimeoutMs) {
    const auto ms = static_cast<unsigned int>(connectTimeoutMs);
    return ms == 0 ? 0 : std::max(ms, NetSystem::kLeastLookupMs);
}

bool HostnameResolve::isThreadLeft() { return numThreads > 0; }

bool HostnameResolve::dnsCacheLookup(const StringBuffer& host, NetAddress& address) {
    StringBuffer text;
    return DnsCache::dnsCacheLookup(host, text) && address.parse(text.getString());
}
