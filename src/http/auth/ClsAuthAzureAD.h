#pragma once

#include "http/auth/_clsTokenHolder.h"

// Gets an access token from Azure AD by the client-credentials grant.
class ClsAuthAzureAD : public _clsTokenHolder {
  public:
    ClsAuthAzureAD() { m_clsType = 54; }
    static ClsAuthAzureAD* createNewCls();

    void get_TenantId(XString& out) const { copyText(m_tenantId, out); }
    void put_TenantId(const XString& id) { copyText(id, m_tenantId); }
    void get_ClientId(XString& out) const { copyText(m_clientId, out); }
    void put_ClientId(const XString& id) { copyText(id, m_clientId); }
    void get_ClientSecret(XString& out) const { copyText(m_clientSecret, out); }
    void put_ClientSecret(const XString& secret) { copyText(secret, m_clientSecret); }
    void get_Resource(XString& out) const { copyText(m_resource, out); }
    void put_Resource(const XString& resource) { copyText(resource, m_resource); }
    int get_NumSecondsRemaining() const { return secondsRemainingOf(m_lifetime); }

    // The socket is connected to the identity provider, and stays open.
    bool ObtainAccessToken(ClsSocket& socket, ProgressEvent* progress);

  private:
    bool checkSettings();
    bool obtainAccessToken(ClsSocket& socket, ProgressEvent* progress);

    XString m_tenantId;
    XString m_clientId;
    XBurnAfterUsing m_clientSecret;
    XString m_resource;
};
