// Making and sending the REST object's requests.
#include "core/progress/PercentPause.h"
#include "core/streams/OutputDataBuffer.h"
#include "core/text/CodePages.h"
#include "http/connection/HttpConnectionRc.h"
#include "http/EventCall.h"
#include "http/HttpText.h"
#include "http/Pieces.h"
#include "http/rest/ClsRest.h"
#include "http/rest/RestRequest.h"
#include "net/socket/ClsSocket.h"
#include "objects/ClsBinData.h"
#include "objects/ClsStringBuilder.h"

// What a sending member was given.
struct ClsRest::Outgoing {
    enum Kind { kNoBody, kText, kBytes, kStream, kForm, kMultipart };

    Outgoing(const XString& v, const XString& p, Kind k = kNoBody) : verb(v), path(p), kind(k) {}
    Outgoing(const XString& v, const XString& p, const XString& body) : verb(v), path(p), kind(kText), text(&body) {}
    Outgoing(const XString& v, const XString& p, const DataBuffer& body)
        : verb(v), path(p), kind(kBytes), bytes(&body) {}
    Outgoing(const XString& v, const XString& p, ClsStream& body) : verb(v), path(p), kind(kStream), stream(&body) {}

    const XString& verb;
    const XString& path;
    const Kind kind;
    const XString* text = nullptr;
    const DataBuffer* bytes = nullptr;
    ClsStream* stream = nullptr;
};

// ---- Making one ----

static bool composeForm(const _zvParamSet& params, RestRequest& request, LogBase& log) {
    request.isForm = true;
    if (!request.fields.hasHeaderMatchingUtf8("Content-Type", "application/x-www-form-urlencoded*", true))
        request.fields.replaceMimeFieldUtf8("Content-Type", "application/x-www-form-urlencoded", log);
    StringBuffer form;
    RestRequest::appendEncoded(params, form);
    return !form.isIncomplete() && request.body.append(form.getString(), form.getSize());
}

bool ClsRest::composeBody(const Outgoing& outgoing, RestRequest& request, LogBase& log) const {
    switch (outgoing.kind) {
        case Outgoing::kText:
            return request.body.appendText(*outgoing.text, request.fields, log);
        case Outgoing::kBytes:
            return request.body.lend(outgoing.bytes->getData2(), outgoing.bytes->getSize());
        case Outgoing::kStream:
            return request.body.appendStream(*outgoing.stream, log);
        case Outgoing::kForm:
            return composeForm(m_queryParams, request, log);
        case Outgoing::kMultipart:
            return m_parts.compose(request.fields, request.body, log);
        default:
            return true;
    }
}

static int countDotSegments(const StringBuffer& target) {
    StringBuffer path(target);
    path.chopAtFirstChar('?');
    path.replaceAllOccurances("%2e", ".");
    path.replaceAllOccurances("%2E", ".");
    int count = 0;
    for (const StringBuffer& segment : Pieces(path, '/')) {
        if (segment.equals(".") || segment.equals("..")) ++count;
    }
    return count;
}

bool ClsRest::compose(const Outgoing& outgoing, RestRequest& request, LogBase& log) const {
    request.verb.setString(outgoing.verb.getUtf8());
    if (!isHttpToken(request.verb.getString())) return failWith(log, "The HTTP verb is no single word.");
    StringBuffer target(outgoing.path.getUtf8());
    const int numOwnDots = countDotSegments(target);
    m_pathParams.substituteParams(target);
    if (countDotSegments(target) != numOwnDots)
        return failWith(log,
                        "A path parameter's value makes a \".\" or \"..\" in the path, which names another resource.");
    if (target.beginsWithIgnoreCase("http://") || target.beginsWithIgnoreCase("https://"))
        return failWith(log, "A request takes the path alone, as \"/items?id=7\": the server is the one of Connect.");
    request.setTarget(target.getString());
    if (outgoing.kind != Outgoing::kForm) RestRequest::appendEncoded(m_queryParams, request.query);
    encodeBrackets(request.path);
    encodeBrackets(request.query);
    log.LogDataSb("httpVerb", request.verb);
    log.LogDataUrl("path", request.path.getString());

    MimeHeader& fields = request.fields;
    if (!fields.cloneMimeHeader(m_fields) || !composeBody(outgoing, request, log)) return false;
    for (int i = 0; i < fields.getNumFields(); ++i) {
        MimeField& field = *fields.getMimeField(i);
        if (field.nameEquals("Host") || field.nameEquals("Authorization")) continue;
        field.m_allowEncoding = m_allowEncodedWords;
        field.m_allowFolding = m_allowFolding;
    }
    XString host;
    get_Host(host);
    fields.replaceMimeFieldUtf8("Host", host.getUtf8(), log);
    request.setFraming(!m_streamNonChunked, log);
    return !request.path.isIncomplete() && !request.query.isIncomplete();
}

// The socket object may have connected to an HTTP proxy that forwards requests.
bool ClsRest::addProxyLogin(StringBuffer& header, SocketParams& params, LogBase& log) {
    if (!m_lender || m_connection->route != HttpRoute::kForwarded) return true;
    CritSecExitor lock(m_lender.get());
    StringBuffer line;
    HttpRequestBuilder::addBasicProxyAuth(*m_lender, m_server.tls, m_control, line, log, params.m_progressMonitor);
    return header.append(line) && m_connection->addProxyAnswer(header, {m_control, *m_lender, m_result, params, log});
}

bool ClsRest::writeHeader(RestRequest& request, StringBuffer& header, SocketParams& params, LogBase& log) {
    StringBuffer lines;
    request.fields.emitSpecificMimeHeader("Host", lines, kUtf8, log);
    request.fields.removeMimeField("Host", true);
    request.fields.getMimeHeaderHttp2(lines, kUtf8, MimeHeader::kSkipNothing, log);
    m_result.setLastRequestHeader(lines.getString());
    m_startLine.clear();
    m_startLine.append2(request.verb.getString(), " ");
    if (m_connection->route == HttpRoute::kForwarded) m_server.appendUrl(m_startLine);
    request.appendTarget(m_startLine);
    m_startLine.append(" HTTP/1.1");
    m_url.clear();
    m_server.appendUrl(m_url);
    request.appendTarget(m_url);
    return !lines.isIncomplete() && header.append3(m_startLine.getString(), "\r\n", lines.getString()) &&
           addProxyLogin(header, params, log) && header.append("\r\n");
}

// ---- Sending it ----

// True also when the server has answered before it had all.
bool ClsRest::transmit(const StringBuffer& header, RestBody& body, SocketParams& params, LogBase& log) {
    constexpr int64_t kSmallBody = 16384;
    const auto timeoutMs = static_cast<unsigned int>(m_control.ReadTimeoutMs);
    if (!body.hasStream() && body.size() <= kSmallBody)
        return m_connection->sendRequestHeader(header, timeoutMs, params, *this, log, &body.bytes());
    if (!m_connection->sendRequestHeader(header, timeoutMs, params, *this, log)) return false;

    ProgressMonitor* const monitor = params.m_progressMonitor;
    const bool counts = monitor && !m_control.percentDoneOnReceive && body.size() > 0;
    if (counts) monitor->progressReset(body.size(), log);
    const PercentPause pause(counts ? nullptr : monitor);
    return m_connection->sendRequestBody(body, timeoutMs, params, *this, log) || m_connection->hasEarlyResponse(params);
}

bool ClsRest::send(const Outgoing& outgoing, SocketParams& params, LogBase& log) {
    dropUnreadResponse(params, log);
    m_result.clearHttpResult();
    m_debugRequest.clear();
    m_connection->lostBeforeResponse = false;
    // A server that takes an order and dies may have carried it out. One that has answered may have closed before it.
    m_mayRepeat =
        m_autoReconnect && (m_connection->hasAnswered() || !HttpConnectionRc::mayActTwice(outgoing.verb.getUtf8()));
    if (params.m_aborted) return false;
    if (m_server.isEmpty() && !m_debugMode) return failWith(log, "There is no connection. Call Connect first.");

    RestRequest request(m_server, m_control.ReadTimeoutMs);
    StringBuffer header;
    if (!compose(outgoing, request, log) || !m_auth.sign(request, params, log) ||
        !writeHeader(request, header, params, log))
        return false;
    if (m_debugMode) {
        OutputDataBuffer sink(&m_debugRequest);
        if (sink.writeSb(header, params, log) && request.body.writeBody(sink, params, log)) return true;
        m_debugRequest.clear();
        return false;
    }
    // Before a stream is touched, and again after it, since it may have kept the connection waiting.
    if (request.body.hasStream() && !(ensureConnection(params, log) && request.body.readAhead(params, log)))
        return false;
    m_hasSentStream = request.body.hasReadStream();
    if (m_hasSentStream) m_mayRepeat = false;
    if (!ensureConnection(params, log) || !transmit(header, request.body, params, log)) return false;
    m_isHead = request.verb.equalsIgnoreCase("HEAD");
    m_stage = Stage::kAwaitsHeader;
    return true;
}

// After a 407: whether the same request is worth another try.
bool ClsRest::answerProxy(SocketParams& params, LogBase& log) {
    if (!m_lender || m_connection->route != HttpRoute::kForwarded) return false;
    CritSecExitor lock(m_lender.get());
    if (m_lender->m_httpProxyUsername.isEmpty() ||
        !m_connection->learnProxyLogin({m_control, *m_lender, m_result, params, log}) || m_hasSentStream)
        return false;
    const bool needsTunnel = m_lender->httpProxyAuthRequiresConnectTunnel();
    if (needsTunnel) m_connection->quickCloseHttpConnection(params.m_progressMonitor, log);
    return m_autoReconnect || !(needsTunnel || m_result.announcesClose());
}

bool ClsRest::sendAndReadHeader(const Outgoing& outgoing, SocketParams& params, LogBase& log) {
    constexpr int kProxyLoginNeeded = 407;
    const auto exchange = [&] { return send(outgoing, params, log) && readResponseHeader(params, log) >= 0; };
    bool ok = exchange();
    if (!ok && m_mayRepeat && m_connection->lostBeforeResponse) {
        LogContextExitor context(log, "retryAfterLostConnection");
        HttpConnectionRc::warnOfRepeat(outgoing.verb.getUtf8(), log);
        ok = exchange();
    }
    if (!ok || m_result.getStatusCode() != kProxyLoginNeeded || !answerProxy(params, log)) return ok;
    LogContextExitor context(log, "answerProxy");
    if (exchange()) return true;
    {
        CritSecExitor lock(m_lender.get());
        if (!HttpConnectionRc::leaveTunnel({m_control, *m_lender, m_result, params, log})) return false;
    }
    return ensureConnection(params, log) && exchange();  // the route decides how the request is written
}

bool ClsRest::sendOnly(const char* methodName, const Outgoing& outgoing, ProgressEvent* event) {
    EventCall call(*this, methodName, event);
    return call.end(send(outgoing, call.params, call.log));
}

// The output may be the object that holds the request's body.
bool ClsRest::fullRequest(const char* methodName, const Outgoing& outgoing, XString* text, DataBuffer* bytes,
                          ProgressEvent* event) {
    EventCall call(*this, methodName, event);
    const bool ok =
        m_debugMode ? send(outgoing, call.params, call.log) : sendAndReadHeader(outgoing, call.params, call.log);
    if (text) {
        text->clear();
    } else {
        bytes->clear();
    }
    return call.end(ok && (m_debugMode || readFullResponse(text, bytes, call.params, call.log)));
}

// ---- The members ----

bool ClsRest::FullRequestNoBody(const XString& verb, const XString& path, XString& out, ProgressEvent* event) {
    return fullRequest("FullRequestNoBody", {verb, path}, &out, nullptr, event);
}

bool ClsRest::FullRequestNoBodyBd(const XString& verb, const XString& path, ClsBinData& out, ProgressEvent* event) {
    return fullRequest("FullRequestNoBodyBd", {verb, path}, nullptr, &out.m_data, event);
}

bool ClsRest::FullRequestNoBodySb(const XString& verb, const XString& path, ClsStringBuilder& out,
                                  ProgressEvent* event) {
    return fullRequest("FullRequestNoBodySb", {verb, path}, &out.m_str, nullptr, event);
}

bool ClsRest::FullRequestString(const XString& verb, const XString& path, const XString& text, XString& out,
                                ProgressEvent* event) {
    return fullRequest("FullRequestString", {verb, path, text}, &out, nullptr, event);
}

bool ClsRest::FullRequestSb(const XString& verb, const XString& path, const ClsStringBuilder& text,
                            ClsStringBuilder& out, ProgressEvent* event) {
    return fullRequest("FullRequestSb", {verb, path, text.m_str}, &out.m_str, nullptr, event);
}

bool ClsRest::FullRequestBinary(const XString& verb, const XString& path, const DataBuffer& data, XString& out,
                                ProgressEvent* event) {
    return fullRequest("FullRequestBinary", {verb, path, data}, &out, nullptr, event);
}

bool ClsRest::FullRequestBd(const XString& verb, const XString& path, const ClsBinData& data, ClsStringBuilder& out,
                            ProgressEvent* event) {
    return fullRequest("FullRequestBd", {verb, path, data.m_data}, &out.m_str, nullptr, event);
}

bool ClsRest::FullRequestStream(const XString& verb, const XString& path, ClsStream& stream, XString& out,
                                ProgressEvent* event) {
    return fullRequest("FullRequestStream", {verb, path, stream}, &out, nullptr, event);
}

bool ClsRest::FullRequestFormUrlEncoded(const XString& verb, const XString& path, XString& out, ProgressEvent* event) {
    return fullRequest("FullRequestFormUrlEncoded", {verb, path, Outgoing::kForm}, &out, nullptr, event);
}

bool ClsRest::FullRequestMultipart(const XString& verb, const XString& path, XString& out, ProgressEvent* event) {
    return fullRequest("FullRequestMultipart", {verb, path, Outgoing::kMultipart}, &out, nullptr, event);
}

bool ClsRest::SendReqNoBody(const XString& verb, const XString& path, ProgressEvent* event) {
    return sendOnly("SendReqNoBody", {verb, path}, event);
}

bool ClsRest::SendReqStringBody(const XString& verb, const XString& path, const XString& text, ProgressEvent* event) {
    return sendOnly("SendReqStringBody", {verb, path, text}, event);
}

bool ClsRest::SendReqSb(const XString& verb, const XString& path, const ClsStringBuilder& text, ProgressEvent* event) {
    return sendOnly("SendReqSb", {verb, path, text.m_str}, event);
}

bool ClsRest::SendReqBinaryBody(const XString& verb, const XString& path, const DataBuffer& data,
                                ProgressEvent* event) {
    return sendOnly("SendReqBinaryBody", {verb, path, data}, event);
}

bool ClsRest::SendReqBd(const XString& verb, const XString& path, const ClsBinData& data, ProgressEvent* event) {
    return sendOnly("SendReqBd", {verb, path, data.m_data}, event);
}

bool ClsRest::SendReqStreamBody(const XString& verb, const XString& path, ClsStream& stream, ProgressEvent* event) {
    return sendOnly("SendReqStreamBody", {verb, path, stream}, event);
}

bool ClsRest::SendReqFormUrlEncoded(const XString& verb, const XString& path, ProgressEvent* event) {
    return sendOnly("SendReqFormUrlEncoded", {verb, path, Outgoing::kForm}, event);
}

bool ClsRest::sendReqFormUrlEncoded(const XString& verb, const XString& path, SocketParams& params, LogBase& log) {
    CritSecExitor lock(this);
    return send({verb, path, Outgoing::kForm}, params, log);
}

bool ClsRest::SendReqMultipart(const XString& verb, const XString& path, ProgressEvent* event) {
    return sendOnly("SendReqMultipart", {verb, path, Outgoing::kMultipart}, event);
}

// ---- What was sent ----

void ClsRest::get_LastRequestStartLine(XString& out) const {
    CritSecExitor lock(this);
    out.setFromSbUtf8(m_startLine);
}

void ClsRest::get_LastRequestHeader(XString& out) const {
    out.clear();
    m_result.getLastRequestHeader(out.getUtf8Sb_rw());
}

bool ClsRest::GetLastDebugRequest(ClsBinData& out) {
    EventCall call(*this, "GetLastDebugRequest");
    out.m_data.clear();
    if (m_debugRequest.empty()) return call.end(failWith(call.log, "The last request wasn't made in DebugMode."));
    return call.end(out.m_data.append(m_debugRequest));
}
