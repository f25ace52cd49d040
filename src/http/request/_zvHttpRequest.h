#pragma once

#include "http/request/HttpRequestData.h"

class _clsTls;
class HttpControl;
class SocketParams;
class UrlObject;
struct HttpOutgoing;

// One request apart from its connection: verb, path, header fields and what the body is made from. Texts are UTF-8.
// Host and Content-Type are kept apart from the other fields, and Content-Length is always computed. No lock.
class _zvHttpRequest : public ZelvaneObject {
  public:
    _zvHttpRequest();
    explicit _zvHttpRequest(const char* userAgent);
    _zvHttpRequest(const _zvHttpRequest& other) : _zvHttpRequest() { copyFrom(other); }
    // Not the header fields, the Content-Type, the host and the boundary.
    void copyFrom(const _zvHttpRequest& other);

    // ---- Verb, version, path and charset. Verbs compare without regard to case. ----
    void setRequestVerb(const char* text);
    void getRequestVerb(StringBuffer& out) const;  // replaces `out`
    bool isHeadRequest() const { return verb.equalsIgnoreCase("HEAD"); }
    bool isGetOrHead() const { return verb.equalsIgnoreCase("GET") || isHeadRequest(); }
    void setHttpVersion(const char* text) { httpVersion.setString(text); }
    const char* get_HttpVersion() const { return httpVersion.getString(); }
    void setPathUtf8(const char* text);  // may have a query
    void getPathUtf8(StringBuffer& out) const { out.append(path); }
    void put_Charset(const char* name) { charset.setString(name); }
    void get_Charset(StringBuffer& out) const { out.setString(charset); }
    void put_SendCharset(bool on) { sendCharset = on; }
    bool get_SendCharset() const { return sendCharset; }
    // What goes out: a form with uploads is a multipart one.
    bool isMultipartFormData() const {
        return StringBuffer(typeToSend()).containsSubstringNoCase("multipart/form-data");
    }
    bool isContentType(const char* text) const { return contentType.equalsIgnoreCase(text); }
    // The URL's path; its query stays there or becomes parameters. Always true.
    bool setFromFullUrlUtf8(const char* url, bool keepQueryInPath, bool clearParams, LogBase& log);

    // ---- Header fields. Getters replace `out`. ----
    // A blank value removes the field, unless that is allowed.
    void setHeaderFieldUtf8(const char* name, const char* value, bool allowEmpty, LogBase& log);
    bool getHeaderFieldUtf8(const char* name, StringBuffer& out) const;
    bool hasHeaderField(const char* name) const;
    void removeHeaderField(const char* name) { mimeHeader.removeMimeField(name, true); }
    int get_NumHeaderFields() const { return mimeHeader.getNumFields(); }
    bool getHeaderName(int i, StringBuffer& out) const;
    bool getHeaderValue(int i, StringBuffer& out) const;
    void setHeaderX(const XString& text, LogBase& log);  // replaces all fields
    void checkRemoveDigestAuthHeader();

    // ---- Parameters; a name may occur many times. Getters replace `out`. ----
    void addRequestDataUtf8(const char* name, const char* value);
    void removeRequestDataUtf8(const char* name);
    bool getParamUtf8(const char* name, StringBuffer& out) const { return reqData.getParamByNameUtf8(name, out); }
    bool getParam(const char* name, XString& out) const;
    bool getParamName(int i, XString& out) const;
    bool getParamValue(int i, XString& out) const;
    int get_NumParams() const { return reqData.getNumParams(); }  // upload parts too
    void removeAllParams() { reqData.removeAllParams(); }
    void getUrlEncodedParams(StringBuffer& out);

    // ---- Upload parts; the type may be null. False when memory is short, or without a path. ----
    bool addUploadBytes(const char* name, const char* filename, const DataBuffer& bytes, const char* type);
    bool addUploadFile(const char* name, const char* localPath, const char* type, LogBase& log);
    bool addUploadString(const char* name, const char* filename, const XString& text, const char* charsetName,
                         const char* type);

    // ---- The body ----
    void setAltBody(const char* text);
    void setAltBody(const DataBuffer& bytes);
    void loadXmlBody(const XString& xml);
    bool loadBodyFromString(const XString& text, const char* charsetName, LogBase& log);
    // What the application sets as the body is sent with every verb. GET, HEAD and DELETE have their parameters in the
    // query; but a DELETE with a multipart type sends them as parts.
    bool hasMimeBody() const { return hasOwnBody() || (get_NumParams() > 0 && getRqdType(false) != kRqdNone); }
    int getRqdType(bool authOnly) const;
    struct BodyOptions {
        bool addMd5 = false;  // of the bytes before gzip
        bool gzipBody = false;
    };
    bool buildTextRequest(const char* verbText, const UrlObject& url, const XString& text, const char* charsetName,
                          const char* type, BodyOptions options, LogBase& log);
    // bodyFile may be null. The bytes are borrowed: they must stay as they are while this object is in use.
    bool buildBinaryRequest(const char* verbText, const UrlObject& url, const char* bodyFile, const DataBuffer& bytes,
                            const char* type, BodyOptions options, LogBase& log);
    static void digestMd5ToBase64(const DataBuffer& bytes, StringBuffer& out);  // replaces `out`

    // ---- The header as it is sent ----
    // Replaces the outputs; the start line ends with CR LF, the header with an empty line. rqdType tells the sender
    // which body was announced. authOnly: a pass of a handshake that goes without the body. authorizationValue, which
    // may be null, answers a challenge. False for text that would change the request, a file that can't be read, or a
    // signature that can't be made.
    bool generateRequestHeader(bool authOnly, const char* host, int port, bool ssl, const char* authorizationValue,
                               HttpControl& control, const _clsTls& tls, StringBuffer& startLine,
                               StringBuffer& requestTarget, StringBuffer& header, int& rqdType, LogBase& log,
                               SocketParams& params);
    void genContentTypeHdrLine(bool authOnly, StringBuffer& line, StringBuffer& boundaryOut, LogBase& log) const;
    void genHeaderSb(const char* contentTypeLine, const char* contentLengthLine, const char* cookieLines,
                     bool expect100, StringBuffer& out, LogBase& log) const;
    // The Content-Type line and the fields alone. Replaces `out`.
    void genHeaderX(bool authOnly, XString& out, LogBase& log) const;

    // For services with a signature of their own: appends its lines and answers true.
    static bool checkAddSpecialAuth(const HttpOutgoing& request, HttpControl& control, StringBuffer& out, LogBase& log);

    // ---- As children of an XML element; without host, boundary, body file and sub-headers ----
    void toXml(ClsXml& element) const;
    void fromXml(const ClsXml& element, LogBase& log);
    void logRequest(LogBase& log) const;

    StringBuffer verb{"GET"};
    StringBuffer httpVersion{"1.1"};
    StringBuffer path{"/"};
    StringBuffer boundary;  // empty: a new one for every header
    StringBuffer charset;
    bool sendCharset = false;
    bool explicitContentType = false;  // it is sent even without a body
    bool leavesBodyOut = false;        // the parameters go in place of the body that is set
    StringBuffer contentType;
    StringBuffer m_host;  // the Host value, in place of the generated one
    MimeHeader mimeHeader;
    HttpRequestData reqData;

  private:
    bool isMultipart() const { return isMultipartFormData() || contentType.beginsWithIgnoreCase("multipart/"); }
    const char* typeToSend() const;
    bool hasOwnBody() const;
    bool checkItems(LogBase& log) const;  // that none would be lost
    bool applyBodyOptions(BodyOptions options, LogBase& log);
    void setPathFromUrl(const UrlObject& url);
    bool checkTexts(LogBase& log);
    void getQueryParams(StringBuffer& out, LogBase& log);
    bool encodeItemsAsBody(const HttpOutgoing& request, LogBase& log);
    static bool convertText(const XString& text, const char* charsetName, DataBuffer& out, StringBuffer& usedCharset,
                            LogBase& log);
    // The first parameter's value is the body.
    bool isPlainText() const {
        return contentType.beginsWith("text/") && !contentType.containsSubstringNoCase("urlencoded");
    }
    bool planBody(const StringBuffer& partBoundary, HttpOutgoing& request, SocketParams& params, LogBase& log);
};
