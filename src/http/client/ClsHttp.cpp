/*
 * Keeps the client's settings and default header fields, and reads the outcome of the last
 * request. Default fields live in one MIME header in m_control; m_addedHeaders notes the names
 * that setRequestHeader has put there, so that ClearHeaders can take them out. Before a request is
 * sent, finalizeRequestHeader copies the default fields into it and fills in Host and
 * Accept-Encoding where they are missing. Texts are copied under the object's lock, which methods
 * take again while they hold it.
 */
#include "http/client/ClsHttp.h"

#include <algorithm>
#include <cstdio>
#include <new>
#include <utility>

#include "core/base/MethodCall.h"
#include "core/log/LogNull.h"
#include "core/time/_zvDateParser.h"
#include "http/client/ClsHttpResponse.h"

static constexpr int kUsualSendBufferSize = 65535;
// One value for all objects, so no object's lock could guard it; hence the atomic.
static std::atomic<int> sendBufferSize{kUsualSendBufferSize};

ClsHttp::ClsHttp() {
    m_clsType = 46;
    // A new object neither reads the cache nor writes to it until told otherwise.
    m_control.cacheControl.UpdateCache = m_control.cacheControl.FetchFromCache = false;
    m_httpProxyForHttp = true;
}

ClsHttp::~ClsHttp() {
    if (checkObjectValidity()) setBgResponseObject(nullptr);
}

// Null when memory runs out, rather than an exception.
ClsHttp* ClsHttp::createNewCls() { return new (std::nothrow) ClsHttp; }

void ClsHttp::dotNetDispose() {
    CritSecExitor lock(this);
    // Nothing of the closing is logged, but the options that steer behaviour still have to be
    // carried over from the object's log.
    LogNull quiet;
    quiet.setUncommonOptions(m_log.uncommonOptions());
    closeAllConnections(nullptr, quiet);
}

// Gives up the reference to the former response before it takes the new one. Null just empties the
// place, as the destructor does.
void ClsHttp::setBgResponseObject(ClsHttpResponse* response) {
    CritSecExitor lock(this);
    if (m_bgResponse) m_bgResponse->deleteSelf();
    m_bgResponse = response;
}

ClsHttpResponse* ClsHttp::BgResponseObject() {
    CritSecExitor lock(this);
    // The reference moves to the caller, so a second call gives null.
    return std::exchange(m_bgResponse, nullptr);
}

// ---- Settings ----

void ClsHttp::getText(const StringBuffer& from, XString& to) const {
    CritSecExitor lock(this);
    to.setFromSbUtf8(from);
}

void ClsHttp::putText(const XString& from, StringBuffer& to) {
    CritSecExitor lock(this);
    to.setString(from.getUtf8());
}

bool ClsHttp::hasAuthMethod(const char* method) const {
    CritSecExitor lock(this);
    return m_control.AuthMethod.equals(method);
}

void ClsHttp::setAuthMethod(const char* method, bool on) {
    CritSecExitor lock(this);
    // One text holds the method. With digest on, switching basic off changes nothing, while
    // switching basic on replaces digest.
    if (on || hasAuthMethod(method)) m_control.AuthMethod.setString(on ? method : "");
}

int ClsHttp::get_SendBufferSize() const { return sendBufferSize; }
void ClsHttp::put_SendBufferSize(int size) {
    // 0 and less restore 65535; otherwise 100 becomes 300, and 5000000 becomes 3000000.
    sendBufferSize = size <= 0 ? kUsualSendBufferSize : std::clamp(size, 300, 3000000);
}

void ClsHttp::put_RequiredContentType(const XString& text) {
    CritSecExitor lock(this);
    m_control.RequiredContentType.setString(text.getUtf8());
    // From "text/html ; charset=utf-8" remains "text/html". The cut comes before the trim, so that
    // the blank ahead of the semicolon goes too.
    m_control.RequiredContentType.chopAtFirstChar(';');
    m_control.RequiredContentType.trim2();
}

void ClsHttp::get_CookieDirSb(StringBuffer& out) const {
    CritSecExitor lock(this);
    out.setString(m_control.CookieDir);
}

void ClsHttp::put_AwsSubResources(const XString& text) {
    CritSecExitor lock(this);
    // Skips the leading question marks: "?acl" is stored as "acl".
    m_awsSubResources.setString(text.getUtf8() + strspn(text.getUtf8(), "?"));
}

// Login, cookies and default header fields are left out, so the new object starts without the
// other's identity towards servers. The user name and password of a SOCKS proxy do come along, as
// the connection can need them.
void ClsHttp::copyConnectionSettings(const ClsHttp& from) {
    copyTcpOptions(from);
    copyFromTlsOptions(from);
    m_sniHostname.copyFromX(from.m_sniHostname);
    m_clientIpAddress = from.m_clientIpAddress;
    m_control.ReadTimeoutMs = from.m_control.ReadTimeoutMs;
    m_connPool.sessionLogFilename.copyFromX(from.m_connPool.sessionLogFilename);
    setSystemCerts(from.getSystemCertsPtr());
    XString text;
    from.get_SocksHostname(text);
    put_SocksHostname(text);
    from.get_SocksUsername(text);
    put_SocksUsername(text);
    from.get_SocksPassword(text);
    put_SocksPassword(text);
    put_SocksPort(from.get_SocksPort());
    put_SocksVersion(from.get_SocksVersion());
}

// ---- Default header fields ----

void ClsHttp::put_AutoAddHostHeader(bool on) {
    CritSecExitor lock(this);
    m_control.AddHostHeader = on;
    // A Host field of the application's would win over the automatic one in finalizeRequestHeader.
    if (on) m_control.requestHeaders.removeMimeField("Host", true);
}

// Replaces a field of the same name. Setting Host switches the automatic Host off, and a
// Content-Type with an empty value counts as not set. These side effects must match those that
// removeRequestHeader undoes.
void ClsHttp::setRequestHeader(const char* name, const char* value, LogBase& log) {
    CritSecExitor lock(this);
    const StringBuffer field(name);
    if (field.equalsIgnoreCase("Host")) m_control.AddHostHeader = false;
    if (field.equalsIgnoreCase("Content-Type")) m_control.contentTypeSet = *value != 0;
    m_control.requestHeaders.replaceMimeFieldUtf8_a(name, value, false, log.hasOption("AllowEmptyHeaders"), log);
    // Only the name is noted; the value stands in requestHeaders.
    m_addedHeaders.addParam(name, "", false);
}

void ClsHttp::removeRequestHeader(const char* name) {
    CritSecExitor lock(this);
    const StringBuffer field(name);
    if (field.equalsIgnoreCase("Host")) m_control.AddHostHeader = true;
    if (field.equalsIgnoreCase("Content-Type")) m_control.contentTypeSet = false;
    m_control.requestHeaders.removeMimeField(name, true);
    m_addedHeaders.removeParam(name, true);
}

void ClsHttp::SetRequestHeader(const XString& name, const XString& value) {
    MethodCall call(*this, "SetRequestHeader");
    setRequestHeader(name.getUtf8(), value.getUtf8(), m_log);
}

bool ClsHttp::AddQuickHeader(const XString& name, const XString& value) {
    MethodCall call(*this, "AddQuickHeader");
    setRequestHeader(name.getUtf8(), value.getUtf8(), m_log);
    return true;
}

void ClsHttp::RemoveRequestHeader(const XString& name) {
    MethodCall call(*this, "RemoveRequestHeader");
    removeRequestHeader(name.getUtf8());
}

bool ClsHttp::RemoveQuickHeader(const XString& name) {
    MethodCall call(*this, "RemoveQuickHeader");
    removeRequestHeader(name.getUtf8());
    return true;
}

bool ClsHttp::HasRequestHeader(const XString& name) {
    MethodCall call(*this, "HasRequestHeader");
    return m_control.requestHeaders.hasField(name.getUtf8());
}

bool ClsHttp::GetRequestHeader(const XString& name, XString& out) {
    MethodCall call(*this, "GetRequestHeader");
    return m_control.requestHeaders.getMimeFieldUtf8(name.getUtf8(), emptiedText(out)) ||
           notFound(m_log, "header field", name.getUtf8());
}

void ClsHttp::ClearHeaders() {
    MethodCall call(*this, "ClearHeaders");
    // Goes backwards, because removeRequestHeader also takes the name out of the list that is
    // being walked.
    for (int i = m_addedHeaders.getNumParams() - 1; i >= 0; --i) {
        StringBuffer name, unused;
        if (m_addedHeaders.getParamByIndex(i, name, unused)) removeRequestHeader(name.getString());
    }
}

void ClsHttp::copyDefaultFields(_zvHttpRequest& request, LogBase& log) const {
    for (int i = 0; const MimeField* const field = m_control.requestHeaders.getMimeField(i); ++i)
        request.setHeaderFieldUtf8(field->getName(), field->getValue(), true, log);
}

// The default fields go in first, as the tests below depend on them. Host is derived from the
// origin unless a default field names it, and an Accept-Encoding that is already in the request is
// left alone.
void ClsHttp::finalizeRequestHeader(_zvHttpRequest& request, const HttpOrigin& origin, LogBase& log) const {
    LogContextExitor context(log, "finalizeRequestHeader");
    copyDefaultFields(request, log);
    if (!m_control.requestHeaders.hasField("Host")) {
        if (log.m_verboseLogging) log.LogInfo("Auto-adding Host header.");
        request.m_host.clear();
        origin.appendHostValue(request.m_host);
    }
    if (request.mimeHeader.hasField("Accept-Encoding")) return;
    // Without gzip the field says "identity", or is empty under the option EmptyAcceptEncoding.
    // With AllowGzip on, the option has no effect.
    const char* const withoutGzip = strstr(log.uncommonOptions(), "EmptyAcceptEncoding") ? "" : "identity";
    request.setHeaderFieldUtf8("Accept-Encoding", m_control.AllowGzip ? "gzip" : withoutGzip, true, log);
}

// Logs the login name and leaves the password out.
void ClsHttp::logCredentials(LogBase& log) const {
    if (!m_control.Login.isEmpty()) log.LogDataX("HttpLogin", m_control.Login);
}

// ---- The last request ----

int ClsHttp::get_LastStatus() const {
    // Locks the response header and not the object, whose lock a running request holds until its
    // end.
    CritSecExitor lock(&m_lastResult.responseHeader);
    return m_lastResult.getStatusCode();
}

void ClsHttp::get_LastStatusText(XString& out) const { m_lastResult.responseHeader.getStatusText(emptiedText(out)); }
void ClsHttp::get_LastHeader(XString& out) const { m_lastResult.getLastRequestHeader(emptiedText(out)); }

void ClsHttp::get_LastResponseHeader(XString& out) const {
    LogNull quiet;
    m_lastResult.responseHeader.getHeaderUtf8(emptiedText(out), quiet);
}

void ClsHttp::get_LastContentType(XString& out) const {
    m_lastResult.responseHeader.getHeaderFieldUtf8("content-type", emptiedText(out));
}

// Turns "Tue, 15 Nov 1994 12:45:26 GMT" into 1994-11-15. The result stays empty when the field is
// missing, has another form or names an unknown month.
void ClsHttp::get_LastModDate(XString& out) const {
    out.clear();
    StringBuffer field;
    m_lastResult.responseHeader.getHeaderFieldUtf8("Last-Modified", field);
    int day, year;
    char monthName[8], date[40];
    // The weekday is skipped, and the widths bound the input: at most 7 characters and the closing
    // zero fit monthName.
    if (sscanf(field.getString(), "%*s %9d %7s %9d", &day, monthName, &year) != 3) return;
    for (int month = 1; month <= 12; ++month) {
        if (!StringBuffer(monthName).equalsIgnoreCase(_zvDateParser::monthName(month))) continue;
        snprintf(date, sizeof date, "%d-%02d-%02d", year, month, day);
        out.setFromUtf8(date);
    }
}
