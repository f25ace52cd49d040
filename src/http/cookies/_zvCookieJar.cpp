#include "http/cookies/_zvCookieJar.h"

#include <set>
#include <string_view>

#include "http/cookies/_zvCookie.h"

void _zvCookieJar::TakeCookie(_zvCookie* cookie) {
    if (cookie && !m_cookies.appendPtr(cookie)) delete cookie;
}

void _zvCookieJar::GetCookieHeaderValue(const char* requestHost, bool tls, const char* path, StringBuffer& out,
                                        LogBase& log) const {
    out.clear();
    std::set<std::string_view> written;
    for (int i = 0; i < m_cookies.getSize(); ++i) {
        const auto& cookie = *static_cast<const _zvCookie*>(m_cookies.elementAt(i));
        if ((cookie.secure && !tls) || !cookie.cookieMatches(requestHost, path) || cookie.isExpired(log)) continue;
        if (!written.insert(cookie.Name.getString()).second) continue;
        if (out.getSize() > 0) out.append("; ");
        out.append3(cookie.Name.getString(), "=", cookie.Value.getString());
    }
}
