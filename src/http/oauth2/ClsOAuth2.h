#pragma once

#include "core/base/_clsBaseHolder.h"
#include "core/base/ClsRef.h"
#include "core/containers/_zvParamSet.h"
#include "http/auth/_clsAuth.h"
#include "http/request/_zvHttpRequest.h"
#include "http/ServiceHosts.h"

class ClsRest;
class ClsSocket;
class OAuth2Flow;
class ProgressEvent;

// Gets OAuth 2.0 tokens by the authorization-code grant. StartAuth listens on a local port for the browser's redirect,
// on a thread that holds a reference to this object, and that thread trades the code for the tokens.
class ClsOAuth2 : public _clsAuth {
  public:
    enum State { kIdle = 0, kWaiting = 1, kExchanging = 2, kCompleted = 3, kDenied = 4, kFailed = 5 };

    ClsOAuth2();
    ~ClsOAuth2() override;
    static ClsOAuth2* createNewCls();

    // ---- The provider and the application ----
    void get_AuthorizationEndpoint(XString& out) const { copyText(m_authorizationEndpoint, out); }
    void put_AuthorizationEndpoint(const XString& text) { copyTrimmed(text, m_authorizationEndpoint); }
    void get_TokenEndpoint(XString& out) const { copyText(m_tokenEndpoint, out); }
    void put_TokenEndpoint(const XString& text) { copyTrimmed(text, m_tokenEndpoint); }
    void get_ClientId(XString& out) const { copyText(m_clientId, out); }
    void put_ClientId(const XString& text) { copyTrimmed(text, m_clientId); }
    void get_ClientSecret(XString& out) const { copyText(m_clientSecret, out); }
    void put_ClientSecret(const XString& text) { copyTrimmed(text, m_clientSecret); }
    void get_Scope(XString& out) const { copyText(m_scope, out); }
    void put_Scope(const XString& text) { copyTrimmed(text, m_scope); }
    void get_Resource(XString& out) const { copyText(m_resource, out); }
    void put_Resource(const XString& text) { copyText(text, m_resource); }
    bool get_UseBasicAuth() const { return m_useBasicAuth; }
    void put_UseBasicAuth(bool on) { m_useBasicAuth = on; }

    // ---- The authorization URL ----
    void get_ResponseType(XString& out) const { copyText(m_responseType, out); }
    void put_ResponseType(const XString& text) { copyText(text, m_responseType); }
    void get_ResponseMode(XString& out) const { copyText(m_responseMode, out); }
    void put_ResponseMode(const XString& text) { copyText(text, m_responseMode); }
    bool get_CodeChallenge() const { return m_codeChallenge; }
    void put_CodeChallenge(bool on) { m_codeChallenge = on; }
    void get_CodeChallengeMethod(XString& out) const { copyText(m_codeChallengeMethod, out); }
    void put_CodeChallengeMethod(const XString& text) { copyTrimmed(text, m_codeChallengeMethod); }
    bool get_IncludeNonce() const { return m_includeNonce; }
    void put_IncludeNonce(bool on) { m_includeNonce = on; }
    int get_NonceLength() const { return m_nonceLength; }
    void put_NonceLength(int numBytes);
    bool AddAuthQueryParam(const XString& name, const XString& value);

    // ---- The listener ----
    int get_ListenPort() const { return m_listenPort; }
    void put_ListenPort(int port) { m_listenPort = port; }
    int get_ListenPortRangeEnd() const { return m_listenPortRangeEnd; }
    void put_ListenPortRangeEnd(int port) { m_listenPortRangeEnd = port; }
    void get_LocalHost(XString& out) const { copyText(m_localHost, out); }
    void put_LocalHost(const XString& text) { copyTrimmed(text, m_localHost); }
    void get_AppCallbackUrl(XString& out) const { copyText(m_appCallbackUrl, out); }
    void put_AppCallbackUrl(const XString& text) { copyTrimmed(text, m_appCallbackUrl); }
    void get_RedirectAllowHtml(XString& out) const { copyText(m_redirectAllowHtml, out); }
    void put_RedirectAllowHtml(const XString& text) { copyText(text, m_redirectAllowHtml); }
    void get_RedirectDenyHtml(XString& out) const { copyText(m_redirectDenyHtml, out); }
    void put_RedirectDenyHtml(const XString& text) { copyText(text, m_redirectDenyHtml); }

    // ---- The flow ----
    bool StartAuth(XString& url);  // ends one that is running
    bool Monitor(ProgressEvent* progress);
    bool Cancel();
    void SleepMs(int ms);
    int get_AuthFlowState() const { return m_authFlowState; }
    void get_FailureInfo(XString& out) const { copyText(m_failureInfo, out); }
    bool GetRedirectRequestParam(const XString& name, XString& out);

    // ---- Tokens ----
    void get_AccessToken(XString& out) const { copyText(m_accessToken, out); }
    void put_AccessToken(const XString& text) { copyTrimmed(text, m_accessToken); }
    void get_RefreshToken(XString& out) const { copyText(m_refreshToken, out); }
    void put_RefreshToken(const XString& text) { copyTrimmed(text, m_refreshToken); }
    void get_TokenType(XString& out) const { copyText(m_tokenType, out); }
    void put_TokenType(const XString& text) { copyTrimmed(text, m_tokenType); }
    void get_AccessTokenResponse(XString& out) const { copyText(m_accessTokenResponse, out); }
    bool AddTokenQueryParam(const XString& name, const XString& value);
    bool SetRefreshHeader(const XString& name, const XString& value, ProgressEvent* progress);
    bool UseConnection(ClsSocket& socket);  // in place of one of its own, which verifies the endpoint's certificate
    bool RefreshAccessToken(ProgressEvent* progress);

  private:
    static bool isEndpointOf(ServiceHosts::Service service, const XString& endpoint);

    // ---- Starting a flow, under the lock ----
    ClsRef<OAuth2Flow> runningFlow() const;  // takes the lock; may be null
    bool startFlow(XString& url);
    bool openListener(OAuth2Flow& flow);
    bool buildAuthorizationUrl(const OAuth2Flow& flow, StringBuffer& url);
    void appendCodeChallenge(const OAuth2Flow& flow, StringBuffer& url);

    // ---- Its thread. These answer the state that the flow has come to, and hold no lock while they wait. ----
    static void* OAuth2AcceptThreadProc(void* flow);
    State acceptAndContinue(OAuth2Flow& flow);
    State waitForRedirect(OAuth2Flow& flow);
    void noteProvidersError();
    bool takeRedirect(const OAuth2Flow& flow, StringBuffer& code, StringBuffer& page);
    State exchangeCodeForToken(const OAuth2Flow& flow, const StringBuffer& code);
    bool sendExchange(const OAuth2Flow& flow, const StringBuffer& code, const XString& endpoint, ClsRest& rest,
                      XString& answer);
    State failFlow(const OAuth2Flow& flow, const char* text, const char* more = nullptr);
    State failFlow(const OAuth2Flow& flow, const char* text, int reason);

    // ---- Token requests; all but the first under the lock ----
    bool restConnect(const XString& endpoint, ClsRest& rest, ProgressEvent* progress, LogBase& log);
    bool asksForTokensByGet() const;
    void addExchangeParams(const OAuth2Flow& flow, const StringBuffer& code, ClsRest& rest);
    void makeTokenJson(const char* grantType, const char* name, const char* value, StringBuffer& out) const;
    void _logQueryParam(const char* name, const char* value);
    void addRefreshParams(ClsRest& rest);
    bool sendRefresh(ClsRest& rest, XString& answer, ProgressEvent* progress);
    State judgeExchange(const ClsRest& rest);
    enum AnswerKind { kTokens, kOtherShape, kNoToken };  // the second is for the application to read
    AnswerKind setAccessTokenFromResponse(const ClsRest& rest);

    ClsRef<OAuth2Flow> m_flow;  // the last that was started
    _zvParamSet m_authQueryParams;
    _zvParamSet m_tokenQueryParams;
    _zvParamSet m_refreshHeaders;
    _zvHttpRequest m_redirectRequest;
    _clsBaseHolder m_tokenConnection;
    XString m_authorizationEndpoint;
    XString m_tokenEndpoint;
    XString m_clientId;
    XBurnAfterUsing m_clientSecret;
    XString m_scope;
    XString m_resource;
    XString m_responseType;
    XString m_responseMode;
    XString m_codeChallengeMethod;
    XString m_localHost;
    XString m_appCallbackUrl;
    XString m_redirectAllowHtml;
    XString m_redirectDenyHtml;
    XString m_failureInfo;
    XBurnAfterUsing m_accessToken;
    XBurnAfterUsing m_refreshToken;
    XString m_tokenType;
    XBurnAfterUsing m_accessTokenResponse;
    std::atomic<bool> m_useBasicAuth{false};
    std::atomic<bool> m_codeChallenge{false};  // some providers refuse what they don't know
    std::atomic<bool> m_includeNonce{false};
    std::atomic<int> m_nonceLength{4};
    std::atomic<int> m_listenPort{0};
    std::atomic<int> m_listenPortRangeEnd{0};
    std::atomic<int> m_authFlowState{kIdle};
};
