#pragma once

#include "core/strings/XString.h"

// The HTTP proxy settings of a network object. It has no lock of its own.
class _clsHttpProxyClient {
  public:
    _clsHttpProxyClient() { m_httpProxyPassword.setSecureX(true); }
    virtual ~_clsHttpProxyClient() = default;

    // "basic", "ntlm", "digest" or "negotiate", in any case. Any other text leaves the choice to the proxy.
    void get_HttpProxyAuthMethod(XString& out) const { out.copyFromX(m_httpProxyAuthMethod); }
    void put_HttpProxyAuthMethod(const XString& method) {
        m_httpProxyAuthMethod.copyFromX(method);
        m_httpProxyAuthMethod.trim2();
    }
    void get_HttpProxyUsername(XString& out) const { out.copyFromX(m_httpProxyUsername); }
    void put_HttpProxyUsername(const XString& name) { m_httpProxyUsername.copyFromX(name); }
    void get_HttpProxyPassword(XString& out) const { out.copyFromX(m_httpProxyPassword); }
    void put_HttpProxyPassword(const XString& password) { m_httpProxyPassword.copyFromX(password); }
    void get_HttpProxyDomain(XString& out) const { out.copyFromX(m_httpProxyDomain); }
    void put_HttpProxyDomain(const XString& domain) { m_httpProxyDomain.copyFromX(domain); }
    // Kept in lower case, without scheme, login and slashes.
    void get_HttpProxyHostname(XString& out) const { out.copyFromX(m_httpProxyHostname); }
    void put_HttpProxyHostname(const XString& host);
    int get_HttpProxyPort() const { return m_httpProxyPort; }
    void put_HttpProxyPort(int port) { m_httpProxyPort = port; }
    // No CONNECT tunnel: TLS is spoken with the proxy itself.
    bool get_HttpProxyDirectTls() const { return m_httpProxyDirectTls; }
    void put_HttpProxyDirectTls(bool on) { m_httpProxyDirectTls = on; }
    // The connection carries HTTP, so that without TLS it can go to the proxy as it is; otherwise always a tunnel.
    bool get_HttpProxyForHttp() const { return m_httpProxyForHttp; }
    void put_HttpProxyForHttp(bool on) { m_httpProxyForHttp = on; }
    bool get_UseIEProxy() const { return m_useIEProxy; }
    void put_UseIEProxy(bool on) { m_useIEProxy = on; }

    // With UseIEProxy on and no proxy of its own, the object takes that of Windows' settings. Nothing on Linux.
    void adoptSystemProxy(bool forTls, LogBase& log);
    // From "host:port"; the port is 80 when there is none.
    void setProxyHostnameAndPort(const char* hostAndPort);
    bool hasHttpProxy() const { return !m_httpProxyHostname.isEmpty() && m_httpProxyPort != 0; }
    bool httpProxyAuthRequiresConnectTunnel() const;
    const char* chosenHttpProxyLogin() const;  // in lower case; empty when the proxy's answer decides
    // False, with a sentence that says what is wrong, for a host name with a port.
    bool checkHttpProxy(LogBase& log) const;
    // The host is empty when there is no proxy.
    void getEffectiveProxy(StringBuffer& host, int& port) const;
    // Neither touches HttpProxyForHttp.
    void copyHttpProxyInfo(const _clsHttpProxyClient& from);
    void clearHttpProxy();
    void logHttpProxyInfo(LogBase& log) const;  // without the password

    static constexpr int kDefaultProxyPort = 80;

    XString m_httpProxyAuthMethod;
    XString m_httpProxyUsername;
    XString m_httpProxyPassword;
    XString m_httpProxyDomain;
    XString m_httpProxyHostname;
    int m_httpProxyPort = kDefaultProxyPort;
    bool m_httpProxyDirectTls = false;
    bool m_useIEProxy = false;
    bool m_httpProxyForHttp = true;
};
