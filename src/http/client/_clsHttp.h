#pragma once

#include "http/connection/HttpConnPool.h"
#include "http/HttpControl.h"
#include "http/response/HttpResult.h"
#include "net/options/_clsTls.h"

class ClsSecureString;
class UrlObject;

// The base of every object that fetches URLs: its HTTP settings, its connections and what its last request left.
// Accessors of texts take the lock.
class _clsHttp : public _clsTls {
  public:
    // ---- Credentials ----
    void get_Login(XString& out) const { copyText(m_control.Login, out); }
    void put_Login(const XString& login);
    void get_Password(XString& out);
    void put_Password(const XString& password);
    bool SetPassword(ClsSecureString& password);
    bool SetSecurePassword(ClsSecureString& password);
    void get_LoginDomain(XString& out) const { copyText(m_control.LoginDomain, out); }
    void put_LoginDomain(const XString& domain) { copyText(domain, m_control.LoginDomain); }
    void get_AuthToken(XString& out) const { copyText(m_control.AuthToken, out); }
    void put_AuthToken(const XString& token) { copyText(token, m_control.AuthToken); }
    void get_AuthSignature(XString& out) const { copyText(m_control.AuthSignature, out); }
    void put_AuthSignature(const XString& json) { copyText(json, m_control.AuthSignature); }

    // ---- Requests ----
    void get_UserAgent(XString& out) const { getQuickHeader("User-Agent", out); }
    virtual void put_UserAgent(const XString& value) { setQuickHeader("User-Agent", value); }
    // Each sets a browser's default fields, where the application has none of its own, and turns the other off.
    bool get_MimicFireFox() const { return m_mimicFireFox; }
    void put_MimicFireFox(bool on) { setMimicry(m_mimicFireFox, on); }
    bool get_MimicIE() const { return m_mimicIE; }
    void put_MimicIE(bool on) { setMimicry(m_mimicIE, on); }
    bool get_FollowRedirects() const { return m_control.FollowRedirects; }
    void put_FollowRedirects(bool on) { m_control.FollowRedirects = on; }
    int get_MaxUrlLen() const { return m_control.MaxUrlLen; }
    void put_MaxUrlLen(int n) { m_control.MaxUrlLen = n; }
    int get_ReadTimeout() const { return m_control.ReadTimeoutMs / 1000; }  // seconds; 0: for ever
    void put_ReadTimeout(int seconds);
    unsigned int get_MaxResponseSize() const { return static_cast<unsigned int>(m_control.MaxResponseSize); }
    void put_MaxResponseSize(unsigned int n) { m_control.MaxResponseSize = n; }

    // ---- The disk cache ----
    void AddCacheRoot(const XString& dir);
    bool GetCacheRoot(int index, XString& out);
    int get_NumCacheRoots() const;
    int get_NumCacheLevels() const;
    void put_NumCacheLevels(int n);
    bool get_FetchFromCache() const { return m_control.cacheControl.FetchFromCache; }
    void put_FetchFromCache(bool on);
    bool get_UpdateCache() const { return m_control.cacheControl.UpdateCache; }
    void put_UpdateCache(bool on);

    // ---- The HTTP proxy ----
    void get_ProxyDomain(XString& out) const { copyText(m_httpProxyHostname, out); }
    void put_ProxyDomain(const XString& host);
    int get_ProxyPort() const { return m_httpProxyPort; }
    void put_ProxyPort(int port) { m_httpProxyPort = port; }
    void get_ProxyLogin(XString& out) const { copyText(m_httpProxyUsername, out); }
    void put_ProxyLogin(const XString& login) { copyText(login, m_httpProxyUsername); }
    void get_ProxyPassword(XString& out) const { copyText(m_httpProxyPassword, out); }
    void put_ProxyPassword(const XString& password) { copyText(password, m_httpProxyPassword); }
    void get_ProxyLoginDomain(XString& out) const { copyText(m_httpProxyDomain, out); }
    void put_ProxyLoginDomain(const XString& domain) { copyText(domain, m_httpProxyDomain); }
    void get_ProxyAuthMethod(XString& out) const { copyText(m_httpProxyAuthMethod, out); }
    void put_ProxyAuthMethod(const XString& method) {
        CritSecExitor lock(this);
        put_HttpProxyAuthMethod(method);
        m_control.learnedProxyMethod.clear();
    }
    bool get_ProxyDirectTls() const { return m_httpProxyDirectTls; }
    void put_ProxyDirectTls(bool on) { m_httpProxyDirectTls = on; }

    // ---- The last request ----
    bool get_WasRedirected() const { return m_lastResult.wasRedirected; }
    void get_FinalRedirectUrl(XString& out) const;
    bool get_LastWasCacheHit() const { return m_lastResult.wasCacheHit; }

    // ---- For engines and other objects ----
    // Parses the URL, takes its user information, and answers a pooled connection with a reference for the caller.
    // Null for a URL without a host.
    HttpConnectionRc* getHttpConnectionRcByUrl(const char* url, UrlObject& out, LogBase& log);
    // True for a status below 400. The URL is trimmed and gets its variables in place; `out` is replaced.
    bool quickRequestBytes(const char* verb, XString& url, DataBuffer& out, ProgressMonitor* monitor, LogBase& log);
    bool quickRequestStr(const char* verb, XString& url, XString& out, ProgressMonitor* monitor, LogBase& log);
    // Tries once more as a browser when the server refuses other clients; MimicFireFox then stays on.
    bool quickGetRequestStr(const char* verb, XString& url, XString& out, ProgressMonitor* monitor, LogBase& log);
    bool closeAllConnections(ProgressMonitor* monitor, LogBase& log);
    const HttpResult& lastResult() const { return m_lastResult; }
    void clearLastResult();
    // A default field; an empty value removes it.
    void setQuickHeader(const char* name, const XString& value);
    void getQuickHeader(const char* name, XString& out) const;
    void addNtlmAuthWarningIfNeeded(LogBase& log) const;

    // The next request presents the new certificate.
    void afterInstallNewClientCert(LogBase& log) override;
    void put_BandwidthThrottleUp(int limit) override;
    void put_BandwidthThrottleDown(int limit) override;

  protected:
    static constexpr unsigned int kMostKeptUnasked = 65536;  // bytes of LastResponseBody without KeepResponseBody
    static constexpr int kUrlVariableMode = 4;               // of variableSubstitute

    bool checkLastStatus(LogBase& log, int wanted = 0) const;  // 0: any below 400

    HttpResult m_lastResult;
    XString m_lastResponseBody;
    bool m_keepResponseBody = false;
    HttpControl m_control;
    HttpConnPool m_connPool;
    _zvHashMap m_urlVars;
    bool m_mimicIE = false;
    bool m_mimicFireFox = false;

  private:
    bool setSecurePassword(const char* methodName, ClsSecureString& password);
    void setMimicry(bool& which, bool on);
    bool quickRequest(const char* verb, XString& url, DataBuffer& bytes, XString* text, ProgressMonitor* monitor,
                      LogBase& log);
    bool refusesAllButBrowsers(LogBase& log) const;

    MimeHeader m_mimicked;  // the default fields that mimicry has set
};
