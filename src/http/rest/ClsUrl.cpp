/*
 * Splits a URL into pieces through UrlObject and adds the default ports of schemes listed here.
 * ParseUrl and parseUrl both go through loadUrl, and the getters then copy single pieces out under
 * the object's lock, so another thread never sees a URL that is half parsed.
 */
#include "http/rest/ClsUrl.h"

#include <new>

#include "core/base/MethodCall.h"
#include "core/strings/XString.h"
#include "net/url/ZelvaneUrl.h"

ClsUrl::ClsUrl() {
    constexpr int kClassId = 24;
    m_clsType = kClassId;
}

ClsUrl* ClsUrl::createNewCls() { return new (std::nothrow) ClsUrl; }

static constexpr struct {
    const char* prefix;
    int port;
} kPorts[] = {{"ftp://", 21},    {"ftps://", 990},  {"sftp://", 22},  {"ssh://", 22},
              {"imap://", 143},  {"imaps://", 993}, {"pop://", 110},  {"smtp://", 25},
              {"smtps://", 465}, {"ldap://", 389},  {"ldaps://", 636}};

bool ClsUrl::loadUrl(const char* url, LogBase& log) {
    if (!m_url.loadUrlUtf8(url, log)) return false;
    for (const auto& scheme : kPorts) {
        if (!m_url.m_hasPort && m_url.m_url.beginsWithIgnoreCase(scheme.prefix)) m_url.m_port = scheme.port;
    }
    return true;
}

bool ClsUrl::parseUrl(const char* url, LogBase& log) {
    CritSecExitor lock(this);
    if (loadUrl(url, log)) return true;
    // A failed load may leave some pieces set, so they are all reset.
    m_url.clearUrlObj();
    return false;
}

bool ClsUrl::ParseUrl(const XString& url) {
    MethodCall call(*this, "ParseUrl");
    return call.ends(parseUrl(url.getUtf8(), m_log));
}

void ClsUrl::copyPiece(const StringBuffer& piece, XString& out) const {
    CritSecExitor lock(this);
    out.setFromSbUtf8(piece);
}

void ClsUrl::get_HostType(XString& out) const {
    CritSecExitor lock(this);
    out.setFromUtf8(ZelvaneUrl::IsDomainNumeric(m_url.m_host.getString()) ? "ipv4" : "dns");
    // Comes last, to override the "ipv4" or "dns" chosen above.
    if (m_url.m_isIpv6Literal) out.setFromUtf8("ipv6");
}

int ClsUrl::get_Port() const {
    CritSecExitor lock(this);
    return m_url.m_port;
}

bool ClsUrl::get_Ssl() const {
    CritSecExitor lock(this);
    return m_url.m_isTls;
}

void ClsUrl::get_Password(XString& out) const {
    // Marked before the copy, so the password never enters an unmarked string.
    out.setSecureX(true);
    copyPiece(m_url.m_password, out);
}

void ClsUrl::get_PathWithQueryParams(XString& out) const {
    CritSecExitor lock(this);
    out.clear();
    m_url.getPathWithExtra(out.getUtf8Sb_rw());
}
