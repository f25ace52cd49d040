#include "http/client/ClsHttpResponse.h"

#include <new>

#include "core/base/MethodCall.h"
#include "core/codings/_zvUrlEncode.h"
#include "core/codings/ContentCoding.h"
#include "core/files/FileSys.h"
#include "core/strings/ConvertText.h"
#include "core/text/_zvUtf.h"
#include "core/time/_zvDateParser.h"
#include "core/time/ZelvaneSysTime.h"
#include "http/connection/HttpConnectionRc.h"
#include "http/cookies/_zvCookie.h"
#include "http/Pieces.h"
#include "json/ClsJsonArray.h"
#include "json/ClsJsonObject.h"
#include "json/JsonSyntax.h"
#include "net/url/UrlObject.h"
#include "objects/ClsBinData.h"
#include "objects/ClsStringBuilder.h"
#include "xml/ClsXml.h"

static void parseDate(const StringBuffer& text, ZelvaneSysTime& out, LogBase& log) {
    if (text.getSize() == 0 || !_zvDateParser::parseRFC822Date(text.getString(), out, log)) out.getCurrentGmt();
    _zvDateParser::checkFixSystemTime(out);
}

ClsHttpResponse::ClsHttpResponse() {
    m_clsType = 10;
    m_cookies.m_ownsObjects = true;
}

ClsHttpResponse* ClsHttpResponse::createNewCls() { return new (std::nothrow) ClsHttpResponse; }

void ClsHttpResponse::setDomainFromUrl(const char* url, LogBase& log) {
    UrlObject parts;
    if (parts.loadUrlUtf8(url, log)) put_Domain(XString(parts.m_host.getString()));
}

void ClsHttpResponse::put_Domain(const XString& host) {
    CritSecExitor lock(this);
    m_domain.copyFromX(host);
}

// ---- Status and header ----

void ClsHttpResponse::get_Domain(XString& out) const {
    CritSecExitor lock(this);
    out.copyFromX(m_domain);
}

void ClsHttpResponse::get_FinalRedirectUrl(XString& out) const { out.setFromSbUtf8(m_result.finalRedirectUrl); }
void ClsHttpResponse::get_StatusText(XString& out) const { header().getStatusText(emptiedText(out)); }
void ClsHttpResponse::get_StatusLine(XString& out) const { header().getFirstFullLine(emptiedText(out)); }

void ClsHttpResponse::getHeaderText(XString& out, LogBase& log) const {
    StringBuffer text;
    header().getHeaderUtf8(text, log);
    text.toCRLF();
    if (!text.endsWith("\r\n")) text.append("\r\n");
    out.appendSbUtf8(text);
}

void ClsHttpResponse::get_Header(XString& out) {
    const PropertyRead read(*this);
    out.clear();
    getHeaderText(out, m_log);
}

static bool orMissing(bool found, ClsHttpResponse& response, const char* methodName) {
    if (!found) response.injectError(methodName, "There is no such header field.");
    return found;
}

bool ClsHttpResponse::GetHeaderName(int index, XString& out) {
    return orMissing(header().GetHeaderName(index, emptiedText(out)), *this, "GetHeaderName");
}

bool ClsHttpResponse::GetHeaderValue(int index, XString& out) {
    return orMissing(header().GetHeaderValue(index, emptiedText(out)), *this, "GetHeaderValue");
}

bool ClsHttpResponse::GetHeaderField(const XString& name, XString& out) {
    return orMissing(header().getHeaderFieldUtf8(name.getUtf8(), emptiedText(out)), *this, "GetHeaderField");
}

bool ClsHttpResponse::GetHeaderFieldAttr(const XString& name, const XString& attrName, XString& out) {
    return orMissing(header().getHeaderSubFieldUtf8(name.getUtf8(), attrName.getUtf8(), emptiedText(out)), *this,
                     "GetHeaderFieldAttr");
}

void ClsHttpResponse::get_Charset(XString& out) const {
    if (!header().getHeaderSubFieldUtf8("content-type", "charset", emptiedText(out))) out.setFromUtf8("us-ascii");
}

void ClsHttpResponse::get_Date(ZelvaneSysTime& out) {
    const PropertyRead read(*this);
    StringBuffer text;
    header().getHeaderFieldUtf8("Date", text);
    parseDate(text, out, m_log);
}

void ClsHttpResponse::get_DateStr(XString& out) {
    ZelvaneSysTime date;
    get_Date(date);
    date.getRfc822String(emptiedText(out));
}

// ---- The body ----

void ClsHttpResponse::get_Body(DataBuffer& out) const {
    CritSecExitor lock(this);
    out.copy(m_body);
}

bool ClsHttpResponse::getBodyText(XString& out, LogBase& log) const {
    CritSecExitor lock(this);
    DataBuffer copy(m_body);
    XString text;
    const bool isFirst = out.isEmpty();
    const bool ok = HttpConnectionRc::cvRespBodyToUf8_careful(copy, m_result, isFirst ? out : text, log);
    if (!isFirst) out.appendX(text);
    return ok;
}

void ClsHttpResponse::get_BodyStr(XString& out) {
    CritSecExitor lock(this);
    {
        const PropertyRead read(*this);
        out.clear();
        if (getBodyText(out, m_log)) return;
    }
    LogContextExitor context(*this, "BodyStr");
    m_result.isUnpacked(m_log);  // which says why not
}

void ClsHttpResponse::get_BodyQP(XString& out) {
    const PropertyRead read(*this);
    ContentCoding().encodeQuotedPrintable(m_body.getData2(), m_body.getSize(), emptiedText(out));
}

void ClsHttpResponse::get_FullMime(XString& out) {
    const PropertyRead read(*this);
    out.clear();
    getHeaderText(out, m_log);
    out.appendUtf8("\r\n");
    getBodyText(out, m_log);
}

bool ClsHttpResponse::SaveBodyBinary(const XString& path) {
    MethodCall call(*this, "SaveBodyBinary");
    return call.ends(FileSys::writeFileUtf8(path.getUtf8(), m_body, &m_log));
}

bool ClsHttpResponse::SaveBodyText(bool crlf, const XString& path) {
    MethodCall call(*this, "SaveBodyText");
    StringBuffer text;
    if (!text.append(m_body)) return call.ends(failWith(m_log, "Out of memory"));
    if (crlf) {
        text.toCRLF();
    } else {
        text.toLF();
    }
    return call.ends(FileSys::writeFileUtf8(path.getUtf8(), text.getString(), text.getSize(), &m_log));
}

bool ClsHttpResponse::GetBodyXml(ClsXml& out) {
    MethodCall call(*this, "GetBodyXml");
    if (!out.loadWhole(m_body, m_log)) return call.ends(false);
    if (givesBodyAway()) m_body.clearWithDeallocate();
    return call.ends(true);
}

static bool isWholeJson(const DataBuffer& json, LogBase& log) {
    const auto* const text = reinterpret_cast<const char*>(json.getData2());
    return !isCutOffJson({text, json.getSize()}) || failWith(log, "The JSON ends inside an object or an array.");
}

// JSON is UTF-8 by its standard, whatever the header names. Other bytes are read as BodyStr reads them.
bool ClsHttpResponse::getJson(DataBuffer& out) {
    if (givesBodyAway()) {
        out.takeData(m_body);
    } else if (!out.append(m_body)) {
        return failWith(m_log, "Out of memory");
    }
    if (!unicodeToUtf8(out, m_log) && !_zvUtf::isWellFormedUtf8(out.getData2(), out.getSize())) {
        XString text;
        if (!HttpConnectionRc::cvRespBodyToUf8_careful(out, m_result, text, m_log)) return false;
        out.takeString(text.getUtf8Sb_rw());
    }
    return isWholeJson(out, m_log);
}

bool ClsHttpResponse::GetBodyJson(ClsJsonObject& out) {
    MethodCall call(*this, "GetBodyJson");
    DataBuffer json;
    return call.ends(getJson(json) && out.loadJson(json, m_log));
}

bool ClsHttpResponse::GetBodyJarr(ClsJsonArray& out) {
    MethodCall call(*this, "GetBodyJarr");
    DataBuffer json;
    return call.ends(getJson(json) && out.loadJsonArray(json, m_log));
}

bool ClsHttpResponse::GetBodyBd(ClsBinData& out) {
    MethodCall call(*this, "GetBodyBd");
    out.m_data.clear();
    if (!givesBodyAway()) return out.m_data.append(m_body);
    out.m_data.takeData(m_body);
    return true;
}

bool ClsHttpResponse::GetBodySb(ClsStringBuilder& out) {
    MethodCall call(*this, "GetBodySb");
    if (givesBodyAway()) return HttpConnectionRc::cvRespBodyToUf8_careful(m_body, m_result, out.m_str, m_log);
    return getBodyText(out.m_str, m_log);
}

bool ClsHttpResponse::UrlEncParamValue(const XString& encoded, const XString& name, XString& out) {
    MethodCall call(*this, "UrlEncParamValue");
    out.clear();
    for (const StringBuffer& piece : Pieces(encoded.getUtf8Sb(), '&')) {
        NameAndValue pair(piece);
        _zvUrlEncode::urlDecodeSb(pair.name);
        if (!pair.name.equals(name.getUtf8Sb())) continue;
        _zvUrlEncode::urlDecodeSb(pair.value);
        return out.takeFromUtf8Sb(pair.value);
    }
    return notFound(m_log, "parameter", name.getUtf8());
}

// ---- Cookies ----

void ClsHttpResponse::gatherCookies() {
    if (m_cookiesGathered) {
        if (m_log.m_verboseLogging) m_log.LogInfo("Cookies were already gathered.");
        return;
    }
    m_cookiesGathered = true;
    if (m_log.m_verboseLogging) m_log.LogDataX("domain", m_domain);
    header().getCookies(m_cookies, m_domain.isEmpty() ? nullptr : m_domain.getUtf8(), m_log);
}

const _zvCookie* ClsHttpResponse::cookieAt(int index) {
    gatherCookies();
    return static_cast<const _zvCookie*>(m_cookies.elementAt(index));
}

int ClsHttpResponse::get_NumCookies() {
    const PropertyRead read(*this);
    gatherCookies();
    return m_cookies.getSize();
}

bool ClsHttpResponse::getCookieText(const char* methodName, int index, StringBuffer _zvCookie::*field, XString& out) {
    MethodCall call(*this, methodName);
    out.clear();
    const _zvCookie* const cookie = cookieAt(index);
    return cookie ? out.setFromSbUtf8(cookie->*field) : notFoundAt(m_log, "cookie", index);
}

bool ClsHttpResponse::GetCookieName(int index, XString& out) {
    return getCookieText("GetCookieName", index, &_zvCookie::Name, out) && !out.isEmpty();
}

bool ClsHttpResponse::GetCookieValue(int index, XString& out) {
    return getCookieText("GetCookieValue", index, &_zvCookie::Value, out) && !out.isEmpty();
}

bool ClsHttpResponse::GetCookieDomain(int index, XString& out) {
    return getCookieText("GetCookieDomain", index, &_zvCookie::Domain, out);
}

bool ClsHttpResponse::GetCookiePath(int index, XString& out) {
    return getCookieText("GetCookiePath", index, &_zvCookie::Path, out);
}

bool ClsHttpResponse::GetCookieExpiresStr(int index, XString& out) {
    return getCookieText("GetCookieExpiresStr", index, &_zvCookie::Expire, out);
}

bool ClsHttpResponse::GetCookieValueByName(const XString& name, XString& out) {
    MethodCall call(*this, "GetCookieValueByName");
    out.clear();
    for (int i = 0; const _zvCookie* const cookie = cookieAt(i); ++i) {
        if (!name.isEmpty() && cookie->Name.equalsIgnoreCase(name.getUtf8())) return out.setFromSbUtf8(cookie->Value);
    }
    return notFound(m_log, "cookie", name.getUtf8());
}

bool ClsHttpResponse::GetCookieExpires(int index, ZelvaneSysTime& out) {
    MethodCall call(*this, "GetCookieExpires");
    const _zvCookie* const cookie = cookieAt(index);
    if (cookie) parseDate(cookie->Expire, out, m_log);
    return cookie || notFoundAt(m_log, "cookie", index);
}
