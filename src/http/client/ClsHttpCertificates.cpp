// A server's certificate, OCSP and time stamps.
#include "asn1/Asn1.h"
#include "asn1/Asn1Build.h"
#include "asn1/Asn1Owner.h"
#include "asn1/Der.h"
#include "core/base/ClsRef.h"
#include "core/base/MethodCall.h"
#include "core/log/LogNull.h"
#include "crypto/hash/_zvHash.h"
#include "http/client/ClsHttp.h"
#include "http/client/Temporarily.h"
#include "json/ClsJsonObject.h"
#include "json/JsonSettings.h"
#include "net/connection/Socket2.h"
#include "net/url/UrlObject.h"
#include "objects/ClsBinData.h"
#include "pki/cert/ClsCert.h"
#include "pki/cms/timestamp/TimeStampProtocol.h"
#include "pki/x509/Certificate.h"
#include "pki/x509/X509Oids.h"

namespace {

// Object identifiers of the OCSP extension that lists the response types a client accepts, and of
// the basic type, the one that newRequestExtensions puts in that list.
constexpr char kAcceptableResponses[] = "1.3.6.1.5.5.7.48.1.4", kBasicResponse[] = "1.3.6.1.5.5.7.48.1.1";

// The error names the path as the description of the request does, with "[i]".
bool readCertMember(ClsJsonObject& description, const char* name, StringBuffer& out, LogBase& log) {
    // The "[i]" stays literal in the path and is resolved through the index that appendRequestList
    // sets with put_I, so that index must be set before this is called. A missing or empty
    // issuerKeyHash gives the error "No request[i].cert.issuerKeyHash".
    StringBuffer path("request[i].cert.");
    path.append(name);
    LogNull quiet;
    if (description.sbOfPathUtf8_nonEmpty(path.getString(), out, quiet)) return true;
    path.prepend("No ");
    return failWith(log, path.getString());
}

// Gives null when the text is not base64 or does not decode, so bad input never becomes an octet
// string.
Asn1* octetsOfBase64(const StringBuffer& text) {
    DataBuffer bytes;
    return text.isBase64() && bytes.appendEncoded(text.getString(), "base64") ? octetsOf(bytes) : nullptr;
}

// About the certificate at the description's index I.
Asn1* newSingleRequest(ClsJsonObject& description, LogBase& log) {
    LogNull quiet;
    StringBuffer hashName, hashOid, nameHash, keyHash, serialHex;
    // The hash algorithm is optional, so its absence goes to the quiet log and SHA-1 is used. The
    // three members read next are required and report to the real log.
    if (!readCertMember(description, "hashAlg", hashName, quiet)) hashName.setString("sha1");
    if (!readCertMember(description, "issuerNameHash", nameHash, log) ||
        !readCertMember(description, "issuerKeyHash", keyHash, log) ||
        !readCertMember(description, "serialNumber", serialHex, log))
        return nullptr;
    DataBuffer serial;
    if (!_zvHash::hashNameToOid(hashName.getString(), hashOid) || !serialHex.isHexidecimal()) return nullptr;
    serialHex.canonicalizeHexString();
    // Leading zero bytes are then dropped, because a DER integer must be minimal, but one byte is
    // kept for a zero serial: 0000A1 becomes A1, and 0000 becomes 00.
    serialHex.hexStringToBinary(serial);
    while (serial.getSize() > 1 && serial.firstByte() == 0) serial.removeHead(1);
    // The outer sequence is one request and the inner one its certificate ID. Readers tell the
    // fields apart by position, so the order must stay algorithm, issuer name hash, issuer key
    // hash, serial number.
    return sequenceOf(
        {sequenceOf({sequenceOf({Asn1::newOid(hashOid.getString()), Asn1::newNull()}), octetsOfBase64(nameHash),
                     octetsOfBase64(keyHash), Asn1::newUnsignedInteger2(serial.getData2(), serial.getSize())})});
}

bool appendRequestList(ClsJsonObject& description, Asn1* tbsRequest, LogBase& log) {
    LogNull quiet;
    // The index belongs to the caller's JSON object. It is saved here and put back after the loop,
    // also when an entry fails.
    const int count = description.sizeOfArray("request", quiet), formerIndex = description.get_I();
    log.LogDataLong("numRequests", count);
    // With no entries the request gets no list at all, and that counts as success.
    if (count <= 0) return true;
    // The empty list joins the tree before it is filled, so entries added later belong to the tree
    // that createOcspRequest owns. If joining fails, ok is false and the loop never touches the
    // list.
    Asn1* const list = Asn1::newSequence();
    bool ok = appendOrRelease(tbsRequest, list);
    for (int i = 0; ok && i < count; ++i) {
        description.put_I(i);
        ok = appendOrRelease(list, newSingleRequest(description, log));
    }
    description.put_I(formerIndex);
    return ok || failWith(log, "Invalid JSON.");
}

// An extension's value is an octet string holding DER, so the sequence of accepted types is
// encoded to bytes first and then wrapped.
Asn1* newRequestExtensions(ClsJsonObject& description, LogBase& log) {
    LogNull quiet;
    DataBuffer types;
    StringBuffer nonce;
    if (!encodeAndRelease(sequenceOf({Asn1::newOid(kBasicResponse)}), types, log)) return nullptr;
    Asn1* const acceptable = sequenceOf({Asn1::newOid(kAcceptableResponses), octetsOf(types)});
    // The nonce is optional: without one, the accepted response types are the only extension.
    if (!description.sbOfPathUtf8_nonEmpty("extensions.ocspNonce", nonce, quiet)) return sequenceOf({acceptable});
    log.LogDataSb("ocspNonce", nonce);
    return sequenceOf({acceptable, sequenceOf({Asn1::newOid(X509Oids::kOcspNonce), octetsOfBase64(nonce)})});
}

bool getHostOfArgument(const XString& domain, StringBuffer& host, LogBase& log) {
    host.setString(domain.getUtf8());
    if (!host.beginsWith("https://") && !host.beginsWith("http://") && !host.beginsWith("wss://") &&
        !host.beginsWith("ws://"))
        return true;
    // This is logged as an error, yet the call goes on as long as the URL can be parsed.
    log.LogError("The 1st arg SHOULD be a domain.  It should NOT be a URL.");
    log.LogDataUrl("arg1", host.getString());
    UrlObject url;
    if (!url.loadUrlUtf8(host.getString(), log))
        return failWith(log, "Sorry, unable to parse the malformed URL that was passed in arg1.");
    host = url.m_host;
    log.LogDataSb("extractedDomain", host);
    return true;
}

// Two different numbers are handled here: the responder's own status, which is only logged, and
// the status of the first certificate in the reply, which is returned. The result is -1 if either
// cannot be had.
int readCertStatus(const DataBuffer& reply, LogBase& log) {
    ClsJsonObject json;
    const int responseStatus = Der::parseOcspReply(reply, json, log);
    log.LogDataLong("ocspStatus", responseStatus);
    if (responseStatus > 0) ClsHttp::logOcspStatus(responseStatus, log);
    StringBuffer text;
    json.put_EmitCompact(false);
    json.emitToSb(text, log);
    log.LogDataSb("sbReplyJson", text);

    constexpr char kPath[] = "response.cert[0].status";
    LogNull quiet;
    // A responder that refuses, for example with 3 for "try later", sends no certificate entry.
    // Its text is logged above, and the result here is still -1.
    if (responseStatus < 0 || !json.hasMember(kPath, quiet)) {
        log.LogError(responseStatus < 0 ? "Invalid OCSP reply" : "Cert status not found in the OCSP reply.");
        return -1;
    }
    const int status = json.intOf(kPath, log);
    log.LogDataLong("certStatus", status);
    return status;
}

}  // namespace

// ---- The server's certificate ----

Certificate* ClsHttp::fetchServerCert(const StringBuffer& host, int port, ProgressEvent* progress) {
    m_log.LogDataSb("domain", host);
    m_log.LogDataLong("port", port);
    m_control.percentDoneOnReceive = true;
    const auto socket = ClsRef<Socket2>::sharing(Socket2::createNewSocket2());
    if (!socket) return nullptr;
    const auto timeoutMs = static_cast<unsigned int>(m_control.ReadTimeoutMs);
    // Connecting is enough to obtain the certificate, so no HTTP request is sent.
    if (!callEngine(progress, m_log, [&](SocketParams& params) {
            return socket->socket2Connect(host, port, true, *this, timeoutMs, params, m_log);
        }))
        return nullptr;
    Certificate* const cert = socket->getRemoteServerCerts(getSystemCertsPtr(), &m_log);
    if (cert) {
        // The extra reference is for the caller, who must release it; both callers do so by
        // holding the result in a ClsRef.
        cert->incRefCount();
    } else {
        m_log.LogError("No SSL certificate.");
    }
    socket->sockCloseNoLogging(Farewell::kTls, timeoutMs);
    return cert;
}

ClsCert* ClsHttp::GetServerSslCert(const XString& domain, int port, ProgressEvent* progress) {
    MethodCall call(*this, "GetServerSslCert");
    // Verification is off for this call, so a certificate that would fail it can still be fetched
    // and examined. OcspCheck does not do this.
    const Temporarily<Choice> unverified(m_requireSslCertVerify, Choice::kNo);
    XString pins;  // nobody can look up a new pin by the old one
    pins.copyFromX(m_tlsPinSet);
    m_tlsPinSet.clear();
    const ClsRef<Certificate> cert(fetchServerCert(domain.getUtf8Sb(), port, progress));
    // A failed fetch returns null instead of leaving this method, so the pins are put back on that
    // path too.
    m_tlsPinSet.copyFromX(pins);
    ClsCert* const result = cert ? ClsCert::createFromCert(cert.get(), m_log) : nullptr;
    if (result) result->setSystemCerts(getSystemCertsPtr());
    return call.ends(result);
}

// ---- OCSP ----

bool ClsHttp::createOcspRequest(ClsJsonObject& description, DataBuffer& out, LogBase& log) {
    LogContextExitor context(log, "createOcspRequest");
    // Cleared first, so a failure while the tree is being built leaves no bytes of an earlier
    // request.
    out.clear();
    // The tree starts as the outer request around its body, which holds version 0 under tag 0. The
    // owner frees the whole tree, so tbsRequest is only borrowed from it.
    const Asn1Owner request(sequenceOf({sequenceOf({taggedOf(0, {Asn1::newInteger(0)})})}));
    Asn1* const tbsRequest = request ? request->getAsnPart(0) : nullptr;
    // The order of these steps is the order of the fields: version, request list, then extensions
    // under tag 2. Encoding comes last, once every part is in place.
    return tbsRequest && appendRequestList(description, tbsRequest, log) &&
           appendOrRelease(tbsRequest, taggedOf(2, {newRequestExtensions(description, log)})) &&
           request->EncodeToDer(out, false, log);
}

bool ClsHttp::CreateOcspRequest(ClsJsonObject& description, ClsBinData& out) {
    MethodCall call(*this, "CreateOcspRequest");
    return call.ends(jsonSettings::areReadable(description, {}, m_log) &&
                     createOcspRequest(description, out.m_data, m_log));
}

// Returns the responder's status, numbered as in logOcspStatus, and not that of a certificate,
// which has to be read from the JSON.
int ClsHttp::ParseOcspReply(ClsBinData& reply, ClsJsonObject& out) {
    MethodCall call(*this, "ParseOcspReply");
    out.clear(m_log);
    return Der::parseOcspReply(reply.m_data, out, m_log);
}

void ClsHttp::logOcspStatus(int status, LogBase& log) {
    // The status is the index into this table, so the order matters and the range check below must
    // follow its length. A negative status gets the fallback text.
    static constexpr const char* kTexts[] = {
        "OCSP status 0:  Successful - Response has valid confirmations.",
        "OCSP_status 1:  Malformed request - Illegal confirmation request.",
        "OCSP_status 2:  Internal error - Internal error in issuer.",
        "OCSP_status 3:  Try later -  Try again later.",
        "OCSP_status 4:  Not used - This value is never returned.",
        "OCSP_status 5:  Sig required - Must sign the request.",
        "OCSP_status 6:  Unauthorized - Request unauthorized.",
    };
    log.LogInfo(status >= 0 && status <= 6 ? kTexts[status] : "The response does not contain a valid OCSP reply.");
}

bool ClsHttp::fetchOcspReplyFor(Certificate& cert, DataBuffer& reply, ProgressEvent* progress) {
    XString text;
    StringBuffer url;
    cert.getSubjectDN(text, m_log);
    m_log.LogDataX("serverCertSubjectDN", text);
    if (!cert.getOcspUrl(url, m_log)) return failWith(m_log, "Cert has no OCSP URL.");
    if (cert.isIssuerSelf(m_log)) m_log.LogInfo("The server's certificate is self-issued.");
    SystemCerts* const repository = getSystemCertsPtr();
    // The issuer has to be found before the check, since an OCSP request identifies a certificate
    // by hashes of its issuer's name and key.
    if (!repository || !cert.findIssuerCertificate(*repository, m_log))
        return failWith(m_log, "Failed to get issuer cert.");
    if (cert.getSerialNumber(text, m_log)) m_log.LogDataX("certSerialHex", text);
    // Clears the result of earlier requests, so that the complete flag read below speaks of this
    // POST: set, the answer came but was not usable; unset, the POST itself failed.
    clearLastResult();
    return cert.doOcspCheck(*this, url.getString(), *repository, reply, m_log, progress) ||
           failWith(m_log, m_lastResult.complete ? "Invalid OCSP reply" : "POST to OCSP URL failed.");
}

int ClsHttp::OcspCheck(const XString& domain, int port, ProgressEvent* progress) {
    MethodCall call(*this, "OcspCheck");
    StringBuffer host;
    // If no host can be extracted, nothing is connected, and the null certificate leads to -1
    // below.
    const ClsRef<Certificate> cert(getHostOfArgument(domain, host, m_log) ? fetchServerCert(host, port, progress)
                                                                          : nullptr);
    DataBuffer reply;
    const int status = cert && fetchOcspReplyFor(*cert, reply, progress) ? readCertStatus(reply, m_log) : -1;
    // Success means that a status was obtained, whatever it says about the certificate, and that
    // the HTTP code was below 400. The last result is consulted only after a status was found; the
    // status is returned either way.
    call.ends(status >= 0 && m_lastResult.getStatusCode() < 400);
    return status;
}

// ---- Time stamps ----

bool ClsHttp::CreateTimestampRequest(const XString& hashAlg, const XString& hashBase64, const XString& policyOid,
                                     bool addNonce, bool requestCert, ClsBinData& out) {
    MethodCall call(*this, "CreateTimestampRequest");
    // This only builds the request bytes in the output object; sending them to a time stamp server
    // is a separate step for the caller.
    return call.ends(TimeStampProtocol::createTimestampRequest(
        hashAlg.getUtf8(), hashBase64.getUtf8(), policyOid.getUtf8(), addNonce, requestCert, out.m_data, m_log));
}

int ClsHttp::VerifyTimestampReply(ClsBinData& reply, ClsCert& authority) {
    MethodCall call(*this, "VerifyTimestampReply");
    m_log.clearLastJsonData();
    // The token is received only because the protocol function hands it out; it is dropped on
    // return, and the caller gets the result number alone.
    DataBuffer token;
    const int result = TimeStampProtocol::verifyTimestampReply(reply.m_data, &authority, *this, token, m_log);
    m_log.LogDataLong("retval", result);
    return result;
}
