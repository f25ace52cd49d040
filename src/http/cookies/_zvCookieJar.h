#pragma once

#include "core/buffers/DataBuffer.h"
#include "core/containers/ExtPtrArray.h"

class _zvCookie;

// The cookies of one cookie file, in their order.
class _zvCookieJar : public ZelvaneObject {
  public:
    _zvCookieJar() { m_cookies.m_ownsObjects = true; }

    void TakeCookie(_zvCookie* cookie);
    int getNumCookies() const { return m_cookies.getSize(); }
    // Appends to the application's own cookies, such as "a=1; b=2", those that match and haven't expired, but for
    // names that he gave.
    void GetCookieHeaderValue(const char* requestHost, bool tls, const char* path, StringBuffer& cookies,
                              LogBase& log) const;

  private:
    ExtPtrArray m_cookies;
};

// The jar that was read last, with its document: the same text needn't be parsed for every request.
struct LastCookieJar {
    LastCookieJar() { document.m_secure = true; }
    ~LastCookieJar() { delete jar; }

    DataBuffer document;
    _zvCookieJar* jar = nullptr;  // owned; null when the document has no cookies
};
