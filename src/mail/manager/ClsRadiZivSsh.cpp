// The members that take objects of the SSH client.
#include "mail/manager/ClsRadiZivCall.h"
#include "net/connection/Socket2.h"
#include "ssh/client/ClsSsh.h"
#include "ssh/keys/ClsSshKey.h"

bool ClsRadiZiv::SshAuthenticatePk(const XString& username, ClsSshKey& privateKey, ProgressEvent* event) {
    Call call(*this, "SshAuthenticatePk", event);
    _zvPublicKey key;
    Socket2* const connection = privateKey.toKey(key, m_log) ? findTunnelConnection() : nullptr;
    return call.ends(connection && connection->sshAuthenticatePk(username, nullptr, key, m_log, call.params));
}

bool ClsRadiZiv::UseSsh(ClsSsh& ssh) {
    MethodCall call(*this, "UseSsh");
    const SshTransportRef transport = ssh.lendTransport(m_log);
    return call.ends(transport && useTunnel(*transport.get()));
}
