#include "http/client/ClsHttpRequest.h"

#include <initializer_list>
#include <memory>
#include <new>

#include "core/base/MethodCall.h"
#include "core/containers/_zvParamSet.h"
#include "core/progress/SocketParams.h"
#include "core/streams/ReplacingOutput.h"
#include "http/cookies/CookieMgr.h"
#include "http/HttpControl.h"
#include "http/signing/MwsSignature.h"
#include "net/options/_clsTls.h"
#include "objects/ClsBinData.h"
#include "objects/ClsStringBuilder.h"
#include "xml/ClsXml.h"

ClsHttpRequest* ClsHttpRequest::createNewCls() { return new (std::nothrow) ClsHttpRequest; }

void ClsHttpRequest::getText(const StringBuffer& from, XString& to) const {
    CritSecExitor lock(this);
    to.setFromSbUtf8(from);
}

void ClsHttpRequest::putText(const XString& from, StringBuffer& to) {
    CritSecExitor lock(this);
    to.setString(from.getUtf8());
}

void ClsHttpRequest::logRequest(LogBase& log) const {
    CritSecExitor lock(this);
    m_request.logRequest(log);
}

// ---- The start line ----

void ClsHttpRequest::get_HttpVerb(XString& out) const {
    CritSecExitor lock(this);
    m_request.getRequestVerb(emptiedText(out));
}

void ClsHttpRequest::put_HttpVerb(const XString& verb) {
    CritSecExitor lock(this);
    m_request.setRequestVerb(verb.getUtf8());
    if (m_request.isGetOrHead()) m_request.reqData.dropBody();
}

void ClsHttpRequest::put_Path(const XString& path) {
    MethodCall call(*this, "Path");
    m_log.LogDataX("path", path);
    put_PathUtf8(path.getUtf8());
}

void ClsHttpRequest::put_PathUtf8(const char* path) {
    CritSecExitor lock(this);
    m_request.setPathUtf8(path);
}

void ClsHttpRequest::SetFromUrl(const XString& url, bool clearParams) {
    MethodCall call(*this, "SetFromUrl");
    m_log.LogDataUrl("url", url.getUtf8());
    const bool isFilledForm =
        m_request.contentType.equals("application/x-www-form-urlencoded") && m_request.get_NumParams() > 0;
    setFromUrlUtf8(url.getUtf8(), isFilledForm, clearParams, m_log);
}

void ClsHttpRequest::setFromUrlUtf8(const char* url, bool keepQueryInPath, bool clearParams, LogBase& log) {
    CritSecExitor lock(this);
    m_originalUrl.setString(url);
    m_request.setFromFullUrlUtf8(url, keepQueryInPath, clearParams, log);
}

void ClsHttpRequest::use(const char* methodName, const char* verb, const char* contentType) {
    MethodCall call(*this, methodName);
    m_request.setRequestVerb(verb);
    if (contentType) m_request.contentType.setString(contentType);
}

void ClsHttpRequest::useWithoutBody(const char* methodName, const char* verb) {
    CritSecExitor lock(this);
    use(methodName, verb, nullptr);
    m_request.reqData.dropBody();
    m_request.removeHeaderField("Content-Type");
    m_request.removeHeaderField("Content-Length");
}

void ClsHttpRequest::UseXmlHttp(const XString& xml) {
    CritSecExitor lock(this);
    use("UseXmlHttp", "POST", "text/xml");
    m_request.loadXmlBody(xml);
}

// ---- Header fields ----

void ClsHttpRequest::get_ContentType(XString& out) const {
    getText(m_request.contentType, out);
    out.chopAtFirstChar(';');
    out.trim2();
}

void ClsHttpRequest::put_ContentType(const XString& type) {
    CritSecExitor lock(this);
    m_request.contentType.setString(type.getUtf8());
    m_request.contentType.trim2();
    m_request.explicitContentType = m_request.contentType.getSize() > 0;
}

bool ClsHttpRequest::get_SendCharset() const {
    CritSecExitor lock(this);
    return m_request.sendCharset;
}

void ClsHttpRequest::put_SendCharset(bool on) {
    CritSecExitor lock(this);
    m_request.sendCharset = on;
}

void ClsHttpRequest::get_EntireHeader(XString& out) {
    const PropertyRead read(*this);
    m_request.genHeaderX(false, out, m_log);
}

void ClsHttpRequest::put_EntireHeader(const XString& text) {
    MethodCall call(*this, "put_EntireHeader");
    m_request.setHeaderX(text, m_log);
    StringBuffer type;
    if (!m_request.mimeHeader.getMimeFieldUtf8("Content-Type", type) || type.getSize() == 0) return;
    m_request.contentType = type;
    m_request.explicitContentType = true;
}

int ClsHttpRequest::get_NumHeaderFields() const {
    CritSecExitor lock(this);
    return m_request.get_NumHeaderFields();
}

void ClsHttpRequest::setHeaderFieldUtf8(const char* name, const char* value) {
    CritSecExitor lock(this);
    m_request.setHeaderFieldUtf8(name, value, true, m_log);
}

bool ClsHttpRequest::hasHeaderField(const char* name) const {
    CritSecExitor lock(this);
    return m_request.hasHeaderField(name);
}

void ClsHttpRequest::logField(const XString& name, const XString& value) {
    StringBuffer shown;
    MimeField::appendMaskedValue(name.getUtf8(), value.getUtf8(), shown);
    m_log.LogDataX("name", name);
    m_log.LogDataSb("value", shown);
}

void ClsHttpRequest::AddHeader(const XString& name, const XString& value) {
    MethodCall call(*this, "AddHeader");
    logField(name, value);
    StringBuffer field(name.getUtf8());
    field.trim2();
    setHeaderFieldUtf8(field.getString(), value.getUtf8());
    if (field.equalsIgnoreCase("Content-Type")) m_request.explicitContentType = !value.isEmpty();
}

bool ClsHttpRequest::RemoveHeader(const XString& name) {
    MethodCall call(*this, "RemoveHeader");
    m_log.LogDataX("name", name);
    m_request.removeHeaderField(name.getUtf8());
    return true;
}

bool ClsHttpRequest::GetHeaderField(const XString& name, XString& out) {
    MethodCall call(*this, "GetHeaderField");
    return (m_request.getHeaderFieldUtf8(name.getUtf8(), emptiedText(out)) && !out.isEmpty()) ||
           notFound(m_log, "header field", name.getUtf8());
}

bool ClsHttpRequest::GetHeaderName(int index, XString& out) {
    MethodCall call(*this, "GetHeaderName");
    return m_request.getHeaderName(index, emptiedText(out)) || notFoundAt(m_log, "header field", index);
}

bool ClsHttpRequest::GetHeaderValue(int index, XString& out) {
    MethodCall call(*this, "GetHeaderValue");
    return m_request.getHeaderValue(index, emptiedText(out)) || notFoundAt(m_log, "header field", index);
}

void ClsHttpRequest::AddFirefoxFields() {
    CritSecExitor lock(this);
    setHeaderFieldUtf8("User-Agent", "Mozilla/5.0 (Windows NT 10.0; Win64; x64; rv:68.0) Gecko/20100101 Firefox/68.0");
    setHeaderFieldUtf8("Accept", "text/html,application/xhtml+xml,application/xml;q=0.9,*/*;q=0.8");
    setHeaderFieldUtf8("Accept-Language", "en-US,en;q=0.5");
    setHeaderFieldUtf8("Accept-Encoding", "gzip");
    setHeaderFieldUtf8("Connection", "keep-alive");
    setHeaderFieldUtf8("Upgrade-Insecure-Requests", "1");
}

bool ClsHttpRequest::AddCookies(const char* cookieDir, const char* domain, const char* path) {
    MethodCall call(*this, "AddCookies");
    StringBuffer host(domain), value;
    host.trim2();
    host.toLowerCase();
    if (host.charAt(0) == '.') host.removeChunk(0, 1);
    if (!cookieDir || !*cookieDir) return false;
    const std::unique_ptr<_zvCookieJar> jar(
        CookieMgr::LoadCookieJar(cookieDir, nullptr, host.getString(), path, m_log));
    if (!jar) return false;
    jar->GetCookieHeaderValue(host.getString(), true, path, value, m_log);
    value.trim2();
    if (value.getSize() > 0) setHeaderFieldUtf8("Cookie", value.getString());
    return true;
}

// ---- Parameters ----

int ClsHttpRequest::get_NumParams() const {
    CritSecExitor lock(this);
    return m_request.get_NumParams();
}

void ClsHttpRequest::addParam(const char* name, const char* value) {
    CritSecExitor lock(this);
    if (name) m_request.addRequestDataUtf8(name, value);
}

void ClsHttpRequest::AddParam(const XString& name, const XString& value) {
    MethodCall call(*this, "AddParam");
    m_log.LogDataX("name", name);
    for (const char* label : {"value", "valueQP"}) m_log.LogDataSize(label, value.getSizeUtf8());
    addParam(name.getUtf8(), value.getUtf8());
}

void ClsHttpRequest::AddParamInt(const XString& name, int value) {
    XString text;
    text.appendInt(value);
    AddParam(name, text);
}

void ClsHttpRequest::RemoveParam(const XString& name) {
    MethodCall call(*this, "RemoveParam");
    m_request.removeRequestDataUtf8(name.getUtf8());
}

void ClsHttpRequest::RemoveAllParams() {
    MethodCall call(*this, "RemoveAllParams");
    m_request.removeAllParams();
}

bool ClsHttpRequest::GetParam(const XString& name, XString& out) {
    MethodCall call(*this, "GetParam");
    return m_request.getParamUtf8(name.getUtf8(), emptiedText(out)) || notFound(m_log, "parameter", name.getUtf8());
}

bool ClsHttpRequest::GetParamName(int index, XString& out) {
    MethodCall call(*this, "GetParamName");
    out.clear();
    return m_request.getParamName(index, out) || notFoundAt(m_log, "parameter", index);
}

bool ClsHttpRequest::GetParamValue(int index, XString& out) {
    MethodCall call(*this, "GetParamValue");
    out.clear();
    return m_request.getParamValue(index, out) || notFoundAt(m_log, "parameter", index);
}

bool ClsHttpRequest::GetUrlEncodedParams(XString& out) {
    MethodCall call(*this, "GetUrlEncodedParams");
    m_request.getUrlEncodedParams(emptiedText(out));
    return true;
}

bool ClsHttpRequest::AddMwsSignature(const XString& domain, const XString& secretKey) {
    MethodCall call(*this, "AddMwsSignature");
    m_request.removeRequestDataUtf8("Signature");
    m_request.removeRequestDataUtf8("Timestamp");
    _zvParamSet params;
    MwsSignature made;
    if (!m_request.reqData.copyToParamSet(params, m_log) ||
        !made.compute(m_request.verb.getString(), domain.getUtf8(), m_request.path.getString(), secret(secretKey),
                      params, m_log))
        return false;
    addParam("Timestamp", made.timestamp.getString());
    addParam("Signature", made.signature.getString());
    return call.ends(true);
}

// ---- The body ----

bool ClsHttpRequest::setBody(const DataBuffer& bytes) {
    m_request.setAltBody(bytes);
    return m_request.reqData.altBody.getSize() == bytes.getSize();
}

bool ClsHttpRequest::LoadBodyFromString(const XString& text, const XString& charset) {
    MethodCall call(*this, "LoadBodyFromString");
    return call.ends(m_request.loadBodyFromString(text, charset.getUtf8(), m_log));
}

bool ClsHttpRequest::LoadBodyFromSb(ClsStringBuilder& text, const XString& charset) {
    MethodCall call(*this, "LoadBodyFromSb");
    return m_request.loadBodyFromString(text.m_str, charset.getUtf8(), m_log);
}

bool ClsHttpRequest::LoadBodyFromBytes(const DataBuffer& bytes) {
    MethodCall call(*this, "LoadBodyFromBytes");
    return call.ends(setBody(bytes));
}

bool ClsHttpRequest::LoadBodyFromBd(ClsBinData& data) {
    MethodCall call(*this, "LoadBodyFromBd");
    return call.ends(setBody(data.m_data));
}

bool ClsHttpRequest::LoadBodyFromFile(const XString& path) {
    MethodCall call(*this, "LoadBodyFromFile");
    DataBuffer bytes;
    if (!bytes.loadFileX(path, m_log)) return false;
    m_request.reqData.takeBody(bytes);
    return true;
}

bool ClsHttpRequest::StreamBodyFromFile(const XString& path) {
    MethodCall call(*this, "StreamBodyFromFile");
    m_log.LogDataX("path", path);
    m_request.reqData.setBodyFile(path.getUtf8());
    return call.ends(true);
}

bool ClsHttpRequest::StreamChunkFromFile(const XString& path, const XString& offset, const XString& numBytes) {
    MethodCall call(*this, "StreamChunkFromFile");
    m_log.LogDataX("path", path);
    m_log.LogDataX("offset", offset);
    m_log.LogDataX("numBytes", numBytes);
    const int64_t count = numBytes.getUtf8Sb().int64Value();
    m_request.reqData.setBodyFile(path.getUtf8(), offset.getUtf8Sb().int64Value(), count);
    return call.ends((count >= 0 && count <= UINT32_MAX) || failWith(m_log, "Max number of bytes is 4GB."));
}

// ---- Upload parts ----

bool ClsHttpRequest::addFile(const char* methodName, const XString& name, const XString& path,
                             const char* contentType) {
    MethodCall call(*this, methodName);
    return call.ends(m_request.addUploadFile(name.getUtf8(), path.getUtf8(), contentType, m_log));
}

bool ClsHttpRequest::AddFileForUpload(const XString& name, const XString& path) {
    return addFile("AddFileForUpload", name, path, nullptr);
}

bool ClsHttpRequest::AddFileForUpload2(const XString& name, const XString& path, const XString& contentType) {
    return addFile("AddFileForUpload2", name, path, contentType.getUtf8());
}

bool ClsHttpRequest::AddStringForUpload(const XString& name, const XString& filename, const XString& text,
                                        const XString& charset) {
    MethodCall call(*this, "AddStringForUpload");
    return m_request.addUploadString(name.getUtf8(), filename.getUtf8(), text, charset.getUtf8(), nullptr);
}

bool ClsHttpRequest::AddStringForUpload2(const XString& name, const XString& filename, const XString& text,
                                         const XString& charset, const XString& contentType) {
    MethodCall call(*this, "AddStringForUpload2");
    return m_request.addUploadString(name.getUtf8(), filename.getUtf8(), text, charset.getUtf8(),
                                     contentType.getUtf8());
}

bool ClsHttpRequest::addBytes(const char* methodName, const XString& name, const XString& filename,
                              const DataBuffer& bytes, const XString& contentType) {
    MethodCall call(*this, methodName);
    return m_request.addUploadBytes(name.getUtf8(), filename.getUtf8(), bytes, contentType.getUtf8());
}

bool ClsHttpRequest::AddBytesForUpload(const XString& name, const XString& filename, const DataBuffer& bytes) {
    return addBytes("AddBytesForUpload", name, filename, bytes, XString());
}

bool ClsHttpRequest::AddBytesForUpload2(const XString& name, const XString& filename, const DataBuffer& bytes,
                                        const XString& contentType) {
    return addBytes("AddBytesForUpload2", name, filename, bytes, contentType);
}

bool ClsHttpRequest::AddBdForUpload(const XString& name, const XString& filename, ClsBinData& data,
                                    const XString& contentType) {
    return addBytes("AddBdForUpload", name, filename, data.m_data, contentType);
}

bool ClsHttpRequest::AddSubHeader(int index, const XString& name, const XString& value) {
    MethodCall call(*this, "AddSubHeader");
    m_log.LogDataLong("index", index);
    logField(name, value);
    return call.ends(m_request.reqData.setSubHeaderFieldUtf8(index, name.getUtf8(), value.getUtf8(),
                                                             m_log.hasOption("AllowEmptyHeaders"), m_log));
}

// ---- Rendering ----

bool ClsHttpRequest::generateHead(StringBuffer& startLine, StringBuffer& header, int& rqdType) {
    HttpControl control;
    const _clsTls options;
    SocketParams params(nullptr);
    StringBuffer target;
    if (!m_request.generateRequestHeader(false, "DOMAIN", 80, false, nullptr, control, options, startLine, target,
                                         header, rqdType, m_log, params))
        return false;
    // Applications replace the word, which the engine has written as it writes all hosts.
    if (!m_request.hasHeaderField("Host")) header.replaceFirstOccurance("Host: domain\r\n", "Host: DOMAIN\r\n", false);
    return true;
}

bool ClsHttpRequest::GenerateRequestText(XString& out) {
    MethodCall call(*this, "GenerateRequestText");
    out.clear();
    StringBuffer startLine, header;
    DataBuffer body;
    SocketParams params(nullptr);
    int rqdType = kRqdNone;
    if (!generateHead(startLine, header, rqdType) || !m_request.reqData.genRequestBody(rqdType, body, params, m_log))
        return call.ends(false);
    body.replaceChar(0, ' ');
    out.appendSbUtf8(startLine);
    out.appendSbUtf8(header);
    out.appendFromEncodingDb(body, m_request.reqData.charsetThatHolds(m_request.charset.getString()));
    return call.ends(true);
}

bool ClsHttpRequest::GenerateRequestFile(const XString& path) {
    MethodCall call(*this, "GenerateRequestFile");
    StringBuffer startLine, header;
    int rqdType = kRqdNone;
    if (!generateHead(startLine, header, rqdType)) return false;
    ReplacingOutput file;
    if (!file.create(path.getUtf8(), m_log)) return false;
    SocketParams params(nullptr);
    const bool ok = file.writeSb(startLine, params, m_log) && file.writeSb(header, params, m_log) &&
                    m_request.reqData.genRequestBodyOut(rqdType, file, params, m_log);
    return call.ends(file.close(ok, m_log));
}

bool ClsHttpRequest::ToXml(XString& out) {
    MethodCall call(*this, "ToXml");
    ClsXml root;
    root.put_TagUtf8("httpRequest");
    m_request.toXml(root);
    return root.getXml(false, emptiedText(out));
}

bool ClsHttpRequest::FromXml(const XString& xml) {
    MethodCall call(*this, "FromXml");
    ClsXml root;
    if (!root.loadWhole(xml.getUtf8Sb(), true, m_log)) return call.ends(false);
    m_request.fromXml(root, m_log);
    return call.ends(true);
}
