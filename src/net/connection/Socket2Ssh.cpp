// Tunnels and their channels.
#include "core/base/CritSecExitor.h"
#include "core/log/LogContextExitor.h"
#include "core/log/LogNull.h"
#include "net/connection/Socket2.h"
#include "net/options/_clsTcp.h"

// One call's hold on the connection's tunnel, also on the one below TLS, so that another thread may drop it meanwhile.
class Socket2::Tunnel {
  public:
    explicit Tunnel(Socket2& connection) {
        CritSecExitor lock(&connection);
        Socket2& holder = connection.m_innerChannel ? *connection.m_innerChannel : connection;
        CritSecExitor holderLock(&holder);
        m_transport = ClsRef<TunnelTransport>::sharing(holder.m_sshTransport);
        m_channelNum = holder.m_sshChannelNum;
    }

    explicit operator bool() const { return transport() != nullptr; }
    TunnelTransport* operator->() const { return transport(); }
    TunnelTransport* transport() const { return m_transport.get(); }
    int channelNum() const { return m_channelNum; }
    bool hasChannel() const { return m_transport && m_channelNum > 0; }

  private:
    ClsRef<TunnelTransport> m_transport;
    int m_channelNum;
};

// ---- Who holds the tunnel ----

TunnelTransport* Socket2::getSshTunnel() { return isTls() ? Tunnel(*this).transport() : m_sshTransport.load(); }

int Socket2::getSshChannelNum() {
    const Tunnel tunnel(*this);
    return tunnel ? tunnel.channelNum() : 0;
}

void Socket2::setSshChannelNum(int channelNum) {
    CritSecExitor lock(this);
    if (m_innerChannel) m_innerChannel->setSshChannelNum(channelNum);
    if (isTcpSsh()) m_sshChannelNum = channelNum;
}

void Socket2::takeSshTunnel(TunnelTransport* transport, int channelNum) {
    if (m_innerChannel) takeChannelBackFromTls();
    if (transport != m_sshTransport) {
        LogNull quiet;
        dropSshTunnel();
        becomePlainTcp(quiet);
        m_tcpSocket.ensureSocketClosed();
    } else if (channelNum != m_sshChannelNum) {
        releaseChannel();
    }
    CritSecExitor lock(this);
    m_sshTransport = transport;
    m_sshChannelNum = transport ? channelNum : -1;
    m_connType = transport ? SocketParams::kTcpInSsh : SocketParams::kTcp;
}

TunnelTransport* Socket2::extractSshTunnel() {
    CritSecExitor lock(this);
    TunnelTransport* const transport = m_sshTransport.exchange(nullptr);
    if (transport) m_connType = SocketParams::kTcp;
    m_sshChannelNum = -1;
    return transport;
}

void Socket2::releaseChannel() {
    const Tunnel tunnel(*this);
    const int channelNum = m_sshChannelNum.exchange(-1);
    if (tunnel && channelNum > 0) tunnel->releaseChannel(channelNum);
}

void Socket2::dropSshTunnel() {
    if (m_innerChannel) takeChannelBackFromTls();
    releaseChannel();
    if (TunnelTransport* const transport = extractSshTunnel()) transport->decRefCount();
}

Socket2* Socket2::cloneForNewSshChannel(LogBase& log) {
    const Tunnel tunnel(*this);
    if (!tunnel) {
        log.LogError("Not an SSH tunnel..");
        return nullptr;
    }
    Socket2* const clone = createNewSocket2();
    if (!clone) return nullptr;
    clone->incRefCount();
    clone->m_idleTimeoutMs = m_idleTimeoutMs.load();
    clone->m_tcpNoDelay = m_tcpNoDelay;
    tunnel->incRefCount();
    clone->takeSshTunnel(tunnel.transport(), -1);
    return clone;
}

// ---- Opening and closing the tunnel ----

bool Socket2::sshTunnel(const StringBuffer& host, int port, _clsTcp& options, LogBase& log, SocketParams& params) {
    LogContextExitor context(log, "sshTunnel");
    dropSshTunnel();
    TunnelTransport* const transport = createTunnelTransport(log);
    if (!transport) return false;
    log.LogDataUint32("tunnelIdleTimeoutMs", m_idleTimeoutMs);
    log.LogDataLong("tunnelConnectTimeoutMs", options.m_connectTimeoutMs);
    StringBuffer trimmed(host);
    trimmed.trim2();
    transport->setIdleTimeoutMs(m_idleTimeoutMs);
    transport->setHostnameUtf8(trimmed.getString());
    transport->setPort(port);
    if (!transport->sshConnect(options, params, log)) {
        transport->decRefCount();
        return false;
    }
    takeSshTunnel(transport, -1);
    if (m_tcpNoDelay) bottom().setNoDelay(true, log);
    return transport->sendIgnoreMsg(DataBuffer(), params, log);
}

static bool noConnection(LogBase& log) { return failWith(log, "No SSH connection established!"); }

bool Socket2::finishSshLogin(bool ok, const char* failure, const char* loss, const SocketParams& params, LogBase& log) {
    if (ok) return true;
    log.LogError(failure);
    if (params.m_connectionClosed || params.m_fatalError) {
        log.LogError(loss);
        dropSshTunnel();
    }
    return false;
}

bool Socket2::sshAuthenticatePw(const XString& login, const XString& password, LogBase& log, SocketParams& params) {
    LogContextExitor context(log, "sshAuthenticatePw");
    const Tunnel tunnel(*this);
    if (!tunnel) return noConnection(log);
    int reason = 0;
    bool changeRequested = false;
    const bool ok =
        tunnel->sshAuthenticatePw(login.getUtf8(), password.getUtf8(), reason, params, log, changeRequested);
    return finishSshLogin(ok, "SSH password authentication failed.",
                          "Socket connection lost.  Must reconnect with SSH server.", params, log);
}

bool Socket2::sshAuthenticatePk(const XString& login, const char* password, _zvPublicKey& key, LogBase& log,
                                SocketParams& params) {
    LogContextExitor context(log, "sshAuthenticatePk");
    const Tunnel tunnel(*this);
    if (!tunnel) return noConnection(log);
    int reason = 0;
    const bool ok = tunnel->sshAuthenticatePk(login.getUtf8(), password, key, reason, params, log);
    return finishSshLogin(ok, "SSH publickey authentication failed.", "Socket connection lost.", params, log);
}

bool Socket2::sshCloseTunnel(SocketParams& params, LogBase& log) {
    LogContextExitor context(log, "sshCloseTunnel");
    if (m_innerChannel) takeChannelBackFromTls();
    if (!isTcpSsh()) return true;
    m_rumBuffer.clear();
    releaseChannel();
    TunnelTransport* const transport = extractSshTunnel();
    if (!transport) return true;
    if (transport->getRefCount() == 1) {
        transport->sendDisconnect(params, log);
        transport->forcefulClose(log);
    }
    transport->decRefCount();
    return true;
}

bool Socket2::isTunnelConnected(bool checkChannel, LogBase& log) {
    const Tunnel tunnel(*this);
    if (!tunnel || !tunnel->isConnected(log)) {
        if (log.m_verboseLogging) log.LogInfo("SSH tunnel is not connected.");
        return channelHasBufferedData();
    }
    if (checkChannel && log.m_verboseLogging) log.LogInfo("Checking SSH channel...");
    return !checkChannel || tunnel.hasChannel();
}

// ---- Opening and closing channels ----

bool Socket2::sshOpenChannel(const StringBuffer& host, int port, unsigned int maxPacketSize, SshReadParams& read,
                             SocketParams& params, LogBase& log) {
    LogContextExitor context(log, "sshOpenChannel");
    const Tunnel tunnel(*this);
    if (!tunnel) return noConnection(log);
    if (tunnel.hasChannel()) {
        log.LogInfo("Closing SSH Channel. (SSH tunnel remains open.)");
        sshCloseChannel(read, params, log);
        if (!isTcpSsh()) return false;
    }

    if (log.m_verboseLogging) log.LogInfo("Opening new SSH channel within SSH tunnel.");
    StringBuffer trimmed(host), failReason;
    trimmed.trim2();
    TunnelTransport::OpenResult result;
    if (!tunnel->openTcpChannel(trimmed.getString(), port, maxPacketSize, result, failReason, read, params, log)) {
        log.LogError("Failed to open direct-tcpip channel");
        log.LogDataUint32("failCode", result.failCode);
        log.LogDataSb("failReason", failReason);
        if (result.disconnected) {
            log.LogError("SSH server disconnected.");
            dropSshTunnel();
        }
        return false;
    }
    m_sshChannelNum = result.channelNum;
    log.LogDataLong("clientChannelNum", result.channelNum);
    if (log.m_verboseLogging) log.LogInfo("[SSH] Direct TCP/IP channel successfully opened.");
    return true;
}

bool Socket2::sshCloseChannel(SshReadParams& read, SocketParams& params, LogBase& log) {
    LogContextExitor context(log, "sshCloseChannel");
    if (m_innerChannel) takeChannelBackFromTls();
    const Tunnel tunnel(*this);
    if (!tunnel) return failWith(log, "No SSH connection exists.");
    m_rumBuffer.clear();
    if (!tunnel.hasChannel()) return true;
    bool disconnected = false;
    const bool ok = tunnel->closeChannel(tunnel.channelNum(), disconnected, read, params, log);
    releaseChannel();
    if (disconnected) {
        log.LogError("SSH server disconnected.");
        dropSshTunnel();
    }
    return ok;
}

void Socket2::closeChannel(ProgressMonitor* monitor, LogBase& log) {
    SocketParams params(monitor);
    SshReadParams read;
    if (const Tunnel tunnel(*this); tunnel) tunnel->setDefaultSshReadParamsTimeouts(read);
    sshCloseChannel(read, params, log);
}

// ---- TLS inside a channel ----

bool Socket2::startTlsInChannel(const StringBuffer& host, _clsTls& options, const DataBuffer& received,
                                unsigned int idleTimeoutMs, SocketParams& params, LogBase& log) {
    log.LogInfo("Setting up SSL/TLS to run through an SSH tunnel...");
    const auto inner = ClsRef<Socket2>::sharing(createNewSocket2());
    if (!inner) return false;
    inner->m_idleTimeoutMs = idleTimeoutMs;
    {
        CritSecExitor lock(this);
        const int channelNum = m_sshChannelNum;
        inner->takeSshTunnel(extractSshTunnel(), channelNum);
        m_innerChannel = inner;
    }
    if (tlsStart(host, options, received, idleTimeoutMs, params, log)) {
        m_connType = SocketParams::kTls;
        return true;
    }
    ZelvaneSocket::logConnectFailReason(params.m_connectFailReason, log);
    // The tunnel stays, or the next connect would go round it.
    LogNull quiet;
    closeChannel(params.m_progressMonitor, quiet);
    return false;
}

void Socket2::takeChannelBackFromTls() {
    tlsLetGoOfChannel();
    ClsRef<Socket2> inner;  // goes after the lock
    CritSecExitor lock(this);
    std::swap(inner, m_innerChannel);
    if (!inner) return;
    m_sshChannelNum = inner->m_sshChannelNum.load();
    m_sshTransport = inner->extractSshTunnel();
    m_connType = isTcpSsh() ? SocketParams::kTcpInSsh : SocketParams::kTcp;
}

// ---- Data ----

static bool noChannel(const char* text, SocketParams& params, LogBase& log) {
    log.LogError(text);
    params.m_connectionClosed = true;
    return false;
}

bool Socket2::sendOnChannel(const void* data, unsigned int n, unsigned int timeoutMs, SocketParams& params,
                            LogBase& log) {
    const Tunnel tunnel(*this);
    if (!tunnel.hasChannel()) return noChannel("No SSH channel for sending.", params, log);
    SshReadParams read;
    read.m_channelNum = tunnel.channelNum();
    read.setIdleTimeoutMs(timeoutMs);
    return n == 0 || tunnel->sendChannelData(tunnel.channelNum(), data, n, read, params, log);
}

bool Socket2::receiveFromChannel(DataBuffer& out, unsigned int timeoutMs, SocketParams& params, LogBase& log) {
    const Tunnel tunnel(*this);
    if (!tunnel.hasChannel()) return noChannel("No SSH channel for reading.", params, log);
    SshReadParams read;
    read.m_channelNum = tunnel.channelNum();
    read.setIdleTimeoutMs(timeoutMs);
    read.m_target = &out;
    const bool ok = tunnel->readChannelData(tunnel.channelNum(), read, params, log);

    params.m_sshChannelEof = read.m_eof;
    params.m_sshChannelClosed = read.m_closed;
    if (read.m_eof) log.LogInfo("Received EOF on SSH channel.");
    if (read.m_closed) log.LogInfo("Received Close on SSH channel.");
    if (read.m_channelGone) log.LogInfo("Channel no longer exists..");
    if (read.m_closed || read.m_channelGone) releaseChannel();
    if (read.m_disconnected) {
        log.LogInfo("Disconnected from SSH server.");
        dropSshTunnel();
    }
    // Neither is the orderly end of what the far host had to say.
    if (read.m_disconnected || read.m_channelGone) params.m_fatalError = true;
    return ok && !params.m_fatalError;
}

bool Socket2::waitOnChannel(unsigned int timeoutMs, SocketParams& params, LogBase& log) {
    const Tunnel tunnel(*this);
    if (!tunnel.hasChannel()) return noChannel("No SSH channel for reading.", params, log);
    const int channelNum = tunnel.channelNum();
    if (tunnel->waitForChannels(&channelNum, 1, toWaitMs(timeoutMs), params, log) >= 0) return true;
    if (!params.hasAnyError()) params.m_timedOut = true;
    return false;
}

bool Socket2::channelHasBufferedData() {
    if (m_connType == SocketParams::kTcp) return false;
    const Tunnel tunnel(*this);
    return tunnel.hasChannel() && tunnel->hasBufferedData(tunnel.channelNum());
}
