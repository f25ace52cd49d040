#pragma once

class _clsHttpProxyClient;
class LogBase;
class LoginChallenges;
class StringBuffer;

// The challenge of a proxy that a login with Digest can answer, or null.
const StringBuffer* findProxyDigest(const LoginChallenges& offered);
// The value of a Proxy-Authorization field that answers it for the nth time, for the options' user name and password.
bool answerProxyDigest(const _clsHttpProxyClient& options, const StringBuffer& challenge, const char* verb,
                       const char* target, unsigned int n, StringBuffer& value, LogBase& log);
