// The one place where this floor reaches up to NTLM.
#include "net/proxy/ProxyNtlm.h"

#include "http/drivers/HttpNtlm.h"
#include "net/options/_clsHttpProxyClient.h"

static bool makeMessage(const _clsHttpProxyClient& options, const char* challenge, StringBuffer& out, LogBase& log) {
    out.clear();
    return appendNtlmMessage(options.m_httpProxyUsername, options.m_httpProxyPassword, options.m_httpProxyDomain,
                             challenge, out, log);
}

bool proxyNtlmType1(const _clsHttpProxyClient& options, StringBuffer& out, LogBase& log) {
    return makeMessage(options, nullptr, out, log);
}

bool proxyNtlmType3(const _clsHttpProxyClient& options, const StringBuffer& challenge, StringBuffer& out,
                    LogBase& log) {
    return makeMessage(options, challenge.getString(), out, log);
}
