#pragma once

#include "core/base/ClsBase.h"
#include "http/request/_zvHttpRequest.h"

class ClsBinData;
class ClsStringBuilder;

// A request that the application composes, for the HTTP client to send. Every member takes the lock.
class ClsHttpRequest : public ClsBase {
  public:
    static ClsHttpRequest* createNewCls();

    // ---- The start line ----
    void get_HttpVerb(XString& out) const;
    void put_HttpVerb(const XString& verb);
    void get_Path(XString& out) const { getText(m_request.path, out); }
    void put_Path(const XString& path);
    void get_HttpVersion(XString& out) const { getText(m_request.httpVersion, out); }
    void put_HttpVersion(const XString& version) { putText(version, m_request.httpVersion); }
    // The URL's query becomes parameters, unless this is a form that has some already.
    void SetFromUrl(const XString& url, bool clearParams);
    // Each sets the verb, and the content type that goes with it.
    void UseGet() { useWithoutBody("UseGet", "GET"); }
    void UseHead() { useWithoutBody("UseHead", "HEAD"); }
    void UseDelete() { useWithoutBody("UseDelete", "DELETE"); }
    void UsePost() { use("UsePost", "POST", "application/x-www-form-urlencoded"); }
    void UsePostMultipartForm() { use("UsePostMultipartForm", "POST", "multipart/form-data"); }
    void UsePut() { use("UsePut", "PUT", nullptr); }
    void UseUpload() { use("UseUpload", "POST", "multipart/form-data"); }
    void UseUploadPut() { use("UseUploadPut", "PUT", "multipart/form-data"); }
    void UseXmlHttp(const XString& xml);

    // ---- Header fields. Host and Content-Type are kept apart, and have no index. ----
    void get_ContentType(XString& out) const;  // without parameters
    void put_ContentType(const XString& type);
    void get_Charset(XString& out) const { getText(m_request.charset, out); }
    void put_Charset(const XString& name) { putText(name, m_request.charset); }
    bool get_SendCharset() const;
    void put_SendCharset(bool on);
    void get_Boundary(XString& out) const { getText(m_request.boundary, out); }
    void put_Boundary(const XString& boundary) { putText(boundary, m_request.boundary); }
    void get_EntireHeader(XString& out);
    void put_EntireHeader(const XString& text);
    int get_NumHeaderFields() const;
    void AddHeader(const XString& name, const XString& value);
    bool RemoveHeader(const XString& name);
    bool GetHeaderField(const XString& name, XString& out);
    bool GetHeaderName(int index, XString& out);
    bool GetHeaderValue(int index, XString& out);
    void AddFirefoxFields();
    bool AddCookies(const char* cookieDir, const char* domain, const char* path);

    // ---- Parameters ----
    int get_NumParams() const;
    void AddParam(const XString& name, const XString& value);
    void AddParamInt(const XString& name, int value);
    void RemoveParam(const XString& name);
    void RemoveAllParams();
    bool GetParam(const XString& name, XString& out);
    bool GetParamName(int index, XString& out);
    bool GetParamValue(int index, XString& out);
    bool GetUrlEncodedParams(XString& out);
    // Sets the parameters Timestamp and Signature.
    bool AddMwsSignature(const XString& domain, const XString& secretKey);

    // ---- The body ----
    bool LoadBodyFromString(const XString& text, const XString& charset);
    bool LoadBodyFromSb(ClsStringBuilder& text, const XString& charset);
    bool LoadBodyFromBytes(const DataBuffer& bytes);
    bool LoadBodyFromBd(ClsBinData& data);
    bool LoadBodyFromFile(const XString& path);
    // These are read when the request is sent. The numbers are in decimal.
    bool StreamBodyFromFile(const XString& path);
    bool StreamChunkFromFile(const XString& path, const XString& offset, const XString& numBytes);

    // ---- Upload parts; they count among the parameters ----
    bool AddFileForUpload(const XString& name, const XString& path);
    bool AddFileForUpload2(const XString& name, const XString& path, const XString& contentType);
    bool AddStringForUpload(const XString& name, const XString& filename, const XString& text, const XString& charset);
    bool AddStringForUpload2(const XString& name, const XString& filename, const XString& text, const XString& charset,
                             const XString& contentType);
    bool AddBytesForUpload(const XString& name, const XString& filename, const DataBuffer& bytes);
    bool AddBytesForUpload2(const XString& name, const XString& filename, const DataBuffer& bytes,
                            const XString& contentType);
    bool AddBdForUpload(const XString& name, const XString& filename, ClsBinData& data, const XString& contentType);
    bool AddSubHeader(int index, const XString& name, const XString& value);

    // ---- As it would be sent to the host "DOMAIN" ----
    bool GenerateRequestText(XString& out);
    bool GenerateRequestFile(const XString& path);

    bool ToXml(XString& out);
    bool FromXml(const XString& xml);

    // ---- For other objects ----
    void setFromUrlUtf8(const char* url, bool keepQueryInPath, bool clearParams, LogBase& log);
    void addParam(const char* name, const char* value);
    void setHeaderFieldUtf8(const char* name, const char* value);
    bool hasHeaderField(const char* name) const;
    void put_PathUtf8(const char* path);
    void logRequest(LogBase& log) const;
    // These two are for a caller who holds the lock.
    _zvHttpRequest& model() { return m_request; }
    const StringBuffer& originalUrl() const { return m_originalUrl; }  // of the last SetFromUrl

  private:
    void getText(const StringBuffer& from, XString& to) const;
    void putText(const XString& from, StringBuffer& to);
    void logField(const XString& name, const XString& value);
    void use(const char* methodName, const char* verb, const char* contentType);
    void useWithoutBody(const char* methodName, const char* verb);
    bool addFile(const char* methodName, const XString& name, const XString& path, const char* contentType);
    bool addBytes(const char* methodName, const XString& name, const XString& filename, const DataBuffer& bytes,
                  const XString& contentType);
    bool setBody(const DataBuffer& bytes);
    bool generateHead(StringBuffer& startLine, StringBuffer& header, int& rqdType);

    _zvHttpRequest m_request;
    StringBuffer m_originalUrl;
};
