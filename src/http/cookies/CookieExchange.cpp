#include <initializer_list>

#include "core/log/LogContextExitor.h"
#include "core/progress/ProgressMonitor.h"
#include "http/connection/HttpConnectionRc.h"
#include "http/cookies/_zvCookie.h"
#include "http/cookies/CookieMgr.h"
#include "http/HttpControl.h"
#include "http/response/HttpResult.h"

void HttpRequestBuilder::addCookies(HttpControl& control, const char* host, bool tls, const char* path,
                                    const MimeHeader& fields, StringBuffer& cookieLines, LogBase& log,
                                    ProgressMonitor* monitor) {
    if (control.CookieDir.getSize() == 0 || !control.SendCookies) {
        if (log.m_verboseLogging) log.LogInfo("Not auto-adding cookies.");
        return;
    }
    LogContextExitor context(log, "addCookies");
    log.LogInfo("Auto-adding any accumulated cookies.");
    log.LogDataSb("CookieDir", control.CookieDir);
    log.LogData("CookieDomain", host);
    log.LogDataUrl("CookiePath", path);
    const _zvCookieJar* const jar = CookieMgr::currentJar(control.CookieDir.getString(), &control.inMemoryCookies, host,
                                                          control.lastCookieJar, log);
    if (!jar) {
        log.LogInfo("No cookie jar found.");
        return;
    }
    StringBuffer value;
    value.setSecureBuf(true);
    if (!control.isAway()) fields.getMimeFieldUtf8("Cookie", value);
    for (const char lineEnd : {'\r', '\n'}) value.removeCharOccurances(lineEnd);
    value.trim2();
    const unsigned int ownSize = value.getSize();
    jar->GetCookieHeaderValue(host, tls, path, value, log);
    if (value.getSize() == ownSize) return;
    log.LogDataSize("AddingCookie", value.getSize());
    if (monitor) monitor->progressInfo("CookieToSend", value.getString());
    cookieLines.append3("Cookie: ", value.getString(), "\r\n");
}

bool HttpConnectionRc::checkSaveCookies(const HttpResult& result, const char* host, HttpControl& control, LogBase& log,
                                        ProgressMonitor* monitor) {
    if (control.CookieDir.getSize() == 0 || !control.SaveCookies || !result.responseHeader.hasHeaderField("Set-Cookie"))
        return false;
    LogContextExitor context(log, "checkSaveCookies");
    log.LogInfo("Saving cookies...");
    log.LogData("defaultCookieDomain", host);
    ExtPtrArray cookies;
    cookies.m_ownsObjects = true;
    result.responseHeader.getCookies(cookies, host, log);
    for (int i = 0; i < cookies.getSize(); ++i) static_cast<const _zvCookie*>(cookies.elementAt(i))->LogCookie(log);
    if (!CookieMgr::saveCookies(control.CookieDir.getString(), &control.inMemoryCookies, host, cookies, log, monitor)) {
        StringBuffer warning("The response's cookies can't be saved in the CookieDir ");
        warning.append(control.CookieDir);
        log.LogDataSb("warning", warning);
    }
    return true;
}
