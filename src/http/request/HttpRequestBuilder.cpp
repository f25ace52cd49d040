#include "http/request/HttpRequestBuilder.h"

#include <initializer_list>

#include "core/codings/_zvUrlEncode.h"
#include "core/progress/ProgressMonitor.h"
#include "core/text/CodePages.h"
#include "http/HttpControl.h"
#include "http/HttpText.h"
#include "http/request/_zvHttpRequest.h"
#include "http/ServiceHosts.h"
#include "net/options/_clsTcp.h"
#include "net/proxy/LoginChallenges.h"
#include "net/url/UrlObject.h"
#include "net/url/ZelvaneUrl.h"

namespace {

void appendPath(const char* path, StringBuffer& url) { url.append2(path && *path == '/' ? "" : "/", path); }

void appendBasicLine(const char* field, const char* login, const char* password, StringBuffer& header) {
    header.append2(field, ": ");
    appendBasicLogin(login, password, header);
    header.append("\r\n");
}

bool isForwarded(const _clsTcp& options, bool tls, const HttpControl& control, const LogBase& log) {
    return !control.connectTunnel && httpRouteOf(options, tls, log) == HttpRoute::kForwarded;
}

bool keepsOwnAuthorization(const HttpControl& control) { return !control.isAway() || control.hop.keepsSigning; }

// Of the settings that give one without a challenge; empty when none does.
bool makeAuthorizationValue(const HttpOutgoing& request, HttpControl& control, StringBuffer& value, LogBase& log) {
    const bool hasToken = !control.AuthToken.isEmpty(), hasSignature = !control.AuthSignature.isEmpty();
    const bool isQuick = !request.request;
    if (control.AuthMethod.equals("oauth1") && !(isQuick && (hasToken || hasSignature)))
        return HttpRequestBuilder::addOAuth1Header(control, request, value, log);
    if (hasSignature && !(isQuick && hasToken))
        return HttpRequestBuilder::addAuthSignatureHeader(control, request, value, log);
    return !hasToken || value.append2("Bearer ", control.AuthToken.getUtf8());
}

}  // namespace

HttpRoute httpRouteOf(const _clsTcp& options, bool tls, const LogBase& log) {
    if (options.get_SocksVersion() != 0 || !options.hasHttpProxy()) return HttpRoute::kDirect;
    const bool needsConnect = tls || !options.m_httpProxyForHttp || options.httpProxyAuthRequiresConnectTunnel() ||
                              log.hasOption("UseHttpProxyConnect");
    if (needsConnect && !options.m_httpProxyDirectTls) return HttpRoute::kTunnel;
    return options.m_httpProxyForHttp ? HttpRoute::kForwarded : HttpRoute::kDirect;
}

// ---- The start line and URLs ----

void HttpRequestBuilder::buildStartLineExtraForProxy(const HttpOrigin& origin, const HttpControl& control,
                                                     const _clsTcp& options, StringBuffer& prefix, const LogBase& log) {
    prefix.clear();
    if (isForwarded(options, origin.tls, control, log)) origin.appendUrl(prefix);
}

bool HttpRequestBuilder::genStartLine(const char* verb, const char* httpVersion, const HttpOrigin& origin,
                                      const char* path, const char* extraQuery, const HttpControl& control,
                                      const _clsTcp& options, StringBuffer& startLine, StringBuffer& requestTarget,
                                      LogBase& log) {
    LogContextExitor context(log, "genStartLine", log.m_verboseLogging);
    startLine.clear();
    if (!isHttpToken(verb)) return failWith(log, "The HTTP verb is no single word.");
    if (!checkHostName(origin.host, log)) return false;
    buildStartLineExtraForProxy(origin, control, options, requestTarget, log);
    if (!path || !*path) path = "/";
    if (requestTarget.getSize() > 0 && *path != '/') requestTarget.appendChar('/');
    const auto encode = [](const char* written, StringBuffer& encoded) {
        _zvUrlEncode::urlEncodeWritten(written, encoded);
        encodeBrackets(encoded);
    };
    StringBuffer encodedPath, query;
    encode(path, encodedPath);
    requestTarget.append(encodedPath);
    // Parameters may be secrets.
    StringBuffer shown;
    shown.append3(verb, " ", requestTarget.getString());
    encode(extraQuery, query);
    ZelvaneUrl::addToQuery(query.getString(), requestTarget);
    shown.append2(" HTTP/", httpVersion);
    log.LogDataUrl("startLine", shown.getString());
    return startLine.append3(verb, " ", requestTarget.getString()) && startLine.append3(" HTTP/", httpVersion, "\r\n");
}

void HttpRequestBuilder::buildFullUrl(const char* host, bool tls, int port, const char* path, StringBuffer& url) {
    url.clear();
    HttpOrigin(host, port, tls).appendUrl(url);
    appendPath(path, url);
}

void HttpRequestBuilder::composeUrl(const char* host, int port, bool tls, const char* path, StringBuffer& url) {
    url.clear();
    HttpOrigin(host, port, tls).appendUrl(url);
    if (tls && port == 443) url.append(":443");  // applications compare it in the event of a redirect
    appendPath(path, url);
}

// ---- Single lines ----

void HttpRequestBuilder::addHostHeader(HttpOutgoing& request, const char* ownValue, const HttpControl& control,
                                       StringBuffer& header) {
    request.hostValue.setString(keepsOwnAuthorization(control) ? ownValue : "");
    if (request.hostValue.getSize() == 0) request.origin.appendHostValue(request.hostValue);
    header.append3("Host: ", request.hostValue.getString(), "\r\n");
}

void HttpRequestBuilder::addBasicAuth2(HttpControl& control, const HttpOrigin& origin, const char* password,
                                       StringBuffer& header, LogBase& log, ProgressMonitor* monitor) {
    if (!control.AuthMethod.equals("basic") && !(control.AuthMethod.getSize() == 0 && origin.tls)) return;
    if (control.Login.isEmpty() && control.hop.login.getSize() == 0) return;
    XString login, secret;
    control.getLoginFor(origin, login, secret, log);
    if (login.isEmpty()) return;
    if (password) secret.setFromUtf8(password);
    if (secret.isEmpty()) log.LogInfo("Warning: password is empty.");
    if (monitor) monitor->progressInfo("HttpAuth", "Adding Basic Authentication Header");
    if (!log.hasOption("AnsiLogin")) return appendBasicLine("Authorization", login.getUtf8(), secret.getUtf8(), header);
    log.LogInfo("Using ANSI byte representation for login/password.");
    appendBasicLine("Authorization", login.getAnsi(), secret.getAnsi(), header);
}

void HttpRequestBuilder::addBasicProxyAuth(const _clsTcp& options, bool tls, const HttpControl& control,
                                           StringBuffer& header, LogBase& log, ProgressMonitor* monitor) {
    if (!isForwarded(options, tls, control, log) || options.m_httpProxyUsername.isEmpty() ||
        options.m_httpProxyPassword.isEmpty() || !options.m_httpProxyAuthMethod.equalsIgnoreCaseUsAscii("basic"))
        return;
    log.LogInfo("Adding Basic Proxy Authentication Header");
    log.LogDataX("proxyLogin", options.m_httpProxyUsername);
    if (monitor) monitor->progressInfo("HttpAuth", "Adding Proxy Authentication Header");
    appendBasicLine("Proxy-Authorization", options.m_httpProxyUsername.getUtf8(), options.m_httpProxyPassword.getUtf8(),
                    header);
}

// ---- Steps that quick and full requests share ----

bool HttpRequestBuilder::prepareFields(HttpOutgoing& request, const HttpControl& control, LogBase& log) {
    MimeHeader& fields = request.fields;
    for (int i = 0; i < fields.getNumFields(); ++i) {
        if (isHttpToken(fields.getMimeField(i)->getName())) continue;
        log.LogData("headerName", fields.getMimeField(i)->getName());
        return failWith(log, "The name of a header field has a character that HTTP doesn't allow.");
    }
    if (control.isAway()) return true;  // nothing is signed there
    const char* const host = request.origin.host.getString();
    if (ServiceHosts::isOf(ServiceHosts::kPayment, host)) {
        for (const char* name :
             {"x-amz-pay-date", "x-amz-pay-host", "x-amz-pay-region", "Accept-Encoding", "Content-Encoding"})
            fields.removeMimeField(name, true);
    } else if (ServiceHosts::isOf(ServiceHosts::kTwoFactor, host)) {
        fields.removeMimeField("Date", true);
    }
    if (control.AuthSignature.containsSubstringUtf8("\"date\"") && !fields.hasField("Date")) {
        log.LogInfo("Auto-adding Date header for HTTP Signature..");
        StringBuffer date;
        getHttpDate(date);
        fields.addMimeField("Date", date.getString(), false, log);
        request.addedDate = true;
    }
    return true;
}

bool HttpRequestBuilder::addAuthorization(const HttpOutgoing& request, HttpControl& control, StringBuffer& lines,
                                          LogBase& log, ProgressMonitor* monitor) {
    if (!control.isAway() && _zvHttpRequest::checkAddSpecialAuth(request, control, lines, log)) return true;
    StringBuffer value(request.answer);
    if (value.getSize() == 0) {
        if (keepsOwnAuthorization(control) && request.fields.hasField("Authorization")) return true;
        if (!control.isAway() && !makeAuthorizationValue(request, control, value, log)) return false;
    }
    if (value.getSize() > 0)
        return checkFieldValue("Authorization", value, log) &&
               lines.append3("Authorization: ", value.getString(), "\r\n");
    addBasicAuth2(control, request.origin, nullptr, lines, log, monitor);
    return true;
}

void HttpRequestBuilder::withholdFields(StringBuffer& fieldLines, const StringBuffer& ownLines,
                                        const HttpOutgoing& request, const HttpControl& control, const _clsTcp& options,
                                        LogBase& log) {
    const auto withhold = [&](const char* name, bool when) {
        if (when && request.fields.hasField(name)) removeHeaderLines(fieldLines, name);
    };
    withhold("Host", request.hostValue.getSize() > 0);
    withhold("Authorization", !keepsOwnAuthorization(control) || hasHeaderLine(ownLines, "Authorization"));
    withhold("Cookie", control.isAway());
    const bool reachesOrigin = !isForwarded(options, request.origin.tls, control, log);
    withhold("Proxy-Authorization", (reachesOrigin && (options.hasHttpProxy() || control.isAway())) ||
                                        hasHeaderLine(ownLines, "Proxy-Authorization"));
    withhold("Expect", control.hop.bodyless);
    if (control.hop.bodyless) removeHeaderLines(fieldLines, "Content-*");
}

// ---- Quick requests ----

bool HttpRequestBuilder::buildQuickRequest(const UrlObject& url, const char* verb, HttpControl& control,
                                           const _clsTcp& options, const char* savedAuthorization,
                                           const char* conditionLine, StringBuffer& header, LogBase& log,
                                           ProgressMonitor* monitor) {
    LogContextExitor context(log, "buildQuickRequest");
    const HttpOrigin origin(url);
    MimeHeader& fields = control.requestHeaders;
    HttpOutgoing request(verb, origin, fields);
    request.answer = savedAuthorization;
    if (!genStartLine(verb, "1.1", origin, url.m_path.getString(), url.m_query.getString(), control, options, header,
                      request.target, log) ||
        !prepareFields(request, control, log))
        return false;

    StringBuffer ownHost, cookies, ownLines(conditionLine), fieldLines, upperVerb(verb);
    if (fields.getMimeFieldUtf8("Host", ownHost) || control.AddHostHeader || control.isAway())
        addHostHeader(request, ownHost.getString(), control, header);
    addCookies(control, origin.host.getString(), origin.tls, url.m_path.getString(), fields, cookies, log, monitor);
    if (control.ResumePoint != 0) {
        ownLines.append("Range: bytes=");
        ownLines.appendInt64(control.ResumePoint);
        ownLines.append("-\r\n");
        StringBuffer version(control.resumed ? control.resumed->version.getString() : "");
        if (version.getSize() > 0 && !fields.hasField("If-Range") && checkFieldValue("If-Range", version, log))
            ownLines.append3("If-Range: ", version.getString(), "\r\n");
    }
    if (!addAuthorization(request, control, ownLines, log, monitor)) return false;
    addBasicProxyAuth(options, origin.tls, control, ownLines, log, monitor);

    upperVerb.toUpperCase();
    fields.m_allowFieldFolding = control.AllowHeaderFolding;
    fields.getHttpQuickRequestHdr(fieldLines, upperVerb.getString(), kUtf8, control.AllowGzip, control.contentTypeSet,
                                  control.isAway() ? nullptr : cookies.getString(), log);
    withholdFields(fieldLines, ownLines, request, control, options, log);
    if (control.ResumePoint != 0) removeHeaderLines(fieldLines, "Range");
    // An offset into the plain content means nothing in a packed one.
    if (control.ResumePoint != 0 && !fields.hasField("Accept-Encoding")) {
        removeHeaderLines(fieldLines, "Accept-Encoding");
        fieldLines.append("Accept-Encoding: identity\r\n");
    }
    return header.append3(fieldLines.getString(), control.isAway() ? cookies.getString() : nullptr,
                          ownLines.getString()) &&
           header.append("\r\n");
}

bool HttpRequestBuilder::buildRequestX(const XString& url, const char* verb, HttpControl& control,
                                       const _clsTcp& options, StringBuffer& header, LogBase& log,
                                       ProgressMonitor* monitor) {
    UrlObject parts;
    if (!parts.loadUrlUtf8(url.getUtf8(), log)) return false;
    control.takeLoginFromUrl(parts, log);
    control.connectTunnel = httpRouteOf(options, parts.m_isTls, log) == HttpRoute::kTunnel;
    return buildQuickRequest(parts, verb, control, options, nullptr, nullptr, header, log, monitor);
}

HttpOutgoing::~HttpOutgoing() {
    if (addedDate) fields.removeMimeField("Date", true);
}
