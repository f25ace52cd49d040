#pragma once

class _clsTcp;
class LogBase;
class SocketParams;
class StringBuffer;
class ZelvaneSocket;

// Has the HTTP proxy of the options open a tunnel with CONNECT, and logs in with Basic or NTLM as the options say or
// the proxy demands.
class HttpProxyClient {
  public:
    // After success the socket carries the destination's bytes; after failure it is closed, and the connect fail reason
    // is 50 when the login was why. The proxy's last header is left in params. maxWaitMs limits each send and receive.
    static bool httpProxyConnect(bool tlsTarget, ZelvaneSocket& socket, const StringBuffer& host, int port,
                                 unsigned int maxWaitMs, const _clsTcp& options, SocketParams& params, LogBase& log);
};
