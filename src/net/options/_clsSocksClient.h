#pragma once

#include "core/strings/XString.h"

// The SOCKS proxy settings of a network object.
class _clsSocksClient {
  public:
    _clsSocksClient() { m_socksPassword.setSecureX(true); }
    virtual ~_clsSocksClient() = default;

    void get_SocksHostname(XString& out) const { out.copyFromX(m_socksHostname); }
    void put_SocksHostname(const XString& host) { m_socksHostname.copyFromX(host); }
    int get_SocksPort() const { return m_socksPort; }
    void put_SocksPort(int port) { m_socksPort = port; }
    void get_SocksUsername(XString& out) const { out.copyFromX(m_socksUsername); }
    void put_SocksUsername(const XString& name) { m_socksUsername.copyFromX(name); }
    // Both make the caller's string secure.
    void get_SocksPassword(XString& out) const {
        out.setSecureX(true);
        out.copyFromX(m_socksPassword);
    }
    void put_SocksPassword(XString& password) {
        password.setSecureX(true);
        m_socksPassword.copyFromX(password);
    }
    void put_SocksPassword(XString&& password) { put_SocksPassword(password); }
    // 4 or 5; everything else is 0, for no SOCKS proxy.
    int get_SocksVersion() const { return m_socksVersion; }
    void put_SocksVersion(int version) { m_socksVersion = version == 4 || version == 5 ? version : 0; }

    void copySocksInfo(const _clsSocksClient& from) {
        m_socksHostname.copyFromX(from.m_socksHostname);
        m_socksUsername.copyFromX(from.m_socksUsername);
        m_socksPassword.copyFromX(from.m_socksPassword);
        m_socksPort = from.m_socksPort;
        m_socksVersion = from.m_socksVersion;
    }

    // As they go on the wire.
    const char* getSocksHostnameAnsi() const { return m_socksHostname.getAnsi(); }
    const char* getSocksUsernameAnsi() const { return m_socksUsername.getAnsi(); }
    const char* getSocksPasswordAnsi() const { return m_socksPassword.getAnsi(); }

  private:
    XString m_socksHostname;
    XString m_socksUsername;
    XString m_socksPassword;
    int m_socksPort = 1080;
    int m_socksVersion = 0;
};
