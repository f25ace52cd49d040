// The one place where this floor reaches up to NTLM.
#include "net/proxy/ProxyNtlm.h"

#include "http/drivers/HttpNtlm.h"
#include "net/options/_clsHttpProxyClient.h"

bool makeProxyNtlm(const _clsHttpProxyClient& options, const char* challenge, StringBuffer& value, LogBase& log) {
    value.setString("NTLM ");
    return appendNtlmMessage(options.m_httpProxyUsername, options.m_httpProxyPassword, options.m_httpProxyDomain,
                             challenge, value, log);
}
