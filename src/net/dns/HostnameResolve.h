#pragma once

#include "net/system/NetSystem.h"

class SocketParams;

// Looks up the addresses of a host name. The system's resolver can't be interrupted, so it runs on a thread of its own,
// which outlives a caller that gives up. Where no thread can start, the caller waits for it, and so it does where none
// begins: while a library is loaded or unloaded whose global objects look up a name.
//
// Failure sets m_dnsLookupFailed and the connect fail reason, and m_aborted or m_timedOut when that was why.
class HostnameResolve {
  public:
    using Resolver = int (*)(const char*, NetAddress::Family, NetAddressList&, StringBuffer*);
    // maxWaitMs 0 is no limit.
    static bool resolveHostname(const char* host, NetAddress::Family family, unsigned int maxWaitMs,
                                NetAddressList& addresses, SocketParams& params, LogBase& log,
                                Resolver resolver = NetSystem::resolve);
    // The name that the resolver itself has for a host. It is asked once, and its errors aren't logged.
    static bool officialName(const char* host, unsigned int maxWaitMs, StringBuffer& name, SocketParams& params,
                             LogBase& log, Resolver resolver = NetSystem::resolve);
    // The maxWaitMs for a host that is to be connected to in that time.
    static unsigned int waitToConnect(int connectTimeoutMs);
    // A thread still waits for the resolver, for whoever gave up.
    static bool isThreadLeft();

    // The address that the host last connected at, when the DNS cache is on and has it.
    static bool dnsCacheLookup(const StringBuffer& host, NetAddress& address);
};
