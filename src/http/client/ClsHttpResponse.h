#pragma once

#include "core/base/ClsBase.h"
#include "core/strings/XString.h"
#include "http/response/HttpResult.h"

class _zvCookie;
class ClsBinData;
class ClsJsonArray;
class ClsStringBuilder;
class ClsXml;

// One response: status, header, body and cookies. It is independent of the client that has filled it. Every public
// method takes the lock.
class ClsHttpResponse : public ClsBase {
  public:
    ClsHttpResponse();
    static ClsHttpResponse* createNewCls();

    // ---- Filling, before the application gets it ----
    HttpResult& GetResult() { return m_result; }
    DataBuffer& GetResponseDb() { return m_body; }
    const DataBuffer& getBody() const { return m_body; }
    void setDomainFromUrl(const char* url, LogBase& log);
    void put_Domain(const XString& host);

    // ---- Status and header ----
    int get_StatusCode() const { return header().getStatusCode(); }
    void get_StatusText(XString& out) const;
    void get_StatusLine(XString& out) const;
    void get_Header(XString& out);
    int get_NumHeaderFields() const { return header().get_NumHeaderFields(); }
    bool GetHeaderName(int index, XString& out);
    bool GetHeaderValue(int index, XString& out);
    bool GetHeaderField(const XString& name, XString& out);
    bool GetHeaderFieldAttr(const XString& name, const XString& attrName, XString& out);
    void get_Charset(XString& out) const;
    unsigned int get_ContentLength() const { return static_cast<unsigned int>(get_ContentLength64()); }
    int64_t get_ContentLength64() const { return header().getContentLength(); }
    void get_Date(ZelvaneSysTime& out);  // now, when there is no such field
    void get_DateStr(XString& out);
    void get_FinalRedirectUrl(XString& out) const;
    void get_Domain(XString& out) const;

    // ---- The body ----
    void get_Body(DataBuffer& out) const;
    void get_BodyStr(XString& out);
    void get_BodyQP(XString& out);
    void get_FullMime(XString& out);
    bool SaveBodyBinary(const XString& path);
    bool SaveBodyText(bool crlf, const XString& path);
    // With the keyword "TakeResponseBody", these leave the body empty.
    bool GetBodyXml(ClsXml& out);
    bool GetBodyJson(ClsJsonObject& out);
    bool GetBodyJarr(ClsJsonArray& out);
    bool GetBodyBd(ClsBinData& out);
    bool GetBodySb(ClsStringBuilder& out);  // appends, but not with the keyword
    bool UrlEncParamValue(const XString& encoded, const XString& name, XString& out);

    // ---- Cookies ----
    int get_NumCookies();
    bool GetCookieName(int index, XString& out);
    bool GetCookieValue(int index, XString& out);
    bool GetCookieValueByName(const XString& name, XString& out);
    bool GetCookieDomain(int index, XString& out);
    bool GetCookiePath(int index, XString& out);
    bool GetCookieExpiresStr(int index, XString& out);
    bool GetCookieExpires(int index, ZelvaneSysTime& out);

    // ---- For other objects; they append ----
    void getHeaderText(XString& out, LogBase& log) const;
    bool getBodyText(XString& out, LogBase& log) const;

  private:
    const HttpResponseHeader& header() const { return m_result.responseHeader; }
    bool givesBodyAway() const { return m_log.hasOption("TakeResponseBody"); }
    bool getJson(DataBuffer& out);
    void gatherCookies();
    const _zvCookie* cookieAt(int index);
    bool getCookieText(const char* methodName, int index, StringBuffer _zvCookie::*field, XString& out);

    HttpResult m_result;
    DataBuffer m_body;
    XString m_domain;
    ExtPtrArray m_cookies;
    bool m_cookiesGathered = false;
};
