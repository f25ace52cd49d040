#pragma once

#include "http/client/ClsHttp.h"

// Signs a user in to a SharePoint Online site by name and password: a security token service issues a token for them,
// and the site gives a cookie for the token. The cookie stays with the caller's client, whose lock is held meanwhile.
class SharePointAuth {
  public:
    SharePointAuth(ClsHttp& client, ProgressEvent* progress, LogBase& log);
    virtual ~SharePointAuth() = default;

    bool sharepointAuth(const XString& siteUrl, const XString& username, ClsSecureString& password);

  private:
    bool getWwwAuthenticateEndpoint(const XString& siteUrl);
    bool getUserRealm(const XString& username);
    bool getBinarySecurityToken(const XString& siteUrl, const XString& username, const XString& password);
    bool extractBinarySecurityToken(StringBuffer& out);
    bool getSpOidCrlCookie(const XString& siteUrl);

    bool getFederatedService(StringBuffer& url);
    bool expectStatus(ClsHttpResponse* response, int status, bool mayLogBody = true);
    void logClsHttpResponse(ClsHttpResponse& response, bool withBody);

    ClsHttp& m_client;
    ProgressEvent* const m_progress;
    LogBase& m_log;
    ClsHttp m_ownClient;  // for the identity provider and the token service
    StringBuffer m_endpointPath;
    XString m_userRealm;
    DataBuffer m_tokenResponse;
};
