#include "http/s3/PresignedUrl.h"

#include "core/codings/_zvUrlEncode.h"
#include "core/log/LogNull.h"
#include "http/signing/_zvAwsS3.h"

bool appendPresignedUrl(const PresignedRequest& request, _zvAwsS3& signer, StringBuffer& out, LogBase& log) {
    constexpr int kWeek = 7 * 24 * 3600;
    if (request.numSeconds < 1 || request.numSeconds > kWeek)
        return failWith(log, "A presigned URL is valid for at least one second and at most a week (604800).");
    StringBuffer path("/"), timestamp, scope, query;
    path.append(request.path + strspn(request.path, "/"));
    path.awsNormalizeUriUtf8();
    _zvAwsS3::appendTimestamp(timestamp, LogNull());
    signer.appendScope(timestamp, scope);
    scope.replaceAllOccurances("/", "%2F");
    query.append3("X-Amz-Algorithm=AWS4-HMAC-SHA256&X-Amz-Credential=", signer.accessKey.getString(), "%2F");
    query.append3(scope.getString(), "&X-Amz-Date=", timestamp.getString());
    query.append_d("&X-Amz-Expires=%d", request.numSeconds);
    if (*request.sessionToken) {
        query.append("&X-Amz-Security-Token=");
        _zvUrlEncode::urlEncodeOAuth1(request.sessionToken, static_cast<unsigned int>(strlen(request.sessionToken)),
                                      query);
    }
    query.append("&X-Amz-SignedHeaders=host");

    StringBuffer canonical(request.verb), signature;
    canonical.trim2();
    canonical.append3("\n", path.getString(), "\n");
    canonical.append3(query.getString(), "\nhost:", request.host);
    canonical.append("\n\nhost\nUNSIGNED-PAYLOAD");
    if (log.m_verboseLogging) log.LogDataSb("canonicalRequest", canonical);
    signer.computeSignatureV4(timestamp, canonical, signature, log);

    out.append3(request.https ? "https://" : "http://", request.host, path.getString());
    out.append3("?", query.getString(), "&X-Amz-Signature=");
    if (log.m_verboseLogging) {
        log.LogDataSize("signature", signature.getSize());
        log.LogDataSb("signedUrl", out);
    }
    return out.append(signature);
}
