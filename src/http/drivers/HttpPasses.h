#pragma once

#include "core/base/ClsRef.h"
#include "http/connection/HttpConnectionRc.h"
#include "http/drivers/HttpSspi.h"

// The passes of one request, of whatever kind: challenges of the server and the proxy, redirects, and one more try
// whenever a pooled connection was lost. The origin that the caller named is home; no credentials go anywhere else.
class HttpPasses {
  public:
    // How the kinds of request differ.
    struct Rules {
        int mostRedirects;
        bool answersBasic;
        bool failsUnanswered;      // a 407, and a 401 without an answer
        const char* retryContext;  // null: no other try
    };

    HttpPasses(const Rules& rules, HttpConnPool& pool, const HttpCall& call)
        : m_call(call), m_rules(rules), m_pool(pool) {}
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
    Next answerChallenge();
    void explainRefusal();  // of a 401 and a 407 that stay
    void explainProxyRefusal();
    bool computeAuthorization(StringBuffer& value);
    const char* verbAfter(int status) const;  // null when it stays
    Next followRedirect();
    void enterHop(const UrlObject& url, bool keepsSigning);

    const Rules m_rules;
    HttpConnPool& m_pool;
    HttpOrigin m_home;
    ClsRef<HttpConnectionRc> m_connection;
    Login m_login = kNotAsked;
    HttpSspi m_sspi;
    int m_numRedirects = 0;
    bool m_answeredProxy = false;
};
