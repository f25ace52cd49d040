#include "http/response/HttpResult.h"

#include <initializer_list>

#include "core/base/CritSecExitor.h"
#include "core/log/LogContextExitor.h"
#include "core/log/LogNull.h"
#include "net/url/ZelvaneUrl.h"

void HttpResult::clearHttpResult() {
    CritSecExitor lock(this);
    wasCacheHit = complete = false;
    responseHeader.clearResponseHeader();
}

void HttpResult::clearHttpResultAll() {
    CritSecExitor lock(this);
    clearHttpResult();
    wasRedirected = false;
    finalRedirectUrl.clear();
}

void HttpResult::copyHttpResultFrom(const HttpResult& other) {
    CritSecExitor lock(this);
    copyLastRequestHeader(other);
    responseHeader.copyFrom(other.responseHeader);
    wasRedirected = other.wasRedirected;
    finalRedirectUrl = other.finalRedirectUrl;
    wasCacheHit = other.wasCacheHit;
    complete = other.complete;
}

void HttpResult::logRefusal(LogBase& log) const {
    StringBuffer cause;
    cause.append_d("The server has answered: %d ", getStatusCode());
    responseHeader.getStatusText(cause);
    log.LogDataTrimmed("cause", cause);
}

bool HttpResult::isRedirect() const {
    const int status = getStatusCode();
    return status == 301 || status == 302 || status == 303 || status == 307 || status == 308;
}

bool HttpResult::announcesClose() const {
    return hasConnectionClose() ||
           (responseHeader.isHttp10() && !responseHeader.listsToken("Connection", "keep-alive"));
}

bool HttpResult::isUnpacked(LogBase& log) const {
    if (getStatusCode() >= 300 || (responseHeader.hasContentLength() && responseHeader.getContentLength() == 0))
        return true;
    for (const char* coding : {"br", "zstd", "deflate", "compress", "x-compress", "dcb", "dcz"}) {
        if (!responseHeader.listsToken("Content-Encoding", coding)) continue;
        StringBuffer message;
        message.append3("The response is packed as \"", coding, "\", and only gzip can be unpacked.");
        return failWith(log, message.getString());
    }
    return true;
}

void HttpResult::setLastRequestHeader(const char* text) {
    CritSecExitor lock(this);
    m_lastRequestHeader.setString(text);
}

void HttpResult::getLastRequestHeader(StringBuffer& out) const {
    CritSecExitor lock(this);
    out.append(m_lastRequestHeader);
}

void HttpResult::copyLastRequestHeader(const HttpResult& from) {
    StringBuffer text;
    from.getLastRequestHeader(text);
    setLastRequestHeader(text.getString());
}

bool HttpResult::getRedirectUrl(const StringBuffer& currentUrl, StringBuffer& location, StringBuffer& newUrl,
                                LogBase& log) const {
    LogContextExitor context(log, "getRedirectUrl");
    location.clear();
    newUrl.clear();
    if (!responseHeader.getHeaderFieldUtf8("Location", location))
        return failWith(log, "No Location response header field for redirect.");
    location.trim2();
    if (location.getSize() == 0) return failWith(log, "Location response header is empty.");
    log.LogDataUrl("Location", location.getString());
    location.replaceAllOccurances(" ", "%20");
    if (location.containsSubstringNoCase("PageNotFound")) return failWith(log, "Redirect is a page-not-found error.");
    newLocationUtf8(currentUrl, location, newUrl, log);
    if (newUrl.getSize() > 0) return true;
    log.LogError("Failed to construct new URL");
    log.LogDataUrl("url", currentUrl.getString());
    return false;
}

// As in mailto:joe@example.com. What goes on with a digit may be a host and a port.
static bool hasScheme(const char* url) {
    constexpr char kLetters[] = "abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ";
    const size_t length = strspn(url, kLetters) ? strcspn(url, ":/?#%@") : 0;
    return url[length] == ':' && length > 0 && !(url[length + 1] >= '0' && url[length + 1] <= '9');
}

void HttpResult::newLocationUtf8(const StringBuffer& currentUrl, const StringBuffer& location, StringBuffer& out,
                                 LogBase& log) {
    LogContextExitor context(log, "newLocation");
    log.LogDataUrl("url", currentUrl.getString());
    log.LogDataUrl("location", location.getString());
    out.clear();
    if (location.beginsWith("//")) {
        out.append2(currentUrl.beginsWithIgnoreCase("https:") ? "https:" : "http:", location.getString());
    } else if (hasScheme(location.getString())) {
        out.append(location);
    } else if (location.charAt(0) != '/') {
        ZelvaneUrl::CombineUrl(currentUrl, location, out);
    } else if (const char* const slash = currentUrl.findFirstChar('/'); slash && slash[1] == '/') {
        const char* const end = slash + 2 + strcspn(slash + 2, "/?#");
        out.appendN(currentUrl.getString(), static_cast<unsigned int>(end - currentUrl.getString()));
        out.append(location);
    }
    if (location.charAt(0) == '/') ZelvaneUrl::removeUpDir(out);
    log.LogDataUrl("newUrlFinal", out.getString());
}
