#include "http/drivers/HttpPasses.h"

#include <initializer_list>

#include "core/platform/Psdk.h"
#include "core/progress/ProgressMonitor.h"
#include "http/connection/HttpConnPool.h"
#include "http/drivers/HttpNtlm.h"
#include "http/HttpControl.h"
#include "http/HttpText.h"
#include "http/response/HttpResult.h"
#include "http/signing/HttpDigestMd5.h"
#include "net/options/_clsTls.h"
#include "net/proxy/LoginChallenges.h"
#include "net/proxy/ProxyDigest.h"
#include "net/url/UrlObject.h"

static constexpr int kMostPasses = 20;

// By HttpPasses::Kind.
static constexpr const char* kRetryContexts[] = {"retryAfterLostConnectionDiscovered3",
                                                 "retryAfterLostConnectionDiscovered2",
                                                 "retryAfterLostConnectionDiscovered1"};
static constexpr const char* kNoAuthorization[] = {
    "computeAuthorization failed (3).", "computeAuthorization failed (2).", "computeAuthorization failed (1)."};

HttpPasses::~HttpPasses() {
    takeUpTunnel();
    m_call.control.hop.clear();
}

bool HttpPasses::run(const HttpOrigin& home) {
    m_home = m_origin = home;
    m_call.control.hop.clear();
    m_call.result.clearHttpResult();
    if (!takeConnection(false)) return false;
    for (int pass = 0; pass < kMostPasses; ++pass) {
        m_call.log.goOn();
        const bool exchanged = exchangeOrRetry();
        const Next next = judge(exchanged);
        if (next == kAgain) continue;
        if (exchanged) m_call.result.complete = next != kFailed && decodeFinalResponse();
        return next == kDone && m_call.result.complete;
    }
    m_call.result.complete = false;
    return failWith(m_call.log, "The server asks for another request without end.");
}

bool HttpPasses::takeConnection(bool forceNew) {
    m_connection.reset();
    m_call.options.adoptSystemProxy(m_origin.tls, m_call.log);
    m_connection.reset(m_pool.findAddHttpConn(m_origin.host.getString(), m_origin.port, m_origin.tls, forceNew,
                                              m_call.control, m_call.options, m_call.log));
    return m_connection.get() != nullptr;
}

bool HttpPasses::exchangeOrRetry() {
    HttpConnectionRc& connection = *m_connection;
    connection.lostBeforeResponse = false;
    bool ok = exchange(connection, m_login == kHandshakeBegun);
    const bool mayRetry = m_kind != kFull || !m_call.log.hasOption("NoHttpRetryAfterLostConnection");
    if (!ok && connection.lostBeforeResponse && !connection.openedNow && mayRetry) {
        LogContextExitor context(m_call.log, kRetryContexts[m_kind]);
        HttpConnectionRc::warnOfRepeat(verb(), m_call.log);
        m_call.log.goOn();
        ok = exchange(connection, m_login == kHandshakeBegun);
    }
    connection.lastUsedMs = Psdk::getTickCount();
    if (!connection.authValue.beginsWith("Basic")) connection.authValue.secureClear();
    return ok;
}

HttpPasses::Next HttpPasses::judge(bool exchanged) {
    const HttpResponseHeader& header = m_call.result.responseHeader;
    const int status = header.getStatusCode();
    const bool refusedTunnel = !exchanged && m_call.params.m_connectFailReason == kConnectProxyLoginFailed;
    // Some proxies close without reading the body of the request, and the end of their page is lost with that.
    const bool isHeard = exchanged || (m_connection->route == HttpRoute::kForwarded && !m_call.params.m_aborted);
    if (status == 407 && (isHeard || refusedTunnel) && answerProxy(isHeard)) return kAgain;
    if (exchanged) m_answeredProxy = false;
    LoginChallenges offered;
    if (status == 407 && exchanged) {
        header.getProxyChallenges(offered);
        offered.logRefusal("The HTTP proxy", m_call.log);
    }
    if (status == 407 && m_kind == kFull) m_call.log.LogError("Proxy authentication failed or not satisfied.");
    if (!exchanged) return leaveTunnel() ? kAgain : kFailed;
    if (status == 407) return m_kind == kFull ? kRefused : kDone;
    if (status == 401) {
        header.getLoginChallenges(offered);
        const Next next = answerChallenge(offered);
        if (next != kAgain) offered.logRefusal("The server", m_call.log);
        return next;
    }
    // A server that needs no handshake after all has had the request without its body.
    if (m_login == kHandshakeBegun && m_kind == kFull && status < 300) {
        m_login = kAnswered;
        return kAgain;
    }
    return m_call.result.isRedirect() ? followRedirect() : kDone;
}

// ---- Challenges ----

// Only a proxy that forwards may ask for its login here: to open a tunnel, HttpProxyClient has tried all that it can.
// A method that the application set stays; one that was learned gives way, since another proxy may want another.
bool HttpPasses::answerProxy(bool exchanged) {
    _clsTls& options = m_call.options;
    XString& method = options.m_httpProxyAuthMethod;
    StringBuffer& learned = m_call.control.learnedProxyMethod;
    if (m_answeredProxy || options.m_httpProxyUsername.isEmpty()) return false;
    m_answeredProxy = true;
    const StringBuffer former(method.getUtf8());
    const bool isLearned = former.getSize() > 0 && former.equals(learned);
    if (isLearned) method.clear();
    if (!exchanged || m_connection->route != HttpRoute::kForwarded) return isLearned && takeConnection(true);

    if (!m_connection->learnProxyLogin(m_call)) return false;
    m_call.log.LogDataX(m_kind == kFull ? "proxyAuthMethodRequired1" : "proxyAuthMethodRequired2", method);
    if (m_connection->proxyChallenge.getSize() > 0) return true;
    if (method.equalsIgnoreCaseUsAscii(former.getString())) return false;
    m_call.log.LogInfo("Retrying the HTTP request with the indicated proxy authentication method.");
    m_connection->quickCloseHttpConnection(m_call.params.m_progressMonitor, m_call.log);
    return takeConnection(true);
}

bool HttpPasses::leaveTunnel() {
    if (m_origin.tls || !HttpConnectionRc::leaveTunnel(m_call)) return false;
    m_hasLeftTunnel = true;
    return takeConnection(false);
}

// Other servers may be reached through one, and then no password goes out in clear.
void HttpPasses::takeUpTunnel() {
    if (m_hasLeftTunnel) m_call.options.m_httpProxyAuthMethod.setFromUtf8("ntlm");
    m_hasLeftTunnel = false;
}

bool HttpPasses::answerDigest(const StringBuffer& challenge, const XString& login, const XString& password,
                              StringBuffer& value) {
    StringBuffer sent, sentVerb, target;
    m_call.result.getLastRequestHeader(sent);
    getStartLine(sent, sentVerb, target);
    return HttpDigestMd5::calculateResponseHdr(login.getUtf8(), password.getUtf8(), sentVerb.getString(),
                                               originFormOf(target.getString()), challenge.getString(), value,
                                               m_call.log);
}

bool HttpPasses::answerNtlm(const LoginChallenges& offered, const XString& login, const XString& password,
                            StringBuffer& value) {
    LogBase& log = m_call.log;
    StringBuffer token;
    if (login.isEmpty()) log.LogData("notSupported", "NTLM");
    if (login.isEmpty() || (m_login == kHandshakeBegun && !offered.getToken("NTLM", token))) return false;
    return value.append("NTLM ") && appendNtlmMessage(login, password, m_call.control.LoginDomain,
                                                      token.getSize() > 0 ? token.getString() : nullptr, value, log);
}

// The one place where a login method is chosen.
bool HttpPasses::computeAuthorization(const LoginChallenges& offered, StringBuffer& value) {
    LogBase& log = m_call.log;
    LogContextExitor context(log, "computeAuthorization");
    const auto tell = [this](const char* text) {
        if (m_call.params.m_progressMonitor) m_call.params.m_progressMonitor->progressInfo("HttpAuth", text);
    };
    XString login, password;
    m_call.control.getLoginFor(m_origin, login, password, log);
    if (password.isEmpty()) return failWith(log, "There is no login name and password for this server.");
    if (m_sspi.isUnderWay()) return m_sspi.goOn(offered, value, log);

    // Unless the application chose another method that the server offers.
    const StringBuffer& chosen = m_call.control.AuthMethod;
    const bool mayBeDigest = chosen.getSize() == 0 || chosen.equals("digest") || !offered.has(chosen.getString());
    if (const StringBuffer* const challenge = mayBeDigest ? HttpDigestMd5::findChallenge(offered) : nullptr) {
        tell("Starting Digest Authentication");
        return answerDigest(*challenge, login, password, value);
    }
    // The system would answer for the logged-on user: a server can't ask for that by the user information of a
    // Location.
    const bool isCallersLogin = !m_call.control.hop.away && m_call.control.hop.login.getSize() == 0;
    if (const char* const scheme =
            isCallersLogin && m_login == kNotAsked ? HttpSspi::chooseScheme(offered, login) : nullptr)
        return m_sspi.begin(scheme, m_origin.host.getString(), {m_call.control.LoginDomain, login, password}, value,
                            log);
    if (offered.has("NTLM")) return answerNtlm(offered, login, password, value);
    if (offered.has("Basic")) {
        tell("Server requests Basic Authentication");
        return appendBasicLogin(login.getUtf8(), password.getUtf8(), value);
    }
    for (const char* scheme : {"Negotiate", "Kerberos"}) {
        if (!offered.has(scheme)) continue;
        log.LogData("notSupported", scheme);
        return false;
    }
    return failWith(log, "No useful WWW-Authenticate response header was found.");
}

HttpPasses::Next HttpPasses::answerChallenge(const LoginChallenges& offered) {
    StringBuffer& value = m_connection->authValue;
    value.secureClear();
    if (m_login == kAnswered) return kDone;
    if (!computeAuthorization(offered, value)) {
        value.secureClear();
        m_call.log.LogError(kNoAuthorization[m_kind]);
        return m_kind == kFull ? kRefused : kDone;
    }
    if (value.beginsWith("Basic") && (!m_origin.tls || m_kind == kDownload)) {
        value.secureClear();
        if (m_origin.tls) return kDone;
        StringBuffer sent;
        m_call.result.getLastRequestHeader(sent);
        if (sent.containsSubstringNoCase("\nAuthorization: Basic ")) return kDone;
        m_call.log.LogData("cause",
                           "Without TLS, a login by Basic authentication isn't sent unless BasicAuth is true.");
        m_call.log.LogError(
            "Cannot automatically choose non-secure Basic authentication for non-SSL/TLS connections...");
        m_call.log.LogError("Set the BasicAuth property to explicitly request Basic authentication.");
        return kDone;
    }
    if (value.beginsWith("NTLM"))
        m_login = m_login == kNotAsked ? kHandshakeBegun : kAnswered;
    else
        m_login = m_sspi.isUnderWay() ? kNegotiating : kAnswered;
    if (!value.beginsWith("Digest")) m_call.control.getLoginDigest(m_origin, m_connection->authOwner, m_call.log);
    return kAgain;
}

// ---- Redirects ----

// An API's POST must arrive where it has moved to. Behind a 302 there is mostly a page that shows what it has done.
const char* HttpPasses::verbAfter(int status) const {
    if (status == 303) return "GET";
    const StringBuffer& chosen = m_call.control.RedirectVerb;
    const bool isLeft = status == 302 && chosen.getSize() > 0 && StringBuffer(verb()).equalsIgnoreCase("POST");
    return isLeft ? chosen.getString() : nullptr;
}

bool HttpPasses::loadRedirectUrl(const StringBuffer& text, UrlObject& url) const {
    if (!text.beginsWithIgnoreCase("http://") && !text.beginsWithIgnoreCase("https://"))
        return failWith(m_call.log, "The redirect leads to a URL that isn't for HTTP. FinalRedirectUrl has it.");
    return url.loadUrlUtf8(text.getString(), m_call.log) ||
           failWith(m_call.log, m_kind == kFull ? "Invalid redirect URL." : "Redirect URL is invalid.");
}

HttpPasses::Next HttpPasses::followRedirect() {
    LogBase& log = m_call.log;
    HttpResult& result = m_call.result;
    const HttpControl& control = m_call.control;
    const int status = result.getStatusCode();
    StringBuffer current, location, next;
    getUrl(current);
    const bool hasUrl = result.getRedirectUrl(current, location, next, log);
    if (hasUrl) result.finalRedirectUrl = next;
    if (!control.FollowRedirects || StringBuffer(verb()).equalsIgnoreCase("HEAD")) return kDone;

    if (!hasUrl) {
        log.LogError(m_kind == kFull ? "Failed to get redirect location." : "Failed to get redirect URL.");
        return kRefused;
    }
    UrlObject url;
    if (!loadRedirectUrl(next, url)) return kRefused;
    const bool isS3Move = control.redirectRule != HttpControl::kOrdinaryRedirects && status == 307 &&
                          m_numRedirects == 0 && (url.m_isTls || !m_origin.tls);
    if (control.redirectRule == HttpControl::kS3UploadRedirects && !isS3Move) return kDone;
    const int mostRedirects = m_kind == kQuick ? 16 : 9;
    if (++m_numRedirects > mostRedirects) {
        StringBuffer message;
        message.append_d("Redirect count is greater than %d, no longer following redirects.", mostRedirects);
        log.LogError(message.getString());
        log.LogDataLong("redirectCount", m_numRedirects);
        return kFailed;
    }
    result.wasRedirected = true;
    if (!HttpConnectionRc::fireHttpRedirect(m_call.params.m_progressMonitor, current.getString(), location.getString(),
                                            next.getString())) {
        log.LogError("Redirect aborted by application callback.");
        return kRefused;
    }
    if (control.redirectGuard && !control.redirectGuard->mayFollowTo(next.getString(), log)) return kRefused;
    const char* const newVerb = verbAfter(status);
    enterHop(url, isS3Move);
    if (StringBuffer(newVerb).equalsIgnoreCase("GET")) m_call.control.hop.bodyless = true;
    if (moveTo(next, url, newVerb) && takeConnection(true)) return kAgain;
    log.LogError("Unable to get a new HTTP connection object for redirection.");
    return kFailed;
}

void HttpPasses::enterHop(const UrlObject& url, bool keepsSigning) {
    HttpControl& control = m_call.control;
    LogBase& log = m_call.log;
    const HttpOrigin former = m_origin;
    takeUpTunnel();
    m_origin = HttpOrigin(url);
    m_login = kNotAsked;
    m_sspi.forget();
    control.hop.away = !m_home.extendsTo(m_origin);
    control.hop.redirected = true;
    control.hop.keepsSigning = keepsSigning;
    control.hop.login = url.m_login;
    control.hop.password.setString(url.m_password);
    if (!control.hop.away) return;
    log.LogInfo("Redirecting to a different host...");
    log.LogDataSb("formerHost", former.host);
    log.LogDataSb("newHost", m_origin.host);
    if (!keepsSigning && control.requestHeaders.hasField("Authorization"))
        log.LogInfo("Removing Authorization header..");
    if (!control.AuthToken.isEmpty()) log.LogInfo("Clearing Auth Bearer Token..");
}
