// Tunnels and their channels.
#include "core/base/BusyFlag.h"
#include "net/socket/ClsSocketCall.h"

bool ClsSocket::SshOpenTunnel(const XString& host, int port, ProgressEvent* event) {
    Call call(*this, "SshOpenTunnel", event);
    return call.finish(call->checkAsyncInProgress(kBothWays, call.log) &&
                       call->sshOpenTunnel(host, port, call.params, call.log));
}

bool ClsSocket::sshOpenTunnel(const XString& host, int port, SocketParams& params, LogBase& log) {
    LogContextExitor context(log, "sshOpenTunnel");
    const BusyFlag connecting(m_connectInProgress);
    m_connectFailReason = 0;
    log.LogDataX("sshHostname", host);
    log.LogDataLong("port", port);
    if (!checkRecreate(false, params.m_progressMonitor, log)) return false;
    const ClsRef<Socket2> held = connection();
    if (held->sshTunnel(host.getUtf8Sb(), port, *this, log, params)) {
        m_settings.wantsTunnel = true;
        applyOptions(*held, log);
        return true;
    }
    m_connectFailReason = params.m_connectFailReason;
    setConnection(nullptr);
    return false;
}

bool ClsSocket::SshAuthenticatePw(const XString& login, XString& password, ProgressEvent* event) {
    password.setSecureX(true);
    Call call(*this, "SshAuthenticatePw", event);
    const BusyFlag reading(call->m_readInProgress), sending(call->m_sendInProgress);
    const ClsRef<Socket2> held = call->connection();
    return call.finish(call->checkReady(kBothWays, held, call->m_sendFailReason, call.log) &&
                       held->sshAuthenticatePw(login, password, call.log, call.params));
}

bool ClsSocket::SshCloseTunnel(ProgressEvent* event) {
    Call call(*this, "SshCloseTunnel", event);
    call->m_settings.wantsTunnel = false;
    const ClsRef<Socket2> held = call->connection();
    return call.finish(call->checkReady(kBothWays, held, call->m_sendFailReason, call.log) &&
                       held->sshCloseTunnel(call.params, call.log));
}

ClsSocket* ClsSocket::SshOpenChannel(const XString& host, int port, bool ssl, int maxWaitMs, ProgressEvent* event) {
    Call call(*this, "SshOpenChannel", event);
    const BusyFlag connecting(call->m_connectInProgress);
    call->m_connectFailReason = 0;
    if (!call->checkAsyncInProgress(kBothWays, call.log)) return call.finish<ClsSocket>(nullptr);
    return call.finish(call->clsSocketSshOpenChannel(host, port, ssl, maxWaitMs, call.params, call.log));
}

ClsSocket* ClsSocket::clsSocketSshOpenChannel(const XString& host, int port, bool ssl, int maxWaitMs,
                                              SocketParams& params, LogBase& log) {
    LogContextExitor context(log, "clsSocketSshOpenChannel");
    const ClsRef<Socket2> held = connection();
    if (!held || !held->isSsh()) {
        log.LogError(held ? "Must be an SSH tunnel to create an SSH channel."
                          : "No SSH tunnel for creating a new channel.");
        return nullptr;
    }
    const ClsRef<Socket2> channel(held->cloneForNewSshChannel(log));
    ClsSocket* const socket = channel ? createClone() : nullptr;
    if (!socket) return nullptr;
    socket->setConnection(channel);
    if (socket->clsSocketConnect(host, port, ssl, maxWaitMs, params, log)) return socket;
    socket->deleteSelf();
    return nullptr;
}

TunnelTransport* ClsSocket::getSshTransport(LogBase& log) {
    CritSecExitor lock(this);
    LogContextExitor context(log, "getSshTransport");
    const ClsRef<Socket2> held = connection();
    TunnelTransport* const tunnel = held ? held->getSshTunnel() : nullptr;
    if (tunnel) tunnel->incRefCount();
    return tunnel;
}

bool ClsSocket::useTunnel(TunnelTransport& tunnel, LogBase& log) {
    CritSecExitor lock(this);
    if (!checkCreate(log)) return false;
    const ClsRef<Socket2> held = connection();
    if (held->getSshTunnel() != &tunnel) tunnel.incRefCount();
    held->takeSshTunnel(&tunnel, -1);
    m_settings.wantsTunnel = true;
    m_listenPort = 0;
    return true;
}
