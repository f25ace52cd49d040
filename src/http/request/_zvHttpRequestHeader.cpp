/*
 * Turns a request and the settings of the current hop into the start line and header that are
 * sent. generateRequestHeader runs the steps, and an HttpOutgoing carries target, body kind,
 * length and content type from one to the next. The order matters: the Content-Type line settles
 * the boundary, planBody makes the parts with it and measures the body, and only then can the
 * length line and the authorization be written.
 */
#include <algorithm>

#include "core/progress/SocketParams.h"
#include "core/text/CodePages.h"
#include "http/HttpControl.h"
#include "http/HttpText.h"
#include "http/request/_zvHttpRequest.h"
#include "http/request/HttpRequestBuilder.h"
#include "mime/header/BoundaryGen.h"
#include "net/options/_clsTls.h"

// With this option the parameters go into the query even when the verb would have them in the
// body. It is searched as a substring, so it may stand among other options.
static bool paramsGoInPath(const LogBase& log) { return strstr(log.uncommonOptions(), "SendQueryParamsInPath"); }

// Of a multipart body that the application has made itself.
static void takeBoundary(const DataBuffer& body, StringBuffer& out) {
    constexpr unsigned int kLongest = 70;
    if (!body.beginsWith("--", 2)) return;
    // A body that starts with "--abc" and a line break gives abc. The two dashes were just found,
    // so the size less 2 can't wrap below zero.
    out.appendN(reinterpret_cast<const char*>(body.getData2()) + 2, std::min(body.getSize() - 2, kLongest));
    out.chopAt(static_cast<unsigned int>(strcspn(out.getString(), "\r\n")));
}

void _zvHttpRequest::genContentTypeHdrLine(bool authOnly, StringBuffer& line, StringBuffer& boundaryOut,
                                           LogBase& log) const {
    line.clear();
    boundaryOut.clear();
    const StringBuffer type(typeToSend());
    // Without a body the type is sent only if explicitContentType is set, and a handshake pass
    // counts as being without one. Otherwise both outputs stay empty.
    if (type.getSize() == 0 || !(explicitContentType || (!authOnly && hasMimeBody()))) return;
    line.append2("Content-Type: ", type.getString());
    // A boundary already in the type is taken over and nothing is added to the line. From
    // boundary="a b"; x=1 comes a b; without quotes the value ends at a semicolon, space or tab.
    if (const int at = isMultipart() ? type.indexOfNoCase("boundary=") : -1; at >= 0) {
        const char* value = type.getString() + at + strlen("boundary=");
        const bool isQuoted = *value == '"';
        value += isQuoted;
        boundaryOut.appendN(value, static_cast<unsigned int>(strcspn(value, isQuoted ? "\"" : "; \t")));
    } else if (isMultipart()) {
        // The boundary set on the request wins, then the one that a ready-made body uses, since
        // header and body must agree. Only without both is a new one generated.
        boundaryOut = boundary;
        if (boundaryOut.getSize() == 0 && hasOwnBody()) takeBoundary(reqData.altBody, boundaryOut);
        if (boundaryOut.getSize() == 0) BoundaryGen::generateBoundary(boundaryOut);
        const char* const quote = log.hasOption("BoundaryQuotes") ? "\"" : "";
        line.append2("; boundary=", quote);
        line.append2(boundaryOut.getString(), quote);
    } else {
        const int kind = getRqdType(authOnly);
        const bool isText = kind == kRqdAltBody && reqData.altBodyCharset.getSize() > 0;
        const char* const own = isText ? reqData.altBodyCharset.getString() : charset.getString();
        // For an encoded form charsetThatHolds may answer with another charset. The tests below
        // compare pointers, so they rely on getting the same pointer back when the wanted one
        // stays.
        const char* const used = kind == kRqdEncoded && !isPlainText() ? reqData.charsetThatHolds(own) : own;
        if (used != own) line.chopAtFirstChar(';');
        const bool isNamed = isText && contentType.containsSubstringNoCase("charset=");
        if (used != own || (sendCharset && *own && !isNamed)) line.append2("; charset=", used);
    }
    line.append("\r\n");
}

void _zvHttpRequest::genHeaderSb(const char* contentTypeLine, const char* contentLengthLine, const char* cookieLines,
                                 bool expect100, StringBuffer& out, LogBase& log) const {
    LogContextExitor context(log, "genHeaderSb", log.m_verboseLogging);
    mimeHeader.getMimeHeaderHttp3(out, kUtf8, cookieLines, contentTypeLine, contentLengthLine, expect100, log);
}

void _zvHttpRequest::genHeaderX(bool authOnly, XString& out, LogBase& log) const {
    StringBuffer line, partBoundary;
    genContentTypeHdrLine(authOnly, line, partBoundary, log);
    out.clear();
    genHeaderSb(line.getString(), nullptr, nullptr, false, out.getUtf8Sb_rw(), log);
}

bool _zvHttpRequest::checkTexts(LogBase& log) {
    return checkFieldValue("HttpVersion", httpVersion, log) && checkFieldValue("Host", m_host, log) &&
           checkFieldValue("Content-Type", contentType, log) && checkFieldValue("Boundary", boundary, log) &&
           checkFieldValue("Charset", charset, log);
}

void _zvHttpRequest::getQueryParams(StringBuffer& out, LogBase& log) {
    if (get_NumParams() == 0) return;
    // Parameters that make up the body stay out of the query. A POST with only a=1 gives no query,
    // while one with a body of its own has a=1 in the query.
    if (hasMimeBody() && !hasOwnBody() && !paramsGoInPath(log)) return;
    if (contentType.containsSubstringNoCase("namevalue")) {
        reqData.getNameValueData(out, charset.getString());
    } else {
        reqData.getEncodedData2(out, charset.getString());
    }
}

bool _zvHttpRequest::encodeItemsAsBody(const HttpOutgoing& request, LogBase& log) {
    reqData.encodedBody.clear();
    if (isPlainText()) {
        const DataBuffer& data = reqData.getHttpRequestItem(0)->data;
        // Unless the header names a charset, it goes as it is.
        if (!sendCharset) return reqData.encodedBody.append(data);
        // The stored value is UTF-8. It is converted so that the bytes are in the charset that the
        // header names; if that fails, no header is made.
        XString text;
        DataBuffer converted;
        StringBuffer usedCharset;
        return text.appendUtf8N(reinterpret_cast<const char*>(data.getData2()), data.getSize()) &&
               convertText(text, charset.getString(), converted, usedCharset, log) &&
               reqData.encodedBody.append(converted);
    }
    if (!paramsGoInPath(log)) {
        StringBuffer text;
        if (contentType.getSize() == 0 || contentType.containsSubstringNoCase("urlencoded")) {
            reqData.getEncodedData2(text, charset.getString());
            if (request.forOAuth1) encodeBrackets(reqData.encodedBody);
        } else {
            reqData.getNameValueData(text, charset.getString());
        }
    }
    return true;
}

bool _zvHttpRequest::planBody(const StringBuffer& partBoundary, HttpOutgoing& request, SocketParams& params,
                              LogBase& log) {
    request.rqdType = getRqdType(false);
    int64_t fileSize = 0;
    if (request.rqdType == kRqdFile && !reqData.measureBodyFile(fileSize, log)) return false;
    if (request.rqdType == kRqdEncoded && !encodeItemsAsBody(request, log)) return false;
    // The parts need the same boundary that genContentTypeHdrLine put in the header, or the server
    // couldn't split them.
    if ((request.rqdType == kRqdFormData || request.rqdType == kRqdMultipart) &&
        !reqData.genMultipartFormData(charset.getString(), partBoundary.getString(), nullptr, params, log))
        return false;
    // Comes last because a multipart body has to exist before it can be counted.
    request.contentLength = reqData.computeRequestDataSize(request.rqdType, log);
    return true;
}

static void makeLengthLine(const HttpOutgoing& request, StringBuffer& line) {
    line.append("Content-Length: ");
    line.appendInt64(request.contentLength);
    line.append("\r\n");
}

bool _zvHttpRequest::generateRequestHeader(bool authOnly, const char* host, int port, bool ssl,
                                           const char* authorizationValue, HttpControl& control, const _clsTls& tls,
                                           StringBuffer& startLine, StringBuffer& requestTarget, StringBuffer& header,
                                           int& rqdType, LogBase& log, SocketParams& params) {
    using Builder = HttpRequestBuilder;
    header.clear();
    // Stays so on every early return; the real kind is given out only at the end.
    rqdType = kRqdNone;
    const HttpOrigin origin(host, port, ssl);
    HttpOutgoing request(verb.getString(), origin, mimeHeader);
    request.request = this;
    request.answer = authorizationValue;
    request.forOAuth1 = control.AuthMethod.equals("oauth1");
    if (!checkTexts(log) || !Builder::prepareFields(request, control, log)) return false;

    StringBuffer query, typeLine, partBoundary, lengthLine, cookies, ownLines, fieldLines, ownHost(m_host);
    // A bodyless hop has neither parameters nor Content-Type nor body. On other hops a handshake
    // pass still gets its query and perhaps its type, but its body isn't planned.
    if (!control.hop.bodyless) {
        if (!checkItems(log)) return false;
        if (!control.hop.redirected) getQueryParams(query, log);
        genContentTypeHdrLine(authOnly, typeLine, partBoundary, log);
        if (!authOnly && !planBody(partBoundary, request, params, log)) return false;
    }
    if (!Builder::genStartLine(request.verb, get_HttpVersion(), origin, path.getString(), query.getString(), control,
                               tls, startLine, request.target, log))
        return false;
    // A handshake pass has the line for POST and PUT alone. Otherwise it is left out only for a
    // GET or HEAD without a body, so a DELETE that sends none still has it.
    if (authOnly ? verb.equalsIgnoreCase("POST") || verb.equalsIgnoreCase("PUT")
                 : !isGetOrHead() || request.rqdType != kRqdNone)
        makeLengthLine(request, lengthLine);
    if (typeLine.getSize() > 0) request.contentType.append(typeLine.findFirstChar(' '));
    request.contentType.trim2();

    // m_host wins over a Host header field. The line is written straight into the still empty
    // header, ahead of the other fields.
    if (ownHost.getSize() == 0) mimeHeader.getMimeFieldUtf8("Host", ownHost);
    Builder::addHostHeader(request, ownHost.getString(), control, header);
    Builder::addCookies(control, origin.host.getString(), ssl, originFormOf(request.target.getString()), mimeHeader,
                        cookies, log, params.m_progressMonitor);
    // An authorization may depend on the target and the content type, so both are in the request
    // by now.
    if (!Builder::addAuthorization(request, control, ownLines, log, params.m_progressMonitor)) return false;
    Builder::addBasicProxyAuth(tls, ssl, control, ownLines, log, params.m_progressMonitor);

    // When isAway answers true, the cookies are kept out of the lines that withholdFields is given
    // and are added after it.
    genHeaderSb(typeLine.getString(), lengthLine.getString(), control.isAway() ? nullptr : cookies.getString(), false,
                fieldLines, log);
    Builder::withholdFields(fieldLines, ownLines, request, control, tls, log);
    header.append3(fieldLines.getString(), control.isAway() ? cookies.getString() : nullptr, ownLines.getString());
    header.append("\r\n");
    if (log.m_verboseLogging) logMaskedHeader("finalRequestHdr", header, log);
    requestTarget = request.target;
    rqdType = request.rqdType;
    return !header.isIncomplete();
}
