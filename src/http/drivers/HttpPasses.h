#pragma once

#include "core/base/ClsRef.h"
#include "http/connection/HttpConnectionRc.h"
#include "http/drivers/HttpSspi.h"

// The passes of one request, of whatever kind: challenges of the server and the proxy, redirects, and one more try
// whenever a pooled connection was lost. The origin that the caller named is home; no credentials go anywhere else.
class HttpPasses {
  public:
    enum Kind {
        kQuick,
        kFull,      // fails at a 407, and at a 401 that it can't answer
        kDownload,  // answers no request for Basic
    };
    HttpPasses(Kind kind, HttpConnPool& pool, const HttpCall& call) : m_call(call), m_kind(kind), m_pool(pool) {}
    virtual ~HttpPasses();
    HttpPasses(const HttpPasses&) = delete;

    bool run(const HttpOrigin& home);

  protected:
    // authOnly: the first leg of a handshake, which needs no body.
    virtual bool exchange(HttpConnectionRc& connection, bool authOnly) = 0;
    virtual const char* verb() const = 0;
    virtual void getUrl(StringBuffer& out) const = 0;
    virtual bool moveTo(const StringBuffer& url, const UrlObject& parts, const char* newVerb) = 0;
    virtual bool decodeFinalResponse() { return true; }

    const HttpCall& m_call;
    HttpOrigin m_origin;  // of this hop

  private:
    enum Next { kAgain, kDone, kRefused, kFailed };  // kRefused: false, with a whole response
    // kNegotiating: the server may take the answer or go on asking, so the request has its body.
    enum Login { kNotAsked, kHandshakeBegun, kNegotiating, kAnswered };

    bool takeConnection(bool forceNew);
    bool exchangeOrRetry();
    Next judge(bool exchanged);
    bool answerProxy(bool exchanged);
    bool leaveTunnel();
    void takeUpTunnel();
    Next answerChallenge(const LoginChallenges& offered);
    // These append the value of an Authorization field.
    bool computeAuthorization(const LoginChallenges& offered, StringBuffer& value);
    bool answerDigest(const StringBuffer& challenge, const XString& login, const XString& password,
                      StringBuffer& value);
    bool answerNtlm(const LoginChallenges& offered, const XString& login, const XString& password, StringBuffer& value);
    const char* verbAfter(int status) const;  // null when it stays
    bool loadRedirectUrl(const StringBuffer& text, UrlObject& url) const;
    Next followRedirect();
    void enterHop(const UrlObject& url, bool keepsSigning);

    const Kind m_kind;
    HttpConnPool& m_pool;
    HttpOrigin m_home;
    ClsRef<HttpConnectionRc> m_connection;
    Login m_login = kNotAsked;
    HttpSspi m_sspi;
    int m_numRedirects = 0;
    bool m_answeredProxy = false;
    bool m_hasLeftTunnel = false;
};
