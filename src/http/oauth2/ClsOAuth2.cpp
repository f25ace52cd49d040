// Starting and following a flow, and its thread.
#include "http/oauth2/ClsOAuth2.h"

#include <algorithm>
#include <new>

#include "core/base/MethodCall.h"
#include "core/codings/_zvUrlEncode.h"
#include "core/log/LogNull.h"
#include "core/platform/Psdk.h"
#include "core/progress/ProgressMonitorPtr.h"
#include "crypto/ConstantTime.h"
#include "crypto/hash/_zvHash.h"
#include "crypto/random/ZelvaneRand.h"
#include "http/HttpOrigin.h"
#include "http/oauth2/OAuth2Flow.h"
#include "net/socket/ClsSocket.h"
#include "net/url/ZelvaneUrl.h"

namespace {

constexpr unsigned int kSecretSize = 32;  // of the state value and the code verifier

void appendBase64Url(const DataBuffer& bytes, StringBuffer& out) {
    bytes.encodeDB("base64url", out);
    while (out.lastChar() == '=') out.shorten(1);
}

bool makeSecret(StringBuffer& out) {
    SecretBytes random;
    if (!ZelvaneRand::randomBytes(kSecretSize, random)) return false;
    appendBase64Url(random, out);
    return true;
}

void appendParam(const char* name, const char* value, StringBuffer& url) {
    url.append3("&", name, "=");
    _zvUrlEncode::urlEncodeRfc3986(value, static_cast<unsigned int>(strlen(value)), url);
}

}  // namespace

// The pages lead nowhere: their address has the code in it.
ClsOAuth2::ClsOAuth2() {
    m_clsType = 42;
    m_responseType.setFromUtf8("code");
    m_codeChallengeMethod.setFromUtf8("S256");
    m_localHost.setFromUtf8("localhost");
    m_redirectAllowHtml.setFromUtf8("<html><head></head><body>Thank you for allowing access.</body></html>");
    m_redirectDenyHtml.setFromUtf8("<html><head></head><body>The app will not have access.</body></html>");
}

ClsOAuth2::~ClsOAuth2() = default;

ClsOAuth2* ClsOAuth2::createNewCls() { return new (std::nothrow) ClsOAuth2; }

void ClsOAuth2::put_NonceLength(int numBytes) { m_nonceLength = numBytes <= 0 ? 4 : std::min(numBytes, 512); }

void ClsOAuth2::SleepMs(int ms) { Psdk::sleepMs(ms); }

bool ClsOAuth2::AddAuthQueryParam(const XString& name, const XString& value) {
    MethodCall call(*this, "AddAuthQueryParam");
    return m_authQueryParams.addParam(name.getUtf8(), value.getUtf8(), false);
}

bool ClsOAuth2::GetRedirectRequestParam(const XString& name, XString& out) {
    MethodCall call(*this, "GetRedirectRequestParam");
    return m_redirectRequest.getParamUtf8(name.getUtf8(), emptiedText(out)) ||
           notFound(m_log, "parameter", name.getUtf8());
}

bool ClsOAuth2::isEndpointOf(ServiceHosts::Service service, const XString& endpoint) {
    StringBuffer host;
    ZelvaneUrl::getHttpUrlHostname(endpoint.getUtf8(), host);
    return ServiceHosts::isOf(service, host.getString());
}

// ---- Starting ----

ClsRef<OAuth2Flow> ClsOAuth2::runningFlow() const {
    CritSecExitor lock(this);
    return m_authFlowState == kWaiting || m_authFlowState == kExchanging ? m_flow : nullptr;
}

bool ClsOAuth2::openListener(OAuth2Flow& flow) {
    const bool namesLocalHost = !m_localHost.isEmpty() && !m_localHost.equalsIgnoreCaseUsAscii("none");
    const HttpOrigin local(namesLocalHost ? m_localHost.getUtf8() : "", 0, false);
    StringBuffer host(local.host);
    if (!m_appCallbackUrl.isEmpty()) ZelvaneUrl::getHttpUrlHostname(m_appCallbackUrl.getUtf8(), host);
    if (!flow.listener.open(host, m_listenPort, m_listenPortRangeEnd, m_log)) return false;
    m_log.LogDataLong("listenPort", flow.listener.port());
    m_log.LogDataX("appCallbackUrl", m_appCallbackUrl);

    flow.redirectUri.setString(m_appCallbackUrl.getUtf8());
    if (m_appCallbackUrl.isEmpty() && namesLocalHost) {
        flow.redirectUri.append("http://");
        local.appendHost(flow.redirectUri);
        flow.redirectUri.append_d(":%d/", flow.listener.port());
    }
    m_log.LogDataSb("m_redirectUri", flow.redirectUri);
    return true;
}

void ClsOAuth2::appendCodeChallenge(const OAuth2Flow& flow, StringBuffer& url) {
    m_log.LogDataLong("codeChallenge", flow.codeVerifier.getSize() > 0);
    if (flow.codeVerifier.getSize() == 0) return;
    url.append("&code_challenge=");
    if (m_codeChallengeMethod.equalsIgnoreCaseUsAscii("S256")) {
        DataBuffer digest;
        _zvHash::doHash(flow.codeVerifier.getString(), flow.codeVerifier.getSize(), _zvHash::idSha256, digest);
        appendBase64Url(digest, url);
    } else {
        url.append(flow.codeVerifier);
    }
    url.append2("&code_challenge_method=", m_codeChallengeMethod.getUtf8());
    m_log.LogDataX("codeChallengeMethod", m_codeChallengeMethod);
}

bool ClsOAuth2::buildAuthorizationUrl(const OAuth2Flow& flow, StringBuffer& url) {
    // Anything but "S256" would show the verifier, which only "plain" asks for.
    const XString& method = m_codeChallengeMethod;
    const bool isKnown =
        method.isEmpty() || method.equalsIgnoreCaseUsAscii("S256") || method.equalsIgnoreCaseUsAscii("plain");
    if (flow.codeVerifier.getSize() && !isKnown)
        return failWithName(m_log, method.getUtf8(), "method of PKCE", "\"S256\" and \"plain\"");
    if (m_authorizationEndpoint.isEmpty()) m_log.LogError("Warning: the AuthorizationEndpoint property is empty.");
    const bool hasOwnNames = isEndpointOf(ServiceHosts::kJsonExchange, m_authorizationEndpoint);
    if (m_responseType.isEmpty()) m_responseType.setFromUtf8("code");
    url.setString(m_authorizationEndpoint.getUtf8());
    url.append2(url.containsChar('?') ? "&" : "?", "response_type=");
    url.append(isEndpointOf(ServiceHosts::kOfflineAccess, m_authorizationEndpoint)
                   ? "code&access_type=offline&prompt=consent"
                   : m_responseType.getUtf8());
    if (!m_responseMode.isEmpty()) url.append2("&response_mode=", m_responseMode.getUtf8());
    if (!m_scope.isEmpty()) {
        appendParam("scope", m_scope.getUtf8(), url);
        m_log.LogDataX("scope", m_scope);
    }
    if (flow.redirectUri.getSize() > 0)
        appendParam(hasOwnNames ? "redirectUrl" : "redirect_uri", flow.redirectUri.getString(), url);
    appendParam(hasOwnNames ? "appId" : "client_id", m_clientId.getUtf8(), url);
    m_log.LogDataX("clientId", m_clientId);
    appendParam("state", flow.stateValue.getString(), url);
    StringBuffer nonce;
    if (m_includeNonce) {
        if (!ZelvaneRand::randomEncoded(static_cast<unsigned int>(m_nonceLength), "hex", nonce)) return false;
        appendParam("nonce", nonce.getString(), url);
    }
    appendCodeChallenge(flow, url);
    for (int i = 0; i < m_authQueryParams.getNumParams(); ++i) {
        StringBuffer name, value;
        m_authQueryParams.getParamByIndex(i, name, value);
        appendParam(name.getString(), value.getString(), url);
    }
    StringBuffer shown(url);
    for (const StringBuffer* hidden : {&flow.stateValue, &flow.codeVerifier})
        shown.replaceAllOccurances(hidden->getString(), "***");
    m_log.LogDataUrl("url", shown.getString());
    return true;
}

bool ClsOAuth2::startFlow(XString& out) {
    if (m_flow) m_flow->cancelled = true;  // another thread may have begun one meanwhile
    m_flow = nullptr;
    m_authFlowState = kIdle;
    for (XString* text : std::initializer_list<XString*>{&m_accessToken, &m_refreshToken, &m_tokenType,
                                                         &m_accessTokenResponse, &m_failureInfo})
        text->clear();
    m_redirectRequest.removeAllParams();

    auto flow = ClsRef<OAuth2Flow>::sharing(new (std::nothrow) OAuth2Flow(*this));
    if (!flow) return false;
    StringBuffer url;
    if (!makeSecret(flow->stateValue) || (m_codeChallenge && !makeSecret(flow->codeVerifier)) || !openListener(*flow) ||
        !buildAuthorizationUrl(*flow, url))
        return false;

    m_flow = flow;
    incRefCount();
    m_authFlowState = kWaiting;
    if (Psdk::startThread(OAuth2AcceptThreadProc, flow.get())) {
        static_cast<void>(flow.release());  // the thread's now
        return out.takeFromUtf8Sb(url);
    }
    decRefCount();
    m_flow = nullptr;
    m_authFlowState = kIdle;
    return failWith(m_log, "Failed to start accept thread");
}

bool ClsOAuth2::StartAuth(XString& url) {
    constexpr int kMostWaitMs = 2000;
    url.clear();
    const int initialState = m_authFlowState;
    // Without the lock, which its thread needs to end. The new flow may want its port.
    const ClsRef<OAuth2Flow> former = runningFlow();
    if (former) {
        former->cancelled = true;
        former->waitForEnd(kMostWaitMs);
    }
    MethodCall call(*this, "StartAuth");
    m_log.LogDataLong("initialAuthFlowState", initialState);
    if (former) {
        m_log.LogInfo("A listener background thread was already running.  Canceled it..");
        m_log.LogDataLong("afterWaitAuthFlowState", m_authFlowState);
    }
    return call.ends(startFlow(url));
}

// ---- Following ----

bool ClsOAuth2::Monitor(ProgressEvent* progress) {
    constexpr int kAbortCheckMs = 50;
    const int initialState = m_authFlowState;
    ProgressMonitorPtr monitor(progress, m_heartbeatMs, m_percentDoneScale, 0);
    LogNull quiet;
    bool aborted = false;
    while (const ClsRef<OAuth2Flow> flow = runningFlow()) {
        aborted = m_log.takeAbortRequest() || monitor.abortCheck(quiet);
        if (aborted) break;
        flow->waitForEnd(kAbortCheckMs);
    }
    MethodCall call(*this, "Monitor");
    m_log.LogDataLong("authFlowState", initialState);
    if (aborted) return call.ends(failWith(m_log, "Aborted by application callback."));
    m_log.LogDataLong("finalAuthFlowState", m_authFlowState);
    return call.ends(true);
}

bool ClsOAuth2::Cancel() {
    MethodCall call(*this, "Cancel");
    m_log.LogDataLong("authFlowState", m_authFlowState);
    if (m_flow) m_flow->cancelled = true;
    return true;
}

// ---- The thread. It changes the object under the lock, and only while its flow is the object's. ----

void* ClsOAuth2::OAuth2AcceptThreadProc(void* argument) {
    const ClsRef<OAuth2Flow> flow(static_cast<OAuth2Flow*>(argument));
    const ClsRef<ClsOAuth2> object(&flow->owner);
    object->m_log.DbgLogInfo(
        ".. start of the OAuth2 background thread to wait for the redirect request from the browser on this localhost "
        "..");
    const State state = object->acceptAndContinue(*flow);
    flow->listener.close();
    object->m_log.DbgLogInfo(
        ".. exiting the OAuth2 background thread that waits for the redirect request from the browser on this "
        "localhost ..");
    {
        CritSecExitor lock(object.get());
        if (object->m_flow.get() == flow.get()) object->m_authFlowState = state;
    }
    flow->markEnded();
    return nullptr;
}

ClsOAuth2::State ClsOAuth2::failFlow(const OAuth2Flow& flow, const char* text, const char* more) {
    CritSecExitor lock(this);
    if (m_flow.get() == &flow) m_failureInfo.getUtf8Sb_rw().append2(text, more);
    return kFailed;
}

ClsOAuth2::State ClsOAuth2::failFlow(const OAuth2Flow& flow, const char* text, int reason) {
    StringBuffer number;
    number.append(reason);
    return failFlow(flow, text, number.getString());
}

ClsOAuth2::State ClsOAuth2::waitForRedirect(OAuth2Flow& flow) {
    constexpr unsigned int kHeartbeatMs = 100;
    while (!flow.cancelled) {
        if (getRefCount() == 1) {
            m_log.DbgLogInfo(".. application reference is gone ..");
            return failFlow(flow, "Application reference is gone.");
        }
        const RedirectListener::Outcome outcome = flow.listener.poll(kHeartbeatMs, m_log);
        if (outcome == RedirectListener::kRequest) return kExchanging;
        if (outcome == RedirectListener::kNothingYet) continue;
        m_log.DbgLogInfo(".. failed to accept the connection from the localhost browser ..");
        m_log.DbgLogInt("acceptFailReason", ClsSocket::kFatalError);
        return failFlow(flow, "Socket accept failed, reason = ", ClsSocket::kFatalError);
    }
    m_log.DbgLogInfo(".. application cancelled the OAuth2 authorization ..");
    return failFlow(flow, "Application cancelled the OAuth2 authorization.");
}

// True when the user has granted what this flow has asked for.
bool ClsOAuth2::takeRedirect(const OAuth2Flow& flow, StringBuffer& code, StringBuffer& page) {
    CritSecExitor lock(this);
    page.setString(m_redirectDenyHtml.getUtf8());
    if (m_flow.get() != &flow) return false;
    m_authFlowState = kExchanging;
    LogNull quiet;
    StringBuffer url("http://localhost/?"), state;
    url.append(flow.listener.parameters());
    m_redirectRequest.setFromFullUrlUtf8(url.getString(), false, true, quiet);
    if (!m_redirectRequest.getParamUtf8("code", code)) {
        m_log.DbgLogInfo(".. did not find the \"code\" query parameter in the Start Line ..");
        noteProvidersError();
        return false;
    }
    m_redirectRequest.getParamUtf8("state", state);
    if (state.getSize() == flow.stateValue.getSize() &&
        equalInConstantTime(state.getString(), flow.stateValue.getString(), state.getSize()))
        return page.setString(m_redirectAllowHtml.getUtf8());
    m_failureInfo.appendUtf8("The redirect doesn't belong to this login: its state is another.");
    return false;
}

void ClsOAuth2::noteProvidersError() {
    StringBuffer& info = m_failureInfo.getUtf8Sb_rw();
    info.append("The provider has not granted access.");
    for (const char* name : {"error", "error_description", "error_uri"}) {
        StringBuffer value;
        if (!m_redirectRequest.getParamUtf8(name, value)) continue;
        info.append3("\r\n", name, ": ");
        info.append(value);
    }
}

ClsOAuth2::State ClsOAuth2::acceptAndContinue(OAuth2Flow& flow) {
    if (waitForRedirect(flow) == kFailed) return kFailed;
    StringBuffer code, page;
    const bool isGranted = takeRedirect(flow, code, page);
    if (const int reason = flow.listener.answer(page, m_log)) {
        m_log.DbgLogInfo(".. failed to send the Response Header to the localhost browser ..");
        m_log.DbgLogInt("socketReceiveFailReason", reason);
        return failFlow(flow, "Socket send response header failed, reason = ", reason);
    }
    m_log.DbgLogInfo(isGranted ? ".. the user granted authorization, exchanging the \"code\" for an access token .."
                               : ".. the user denied authorization ..");
    return isGranted ? exchangeCodeForToken(flow, code) : kDenied;
}
