#include "http/s3/S3Request.h"

#include "core/log/LogBase.h"

bool S3Request::checkBucketName(const StringBuffer& name, LogBase& log) {
    log.LogDataSb("bucketName", name);
    constexpr char kAllowed[] = "abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789.-_";
    return (name.getSize() > 0 && strspn(name.getString(), kAllowed) == name.getSize()) ||
           failWith(log, "A bucket's name consists of letters, digits, dots, hyphens and underscores.");
}

bool S3Request::setBucket(const XString& name, LogBase& log) {
    bucket.setString(name.getUtf8());
    bucket.toLowerCase();
    return checkBucketName(name.getUtf8Sb(), log);
}

bool S3Request::setObject(const XString& bucketName, const XString& objectName, LogBase& log) {
    if (!setBucket(bucketName, log)) return false;
    log.LogDataX("objectName", objectName);
    return appendName(objectName, path);
}

bool S3Request::appendName(const XString& objectName, StringBuffer& path) {
    const char* const text = objectName.getUtf8();
    StringBuffer name(text + strspn(text, "/"));
    name.replaceAllOccurances("%", "%25");
    return name.awsNormalizeUriUtf8() && path.append(name);
}

void S3Request::setSubResources(const char* text) {
    subResources.setString(text);
    subResources.awsNormalizeQueryParams();
    query = subResources;
}
