#pragma once

#include "core/base/ClsBase.h"
#include "net/url/UrlObject.h"

// A URL in its pieces, for applications. Nothing is percent-decoded.
class ClsUrl : public ClsBase {
  public:
    static ClsUrl* createNewCls();

    // After a failure the pieces are those of a new object.
    bool ParseUrl(const XString& url);
    bool parseUrl(const char* url, LogBase& log);

    void get_Host(XString& out) const { copyPiece(m_url.m_host, out); }
    void get_HostType(XString& out) const;  // "dns", "ipv4" or "ipv6"
    int get_Port() const;
    bool get_Ssl() const;
    void get_Login(XString& out) const { copyPiece(m_url.m_login, out); }
    void get_Password(XString& out) const;
    void get_Path(XString& out) const { copyPiece(m_url.m_path, out); }
    void get_Query(XString& out) const { copyPiece(m_url.m_query, out); }
    void get_PathWithQueryParams(XString& out) const;
    void get_Frag(XString& out) const { copyPiece(m_url.m_fragment, out); }

  private:
    ClsUrl();
    bool loadUrl(const char* url, LogBase& log);
    void copyPiece(const StringBuffer& piece, XString& out) const;

    UrlObject m_url;
};
