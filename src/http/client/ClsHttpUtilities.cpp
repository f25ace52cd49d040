// Cookie documents, URLs, keys, and other members that send nothing.
#include "core/base/MethodCall.h"
#include "core/codings/_zvUrlEncode.h"
#include "core/platform/Psdk.h"
#include "core/progress/ProgressMonitorPtr.h"
#include "core/time/_zvDateParser.h"
#include "html/_zvHtmlHelp.h"
#include "http/client/ClsHttp.h"
#include "http/cookies/CookieMgr.h"
#include "net/dns/DnsCache.h"
#include "net/url/UrlObject.h"
#include "net/url/ZelvaneUrl.h"
#include "pki/keys/ClsPrivateKey.h"

// ---- Cookies ----

bool ClsHttp::getCookieFilename(const XString& domain, StringBuffer& out) {
    m_log.LogDataX("domain", domain);
    m_log.LogDataSb("cookieDir", m_control.CookieDir);
    if (CookieMgr::GetCookieFilename(domain.getUtf8(), out)) {
        m_log.LogDataSb("cookieFilename", out);
        return true;
    }
    StringBuffer base;
    ZelvaneUrl::GetDomainBase(domain.getUtf8Sb(), base);
    m_log.LogError("Failed to get cookie filename.");
    m_log.LogDataSb("BaseDomain", base);
    return false;
}

bool ClsHttp::GetCookieXml(const XString& domain, XString& out) {
    MethodCall call(*this, "GetCookieXml");
    out.clear();
    StringBuffer name;
    if (!getCookieFilename(domain, name)) return call.ends(false);
    const char* const directory = m_control.CookieDir.getString();
    if (CookieMgr::isMemory(directory, &m_control.inMemoryCookies))
        return call.ends(m_control.inMemoryCookies.hashLookupString(name.getString(), out.getUtf8Sb_rw()) ||
                         failWith(m_log, "There are no cookies of this domain."));
    return call.ends(CookieMgr::GetFullCookieFilename(directory, domain.getUtf8(), name) &&
                     out.loadFileUtf8(name.getString(), "utf-8", &m_log));
}

bool ClsHttp::SetCookieXml(const XString& domain, const XString& xml) {
    MethodCall call(*this, "SetCookieXml");
    m_log.LogDataSize("cookieXml", xml.getSizeUtf8());
    StringBuffer name;
    return call.ends(getCookieFilename(domain, name) &&
                     CookieMgr::storeDocument(m_control.CookieDir.getString(), &m_control.inMemoryCookies,
                                              domain.getUtf8(), xml.getUtf8Sb(), m_log));
}

void ClsHttp::ClearInMemoryCookies() {
    MethodCall call(*this, "ClearInMemoryCookies");
    m_control.inMemoryCookies.hashClear();
}

// ---- URLs ----

bool ClsHttp::UrlEncode(const XString& text, XString& out) {
    out.copyFromX(text);
    _zvUrlEncode::urlEncodeSb(out.getUtf8Sb_rw());
    return true;
}

bool ClsHttp::UrlDecode(const XString& text, XString& out) {
    out.copyFromX(text);
    _zvUrlEncode::urlDecodeSb(out.getUtf8Sb_rw());
    return true;
}

bool ClsHttp::GetDomain(const XString& url, XString& out) {
    MethodCall call(*this, "GetDomain");
    UrlObject parts;
    const bool ok = parts.loadUrlUtf8(url.getUtf8(), m_log);
    emptiedText(out).append(ok ? parts.m_host.getString() : "");
    return call.ends(ok);
}

bool ClsHttp::GetUrlPath(const XString& url, XString& out) {
    MethodCall call(*this, "GetUrlPath");
    m_log.LogDataUrl("url", url.getUtf8());
    XString fixed(url.getUtf8());
    autoFixUrl(fixed);
    ZelvaneUrl::getHttpUrlPath(fixed.getUtf8(), emptiedText(out));
    if (out.isEmpty()) out.setFromUtf8("/");
    return true;
}

bool ClsHttp::ExtractMetaRefreshUrl(const XString& html, XString& out) {
    MethodCall call(*this, "ExtractMetaRefreshUrl");
    out.clear();
    const bool found = _zvHtmlHelp::GetMetaRefreshUrl(html, out);
    if (found) m_log.LogDataUrl("url", out.getUtf8());
    return call.ends(found || failWith(m_log, "The page names no URL to go on to."));
}

bool ClsHttp::SetUrlVar(const XString& name, const XString& value) {
    MethodCall call(*this, "SetUrlVar");
    return m_urlVars.hashInsertString(name.getUtf8(), value.getUtf8());
}

void ClsHttp::ClearUrlVars() {
    MethodCall call(*this, "ClearUrlVars");
    m_urlVars.hashClear();
}

// ---- Keys ----

bool ClsHttp::SetAuthPrivateKey(const XString& publicKeyId, ClsPrivateKey& key) {
    MethodCall call(*this, "SetAuthPrivateKey");
    m_control.authKeyId.copyFromX(publicKeyId);
    m_control.authPrivateKey.secureClear();
    return call.ends(key.getPrivateKeyDer(m_control.authPrivateKey, m_log));
}

bool ClsHttp::SetOAuthRsaKey(ClsPrivateKey& key) {
    MethodCall call(*this, "SetOAuthRsaKey");
    m_control.oauth1.rsaKeyDer.secureClear();
    return call.ends(key.getPrivateKeyDer(m_control.oauth1.rsaKeyDer, m_log));
}

// ---- The rest ----

bool ClsHttp::CloseAllConnections(ProgressEvent* progress) {
    MethodCall call(*this, "CloseAllConnections");
    ProgressMonitorPtr monitor(progress, m_heartbeatMs, m_percentDoneScale, 0);
    m_connPool.removeNonConnected();
    return call.ends(closeAllConnections(monitor.getPm(), m_log));
}

void ClsHttp::DnsCacheClear() {
    MethodCall call(*this, "DnsCacheClear");
    DnsCache::dnsCacheClear();
}

void ClsHttp::SleepMs(int ms) { Psdk::sleepMs(ms); }

bool ClsHttp::GenTimeStamp(XString& out) {
    MethodCall call(*this, "GenTimeStamp");
    _zvDateParser::generateCurrentGmtDateRFC822(emptiedText(out));
    return true;
}
