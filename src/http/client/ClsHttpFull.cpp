// Requests that are built as a whole, most of them with a body.
#include <algorithm>

#include "core/base/MethodCall.h"
#include "core/files/FileSys.h"
#include "core/log/LogNull.h"
#include "core/platform/Psdk.h"
#include "core/text/_zvCharset.h"
#include "core/text/CharsetNaming.h"
#include "core/text/CodePages.h"
#include "http/client/ClsHttp.h"
#include "http/client/ClsHttpRequest.h"
#include "http/client/ClsHttpResponse.h"
#include "http/client/Temporarily.h"
#include "http/connection/HttpConnectionRc.h"
#include "http/HttpText.h"
#include "json/ClsJsonObject.h"
#include "net/url/UrlObject.h"
#include "objects/ClsBinData.h"
#include "objects/ClsStringBuilder.h"

namespace {

// Verbs can come from the application as it typed them, so "put" has to count as "PUT".
bool isVerb(const char* verb, const char* name) { return StringBuffer(verb).equalsIgnoreCase(name); }

// An empty text succeeds with an empty body. A text that isn't empty but converts to nothing is a
// failure, or else a request without its content would go out. The optional sentence is one more
// line in the log for callers that want it.
bool convertBody(const XString& text, const XString& charset, DataBuffer& out, LogBase& log,
                 const char* sentence = nullptr) {
    if (text.isEmpty() || (text.getConverted(charset.getUtf8(), out) && !out.empty())) return true;
    log.LogError("The charset lacks a character of the text.");
    if (sentence) log.LogError(sentence);
    log.LogDataX("charset", charset);
    return false;
}

void getDeclaredEncoding(const XString& xml, XString& out) {
    // UTF-8 is what XML means when it declares no encoding.
    if (!DataBuffer::getXmlCharset2(xml.getUtf8(), out.getUtf8Sb_rw()) || out.isEmpty()) out.setFromUtf8("utf-8");
}

// A receiver believes the declaration inside the XML, unless the header names the charset. ASCII needs that only where
// UTF-16 is declared: some servers take no other type than "application/xml".
void nameOtherCharset(const XString& xml, const XString& charset, const DataBuffer& body, StringBuffer& contentType) {
    XString declared;
    getDeclaredEncoding(xml, declared);
    _zvCharset used, expected;
    // Seven-bit bytes alone prove nothing: "<a" in UTF-16 is 3C 00 61 00, all below 80 hex. Only
    // if the bytes also equal the UTF-8 form is the body plain ASCII.
    const bool isAscii = body.is7bit(0) && body.equals2(xml.getUtf8(), xml.getSizeUtf8());
    // With "utf-8" declared, iso-8859-1 used and an accented letter in the text, the code pages
    // differ and the charset is added to the type. The same text in plain ASCII reads alike in
    // both, so the type stays bare. A name unknown on either side leaves it bare as well.
    if (used.setByName(charset.getUtf8()) && expected.setByName(declared.getUtf8()) &&
        used.getCodePage() != expected.getCodePage() && (!isAscii || isWideCodePage(expected.getCodePage())))
        contentType.append2("; charset=", CharsetNaming::nameOf(used.getCodePage()));
}

}  // namespace

// ---- Shared steps ----

bool ClsHttp::loadUrl(const XString& given, UrlRule rule, UrlObject& out, LogBase& log) {
    // Comes before the URL is examined, so that after a bad URL the application doesn't read the
    // result of an earlier request.
    clearLastResult();
    XString url;
    prepareUrl(given, rule, url, log);
    return out.loadUrlUtf8(url.getUtf8(), log) && checkScheme(out, log);
}

bool ClsHttp::fullRequest(const HttpOrigin& to, _zvHttpRequest& request, DataBuffer& body, ProgressEvent* progress,
                          LogBase& log) {
    // True means that a complete response came, whatever its status; callers that care about the
    // status ask checkLastStatus afterwards. The request must have been built and its header
    // finalized before, except where it is the application's own object.
    LogContextExitor context(log, "fullRequest");
    if (!checkObjectValidity()) return false;
    addNtlmAuthWarningIfNeeded(log);
    clearLastResult();
    m_lastResult.setLastRequestHeader("");
    body.clear();
    // The request can be an application's object that has been sent before. A Digest answer is
    // computed for one challenge, so an old one must not go along.
    request.checkRemoveDigestAuthHeader();
    request.mimeHeader.m_allowFieldFolding = m_control.AllowHeaderFolding;
    if (log.m_verboseLogging) {
        request.logRequest(log);
        m_control.logControlInfo(log);
    }
    const bool ok = callEngine(progress, log, [&](SocketParams& params) {
        if (HttpConnectionRc::a_synchronousRequest(m_connPool, m_control, *this, to.host.getString(), to.port, to.tls,
                                                   request, m_lastResult, body, params, log))
            return true;
        // A challenge that can't be answered, for instance, is a response all the same.
        if (m_lastResult.complete) log.LogDataLong("responseStatusCode", m_lastResult.getStatusCode());
        // Returning true here makes callEngine treat the exchange as finished: progress runs to
        // its end, and the pool isn't searched for dead connections.
        return m_lastResult.complete;
    });
    // Done after success and failure alike, and only once the exchange is over, since sending
    // needs the files.
    request.reqData.forgetFiles();
    log.LogDataLong("success", ok);
    return ok;
}

ClsHttpResponse* ClsHttp::fullRequestC(const HttpOrigin& to, _zvHttpRequest& request, ProgressEvent* progress,
                                       LogBase& log) {
    DataBuffer body;
    // makeResponse takes the bytes out of the local buffer, so they aren't copied. Null means that
    // no complete response came, not that the status was bad.
    return fullRequest(to, request, body, progress, log) ? makeResponse(body, to.host.getString()) : nullptr;
}

// Builds, completes and sends a request for a URL that loadUrl has accepted. The three steps
// depend on each other: the header can only be finalized for a request that is built, and must be
// before it is sent. The body has to live until this returns.
bool ClsHttp::sendBody(const char* verb, const UrlObject& url, const Body& body, DataBuffer& out,
                       ProgressEvent* progress, LogBase& log) {
    LogContextExitor context(log, "binaryRequest");
    const HttpOrigin origin(url);
    _zvHttpRequest request;
    // PFile gives a path and no bytes; the callers with a body in memory give bytes and no path.
    if (!request.buildBinaryRequest(verb, url, body.path, body.bytes, body.contentType, body.options, log))
        return false;
    finalizeRequestHeader(request, origin, log);
    return fullRequest(origin, request, out, progress, log);
}

bool ClsHttp::binaryRequest(const char* verb, const XString& given, const Body& body, HttpResult& result,
                            DataBuffer& out, UrlSource source, ProgressEvent* progress, LogBase& log) {
    // The lock comes first because the next two lines change settings that every request of this
    // object reads. Being declared later, they are put back before the lock is released.
    CritSecExitor lock(this);
    // With a stranger's URL, prepareUrl leaves the URL variables alone.
    const Temporarily<bool> away(m_control.awayFromHome, source == kStrangersUrl);
    // A response file set by the application would otherwise take the body that this caller
    // expects in its buffer.
    const Temporarily<StringBuffer> intoMemory(m_control.StreamResponseBodyPath, StringBuffer());
    out.clear();
    UrlObject url;
    const bool ok =
        loadUrl(given, kAsWritten, url, log) && sendBody(verb, url, body, out, progress, log) && checkLastStatus(log);
    // Copied on failure too, so the caller can see, say, a 404 behind the false.
    result.copyHttpResultFrom(m_lastResult);
    return ok || failWith(log, "Failed.");
}

// Posts once with other credentials than the object's own. Login, password, origin and method are
// swapped under the lock and are back in place when it is released, so a new way out of this
// method must restore the login and password as well.
bool ClsHttp::postAs(const XString& login, const XString& password, const XString& url, const Body& body,
                     DataBuffer& out, ProgressEvent* progress, LogBase& log) {
    CritSecExitor lock(this);
    XBurnAfterUsing ownLogin, ownPassword;
    // These have to be read before put_Login and put_Password below overwrite them.
    get_Login(ownLogin);
    get_Password(ownPassword);
    const Temporarily<HttpOrigin> anyOrigin(m_control.loginOrigin, HttpOrigin());
    // A method the application has chosen stays; only an empty one becomes "basic" for this call.
    const Temporarily<StringBuffer> basic(
        m_control.AuthMethod, m_control.AuthMethod.getSize() > 0 ? m_control.AuthMethod : StringBuffer("basic"));
    put_Login(login);
    put_Password(password);
    HttpResult result;
    const bool ok = binaryRequest("POST", url, body, result, out, kOwnUrl, progress, log);
    // The own login goes back while the temporary origin is still in place. The former origin
    // returns when the method ends, after the setters, so nothing they do to it lasts.
    put_Login(ownLogin);
    put_Password(ownPassword);
    return ok;
}

// ---- With a text as the result ----

bool ClsHttp::fullRequestText(const char* verb, const XString& given, UrlRule rule, const TextBody& text, XString& out,
                              ProgressEvent* progress) {
    // Emptied first, so that no failure leaves the caller with the text of an earlier call.
    out.clear();
    UrlObject url;
    _zvHttpRequest request;
    if (!loadUrl(given, rule, url, m_log) ||
        !request.buildTextRequest(verb, url, text.text, text.charset.getUtf8(), text.contentType, text.options, m_log))
        return false;
    const HttpOrigin origin(url);
    finalizeRequestHeader(request, origin, m_log);
    // Decides which half of the exchange the percentage follows. A PUT, or a body above
    // kSmallBody, spends its time on sending; after a small POST the response is what takes long.
    m_control.percentDoneOnReceive = !isVerb(verb, "PUT") && text.text.getSizeUtf8() <= kSmallBody;
    DataBuffer body;
    // The body is decoded only if the status passes, so after an error the output stays empty,
    // unlike in binaryRequestX. "ansi" counts only for a body that isn't UTF-8 and whose header
    // names no known charset.
    return fullRequest(origin, request, body, progress, m_log) && checkLastStatus(m_log) &&
           decodeBody(body, m_lastResult, "ansi", out, m_log);
}

bool ClsHttp::PutText(const XString& url, const XString& text, const XString& charset, const XString& contentType,
                      bool md5, bool gzip, XString& out, ProgressEvent* progress) {
    MethodCall call(*this, "PutText");
    m_log.LogDataX("charset", charset);
    m_log.LogDataX("contentType", contentType);
    m_log.LogDataLong("bMd5", md5);
    m_log.LogDataLong("bGzip", gzip);
    return call.ends(
        fullRequestText("PUT", url, kAsWritten, {text, charset, contentType.getUtf8(), {md5, gzip}}, out, progress));
}

bool ClsHttp::xmlRpc(const char* methodName, const char* verb, const XString& url, const XString& xml, XString& out,
                     ProgressEvent* progress) {
    MethodCall call(*this, methodName);
    XString charset;
    // The text is sent in the encoding that its own declaration names, so the two agree. No caller
    // has to pass a charset.
    getDeclaredEncoding(xml, charset);
    return call.ends(fullRequestText(verb, url, kFixSlashes, {xml, charset, "text/xml"}, out, progress));
}

bool ClsHttp::XmlRpc(const XString& url, const XString& xml, XString& out, ProgressEvent* progress) {
    return xmlRpc("XmlRpcPost", "POST", url, xml, out, progress);
}

bool ClsHttp::XmlRpcPut(const XString& url, const XString& xml, XString& out, ProgressEvent* progress) {
    return xmlRpc("XmlRpcPut", "PUT", url, xml, out, progress);
}

bool ClsHttp::binaryRequestX(const char* verb, const XString& given, UrlRule rule, const Body& body, XString& out,
                             ProgressEvent* progress) {
    LogContextExitor context(m_log, "binaryRequestX");
    m_control.percentDoneOnReceive = !isVerb(verb, "PUT") && body.bytes.getSize() <= kSmallBody;
    UrlObject url;
    DataBuffer received;
    const bool ok = loadUrl(given, rule, url, m_log) && sendBody(verb, url, body, received, progress, m_log) &&
                    checkLastStatus(m_log);
    // Decoded whatever came of the request, so the caller gets the text of an error page along
    // with the false. If no request went out, the buffer is empty and so is the text.
    const bool isText = decodeBody(received, m_lastResult, "ansi", out, m_log);
    // Here the limit applies to the decoded text in UTF-8, not to the bytes received.
    if (m_keepResponseBody || out.getSizeUtf8() <= kMostKeptUnasked) m_lastResponseBody.copyFromX(out);
    return ok && isText;
}

bool ClsHttp::PostBinary(const XString& url, const DataBuffer& body, const XString& contentType, bool md5, bool gzip,
                         XString& out, ProgressEvent* progress) {
    MethodCall call(*this, "PostBinary");
    return call.ends(
        binaryRequestX("POST", url, kFixSlashes, {body, contentType.getUtf8(), {md5, gzip}}, out, progress));
}

bool ClsHttp::PutBinary(const XString& url, const DataBuffer& body, const XString& contentType, bool md5, bool gzip,
                        XString& out, ProgressEvent* progress) {
    MethodCall call(*this, "PutBinary");
    // A PUT takes the URL as written, while PostBinary has backslashes after the scheme repaired.
    return call.ends(binaryRequestX("PUT", url, kAsWritten, {body, contentType.getUtf8(), {md5, gzip}}, out, progress));
}

// ---- Any verb with a body. From status 400 on, the log says "Failed." although there is a response. ----

ClsHttpResponse* ClsHttp::requestWithBody(const XString& verb, const XString& given, const Body& body, int64_t size,
                                          ProgressEvent* progress) {
    m_log.LogDataX("verb", verb);
    m_log.LogData("contentType", body.contentType);
    m_log.LogDataLong("send_md5", body.options.addMd5);
    m_log.LogDataLong("useGzip", body.options.gzipBody);
    // The size is a parameter of its own because a body from a file has no bytes here to measure.
    m_control.percentDoneOnReceive = !isVerb(verb.getUtf8(), "PUT") && size <= kSmallBody;
    UrlObject url;
    DataBuffer received;
    const bool answered =
        loadUrl(given, kFixSlashes, url, m_log) && sendBody(verb.getUtf8(), url, body, received, progress, m_log);
    // A response object is made for any status. With a 404 the caller gets the object, and only
    // the log tells of a failure.
    ClsHttpResponse* const response = answered ? makeResponse(received, url.m_host.getString()) : nullptr;
    logSuccessFailure(response && checkLastStatus(m_log));
    return response;
}

ClsHttpResponse* ClsHttp::requestWithText(const XString& verb, const XString& url, const TextBody& body,
                                          ProgressEvent* progress) {
    // Measured in UTF-8 before the conversion. It steers the progress and the log, while the bytes
    // sent can be more or fewer: "é" is two bytes in UTF-8 and one in iso-8859-1.
    const unsigned int size = body.text.getSizeUtf8();
    m_log.LogDataUint32("bodyLenUtf8", size);
    m_log.LogDataX("charset", body.charset);
    DataBuffer bytes;
    if (convertBody(body.text, body.charset, bytes, m_log, "Warning: Failed to convert text body to the given charset"))
        return requestWithBody(verb, url, {bytes, body.contentType, body.options}, size, progress);
    // The way through requestWithBody would have cleared this in loadUrl. Here no request is made,
    // so it must be done by hand.
    clearLastResult();
    logSuccessFailure(false);
    return nullptr;
}

ClsHttpResponse* ClsHttp::PText(const XString& verb, const XString& url, const XString& text, const XString& charset,
                                const XString& contentType, bool md5, bool gzip, ProgressEvent* progress) {
    MethodCall call(*this, "PText");
    return requestWithText(verb, url, {text, charset, contentType.getUtf8(), {md5, gzip}}, progress);
}

ClsHttpResponse* ClsHttp::PTextSb(const XString& verb, const XString& url, ClsStringBuilder& text,
                                  const XString& charset, const XString& contentType, bool md5, bool gzip,
                                  ProgressEvent* progress) {
    MethodCall call(*this, "PTextSb");
    return requestWithText(verb, url, {text.m_str, charset, contentType.getUtf8(), {md5, gzip}}, progress);
}

ClsHttpResponse* ClsHttp::PBinary(const XString& verb, const XString& url, const DataBuffer& body,
                                  const XString& contentType, bool md5, bool gzip, ProgressEvent* progress) {
    MethodCall call(*this, "PBinary");
    return requestWithBody(verb, url, {body, contentType.getUtf8(), {md5, gzip}}, body.getSize(), progress);
}

ClsHttpResponse* ClsHttp::PBinaryBd(const XString& verb, const XString& url, ClsBinData& body,
                                    const XString& contentType, bool md5, bool gzip, ProgressEvent* progress) {
    MethodCall call(*this, "PBinaryBd");
    return requestWithBody(verb, url, {body.m_data, contentType.getUtf8(), {md5, gzip}}, body.m_data.getSize(),
                           progress);
}

ClsHttpResponse* ClsHttp::PFile(const XString& verb, const XString& url, const XString& path,
                                const XString& contentType, bool md5, bool gzip, ProgressEvent* progress) {
    MethodCall call(*this, "PFile");
    m_log.LogDataX("localFilePath", path);
    bool exists = false;
    const int64_t size = FileSys::fileSizeX_64(path, nullptr, exists);
    // The flag decides, not the size, so a size of 0 isn't taken for a missing file. The empty
    // buffer in the call is a temporary that lives until the return statement is done, and so
    // through the whole request.
    if (exists)
        return requestWithBody(verb, url, {DataBuffer(), contentType.getUtf8(), {md5, gzip}, path.getUtf8()}, size,
                               progress);
    clearLastResult();
    call.ends(failWith(m_log, "Local file does not exist."));
    return nullptr;
}

// ---- XML, JSON and forms ----

// The request has its type and its fields.
ClsHttpResponse* ClsHttp::post(const UrlObject& url, const DataBuffer& body, _zvHttpRequest& request,
                               ProgressEvent* progress, LogBase& log) {
    // A copy, because buildBinaryRequest works on the very request that holds the original, and a
    // pointer into that could go stale.
    const StringBuffer type(request.contentType);
    const HttpOrigin origin(url);
    if (!request.buildBinaryRequest("POST", url, nullptr, body, type.getString(), {}, log)) return nullptr;
    finalizeRequestHeader(request, origin, log);
    // The verb is always POST here, so the size alone decides.
    m_control.percentDoneOnReceive = body.getSize() <= kSmallBody;
    return fullRequestC(origin, request, progress, log);
}

ClsHttpResponse* ClsHttp::PostXml(const XString& given, const XString& xml, const XString& charset,
                                  ProgressEvent* progress) {
    MethodCall call(*this, "PostXml");
    m_log.LogDataX("charset", charset);
    logCredentials(m_log);
    UrlObject url;
    DataBuffer body;
    _zvHttpRequest request;
    request.contentType.setString("application/xml");
    const bool ready = loadUrl(given, kFixSlashes, url, m_log) && convertBody(xml, charset, body, m_log);
    // Has to stand between the conversion, whose bytes it compares, and post, which reads the
    // finished type. If the conversion or the URL failed, its outcome isn't used.
    nameOtherCharset(xml, charset, body, request.contentType);
    return call.ends(ready ? post(url, body, request, progress, m_log) : nullptr);
}

ClsHttpResponse* ClsHttp::postJson(const char* methodName, const XString& given, const char* contentType,
                                   const StringBuffer& json, ProgressEvent* progress) {
    MethodCall call(*this, methodName);
    m_log.LogData("contentType", contentType);
    m_log.LogDataUint32("jsonUtf8Size", json.getSize());
    logCredentials(m_log);
    UrlObject url;
    DataBuffer body;
    // Borrowed and not copied: the JSON text must stay unchanged until the response is there. The
    // callers hold it for that long.
    body.borrowData(json.getString(), json.getSize());
    _zvHttpRequest request;
    request.setHeaderFieldUtf8("Accept", contentType, true, m_log);
    request.contentType.setString(contentType);
    // Set along with the type, so that the request knows the type as one given on purpose.
    request.explicitContentType = true;
    // A text that is marked incomplete is never sent.
    const bool ready = !json.isIncomplete() && loadUrl(given, kFixSlashes, url, m_log);
    return call.ends(ready ? post(url, body, request, progress, m_log) : nullptr);
}

ClsHttpResponse* ClsHttp::PostJson(const XString& url, const XString& json, ProgressEvent* progress) {
    return postJson("PostJson", url, "application/json", json.getUtf8Sb(), progress);
}

ClsHttpResponse* ClsHttp::PostJson2(const XString& url, const XString& contentType, const XString& json,
                                    ProgressEvent* progress) {
    return postJson("PostJson2", url, contentType.getUtf8(), json.getUtf8Sb(), progress);
}

ClsHttpResponse* ClsHttp::PostJson3(const XString& url, const XString& contentType, ClsJsonObject& json,
                                    ProgressEvent* progress) {
    LogNull quiet;
    StringBuffer text;
    if (!json.emitToSb(text, quiet)) return nullptr;
    // The local text outlives this call, as the borrowing in postJson requires.
    return postJson("PostJson3", url, contentType.getUtf8(), text, progress);
}

// For callers inside the library, so it takes the lock itself. The URL is used as it stands: no
// trimming, no repair of slashes, no variables.
ClsHttpResponse* ClsHttp::postBody(const char* given, const char* text, ProgressEvent* progress, LogBase& log) {
    CritSecExitor lock(this);
    LogContextExitor context(log, "postBody");
    log.LogDataUrl("url", given);
    UrlObject url;
    DataBuffer body;
    // The text must not be null, and it ends at its first zero byte, so binary content can't go
    // this way.
    body.borrowData(text, static_cast<unsigned int>(strlen(text)));
    _zvHttpRequest request;
    return url.loadUrlUtf8(given, log) ? post(url, body, request, progress, log) : nullptr;
}

ClsHttpResponse* ClsHttp::postUrlEncoded(const UrlObject& url, ClsHttpRequest& form, ProgressEvent* progress,
                                         LogBase& log) {
    // The application's form object is changed below and read until the response has come, so it
    // stays locked for the whole exchange.
    CritSecExitor lock(&form);
    form.logRequest(log);
    form.setFromUrlUtf8(url.m_url.getString(), true, false, log);
    _zvHttpRequest& request = form.model();
    // The url-encoded format has only names and values, with no place for a file's content.
    if (request.reqData.hasUploads()) {
        log.LogError("A form with files to upload isn't url-encoded: send it by SynchronousRequest, after UseUpload.");
        return nullptr;
    }
    // Verb, type and the URL's parts stay in the application's object after the call. Only the
    // flag set below is put back.
    request.setRequestVerb("POST");
    request.contentType.setString("application/x-www-form-urlencoded");
    // True as soon as there is one parameter: the parameters then make up the content. Without
    // parameters the flag is false, and a body set by the application can go out.
    const Temporarily<bool> asForm(request.leavesBodyOut, request.get_NumParams() > 0);
    m_control.percentDoneOnReceive = true;
    return fullRequestC(HttpOrigin(url), request, progress, log);
}

ClsHttpResponse* ClsHttp::PostUrlEncoded(const XString& given, ClsHttpRequest& request, ProgressEvent* progress) {
    MethodCall call(*this, "PostUrlEncoded");
    UrlObject url;
    return call.ends(loadUrl(given, kFixSlashes, url, m_log) ? postUrlEncoded(url, request, progress, m_log) : nullptr);
}

// Like PostUrlEncoded, but for callers inside the library: it locks on its own and skips
// prepareUrl, so variables aren't put in.
ClsHttpResponse* ClsHttp::postUrlEncodedUtf8(const char* given, ClsHttpRequest& request, ProgressEvent* progress,
                                             LogBase& log) {
    CritSecExitor lock(this);
    LogContextExitor context(log, "postUrlEncodedUtf8");
    log.LogDataUrl("url", given);
    UrlObject url;
    return url.loadUrlUtf8(given, log) ? postUrlEncoded(url, request, progress, log) : nullptr;
}

// ---- HEAD, and requests of the application's making ----

ClsHttpResponse* ClsHttp::GetHead(const XString& given, ProgressEvent* progress) {
    MethodCall call(*this, "GetHead");
    UrlObject url;
    // The template argument is spelled out because a bare nullptr has a type of its own, from
    // which the pointer type can't be deduced.
    if (!loadUrl(given, kAsWritten, url, m_log)) return call.ends<ClsHttpResponse*>(nullptr);
    _zvHttpRequest request;
    request.setFromFullUrlUtf8(url.m_url.getString(), true, false, m_log);
    request.setRequestVerb("HEAD");
    copyDefaultFields(request, m_log);
    // Must follow copyDefaultFields, which could otherwise bring these fields back.
    for (const char* name : {"User-Agent", "Accept", "Accept-Language"}) request.removeHeaderField(name);
    // A HEAD request has no body whose type could be named.
    request.contentType.clear();
    return call.ends(fullRequestC(HttpOrigin(url), request, progress, m_log));
}

// Estimates what will be sent, to choose the half of the exchange that the percentage follows.
// Verbs other than POST and PUT count as small without a look at the data.
bool ClsHttp::isLargeUpload(_zvHttpRequest& request) {
    if (!request.verb.equalsIgnoreCase("POST") && !request.verb.equalsIgnoreCase("PUT")) return false;
    const HttpRequestData& data = request.reqData;
    bool known = false;
    int64_t size = data.altBody.getSize();
    // Where a chunk size is set, it counts in place of the file's size, up to 4294967295. A chunk
    // of 5000000 from a file of 2 GB adds 5000000.
    if (data.bodyFile.filename.getSize() > 0)
        size += data.fileChunkSize > 0 ? std::min<int64_t>(data.fileChunkSize, UINT32_MAX)
                                       : FileSys::fileSizeUtf8_64(data.bodyFile.filename.getString(), nullptr, known);
    for (int i = 0; i < data.getNumParams(); ++i) size += data.getHttpRequestItem(i)->getDataSize64(known);
    if (m_log.m_verboseLogging) m_log.LogDataInt64("approxRequestSize", size);
    return size > kSmallBody;
}

ClsHttpResponse* ClsHttp::SynchronousRequest(const XString& domain, int port, bool ssl, ClsHttpRequest& request,
                                             ProgressEvent* progress) {
    MethodCall call(*this, "SynchronousRequest");
    CritSecExitor requestLock(&request);
    const unsigned int startTick = Psdk::getTickCount();
    m_log.LogDataUrl("domain", domain.getUtf8());
    StringBuffer host(domain.getUtf8());
    if (host.containsSubstringNoCase("http://") || host.containsSubstringNoCase("https://")) {
        clearLastResult();
        call.ends(failWith(
            m_log,
            "The 1st argument to the SynchronousRequest method should contain just the domain, NOT the entire URL."));
        return nullptr;
    }
    // Lets "example.com/" pass as a host name.
    host.removeCharOccurances('/');
    // Port 443 switches TLS on even if the caller passed false, unless the option forbids it. With
    // any other port the argument stands.
    if (port == 443 && !strstr(m_log.uncommonOptions(), "ForceNoSsl443")) ssl = true;
    m_log.LogDataLong("port", port);
    m_log.LogDataLong("ssl", ssl);
    if (request.originalUrl().getSize() > 0)
        m_log.LogDataUrl("originallySetFromUrl", request.originalUrl().getString());
    request.logRequest(m_log);
    if (host.containsChar(':')) m_log.LogInfo("Assuming an ipv6 address because the domain contains a ':' char.");
    if (m_log.m_verboseLogging) {
        m_log.LogDataLong("readTimeout", get_ReadTimeout());
        m_log.LogDataLong("connectTimeout", get_ConnectTimeout());
    }
    // Has to be worked out before the request is sent, because fullRequest makes the request
    // forget its files.
    m_control.percentDoneOnReceive = !isLargeUpload(request.model());
    ClsHttpResponse* const response =
        fullRequestC(HttpOrigin(host.getString(), port, ssl), request.model(), progress, m_log);
    // Replaces the host that makeResponse entered, which has lost its slashes, by the argument as
    // the caller wrote it.
    if (response) response->put_Domain(domain);
    m_log.LogElapsedMs("totalTime", startTick);
    return call.ends(response);
}
