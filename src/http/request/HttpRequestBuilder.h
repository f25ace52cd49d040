#pragma once

#include <cstdint>

#include "http/HttpOrigin.h"

class _clsTcp;
class _zvHttpRequest;
class HttpControl;
class MimeHeader;
class ProgressMonitor;

// How a request gets to its origin.
enum class HttpRoute {
    kDirect,     // or through SOCKS
    kForwarded,  // by an HTTP proxy, which reads it: the only route with a whole URL and Proxy-Authorization
    kTunnel,     // through an HTTP proxy's CONNECT
};
HttpRoute httpRouteOf(const _clsTcp& options, bool tls, const LogBase& log);

// A request whose header is being written, as the signatures see it.
struct HttpOutgoing {
    HttpOutgoing(const char* verbText, const HttpOrigin& to, MimeHeader& headerFields)
        : verb(verbText), origin(to), fields(headerFields) {}
    ~HttpOutgoing();

    const char* verb;
    const HttpOrigin& origin;
    MimeHeader& fields;
    StringBuffer target;  // of the start line
    StringBuffer hostValue;
    const char* answer = nullptr;  // the Authorization value that answers a challenge
    bool addedDate = false;        // for a signature; the field goes again, so that the next request gets its own
    bool forOAuth1 = false;

    _zvHttpRequest* request = nullptr;  // null for a quick request, which has none of the following
    StringBuffer contentType;
    int rqdType = 0;
    int64_t contentLength = 0;
};

// Composes the text that starts an HTTP/1.1 exchange. Header lines are appended, each with its CR LF.
class HttpRequestBuilder {
  public:
    // The whole header of a request without a body, with its empty line; replaces `header`. savedAuthorization and
    // conditionLine (If-None-Match or If-Modified-Since) may be null. False for text that would change the request, or
    // a signature that can't be made.
    static bool buildQuickRequest(const UrlObject& url, const char* verb, HttpControl& control, const _clsTcp& options,
                                  const char* savedAuthorization, const char* conditionLine, StringBuffer& header,
                                  LogBase& log, ProgressMonitor* monitor);
    // The same from a URL's text, whose user information the settings take.
    static bool buildRequestX(const XString& url, const char* verb, HttpControl& control, const _clsTcp& options,
                              StringBuffer& header, LogBase& log, ProgressMonitor* monitor);

    // ---- The start line and URLs; outputs are replaced ----
    // The path may have a query. Of both, and of extraQuery (may be null), only what a URL can't hold is encoded.
    static bool genStartLine(const char* verb, const char* httpVersion, const HttpOrigin& origin, const char* path,
                             const char* extraQuery, const HttpControl& control, const _clsTcp& options,
                             StringBuffer& startLine, StringBuffer& requestTarget, LogBase& log);
    static void buildStartLineExtraForProxy(const HttpOrigin& origin, const HttpControl& control,
                                            const _clsTcp& options, StringBuffer& prefix, const LogBase& log);
    static void buildFullUrl(const char* host, bool tls, int port, const char* path, StringBuffer& url);
    static void composeUrl(const char* host, int port, bool tls, const char* path, StringBuffer& url);  // writes :443

    // ---- Single lines ----
    // With the application's value (null or empty: none), unless a redirect has led away. Sets request.hostValue.
    static void addHostHeader(HttpOutgoing& request, const char* ownValue, const HttpControl& control,
                              StringBuffer& header);
    // The line also has what a Cookie field of the application says, and stands in its place. None without a jar.
    static void addCookies(HttpControl& control, const char* host, bool tls, const char* path, const MimeHeader& fields,
                           StringBuffer& cookieLines, LogBase& log, ProgressMonitor* monitor);
    // Unasked only over TLS. The password, unless null, stands in for the settings' own.
    static void addBasicAuth2(HttpControl& control, const HttpOrigin& origin, const char* password,
                              StringBuffer& header, LogBase& log, ProgressMonitor* monitor);
    static void addBasicProxyAuth(const _clsTcp& options, bool tls, const HttpControl& control, StringBuffer& header,
                                  LogBase& log, ProgressMonitor* monitor);

    // ---- Values of the Authorization field; they append ----
    static bool addOAuth1Header(HttpControl& control, const HttpOutgoing& request, StringBuffer& out, LogBase& log);
    static bool addAuthSignatureHeader(const HttpControl& control, const HttpOutgoing& request, StringBuffer& out,
                                       LogBase& log);

    // ---- Steps that quick and full requests share ----
    // Checks the fields' names, removes those that a service's signature writes, and adds the Date that one needs.
    static bool prepareFields(HttpOutgoing& request, const HttpControl& control, LogBase& log);
    // At most one Authorization line; none when the application's own field is to serve.
    static bool addAuthorization(const HttpOutgoing& request, HttpControl& control, StringBuffer& lines, LogBase& log,
                                 ProgressMonitor* monitor);
    // Takes out of the application's lines those that mustn't go on this hop, or that ownLines have too.
    static void withholdFields(StringBuffer& fieldLines, const StringBuffer& ownLines, const HttpOutgoing& request,
                               const HttpControl& control, const _clsTcp& options, LogBase& log);
};
