#pragma once

#include <cstdint>

#include "core/buffers/zvSecureString.h"
#include "core/containers/_zvHashMap.h"
#include "core/strings/XString.h"
#include "http/CacheControl.h"
#include "http/cookies/_zvCookieJar.h"
#include "http/HttpOrigin.h"
#include "http/signing/OAuth1Params.h"
#include "mime/header/MimeHeader.h"

class ClsCache;
class HttpResponseHeader;

// What a response says of its content's version.
struct HttpContentVersion {
    explicit HttpContentVersion(const HttpResponseHeader& header);
    explicit HttpContentVersion(const StringBuffer& text);  // of toText
    StringBuffer toText() const;                            // empty when nothing is known

    StringBuffer version;             // a strong validator
    StringBuffer etag, lastModified;  // as they stood there
    int64_t size = -1;                // of the whole
};

// Is asked before a redirect is followed, and logs why it refuses one. It may send requests with the same HttpControl.
struct HttpRedirectGuard {
    virtual bool mayFollowTo(const char* url, LogBase& log) = 0;

  protected:
    ~HttpRedirectGuard() = default;
};

// What redirects have done to the request that is being composed. HttpPasses sets it, and clears it when the call ends.
struct HttpHop {
    HttpHop() { password.setSecureBuf(true); }
    void clear();

    bool redirected = false;    // the URL is the server's, so no parameters join its query
    bool away = false;          // from the caller's origin: no Authorization, Cookie or Host of the application
    bool keepsSigning = false;  // but for the Authorization and Host fields of an S3 request
    bool bodyless = false;      // it has become a GET: no body, parameters or Content-* fields
    StringBuffer login;         // from the Location; they serve this hop alone
    StringBuffer password;
};

// The HTTP settings, credentials and default header fields of one object, which hands it to the engine with every
// request. The owner's lock guards it.
class HttpControl {
  public:
    HttpControl();
    virtual ~HttpControl();

    // ---- The password is kept encrypted ----
    bool getPasswordX(XString& out, LogBase& log);
    bool setPasswordX(const XString& in, LogBase& log);
    bool setPasswordSb(const StringBuffer& in, LogBase& log);
    // Takes the URL's user information, if it has any, for use at the URL's origin only.
    void takeLoginFromUrl(const UrlObject& url, LogBase& log);
    // Whether Login and the password, or those of a Location, may go to the origin on this hop.
    bool hasLoginFor(const HttpOrigin& origin) const;
    // Both are empty when they may not.
    void getLoginFor(const HttpOrigin& origin, XString& login, XString& secret, LogBase& log);
    // Tells one login, domain and password from another. Replaces `out`.
    void getLoginDigest(const HttpOrigin& origin, DataBuffer& out, LogBase& log);

    bool isAway() const { return awayFromHome || hop.away; }
    void logControlInfo(LogBase& log) const;

    // ---- Requests ----
    MimeHeader requestHeaders;    // the default fields
    bool contentTypeSet = false;  // quick requests send the Content-Type among them
    bool AddHostHeader = true;
    bool AllowGzip = true;
    bool AllowHeaderFolding = true;
    int MaxUrlLen = 32000;                             // links of storage services carry long tokens
    int ReadTimeoutMs = 60000;                         // of silence, in connecting, sending and receiving
    const char* timeoutProperty = "Http.ReadTimeout";  // as the application knows it
    bool FollowRedirects = true;
    StringBuffer RedirectVerb{"GET"};  // of a POST after status 302; empty: the same
    int UnavailableRetryCount = 0;     // these two are only stored
    int UnavailableRetryWaitMs = 2000;

    // ---- Responses ----
    uint64_t MaxResponseSize = 0;  // 0: no limit
    StringBuffer RequiredContentType;
    StringBuffer StreamResponseBodyPath;  // takes the body of a full request's response

    // ---- Credentials ----
    StringBuffer AuthMethod;  // "basic", "digest", "ntlm", "negotiate" or "oauth1"; empty: as the server asks
    XString Login;
    XString LoginDomain;
    HttpOrigin loginOrigin;  // not empty while Login and the password are a URL's; their setters clear it
    OAuth1Params oauth1;
    XString AuthToken;
    XString AuthSignature;  // JSON: keyId, hmacKey, algorithm, headers
    XString authKeyId;      // these two sign for the payment service
    DataBuffer authPrivateKey;

    // ---- Cookies and the cache ----
    StringBuffer CookieDir;  // a directory or "memory"; empty: no cookies
    bool SendCookies = true;
    bool SaveCookies = true;
    _zvHashMap inMemoryCookies;  // file name to XML text
    LastCookieJar lastCookieJar;
    CacheControl cacheControl;
    ClsCache* cache;  // owned; null only when memory was short
    bool AllowCookieResponseCaching = false;

    // ---- Switches that the owner sets around one request ----
    int64_t ResumePoint = 0;                      // not 0: a quick request asks for the range from there on
    const HttpContentVersion* resumed = nullptr;  // what is known of the beginning; not owned
    bool percentDoneOnReceive = true;             // off: percent done measures the request's body
    bool renderOnly = false;                      // a quick request only writes its header to renderedRequest
    StringBuffer renderedRequest;
    // The URL comes from a stranger, as those in certificates do: no credentials of the object go there.
    bool awayFromHome = false;
    bool gunzipByEncodingOnly = false;  // a Content-Type with "gzip" doesn't unpack a body
    // S3 sends clients to a regional host with one 307, and needs the same Authorization and Host there. An upload
    // follows no other redirect.
    enum RedirectRule { kOrdinaryRedirects, kS3Redirects, kS3UploadRedirects };
    RedirectRule redirectRule = kOrdinaryRedirects;
    HttpRedirectGuard* redirectGuard = nullptr;  // borrowed; without one every redirect may be followed

    // ---- The engine's own ----
    bool connectTunnel = false;  // the request goes through a proxy's CONNECT tunnel
    HttpHop hop;
    StringBuffer learnedProxyMethod;  // ProxyAuthMethod, when a proxy's answer decided it and not the application
    bool proxyOffersBasic = false;    // in the same answer

  private:
    DataBuffer passwordKey;
    zvSecureString password;
};
