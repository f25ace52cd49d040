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

    // To lower case, without scheme and port.
    static void canonicalizeCookieDomain(StringBuffer& domain);
    void put_CookieDomain(const char* domain);
    const char* get_CookieDomain() const { return Domain.getString(); }
    void setNameValueUtf8(const char* name, const char* value);
    void clear();

    // The field's first item is the cookie; unknown attributes are ignored.
    void loadFromMimeField(const MimeField& field, int fieldVersion, LogBase& log);
    // Adds those of all Set-Cookie and Set-Cookie2 fields to the list. Those that name no domain are for the host
    // alone; without one (null) they are dropped.
    static void getCookies(const MimeHeader& header, ExtPtrArray& out, const char* host, LogBase& log);
    // Turns a Max-Age that came with the field into Expire.
    void applyMaxAge();

    bool isExpired(LogBase& log) const;  // never without a date that parses
    // Subdomains match too, unless it is for its host alone. The cookie's path matches itself and all below it; a null
    // path matches. An address matches itself only.
    bool cookieMatches(const char* requestHost, const char* path) const;
    const char* wholePath() const { return Path.charAt(0) == '/' ? Path.getString() : "/"; }
    // One for all hosts of a public suffix is left for the host of that very name.
    void limitDomain();

    // Appends what two cookies have in common when one replaces the other, however domain and path are written.
    void appendIdentity(StringBuffer& out) const;

    void LogCookie(LogBase& log) const;
    void ProgressInfoLogging(const char* cookieDir, ProgressMonitor* monitor) const;

    StringBuffer Domain;
    bool hostOnly = false;  // none came with it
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
    bool domainMatches(const char* requestHost) const;
    bool pathMatches(const char* path) const;
    const char* bareDomain() const;

    bool m_hasMaxAge = false;
};
