#pragma once

#include "core/strings/XString.h"

class _clsTls;
class ProxyExchange;
class Socket2;
class SocketParams;

// The server's half of one client's SOCKS 4 or SOCKS 5 handshake, for CONNECT to an IPv4 address or a name. The caller
// judges the credentials, reaches the destination and closes the client's connection:
//
//     initConnection; while m_socks5State is kLoginReceived, proceedSocks5 or rejectConnection; sendFinalSocksResponse.
//
// Receives wait for the connection's idle time-out, and take no byte behind the request.
class SocksProxyServer {
  public:
    enum State { kNothingUsable = 0, kLoginReceived = 1, kRequestReceived = 3 };

    SocksProxyServer() { m_password.setSecureX(true); }

    // noMethod: the SOCKS 5 client offered no way to log in that is allowed.
    bool initConnection(Socket2& client, SocketParams& params, LogBase& log, bool& noMethod);
    // Accepts the credentials and reads the request.
    bool proceedSocks5(Socket2& client, SocketParams& params, unsigned int maxWaitMs, LogBase& log);
    // True when the refusal was sent.
    bool rejectConnection(Socket2& client, SocketParams& params, unsigned int maxWaitMs, LogBase& log);
    // A failure is explained to the client by the connect fail reason in params.
    bool sendFinalSocksResponse(bool success, Socket2& client, SocketParams& params, unsigned int maxWaitMs,
                                LogBase& log);
    // A plain connection to the destination with one reference for the caller, or null.
    Socket2* connectToDest(_clsTls& options, unsigned int maxWaitMs, SocketParams& params, LogBase& log);

    bool m_allowNoAuth = true;  // set beforehand; false refuses SOCKS 4 too, which has no password

    int m_socksVersion = 5;
    State m_socks5State = kNothingUsable;
    bool m_authRequested = true;
    XString m_username;  // of SOCKS 4, the user ID
    XString m_password;
    StringBuffer m_destHost;
    int m_destPort = 0;

  private:
    bool receiveSocks4Request(ProxyExchange& exchange, unsigned char command);
    bool negotiateSocks5(ProxyExchange& exchange, unsigned int numMethods, bool& noMethod);
    bool receiveSocks5Login(ProxyExchange& exchange);
    bool receiveSocks5ConnectRequest(ProxyExchange& exchange);
    bool sendReply(ProxyExchange& exchange, unsigned char status, const char* failure);

    DataBuffer m_reply;  // repeats the request's destination; the status is its second byte
};
