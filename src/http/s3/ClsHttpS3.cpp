// What all S3 requests share; buckets, and deleting.
#include <algorithm>

#include "core/base/MethodCall.h"
#include "core/progress/ProgressMonitorPtr.h"
#include "core/time/_zvDateParser.h"
#include "core/time/ZelvaneSysTime.h"
#include "http/client/ClsHttp.h"
#include "http/client/ClsHttpResponse.h"
#include "http/HttpText.h"
#include "http/s3/_s3SaveRestore.h"
#include "http/s3/S3Request.h"
#include "net/url/UrlObject.h"
#include "objects/ClsStringArray.h"

// ---- Signing ----

void ClsHttp::s3_domain(const StringBuffer& bucket, int signatureVersion, StringBuffer& out) const {
    const StringBuffer& region = m_awsS3.region;
    out.clear();
    out.append2(bucket.getString(), bucket.getSize() > 0 ? "." : "");
    // Version 4 names the region, and a host takes requests for its own only.
    if (m_hasOwnAwsEndpoint || signatureVersion == 2 || region.getSize() == 0 || region.equals("us-east-1")) {
        out.append(m_awsEndpoint);
    } else {
        out.append3("s3.", region.getString(), region.beginsWith("cn-") ? ".amazonaws.com.cn" : ".amazonaws.com");
    }
}

bool ClsHttp::s3_getHost(const StringBuffer& bucket, StringBuffer& out) const {
    // No certificate would match a name with a dot.
    const bool inPath = m_s3Ssl && bucket.containsChar('.') && get_RequireSslCertVerify();
    s3_domain(inPath ? StringBuffer() : bucket, m_awsS3.signatureVersion, out);
    return inPath;
}

bool ClsHttp::s3_authorize(const S3Request& request, const StringBuffer& path, const StringBuffer& date,
                           StringBuffer& authorization) {
    MimeHeader& fields = m_control.requestHeaders;
    const unsigned char* const body = request.body ? request.body->getData2() : nullptr;
    const unsigned int size = request.body ? request.body->getSize() : 0;
    StringBuffer md5;
    if (m_awsS3.signatureVersion == 2) {
        StringBuffer resource;
        resource.append3(request.bucket.getSize() > 0 ? "/" : "", request.bucket.getString(), request.path.getString());
        if (request.subResources.getSize() > 0) resource.append2("?", request.subResources.getString());
        m_log.LogDataSb("resource", resource);
        m_awsS3.awsAuthHeaderV2(request.verb, fields, resource.getString(), body, size, request.digest.getString(),
                                request.contentType.getString(), date.getString(), md5, authorization, m_log);
        fields.replaceMimeFieldUtf8("Content-MD5", md5.getString(), m_log);
        return true;
    }
    if (request.needsMd5) _zvHttpRequest::digestMd5ToBase64(*request.body, md5);
    // An upload keeps the application's.
    if (request.needsMd5 || !request.isUpload()) fields.replaceMimeFieldUtf8("Content-MD5", md5.getString(), m_log);
    StringBuffer payloadHash(request.digest);
    return m_awsS3.awsAuthHeaderV4(request.verb, path.getString(), request.query.getString(), fields, body, size,
                                   payloadHash, authorization, m_log);
}

bool ClsHttp::s3_send(const S3Request& request, const std::function<bool(const XString& url)>& send) {
    _s3SaveRestore saved(m_control, request.isUpload() ? HttpControl::kS3UploadRedirects : HttpControl::kS3Redirects);
    StringBuffer host, path, date, authorization;
    if (s3_getHost(request.bucket, host)) path.append2("/", request.bucket.getString());
    path.append(request.path);
    saved.saveSettings(host, m_log);
    m_log.LogDataLong("awsSignatureVersion", m_awsS3.signatureVersion);
    m_log.LogDataSb("hostHeader", host);
    getHttpDate(date);
    if (!s3_authorize(request, path, date, authorization)) return false;
    m_log.LogDataSize("Authorization", authorization.getSize());
    m_control.requestHeaders.replaceMimeFieldUtf8("Authorization", authorization.getString(), m_log);
    m_control.requestHeaders.replaceMimeFieldUtf8("Date", date.getString(), m_log);

    XString url;
    url.getUtf8Sb_rw().append3(m_s3Ssl ? "https://" : "http://", host.getString(), path.getString());
    if (request.query.getSize() > 0) url.getUtf8Sb_rw().append2("?", request.query.getString());
    return send(url);
}

// ---- The clock ----

static bool readTime(const StringBuffer& text, const char* tag, const char* label, ZelvaneSysTime& out, LogBase& log) {
    if (_zvDateParser::AtomDateToSysTime(text, out, nullptr)) return true;
    StringBuffer message;
    message.append3("Failed to parse AWS error response ", tag, ".");
    log.LogError(message.getString());
    log.LogDataSb(label, text);
    return false;
}

void ClsHttp::checkSetAwsTimeSkew(const DataBuffer& body) {
    if (!body.containsSubstring("RequestTimeTooSkewed", 2000)) return;
    StringBuffer text, ourText, theirText;
    text.append(body);
    text.getBetween("<RequestTime>", "</RequestTime>", ourText);
    text.getBetween("<ServerTime>", "</ServerTime>", theirText);
    ZelvaneSysTime ours, theirs;
    if (ourText.getSize() == 0 || theirText.getSize() == 0 ||
        !readTime(ourText, "RequestTime", "requestTime", ours, m_log) ||
        !readTime(theirText, "ServerTime", "serverTime", theirs, m_log))
        return;
    ourText.clear();
    theirText.clear();
    ours.getIso8601Timestamp(ourText);
    theirs.getIso8601Timestamp(theirText);
    m_log.LogDataSb("requestTime2", ourText);
    m_log.LogDataSb("serverTime2", theirText);
    // The time of a Version 4 request has been corrected already.
    const int64_t skew =
        ours.toUnixTime_gmt64() - theirs.toUnixTime_gmt64() + (m_awsS3.signatureVersion == 4 ? m_log.amzClockSkew : 0);
    m_log.amzClockSkew = static_cast<int>(std::clamp<int64_t>(skew, INT32_MIN, INT32_MAX));
    m_log.LogDataLong("amzClockSkew", m_log.amzClockSkew);
}

// ---- Requests without a body ----

bool ClsHttp::s3_requestText(const S3Request& request, XString& out, ProgressEvent* progress) {
    const bool ok = s3_send(request, [&](const XString& given) {
        XString url(given.getUtf8());
        m_log.LogDataX("getURL", url);
        m_control.percentDoneOnReceive = true;
        ProgressMonitorPtr monitor(progress, m_heartbeatMs, m_percentDoneScale, 0);
        return quickRequestStr(request.verb, url, out, monitor.getPm(), m_log);
    });
    DataBuffer body;
    body.borrowData(out.getUtf8(), out.getSizeUtf8());
    if (!ok) checkSetAwsTimeSkew(body);
    return ok;
}

bool ClsHttp::S3_ListBuckets(XString& out, ProgressEvent* progress) {
    MethodCall call(*this, "S3_ListBuckets");
    out.clear();
    const bool ok = s3_requestText(S3Request("GET", StringBuffer()), out, progress) && checkContentCame(m_log);
    if (ok && m_log.m_verboseLogging) m_log.LogDataX("responseBody", out);
    return call.ends(ok);
}

bool ClsHttp::S3_ListBucketObjects(const XString& bucketAndQuery, XString& out, ProgressEvent* progress) {
    MethodCall call(*this, "S3_ListBucketObjects");
    out.clear();
    S3Request request("GET", m_awsSubResources);
    XString bucket(bucketAndQuery.getUtf8());
    if (const char* const mark = strchr(bucketAndQuery.getUtf8(), '?')) {
        m_log.LogInfo("Using params...");
        m_log.LogData("params", mark);
        bucket.chopAtFirstChar('?');
        StringBuffer params(mark + 1);
        params.awsNormalizeQueryParams();
        if (m_awsS3.signatureVersion == 4) {
            request.query.clear();
            _zvAwsS3::uriEncodeQueryStr(params.getString(), request.query);
        } else {
            request.query.append2(request.query.getSize() > 0 ? "&" : "", params.getString());
        }
    }
    return call.ends(request.setBucket(bucket, m_log) && s3_requestText(request, out, progress) &&
                     checkLastStatus(m_log, 200));
}

bool ClsHttp::S3_CreateBucket(const XString& bucket, ProgressEvent* progress) {
    MethodCall call(*this, "S3_CreateBucket");
    S3Request request("PUT", m_awsSubResources);
    XString body;
    return call.ends(request.setBucket(bucket, m_log) && s3_requestText(request, body, progress) &&
                     checkContentCame(m_log));
}

void ClsHttp::logLastResponseHeader() {
    StringBuffer header;
    m_lastResult.responseHeader.getHeaderUtf8(header, m_log);
    logMaskedHeader("responseHeader", header, m_log);
}

bool ClsHttp::s3_delete(const S3Request& request, ProgressEvent* progress) {
    XString body;
    const bool ok = s3_requestText(request, body, progress);
    logLastResponseHeader();
    m_log.LogDataX("responseBody", body);
    return ok && checkLastStatus(m_log, 204);
}

bool ClsHttp::S3_DeleteBucket(const XString& bucket, ProgressEvent* progress) {
    MethodCall call(*this, "S3_DeleteBucket");
    S3Request request("DELETE", m_awsSubResources);
    return call.ends(request.setBucket(bucket, m_log) && s3_delete(request, progress));
}

bool ClsHttp::S3_DeleteObject(const XString& bucket, const XString& object, ProgressEvent* progress) {
    MethodCall call(*this, "S3_DeleteObject");
    S3Request request("DELETE", m_awsSubResources);
    if (!request.setObject(bucket, object, m_log)) return call.ends(false);
    if (request.isOfBucket()) return call.ends(failWith(m_log, "The object to delete has no name."));
    return call.ends(s3_delete(request, progress));
}

// ---- Deleting many objects ----

static void appendDeleteElement(const char* tag, const StringBuffer& text, StringBuffer& out) {
    out.append3("        <", tag, ">");
    appendXmlText(text.getString(), out);
    out.append3("</", tag, ">\r\n");
}

// A name may end with ";VersionId=" and a version.
static void s3__buildDeleteObjectsXml(const ClsStringArray& names, StringBuffer& out) {
    out.append("<?xml version=\"1.0\" encoding=\"utf-8\"?>\r\n<Delete>\r\n    <Quiet>true</Quiet>\r\n");
    for (int i = 0; i < names.get_Count(); ++i) {
        StringBuffer key(names.getStringUtf8(i)), name, version;
        const int at = key.indexOf("VersionId=");
        StringBuffer before(key);
        before.chopAt(static_cast<unsigned int>(std::max(at, 0)));
        // The last semicolon: one in the key mustn't have another object deleted.
        if (before.chopAtLastChar(';')) {
            StringBuffer(key.getString() + at).splitAttrValue(name, version, true);
            key = before;
        }
        out.append("    <Object>\r\n");
        appendDeleteElement("Key", key, out);
        if (version.getSize() > 0) appendDeleteElement("VersionId", version, out);
        out.append("    </Object>\r\n");
    }
    out.append("</Delete>\r\n");
}

ClsHttpResponse* ClsHttp::S3_DeleteMultipleObjects(const XString& bucket, ClsStringArray& objects,
                                                   ProgressEvent* progress) {
    MethodCall call(*this, "S3_DeleteMultipleObjects");
    StringBuffer xml;
    s3__buildDeleteObjectsXml(objects, xml);
    m_log.LogDataSb("xmlBody", xml);
    DataBuffer body, received;
    body.borrowData(xml.getString(), xml.getSize());
    S3Request request("POST", "delete");
    request.body = &body;
    request.contentType.setString("application/xml");
    request.needsMd5 = true;

    UrlObject url;
    const bool answered = !xml.isIncomplete() && request.setBucket(bucket, m_log) && s3_send(request, [&](auto& text) {
        m_control.percentDoneOnReceive = body.getSize() <= kSmallBody;
        return loadUrl(text, kAsWritten, url, m_log) &&
               sendBody("POST", url, {body, request.contentType.getString()}, received, progress, m_log);
    });
    if (!answered) return call.ends<ClsHttpResponse*>(nullptr);
    if (m_lastResult.getStatusCode() >= 400) checkSetAwsTimeSkew(received);
    logLastResponseHeader();
    return call.ends(makeResponse(received, url.m_host.getString()));
}
