/*
 * Builds the Authorization value of a request for both signature versions. Each version reduces
 * the request to a fixed text and signs that with the secret key. Version 2 takes one HMAC-SHA1 of
 * the text. Version 4 hashes the text, wraps the hash with the time stamp and scope, and signs the
 * result with a derived key that is kept between calls. Version 4 also writes into the header, so
 * the signed fields must stay unchanged from then until the request is sent.
 */
#include "http/signing/_zvAwsS3.h"

#include <map>

#include "core/base/Wipe.h"
#include "core/codings/_zvUrlEncode.h"
#include "core/platform/Psdk.h"
#include "core/text/CodePages.h"
#include "core/time/ZelvaneSysTime.h"
#include "http/HttpText.h"
#include "http/Pieces.h"
#include "http/request/_zvHttpRequest.h"
#include "http/signing/SigningText.h"

namespace {

// Lower-case names in their order, each with all its values.
using Fields = std::map<std::string, std::string>;

// Lowering the name first lets fields that differ only in case meet under one key. X-Amz-Meta-A
// with 1 and then x-amz-meta-a with 2 become x-amz-meta-a with "1,2", in header order.
void collect(const MimeField& field, const StringBuffer& value, Fields& fields) {
    StringBuffer name(field.getNameSb());
    name.toLowerCase();
    const auto [place, isNew] = fields.emplace(name.getString(), value.getString());
    if (!isNew) place->second.append(",").append(value.getString());
}

// The map's order makes the lines sorted by name. Each line, the last one too, ends in a line
// feed, and the callers count on that.
void appendLines(const Fields& fields, StringBuffer& out) {
    for (const auto& [name, value] : fields) out.append((name + ":" + value + "\n").c_str());
}

bool isAmzField(const MimeField& field) { return field.getNameSb().beginsWithIgnoreCase("x-amz-"); }

void constuctAmzHeaders(const MimeHeader& header, StringBuffer& out) {
    Fields fields;
    for (int i = 0; i < header.getNumFields(); ++i) {
        const MimeField& field = *header.getMimeField(i);
        // x-amz-date is left out because awsAuthHeaderV2 has already put its value on the date
        // line.
        if (isAmzField(field) && !field.nameEquals("x-amz-date")) collect(field, field.getValueSb(), fields);
    }
    appendLines(fields, out);
}

bool constuctAmzHeadersV4(MimeHeader& header, StringBuffer& lines, StringBuffer& names, LogBase& log) {
    Fields fields;
    for (int i = 0; i < header.getNumFields(); ++i) {
        MimeField& field = *header.getMimeField(i);
        // Only these fields are signed. Others, such as User-Agent, may still change after signing
        // without spoiling the signature.
        if (!isAmzField(field) && !field.nameEquals("host") && !field.nameEquals("content-type") &&
            !field.nameEquals("content-md5"))
            continue;
        // A folded value would bring line breaks into a text that has one line for each field. The
        // setting stays on the field after this call.
        field.m_allowFolding = false;
        StringBuffer value;
        field.emitMfEncodedValue(value, kUtf8, header.m_control, log);
        // Tabs become spaces first, so that the trimming after it has to deal with spaces alone.
        value.replaceCharAnsi('\t', ' ');
        value.trimInsideSpaces();
        value.trim2();
        collect(field, value, fields);
    }
    // The names were lowered in collect, so the lookup works whatever their case in the header.
    // awsAuthHeaderV4 sets x-amz-content-sha256 just before this call, while Host has to be there
    // already.
    if (!fields.count("host"))
        return failWith(log, "The AWS Signature Version 4 algorithm requires the HOST header to be present.");
    if (!fields.count("x-amz-content-sha256"))
        return failWith(
            log, "The AWS Signature Version 4 algorithm requires the x-amz-content-sha256 header to be present.");
    appendLines(fields, lines);
    // The names come from the same map as the lines, so both have the same order, as the signature
    // format demands: host;x-amz-content-sha256;x-amz-date.
    for (const auto& field : fields) names.append2(names.getSize() > 0 ? ";" : "", field.first.c_str());
    if (log.m_verboseLogging) {
        logMaskedHeader("sbAmzHeaders", lines, log);
        log.LogDataSb("sbSignedHeaders", names);
    }
    return true;
}

void appendResource(const char* resource, StringBuffer& out) {
    // The query is copied before the path is chopped, since the chop would cut it off.
    StringBuffer path(resource), query(path.findFirstChar('?'));
    path.chopAtFirstChar('?');
    path.awsNormalizeUriUtf8();
    query.awsNormalizeQueryParams();
    out.append2(path.getString(), query.getString());
}

// Names and values are encoded one by one before the sort, because the order has to be that of the
// encoded forms. With decodeValues, x=%41 gives x=A; without it the escape is kept and the result
// is x=%41. Names keep their escapes in both cases.
void appendCanonicalQuery(const char* query, bool decodeValues, StringBuffer& out) {
    SignedPairs pairs;
    for (const StringBuffer& piece : Pieces(query, '&', Pieces::kOutsideQuotes)) {
        const NameAndValue pair(piece);
        StringBuffer name, value;
        _zvAwsS3::uriEncode(pair.name.getString(), name);
        if (decodeValues) {
            DataBuffer plain;
            _zvUrlEncode::urlDecode(pair.value.getString(), plain);
            _zvUrlEncode::urlEncodeOAuth1(plain.getData2(), plain.getSize(), value);
        } else {
            _zvAwsS3::uriEncode(pair.value.getString(), value);
        }
        pairs.emplace_back(name.getString(), value.getString());
    }
    appendSortedQuery(pairs, out);
}

}  // namespace

_zvAwsS3::_zvAwsS3() {
    // m_signingKeyFor ends with the secret itself, so it is marked in the same way as secretKey.
    secretKey.setSecureBuf(true);
    m_signingKeyFor.setSecureBuf(true);
}

// The derived key lies in a plain array, so it has to be wiped here. It signs for its scope just
// as the secret would.
_zvAwsS3::~_zvAwsS3() { wipeMemory(m_signingKey, sizeof m_signingKey); }

// ---- Version 2 ----

bool _zvAwsS3::awsAuthHeaderV2(const char* verb, const MimeHeader& header, const char* resource,
                               const unsigned char* body, unsigned int bodyLen, const char* contentMd5,
                               const char* contentType, const char* date, StringBuffer& outContentMd5,
                               StringBuffer& outAuthValue, LogBase& log) const {
    // The given MD5 stands only when there is no body to digest. The caller gets back the value
    // that was signed, which is the one to send.
    outContentMd5.setString(contentMd5);
    if (body && bodyLen > 0) {
        DataBuffer bytes;
        bytes.borrowData(body, bodyLen);
        _zvHttpRequest::digestMd5ToBase64(bytes, outContentMd5);
    }
    StringBuffer amzDate, text;
    header.getMimeFieldUtf8("x-amz-date", amzDate);
    // Each of the four gets its line even when it is empty, since the server tells them apart by
    // position. A GET without MD5 and type gives GET, two empty lines and the date. An x-amz-date
    // field takes the place of the date argument.
    for (const char* line :
         {verb, outContentMd5.getString(), contentType, amzDate.getSize() > 0 ? amzDate.getString() : date})
        text.append2(line, "\n");
    constuctAmzHeaders(header, text);
    appendResource(resource, text);
    if (log.m_verboseLogging) {
        if (resource) {
            log.LogData("resource", resource);
        } else {
            log.LogInfo("resource is NULL.");
        }
        logMaskedHeader("stringToSign", text, log);
    }
    outAuthValue.clear();
    outAuthValue.append3("AWS ", accessKey.getString(), ":");
    computeSignature(text, outAuthValue);
    return true;
}

void _zvAwsS3::computeSignature(const StringBuffer& stringToSign, StringBuffer& out) const {
    // The 20 bytes of the MAC become 28 Base64 characters.
    appendHmacBase64(stringToSign.getString(), stringToSign.getSize(), secretKey, _zvHash::idSha1, out);
}

// ---- Version 4 ----

bool _zvAwsS3::awsAuthHeaderV4(const char* verb, const char* canonicalUri, const char* queryString, MimeHeader& header,
                               const unsigned char* body, unsigned int bodyLen, StringBuffer& payloadHash,
                               StringBuffer& outAuthValue, LogBase& log) {
    if (log.m_verboseLogging) {
        log.LogData("canonicalUri", canonicalUri);
        log.LogData("canonicalQueryString", queryString);
    }
    // The same time stamp goes into the header, the scope and the signed text, so it is taken
    // once. Both replaceMimeFieldUtf8 calls must come before constuctAmzHeadersV4, which collects
    // what the header holds at that moment.
    StringBuffer timestamp, lines, names;
    appendTimestamp(timestamp, log);
    header.replaceMimeFieldUtf8("x-amz-date", timestamp.getString(), log);
    // A hash that the caller supplies is signed as it is. A null body counts as zero bytes,
    // whatever bodyLen says.
    if (payloadHash.getSize() == 0) hexSha256(body, body ? bodyLen : 0, payloadHash);
    header.replaceMimeFieldUtf8("x-amz-content-sha256", payloadHash.getString(), log);
    if (!constuctAmzHeadersV4(header, lines, names, log)) return false;

    StringBuffer request(verb), path(canonicalUri);
    request.trim2();
    request.toUpperCase();
    path.awsNormalizeUriUtf8();
    request.append3("\n", path.getString(), "\n");
    uriEncodeQueryStr(queryString, request);
    // The header lines already end in a line feed, so the one put before the names makes the empty
    // line that the format wants between them.
    for (const StringBuffer* line : {&lines, &names, &payloadHash}) request.append2("\n", line->getString());
    if (log.m_verboseLogging) logMaskedHeader("canonicalRequest", request, log);

    outAuthValue.clear();
    outAuthValue.append3("AWS4-HMAC-SHA256 Credential=", accessKey.getString(), "/");
    appendScope(timestamp, outAuthValue);
    outAuthValue.append3(",SignedHeaders=", names.getString(), ",Signature=");
    computeSignatureV4(timestamp, request, outAuthValue, log);
    log.LogDataSize("authHeaderValue", outAuthValue.getSize());
    return true;
}

void _zvAwsS3::computeSignatureV4(const StringBuffer& timestamp, const StringBuffer& canonicalRequest,
                                  StringBuffer& out, LogBase& log) {
    // The signed text has four lines: the algorithm, the time stamp, the scope and the hex hash of
    // the canonical request.
    StringBuffer scope, text, keyFor;
    appendScope(timestamp, scope);
    text.append3("AWS4-HMAC-SHA256\n", timestamp.getString(), "\n");
    text.append2(scope.getString(), "\n");
    hexSha256(canonicalRequest, text);
    if (log.m_verboseLogging) log.LogDataSb("stringToSign", text);

    keyFor.setSecureBuf(true);
    // Scope and secret together decide the derived key. A new day, region, service or secret
    // therefore makes the comparison fail and the key is derived again; otherwise the kept one
    // serves.
    keyFor.append3(scope.getString(), "\n", secretKey.getString());
    if (!keyFor.equals(m_signingKeyFor)) {
        DataBuffer key;
        key.m_secure = true;
        key.appendStr("AWS4");
        key.append(secretKey);
        StringBuffer day(timestamp);
        day.chopAt(8);
        // Each HMAC is the key of the next: "AWS4" and the secret sign the day, that result signs
        // the region, then the service, then the closing word. After the last step m_signingKey
        // holds the final key.
        for (const char* step : {day.getString(), region.getString(), service.getString(), "aws4_request"}) {
            Hmac::sha256_hmac(key.getData2(), key.getSize(), step, static_cast<unsigned int>(strlen(step)),
                              m_signingKey);
            key.copyData(m_signingKey, kKeySize);
        }
        // This is set only after the derivation, so it describes the key that m_signingKey now
        // holds.
        m_signingKeyFor.setString(keyFor);
    }
    unsigned char signature[kKeySize];
    Hmac::sha256_hmac(m_signingKey, kKeySize, text.getString(), text.getSize(), signature);
    DataBuffer::toHexString2(signature, kKeySize, false, out, true);
}

void _zvAwsS3::appendScope(const StringBuffer& timestamp, StringBuffer& out) const {
    // The first eight characters are the day: 20240102T030405Z gives
    // 20240102/us-east-1/s3/aws4_request with the default region and service.
    out.appendN(timestamp.getString(), std::min(timestamp.getSize(), 8u));
    out.append3("/", region.getString(), "/");
    out.append2(service.getString(), "/aws4_request");
}

void _zvAwsS3::appendTimestamp(StringBuffer& out, const LogBase& log) {
    ZelvaneSysTime now;
    // The skew is in seconds and is subtracted: with 300, the time stamp lies five minutes behind
    // this machine's clock.
    now.fromUnixTime(false, Psdk::getCurrentUnixTime() - log.amzClockSkew);
    now.getIso8601Timestamp(out);
}

// ---- Encodings ----

bool _zvAwsS3::uriEncode(const char* text, StringBuffer& out) {
    // Encodes up to the next percent sign, then copies that sign and the two characters after it,
    // raising a to f to upper case. So "a b%2fc" gives "a%20b%2Fc", and no escape is encoded
    // twice. The test of *text ends the copying when the text stops right after a percent sign.
    // Null adds nothing.
    while (text && *text) {
        const auto plain = static_cast<unsigned int>(strcspn(text, "%"));
        _zvUrlEncode::urlEncodeOAuth1(text, plain, out);
        text += plain;
        for (int i = 0; i < 3 && *text; ++i, ++text)
            out.appendChar(*text >= 'a' && *text <= 'f' ? *text - 'a' + 'A' : *text);
    }
    return true;
}

void _zvAwsS3::uriEncodeQueryStr(const char* query, StringBuffer& out) { appendCanonicalQuery(query, false, out); }

bool _zvAwsS3::buildAwsCanonicalQueryParams(const char* query, StringBuffer& out, LogBase& log) {
    // The output may already hold text, so only the growth is logged.
    const unsigned int before = out.getSize();
    appendCanonicalQuery(query, true, out);
    log.LogDataSize("canonicalizedQueryParams", out.getSize() - before);
    return true;
}

void _zvAwsS3::hexSha256(const StringBuffer& text, StringBuffer& out) {
    hexSha256(text.getString(), text.getSize(), out);
}
void _zvAwsS3::hexSha256(const void* data, unsigned int n, StringBuffer& out) {
    appendHexDigest(data, n, _zvHash::idSha256, out);
}
