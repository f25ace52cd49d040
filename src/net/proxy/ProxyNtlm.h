#pragma once

class _clsHttpProxyClient;
class LogBase;
class StringBuffer;

// The client's two NTLM messages to a proxy, in Base64, for the options' user name, password and domain, this
// computer's name and the process's NTLM version. Both replace `out`.
bool proxyNtlmType1(const _clsHttpProxyClient& options, StringBuffer& out, LogBase& log);
bool proxyNtlmType3(const _clsHttpProxyClient& options, const StringBuffer& challenge, StringBuffer& out, LogBase& log);
