#pragma once

#include "core/base/ClsBase.h"
#include "net/options/_clsHttpProxyClient.h"
#include "net/options/_clsSocksClient.h"

// The base of every network object: how it makes TCP connections. The connection layer is handed the object itself and
// reads the fields while the public method holds the lock.
//
// The virtual setters are for objects that pass a new value on to the connection that they have.
class _clsTcp : public _clsSocksClient, public _clsHttpProxyClient, public ClsBase {
  public:
    _clsTcp();

    int get_ConnectTimeout() const { return m_connectTimeoutMs / 1000; }  // seconds
    void put_ConnectTimeout(int seconds);
    int get_ConnectTimeoutMs() const { return m_connectTimeoutMs; }
    void put_ConnectTimeoutMs(int ms) { m_connectTimeoutMs = ms; }
    int get_ConnectFailReason() const { return m_connectFailReason; }
    bool get_PreferIpv6() const { return m_preferIpv6; }
    void put_PreferIpv6(bool on) { m_preferIpv6 = on; }

    // 0 leaves the size to the system.
    int get_SoSndBuf() const { return m_soSndBuf; }
    virtual void put_SoSndBuf(int size);
    int get_SoRcvBuf() const { return m_soRcvBuf; }
    virtual void put_SoRcvBuf(int size);
    bool get_TcpNoDelay() const { return m_tcpNoDelay; }
    virtual void put_TcpNoDelay(bool on) { m_tcpNoDelay = on; }
    // Bytes a second; 0 for no limit.
    int get_BandwidthThrottleUp() const { return m_bandwidthThrottleUp; }
    virtual void put_BandwidthThrottleUp(int limit) { m_bandwidthThrottleUp = limit; }
    int get_BandwidthThrottleDown() const { return m_bandwidthThrottleDown; }
    virtual void put_BandwidthThrottleDown(int limit) { m_bandwidthThrottleDown = limit; }

    // The local end of connections, and the address to listen at. Empty and 0 leave it to the system.
    void get_ClientIpAddress(XString& out) const { out.setFromSbUtf8(m_clientIpAddress); }
    void put_ClientIpAddress(const XString& address);
    int get_ClientPort() const { return m_clientPort; }
    void put_ClientPort(int port) { m_clientPort = port; }

    // Not the SOCKS settings, the local end, HttpProxyForHttp and the fail reason.
    void copyTcpOptions(const _clsTcp& from);

    int m_soSndBuf;
    bool m_soSndBufUnset;
    int m_soRcvBuf;
    bool m_soRcvBufUnset;
    bool m_tcpNoDelay = false;
    StringBuffer m_clientIpAddress;
    int m_clientPort = 0;
    int m_connectTimeoutMs = 30000;
    bool m_preferIpv6;
    int m_bandwidthThrottleUp = 0;
    int m_bandwidthThrottleDown = 0;
    int m_connectFailReason = 0;  // the object stores that of its last connect here
};
