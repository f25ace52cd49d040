#include "http/HttpControl.h"

#include <initializer_list>

#include "core/containers/ExtPtrArraySb.h"
#include "core/log/LogNull.h"
#include "crypto/hash/_zvHash.h"
#include "http/response/HttpResponseHeader.h"
#include "net/url/UrlObject.h"
#include "objects/files/ClsCache.h"

HttpContentVersion::HttpContentVersion(const HttpResponseHeader& header) {
    header.getStrongValidator(version);
    size = header.getWholeSize();
    if (!header.hasHeaderField("Content-Encoding")) header.getHeaderFieldUtf8("ETag", etag);
    header.getHeaderFieldUtf8("Last-Modified", lastModified);
}

StringBuffer HttpContentVersion::toText() const {
    StringBuffer text;
    if (etag.getSize() == 0 && lastModified.getSize() == 0 && size < 0) return text;
    for (const StringBuffer* line : {&version, &etag, &lastModified}) text.append2(line->getString(), "\n");
    text.appendInt64(size);
    return text;
}

HttpContentVersion::HttpContentVersion(const StringBuffer& text) {
    ExtPtrArraySb lines;
    lines.m_ownsObjects = true;
    constexpr int kNumLines = 4;
    if (!text.split(lines, '\n', false, false) || lines.getSize() < kNumLines) return;
    int next = 0;
    for (StringBuffer* line : {&version, &etag, &lastModified}) line->setString(*lines.sbAt(next++));
    size = lines.sbAt(next)->int64Value();
}

void HttpHop::clear() {
    redirected = away = keepsSigning = bodyless = false;
    login.clear();
    password.secureClear();
}

HttpControl::HttpControl() : cache(ClsCache::createNewCls()) {
    authPrivateKey.m_secure = passwordKey.m_secure = true;
    AuthToken.setSecureX(true);
    AuthSignature.setSecureX(true);
    requestHeaders.m_control.m_httpHeader = true;
    LogNull quiet;
    requestHeaders.addMimeField("Accept", "*/*", false, quiet);
}

HttpControl::~HttpControl() {
    if (cache) cache->deleteSelf();
}

bool HttpControl::getPasswordX(XString& out, LogBase& log) { return password.getSecStringX(passwordKey, out, log); }
bool HttpControl::setPasswordX(const XString& in, LogBase& log) { return setPasswordSb(in.getUtf8Sb(), log); }
bool HttpControl::setPasswordSb(const StringBuffer& in, LogBase& log) {
    return password.setSecString(passwordKey, in.getString(), log);
}

void HttpControl::takeLoginFromUrl(const UrlObject& url, LogBase& log) {
    if (awayFromHome || (url.m_login.getSize() == 0 && url.m_password.getSize() == 0)) return;
    // "joe@" is the login whose password the application has set.
    if (url.m_password.getSize() == 0 && loginOrigin.isEmpty() && Login.getUtf8Sb().equals(url.m_login)) return;
    Login.setFromSbUtf8(url.m_login);
    setPasswordSb(url.m_password, log);
    loginOrigin = HttpOrigin(url);
}

bool HttpControl::hasLoginFor(const HttpOrigin& origin) const {
    return hop.login.getSize() > 0 || (!isAway() && (loginOrigin.isEmpty() || loginOrigin.extendsTo(origin)));
}

void HttpControl::getLoginFor(const HttpOrigin& origin, XString& login, XString& secret, LogBase& log) {
    secret.setSecureX(true);
    login.clear();
    secret.clear();
    if (hop.login.getSize() > 0) {
        login.setFromSbUtf8(hop.login);
        secret.setFromSbUtf8(hop.password);
    } else if (hasLoginFor(origin)) {
        login.copyFromX(Login);
        getPasswordX(secret, log);
    }
}

void HttpControl::getLoginDigest(const HttpOrigin& origin, DataBuffer& out, LogBase& log) {
    XString login, secret;
    getLoginFor(origin, login, secret, log);
    DataBuffer all;
    all.m_secure = out.m_secure = true;
    for (const XString* text : {&login, &LoginDomain, &secret}) all.append(text->getUtf8(), text->getSizeUtf8() + 1);
    out.clear();
    _zvHash::doHash(all.getData2(), all.getSize(), _zvHash::idSha256, out);
}

void HttpControl::logControlInfo(LogBase& log) const {
    LogContextExitor context(log, "HttpOptions");
    log.LogDataLong("AddHostHeader", AddHostHeader);
    log.LogDataLong("AllowCookieResponseCaching", AllowCookieResponseCaching);
    log.LogDataLong("AllowGzip", AllowGzip);
    log.LogDataSb("CookieDir", CookieDir);
    log.LogDataLong("FollowRedirects", FollowRedirects);
    log.LogDataX("Login", Login);
    log.LogDataX("LoginDomain", LoginDomain);
    log.LogDataSb("AuthMethod", AuthMethod);
    log.LogDataInt64("MaxResponseSize", static_cast<int64_t>(MaxResponseSize));
    log.LogDataLong("MaxUrlLen", MaxUrlLen);
    log.LogDataLong("ReadTimeoutMs", ReadTimeoutMs);
    log.LogDataSb("RequiredContentType", RequiredContentType);
    log.LogDataInt64("ResumePoint", ResumePoint);
    log.LogDataLong("SaveCookies", SaveCookies);
    log.LogDataLong("SendCookies", SendCookies);
    log.LogDataLong("UnavailableRetryCount", UnavailableRetryCount);
    log.LogDataLong("UnavailableRetryWaitMs", UnavailableRetryWaitMs);
}
