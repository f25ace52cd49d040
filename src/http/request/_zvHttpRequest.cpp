/*
 * Keeps the verb, path, header fields and content type of an HTTP request next to its parameters
 * and body in reqData, and decides which of these become the body that is sent. Callers fill it by
 * the setters or in one go by buildTextRequest and buildBinaryRequest. getRqdType then picks the
 * kind of body from hasOwnBody, the verb and the content type, and checkItems refuses parameters
 * and uploads that this kind can't carry. Host and Content-Type live in members of their own,
 * outside mimeHeader, so fields are best set and read through the methods here.
 */
#include "http/request/_zvHttpRequest.h"

#include "codec/gzip/Gzip.h"
#include "core/codings/ContentCoding.h"
#include "core/log/LogNull.h"
#include "core/text/_zvCharset.h"
#include "core/text/CharsetNaming.h"
#include "core/text/CodePages.h"
#include "crypto/hash/_zvHash.h"
#include "http/HttpText.h"
#include "http/Pieces.h"
#include "mime/header/MimeText.h"
#include "net/url/UrlObject.h"
#include "net/url/ZelvaneUrl.h"
#include "xml/ClsXml.h"

_zvHttpRequest::_zvHttpRequest() {
    mimeHeader.m_control.m_httpHeader = true;
    CharsetNaming::GetAnsiCharset(charset);
}

// The delegated constructor sets the ANSI charset first; this one then replaces it with UTF-8 and
// starts without a path.
_zvHttpRequest::_zvHttpRequest(const char* userAgent) : _zvHttpRequest() {
    charset.setString("utf-8");
    path.clear();
    LogNull quiet;
    mimeHeader.replaceMimeFieldUtf8("User-Agent", userAgent, quiet);
    mimeHeader.replaceMimeFieldUtf8("Connection", "Keep-Alive", quiet);
}

// The header fields, the host and the content type of this request stay as they are, and the
// version becomes 1.1 whatever the other one has.
void _zvHttpRequest::copyFrom(const _zvHttpRequest& other) {
    verb = other.verb;
    path = other.path;
    reqData.copyFrom(other.reqData);
    sendCharset = other.sendCharset;
    charset = other.charset;
    explicitContentType = other.explicitContentType;
    httpVersion.setString("1.1");
}

// ---- Verb and path ----

void _zvHttpRequest::setRequestVerb(const char* text) {
    // The verb is trimmed in place, with the member as its own output: " PUT " becomes "PUT" and a
    // blank text becomes "GET". Upper and lower case are kept.
    verb.setString(text);
    getRequestVerb(verb);
}

void _zvHttpRequest::getRequestVerb(StringBuffer& out) const {
    out.setString(verb.getString());
    out.trim2();
    if (out.getSize() == 0) out.append("GET");
}

void _zvHttpRequest::setPathUtf8(const char* text) {
    path.setString(text);
    path.trim2();
    // Backslashes are turned only when the path starts with one: \a\b becomes /a/b, while a\b
    // becomes /a\b. An empty path ends up as a single slash.
    if (path.charAt(0) == '\\') path.replaceCharAnsi('\\', '/');
    if (path.charAt(0) != '/') path.prepend("/");
}

void _zvHttpRequest::setPathFromUrl(const UrlObject& url) {
    StringBuffer whole;
    url.getPathWithExtra(whole);
    setPathUtf8(whole.getString());
}

bool _zvHttpRequest::setFromFullUrlUtf8(const char* url, bool keepQueryInPath, bool clearParams, LogBase& log) {
    UrlObject parts;
    // With the query kept in the path, the parameters stay untouched, even when clearParams is
    // set.
    if (keepQueryInPath) {
        parts.loadUrlUtf8(url, log);
        setPathFromUrl(parts);
        return true;
    }
    StringBuffer trimmed(url);
    trimmed.trim2();
    ZelvaneUrl::crackHttpUrl(trimmed.getString(), parts);
    if (clearParams) removeAllParams();
    path.setString(parts.m_path.getSize() > 0 ? parts.m_path.getString() : "/");
    // The query is cut at each & outside quotes, and the pieces are added as they were written:
    // /p?a=1&b=2 gives the path /p and the parameters a=1 and b=2.
    for (const StringBuffer& piece : Pieces(parts.m_query, '&', Pieces::kOutsideQuotes)) reqData.addWrittenParam(piece);
    return true;
}

// ---- Header fields ----

void _zvHttpRequest::setHeaderFieldUtf8(const char* name, const char* value, bool allowEmpty, LogBase& log) {
    // Host and Content-Type go to their own members, where allowEmpty has no effect. An empty name
    // and Content-Length are dropped without a message, since the length follows from the body
    // that is sent.
    StringBuffer field(name);
    field.trim2();
    if (field.equalsIgnoreCase("Host")) {
        m_host.setString(value);
    } else if (field.equalsIgnoreCase("Content-Type")) {
        contentType.setString(value);
    } else if (field.getSize() > 0 && !field.equalsIgnoreCase("Content-Length")) {
        mimeHeader.replaceMimeFieldUtf8_a(field.getString(), value ? value : "", false, allowEmpty, log);
    }
}

bool _zvHttpRequest::getHeaderFieldUtf8(const char* name, StringBuffer& out) const {
    // Unlike the setter, this doesn't trim the name, so it must come without blanks around it. An
    // empty Host or Content-Type counts as missing.
    const StringBuffer field(name);
    out.clear();
    if (field.equalsIgnoreCase("Host")) return out.append(m_host) && out.getSize() > 0;
    if (field.equalsIgnoreCase("Content-Type")) return out.append(contentType) && out.getSize() > 0;
    return mimeHeader.getMimeFieldUtf8(name, out);
}

bool _zvHttpRequest::hasHeaderField(const char* name) const {
    StringBuffer value;
    return getHeaderFieldUtf8(name, value);
}

// The index runs over mimeHeader alone, so a host or content type that was set by
// setHeaderFieldUtf8 doesn't turn up here.
bool _zvHttpRequest::getHeaderName(int i, StringBuffer& out) const {
    out.clear();
    return mimeHeader.getFieldNameUtf8(i, out);
}

bool _zvHttpRequest::getHeaderValue(int i, StringBuffer& out) const {
    out.clear();
    return mimeHeader.getFieldValueUtf8(i, out);
}

void _zvHttpRequest::setHeaderX(const XString& text, LogBase& log) {
    mimeHeader.loadMimeHeaderText(text.getUtf8(), nullptr, kUtf8, nullptr, log);
}

// A Digest answer is computed from the verb and the URI of one request, so it can't be carried
// over to another. Credentials of other schemes, such as Basic, stay.
void _zvHttpRequest::checkRemoveDigestAuthHeader() {
    const MimeField* const field = mimeHeader.getMimeFieldByName("Authorization");
    if (field && field->getValueSb().beginsWithIgnoreCase("Digest")) removeHeaderField("Authorization");
}

// ---- Parameters and upload parts ----

// Names are read from files, too.
static StringBuffer withoutLineEnds(const char* name) {
    // Line ends go from both ends and stay inside the name: "\r\nid\n" becomes "id". The name must
    // not be null.
    StringBuffer clean(name + strspn(name, "\r\n"));
    clean.trimTrailingCRLFs();
    return clean;
}

void _zvHttpRequest::addRequestDataUtf8(const char* name, const char* value) {
    reqData.addRequestParamUtf8(withoutLineEnds(name).getString(), value);
    // Marks the parameters as newer than a body that was set before, which lets a multipart
    // request be made from them: see hasOwnBody.
    reqData.hasNewerItems = true;
}
// The name is cleaned as it is on adding; otherwise a name that was added with a line end could
// not be removed by the same text.
void _zvHttpRequest::removeRequestDataUtf8(const char* name) {
    reqData.removeRequestParamUtf8(withoutLineEnds(name).getString());
}
bool _zvHttpRequest::getParam(const char* name, XString& out) const { return getParamUtf8(name, out.getUtf8Sb_rw()); }
bool _zvHttpRequest::getParamName(int i, XString& out) const { return reqData.getParamNameUtf8(i, out.getUtf8Sb_rw()); }
bool _zvHttpRequest::getParamValue(int i, XString& out) const {
    return reqData.getParamValueUtf8(i, out.getUtf8Sb_rw());
}

// This isn't const because getEncodedData2 also replaces reqData.encodedBody. Without parameters,
// the output is empty and encodedBody stays as it was.
void _zvHttpRequest::getUrlEncodedParams(StringBuffer& out) {
    out.clear();
    if (get_NumParams() > 0) reqData.getEncodedData2(out, charset.getString());
}

// strUtf8 keeps its default of false, which makes the item an upload whose bytes go out unchanged.
// The caller owns the item until addRequestItem takes it.
static HttpRequestItem* newPart(const char* name, const char* filename, const char* type) {
    HttpRequestItem* const item = HttpRequestItem::createNewObject();
    if (!item) return nullptr;
    item->name.append(name);
    item->filename.append(filename);
    item->contentType.append(type);
    item->contentType.trim2();
    return item;
}

bool _zvHttpRequest::addUploadBytes(const char* name, const char* filename, const DataBuffer& bytes, const char* type) {
    HttpRequestItem* const item = newPart(name, filename, type);
    reqData.hasNewerItems = true;
    // addRequestItem owns the item from the call on, also when it fails, so the delete below is
    // only for an item that never got there. It may be null.
    if (item && item->data.append(bytes)) return reqData.addRequestItem(item);
    delete item;
    return false;
}

bool _zvHttpRequest::addUploadFile(const char* name, const char* localPath, const char* type, LogBase& log) {
    log.LogData("name", name);
    log.LogData("localFilePath", localPath);
    if (!localPath || !*localPath) return failWith(log, "The path of a file to upload is empty.");
    HttpRequestItem* const item = newPart(name, localPath, type);
    // The file isn't opened here: a missing one shows up only when the sizes are counted. Its
    // whole path is kept, and the part's header later names just the last component.
    if (item) item->stream = true;
    reqData.hasNewerItems = true;
    return reqData.addRequestItem(item);
}

bool _zvHttpRequest::addUploadString(const char* name, const char* filename, const XString& text,
                                     const char* charsetName, const char* type) {
    // An unknown charset name gives 0 and so means UTF-8.
    const int codePage = CharsetNaming::GetCodePage_p(charsetName);
    DataBuffer bytes;
    if (text.getConverted_cp(codePage ? codePage : kUtf8, bytes)) return addUploadBytes(name, filename, bytes, type);
    // The part says that it is in another charset, unless its type has one already.
    StringBuffer utf8Type(type);
    // A type that already names a charset would contradict the UTF-8 bytes, so the upload is
    // refused. Otherwise, an empty type for a.txt becomes the type of txt, followed by ";
    // charset=utf-8".
    if (utf8Type.containsSubstringNoCase("charset")) return false;
    if (utf8Type.getSize() == 0) HttpRequestItem::appendTypeOf(filename, utf8Type);
    // The failed conversion may have left a part of the text in the buffer.
    bytes.clear();
    return utf8Type.append("; charset=utf-8") && text.getConverted_cp(kUtf8, bytes) &&
           addUploadBytes(name, filename, bytes, utf8Type.getString());
}

// ---- The body ----

void _zvHttpRequest::setAltBody(const char* text) {
    DataBuffer bytes;
    bytes.appendStr(text);
    reqData.takeBody(bytes);
}

void _zvHttpRequest::setAltBody(const DataBuffer& bytes) {
    // takeBody wants a buffer that it may change, so the caller's const bytes are copied first.
    DataBuffer copy;
    copy.copy(bytes);
    reqData.takeBody(copy);
}

// In the charset that it says it is in. What that can't hold goes as UTF-8, and the header, which comes first, says so.
void _zvHttpRequest::loadXmlBody(const XString& xml) {
    StringBuffer declared;
    const bool isDeclared = DataBuffer::getXmlCharset2(xml.getUtf8(), declared) && declared.getSize() > 0;
    // A text without a declaration counts as UTF-8, which is also the default of XML.
    const int codePage = isDeclared ? mimetext::codePageOf(mimetext::textOf(declared)) : kUtf8;
    DataBuffer bytes;
    // A declared iso-8859-1 is used when it holds the whole text. A wide charset, an unknown one
    // or a failed conversion leads to the UTF-8 body below.
    if (codePage != kUtf8 && codePage > 0 && !isWideCodePage(codePage) && xml.getConverted_cp(codePage, bytes)) {
        return reqData.takeBody(bytes, CharsetNaming::nameOf(codePage));
    }
    setAltBody(xml.getUtf8());
    reqData.altBodyCharset.setString("utf-8");
    // Needed only where the XML declares something else, since the header has precedence over the
    // declaration. The content type has to be set before this call, as the parameter is appended
    // to it.
    if (codePage != kUtf8) contentType.append("; charset=utf-8");
}

bool _zvHttpRequest::convertText(const XString& text, const char* charsetName, DataBuffer& out,
                                 StringBuffer& usedCharset, LogBase& log) {
    _zvCharset target;
    if (!target.setByName(charsetName)) target.setByCodePage(kUtf8);
    // The name is taken from the code page in use, not from the argument, so after an unknown name
    // the caller is told UTF-8, which the bytes are in.
    CharsetNaming::GetCharsetName(target.getCodePage(), usedCharset);
    return ClsBase::prepInputString(target, text, out, false, true, false, log);
}

bool _zvHttpRequest::loadBodyFromString(const XString& text, const char* charsetName, LogBase& log) {
    DataBuffer bytes;
    StringBuffer usedCharset;
    // Leaves before takeBody, so a failed conversion keeps the earlier body.
    if (!convertText(text, charsetName, bytes, usedCharset, log)) return false;
    reqData.takeBody(bytes, usedCharset.getString());
    return true;
}

// Uploads don't fit into a url-encoded form, so an empty or url-encoded type gives way to
// multipart/form-data when the items are sent; application/json stays as it is. The pointer may
// lead into contentType and holds only until that changes.
const char* _zvHttpRequest::typeToSend() const {
    const bool isForm = contentType.getSize() == 0 || contentType.containsSubstringNoCase("urlencoded");
    const bool sendsItems = reqData.hasNewerItems || !hasOwnBody();
    return isForm && sendsItems && reqData.hasUploads() ? "multipart/form-data" : contentType.getString();
}

bool _zvHttpRequest::hasOwnBody() const {
    // Reads contentType itself, since typeToSend() calls this method and would call it again
    // without end.
    const bool isForm = contentType.beginsWithIgnoreCase("multipart/") && !isGetOrHead();
    // Take a POST of multipart/form-data with a body set earlier: once addUploadFile has run, the
    // items are newer and this is false, so the parts are sent. Without newer items the body
    // counts, for instance when it is a finished multipart text.
    return !leavesBodyOut && !(isForm && reqData.hasNewerItems && get_NumParams() > 0) &&
           (!reqData.altBody.empty() || reqData.bodyFile.filename.getSize() > 0);
}

int _zvHttpRequest::getRqdType(bool authOnly) const {
    if (authOnly) return kRqdNone;
    // A body that was set as such comes first, whatever the verb, so even a GET sends it. When
    // there are both bytes and a file, the bytes are sent.
    if (hasOwnBody()) return reqData.altBody.empty() ? kRqdFile : kRqdAltBody;
    if (isGetOrHead()) return kRqdNone;
    if (isMultipart()) return isMultipartFormData() ? kRqdFormData : kRqdMultipart;
    // Two parameters in a POST give kRqdEncoded, the same two in a DELETE give kRqdNone. A
    // multipart type was handled above, so a DELETE can still send that.
    return get_NumParams() > 0 && !verb.equalsIgnoreCase("DELETE") ? kRqdEncoded : kRqdNone;
}

bool _zvHttpRequest::checkItems(LogBase& log) const {
    const int kind = getRqdType(false);
    // Those of an earlier request stay behind when a body of another type goes out.
    const bool hasUploads = reqData.hasUploads() && (isMultipart() || !hasOwnBody());
    // Both together are left only for a multipart type whose body hasOwnBody prefers to the items;
    // sending it would drop the files silently.
    if (hasUploads && hasOwnBody()) return failWith(log, "The request has both a body and files to upload.");
    if (kind == kRqdFormData || kind == kRqdMultipart || (kind == kRqdEncoded && !hasUploads && isPlainText()))
        return true;
    // What gets here is a query, a url-encoded form or a body of its own, and none of these has a
    // place for a file.
    if (hasUploads)
        return failWith(log,
                        "Files are uploaded by POST or PUT, with the content type multipart/form-data: see UseUpload.");
    return !reqData.hasLoneValue() ||
           failWith(log, "A parameter has a value and no name. LoadBodyFromString is for the body as a whole.");
}

// Of what altBody holds.
bool _zvHttpRequest::applyBodyOptions(BodyOptions options, LogBase& log) {
    constexpr int kLevel = 6;
    if (options.addMd5) {
        StringBuffer digest;
        digestMd5ToBase64(reqData.altBody, digest);
        setHeaderFieldUtf8("Content-MD5", digest.getString(), false, log);
    }
    // An empty body stays empty: gzip would turn it into a header and trailer, and so into a body
    // of some bytes.
    if (!options.gzipBody || reqData.altBody.empty()) return true;
    DataBuffer packed;
    if (!Gzip::gzipDb(reqData.altBody, kLevel, packed, log, nullptr)) return failWith(log, "Gzip of HTTP body failed.");
    reqData.altBody.takeData(packed);
    // Set only after the packing went well; after a failure, the body is unpacked and no field
    // claims otherwise.
    setHeaderFieldUtf8("Content-Encoding", "gzip", false, log);
    return true;
}

bool _zvHttpRequest::buildTextRequest(const char* verbText, const UrlObject& url, const XString& text,
                                      const char* charsetName, const char* type, BodyOptions options, LogBase& log) {
    setRequestVerb(verbText);
    charset.setString(charsetName);
    contentType.setString(type);
    setPathFromUrl(url);
    // The options work on altBody, so the text has to be loaded first. When it can't be converted,
    // the verb, type and path have already changed.
    return loadBodyFromString(text, charsetName, log) && applyBodyOptions(options, log);
}

bool _zvHttpRequest::buildBinaryRequest(const char* verbText, const UrlObject& url, const char* bodyFile,
                                        const DataBuffer& bytes, const char* type, BodyOptions options, LogBase& log) {
    setRequestVerb(verbText);
    contentType.setString(type);
    if (contentType.getSize() > 0) explicitContentType = true;
    setPathFromUrl(url);
    reqData.setBodyFile(bodyFile);
    // A file goes out without the options, which only cover bytes in memory. An empty file name is
    // an error and doesn't fall back to the bytes; null is what selects them.
    if (bodyFile) return *bodyFile || failWith(log, "The file of the request body has no name.");
    if (!bytes.empty()) reqData.altBody.borrowData(bytes.getData2(), bytes.getSize());
    return applyBodyOptions(options, log);
}

void _zvHttpRequest::digestMd5ToBase64(const DataBuffer& bytes, StringBuffer& out) {
    DataBuffer digest;
    _zvHash::doHash(bytes.getData2(), bytes.getSize(), _zvHash::idMd5, digest);
    out.clear();
    // A header value has to stay on one line, hence no line breaks. The 16 bytes of the digest
    // give 24 characters.
    ContentCoding::encodeBase64_noCrLf(digest.getData2(), digest.getSize(), out);
}

// ---- XML and the log ----

void _zvHttpRequest::toXml(ClsXml& element) const {
    // The element names must match those in fromXml. The host and explicitContentType are not
    // stored.
    element.serializeDb("altBody", reqData.altBody);
    element.serializeSb("path", path);
    element.serializeBool("sendCharset", sendCharset);
    element.serializeSb("charset", charset);
    element.serializeSb("contentType", contentType);
    element.serializeSb("verb", verb);
    element.serializeSb("httpVersion", httpVersion);
    if (ClsXml* const items = element.newChild("reqData", "")) {
        reqData.reqDataToXml(*items);
        items->deleteSelf();
    }
    StringBuffer fields;
    LogNull quiet;
    // The fields are stored as one header text in UTF-8, which fromXml parses again by setHeaderX.
    mimeHeader.getMimeHeader(fields, nullptr, kUtf8, false, quiet);
    element.serializeSb("mimeHeader", fields);
}

void _zvHttpRequest::fromXml(const ClsXml& element, LogBase& log) {
    element.unserializeDb("altBody", reqData.altBody);
    element.unserializeSb("path", path);
    element.unserializeBool("sendCharset", sendCharset);
    element.unserializeSb("charset", charset);
    element.unserializeSb("contentType", contentType);
    element.unserializeSb("verb", verb);
    element.unserializeSb("httpVersion", httpVersion);
    if (ClsXml* const items = element.findChild("reqData")) {
        // This adds to the parameters that are there, so loading into a request that isn't fresh
        // keeps its old ones as well.
        reqData.reqDataFromXml(*items);
        items->deleteSelf();
    }
    XString fields;
    element.unserializeSb("mimeHeader", fields.getUtf8Sb_rw());
    setHeaderX(fields, log);
}

void _zvHttpRequest::logRequest(LogBase& log) const {
    LogContextExitor context(log, "httpRequest");
    log.LogDataSb("httpVersion", httpVersion);
    log.LogDataSb("verb", verb);
    log.LogDataUrl("path", path.getString());
    log.LogDataSb("contentType", contentType);
    log.LogDataSb("charset", charset);
    log.LogDataLong("sendCharset", sendCharset);
    StringBuffer fields;
    LogNull quiet;
    mimeHeader.getMimeHeader(fields, nullptr, kUtf8, false, quiet);
    // Fields such as Authorization carry credentials, so the header goes through logMaskedHeader
    // rather than straight into the log.
    logMaskedHeader("mimeHeader", fields, log);
    reqData.logRequestData(log);
}
