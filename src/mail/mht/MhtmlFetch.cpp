// Where references lead, and getting what is there.
#include <algorithm>

#include "core/codings/_zvUrlEncode.h"
#include "core/files/_zvFilePath.h"
#include "core/log/LogContextExitor.h"
#include "core/log/LogNull.h"
#include "core/log/SecretNames.h"
#include "core/progress/ProgressMonitor.h"
#include "html/_zvHtmlHelp.h"
#include "http/client/Temporarily.h"
#include "http/connection/HttpConnectionRc.h"
#include "mail/mht/MhtmlConversion.h"
#include "mail/mht/MhtText.h"
#include "net/url/UrlObject.h"
#include "net/url/ZelvaneUrl.h"
#include "objects/files/ClsCache.h"

namespace {

// A login in a page's URL serves that request alone, which gets none of the caller's secrets.
class ForeignLogin {
  public:
    // Copies the login, password and header fields before anything in the control changes, so that
    // the destructor can put them back however the request ends. The login origin is emptied for
    // the same span. At home the header fields stay as they are; away from home the three named
    // ones are taken out.
    ForeignLogin(HttpControl& control, bool isAway, LogBase& log)
        : m_control(control), m_log(log), m_loginOrigin(control.loginOrigin, HttpOrigin()) {
        m_login.copyFromX(control.Login);
        control.getPasswordX(m_password, log);
        m_fields.cloneMimeHeader(control.requestHeaders);
        if (!isAway) return;
        for (const char* name : {"Cookie", "Host", "Proxy-Authorization"})
            control.requestHeaders.removeMimeField(name, true);
    }
    // The login origin comes back through its own Temporarily member, the rest from the copies.
    // The object has to end with the one request it was made for, which getWebImage1 ensures by
    // keeping it in a block of its own.
    ~ForeignLogin() {
        m_control.Login.copyFromX(m_login);
        m_control.setPasswordX(m_password, m_log);
        m_control.requestHeaders.cloneMimeHeader(m_fields);
    }

  private:
    HttpControl& m_control;
    LogBase& m_log;
    const Temporarily<HttpOrigin> m_loginOrigin;
    XString m_login;
    XBurnAfterUsing m_password;
    MimeHeader m_fields;
};

// The path of an http URL; null when it has none.
const char* pathOf(const char* url) {
    const char* const slashes = strstr(url, "//");
    return slashes ? strchr(slashes + 2, '/') : nullptr;
}

// The name may be written as in a URL: percent-encoded, and with a query behind it.
bool readFile(const char* name, const StringBuffer& localDir, DataBuffer& bytes, StringBuffer& location, LogBase& log) {
    // The directory and the name are joined below without a separator, so localDir has to end with
    // one. With an empty localDir the name is used as it stands.
    const bool isRelative = localDir.getSize() > 0 && !_zvFilePath::IsAbsolutePath(name);
    const StringBuffer bare = withoutQuery(name);
    StringBuffer decoded, bareDecoded;
    _zvUrlEncode::percentDecode(name, static_cast<unsigned int>(strlen(name)), decoded);
    _zvUrlEncode::percentDecode(bare.getString(), bare.getSize(), bareDecoded);
    // The name as written goes first, so that a file which really has a percent sign or question
    // mark in its name is found. "a%20b.png?v=1" is tried as such, then as "a b.png?v=1", then as
    // "a b.png". A form equal to the one before is skipped, and an empty name is never tried at
    // all.
    const char* tried = "";
    for (const char* const form : {name, decoded.getString(), bareDecoded.getString()}) {
        if (strcmp(form, tried) == 0) continue;
        tried = form;
        location = isRelative ? localDir : StringBuffer();
        location.append(form);
        log.LogDataSb(isRelative ? "loadingFile1" : "loadingFile2", location);
        if (bytes.loadFileUtf8(location.getString(), &log)) return true;
    }
    return false;
}

}  // namespace

// ---- Trust ----

MhtmlTrust MhtmlTrust::following(const StringBuffer& url) const {
    // Home is set once, at the first step from local files to HTTP, and is kept from there on. A
    // local page with a frame from a.example gives that frame the home a.example; a frame from
    // b.example inside it still has the home a.example.
    LogNull quiet;
    UrlObject parts;
    if (cameOverHttp || !isHttpUrl(url)) return *this;
    parts.loadUrlUtf8(url.getString(), quiet);
    return {true, HttpOrigin(parts)};
}

bool MhtmlTrust::allows(const StringBuffer& url) const {
    // An HTTP URL is open to every document. A path without a scheme and a "file:" URL are open
    // only as long as nothing on the way here came over HTTP, so a web page can't pull local files
    // into the message.
    return isHttpUrl(url) || (!cameOverHttp && (!hasScheme(url.getString()) || url.beginsWithIgnoreCase("file:")));
}

bool MhtmlConversion::mayFetch(const MhtmlTrust& trust, const StringBuffer& url) {
    // An empty reference and a mere fragment lead to nothing that could be fetched. A "data:" URL
    // is refused too, but without a log entry, since it carries its own content.
    if (url.getSize() > 0 && url.charAt(0) != '#' && trust.allows(url)) return true;
    if (!url.beginsWithIgnoreCase("data:")) m_log.LogDataSbN("notFetched", url, 1000);
    return false;
}

bool MhtmlConversion::mayGoOn(int level) {
    if (m_aborted) return false;
    if (level > kMostLevels) return failWith(m_log, "Frames, imports or includes are nested too deeply.");
    // The counter goes one past the limit and stops there. At exactly kMostFetches the error is
    // logged and the counter takes its last step; later calls find it beyond the limit and refuse
    // silently, so the message appears once.
    if (m_numFetches == kMostFetches) m_log.LogError("The page has too many resources; the rest are left out.");
    if (m_numFetches <= kMostFetches) ++m_numFetches;
    return m_numFetches <= kMostFetches;
}

// ---- Resolving ----

void MhtmlConversion::getRootAndBase(const StringBuffer& url, MhtmlContext& document) {
    StringBuffer base = withoutQuery(url.getString());
    if (!isHttpUrl(base) || pathOf(base.getString())) base.chopAtLastChar('/');
    m_log.LogDataUrl("base_url", base.getString());
    document.baseUrl = base;
}

StringBuffer MhtmlConversion::buildFullUrl(const MhtmlContext& document, const char* reference) {
    StringBuffer url(document.baseUrl);
    // Fragments, references with a scheme and paths with a drive don't depend on the base and come
    // back unchanged.
    if (*reference == '#' || hasScheme(reference) || hasDrive(reference)) return reference;
    if (url.getSize() == 0 && !document.isLocal) return reference;
    if (strncmp(reference, "//", 2) == 0) {
        // A reference such as "//cdn.example/a.js" takes only the scheme from the base. A base
        // that isn't HTTPS, including a local or empty one, gives "http:".
        url.setString(url.beginsWithIgnoreCase("https:") ? "https:" : "http:");
        url.append(reference);
        return url;
    }
    if (url.getSize() == 0) return reference;
    if (url.lastChar() != '/') url.appendChar('/');
    if (isHttpUrl(url)) {
        ZelvaneUrl::CombineUrl(url, reference, url);
    } else {
        url.append(*reference == '/' ? reference + 1 : reference);
    }
    return url;
}

StringBuffer MhtmlConversion::buildFullImageUrl(const MhtmlContext& document, const char* reference) {
    if (!document.isLocal || document.baseUrl.beginsWithIgnoreCase("file:///"))
        return buildFullUrl(document, reference);
    StringBuffer path(reference);
    useForwardSlashes(path);
    if (hasDrive(path.getString())) path.prepend("file://");
    return path;
}

bool MhtmlConversion::isHtmlUrl(const StringBuffer& url) {
    const char* const path = isHttpUrl(url) ? pathOf(url.getString()) : nullptr;
    for (const char* extension : {".htm", ".asp", ".cfm", ".jsp", ".php"}) {
        if (stristr(path ? path : url.getString(), extension)) return true;
    }
    return false;
}

// ---- Over HTTP ----

// True for a status from 200 to 299.
bool MhtmlConversion::quickRequest(const UrlObject& url, Fetched& out) {
    LogContextExitor context(m_log, "quickRequest");
    HttpControl& control = m_builder.m_http;
    SocketParams& params = m_call.params;
    ProgressMonitor* const monitor = params.m_progressMonitor;
    if (monitor) monitor->progressInfo("DownloadingUrl", url.m_url.getString());
    // The cache is written to only when there is one and it has a root directory; the caller's
    // setting returns when the function ends.
    const Temporarily<bool> stores(control.cacheControl.UpdateCache,
                                   control.cache && control.cache->get_NumRoots() > 0);
    // Cleared first, so that a request which gets no answer leaves the status 0 and not that of an
    // earlier try. Callers read 0 as "no response".
    out.result.clearHttpResultAll();
    m_log.pushVerboseLogging(false);
    const bool ok = HttpConnectionRc::quickRequest(url, "GET", m_builder.m_connPool, out.bytes,
                                                   {control, m_call.tls, out.result, params, m_log});
    m_log.popVerboseLogging();
    if (!ok) m_builder.m_connPool.removeNonConnected();
    // The flag is only ever set here, never cleared, so that one abort stops every later fetch
    // through mayGoOn and getImage.
    if (params.m_aborted || (monitor && monitor->get_Aborted(m_log))) m_aborted = true;

    UrlObject last;
    // The location is where the content really came from, because relative references in it are
    // resolved against that. If the redirect target can't be parsed, the requested URL stands in.
    const bool wasRedirected =
        out.result.wasRedirected && last.loadUrlUtf8(out.result.finalRedirectUrl.getString(), m_log);
    out.location = wasRedirected ? last.m_url : url.m_url;
    return ok && !m_aborted && out.result.getStatusCode() / 100 == 2;
}

bool MhtmlConversion::getWebPageUtf8(const UrlObject& url, Fetched& out) {
    LogContextExitor context(m_log, "getWebPageUtf8");
    const HttpControl& control = m_builder.m_http;
    bool ok = quickRequest(url, out);
    // One retry at most, and only where the caller has set up a login or NTLM. The second result
    // replaces the first, whatever it is.
    if (out.result.getStatusCode() == 401 && (control.AuthMethod.equals("ntlm") || !control.Login.isEmpty())) {
        m_log.LogInfo("Retrying after 401 response because application indicates authentication may be needed.");
        m_log.LogDataSb("authMethod", control.AuthMethod);
        m_log.LogDataX("loginName", control.Login);
        m_log.LogInfo(
            "Must retry because some HTTP servers won't authenticate on 1st try when the Authorization header is "
            "pre-set.");
        ok = quickRequest(url, out);
    }
    if (const int status = out.result.getStatusCode()) {
        m_log.LogDataLong("HttpResponseCode", status);
        if (status >= 400) out.result.logRefusal(m_log);
    }
    if (ok && out.result.wasRedirected) m_log.LogInfo("Resetting root and base URLs because of redirection.");
    return ok;
}

bool MhtmlConversion::getWebImage1(const StringBuffer& given, const MhtmlTrust& trust, Fetched& out) {
    LogContextExitor context(m_log, "fetchMhtPart");
    StringBuffer text(given);
    text.replaceAllOccurances("&amp;", "&");
    UrlObject url;
    if (!url.loadUrlUtf8(text.getString(), m_log)) return false;
    // Leading "/../" steps can't climb above the root and are cut off. Each step counts three
    // characters, not four, because its last slash also begins the next: "/../../img/a.png" loses
    // six and becomes "/img/a.png".
    unsigned int numDropped = 0;
    while (strncmp(url.m_path.getString() + numDropped, "/../", 4) == 0) numDropped += 3;
    url.m_path.removeChunk(0, numDropped);
    m_log.LogDataSb("fetching_mht_url", url.m_url);

    HttpControl& control = m_builder.m_http;
    // Only a document with a web origin behind it can be away from home. What a local page names
    // directly is fetched with the caller's own settings.
    const bool isAway = trust.cameOverHttp && !trust.home.extendsTo(HttpOrigin(url));
    bool ok = false;
    // Unless logging is verbose, the request itself is silent. That is why the status of a failure
    // is logged after the pop below.
    m_log.pushNullLogging(m_log.m_nullLogging || !m_log.m_verboseLogging);
    if (url.m_login.getSize() > 0 || url.m_password.getSize() > 0) {
        const ForeignLogin login(control, isAway, m_log);
        ok = quickRequest(url, out);
    } else {
        const Temporarily<bool> away(control.awayFromHome, isAway);
        ok = quickRequest(url, out);
    }
    m_log.popNullLogging();
    if (!ok && out.result.getStatusCode() != 0) m_log.LogDataLong("HttpResponseCode", out.result.getStatusCode());
    return ok;
}

// ---- From files ----

bool MhtmlConversion::getFile(const char* reference, const StringBuffer& localDir, Fetched& out) {
    if (!beginsNoCase(reference, "file:")) return readFile(reference, localDir, out.bytes, out.location, m_log);
    const char* const slashes = reference + strlen("file:");
    const char* const path = slashes + std::min<size_t>(strspn(slashes, "/"), 3);
    // Some write a relative path behind the slashes.
    const bool mayBeAbsolute = path != slashes && *path != '/' && !hasDrive(path);
    return (mayBeAbsolute && readFile(path - 1, localDir, out.bytes, out.location, m_log)) ||
           readFile(path, localDir, out.bytes, out.location, m_log);
}

bool MhtmlConversion::getImage(const StringBuffer& url, const MhtmlTrust& trust, const StringBuffer& localDir,
                               Fetched& out) {
    LogContextExitor context(m_log, "getImage");
    if (m_call.params.spAbortCheck(m_log)) m_aborted = true;
    if (m_aborted || !trust.allows(url)) return false;
    if (isHttpUrl(url)) return getWebImage1(url, trust, out);
    StringBuffer path(url);
    path.replaceAllOccurances("&amp;", "&");
    return getFile(path.getString(), localDir, out);
}

// The result is good without it, but whoever wants all of the page has to know.
void MhtmlConversion::warnOfMissing(const StringBuffer& url, const Fetched& fetched) {
    StringBuffer warning("Not all that the page names can be fetched. Missing: ");
    SecretNames::appendMaskedUrl(url.getString(), warning);
    // With status 0 there was no response, as for a missing file, and the brackets are left out.
    // The trim removes the space that remains when a response has no status text.
    if (const int status = fetched.result.getStatusCode()) {
        warning.append_d(" (%d ", status);
        fetched.result.responseHeader.getStatusText(warning);
        warning.trim2();
        warning.appendChar(')');
    }
    m_log.LogDataSb("warning", warning);
}

// Replaces each directive by the text of its file, which is itself searched first. Nested names
// are resolved against the same localDir, not the directory of the including file. A file that
// includes itself is stopped by the level check in mayGoOn. A directive that can't be served
// disappears from the page.
void MhtmlConversion::processIncludes(StringBuffer& html, const StringBuffer& localDir, int level) {
    constexpr char kDirective[] = "<!--#include";
    const char* p = html.getString();
    if (!stristr(p, kDirective)) return;
    LogContextExitor context(m_log, "processIncludes");
    StringBuffer out;
    while (const char* const start = stristr(p, kDirective)) {
        const char* const close = strstr(start, "-->");
        // From an unclosed directive on, the text is kept as it is.
        if (!close) break;
        appendRange(p, start, out);
        p = close + 3;
        StringBuffer directive, cleaned, name, text;
        appendRange(start, close, directive);
        m_log.LogDataSb("ssinclude", directive);
        // The closing "-->" was not copied, so a ">" is added to let the directive be read like a
        // tag with attributes.
        directive.append(" >");
        cleanHtmlTag(directive, cleaned);
        _zvHtmlHelp::getAttributeValue(cleaned.getString(), "file", name);
        if (name.getSize() == 0 || !mayGoOn(level)) continue;
        if (!_zvFilePath::IsAbsolutePath(name.getString())) name.prepend(localDir.getString());
        m_log.LogDataSb("loadingIncludeFile", name);
        if (!text.loadFromFile(XString(name.getString()), &m_log)) continue;
        processIncludes(text, localDir, level + 1);
        out.append(text);
    }
    out.append(p);
    // Until here p points into html, which therefore must not change inside the loop.
    html.takeSb(out);
}
