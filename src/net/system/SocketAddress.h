#pragma once

// What the two bodies of NetSystem have in common. Only they include it, after the system's socket headers.

#include <cstring>

#include "core/strings/StringBuffer.h"
#include "net/system/NetSystem.h"

// A NetAddress in the system's form.
struct SocketAddress {
    union {
        sockaddr any;
        sockaddr_in v4;
        sockaddr_in6 v6;
    };
    socklen_t size = sizeof v6;

    SocketAddress() : v6() {}

    explicit SocketAddress(const NetAddress& address) : v6() {
        const uint16_t port = htons(static_cast<uint16_t>(address.port));
        if (address.family == NetAddress::kIpv6) {
            v6.sin6_family = AF_INET6;
            v6.sin6_port = port;
            v6.sin6_scope_id = address.scope;
            memcpy(&v6.sin6_addr, address.bytes, sizeof v6.sin6_addr);
        } else {
            v4.sin_family = AF_INET;
            v4.sin_port = port;
            memcpy(&v4.sin_addr, address.bytes, sizeof v4.sin_addr);
            size = sizeof v4;
        }
    }

    NetAddress toNetAddress() const {
        NetAddress address;
        if (any.sa_family == AF_INET6) {
            address.family = NetAddress::kIpv6;
            address.port = ntohs(v6.sin6_port);
            address.scope = v6.sin6_scope_id;
            memcpy(address.bytes, &v6.sin6_addr, sizeof v6.sin6_addr);
        } else {
            address.port = ntohs(v4.sin_port);
            memcpy(address.bytes, &v4.sin_addr, sizeof v4.sin_addr);
        }
        return address;
    }
};

inline int systemFamily(NetAddress::Family family) {
    return family == NetAddress::kIpv4 ? AF_INET : family == NetAddress::kIpv6 ? AF_INET6 : AF_UNSPEC;
}

struct SystemOption {
    int level;
    int name;
};

inline SystemOption systemOption(NetSystem::Option option) {
    switch (option) {
        case NetSystem::kNoDelay:
            return {IPPROTO_TCP, TCP_NODELAY};
        case NetSystem::kKeepAlive:
            return {SOL_SOCKET, SO_KEEPALIVE};
        case NetSystem::kReuseAddress:
            return {SOL_SOCKET, SO_REUSEADDR};
        case NetSystem::kSendBuffer:
            return {SOL_SOCKET, SO_SNDBUF};
        case NetSystem::kReceiveBuffer:
            return {SOL_SOCKET, SO_RCVBUF};
        case NetSystem::kBroadcast:
            return {SOL_SOCKET, SO_BROADCAST};
        case NetSystem::kResetOnClose:
            break;
    }
    return {SOL_SOCKET, SO_LINGER};
}

inline int resolveWithAddrInfo(const char* host, NetAddress::Family family, NetAddressList& addresses,
                               StringBuffer* officialName) {
    addrinfo hints{};
    hints.ai_family = systemFamily(family);
    hints.ai_socktype = SOCK_STREAM;
    hints.ai_flags = officialName ? AI_CANONNAME : 0;
    addrinfo* list = nullptr;
    addresses.count = 0;
    if (const int error = getaddrinfo(host, nullptr, &hints, &list)) return error;

    if (officialName) officialName->setString(list->ai_canonname ? list->ai_canonname : host);
    for (const addrinfo* entry = list; entry; entry = entry->ai_next) {
        SocketAddress address;
        if ((entry->ai_family != AF_INET && entry->ai_family != AF_INET6) || entry->ai_addrlen > sizeof address.v6)
            continue;
        memcpy(&address.v6, entry->ai_addr, entry->ai_addrlen);
        addresses.add(address.toNetAddress());
    }
    freeaddrinfo(list);
    return addresses.count > 0 ? 0 : EAI_NONAME;
}
