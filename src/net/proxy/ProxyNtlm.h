#pragma once

class _clsHttpProxyClient;
class LogBase;
class StringBuffer;

// The value of a Proxy-Authorization field for the options' user name, password and domain: the client's first message
// without a challenge (null), else the answer to it. Replaces `value`.
bool makeProxyNtlm(const _clsHttpProxyClient& options, const char* challenge, StringBuffer& value, LogBase& log);
