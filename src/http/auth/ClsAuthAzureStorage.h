#pragma once

#include <new>

#include "http/auth/_clsAuth.h"

// The settings with which the REST object signs requests to Azure Storage by a shared key.
class ClsAuthAzureStorage : public _clsAuth {
  public:
    static ClsAuthAzureStorage* createNewCls() { return new (std::nothrow) ClsAuthAzureStorage; }

    void get_Scheme(XString& out) const { copyText(m_scheme, out); }
    void put_Scheme(const XString& scheme) { copyText(scheme, m_scheme); }
    void get_Service(XString& out) const { copyText(m_service, out); }
    void put_Service(const XString& service) { copyText(service, m_service); }
    void get_AccessKey(XString& out) const { copyText(m_accessKey, out); }
    void put_AccessKey(const XString& base64) { copyText(base64, m_accessKey); }
    void get_Account(XString& out) const { copyText(m_account, out); }
    void put_Account(const XString& name) { copyText(name, m_account); }
    void get_XMsVersion(XString& out) const { copyText(m_xMsVersion, out); }
    void put_XMsVersion(const XString& version) { copyText(version, m_xMsVersion); }

  private:
    XString m_scheme;
    XString m_service;
    XBurnAfterUsing m_accessKey;
    XString m_account;
    XString m_xMsVersion{"2014-02-14"};
};
