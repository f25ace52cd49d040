// Requests to the token endpoint, and its answers.
#include "core/base/MethodCall.h"
#include "core/codings/_zvUrlEncode.h"
#include "core/log/LogNull.h"
#include "core/progress/ProgressMonitorPtr.h"
#include "http/HttpText.h"
#include "http/oauth2/ClsOAuth2.h"
#include "http/oauth2/OAuth2Flow.h"
#include "http/rest/ClsRest.h"
#include "json/ClsJsonObject.h"
#include "net/socket/ClsSocket.h"
#include "net/url/UrlObject.h"

namespace {

// Each is encoded as in a form first (RFC 6749, 2.3.1), so that the first ":" stands between them.
void authenticate(ClsRest& rest, const XString& id, const XString& secret) {
    // The encoding works on copies, because id and secret are the object's own members and later
    // requests need them unencoded. An id of "a:b" goes out as "a%3Ab".
    XBurnAfterUsing encodedId, encodedSecret;
    encodedId.copyFromX(id);
    encodedSecret.copyFromX(secret);
    _zvUrlEncode::urlEncodeSb(encodedId.getUtf8Sb_rw());
    _zvUrlEncode::urlEncodeSb(encodedSecret.getUtf8Sb_rw());
    rest.SetAuthBasic(encodedId, encodedSecret);
}

// What a token endpoint says, in JSON or as a form.
class TokenAnswer {
  public:
    // The body decides before the header does: text that begins with "{" is read as JSON even if
    // it is labelled text/plain. The body is trimmed first, so that white space ahead of the brace
    // doesn't send it to the form reader.
    TokenAnswer(const ClsRest& rest, const XString& text) {
        StringBuffer type, body(text.getUtf8Sb());
        rest.responseHeader().getHeaderFieldUtf8("Content-Type", type);
        body.trim2();
        if (type.containsSubstringNoCase("json") || body.beginsWith("{")) {
            readJson(body);
        } else if (type.containsSubstringNoCase("text/plain") ||
                   type.containsSubstringNoCase("application/x-www-form-urlencoded")) {
            readForm(body);
        } else {
            // No tokens are taken from a body of another type. An error counts only where its name
            // starts a pair, so "&last_error=1" isn't one.
            hasError = body.beginsWith("error=") || body.containsSubstring("&error=");
        }
    }

    XBurnAfterUsing accessToken, refreshToken, tokenType;
    bool hasError = false;
    StringBuffer error;  // its code and what describes it

  private:
    void readJson(const StringBuffer& body) {
        constexpr int kNull = 6;
        LogNull quiet;
        ClsJsonObject json;
        SecretBytes bytes;
        if (!bytes.append(body) || !json.loadJson(bytes, quiet)) return;
        hasError = json.hasMember("error", quiet);
        // Some servers wrap the tokens in an object, so the names are then looked up as
        // "data.access_token" and so on. The error was looked for above, before the prefix could
        // apply to it.
        if (!json.hasMember("access_token", quiet)) json.setPathPrefix("data.");
        const auto read = [&](const char* name, XString& out) {
            // A null member is skipped and out stays empty. With "refresh_token": null,
            // setAccessTokenFromResponse therefore keeps the refresh token it has.
            if (json.JsonTypeOf(XString(name)) != kNull) json.sbOfPath(XString(name), out.getUtf8Sb_rw(), quiet);
        };
        read("access_token", accessToken);
        read("refresh_token", refreshToken);
        read("token_type", tokenType);
        if (!hasError) return;
        // The error stands at the top level, so a "data." prefix set above has to go before its
        // members are read.
        json.setPathPrefix("");
        XString code, description;
        read("error", code);
        read("error_description", description);
        setError(code.getUtf8Sb(), description.getUtf8Sb());
    }

    void readForm(const StringBuffer& body) {
        _zvParamSet pairs;
        pairs.loadUrlQueryParamString(body, false);
        // hasParam gives an index, so 0 means found as well.
        hasError = pairs.hasParam("error") >= 0;
        pairs.getParam("access_token", accessToken.getUtf8Sb_rw());
        pairs.getParam("refresh_token", refreshToken.getUtf8Sb_rw());
        pairs.getParam("token_type", tokenType.getUtf8Sb_rw());
        StringBuffer code, description;
        pairs.getParam("error", code);
        pairs.getParam("error_description", description);
        setError(code, description);
    }

    void setError(const StringBuffer& code, const StringBuffer& description) {
        // "invalid_grant" with the description "Token expired" becomes "invalid_grant: Token
        // expired". Without a description the code stands alone, with no colon.
        error.append3(code.getString(), description.getSize() > 0 ? ": " : "", description.getString());
    }
};

// Gives the part of the endpoint that goes into the request line; restConnect takes host, port and
// TLS from the same URL. A URL that can't be loaded isn't reported here, because both requests
// call restConnect first and it fails on such a URL.
void getPathWithQuery(const XString& endpoint, XString& out) {
    LogNull quiet;
    UrlObject url;
    url.loadUrlUtf8(endpoint.getUtf8(), quiet);
    url.getPathWithExtra(out.getUtf8Sb_rw());
}

ClsRest* newRest() {
    ClsRest* const rest = ClsRest::createNewCls();
    if (!rest) return nullptr;
    // The heartbeat is what gives a progress event its chance to abort, here about every 100 ms.
    // The caller owns the object returned and has to check it for null.
    rest->put_HeartbeatMs(100);
    return rest;
}

}  // namespace

// ---- Settings ----

bool ClsOAuth2::AddTokenQueryParam(const XString& name, const XString& value) {
    MethodCall call(*this, "AddTokenQueryParam");
    // These parameters go into the exchange of the code, in addExchangeParams. The refresh doesn't
    // send them.
    return m_tokenQueryParams.addParam(name.getUtf8(), value.getUtf8(), false);
}

bool ClsOAuth2::SetRefreshHeader(const XString& name, const XString& value, ProgressEvent*) {
    MethodCall call(*this, "SetRefreshHeader");
    // An empty value takes the header out again. An empty name with a value changes nothing and
    // still counts as success.
    if (value.isEmpty()) return m_refreshHeaders.removeParam(name.getUtf8(), true);
    return name.isEmpty() || m_refreshHeaders.addParam(name.getUtf8(), value.getUtf8(), false);
}

bool ClsOAuth2::UseConnection(ClsSocket& socket) {
    MethodCall call(*this, "UseConnection");
    // The reference keeps the socket alive for as long as it is set here. Both the exchange and
    // the refresh pick it up in restConnect.
    m_tokenConnection.holdReference(&socket);
    return call.ends(true);
}

// ---- Steps of both requests ----

// Needs no lock.
bool ClsOAuth2::restConnect(const XString& endpoint, ClsRest& rest, ProgressEvent* progress, LogBase& log) {
    log.LogDataUrl("tokenEndpoint", endpoint.getUtf8());
    UrlObject url;
    if (!url.loadUrlUtf8(endpoint.getUtf8(), log)) return false;
    const XString host(url.m_host.getString());
    // This second reference is taken under the lock and outlives it. A call of UseConnection
    // during a slow connect can then replace the member without the socket going away, and the
    // lock isn't held while the network is busy.
    _clsBaseHolder held;
    {
        CritSecExitor lock(this);
        held.holdReference(m_tokenConnection.getClsBasePtr());
        if (m_log.hasOption(_clsTls::kNoVerifyOption)) rest.put_RequireSslCertVerify(false);
    }
    auto* const socket = static_cast<ClsSocket*>(held.getClsBasePtr());
    if (!socket) return rest.restConnect(host, url.m_port, url.m_isTls, true, progress, log);
    // A connected socket is used as it is. One that isn't connected yet is connected here to the
    // host and port of the endpoint, and then handed to rest in the same way.
    if (socket->get_IsConnected()) {
        log.LogInfo("Using existing connection...");
    } else {
        ProgressMonitorPtr monitor(progress, static_cast<unsigned int>(rest.get_HeartbeatMs()), 100, 0);
        SocketParams params(monitor.getPm());
        if (!socket->clsSocketConnect(host, url.m_port, url.m_isTls, socket->get_ConnectTimeoutMs(), params, log))
            return false;
    }
    return rest.useConnection(*socket, true, log);
}

// Both requests ask this, but a kJsonExchange endpoint comes first in each of them and gets a POST
// whatever the answer here.
bool ClsOAuth2::asksForTokensByGet() const {
    return m_log.hasOption("EXCHANGE_CODE_FOR_TOKEN_USING_GET") ||
           isEndpointOf(ServiceHosts::kTokensByGet, m_tokenEndpoint);
}

// An answer without an access token changes nothing, and one without a refresh token leaves the old one good.
ClsOAuth2::AnswerKind ClsOAuth2::setAccessTokenFromResponse(const ClsRest& rest) {
    // Reads m_accessTokenResponse, so the caller must have stored the new body there; rest only
    // supplies the Content-Type header.
    const TokenAnswer answer(rest, m_accessTokenResponse);
    // Without an access token, a text that reports no error but mentions "token" is kOtherShape:
    // {"id_token":"x"} is an example. The exchange accepts that as completed, while the refresh
    // insists on kTokens.
    if (answer.accessToken.isEmpty())
        return !answer.hasError && m_accessTokenResponse.containsSubstringNoCaseUtf8("token") ? kOtherShape : kNoToken;
    m_accessToken.copyFromX(answer.accessToken);
    // The type belongs to the new access token, so it is replaced even when the answer gives none.
    m_tokenType.copyFromX(answer.tokenType);
    if (!answer.refreshToken.isEmpty()) m_refreshToken.copyFromX(answer.refreshToken);
    return kTokens;
}

// ---- The exchange of the code, on the flow's thread ----

void ClsOAuth2::_logQueryParam(const char* name, const char* value) {
    m_failureInfo.getUtf8Sb_rw().append3("query param: ", name, ": ");
    m_failureInfo.getUtf8Sb_rw().append2(value, "\r\n");
}

// Reads the settings and writes m_failureInfo, so the caller holds the lock. Parameters that go
// straight to rest.addQueryParam don't appear in FailureInfo.
void ClsOAuth2::addExchangeParams(const OAuth2Flow& flow, const StringBuffer& code, ClsRest& rest) {
    const auto add = [&](const char* name, const char* value) {
        rest.addQueryParam(name, value);
        _logQueryParam(name, value);
    };
    // Puts only the name into FailureInfo, which shows that the parameter was sent without showing
    // its value.
    const auto addSecret = [&](const char* name, const char* value) {
        rest.addQueryParam(name, value);
        _logQueryParam(name, "");
    };
    addSecret("code", code.getString());
    // The client's id and secret travel either in the Authorization header or as parameters, not
    // in both.
    if (m_useBasicAuth || isEndpointOf(ServiceHosts::kBasicExchange, m_tokenEndpoint)) {
        authenticate(rest, m_clientId, m_clientSecret);
    } else {
        add("client_id", m_clientId.getUtf8());
        addSecret("client_secret", m_clientSecret.getUtf8());
    }
    StringBuffer redirectUri(m_appCallbackUrl.isEmpty() ? flow.redirectUri.getString() : m_appCallbackUrl.getUtf8());
    if (redirectUri.getSize() == 0) redirectUri.append_d("http://localhost:%d/", m_listenPort);
    add("redirect_uri", redirectUri.getString());
    if (flow.codeVerifier.getSize() > 0) addSecret("code_verifier", flow.codeVerifier.getString());
    if (!m_log.hasOption("NO_OAUTH2_SCOPE") && !isEndpointOf(ServiceHosts::kExchangeWithoutScope, m_tokenEndpoint))
        rest.addQueryParam("scope", "");
    // Here the authorization endpoint is compared, unlike in the other tests of this method, which
    // look at the token endpoint.
    if (m_log.hasOption("OAUTH2_ACCESS_TYPE_OFFLINE") ||
        isEndpointOf(ServiceHosts::kOfflineAccess, m_authorizationEndpoint))
        rest.addQueryParam("access_type", "offline");
    add("grant_type", "authorization_code");
    if (!m_resource.isEmpty()) rest.addQueryParam("resource", m_resource.getUtf8());
    for (int i = 0; i < m_tokenQueryParams.getNumParams(); ++i) {
        StringBuffer name, value;
        m_tokenQueryParams.getParamByIndex(i, name, value);
        rest.addQueryParam(name.getString(), value.getString());
    }
}

// Builds the body for endpoints that want JSON instead of a form. The exchange passes its code as
// name and value, the refresh its refresh token, as in
// {"grant_type":"refresh_token","client_id":"a","client_secret":"b","refresh_token":"r"}.
void ClsOAuth2::makeTokenJson(const char* grantType, const char* name, const char* value, StringBuffer& out) const {
    out.append("{");
    out.appendJsonMember(false, "grant_type", grantType);
    out.appendJsonMember(true, "client_id", m_clientId.getUtf8());
    out.appendJsonMember(true, "client_secret", m_clientSecret.getUtf8());
    out.appendJsonMember(true, name, value);
    out.append("}");
}

bool ClsOAuth2::sendExchange(const OAuth2Flow& flow, const StringBuffer& code, const XString& endpoint, ClsRest& rest,
                             XString& answer) {
    XBurnAfterUsing json;
    bool byGet = false;
    {
        // Everything that comes from the object is gathered in this block; the request itself runs
        // after the lock is released, so a slow server doesn't block other calls.
        CritSecExitor lock(this);
        // If a newer flow has begun, this one ends before it sends its code or writes to the newer
        // flow's m_failureInfo.
        if (m_flow.get() != &flow) return false;
        byGet = asksForTokensByGet();
        if (isEndpointOf(ServiceHosts::kJsonExchange, endpoint)) {
            makeTokenJson("authorization_code", "code", code.getString(), json.getUtf8Sb_rw());
        } else {
            addExchangeParams(flow, code, rest);
        }
    }
    OAuth2ProgressEvent progress(flow.cancelled);
    XString path;
    getPathWithQuery(endpoint, path);
    // json is filled only for a kJsonExchange endpoint, so its being empty tells the two ways
    // apart.
    if (!json.isEmpty())
        return rest.addHeader("Content-Type", "application/json") &&
               rest.FullRequestString(XString("POST"), path, json, answer, &progress);
    return byGet ? rest.FullRequestNoBody(XString("GET"), path, answer, &progress)
                 : rest.FullRequestFormUrlEncoded(XString("POST"), path, answer, &progress);
}

// Applications show FailureInfo, so a body with tokens stays out of it.
ClsOAuth2::State ClsOAuth2::judgeExchange(const ClsRest& rest) {
    // The caller holds the lock and has already stored the body in m_accessTokenResponse.
    const int status = rest.get_ResponseStatusCode();
    const bool isGood = status == 200 || status == 201;
    // The tokens are read only after a 200 or 201, so the body of an error answer can't replace
    // them.
    const bool succeeded = isGood && setAccessTokenFromResponse(rest) != kNoToken;
    XString statusText, header;
    rest.get_ResponseStatusText(statusText);
    rest.get_ResponseHeader(header);
    StringBuffer& info = m_failureInfo.getUtf8Sb_rw();
    if (!succeeded) info.append("HTTP POST to token endpoint received unexpected response.\r\n");
    if (!isGood) {
        info.append_d("Non-success response status code received.\r\nResponse status code: %d\r\n", status);
        info.append2(statusText.getUtf8(), "\r\n");
    }
    info.append3("Response Header:\r\n", header.getUtf8(), "\r\n");
    if (!succeeded) info.append3("Response Body:\r\n", m_accessTokenResponse.getUtf8(), "\r\n");
    return succeeded ? kCompleted : kFailed;
}

ClsOAuth2::State ClsOAuth2::exchangeCodeForToken(const OAuth2Flow& flow, const StringBuffer& code) {
    if (code.getSize() == 0) return failFlow(flow, "No code available to exchange for access token.");
    const ClsRef<ClsRest> rest(newRest());
    if (!rest) return failFlow(flow, "Failed to create REST object.");
    // Adds the text of rest's own log to the message, which is why the steps below log to rest and
    // not to m_log.
    const auto fail = [&](const char* text) {
        XString reason;
        rest->get_LastErrorText(reason);
        return failFlow(flow, text, reason.getUtf8());
    };
    XString endpoint;
    // Connecting and building the path both use this one copy, so they agree even if the property
    // is changed in between.
    get_TokenEndpoint(endpoint);
    OAuth2ProgressEvent progress(flow.cancelled);
    bool connected = false;
    {
        LogContextExitor context(*rest, "Connect");
        connected = restConnect(endpoint, *rest, &progress, rest->mlog());
    }
    if (!connected) return fail("Connect to token endpoint failed.\r\n");
    XBurnAfterUsing answer;
    if (!sendExchange(flow, code, endpoint, *rest, answer)) return fail("HTTP POST to token endpoint failed.\r\n");

    CritSecExitor lock(this);
    // The request ran without the lock, so a new flow may have begun meanwhile. A late answer must
    // not overwrite the tokens or the FailureInfo of that flow.
    if (m_flow.get() != &flow) return kFailed;
    m_accessTokenResponse.copyFromX(answer);
    return judgeExchange(*rest);
}

// ---- The refresh ----

void ClsOAuth2::addRefreshParams(ClsRest& rest) {
    rest.addQueryParam("refresh_token", m_refreshToken.getUtf8());
    // The scope is sent empty unless the endpoint is one of kRefreshWithScope; the option leaves
    // the parameter out altogether.
    if (!m_log.hasOption("OAUTH2_REFRESH_NO_SCOPE"))
        rest.addQueryParam("scope",
                           isEndpointOf(ServiceHosts::kRefreshWithScope, m_tokenEndpoint) ? m_scope.getUtf8() : "");
    rest.addQueryParam("grant_type", "refresh_token");
    if (m_useBasicAuth || isEndpointOf(ServiceHosts::kBasicRefresh, m_tokenEndpoint)) {
        authenticate(rest, m_clientId, m_clientSecret);
        // Returning here keeps client_id and client_secret out of the parameters, as they are in
        // the header now.
        return;
    }
    rest.addQueryParam("client_id", m_clientId.getUtf8());
    // A client without a secret sends no such parameter at all, whereas the exchange sends it
    // empty.
    if (!m_clientSecret.isEmpty()) rest.addQueryParam("client_secret", m_clientSecret.getUtf8());
}

// A refresh token may be good for one use only, so a POST isn't repeated.
bool ClsOAuth2::sendRefresh(ClsRest& rest, XString& answer, ProgressEvent* progress) {
    // Done ahead of the branches, so the headers of SetRefreshHeader go with the JSON, the GET and
    // the form request alike.
    for (int i = 0; i < m_refreshHeaders.getNumParams(); ++i) {
        StringBuffer name, value;
        m_refreshHeaders.getParamByIndex(i, name, value);
        rest.addHeader(name.getString(), value.getString());
    }
    if (m_log.m_verboseLogging) m_log.LogDataX("client_id", m_clientId);
    XString path;
    getPathWithQuery(m_tokenEndpoint, path);
    if (isEndpointOf(ServiceHosts::kJsonExchange, m_tokenEndpoint)) {
        XBurnAfterUsing json;
        makeTokenJson("refresh_token", "refresh_token", m_refreshToken.getUtf8(), json.getUtf8Sb_rw());
        return rest.addHeader("Content-Type", "application/json") &&
               rest.SendReqStringBody(XString("POST"), path, json, progress) &&
               rest.ReadRespBodyString(answer, progress);
    }
    addRefreshParams(rest);
    if (asksForTokensByGet()) return rest.FullRequestNoBody(XString("GET"), path, answer, progress);
    // Sending and reading are separate calls, in the JSON branch too, where the exchange uses a
    // single FullRequest call.
    return rest.SendReqFormUrlEncoded(XString("POST"), path, progress) && rest.ReadRespBodyString(answer, progress);
}

bool ClsOAuth2::RefreshAccessToken(ProgressEvent* progress) {
    MethodCall call(*this, "RefreshAccessToken");
    const ClsRef<ClsRest> rest(newRest());
    if (!rest) return false;
    if (!restConnect(m_tokenEndpoint, *rest, progress, m_log))
        return call.ends(failWith(m_log, "Failed to connect to token endpoint."));
    XBurnAfterUsing answer;
    if (!sendRefresh(*rest, answer, progress)) {
        XString reason;
        rest->get_LastErrorText(reason);
        // rest keeps its own log, so the reason for the failure has to be copied over before rest
        // goes away.
        m_log.LogDataX("restLog", reason);
        return call.ends(failWith(m_log, "HTTP POST to token endpoint failed."));
    }
    const int status = rest->get_ResponseStatusCode();
    m_log.LogDataLong("responseStatusCode", status);
    // Stored before it is judged, because setAccessTokenFromResponse reads it from there and the
    // application can look at it after a refusal.
    m_accessTokenResponse.copyFromX(answer);
    // The access token alone decides here; the status is only logged. kOtherShape ends as a
    // failure.
    if (setAccessTokenFromResponse(*rest) == kTokens) return call.ends(true);
    logErrorBody("errResponseBody", status, answer.getUtf8Sb(), m_log);
    StringBuffer refusal("The server has refused the refresh: ");
    // The body is read a second time, since setAccessTokenFromResponse returns only the kind of
    // answer and not the error text.
    const TokenAnswer refused(*rest, m_accessTokenResponse);
    // Gives, for example, "The server has refused the refresh: invalid_grant". If there is no
    // error text, the general message below is used.
    if (refused.error.getSize() > 0 && refusal.append(refused.error))
        return call.ends(failWith(m_log, refusal.getString()));
    return call.ends(failWith(m_log, "The answer has no access token. AccessTokenResponse has its text."));
}
