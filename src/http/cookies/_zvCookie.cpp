#include "http/cookies/_zvCookie.h"

#include <algorithm>
#include <new>

#include "core/base/_clsOwner.h"
#include "core/base/InputLimits.h"
#include "core/log/LogNull.h"
#include "core/platform/Psdk.h"
#include "core/progress/ProgressMonitor.h"
#include "core/time/_zvDateParser.h"
#include "core/time/ZelvaneSysTime.h"
#include "http/Pieces.h"
#include "mime/header/MimeHeader.h"
#include "net/url/PublicSuffixes.h"
#include "xml/ClsXml.h"

_zvCookie* _zvCookie::createNewObject() { return new (std::nothrow) _zvCookie; }

void _zvCookie::canonicalizeCookieDomain(StringBuffer& domain) {
    domain.trim2();
    domain.toLowerCase();
    if (domain.beginsWith("http://") || domain.beginsWith("https://")) domain.removeBefore("//", true);
    if (domain.charAt(0) == '[') {
        domain.chopAtFirstChar(']');
        domain.removeChunk(0, 1);
    } else if (domain.countCharOccurances(':') == 1) {
        domain.chopAtFirstChar(':');
    }
}

void _zvCookie::put_CookieDomain(const char* domain) {
    Domain.setString(domain);
    canonicalizeCookieDomain(Domain);
}

void _zvCookie::setNameValueUtf8(const char* name, const char* value) {
    if (!name) return;
    Name.setString(name);
    Value.setString(value);
}

void _zvCookie::clear() {
    for (StringBuffer* text : {&Name, &Domain, &Expire, &Path, &Priority, &sameSite}) text->clear();
    Value.secureClear();
    hostOnly = discard = secure = httpOnly = m_hasMaxAge = false;
    version = maxAge = 0;
}

void _zvCookie::takeAttribute(const StringBuffer& name, StringBuffer& value) {
    value.removeCharOccurances('"');
    if (name.equalsIgnoreCase("domain")) put_CookieDomain(value.getString());
    if (name.equalsIgnoreCase("path")) Path = value;
    if (name.equalsIgnoreCase("samesite")) sameSite = value;
    if (name.equalsIgnoreCase("expires")) Expire = value;
    if (name.equalsIgnoreCase("priority")) Priority = value;
    if (name.equalsIgnoreCase("version") && (value.equals("0") || value.equals("1"))) version = value.intValue();
    if (name.equalsIgnoreCase("secure")) secure = true;
    if (name.equalsIgnoreCase("discard")) discard = true;
    if (name.equalsIgnoreCase("httponly")) httpOnly = true;
    const char firstDigit = value.charAt(value.charAt(0) == '-' ? 1 : 0);
    if (name.equalsIgnoreCase("max-age") && firstDigit >= '0' && firstDigit <= '9') {
        maxAge = static_cast<int>(std::clamp<double>(value.doubleValue(), INT32_MIN, INT32_MAX));
        m_hasMaxAge = true;
    }
}

void _zvCookie::loadFromMimeField(const MimeField& field, int fieldVersion, LogBase& log) {
    LogContextExitor context(log, "loadCookieFromMimeField", log.m_verboseLogging);
    clear();
    version = fieldVersion;
    bool isFirst = true;
    for (const StringBuffer& piece : Pieces(field.getValueSb(), ';', Pieces::kOutsideQuotes)) {
        if (piece.allWhitespace()) continue;
        NameAndValue item(piece);
        item.trim();
        if (isFirst) {
            setNameValueUtf8(item.name.getString(), item.value.getString());
        } else {
            takeAttribute(item.name, item.value);
        }
        isFirst = false;
    }
}

void _zvCookie::getCookies(const MimeHeader& header, ExtPtrArray& out, const char* host, LogBase& log) {
    LogContextExitor context(log, "getCookies");
    for (int i = 0; i < header.getNumFields(); ++i) {
        const MimeField& field = *header.getMimeField(i);
        const bool isVersion1 = field.nameEquals("Set-Cookie2");
        if (!isVersion1 && !field.nameEquals("Set-Cookie")) continue;
        if (out.getSize() >= InputLimits::kCookies) {
            log.LogData("warning", "The answer has more cookies than any honest one.  The rest is left out.");
            return;
        }
        _zvCookie* const cookie = createNewObject();
        if (!cookie) return;
        cookie->loadFromMimeField(field, isVersion1, log);
        cookie->hostOnly = cookie->Domain.getSize() == 0;
        if (cookie->hostOnly) cookie->put_CookieDomain(host);
        if (cookie->Domain.getSize() == 0 || !out.appendPtr(cookie)) delete cookie;
    }
}

void _zvCookie::applyMaxAge() {
    constexpr int64_t kLongAgo = 86400;
    if (!m_hasMaxAge) return;
    ZelvaneSysTime end;
    end.fromUnixTime(false, maxAge > 0 ? Psdk::getCurrentUnixTime() + maxAge : kLongAgo);
    end.getRfc822String(Expire);
}

bool _zvCookie::isExpired(LogBase& log) const {
    if (Expire.getSize() == 0) return false;
    LogNull quiet(log);
    ZelvaneSysTime end;
    return _zvDateParser::parseRFC822Date(Expire.getString(), end, quiet) &&
           Psdk::getCurrentUnixTime() > end.toUnixTime_gmt64();
}

const char* _zvCookie::bareDomain() const { return Domain.getString() + (Domain.charAt(0) == '.'); }

bool _zvCookie::domainMatches(const char* requestHost) const {
    StringBuffer host(requestHost), ending(".");
    canonicalizeCookieDomain(host);
    if (host.equals(bareDomain())) return true;
    ending.append(bareDomain());
    return !hostOnly && ending.getSize() > 1 && !host.containsChar(':') && !host.isIpAddr() &&
           host.endsWith(ending.getString());
}

// One without a path is for the whole site, not for the directory that it came from: stored cookies are used so.
bool _zvCookie::pathMatches(const char* path) const {
    const char* const own = wholePath();
    const size_t n = strlen(own);
    return n == 1 || (strncmp(path, own, n) == 0 && (own[n - 1] == '/' || strchr("/?", path[n])));
}

bool _zvCookie::cookieMatches(const char* requestHost, const char* path) const {
    return domainMatches(requestHost) && (!path || pathMatches(path));
}

void _zvCookie::limitDomain() { hostOnly = hostOnly || isPublicSuffix(bareDomain()); }

void _zvCookie::appendIdentity(StringBuffer& out) const {
    out.append3(bareDomain(), ",", wholePath());
    out.append2(",", Name.getString());
}

void _zvCookie::LogCookie(LogBase& log) const {
    LogContextExitor context(log, "Cookie");
    log.LogDataSb("Name", Name);
    log.LogDataSize("Value", Value.getSize());
    log.LogDataSb("Domain", Domain);
    log.LogDataSb("Path", Path);
    log.LogDataSb("Expire", Expire);
    log.LogDataSb("Priority", Priority);
}

void _zvCookie::ProgressInfoLogging(const char* cookieDir, ProgressMonitor* monitor) const {
    if (!monitor) return;
    ClsXml xml;
    xml.put_TagUtf8("SavingCookie");
    xml.appendNewChild2("CookieDir", cookieDir);
    xml.appendNewChild2("Name", Name.getString());
    xml.appendNewChild2("Value", Value.getString());
    xml.appendNewChild2("Domain", Domain.getString());
    xml.appendNewChild2("Path", Path.getString());
    xml.appendNewChild2("Expire", Expire.getString());
    xml.appendNewChild2("Priority", Priority.getString());
    StringBuffer text;
    xml.getXml2(text);
    monitor->progressInfo("SavingCookie", text.getString());
}
