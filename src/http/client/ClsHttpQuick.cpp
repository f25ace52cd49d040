// Requests without a body, and the steps that all requests share.
#include <utility>

#include "core/base/MethodCall.h"
#include "core/codings/_zvUrlEncode.h"
#include "core/log/LogNull.h"
#include "core/progress/ProgressMonitorPtr.h"
#include "core/text/_zvUtf.h"
#include "core/text/CharsetNaming.h"
#include "core/text/CodePages.h"
#include "http/client/ClsHttp.h"
#include "http/client/ClsHttpResponse.h"
#include "http/client/Temporarily.h"
#include "http/connection/HttpConnectionRc.h"
#include "json/ClsJsonObject.h"
#include "net/url/ZelvaneUrl.h"
#include "objects/ClsBinData.h"
#include "objects/ClsStringBuilder.h"

// ---- Shared steps ----

void ClsHttp::autoFixUrl(XString& url) {
    if (url.beginsWithUtf8("https:\\\\", false) || url.beginsWithUtf8("http:\\\\", false))
        url.replaceFirstOccuranceUtf8(":\\\\", "://", false);
}

// A stranger could have the variables sent to himself.
void ClsHttp::prepareUrl(const XString& given, UrlRule rule, XString& url, LogBase& log) {
    url.copyFromX(given);
    url.trim2();
    // Logged before the variables are put in, so this line shows their names and not their values.
    log.LogDataUrl("url", url.getUtf8());
    if (rule == kFixSlashes) autoFixUrl(url);
    if (!m_control.awayFromHome) url.variableSubstitute(m_urlVars, kUrlVariableMode);
}

// Runs one exchange with the progress monitor and the socket parameters it needs. Both live only
// for this call, so the exchange must not keep a reference to them.
bool ClsHttp::callEngine(ProgressEvent* progress, LogBase& log, const std::function<bool(SocketParams&)>& exchange) {
    ProgressMonitorPtr monitor(progress, m_heartbeatMs, m_percentDoneScale, 0);
    SocketParams params(monitor.getPm());
    const bool ok = exchange(params);
    // Stored on success as well, or else the reason of an earlier failure would remain.
    m_connectFailReason = params.m_connectFailReason;
    if (ok) {
        monitor.consumeRemaining(log);
    } else {
        // A failed exchange can leave closed connections in the pool, where a later request would
        // come upon them.
        m_connPool.removeNonConnected();
    }
    return ok;
}

// The usual charset is for a text that is no UTF-8, and of which nobody says what it is in.
bool ClsHttp::decodeBody(const DataBuffer& body, const HttpResult& result, const char* usualCharset, XString& out,
                         LogBase& log) {
    out.clear();
    // The only way to a false result. After this the return says nothing about characters that
    // couldn't be converted.
    if (!result.isUnpacked(log)) return false;
    StringBuffer charset;
    result.responseHeader.getCharset(charset);
    const int named = charset.getSize() > 0 ? CharsetNaming::GetCodePage(charset) : 0;
    const bool isUtf8 = _zvUtf::isWellFormedUtf8(body.getData2(), body.getSize());
    // Bytes that form valid UTF-8 are taken as such if the header names UTF-8, an unknown charset
    // or none. If it names another known one, say windows-1252, the header wins and the next
    // branch converts.
    if (isUtf8 && (named <= 0 || named == kUtf8)) {
        out.appendFromEncodingDb(body, "utf-8");
    } else if (named > 0 || CharsetNaming::GetCodePage_p(usualCharset) == kUtf8) {
        // The conversion gets a copy to work on, because the caller still needs the original
        // bytes.
        DataBuffer copy(body);
        LogNull quiet;
        HttpConnectionRc::cvRespBodyToUf8_careful(copy, result, out, quiet);
    } else {
        out.appendFromEncodingDb(body, usualCharset);
    }
    return true;
}

void ClsHttp::keepBodyIfText(const DataBuffer& body) {
    // Above the limit nothing is kept unasked. That also covers DownloadHash, whose copy goes
    // beyond the limit exactly when it may be cut short.
    if (body.empty() || (!m_keepResponseBody && body.getSize() > kMostKeptUnasked)) return;
    StringBuffer type;
    m_lastResult.responseHeader.getHeaderFieldUtf8("Content-Type", type);
    LogNull quiet;
    // Outside 200 to 299 the type doesn't matter, since an error's body is mostly an explanation.
    // With a success only text, XML and JSON are kept, so an image isn't decoded as text.
    if (m_lastResult.getStatusCode() / 100 != 2 || type.containsSubstringNoCase("text") ||
        type.containsSubstringNoCase("xml") || type.containsSubstringNoCase("json"))
        decodeBody(body, m_lastResult, "utf-8", m_lastResponseBody, quiet);
}

// ---- Texts ----

bool ClsHttp::requestText(const char* verb, const XString& given, UrlRule rule, XString& out, ProgressEvent* progress) {
    XString url;
    prepareUrl(given, rule, url, m_log);
    m_control.percentDoneOnReceive = strcmp(verb, "PUT") != 0;
    ProgressMonitorPtr monitor(progress, m_heartbeatMs, m_percentDoneScale, 0);
    // An exact comparison will do, as the methods below pass their verbs in capitals.
    return strcmp(verb, "GET") == 0 ? quickGetRequestStr(verb, url, out, monitor.getPm(), m_log)
                                    : quickRequestStr(verb, url, out, monitor.getPm(), m_log);
}

bool ClsHttp::QuickGetStr(const XString& url, XString& out, ProgressEvent* progress) {
    MethodCall call(*this, "QuickGetStr");
    return call.ends(requestText("GET", url, kFixSlashes, out, progress));
}

bool ClsHttp::QuickGetSb(const XString& url, ClsStringBuilder& out, ProgressEvent* progress) {
    MethodCall call(*this, "QuickGetSb");
    return call.ends(requestText("GET", url, kAsWritten, out.m_str, progress));
}

bool ClsHttp::QuickPutStr(const XString& url, XString& out, ProgressEvent* progress) {
    MethodCall call(*this, "QuickPutStr");
    return call.ends(requestText("PUT", url, kAsWritten, out, progress));
}

bool ClsHttp::QuickDeleteStr(const XString& url, XString& out, ProgressEvent* progress) {
    MethodCall call(*this, "QuickDeleteStr");
    return call.ends(requestText("DELETE", url, kAsWritten, out, progress));
}

// ---- Bytes ----

bool ClsHttp::quickRequestDb(const char* verb, const XString& given, DataBuffer& out, ProgressEvent* progress,
                             LogBase& log) {
    addNtlmAuthWarningIfNeeded(log);
    LogContextExitor context(log, "quickRequestDb");
    if (!m_connPool.sessionLogFilename.isEmpty()) log.LogDataX("sessionLogFilename", m_connPool.sessionLogFilename);
    // Belongs before the exchange, which fills the result anew, and before keepBodyIfText, which
    // reads its status and type.
    clearLastResult();
    XString url;
    prepareUrl(given, kFixSlashes, url, log);
    m_control.percentDoneOnReceive = true;
    const bool ok = callEngine(progress, log, [&](SocketParams& params) {
        return HttpConnectionRc::a_quickReq(url.getUtf8(), m_connPool, verb, m_control, *this, out, m_lastResult,
                                            params, log);
    });
    // Also after a failed exchange, with whatever bytes had come. The return value speaks of the
    // exchange alone; the status is for the caller to check.
    keepBodyIfText(out);
    return ok;
}

bool ClsHttp::quickGet(const XString& url, DataBuffer& out, UrlSource source, ProgressEvent* progress, LogBase& log) {
    CritSecExitor lock(this);
    LogContextExitor context(log, "quickGet");
    // Holds for this one request, under the lock taken above, because the flag belongs to the
    // settings all requests share.
    const Temporarily<bool> away(m_control.awayFromHome, source == kStrangersUrl);
    return quickRequestDb("GET", url, out, progress, log) && checkLastStatus(log);
}

bool ClsHttp::QuickGet(const XString& url, DataBuffer& out, ProgressEvent* progress) {
    MethodCall call(*this, "QuickGet");
    return call.ends(quickGet(url, out, kOwnUrl, progress, m_log));
}

bool ClsHttp::QuickGetBd(const XString& url, ClsBinData& out, ProgressEvent* progress) {
    MethodCall call(*this, "QuickGetBd");
    return call.ends(quickRequestDb("GET", url, out.m_data, progress, m_log) && checkLastStatus(m_log));
}

// ---- Response objects ----

ClsHttpResponse* ClsHttp::makeResponse(DataBuffer& body, const char* host) const {
    ClsHttpResponse* const response = ClsHttpResponse::createNewCls();
    if (!response) return nullptr;
    response->GetResult().copyHttpResultFrom(m_lastResult);
    // Moves the bytes out of the caller's buffer, which must not be used for them afterwards. The
    // result is copied, since m_lastResult has to stay readable.
    response->GetResponseDb().takeData(body);
    response->put_Domain(XString(host));
    return response;
}

ClsHttpResponse* ClsHttp::quickRequestObj(const char* verb, const XString& given, ProgressEvent* progress,
                                          LogBase& log) {
    DataBuffer body;
    if (!quickRequestDb(verb, given, body, progress, log)) return nullptr;
    LogNull quiet;
    XString url;
    // quickRequestDb keeps its prepared URL to itself, so it is worked out again to find the
    // domain. The quiet log avoids a second "url" line.
    prepareUrl(given, kFixSlashes, url, quiet);
    ClsHttpResponse* const response = makeResponse(body, "");
    if (response) response->setDomainFromUrl(url.getUtf8(), quiet);
    return response;
}

ClsHttpResponse* ClsHttp::quickRequest(const char* verb, const XString& url, ProgressEvent* progress, LogBase& log) {
    CritSecExitor lock(this);
    LogContextExitor context(log, "quickRequest");
    log.LogData("httpVerb", verb);
    return quickRequestObj(verb, url, progress, log);
}

ClsHttpResponse* ClsHttp::QuickRequest(const XString& verb, const XString& url, ProgressEvent* progress) {
    MethodCall call(*this, "QuickRequest");
    m_log.LogDataX("verb", verb);
    return call.ends(quickRequestObj(verb.getUtf8(), url, progress, m_log));
}

ClsHttpResponse* ClsHttp::QuickGetObj(const XString& url, ProgressEvent* progress) {
    MethodCall call(*this, "QuickGetObj");
    return call.ends(quickRequestObj("GET", url, progress, m_log));
}

// Builds a query from the string, number and boolean members. {"a":"x y","b":5,"c":""} gives
// a=x%20y&b=5&c, where the empty value has no equals sign. Nulls, objects and arrays are passed
// over.
static void appendQuery(ClsJsonObject& params, StringBuffer& url) {
    constexpr int kString = 1, kNumber = 2, kBool = 5;
    StringBuffer query;
    const char* separator = "";
    for (int i = 0; i < params.get_Size(); ++i) {
        const int type = params.TypeAt(i);
        XString name, value;
        if ((type != kString && type != kNumber && type != kBool) || !params.NameAt(i, name) ||
            !params.StringAt(i, value))
            continue;
        // Gives an empty string the first time and "&" from then on. As it runs only for members
        // that are used, a skipped one leaves no stray "&".
        query.append(std::exchange(separator, "&"));
        _zvUrlEncode::urlEncodeName(name.getUtf8(), name.getSizeUtf8(), query);
        if (!value.isEmpty()) query.appendChar('=');
        _zvUrlEncode::urlEncodeRfc3986(value.getUtf8(), value.getSizeUtf8(), query);
    }
    // A blank at the end would otherwise land in the middle, between the URL and the query.
    url.trim2();
    ZelvaneUrl::addToQuery(query.getString(), url);
}

ClsHttpResponse* ClsHttp::QuickRequestParams(const XString& verb, const XString& url, ClsJsonObject& params,
                                             ProgressEvent* progress) {
    MethodCall call(*this, "QuickRequestParams");
    // A copy, because the query is written into it and the caller's URL must stay as it is.
    XString whole(url.getUtf8());
    if (params.get_Size() > 0) appendQuery(params, whole.getUtf8Sb_rw());
    m_log.LogDataUrl("urlWithEncodedParams", whole.getUtf8());
    return call.ends(quickRequestObj(verb.getUtf8(), whole, progress, m_log));
}

bool ClsHttp::RenderGet(const XString& given, XString& out) {
    MethodCall call(*this, "RenderGet");
    XString url;
    prepareUrl(given, kFixSlashes, url, m_log);
    // Makes the engine write the request into renderedRequest for this call; the flag is put back
    // on return.
    const Temporarily<bool> rendering(m_control.renderOnly, true);
    m_control.renderedRequest.clear();
    // A result of its own, so that rendering doesn't overwrite the last result of a real request.
    HttpResult result;
    DataBuffer body;
    const bool ok = callEngine(nullptr, m_log, [&](SocketParams& params) {
        return HttpConnectionRc::a_quickReq(url.getUtf8(), m_connPool, "GET", m_control, *this, body, result, params,
                                            m_log);
    });
    out.takeFromUtf8Sb(m_control.renderedRequest);
    return call.ends(ok);
}
