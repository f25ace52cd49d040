#pragma once

#include "net/system/NetSystem.h"

class SocketParams;

// Looks up the addresses of a host name. The system's resolver can't be interrupted, so where the caller must be able
// to give up, it runs on a thread of its own, which outlives a caller that doesn't wait for it.
//
// Failure sets m_dnsLookupFailed and the connect fail reason, and m_aborted or m_timedOut when that was why.
class HostnameResolve {
  public:
    // The way that suits the system: see NetSystem::kLooksUpOnThread. maxWaitMs 0 is no limit.
    static bool resolveHostname(const char* host, NetAddress::Family family, unsigned int maxWaitMs,
                                NetAddressList& addresses, SocketParams& params, LogBase& log);

    using Resolver = int (*)(const char*, NetAddress::Family, NetAddressList&, StringBuffer*);
    static bool resolveOnThread(const char* host, NetAddress::Family family, unsigned int maxWaitMs,
                                NetAddressList& addresses, SocketParams& params, LogBase& log,
                                Resolver resolver = NetSystem::resolve);

    // The address that the host last connected at, when the DNS cache is on and has it.
    static bool dnsCacheLookup(const StringBuffer& host, NetAddress& address);
};
