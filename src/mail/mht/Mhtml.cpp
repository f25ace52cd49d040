#include "mail/mht/Mhtml.h"

#include "core/log/LogContextExitor.h"
#include "core/log/LogNull.h"
#include "mail/mht/MhtmlConversion.h"

Mhtml::Mhtml() {
    m_styleSheets.m_ownsObjects = m_imageExclusions.m_ownsObjects = true;
    LogNull quiet;
    // As a browser: some servers have another page for programs, or none.
    addCustomHeader("User-Agent", "Mozilla/5.0 (Windows NT 10.0; Win64; x64; rv:91.0) Gecko/20100101 Firefox/91.0",
                    quiet);
    addCustomHeader("Accept-Language", "en-US,en;q=0.5", quiet);
    addCustomHeader("Connection", "keep-alive", quiet);
    addCustomHeader("Upgrade-Insecure-Requests", "1", quiet);
    m_http.MaxUrlLen = 1024;
    m_http.CookieDir.setString("memory");
    m_http.AllowCookieResponseCaching = true;
    m_http.cacheControl.FetchFromCache = m_http.cacheControl.UpdateCache = false;
    m_http.cacheControl.expiresAgeLimit = true;
}

void Mhtml::clearLists() {
    m_styleSheets.removeAllObjects();
    m_imageExclusions.removeAllObjects();
}

void Mhtml::addCustomHeader(const char* name, const char* value, LogBase& log) {
    StringBuffer field(name);
    field.trim2();
    if (field.equalsIgnoreCase("accept-language") || field.equalsIgnoreCase("user-agent")) {
        m_http.requestHeaders.replaceMimeFieldUtf8(field.getString(), value, log);
    } else if (field.getSize() > 0) {
        m_http.requestHeaders.addMimeField(field.getString(), value, false, log);
    }
}

void Mhtml::clearCustomHeaders() {
    for (int i = m_http.requestHeaders.getNumFields() - 1; i >= 0; --i) m_http.requestHeaders.removeMimeFieldAtIndex(i);
}

void Mhtml::closeHttpConnections(ProgressMonitor* monitor, LogBase& log) {
    m_connPool.removeAllHttpConnections(false, monitor, log);
}

bool Mhtml::convertHttpGetUtf8(const char* url, const Call& call, StringBuffer& out) {
    LogContextExitor context(call.log, "convertHttpGetUtf8");
    MhtmlConversion conversion(*this, call);
    MhtmlContext page;
    return conversion.loadWebPage(url, page) && conversion.convertHtml1(page, out);
}

bool Mhtml::convertFileUtf8(const char* path, const char* baseUrl, const Call& call, StringBuffer& out) {
    LogContextExitor context(call.log, "convertFileUtf8");
    MhtmlConversion conversion(*this, call);
    MhtmlContext page;
    page.baseUrl.setString(baseUrl);
    return conversion.loadFile(path, page) && conversion.convertHtml1(page, out);
}

bool Mhtml::convertHtml(StringBuffer& utf8, const char* baseUrl, const Call& call, StringBuffer& out) {
    LogContextExitor context(call.log, "convertHtml");
    MhtmlConversion conversion(*this, call);
    MhtmlContext page;
    page.baseUrl.setString(baseUrl);
    conversion.takeGivenHtml(utf8, page);
    return conversion.convertHtml1(page, out);
}
