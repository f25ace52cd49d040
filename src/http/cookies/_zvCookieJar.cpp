#include "http/cookies/_zvCookieJar.h"

#include <set>
#include <string>

#include "http/cookies/_zvCookie.h"
#include "http/Pieces.h"

void _zvCookieJar::TakeCookie(_zvCookie* cookie) {
    if (cookie && !m_cookies.appendPtr(cookie)) delete cookie;
}

void _zvCookieJar::GetCookieHeaderValue(const char* requestHost, bool tls, const char* path, StringBuffer& cookies,
                                        LogBase& log) const {
    const StringBuffer own(cookies);
    std::set<std::string, std::less<>> written;
    for (const StringBuffer& piece : Pieces(own, ';')) {
        NameAndValue cookie(piece);
        cookie.trim();
        written.insert(cookie.name.getString());
    }
    for (int i = 0; i < m_cookies.getSize(); ++i) {
        const auto& cookie = *static_cast<const _zvCookie*>(m_cookies.elementAt(i));
        if ((cookie.secure && !tls) || !cookie.cookieMatches(requestHost, path) || cookie.isExpired(log)) continue;
        if (!written.insert(cookie.Name.getString()).second) continue;
        if (cookies.getSize() > 0) cookies.append("; ");
        cookies.append3(cookie.Name.getString(), "=", cookie.Value.getString());
    }
}
