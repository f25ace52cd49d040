// The members that take an object of the SSH floor above.
#include "net/socket/ClsSocketCall.h"
#include "publickey/_zvPublicKey.h"
#include "ssh/client/ClsSsh.h"
#include "ssh/keys/ClsSshKey.h"

bool ClsSocket::SshAuthenticatePk(const XString& login, ClsSshKey& key, ProgressEvent* event) {
    Call call(*this, "SshAuthenticatePk", event);
    const ClsRef<Socket2> held = call->connection();
    _zvPublicKey copy;
    return call.finish(call->checkReady(kBothWays, held, call->m_sendFailReason, call.log) &&
                       key.toKey(copy, call.log) &&
                       held->sshAuthenticatePk(login, nullptr, copy, call.log, call.params));
}

bool ClsSocket::UseSsh(ClsSsh& ssh) {
    Call call(*this, "UseSsh", nullptr, Call::kOnItself);
    const SshTransportRef transport = ssh.lendTransport(call.log);
    return call.finish(transport && useTunnel(*transport.get(), call.log));
}
