#pragma once

#include "core/strings/StringBuffer.h"

class MimeField;
class MimeHeader;
class ProgressMonitor;

// One cookie with its attributes. Its value is wiped on release, and never logged.
class _zvCookie : public ZelvaneObject {
  public:
    _zvCookie() { Value.setSecureBuf(true); }
    static _zvCookie* createNewObject();  // null when memory is short

    // To lower case, without scheme and port; ".www." in front becomes ".".
    static void canonicalizeCookieDomain(StringBuffer& domain);
    void put_CookieDomain(const char* domain);
    const char* get_CookieDomain() const { return Domain.getString(); }
    void setNameValueUtf8(const char* name, const char* value);
    void clear();

    // The field's first item is the cookie; unknown attributes are ignored.
    void loadFromMimeField(const MimeField& field, int fieldVersion, LogBase& log);
    // Adds those of all Set-Cookie and Set-Cookie2 fields to the list. Without a default domain (null), cookies that
    // name none are dropped.
    static void getCookies(const MimeHeader& header, ExtPtrArray& out, const char* defaultDomain, LogBase& log);
    // Turns a Max-Age that came with the field into Expire.
    void applyMaxAge();

    bool isExpired(LogBase& log) const;  // never without a date that parses
    // Subdomains match too, and paths by their beginning; a null path matches. An address matches itself only.
    bool cookieMatches(const char* requestHost, const char* path) const;

    void LogCookie(LogBase& log) const;
    void ProgressInfoLogging(const char* cookieDir, ProgressMonitor* monitor) const;

    StringBuffer Domain;
    StringBuffer Name;
    StringBuffer Value;
    int version = 0;
    StringBuffer Path;
    StringBuffer Expire;  // as received
    StringBuffer Priority;
    StringBuffer sameSite;
    bool discard = false;
    int maxAge = 0;
    bool secure = false;
    bool httpOnly = false;

  private:
    void takeAttribute(const StringBuffer& name, StringBuffer& value);

    bool m_hasMaxAge = false;
};
