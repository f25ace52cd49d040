#include "http/cookies/_zvCookieJar.h"

#include <algorithm>
#include <cstring>
#include <set>
#include <string>
#include <vector>

#include "http/cookies/_zvCookie.h"
#include "http/Pieces.h"

void _zvCookieJar::TakeCookie(_zvCookie* cookie) {
    if (cookie && !m_cookies.appendPtr(cookie)) delete cookie;
}

// Those of the longest path go first, since servers take the first of a name.
void _zvCookieJar::GetCookieHeaderValue(const char* requestHost, bool tls, const char* path, StringBuffer& cookies,
                                        LogBase& log) const {
    const StringBuffer own(cookies);
    std::set<std::string, std::less<>> ownNames, identities;
    for (const StringBuffer& piece : Pieces(own, ';')) {
        NameAndValue cookie(piece);
        cookie.trim();
        ownNames.insert(cookie.name.getString());
    }
    std::vector<const _zvCookie*> matching;
    for (int i = 0; i < m_cookies.getSize(); ++i) {
        const auto& cookie = *static_cast<const _zvCookie*>(m_cookies.elementAt(i));
        if ((cookie.secure && !tls) || !cookie.cookieMatches(requestHost, path) || cookie.isExpired(log) ||
            ownNames.count(cookie.Name.getString()))
            continue;
        StringBuffer identity;
        cookie.appendIdentity(identity);
        if (identities.insert(identity.getString()).second) matching.push_back(&cookie);
    }
    std::stable_sort(matching.begin(), matching.end(), [](const _zvCookie* a, const _zvCookie* b) {
        return strlen(a->wholePath()) > strlen(b->wholePath());
    });
    for (const _zvCookie* cookie : matching) {
        if (cookies.getSize() > 0) cookies.append("; ");
        cookies.append3(cookie->Name.getString(), "=", cookie->Value.getString());
    }
}
