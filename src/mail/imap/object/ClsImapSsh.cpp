// SSH tunnels. Once the socket holds one, Connect goes through it, and Disconnect ends only the channel.

#include "core/base/MethodCall.h"
#include "core/base/RefCountedObjectOwner.h"
#include "mail/imap/object/ClsImapCall.h"
#include "net/connection/Socket2.h"
#include "net/connection/TunnelTransport.h"
#include "net/socket/ClsSocket.h"
#include "ssh/client/ClsSsh.h"
#include "ssh/keys/ClsSshKey.h"

static constexpr char kNoTunnel[] = "There is no SSH tunnel.";

bool ClsImap::SshOpenTunnel(const XString& host, int port, ProgressEvent* event) {
    Call call(*this, "SshOpenTunnel", event);
    forgetSession();
    Socket2* const socket = m_imap.renewSocket();
    const RefCountedObjectOwner held(socket);
    const bool ok = socket && socket->sshTunnel(host.getUtf8Sb(), port, *this, call.log, call.params);
    if (ok) m_wantsTunnel = true;
    return call.finish(ok);
}

bool ClsImap::SshAuthenticatePw(const XString& user, const XString& password, ProgressEvent* event) {
    Call call(*this, "SshAuthenticatePw", event);
    secret(password);
    const RefCountedObjectOwner held(m_imap.socket());
    if (!m_imap.socket()) return call.finish(failWith(call.log, kNoTunnel));
    return call.finish(m_imap.socket()->sshAuthenticatePw(user, password, call.log, call.params));
}

bool ClsImap::SshAuthenticatePk(const XString& user, ClsSshKey& key, ProgressEvent* event) {
    Call call(*this, "SshAuthenticatePk", event);
    const RefCountedObjectOwner held(m_imap.socket());
    if (!m_imap.socket()) return call.finish(failWith(call.log, kNoTunnel));
    _zvPublicKey copy;
    return call.finish(key.toKey(copy, call.log) &&
                       m_imap.socket()->sshAuthenticatePk(user, nullptr, copy, call.log, call.params));
}

bool ClsImap::SshCloseTunnel(ProgressEvent* event) {
    Call call(*this, "SshCloseTunnel", event);
    m_wantsTunnel = false;
    Socket2* const socket = m_imap.socket();
    if (!socket || !socket->isSsh()) return call.finish(true);
    const RefCountedObjectOwner held(socket);
    forgetSession();
    m_imap.imapDisconnect(call.io);
    const bool ok = socket->sshCloseTunnel(call.params, call.log);
    m_imap.closeImapSocket();
    return call.finish(ok);
}

// Takes a reference of its own.
bool ClsImap::useSshTunnel(TunnelTransport& tunnel) {
    forgetSession();
    Socket2* const socket = m_imap.renewSocket();
    if (!socket) return false;
    tunnel.incRefCount();
    socket->takeSshTunnel(&tunnel, -1);
    m_wantsTunnel = true;
    return true;
}

bool ClsImap::UseSsh(ClsSsh& ssh) {
    Call call(*this, "UseSsh");
    const SshTransportRef transport = ssh.lendTransport(call.log);
    return call.finish(transport && useSshTunnel(*transport.get()));
}

bool ClsImap::UseSshTunnel(ClsSocket& socket) {
    Call call(*this, "UseSshTunnel");
    TunnelTransport* const tunnel = socket.getSshTransport(call.log);
    RefCountedObjectOwner owner;
    owner.m_object = tunnel;
    return call.finish(tunnel ? useSshTunnel(*tunnel)
                              : failWith(call.log, "No SSH tunnel established in the passed-in socket."));
}
