#pragma once

class _clsTcp;
class LogBase;
class SocketParams;
class StringBuffer;
class ZelvaneSocket;

// Connects a socket to the SOCKS proxy of the options and has that connect to the destination. After success the socket
// carries the destination's bytes; after failure it is closed. maxWaitMs limits each send and receive.
class SocksClient {
  public:
    // The destination is looked up on this machine, and must have an IPv4 address: resolvedIp.
    static bool socks4Connect(ZelvaneSocket& socket, const StringBuffer& host, int port, unsigned int maxWaitMs,
                              const _clsTcp& options, StringBuffer& resolvedIp, SocketParams& params, LogBase& log);
    // The proxy looks the destination up, unless it has no dot and is known here. Tells the proxy's end of its
    // connection; an IPv6 address is left empty.
    static bool socks5Connect(ZelvaneSocket& socket, const StringBuffer& host, int port, unsigned int maxWaitMs,
                              const _clsTcp& options, StringBuffer& boundAddress, int& boundPort, SocketParams& params,
                              LogBase& log);
};
