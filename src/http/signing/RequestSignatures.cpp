#include "core/base/_clsOwner.h"
#include "core/streams/_zvIoParams.h"
#include "core/strings/names/ZelvaneUuid.h"
#include "core/time/ZelvaneSysTime.h"
#include "http/HttpControl.h"
#include "http/HttpText.h"
#include "http/request/_zvHttpRequest.h"
#include "http/request/HttpRequestBuilder.h"
#include "http/ServiceHosts.h"
#include "http/signing/_zvAwsS3.h"
#include "http/signing/RsaWithDer.h"
#include "json/ClsJsonObject.h"
#include "json/JsonSettings.h"

namespace {

struct PathAndQuery {
    explicit PathAndQuery(const HttpOutgoing& request) : path(originFormOf(request.target.getString())) {
        if (const char* const mark = path.findFirstChar('?')) query.append(mark + 1);
        path.chopAtFirstChar('?');
    }
    StringBuffer path, query;
};

bool getBody(const HttpOutgoing& request, DataBuffer& out, LogBase& log) {
    _zvIoParams unwatched;
    return !request.request || request.request->reqData.genRequestBody(request.rqdType, out, unwatched, log);
}

// ---- The payment service ----

struct PayFields {
    enum Use { kSignOnly, kSignAndSend };

    void addAmzPayHeader(const char* name, StringBuffer value, Use use) {
        value.replaceCharAnsi('\t', ' ');
        value.trimInsideSpaces();
        value.trim2();
        names.append2(names.getSize() > 0 ? ";" : "", name);
        canonical.append3(name, ":", value.getString());
        canonical.appendChar('\n');
        if (use == kSignOnly) return;
        lines.append3(name, ": ", value.getString());
        lines.append("\r\n");
    }

    explicit PayFields(const HttpOutgoing& request) {
        constexpr char kKeyField[] = "x-amz-pay-idempotency-key";
        const StringBuffer& host = request.origin.host;
        if (const MimeField* accept = request.fields.getMimeFieldByName("accept"))
            addAmzPayHeader("accept", accept->getValueSb(), kSignOnly);
        if (request.contentType.getSize() > 0) addAmzPayHeader("content-type", request.contentType, kSignOnly);
        ZelvaneSysTime now;
        now.getCurrentGmt();
        StringBuffer date, key;
        now.getIso8601Timestamp(date);
        addAmzPayHeader("x-amz-pay-date", date, kSignAndSend);
        addAmzPayHeader("x-amz-pay-host", host, kSignAndSend);
        if (StringBuffer(request.verb).equalsIgnoreCase("POST")) {
            const bool hasKey = request.fields.getMimeFieldUtf8(kKeyField, key);
            if (!hasKey && ZelvaneUuid::appendUuid(key)) key.removeCharOccurances('-');
            addAmzPayHeader(kKeyField, key, hasKey ? kSignOnly : kSignAndSend);
        }
        addAmzPayHeader("x-amz-pay-region",
                        host.endsWith(".eu")   ? "EU"
                        : host.endsWith(".jp") ? "JP"
                                               : "US",
                        kSignAndSend);
    }

    StringBuffer canonical, names, lines;
};

bool addAmazonPayAuth(const HttpOutgoing& request, const HttpControl& control, StringBuffer& out, LogBase& log) {
    constexpr int kSaltLength = 20;
    if (control.authPrivateKey.empty())
        return failWith(log, "No private key set via SetAuthPrivateKey for the Amazon Pay authorization signature.");
    RsaWithDer rsa;
    if (!rsa.load(control.authPrivateKey, log))
        return failWith(log, "Failed to parse RSA key for Amazon Pay signature.");
    StringBuffer keyId(control.authKeyId.getUtf8());
    DataBuffer body;
    if (!checkFieldValue("PublicKeyId", keyId, log) || !getBody(request, body, log)) return false;

    const PayFields fields(request);
    const PathAndQuery target(request);
    StringBuffer canonical(request.verb), text("AMZN-PAY-RSASSA-PSS\n"), signature;
    canonical.toUpperCase();
    canonical.append3("\n", target.path.getString(), "\n");
    _zvAwsS3::buildAwsCanonicalQueryParams(target.query.getString(), canonical, log);
    canonical.append3("\n", fields.canonical.getString(), "\n");
    canonical.append2(fields.names.getString(), "\n");
    _zvAwsS3::hexSha256(body.getData2(), body.getSize(), canonical);
    if (log.m_verboseLogging) log.LogDataSb("canonicalRequest", canonical);
    _zvAwsS3::hexSha256(canonical, text);
    if (!rsa.sign(text, _zvHash::idSha256, Rsa2::kPss, kSaltLength, signature, log))
        return failWith(log, "Failed to create the AMZN-PAY-RSASSA-PSS signature.");

    out.append3(fields.lines.getString(), "Authorization: AMZN-PAY-RSASSA-PSS PublicKeyId=", keyId.getString());
    out.append2(", SignedHeaders=", fields.names.getString());
    return out.append3(", Signature=", signature.getString(), "\r\n");
}

// ---- The two-factor service ----

void addDuoSecurityAuth(const HttpOutgoing& request, HttpControl& control, StringBuffer& out, LogBase& log) {
    StringBuffer date, text, signature;
    getHttpDate(date);
    out.append3("Date: ", date.getString(), "\r\n");

    PathAndQuery target(request);
    if (request.request && request.request->get_NumParams() > 0) {
        target.query.clear();
        const StringBuffer body(request.request->reqData.encodedBody);
        request.request->reqData.getEncodedData2(target.query, "utf-8");
        request.request->reqData.encodedBody = body;
    }
    for (const char* line : {date.getString(), request.verb, request.origin.host.getString(), target.path.getString()})
        text.append2(line, "\n");
    _zvAwsS3::buildAwsCanonicalQueryParams(target.query.getString(), text, log);
    log.LogDataSize("hmacData", text.getSize());

    XString login, secret;
    control.getLoginFor(request.origin, login, secret, log);
    DataBuffer mac;
    Hmac::doHMAC(text.getString(), text.getSize(), secret.getUtf8(), secret.getSizeUtf8(), _zvHash::idSha1, mac, log);
    appendLowerHex(mac, signature);
    HttpRequestBuilder::addBasicAuth2(control, request.origin, signature.getString(), out, log, nullptr);
}

// ---- HTTP Signature ----

bool appendSignedLine(const StringBuffer& name, const HttpOutgoing& request, DataBuffer& text, LogBase& log) {
    if (name.equals("(body)")) {
        if (!request.request) return true;
        DataBuffer body;
        if (!getBody(request, body, log)) log.LogError("Failed to get request body for HTTP signature.");
        if (body.containsChar(0)) log.LogError("request body contains NULL bytes!");
        return text.append(body) && (body.lastByte() == '\n' || text.appendChar('\n'));
    }
    StringBuffer value;
    if (name.equals("(request-target)")) {
        value.append(request.verb);
        value.toLowerCase();
        value.append2(" ", originFormOf(request.target.getString()));
    } else if (name.equals("content-length")) {
        value.appendInt64(request.contentLength);
    } else if (name.equals("host")) {
        value.append(request.hostValue);
    } else if (name.equals("content-type") && request.contentType.getSize() > 0) {
        value.append(request.contentType);
    } else if (!request.fields.getMimeFieldUtf8(name.getString(), value)) {
        log.LogError("Header needed for HTTP Signature not present.");
        log.LogDataSb("headerName", name);
        return false;
    }
    return text.append(name) && text.appendStr(": ") && text.append(value) && text.appendChar('\n');
}

bool makeSigningText(ClsJsonObject& json, const HttpOutgoing& request, DataBuffer& text, StringBuffer& names,
                     LogBase& log) {
    LogNull quiet;
    for (int i = 0, n = json.sizeOfArray("headers", quiet); i < n; ++i) {
        StringBuffer path, name;
        path.append_d("headers[%d]", i);
        json.sbOfPathUtf8(path.getString(), name, quiet);
        name.toLowerCase();
        if (name.containsSubstring("request-target")) name.setString("(request-target)");
        if (!appendSignedLine(name, request, text, log)) return false;
        if (!name.equals("(body)")) names.append2(names.getSize() > 0 ? " " : "", name.getString());
    }
    if (text.lastByte() == '\n') text.shorten(1);
    log.LogDataSize("stringToSign", text.getSize());
    return true;
}

}  // namespace

bool _zvHttpRequest::checkAddSpecialAuth(const HttpOutgoing& request, HttpControl& control, StringBuffer& out,
                                         LogBase& log) {
    const char* const host = request.origin.host.getString();
    if (ServiceHosts::isOf(ServiceHosts::kPayment, host)) return addAmazonPayAuth(request, control, out, log);
    if (!ServiceHosts::isOf(ServiceHosts::kTwoFactor, host)) return false;
    if (!request.target.endsWith("/ping")) addDuoSecurityAuth(request, control, out, log);
    return true;
}

bool HttpRequestBuilder::addAuthSignatureHeader(const HttpControl& control, const HttpOutgoing& request,
                                                StringBuffer& out, LogBase& log) {
    ClsJsonObject* const json = ClsJsonObject::createNewCls();
    _clsOwner owner;
    owner.m_object = json;
    LogNull quiet;  // the text has a key
    if (!json || !json->load(control.AuthSignature.getUtf8(), control.AuthSignature.getSizeUtf8(), quiet))
        return failWith(log, "AuthSignature isn't JSON.");
    if (!jsonSettings::areReadable(*json, {}, log)) return false;
    StringBuffer keyId, key, algorithm, names;
    key.setSecureBuf(true);
    if (!json->sbOfPathUtf8("keyId", keyId, quiet)) return failWith(log, "Missing keyId");
    if (!json->sbOfPathUtf8("algorithm", algorithm, quiet)) return failWith(log, "Missing algorithm");
    json->sbOfPathUtf8("hmacKey", key, quiet);
    algorithm.toLowerCase();

    DataBuffer text;
    if (!makeSigningText(*json, request, text, names, log)) return false;
    if (!algorithm.beginsWith("hmac-")) {
        log.LogError("HTTP Signature algorithm not yet supported.");
        log.LogDataSb("algorithm", algorithm);
        return false;
    }
    const int hashId = _zvHash::hashId(algorithm.getString(), log);
    if (hashId < 0) return false;
    out.append3("Signature keyId=\"", keyId.getString(), "\",algorithm=\"");
    out.append3(algorithm.getString(), "\",headers=\"", names.getString());
    out.append("\",signature=\"");
    appendHmacBase64(text.getData2(), text.getSize(), key, hashId, out);
    log.LogDataSize("httpSignatureHeaderVal", out.getSize());
    return out.appendChar('"');
}

bool HttpRequestBuilder::addOAuth1Header(HttpControl& control, const HttpOutgoing& request, StringBuffer& out,
                                         LogBase& log) {
    LogContextExitor context(log, "addOAuth1Header");
    StringBuffer url, verb(request.verb);
    verb.toUpperCase();
    buildFullUrl(request.origin.host.getString(), request.origin.tls, request.origin.port,
                 originFormOf(request.target.getString()), url);
    const bool hasForm =
        request.rqdType == kRqdEncoded && request.contentType.beginsWithIgnoreCase("application/x-www-form-urlencoded");
    return control.oauth1.signRequest(verb.getString(), url.getString(),
                                      hasForm ? request.request->reqData.encodedBody.getString() : nullptr, out, log);
}
