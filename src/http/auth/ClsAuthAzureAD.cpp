#include "http/auth/ClsAuthAzureAD.h"

#include <new>

#include "core/base/MethodCall.h"
#include "core/codings/_zvUrlEncode.h"
#include "core/containers/_zvParamSet.h"
#include "http/ServiceHosts.h"

ClsAuthAzureAD* ClsAuthAzureAD::createNewCls() { return new (std::nothrow) ClsAuthAzureAD; }

bool ClsAuthAzureAD::checkSettings() {
    bool ok = true;
    if (m_clientId.isEmpty()) ok = failWith(m_log, "Missing client id.");
    if (m_clientSecret.isEmpty()) ok = failWith(m_log, "Missing client secret.");
    if (m_resource.isEmpty()) ok = failWith(m_log, "Resource property is empty.");
    if (m_tenantId.isEmpty()) ok = failWith(m_log, "Missing tenant ID.");
    return ok || failWith(m_log, "Missing one or more required property settings.");
}

bool ClsAuthAzureAD::obtainAccessToken(ClsSocket& socket, ProgressEvent* progress) {
    forgetToken();
    if (!checkSettings()) return false;
    if (m_log.m_verboseLogging) {
        m_log.LogDataX("tenantId", m_tenantId);
        m_log.LogDataX("clientId", m_clientId);
        m_log.LogDataX("resource", m_resource);
    }
    _zvParamSet form;
    form.addParam("client_id", m_clientId.getUtf8(), true);
    form.addParam("client_secret", m_clientSecret.getUtf8(), true);
    form.addParam("resource", m_resource.getUtf8(), true);
    form.addParam("grant_type", "client_credentials", true);
    StringBuffer host, path("/");
    ServiceHosts::getFirst(ServiceHosts::kIdentityProvider, host);
    _zvUrlEncode::urlEncodeRfc3986(m_tenantId.getUtf8(), m_tenantId.getSizeUtf8(), path);
    path.append("/oauth2/token");
    return requestToken(socket, {host.getString(), path.getString(), form, "Azure AD access token"}, progress);
}

bool ClsAuthAzureAD::ObtainAccessToken(ClsSocket& socket, ProgressEvent* progress) {
    MethodCall call(*this, "ObtainAccessToken");
    return call.ends(obtainAccessToken(socket, progress));
}
