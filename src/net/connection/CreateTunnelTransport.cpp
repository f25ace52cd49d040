// The one place where this floor reaches up to SSH.
#include "core/log/LogBase.h"
#include "net/connection/TunnelTransport.h"

TunnelTransport* createTunnelTransport(LogBase& log) {
    log.LogError("SSH is not available yet.");
    return nullptr;
}
