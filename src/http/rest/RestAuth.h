#pragma once

#include "core/base/ClsBase.h"
#include "core/base/ClsRef.h"
#include "core/buffers/DataBuffer.h"
#include "core/buffers/zvSecureString.h"

class LogBase;
class SocketParams;
class StringBuffer;
class XString;
struct RestRequest;

// How a REST object's requests prove who sends them: one way at a time. An object is referenced, and read under its
// lock at each request.
class RestAuth {
  public:
    enum Kind { kNone, kBasic, kAws, kAzureAd, kAzureSas, kAzureStorage, kGoogle, kOAuth1, kOAuth1InQuery, kOAuth2 };

    RestAuth() { m_basicKey.m_secure = true; }
    ~RestAuth() { clear(); }
    RestAuth(const RestAuth&) = delete;

    void clear();
    bool setBasic(const XString& user, const XString& password, LogBase& log);
    void set(Kind kind, ClsBase& object);  // of the class that the kind says

    // May add fields and query parameters, and read the body into memory. An Authorization field that is there wins.
    bool sign(RestRequest& request, SocketParams& params, LogBase& log);

  private:
    bool makeBasic(StringBuffer& value, LogBase& log);
    bool makeValue(RestRequest& request, StringBuffer& value, SocketParams& params, LogBase& log);

    Kind m_kind = kNone;
    ClsRef<ClsBase> m_object;
    DataBuffer m_basicKey;
    zvSecureString m_basic;  // user, ":" and password
};
