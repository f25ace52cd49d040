#include "core/progress/PercentPause.h"
#include "core/time/ZelvaneSysTime.h"
#include "http/connection/HttpBodyTarget.h"
#include "http/connection/HttpConnectionRc.h"
#include "http/connection/HttpConnPool.h"
#include "http/HttpControl.h"
#include "http/HttpText.h"
#include "http/request/_zvHttpRequest.h"
#include "http/response/HttpResult.h"
#include "net/options/_clsTls.h"
#include "net/proxy/LoginChallenges.h"
#include "net/proxy/ProxyDigest.h"
#include "net/url/UrlObject.h"
#include "objects/files/ClsCache.h"

namespace {

void tellBegin(const char* verb, const char* what, ProgressMonitor* monitor) {
    if (!monitor) return;
    StringBuffer text;
    text.append3(verb, ",", what);
    monitor->progressInfo("HttpRequestBegin", text.getString());
}

bool isAborted(const HttpCall& call) {
    if (call.params.spAbortCheck(call.log)) call.params.m_aborted = true;
    if (call.params.m_aborted) call.log.LogData("cause", "Stopped by the application.");
    return call.params.m_aborted;
}

// The disk cache as one GET sees it.
class CacheVisit {
  public:
    CacheVisit(const char* url, bool isGet, DataBuffer* body, const HttpCall& call)
        : m_url(url), m_body(body), m_call(call) {
        HttpControl& control = call.control;
        m_applies = isGet && body && (control.cacheControl.FetchFromCache || control.cacheControl.UpdateCache) &&
                    !control.renderOnly && control.cache && control.cache->get_NumRoots() > 0 &&
                    control.ResumePoint == 0 && !control.requestHeaders.hasField("Range");
        m_found = m_applies && control.cacheControl.FetchFromCache &&
                  HttpConnectionRc::checkHttpCache(url, control, m_entry, call.log);
    }

    bool serveIfFresh() {
        if (!m_found || m_entry.expired) return false;
        if (ProgressMonitor* monitor = m_call.params.m_progressMonitor)
            monitor->progressInfo("HttpCacheHit", "Returning page from cache.");
        m_call.result.setLastRequestHeader(m_entry.header.getString());
        serve();
        return true;
    }

    void makeCondition(StringBuffer& line) {
        if (!m_found) return;
        StringBuffer value(m_entry.etag);
        const bool hasEtag = value.getSize() > 0;
        HttpResponseHeader stored;
        if (!hasEtag && stored.setRhFromCachedResponseHeader(m_entry.header.getString(), m_call.log))
            stored.getHeaderFieldUtf8("Last-Modified", value);
        m_asked = value.getSize() > 0 && checkFieldValue("ETag", value, m_call.log);
        if (m_asked) line.append3(hasEtag ? "If-None-Match: " : "If-Modified-Since: ", value.getString(), "\r\n");
    }

    // The key is the URL alone: what was for one user, or one session, isn't for the next.
    void takeResponse(bool wasAuthorized, bool savedCookies) {
        HttpControl& control = m_call.control;
        const int status = m_call.result.getStatusCode();
        if (m_asked && status == 304) return renew();
        if (m_applies && status == 200 && (!wasAuthorized || control.cacheControl.IgnoreNoCache) &&
            (!savedCookies || control.AllowCookieResponseCaching))
            HttpConnectionRc::updateNewCache(control, m_call.result, *m_body, m_url, m_call.log);
    }

  private:
    void serve() {
        m_call.result.responseHeader.setRhFromCachedResponseHeader(m_entry.header.getString(), m_call.log);
        m_call.result.wasCacheHit = true;
        m_body->takeData(m_entry.body);
    }

    void renew() {
        LogContextExitor context(m_call.log, "bodyFromCache");
        m_call.log.LogInfo("Updating cache entry with new expiration.");
        serve();
        ZelvaneSysTime expiry;
        HttpConnectionRc::calcExpireDateTime(m_call.control, m_call.result, expiry);
        m_call.control.cache->updateExpiration(XString(m_url), expiry, m_call.log);
        m_call.log.LogSystemTime("newExpiration", expiry);
    }

    const char* const m_url;
    DataBuffer* const m_body;
    const HttpCall& m_call;
    HttpCacheEntry m_entry;
    bool m_applies, m_found, m_asked = false;
};

}  // namespace

// ---- What both kinds share ----

// Others, such as 404, would pass for what the site says of the URL.
static bool tellsWhetherToRetry(int status) { return status == 403 || status == 407 || status == 429 || status >= 500; }

bool HttpConnectionRc::beginExchange(const HttpOrigin& to, const HttpCall& call) {
    if (!isValidConnection()) return HttpConnPool::logInvalidHttpConnection(100, call.log);
    if (openHttpConnection(call.control, call.options, to, call.params, call.log)) return !isAborted(call);
    // What a proxy that opens no tunnel says isn't the site's answer. At most its status stays.
    HttpResponseHeader& header = call.result.responseHeader;
    header.clearResponseHeader();
    StringBuffer refusal(call.params.m_httpProxyResponseHeader);
    if (refusal.getSize() == 0) return false;
    refusal.chopAtFirstChar('\r');
    refusal.chopAtFirstChar('\n');  // some proxies end lines by it alone
    refusal.append("\r\n");
    if (!header.setRhFromStr(refusal.getString(), call.log) || !tellsWhetherToRetry(header.getStatusCode()))
        header.clearResponseHeader();
    return false;
}

bool HttpConnectionRc::learnProxyLogin(const HttpCall& call) {
    XString& method = call.options.m_httpProxyAuthMethod;
    LoginChallenges offered;
    call.result.responseHeader.getProxyChallenges(offered);
    const StringBuffer* const digest = findProxyDigest(offered);
    const char* const best = digest ? "digest" : offered.firstOf("basic", "ntlm");
    const bool isFree = !*call.options.chosenHttpProxyLogin();
    if (!best || (!isFree && !method.equalsIgnoreCaseUsAscii(best))) return false;
    if (isFree) {
        method.setFromUtf8(best);
        call.control.learnedProxyMethod.setString(best);
        call.control.proxyOffersBasic = offered.has("basic");
    }
    numProxyAnswers = 0;
    proxyChallenge.setString(digest ? digest->getString() : "");
    return digest || isFree;
}

bool HttpConnectionRc::leaveTunnel(const HttpCall& call) {
    constexpr int kLoginNeeded = 407;
    XString& method = call.options.m_httpProxyAuthMethod;
    if (!call.control.proxyOffersBasic || !call.control.learnedProxyMethod.equals("ntlm") || !method.equalsUtf8("ntlm"))
        return false;
    HttpResponseHeader refusal;
    refusal.setRhFromStr(call.params.m_httpProxyResponseHeader.getString(), call.log);
    const int status = refusal.getStatusCode();
    return status / 100 == 4 && status != kLoginNeeded && method.setFromUtf8("basic");
}

bool HttpConnectionRc::addProxyAnswer(StringBuffer& header, const HttpCall& call) {
    if (proxyChallenge.getSize() == 0 || hasHeaderLine(header, "Proxy-Authorization")) return true;
    StringBuffer verb, target, value, line;
    getStartLine(header, verb, target);
    if (!answerProxyDigest(call.options, proxyChallenge, verb.getString(), target.getString(), ++numProxyAnswers, value,
                           call.log))
        return false;
    line.append3("\r\nProxy-Authorization: ", value.getString(), "\r\n");
    return header.replaceFirstOccurance("\r\n", line.getString(), false);
}

bool HttpConnectionRc::sendHeaderOfExchange(const StringBuffer& header, const DataBuffer* smallBody,
                                            const HttpCall& call) {
    ProgressMonitor* const monitor = call.params.m_progressMonitor;
    if (call.log.m_verboseLogging) logMaskedHeader("requestHeader", header, call.log);
    if (monitor) monitor->progressInfo("RequestHeader", header.getString());
    socket.beginPerformanceChunk(false, call.log);
    fireHttpBeginSend(monitor);
    if (sendRequestHeader(header, call.control.ReadTimeoutMs, call.params, call.options, call.log, smallBody))
        return true;
    fireHttpEndSend(false, monitor);
    return false;
}

bool HttpConnectionRc::receiveBody(HttpBodyTarget& target, const HttpCall& call) {
    _zvOutput* const sink = target.open(call.result, call.control, call.log);
    const bool whole = sink && readResponseBody(call.control, call.result, *sink, false, call.params, call.log);
    return (sink && target.close(whole, call.params, call.log) && whole) ||
           failWith(call.log, "Failed to read response body.");
}

// The page of a redirect that is followed, unless the connection goes on behind it.
static bool canLeaveUnread(const HttpCall& call) {
    return call.control.FollowRedirects && call.control.redirectRule == HttpControl::kOrdinaryRedirects &&
           call.result.isRedirect() && call.result.announcesClose() &&
           call.result.responseHeader.hasHeaderField("Location");
}

// The header may be in the result already.
bool HttpConnectionRc::receiveResponse(bool isHead, HttpBodyTarget& target, const HttpCall& call) {
    ProgressMonitor* const monitor = call.params.m_progressMonitor;
    HttpResult& result = call.result;
    bool ok = true;
    if (result.getStatusCode() == 0 || result.isInterim()) {
        if (m_isOpen) {
            socket.endPerformanceChunk(false, monitor, call.log);
            fireHttpEndSend(true, monitor);
        }
        if (monitor) monitor->progressInfo("HttpInfo", "Begin reading response");
        fireHttpBeginReceive(monitor);
        socket.beginPerformanceChunk(true, call.log);
        ok = !isAborted(call) && readFinalResponseHeader(call);
    }
    ok = ok && (result.getStatusCode() >= 300 || checkRequiredContentType(call.control, result, monitor, call.log)) &&
         (isHead || canLeaveUnread(call) || receiveBody(target, call));
    socket.endPerformanceChunk(true, monitor, call.log);
    fireHttpEndReceive(ok, monitor);
    if (ok) {
        checkCloseConnection(false, result, monitor, call.log);
    } else {
        quickCloseHttpConnection(monitor, call.log, Farewell::kNone);
    }
    return ok;
}

// ---- Without a body ----

static void logHintsFor401(LogBase& log) {
    log.LogInfo(
        "Hint: If using an access token and it previously succeeded, it may be that the token expired and needs to "
        "be refreshed.");
    log.LogInfo(
        "Hint: In this case, your application can check for a 401 response and try to auto-recover by refreshing "
        "the access token (no user interaction required), and then re-try the request.");
}

bool HttpConnectionRc::quickHttpRequest(const UrlObject& url, const char* verb, HttpBodyTarget& target,
                                        const HttpCall& call) {
    LogBase& log = call.log;
    HttpControl& control = call.control;
    LogContextExitor context(log, "quickHttpRequest");
    call.params.initFlags();
    call.result.clearHttpResult();
    control.renderedRequest.clear();
    const StringBuffer verbText(verb);
    const bool isGet = verbText.equalsIgnoreCase("GET"), isHead = verbText.equalsIgnoreCase("HEAD");
    if (isGet || isHead) verb = isGet ? "GET" : "HEAD";
    log.LogData("httpVerb", verb);
    log.LogDataUrl("url", url.m_url.getString());
    tellBegin(verb, url.m_url.getString(), call.params.m_progressMonitor);
    if (int64_t{url.m_url.getSize()} > control.MaxUrlLen) {
        log.LogError("URL is longer than the maximum allowed length.");
        log.LogDataLong("maxUrlLen", control.MaxUrlLen);
        return false;
    }
    CacheVisit cache(url.m_url.getString(), isGet, target.memory(), call);
    if (cache.serveIfFresh()) return true;

    StringBuffer condition, header;
    cache.makeCondition(condition);
    control.connectTunnel = httpRouteOf(call.options, url.m_isTls, log) == HttpRoute::kTunnel;
    if (!HttpRequestBuilder::buildQuickRequest(url, verb, control, call.options, authValue.getString(),
                                               condition.getString(), header, log, call.params.m_progressMonitor))
        return failWith(log, "Failed to build request header.");
    if (!addProxyAnswer(header, call)) return false;
    header.shorten(2);
    call.result.setLastRequestHeader(header.getString());
    header.append("\r\n");
    if (control.renderOnly) return control.renderedRequest.setString(header);

    if (!beginExchange(HttpOrigin(url), call) || !sendHeaderOfExchange(header, nullptr, call) ||
        !receiveResponse(isHead, target, call))
        return false;
    if (call.result.getStatusCode() == 401) logHintsFor401(log);
    cache.takeResponse(!authOwner.empty() || hasHeaderLine(header, "Authorization"), m_savedCookies);
    return true;
}

// ---- With one ----

// True also when the server has answered before it had all.
bool HttpConnectionRc::sendFullRequest(const StringBuffer& header, int rqdType, HttpRequestData& data,
                                       const HttpCall& call) {
    constexpr int64_t kSmallBody = 16384;
    ProgressMonitor* const monitor = call.params.m_progressMonitor;
    const int64_t size = data.computeRequestDataSize(rqdType, call.log);
    if (monitor) {
        monitor->progressInfoInt64("StartSendingRequest", header.getSize() + size);
        if (!call.control.percentDoneOnReceive) monitor->progressReset(header.getSize() + size + 512, call.log);
    }
    const bool expects = size > 0 && header.containsSubstringNoCase("\nExpect: 100-continue");
    if (!expects && size <= kSmallBody && !data.watcher) {
        DataBuffer body;
        return data.genRequestBody(rqdType, body, call.params, call.log) && sendHeaderOfExchange(header, &body, call);
    }
    if (!sendHeaderOfExchange(header, nullptr, call) || (expects && !awaitContinue(call))) return false;
    if (call.result.getStatusCode() != 0 && !call.result.isInterim()) {
        m_mustClose = true;
        return true;
    }
    if (expects) fireHttpBeginSend(monitor);

    const PercentPause pause(call.control.percentDoneOnReceive ? monitor : nullptr);
    if (sendRequestBody(rqdType, data, call.control.ReadTimeoutMs, call.params, call.options, call.log)) return true;
    call.log.LogError("sendRequestBody failed.");
    call.log.LogDataUint32("numBytesReceivedWhileSending", numUnread());
    fireHttpEndSend(false, monitor);
    return hasEarlyResponse(call.params);
}

bool HttpConnectionRc::fullHttpRequest(const HttpOrigin& to, _zvHttpRequest& request, bool authOnly,
                                       HttpBodyTarget& target, const HttpCall& call) {
    LogBase& log = call.log;
    LogContextExitor context(log, "fullHttpRequest");
    call.params.initFlags();
    call.result.clearHttpResult();
    if (to.isEmpty()) return failWith(log, "No domain");
    log.LogDataSb("domain", to.host);
    log.LogDataLong("port", to.port);
    log.LogDataBool("ssl", to.tls);

    StringBuffer header, requestTarget, fields;
    int rqdType = kRqdNone;
    call.control.connectTunnel = httpRouteOf(call.options, to.tls, log) == HttpRoute::kTunnel;
    if (!request.generateRequestHeader(authOnly, to.host.getString(), to.port, to.tls, authValue.getString(),
                                       call.control, call.options, header, requestTarget, fields, rqdType, log,
                                       call.params))
        return failWith(log, "Failed to build request header.");
    header.append(fields);
    if (!addProxyAnswer(header, call)) return false;
    call.result.setLastRequestHeader(header.getString());
    if (!beginExchange(to, call)) return false;
    tellBegin(request.verb.getString(), requestTarget.getString(), call.params.m_progressMonitor);
    return sendFullRequest(header, rqdType, request.reqData, call) &&
           receiveResponse(request.isHeadRequest(), target, call);
}
