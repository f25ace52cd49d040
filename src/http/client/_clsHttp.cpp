#include "http/client/_clsHttp.h"

#include <algorithm>

#include "core/base/MethodCall.h"
#include "core/log/LogNull.h"
#include "core/progress/ProgressMonitor.h"
#include "http/connection/HttpConnectionRc.h"
#include "net/url/UrlObject.h"
#include "objects/ClsSecureString.h"
#include "objects/files/ClsCache.h"

// ---- Credentials ----

void _clsHttp::put_Login(const XString& login) {
    CritSecExitor lock(this);
    m_control.Login.copyFromX(login);
    m_control.loginOrigin.clear();
}

void _clsHttp::get_Password(XString& out) {
    CritSecExitor lock(this);
    LogNull quiet;
    m_control.getPasswordX(out, quiet);
}

void _clsHttp::put_Password(const XString& password) {
    CritSecExitor lock(this);
    LogNull quiet;
    m_control.setPasswordX(password, quiet);
    m_control.loginOrigin.clear();
}

bool _clsHttp::setSecurePassword(const char* methodName, ClsSecureString& password) {
    MethodCall call(*this, methodName);
    XBurnAfterUsing plain;
    const bool ok = password.getSecStringX(plain, m_log);
    if (ok) put_Password(plain);
    return call.ends(ok);
}

bool _clsHttp::SetPassword(ClsSecureString& password) { return setSecurePassword("SetPassword", password); }
bool _clsHttp::SetSecurePassword(ClsSecureString& password) { return setSecurePassword("SetSecurePassword", password); }

void _clsHttp::addNtlmAuthWarningIfNeeded(LogBase& log) const {
    const char* const backslash = strchr(m_control.Login.getUtf8(), '\\');
    if (!backslash) return;
    LogContextExitor context(log, "PossibleLoginDomainError");
    log.LogInfo("Warning: Your Login seems to contain a domain part.");
    log.LogDataX("loginValue", m_control.Login);
    log.LogInfo(
        "If an NTLM authentication failure occurs, try setting the LoginDomain and Login properties as follows:");
    StringBuffer domain(m_control.Login.getUtf8()), first, second;
    domain.chopAtFirstChar('\\');
    first.append3("Set http.LoginDomain = \"", domain.getString(), "\"");
    second.append3("Set http.Login = \"", backslash + 1, "\"");
    log.LogInfo(first.getString());
    log.LogInfo(second.getString());
}

// ---- Default fields ----

void _clsHttp::setQuickHeader(const char* name, const XString& value) {
    CritSecExitor lock(this);
    LogNull quiet;
    m_control.requestHeaders.replaceMimeFieldUtf8(name, value.getUtf8(), quiet);
    m_mimicked.removeMimeField(name, true);
}

void _clsHttp::getQuickHeader(const char* name, XString& out) const {
    CritSecExitor lock(this);
    out.clear();
    m_control.requestHeaders.getMimeFieldUtf8(name, out.getUtf8Sb_rw());
}

void _clsHttp::setMimicry(bool& which, bool on) {
    CritSecExitor lock(this);
    if (which == on) return;
    LogNull quiet;
    MimeHeader& fields = m_control.requestHeaders;
    for (int i = 0; i < m_mimicked.getNumFields(); ++i) {
        const MimeField& set = *m_mimicked.getMimeField(i);
        if (fields.hasFieldWithValueIgnoreCaseUtf8(set.getName(), set.getValue()))
            fields.replaceMimeFieldUtf8(set.getName(), set.nameEquals("Accept") ? "*/*" : nullptr, quiet);
    }
    m_mimicked.clear();
    m_mimicIE = m_mimicFireFox = false;
    which = on;
    if (!on) return;

    const auto set = [&](const char* name, const char* value) {
        const MimeField* const own = fields.getMimeFieldByName(name);
        if (own && !(own->nameEquals("Accept") && own->getValueSb().equals("*/*"))) return;
        fields.replaceMimeFieldUtf8(name, value, quiet);
        m_mimicked.m_control.m_httpHeader = true;
        m_mimicked.addMimeField(name, value, false, quiet);
    };
    set("Accept", "text/html,application/xhtml+xml,application/xml;q=0.9,*/*;q=0.8");
    set("Accept-Language", "en-US,en;q=0.5");
    set("User-Agent", m_mimicIE ? "Mozilla/5.0 (Windows NT 10.0; Trident/7.0; rv:11.0) like Gecko"
                                : "Mozilla/5.0 (Windows NT 10.0; Win64; x64; rv:115.0) Gecko/20100101 Firefox/115.0");
    if (m_mimicFireFox) set("Upgrade-Insecure-Requests", "1");
}

// ---- Other settings ----

void _clsHttp::put_ReadTimeout(int seconds) {
    m_control.ReadTimeoutMs = static_cast<int>(std::clamp<int64_t>(int64_t{seconds} * 1000, 0, INT32_MAX));
}

void _clsHttp::put_ProxyDomain(const XString& host) {
    CritSecExitor lock(this);
    put_HttpProxyHostname(host);
}

void _clsHttp::put_BandwidthThrottleUp(int limit) {
    CritSecExitor lock(this);
    _clsTls::put_BandwidthThrottleUp(limit);
    m_connPool.put_BandwidthThrottleUp(limit);
}

void _clsHttp::put_BandwidthThrottleDown(int limit) {
    CritSecExitor lock(this);
    _clsTls::put_BandwidthThrottleDown(limit);
    m_connPool.put_BandwidthThrottleDown(limit);
}

void _clsHttp::AddCacheRoot(const XString& dir) {
    if (m_control.cache) m_control.cache->AddRoot(dir);
}
bool _clsHttp::GetCacheRoot(int index, XString& out) {
    if (m_control.cache && m_control.cache->GetRoot(index, out)) return true;
    injectError("GetCacheRoot", "There is no cache directory at this index.");
    return false;
}
int _clsHttp::get_NumCacheRoots() const { return m_control.cache ? m_control.cache->get_NumRoots() : 0; }
int _clsHttp::get_NumCacheLevels() const { return m_control.cache ? m_control.cache->get_Level() : 0; }
void _clsHttp::put_NumCacheLevels(int n) {
    if (m_control.cache) m_control.cache->put_Level(n);
}

void _clsHttp::put_FetchFromCache(bool on) {
    CritSecExitor lock(this);
    m_control.cacheControl.FetchFromCache = on;
}

void _clsHttp::put_UpdateCache(bool on) {
    CritSecExitor lock(this);
    m_control.cacheControl.UpdateCache = on;
}

// ---- Connections ----

HttpConnectionRc* _clsHttp::getHttpConnectionRcByUrl(const char* url, UrlObject& out, LogBase& log) {
    if (!out.loadUrlUtf8(url, log)) return nullptr;
    m_control.takeLoginFromUrl(out, log);
    return m_connPool.findAddHttpConn(out.m_host.getString(), out.m_port, out.m_isTls, false, m_control, *this, log);
}

bool _clsHttp::closeAllConnections(ProgressMonitor* monitor, LogBase& log) {
    CritSecExitor lock(this);
    m_connPool.removeAllHttpConnections(strstr(log.uncommonOptions(), "QuickDisconnect"), monitor, log);
    return true;
}

void _clsHttp::afterInstallNewClientCert(LogBase& log) {
    closeAllConnections(nullptr, log);
    m_connPool.removeAllTlsSessions();
}

// ---- Requests ----

void _clsHttp::get_FinalRedirectUrl(XString& out) const {
    CritSecExitor lock(this);
    out.setFromSbUtf8(m_lastResult.finalRedirectUrl);
}

void _clsHttp::clearLastResult() {
    m_lastResult.clearHttpResultAll();
    m_lastResponseBody.clear();
}

bool _clsHttp::checkLastStatus(LogBase& log, int wanted) const {
    const int status = m_lastResult.getStatusCode();
    if (wanted != 0 ? status == wanted : status < 400) return true;
    log.LogDataLong("responseStatus", status);
    m_lastResult.logRefusal(log);
    return false;
}

// With a text, the bytes become that.
bool _clsHttp::quickRequest(const char* verb, XString& url, DataBuffer& bytes, XString* text, ProgressMonitor* monitor,
                            LogBase& log) {
    CritSecExitor lock(this);
    LogContextExitor context(log, "httpRequestStr");
    addNtlmAuthWarningIfNeeded(log);
    url.trim2();
    clearLastResult();
    if (!m_connPool.sessionLogFilename.isEmpty()) log.LogDataX("sessionLogFilename", m_connPool.sessionLogFilename);
    url.variableSubstitute(m_urlVars, kUrlVariableMode);

    SocketParams params(monitor);
    bool ok = HttpConnectionRc::a_quickReq(url.getUtf8(), m_connPool, verb, m_control, *this, bytes, m_lastResult,
                                           params, log);
    m_connectFailReason = params.m_connectFailReason;
    if (text) {
        LogNull quiet(log);  // what has failed should stand last
        ok = HttpConnectionRc::cvRespBodyToUf8_careful(bytes, m_lastResult, *text, ok ? log : quiet) && ok;
        if (m_keepResponseBody || text->getSizeUtf8() <= kMostKeptUnasked) m_lastResponseBody.copyFromX(*text);
    }
    if (!ok) {
        m_connPool.removeNonConnected();
        return false;
    }
    if (monitor) monitor->consumeRemaining(log);
    return checkLastStatus(log) || failWith(log, "Returning failed status because of HTTP response code.");
}

bool _clsHttp::quickRequestBytes(const char* verb, XString& url, DataBuffer& out, ProgressMonitor* monitor,
                                 LogBase& log) {
    return quickRequest(verb, url, out, nullptr, monitor, log);
}

bool _clsHttp::quickRequestStr(const char* verb, XString& url, XString& out, ProgressMonitor* monitor, LogBase& log) {
    DataBuffer bytes;
    return quickRequest(verb, url, bytes, &out, monitor, log);
}

bool _clsHttp::refusesAllButBrowsers(LogBase& log) const {
    StringBuffer fields;
    m_lastResult.responseHeader.getHeaderUtf8(fields, log);
    const int status = m_lastResult.getStatusCode();
    return (status == 400 &&
            (fields.containsSubstring("Server: openresty") || fields.containsSubstring("X-XSS-Protection"))) ||
           (status == 403 && fields.containsSubstring("X-Azure-Ref"));
}

bool _clsHttp::quickGetRequestStr(const char* verb, XString& url, XString& out, ProgressMonitor* monitor,
                                  LogBase& log) {
    CritSecExitor lock(this);
    if (quickRequestStr(verb, url, out, monitor, log)) return true;
    if (m_mimicIE || m_mimicFireFox || !refusesAllButBrowsers(log)) return false;
    closeAllConnections(monitor, log);
    put_MimicFireFox(true);  // for good: the server would refuse the next request, too
    return quickRequestStr(verb, url, out, monitor, log);
}
