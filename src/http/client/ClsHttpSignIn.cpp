#include "core/base/ClsRef.h"
#include "core/base/MethodCall.h"
#include "core/platform/Psdk.h"
#include "http/auth/ServiceAccountToken.h"
#include "http/auth/SharePointAuth.h"
#include "http/client/ClsHttp.h"
#include "http/client/ClsHttpRequest.h"
#include "http/client/ClsHttpResponse.h"
#include "http/ServiceHosts.h"
#include "http/signing/RsaWithDer.h"
#include "objects/ClsHashtable.h"
#include "pki/cert/ClsCert.h"
#include "pki/keys/ClsPrivateKey.h"

static bool loadKeyOf(const ClsCert& cert, RsaWithDer& out, LogBase& log) {
    const ClsRef<ClsPrivateKey> key(cert.exportPrivateKey(log));
    SecretBytes der;
    return key && key->getPrivateKeyDer(der, log) && out.load(der, log);
}

bool ClsHttp::g_SvcOauthAccessToken2(const ClsHashtable& params, int numSeconds, const ClsCert& cert, XString& out,
                                     ProgressEvent* progress) {
    out.clear();
    StringBuffer issuer, scope, subject, audience;
    const bool hasIssuer = params.lookupStr("iss", issuer) || failWith(m_log, "Missing iss param");
    const bool hasScope = params.lookupStr("scope", scope) || failWith(m_log, "Missing scope param");
    if (!hasIssuer || !hasScope) return failWith(m_log, "Missing required params");
    params.lookupStr("sub", subject);
    if (!params.lookupStr("aud", audience) || audience.getSize() == 0) {
        ServiceHosts::getFirst(ServiceHosts::kGoogleAccounts, audience);
        audience.prepend("https://");
        audience.append("/o/oauth2/token");
    }
    m_log.LogDataSb("iss", issuer);
    m_log.LogDataSb("scope", scope);
    m_log.LogDataSb("sub", subject);
    m_log.LogDataSb("aud", audience);

    RsaWithDer key;
    StringBuffer assertion;
    const JwtClaims claims{issuer.getString(),  scope.getString(),          audience.getString(),
                           subject.getString(), Psdk::getCurrentUnixTime(), numSeconds};
    if (!loadKeyOf(cert, key, m_log) || !appendJwtAssertion(claims, key, true, assertion, m_log)) return false;
    ClsHttpRequest form;
    form.addParam("grant_type", kJwtBearerGrant);
    form.addParam("assertion", assertion.getString());
    const ClsRef<ClsHttpResponse> response(postUrlEncodedUtf8(audience.getString(), form, progress, m_log));
    if (!response) return false;

    StringBuffer body;
    body.setSecureBuf(true);
    response->GetResponseDb().m_secure = true;
    body.append(response->getBody());
    if (m_log.m_verboseLogging) m_log.LogDataSize("responseBody", body.getSize());
    int lifetime = 0;
    if (response->get_StatusCode() == 200) return readAccessToken(body, out, lifetime, m_log);
    m_log.LogDataLong("responseStatus", response->get_StatusCode());
    return failWith(m_log, "access_token not found.");
}

bool ClsHttp::G_SvcOauthAccessToken2(ClsHashtable& params, int numSeconds, ClsCert& cert, XString& out,
                                     ProgressEvent* progress) {
    MethodCall call(*this, "G_SvcOauthAccessToken2");
    return call.ends(g_SvcOauthAccessToken2(params, numSeconds, cert, out, progress));
}

bool ClsHttp::G_SvcOauthAccessToken(const XString& issuer, const XString& scope, const XString& subject, int numSeconds,
                                    ClsCert& cert, XString& out, ProgressEvent* progress) {
    ClsHashtable params;
    params.addStr("iss", issuer.getUtf8());
    params.addStr("scope", scope.getUtf8());
    params.addStr("sub", subject.getUtf8());
    return G_SvcOauthAccessToken2(params, numSeconds, cert, out, progress);
}

bool ClsHttp::SharePointOnlineAuth(const XString& siteUrl, const XString& username, ClsSecureString& password,
                                   ClsJsonObject&, ProgressEvent* progress) {
    MethodCall call(*this, "SharePointOnlineAuth");
    return call.ends(SharePointAuth(*this, progress, m_log).sharepointAuth(siteUrl, username, password));
}
