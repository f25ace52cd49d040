#pragma once

#include "core/base/_clsBaseHolder.h"
#include "http/auth/_clsTokenHolder.h"

class ClsPfx;
class ClsPrivateKey;

// Gets an access token for a Google service account by the JWT-bearer grant.
class ClsAuthGoogle : public _clsTokenHolder {
  public:
    ClsAuthGoogle() { m_clsType = 53; }
    static ClsAuthGoogle* createNewCls();

    void get_EmailAddress(XString& out) const { copyText(m_emailAddress, out); }
    void put_EmailAddress(const XString& address) { copyText(address, m_emailAddress); }
    void get_SubEmailAddress(XString& out) const { copyText(m_subEmailAddress, out); }
    void put_SubEmailAddress(const XString& address) { copyText(address, m_subEmailAddress); }
    void get_Scope(XString& out) const { copyText(m_scope, out); }
    void put_Scope(const XString& scope) { copyText(scope, m_scope); }
    void get_JsonKey(XString& out) const { copyText(m_jsonKey, out); }
    void put_JsonKey(const XString& json) { copyText(json, m_jsonKey); }
    int get_ExpireNumSeconds() const { return m_expireNumSeconds; }
    void put_ExpireNumSeconds(int seconds);  // 1 to 3600
    int get_Iat() const { return m_iat; }
    void put_Iat(int unixTime) { m_iat = unixTime; }
    int get_NumSecondsRemaining() const { return secondsRemainingOf(m_expireNumSeconds); }

    bool SetP12(ClsPfx& pfx);  // serves while JsonKey is empty
    ClsPfx* GetP12();          // with a reference for the caller; may be null
    // The socket is connected to the token host, and stays open.
    bool ObtainAccessToken(ClsSocket& socket, ProgressEvent* progress);

  private:
    static constexpr int kLongestLifetime = 3600;

    ClsPrivateKey* getAuthPrivateKey(XString& clientEmail, LogBase& log);  // the caller's
    bool makeAssertion(const StringBuffer& audience, StringBuffer& out);
    bool obtainAccessToken(ClsSocket& socket, ProgressEvent* progress);

    XString m_emailAddress;
    XString m_subEmailAddress;
    XString m_scope;
    XBurnAfterUsing m_jsonKey;
    _clsBaseHolder m_p12;
    std::atomic<int> m_expireNumSeconds{kLongestLifetime};
    std::atomic<int> m_iat{0};
};
