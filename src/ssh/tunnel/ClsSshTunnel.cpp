#include "ssh/tunnel/ClsSshTunnel.h"

#include <algorithm>

#include "core/base/ClsRef.h"
#include "core/log/LogNull.h"
#include "ssh/auth/SshCall.h"
#include "ssh/tunnel/SshForwarder.h"
#include "xml/ClsXml.h"

using Settings = SshForwarder::Settings;

ClsSshTunnel::ClsSshTunnel() : m_forwarder(std::make_shared<SshForwarder>()) { m_clsType = kClassId; }

ClsSshTunnel* ClsSshTunnel::createNewCls() { return new (std::nothrow) ClsSshTunnel; }

ClsSshTunnel::~ClsSshTunnel() {
    constexpr unsigned int kMostMs = 30000;
    m_forwarder->stopListening();
    m_forwarder->waitForThreads(SshForwarder::kListener, kMostMs);
    dropTransport(kDisconnect);
    m_forwarder->stopClients();
    m_forwarder->waitForThreads(SshForwarder::kManager, kMostMs);
    m_forwarder->waitForThreads(SshForwarder::kClient, kMostMs);
}

void ClsSshTunnel::logNotConnected(LogBase& log) { log.LogError("Not yet connected to the SSH tunnel."); }

void ClsSshTunnel::afterLogin(const SshTransportRef& transport) { m_forwarder->useTransport(transport); }

void ClsSshTunnel::beforeDrop(SshTransport& transport) {
    m_forwarder->giveUpTransport();
    m_forwarder->stopClients();
    // The threads still hold references, but nobody else shares the connection.
    SocketParams params(nullptr);
    LogNull quiet;
    transport.sendDisconnect(params, quiet);
    transport.forcefulClose(quiet);
}

// ---- Properties ----

void ClsSshTunnel::get_DestHostname(XString& out) const { emptiedText(out).append(m_forwarder->settings().destHost); }

void ClsSshTunnel::put_DestHostname(const XString& host) {
    m_forwarder->changeSettings([&](Settings& settings) { settings.destHost.setString(host.getUtf8()); });
}

void ClsSshTunnel::get_InboundSocksUsername(XString& out) const {
    emptiedText(out).append(m_forwarder->settings().socksUsername);
}

void ClsSshTunnel::put_InboundSocksUsername(const XString& name) {
    m_forwarder->changeSettings([&](Settings& settings) { settings.socksUsername.setString(name.getUtf8()); });
}

void ClsSshTunnel::get_InboundSocksPassword(XString& out) const {
    emptiedSecret(out).append(m_forwarder->settings().socksPassword);
}

void ClsSshTunnel::put_InboundSocksPassword(const XString& password) {
    const char* const text = secret(password).getUtf8();
    m_forwarder->changeSettings([&](Settings& settings) { settings.socksPassword.setString(text); });
}

int ClsSshTunnel::get_DestPort() const { return m_forwarder->settings().destPort; }

void ClsSshTunnel::put_DestPort(int port) {
    m_forwarder->changeSettings([&](Settings& settings) { settings.destPort = port; });
}

bool ClsSshTunnel::get_DynamicPortForwarding() const { return m_forwarder->settings().isDynamic; }

void ClsSshTunnel::put_DynamicPortForwarding(bool on) {
    m_forwarder->changeSettings([&](Settings& settings) { settings.isDynamic = on; });
}

void ClsSshTunnel::put_IdleTimeoutMs(unsigned int ms) {
    SshClientConnection::put_IdleTimeoutMs(static_cast<int>(std::min<unsigned int>(ms, INT32_MAX)));
    m_forwarder->changeSettings([&](Settings& settings) { settings.idleTimeoutMs = m_idleTimeoutMs; });
}

void ClsSshTunnel::get_AcceptLog(XString& out) const { m_forwarder->m_acceptLog.copyLog(emptiedText(out)); }
void ClsSshTunnel::put_AcceptLog(const XString& text) {
    m_forwarder->m_acceptLog.clearLog(text.isEmpty() ? nullptr : text.getUtf8());
}
void ClsSshTunnel::get_AcceptLogPath(XString& out) const { m_forwarder->m_acceptLog.getLogFilePath(emptiedText(out)); }
void ClsSshTunnel::put_AcceptLogPath(const XString& path) { m_forwarder->m_acceptLog.setLogFilePath(path.getUtf8()); }
bool ClsSshTunnel::get_KeepAcceptLog() const { return m_forwarder->m_acceptLog.m_keepInMemory; }
void ClsSshTunnel::put_KeepAcceptLog(bool keep) { m_forwarder->m_acceptLog.m_keepInMemory = keep; }

void ClsSshTunnel::get_TunnelLog(XString& out) const { m_forwarder->m_tunnelLog.copyLog(emptiedText(out)); }
void ClsSshTunnel::put_TunnelLog(const XString& text) {
    m_forwarder->m_tunnelLog.clearLog(text.isEmpty() ? nullptr : text.getUtf8());
}
void ClsSshTunnel::get_TunnelLogPath(XString& out) const { m_forwarder->m_tunnelLog.getLogFilePath(emptiedText(out)); }
void ClsSshTunnel::put_TunnelLogPath(const XString& path) { m_forwarder->m_tunnelLog.setLogFilePath(path.getUtf8()); }
bool ClsSshTunnel::get_KeepTunnelLog() const { return m_forwarder->m_tunnelLog.m_keepInMemory; }
void ClsSshTunnel::put_KeepTunnelLog(bool keep) { m_forwarder->m_tunnelLog.m_keepInMemory = keep; }

bool ClsSshTunnel::get_IsAccepting() const { return m_forwarder->isListening(); }

// ---- Methods ----

bool ClsSshTunnel::beginAccepting(Call& call, int port) {
    constexpr int kLastPort = 65535;
    if (m_forwarder->isListening())
        return failWith(call.log,
                        "Background thread for listening is already running or starting.  StopAccepting ends it.");
    if (!checkAuthenticated(call)) return false;
    if (!call.transport->isUp()) return failWith(call.log, "The SSH connection has been lost.");
    XString host, address;
    get_DestHostname(host);
    get_ListenBindIpAddress(address);
    if (!get_DynamicPortForwarding() && (host.isEmpty() || get_DestPort() <= 0 || get_DestPort() > kLastPort))
        return failWith(call.log, "Without DynamicPortForwarding, DestHostname and DestPort must be set.");
    if (port < 0 || port > kLastPort) return failWith(call.log, "There is no such port.");
    if (!m_forwarder->useTransport(call.transport)) return failWith(call.log, "Failed to start the tunnel thread.");
    if (!m_forwarder->startListening(address.getUtf8Sb(), port, call.params, call.log)) return false;
    m_listenPort = port;
    return true;
}

bool ClsSshTunnel::BeginAccepting(int port, ProgressEvent* event) {
    Call call(*this, "BeginAccepting", event);
    call.log.LogDataLong("listenPort", port);
    return call.ends(beginAccepting(call, port));
}

bool ClsSshTunnel::StopAccepting(bool wait) {
    constexpr unsigned int kMostMs = 2500;
    MethodCall call(*this, "StopAccepting");
    m_forwarder->stopListening();
    return call.ends(!wait || m_forwarder->waitForThreads(SshForwarder::kListener, kMostMs) ||
                     failWith(m_log, "Listen thread did not stop."));
}

bool ClsSshTunnel::DisconnectAllClients(bool wait) {
    constexpr unsigned int kMostMs = 2000;
    MethodCall call(*this, "DisconnectAllClients");
    m_forwarder->stopClients();
    if (wait && m_forwarder->waitForThreads(SshForwarder::kClient, kMostMs))
        m_log.LogInfo("All client threads stopped.");
    return call.ends(true);
}

bool ClsSshTunnel::CloseTunnel(bool wait) {
    constexpr unsigned int kMostMs = 1500;
    MethodCall call(*this, "CloseTunnel");
    dropTransport(kDisconnect);
    m_forwarder->stopClients();
    return call.ends(!wait || m_forwarder->waitForThreads(SshForwarder::kManager, kMostMs) ||
                     failWith(m_log, "Tunnel thread did not stop."));
}

bool ClsSshTunnel::IsSshConnected() {
    MethodCall call(*this, "IsSshConnected");
    return get_IsConnected();
}

bool ClsSshTunnel::GetCurrentState(XString& out) {
    MethodCall call(*this, "GetCurrentState");
    StringBuffer& text = emptiedText(out);
    const ClsRef<ClsXml> root(ClsXml::createNewCls());
    if (!root) return call.ends(false);
    root->put_TagUtf8("CurrentState");
    m_forwarder->describe(*root);
    return call.ends(root->getXml(false, text));
}
