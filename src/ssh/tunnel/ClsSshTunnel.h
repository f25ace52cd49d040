#pragma once

#include <memory>

#include "ssh/auth/SshClientConnection.h"

class SshForwarder;

// Forwards local connections through an SSH server, in background threads: to one destination or, as a SOCKS proxy, to
// whatever each client asks for. The idle time-out bounds set-up, login, opening a channel and a SOCKS handshake, never
// a quiet client.
class ClsSshTunnel : public SshClientConnection {
  public:
    static ClsSshTunnel* createNewCls();
    ~ClsSshTunnel() override;  // stops all threads, and waits for them

    // ---- For clients that connect from now on ----
    void get_DestHostname(XString& out) const;
    void put_DestHostname(const XString& host);
    int get_DestPort() const;
    void put_DestPort(int port);
    bool get_DynamicPortForwarding() const;
    void put_DynamicPortForwarding(bool on);
    // Clients must log in when one of these is set, and give those that are.
    void get_InboundSocksUsername(XString& out) const;
    void put_InboundSocksUsername(const XString& name);
    void get_InboundSocksPassword(XString& out) const;
    void put_InboundSocksPassword(const XString& password);
    void put_IdleTimeoutMs(unsigned int ms);

    // ---- Addresses ----
    void get_ListenBindIpAddress(XString& out) const { getText(m_listenBindIpAddress, out); }
    void put_ListenBindIpAddress(const XString& address) { putText(address, m_listenBindIpAddress); }
    int get_ListenPort() const { return m_listenPort; }
    void get_OutboundBindIpAddress(XString& out) const { get_ClientIpAddress(out); }
    void put_OutboundBindIpAddress(const XString& address) { put_ClientIpAddress(address); }
    int get_OutboundBindPort() const { return get_ClientPort(); }
    void put_OutboundBindPort(int port) { put_ClientPort(port); }

    // ---- Logs. Setting the text begins anew. ----
    void get_AcceptLog(XString& out) const;
    void put_AcceptLog(const XString& text);
    void get_AcceptLogPath(XString& out) const;
    void put_AcceptLogPath(const XString& path);
    bool get_KeepAcceptLog() const;
    void put_KeepAcceptLog(bool keep);
    void get_TunnelLog(XString& out) const;
    void put_TunnelLog(const XString& text);
    void get_TunnelLogPath(XString& out) const;
    void put_TunnelLogPath(const XString& path);
    bool get_KeepTunnelLog() const;
    void put_KeepTunnelLog(bool keep);

    bool BeginAccepting(int port, ProgressEvent* event);  // 0 takes a free one
    bool get_IsAccepting() const;
    bool StopAccepting(bool wait);  // the clients stay
    bool DisconnectAllClients(bool wait);
    // A listener that still runs turns clients away until the next login.
    bool CloseTunnel(bool wait);
    bool IsSshConnected();
    bool GetCurrentState(XString& out);

  private:
    static constexpr int kClassId = 37;

    ClsSshTunnel();
    void logNotConnected(LogBase& log) override;
    void afterLogin(const SshTransportRef& transport) override;
    void beforeDrop(SshTransport& transport) override;
    bool beginAccepting(Call& call, int port);

    const std::shared_ptr<SshForwarder> m_forwarder;
    StringBuffer m_listenBindIpAddress{"127.0.0.1"};
    std::atomic<int> m_listenPort{0};
};
