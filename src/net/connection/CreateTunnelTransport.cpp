// The one place where the connection layer reaches up to SSH.
#include "core/log/LogBase.h"
#include "ssh/transport/SshTransport.h"

TunnelTransport* createTunnelTransport(LogBase& log) {
    constexpr unsigned int kKeepAliveMs = 20000;
    SshTransport* const transport = SshTransport::createNewSshTransport();
    if (transport)
        transport->setKeepAliveMs(kKeepAliveMs);
    else
        log.LogError("Failed to allocate memory for SSH transport");
    return transport;
}
