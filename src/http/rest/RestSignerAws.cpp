#include "core/log/LogContextExitor.h"
#include "http/auth/ClsAuthAws.h"
#include "http/HttpText.h"
#include "http/rest/RestRequest.h"
#include "http/rest/RestSigners.h"
#include "http/signing/_zvAwsS3.h"
#include "net/url/ZelvaneUrl.h"

namespace {

// Such as eu-west-1 and us-gov-east-1.
bool isRegion(const StringBuffer& label) {
    const char* const lastDash = label.findLastChar('-');
    return label.charAt(2) == '-' && lastDash > label.pCharAt(3) && StringBuffer(lastDash + 1).isDecimalNumber(false);
}

// Moves what is behind the last dot, or all without one.
void popLabel(StringBuffer& host, StringBuffer& label) {
    const char* const dot = host.findLastChar('.');
    label.setString(dot ? dot + 1 : host.getString());
    host.shorten(label.getSize());
    if (dot) host.shorten(1);
}

void correctByHost(ClsAuthAws& settings, StringBuffer host) {
    constexpr char kDomain[] = ".amazonaws.com";
    if (ClsAuthAws::isAlibaba(host.getString())) settings.put_SignatureVersion(4);
    if (!host.endsWith(kDomain)) return;
    host.shorten(sizeof kDomain - 1);
    StringBuffer label, service;
    popLabel(host, label);
    if (label.equals("s3") || label.beginsWith("s3-")) service.append("s3");
    if (label.beginsWith("s3-")) label.removeChunk(0, 3);
    if (isRegion(label)) {
        settings.setRegionUtf8(label.getString());
        if (service.getSize() == 0) popLabel(host, service);
        if (service.equals("dualstack")) popLabel(host, service);
    }
    XString given;
    settings.get_ServiceName(given);
    if (given.isEmpty()) settings.setServiceUtf8(service.getString());
}

// S3 takes a bare plus sign for a space. Other services sign the path without dot segments, and encoded a second time.
// They don't agree about the slash behind a last "..", so the request goes out without any.
void getCanonicalPath(RestRequest& request, bool isS3, StringBuffer& out) {
    if (isS3) {
        request.path.replaceAllOccurances("+", "%2B");
    } else {
        ZelvaneUrl::removeUpDir(request.path);
    }
    out.setString(request.path);
    if (isS3) return;
    while (out.replaceAllOccurances("//", "/") > 0) {
    }
    out.replaceAllOccurances("%", "%25");
}

bool signV4(const ClsAuthAws& settings, _zvAwsS3& signer, RestRequest& request, StringBuffer& value,
            SocketParams& params, LogBase& log) {
    XString precomputed;
    settings.get_PrecomputedSha256(precomputed);
    StringBuffer hash(precomputed.getUtf8()), path, plainQuery(request.query), query;
    hash.toLowerCase();
    if (hash.getSize() == 0 && request.body.hasStream()) {
        if (settings.isS3()) {
            hash.append("UNSIGNED-PAYLOAD");
        } else if (!request.body.loadIntoMemory(params, log) || !request.forceLength(params, log)) {
            return false;
        }
    }
    getCanonicalPath(request, settings.isS3(), path);
    plainQuery.replaceAllOccurances("+", "%20");
    const DataBuffer& body = request.body.bytes();
    return _zvAwsS3::buildAwsCanonicalQueryParams(plainQuery.getString(), query, log) &&
           signer.awsAuthHeaderV4(request.verb.getString(), path.getString(), query.getString(), request.fields,
                                  body.getData2(), body.getSize(), hash, value, log);
}

bool signV2(const ClsAuthAws& settings, const _zvAwsS3& signer, RestRequest& request, StringBuffer& value,
            LogBase& log) {
    StringBuffer date, type, givenMd5, md5;
    if (!request.fields.getMimeFieldUtf8("Date", date) && !request.fields.hasField("x-amz-date")) {
        getHttpDate(date);
        request.fields.addMimeField("Date", date.getString(), false, log);
    }
    request.getField("Content-Type", type);
    XString resource, precomputed;
    settings.get_CanonicalizedResourceV2(resource);
    settings.get_PrecomputedMd5(precomputed);
    if (precomputed.isEmpty()) {
        request.getField("Content-MD5", givenMd5);
    } else {
        givenMd5.append(precomputed.getUtf8());
    }
    // The server signs the path as it gets it, and the signer in its strictest spelling.
    request.path.awsNormalizeUriUtf8();
    const DataBuffer& body = request.body.bytes();
    const unsigned int numHashed = precomputed.isEmpty() && !request.body.hasStream() ? body.getSize() : 0;
    const char* const signedPath = resource.isEmpty() ? request.path.getString() : resource.getUtf8();
    signer.awsAuthHeaderV2(request.verb.getString(), request.fields, signedPath, body.getData2(), numHashed,
                           givenMd5.getString(), type.getString(), date.getString(), md5, value, log);
    request.fields.replaceMimeFieldUtf8("Content-MD5", md5.getString(), log);
    return true;
}

}  // namespace

bool signForAws(ClsAuthAws& settings, RestRequest& request, StringBuffer& value, SocketParams& params, LogBase& log) {
    LogContextExitor context(log, "signForAws");
    correctByHost(settings, request.addressee().host);
    _zvAwsS3 signer;
    settings.to_zvAwsS3(signer);
    log.LogDataSb("region", signer.region);
    log.LogDataSb("service", signer.service);
    request.forbidFolding();
    if (settings.isS3() && !request.forceLength(params, log)) return false;
    return signer.signatureVersion == 2 ? signV2(settings, signer, request, value, log)
                                        : signV4(settings, signer, request, value, params, log);
}
