// The one place where this floor reaches up to NTLM.
#include "net/proxy/ProxyNtlm.h"

#include "core/log/LogBase.h"

static bool refuse(LogBase& log) {
    log.LogError("NTLM is not available yet.");
    return false;
}

bool proxyNtlmType1(const _clsHttpProxyClient&, StringBuffer&, LogBase& log) { return refuse(log); }
bool proxyNtlmType3(const _clsHttpProxyClient&, const StringBuffer&, StringBuffer&, LogBase& log) {
    return refuse(log);
}
