// The one place where this floor reaches up to Digest.
#include "net/proxy/ProxyDigest.h"

#include "http/signing/HttpDigestMd5.h"
#include "net/options/_clsHttpProxyClient.h"

const StringBuffer* findProxyDigest(const LoginChallenges& offered) { return HttpDigestMd5::findChallenge(offered); }

bool answerProxyDigest(const _clsHttpProxyClient& options, const StringBuffer& challenge, const char* verb,
                       const char* target, unsigned int n, StringBuffer& value, LogBase& log) {
    return HttpDigestMd5::calculateResponseHdr(options.m_httpProxyUsername.getUtf8(),
                                               options.m_httpProxyPassword.getUtf8(), verb, target,
                                               challenge.getString(), value, log, n);
}
