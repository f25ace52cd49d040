#pragma once

#include "http/response/HttpResponseHeader.h"

// What a request leaves behind besides the body. The operations take the object's lock.
class HttpResult : public ZelvaneCritSec {
  public:
    void clearHttpResult();     // the response; not what tells of redirects
    void clearHttpResultAll();  // that too; the last request header always stays
    void copyHttpResultFrom(const HttpResult& other);

    int getStatusCode() const { return responseHeader.getStatusCode(); }
    bool isInterim() const { return getStatusCode() / 100 == 1 && getStatusCode() != 101; }
    bool isRedirect() const;  // one that leads on: 300 and 304 don't
    bool hasConnectionClose() const { return responseHeader.listsToken("Connection", "close"); }
    bool announcesClose() const;  // also as HTTP/1.0 does
    // False for content that is packed as br, deflate and the like, which can be kept as it is, but not read as a text.
    bool isUnpacked(LogBase& log) const;
    void logRefusal(LogBase& log) const;  // the status, as the cause of a failure

    void setLastRequestHeader(const char* text);
    void getLastRequestHeader(StringBuffer& out) const;  // appends
    void copyLastRequestHeader(const HttpResult& from);

    // Replaces `location` by the Location field and `newUrl` by where that leads.
    bool getRedirectUrl(const StringBuffer& currentUrl, StringBuffer& location, StringBuffer& newUrl,
                        LogBase& log) const;
    static void newLocationUtf8(const StringBuffer& currentUrl, const StringBuffer& location, StringBuffer& out,
                                LogBase& log);

    HttpResponseHeader responseHeader;
    bool wasRedirected = false;
    StringBuffer finalRedirectUrl;
    bool wasCacheHit = false;
    // A final response was read and decoded whole, even if the call is false for its status. Not at the limit of
    // redirects.
    bool complete = false;

  private:
    StringBuffer m_lastRequestHeader;
};
