// Presigned URLs. A bucket whose name has a dot stands in the path, since no certificate would match it as a host.
#include "core/base/MethodCall.h"
#include "core/codings/_zvUrlEncode.h"
#include "http/client/ClsHttp.h"
#include "http/client/Temporarily.h"
#include "http/s3/PresignedUrl.h"
#include "http/s3/S3Request.h"
#include "objects/ClsDateTime.h"

bool ClsHttp::s3_GenerateUrlV2(const XString& bucket, const XString& path, int64_t expiry, StringBuffer& out) {
    LogContextExitor context(m_log, "s3_GenerateUrlV2");
    m_log.LogDataX("path", path);
    S3Request request("GET", StringBuffer());
    if (!request.setObject(bucket, path, m_log)) return false;
    if (m_awsS3.accessKey.getSize() == 0 || m_awsS3.secretKey.getSize() == 0)
        return failWith(m_log, "AwsAccessKey and AwsSecretKey properties must be set.");

    StringBuffer expires, resource, text, signature, host;
    expires.appendInt64(expiry);
    resource.append3("/", request.bucket.getString(), request.path.getString());
    text.append3("GET\n\n\n", expires.getString(), "\n");
    text.append(resource);
    m_awsS3.computeSignature(text, signature);
    _zvUrlEncode::urlEncodeSb(signature);

    const bool inPath = request.bucket.containsChar('.');
    s3_domain(inPath ? StringBuffer() : request.bucket, 2, host);
    return out.append3(m_s3Ssl ? "https://" : "http://", host.getString(),
                       (inPath ? resource : request.path).getString()) &&
           out.append3("?AWSAccessKeyId=", m_awsS3.accessKey.getString(), "&Expires=") &&
           out.append3(expires.getString(), "&Signature=", signature.getString());
}

bool ClsHttp::S3_GenerateUrl(const XString& bucket, const XString& path, ClsDateTime& expiry, XString& out) {
    MethodCall call(*this, "S3_GenerateUrl");
    return call.ends(s3_GenerateUrlV2(bucket, path, expiry.GetAsUnixTime64(false), emptiedText(out)));
}

bool ClsHttp::s3_GenerateUrlV4(const char* verb, bool https, const XString& bucketName, const XString& objectName,
                               int numSeconds, const XString& service, StringBuffer& out) {
    LogContextExitor context(m_log, "s3_GenerateUrlV4");
    StringBuffer bucket(bucketName.getUtf8()), host, path;
    if (!S3Request::checkBucketName(bucket, m_log)) return false;
    m_log.LogDataX("path", objectName);
    const bool inPath = bucket.containsChar('.');
    if (inPath) path.append2(bucket.getString(), "/");
    if (!S3Request::appendName(objectName, path)) return false;
    bucket.toLowerCase();
    s3_domain(inPath ? StringBuffer() : bucket, 4, host);

    const Temporarily<StringBuffer> forService(m_awsS3.service, service.getUtf8Sb());
    StringBuffer token;
    m_control.requestHeaders.getMimeFieldUtf8("x-amz-security-token", token);
    return appendPresignedUrl({verb, https, host.getString(), path.getString(), numSeconds, token.getString()}, m_awsS3,
                              out, m_log);
}

bool ClsHttp::S3_GenerateUrlV4(bool https, const XString& bucket, const XString& path, int numSeconds,
                               const XString& service, XString& out) {
    MethodCall call(*this, "S3_GenerateUrlV4");
    return call.ends(s3_GenerateUrlV4("GET", https, bucket, path, numSeconds, service, emptiedText(out)));
}

bool ClsHttp::S3_GenPresignedUrl(const XString& verb, bool https, const XString& bucket, const XString& path,
                                 int numSeconds, const XString& service, XString& out) {
    MethodCall call(*this, "S3_GenPresignedUrl");
    return call.ends(s3_GenerateUrlV4(verb.getUtf8(), https, bucket, path, numSeconds, service, emptiedText(out)));
}
