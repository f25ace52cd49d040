#pragma once

#include "http/auth/_clsAuth.h"

class _zvParamSet;
class ClsSocket;
class ProgressEvent;

// The base of the objects that get an access token by one form post, over a connection that the application has made.
class _clsTokenHolder : public _clsAuth {
  public:
    void get_AccessToken(XString& out) const { copyText(m_accessToken, out); }
    void put_AccessToken(const XString& token) { copyText(token, m_accessToken); }
    bool get_Valid() const { return m_timeObtained != 0; }

  protected:
    struct TokenRequest {
        const char* host;
        const char* path;
        const _zvParamSet& form;
        const char* tokenName;  // in the log's errors
    };
    void forgetToken();
    // Sets the token, the time and the lifetime.
    bool requestToken(ClsSocket& socket, const TokenRequest& request, ProgressEvent* progress);
    int secondsRemainingOf(int lifetime) const;

    XBurnAfterUsing m_accessToken;
    std::atomic<int> m_lifetime{0};  // seconds, as the reply has it

  private:
    std::atomic<int64_t> m_timeObtained{0};  // 0 without a token from a request
};
