/*
 * Crawls a web site, at most one page for each call. The first URL of the queue is checked against
 * the robots.txt of its origin, fetched, and moved to the spidered or the failed list; the links
 * found on the page then go to the queue or, if they leave the site, to the outbound list. What
 * was learned of the last page stays for the getters until the next crawl. Robots rules are kept
 * for each origin and are asked again on redirects. An application's event handler may change the
 * lists during a request, so the order of copying, fetching and removing matters.
 */
#include "http/spider/ClsSpider.h"

#include <initializer_list>
#include <new>

#include "core/base/MethodCall.h"
#include "core/containers/StringSeen.h"
#include "core/platform/Psdk.h"
#include "core/progress/PercentPause.h"
#include "core/progress/ProgressMonitor.h"
#include "core/time/_zvDateParser.h"
#include "html/_zvHtmlHelp.h"
#include "html/HtmlCharacters.h"
#include "http/connection/HttpConnectionRc.h"
#include "http/EventCall.h"
#include "http/rest/ResponseText.h"
#include "http/spider/PageLinks.h"
#include "http/spider/RobotsRules.h"
#include "net/url/UrlObject.h"
#include "net/url/ZelvaneUrl.h"
#include "objects/files/ClsCache.h"

static constexpr int kExpectedUrls = 500;

// What one origin's robots.txt said, and when it was asked for. The rules stay as constructed when
// the server answered with a status of 300 to 499.
struct ClsSpider::OriginRules : ZelvaneObject {
    HttpOrigin origin;
    int64_t fetchedAt = 0;
    RobotsRules rules;
};

// Either of the two sets may turn out null here; createNewCls checks for that.
ClsSpider::ClsSpider()
    : m_knownPages(StringSeen::createNewObject(kExpectedUrls)),
      m_knownOutbound(StringSeen::createNewObject(kExpectedUrls)) {
    constexpr int kClassId = 38;
    m_clsType = kClassId;
    // The arrays own their elements, so removing all of them also frees them.
    m_avoidPatterns.m_ownsObjects = m_avoidOutboundPatterns.m_ownsObjects = m_mustMatchPatterns.m_ownsObjects = true;
    m_robots.m_ownsObjects = true;
    // The base's setter is enough here, as there are no robots rules yet that a new name would
    // make stale.
    _clsHttp::put_UserAgent(XString("Zelvane"));
    // takeLink drops longer links. URLs given to AddUnspidered are not measured.
    m_control.MaxUrlLen = 2000;
}

ClsSpider::~ClsSpider() {
    delete m_knownPages;
    delete m_knownOutbound;
}

ClsSpider* ClsSpider::createNewCls() {
    auto* const spider = new (std::nothrow) ClsSpider;
    // Returns the null of a failed allocation as well as a complete object. An object that lacks
    // one of its sets is given up through deleteSelf, and the caller gets null.
    if (!spider || (spider->m_knownPages && spider->m_knownOutbound)) return spider;
    spider->deleteSelf();
    return nullptr;
}

// Drops the patterns too, which Initialize keeps.
void ClsSpider::dotNetDispose() {
    CritSecExitor lock(this);
    clearLists();
    for (ExtPtrArraySb* patterns : {&m_avoidPatterns, &m_avoidOutboundPatterns, &m_mustMatchPatterns})
        patterns->removeAllSbs();
}

// ---- Settings ----

void ClsSpider::put_CacheDir(const XString& dir) {
    CritSecExitor lock(this);
    m_cacheDir.copyFromX(dir);
    // The old roots go first, so the new directory replaces them instead of joining them. An empty
    // directory leaves the cache without a root.
    if (m_control.cache) m_control.cache->ClearRoots();
    if (!dir.isEmpty()) AddCacheRoot(dir);
}

void ClsSpider::put_UserAgent(const XString& value) {
    CritSecExitor lock(this);
    _clsHttp::put_UserAgent(value);
    // The rules were loaded for the former name, and robots.txt may treat the new one differently.
    // They are fetched again when next needed.
    m_robots.removeAllObjects();
}

void ClsSpider::addPattern(ExtPtrArraySb& patterns, const XString& pattern) {
    CritSecExitor lock(this);
    patterns.appendString(pattern.getUtf8());
}

int ClsSpider::get_NumAvoidPatterns() const {
    CritSecExitor lock(this);
    return m_avoidPatterns.getSize();
}

bool ClsSpider::GetAvoidPattern(int index, XString& out) {
    MethodCall call(*this, "GetAvoidPattern");
    out.clear();
    return m_avoidPatterns.getStringX(index, out) || notFoundAt(m_log, "pattern", index);
}

// ---- The lists ----

int ClsSpider::sizeOf(const UrlList& list) const {
    CritSecExitor lock(this);
    return list.size();
}

bool ClsSpider::getUrl(const char* methodName, const UrlList& list, int index, XString& out) {
    MethodCall call(*this, methodName);
    out.clear();
    // at gives null for an index that is out of range, which becomes a logged failure with an
    // empty output.
    return list.at(index) ? out.setFromUtf8(list.at(index)) : notFoundAt(m_log, "URL", index);
}

void ClsSpider::SkipUnspidered(int index) {
    CritSecExitor lock(this);
    m_unspidered.removeAt(index);
}

void ClsSpider::ClearSpideredUrls() {
    CritSecExitor lock(this);
    m_spidered.clear();
    // Redirect targets are pages that were visited under another URL, so they go together with the
    // spidered ones.
    m_redirectTargets.clear();
}

void ClsSpider::ClearFailedUrls() {
    CritSecExitor lock(this);
    m_failed.clear();
}

void ClsSpider::ClearOutboundLinks() {
    CritSecExitor lock(this);
    m_outbound.clear();
}

void ClsSpider::clearLists() {
    for (UrlList* list : {&m_unspidered, &m_spidered, &m_redirectTargets, &m_failed, &m_outbound}) list->clear();
}

void ClsSpider::Initialize(const XString& urlOrDomain) {
    CritSecExitor lock(this);
    clearLists();
    forgetLastPage();
    m_robots.removeAllObjects();
    m_numFetched = 0;
    m_domain.clear();
    if (urlOrDomain.containsSubstringUtf8("://")) return AddUnspidered(urlOrDomain);
    m_domain.append(urlOrDomain.getUtf8());
    m_domain.trim2();
}

void ClsSpider::get_Domain(XString& out) const {
    CritSecExitor lock(this);
    out.setFromSbUtf8(m_domain);
}

void ClsSpider::AddUnspidered(const XString& url) {
    CritSecExitor lock(this);
    StringBuffer text(url.getUtf8());
    text.chopAtFirstChar('#');
    text.trim2();
    if (text.getSize() == 0) return;
    if (m_domain.getSize() == 0) ZelvaneUrl::getHttpUrlHostname(text.getString(), m_domain);
    if (!m_unspidered.isKnown(text.getString())) m_unspidered.append(text.getString());
}

// ---- robots.txt ----

bool ClsSpider::fetchRobots(const HttpOrigin& origin, DataBuffer& body, HttpResult& result, ProgressMonitor& monitor,
                            LogBase& log) {
    // The answer goes to the caller's own result, so m_lastResult still describes the page.
    LogContextExitor context(log, "fetchRobotsText");
    StringBuffer url;
    origin.appendUrl(url);
    url.append("/robots.txt");
    SocketParams params(&monitor);
    return HttpConnectionRc::a_quickReq(url.getString(), m_connPool, "GET", m_control, *this, body, result, params,
                                        log);
}

// Null when the server can't tell now.
const RobotsRules* ClsSpider::rulesOf(const HttpOrigin& origin, ProgressMonitor& monitor, LogBase& log) {
    // The returned pointer belongs to m_robots and ends with its entry, so it must be used before
    // anything empties or renews that list. An entry serves for 86400 seconds; an older one is
    // deleted and fetched anew below.
    constexpr int64_t kGoodForSeconds = 24 * 3600;
    const int64_t now = Psdk::getCurrentUnixTime();
    for (int i = 0; i < m_robots.getSize(); ++i) {
        const auto& known = *static_cast<OriginRules*>(m_robots.elementAt(i));
        if (!known.origin.equals(origin)) continue;
        if (now - known.fetchedAt < kGoodForSeconds) return &known.rules;
        delete m_robots.removeAt(i);
    }
    DataBuffer body;
    HttpResult result;
    const PercentPause pause(&monitor);
    // A failed request or a status of 500 and up stores nothing, so the next question tries the
    // server again.
    if (!fetchRobots(origin, body, result, monitor, log) || result.getStatusCode() >= 500) return nullptr;
    auto* const fresh = new (std::nothrow) OriginRules;
    // Until appendPtr succeeds the object is not owned by the array and has to be deleted here.
    if (!fresh || !m_robots.appendPtr(fresh)) {
        delete fresh;
        return nullptr;
    }
    fresh->origin = origin;
    fresh->fetchedAt = now;
    XString userAgent;
    get_UserAgent(userAgent);
    // Only a successful answer is parsed, as the body of a 404 is an error page and no rules. The
    // entry is kept all the same, which spares the server the same request for a day.
    if (result.getStatusCode() < 300)
        fresh->rules.load(reinterpret_cast<const char*>(body.getDataSafe4()), body.getSize(), userAgent.getUtf8());
    return &fresh->rules;
}

ClsSpider::Verdict ClsSpider::askRobots(const char* url, ProgressMonitor& monitor, LogBase& log) {
    UrlObject parts;
    const RobotsRules* const rules = parts.loadUrlUtf8(url, log) ? rulesOf(HttpOrigin(parts), monitor, log) : nullptr;
    // kUnknown covers both a URL that can't be parsed and rules that can't be had now.
    if (!rules) return kUnknown;
    StringBuffer path;
    parts.getPathWithExtra(path);
    if (path.charAt(0) != '/') path.prepend("/");
    ZelvaneUrl::removeUpDir(path);
    if (rules->allows(path.getString())) return kAllowed;
    log.LogDataSb("forbiddenByRobotsText", parts.m_path);
    return kForbidden;
}

bool ClsSpider::FetchRobotsText(XString& out, ProgressEvent* event) {
    EventCall call(*this, "FetchRobotsText");
    out.clear();
    // Prefers the site of the last page, then that of the first URL in the queue, then the domain.
    // The request is made each time, and the text is not put into m_robots.
    const char* const place = !m_lastUrl.isEmpty()      ? m_lastUrl.getUtf8()
                              : m_unspidered.size() > 0 ? m_unspidered.at(0)
                                                        : m_domain.getString();
    UrlObject parts;
    if (!parts.loadUrlUtf8(place, call.log))
        return call.end(failWith(call.log, "There is no site. Call Initialize first."));
    ProgressMonitor monitor(event, m_heartbeatMs, m_percentDoneScale, 0);
    DataBuffer body;
    HttpResult result;
    return call.end(fetchRobots(HttpOrigin(parts), body, result, monitor, call.log) && result.getStatusCode() < 400 &&
                    takeResponseText(body, result, out, call.log));
}

// ---- Crawling ----

static StringBuffer siteOf(const char* url) {
    StringBuffer host;
    ZelvaneUrl::getHttpUrlHostname(url, host);
    if (host.beginsWithIgnoreCase("www.")) host.removeChunk(0, 4);
    return host;
}

bool ClsSpider::isOnSite(const char* url) const {
    StringBuffer own(m_domain);
    // A bare IPv6 address such as ::1 has at least two colons, while example.com:8080 has one.
    // Only the former needs brackets to be read as a host.
    const bool isBareIpv6 = own.countCharOccurances(':') > 1 && own.charAt(0) != '[';
    if (isBareIpv6) {
        own.prepend("[");
        own.appendChar(']');
    }
    return siteOf(url).equalsIgnoreCase(siteOf(own.getString()));
}

// Chopping the query comes first, so that the length, the lookup and the patterns all judge the
// URL that will be stored. The caller's string is changed by this.
void ClsSpider::takeLink(StringBuffer& url) {
    if (m_chopAtQuery) url.chopAtFirstChar('?');
    if (int64_t{url.getSize()} > m_control.MaxUrlLen || (m_avoidHttps && url.beginsWithIgnoreCase("https:"))) return;
    const bool isOwn = isOnSite(url.getString());
    UrlList& list = isOwn ? m_unspidered : m_outbound;
    if (list.isKnown(url.getString()) || zvMatchesAny(url, isOwn ? m_avoidPatterns : m_avoidOutboundPatterns, false))
        return;
    // The must-match patterns bind only links within the site, and without such patterns all of
    // those pass.
    if (!isOwn || m_mustMatchPatterns.getSize() == 0 || zvMatchesAny(url, m_mustMatchPatterns, false))
        list.append(url.getString());
}

void ClsSpider::takePage(DataBuffer& body, LogBase& log) {
    const HttpResponseHeader& header = m_lastResult.responseHeader;
    m_lastFromCache = m_lastResult.wasCacheHit;
    StringBuffer modified, pageUrl(m_lastUrl.getUtf8());
    // A missing field and an unreadable date both end in a cleared m_lastModified.
    if (!header.getHeaderFieldUtf8("Last-Modified", modified) ||
        !_zvDateParser::parseRFC822Date(modified.getString(), m_lastModified, log))
        m_lastModified.clear();
    // For other content types m_lastHtml stays empty, as forgetLastPage left it, and there is no
    // text to search for links.
    if (header.hasHeaderMatchingUtf8("Content-Type", "text/html*") ||
        header.hasHeaderMatchingUtf8("Content-Type", "application/xhtml+xml*"))
        HttpConnectionRc::cvRespBodyToUf8_careful(body, m_lastResult, m_lastHtml, log);
    // After a redirect, the final URL is the one the links are read against. If it lies on another
    // site, it is treated as a link that was found, and the page's own links are not gathered.
    if (m_lastResult.wasRedirected) {
        ZelvaneUrl::normalizeUrl(m_lastResult.finalRedirectUrl.getString(), pageUrl);
        if (!isOnSite(pageUrl.getString())) return takeLink(pageUrl);
        m_redirectTargets.append(pageUrl.getString());
    }
    // Lets the queue run dry: with a count of 10, the tenth page and those after it add no links,
    // since crawlFirst has already counted the page. Zero turns this off.
    if (m_windDownCount > 0 && m_numFetched >= m_windDownCount) return;
    ExtPtrArraySb links;
    links.m_ownsObjects = true;
    findPageLinks(m_lastHtml.getUtf8(), pageUrl, links);
    for (int i = 0; i < links.getSize(); ++i) takeLink(*links.sbAt(i));
}

// Asks the robots rules about each page on the way.
struct ClsSpider::RobotsGuard : HttpRedirectGuard {
    RobotsGuard(ClsSpider& s, ProgressMonitor& m) : spider(s), monitor(m) { spider.m_control.redirectGuard = this; }
    ~RobotsGuard() { spider.m_control.redirectGuard = nullptr; }

    bool mayFollowTo(const char* url, LogBase& log) override {
        spider.m_control.redirectGuard = nullptr;  // robots.txt itself may be anywhere
        const Verdict verdict = spider.askRobots(url, monitor, log);
        spider.m_control.redirectGuard = this;
        // Unknown rules stop the redirect just as a ban does; only the message differs.
        return verdict == kAllowed ||
               failWith(log, verdict == kForbidden ? "The page redirects to one that its site's robots.txt forbids."
                                                   : "The page redirects to a site whose robots.txt can't be had now.");
    }

    ClsSpider& spider;
    ProgressMonitor& monitor;
};

bool ClsSpider::fetchPage(const char* url, DataBuffer& body, ProgressMonitor& monitor, LogBase& log) {
    // The guard has to live through the whole request. It covers the redirects, while crawl has
    // already asked about the first URL.
    const RobotsGuard guard(*this, monitor);
    XString fetched(url);
    return quickRequestBytes("GET", fetched, body, &monitor, log) && m_lastResult.isUnpacked(log);
}

// The URL leaves the queue only when it is clear where it goes.
bool ClsSpider::crawlFirst(bool mayFetch, ProgressMonitor& monitor, LogBase& log) {
    // A copy is needed, because an event handler may change the list during the request.
    const StringBuffer url(m_unspidered.at(0));
    forgetLastPage();
    m_lastUrl.setFromSbUtf8(url);
    DataBuffer body;
    // Without permission to fetch, the URL counts as failed and goes to m_failed below.
    const bool ok = mayFetch ? fetchPage(url.getString(), body, monitor, log)
                             : failWith(log, "The site's robots.txt can't be had now, so nothing is fetched there.");
    // After an abort the URL stays in the queue, so the next crawl can try it again.
    if (!ok && monitor.get_Aborted(log)) return false;
    // Removes by text and not by position, as the URL may no longer be the first.
    m_unspidered.remove(url.getString(), 1);
    UrlList& list = ok ? m_spidered : m_failed;
    list.append(url.getString());
    StringBuffer redirectedTo(m_lastResult.finalRedirectUrl);
    if (!ok) {
        // A request that failed after being redirected off the site still yields its target as an
        // outbound link.
        if (m_lastResult.wasRedirected && !isOnSite(redirectedTo.getString())) takeLink(redirectedTo);
        return false;
    }
    // Has to come before takePage, which compares the count with m_windDownCount.
    ++m_numFetched;
    takePage(body, log);
    return true;
}

// Forbidden URLs are dropped without entering the failed list, and the loop goes on to the next
// one. The first URL that is not forbidden ends the loop, whether its page can be fetched or not.
bool ClsSpider::crawl(ProgressEvent* event, LogBase& log) {
    ProgressMonitor monitor(event, m_heartbeatMs, m_percentDoneScale, 0);
    while (m_unspidered.size() > 0) {
        const Verdict verdict = askRobots(m_unspidered.at(0), monitor, log);
        if (verdict == kForbidden) {
            m_unspidered.removeAt(0);
            continue;
        }
        // The application's event handler may have emptied the list meanwhile.
        return m_unspidered.size() > 0 && crawlFirst(verdict == kAllowed, monitor, log);
    }
    return failWith(log, "There are no more URLs to crawl.");
}

bool ClsSpider::CrawlNext(ProgressEvent* event) {
    EventCall call(*this, "CrawlNext");
    return call.end(crawl(event, call.log));
}

bool ClsSpider::RecrawlLast(ProgressEvent* event) {
    EventCall call(*this, "RecrawlLast");
    if (m_lastUrl.isEmpty()) return call.end(failWith(call.log, "No URL to re-crawl"));
    // The size of each list as the limit removes every copy of the URL. It then goes to the front,
    // where crawl looks first. Its robots rules are asked again, and if they now forbid it, crawl
    // moves on to the next URL.
    for (UrlList* list : {&m_unspidered, &m_spidered, &m_failed}) list->remove(m_lastUrl.getUtf8(), list->size());
    m_unspidered.prepend(m_lastUrl.getUtf8());
    return call.end(crawl(event, call.log));
}

void ClsSpider::SleepMs(int ms) {
    // Takes no lock, so other threads can use the object during the pause.
    if (ms > 0) Psdk::sleepMs(ms);
}

// ---- The last page ----

void ClsSpider::forgetLastPage() {
    // Runs before each fetch, so that after a failure the getters give nothing instead of the
    // values of an earlier page.
    clearLastResult();
    m_lastUrl.clear();
    m_lastHtml.clear();
    m_lastModified.clear();
    m_lastFromCache = false;
}

// Runs the given finder on the last page and decodes the character references in what it finds, so
// an ampersand written as a reference comes out as a plain one. The raw text has its own buffer,
// as the decoder writes to the output while reading it.
void ClsSpider::describe(void (*find)(const XString&, XString&), XString& out) const {
    CritSecExitor lock(this);
    XString raw;
    find(m_lastHtml, raw);
    out.clear();
    HtmlReferences{HtmlReferences::kAll}.decode(raw.getUtf8(), raw.getSizeUtf8(), out.getUtf8Sb_rw());
}

void ClsSpider::get_LastHtmlTitle(XString& out) const { describe(_zvHtmlHelp::GetTitleX, out); }
void ClsSpider::get_LastHtmlDescription(XString& out) const { describe(_zvHtmlHelp::GetDescriptionX, out); }
void ClsSpider::get_LastHtmlKeywords(XString& out) const { describe(_zvHtmlHelp::GetKeywordsX, out); }

void ClsSpider::get_LastModDate(ZelvaneSysTime& out) const {
    CritSecExitor lock(this);
    out.copyFrom(m_lastModified);
}

void ClsSpider::get_LastModDateStr(XString& out) const {
    ZelvaneSysTime modified;
    get_LastModDate(modified);
    out.clear();
    // Year 0 marks a page without a known date, for which the text stays empty.
    if (modified.m_year != 0) modified.getRfc822StringX(out);
}

// ---- Helpers ----

bool ClsSpider::CanonicalizeUrl(const XString& url, XString& out) {
    EventCall call(*this, "CanonicalizeUrl");
    StringBuffer result;
    ZelvaneSocket::canonicalize2(url.getUtf8(), result);
    // An empty result counts as a failure.
    return call.end(out.setFromSbUtf8(result) && !out.isEmpty());
}

bool ClsSpider::GetBaseDomain(const XString& domain, XString& out) {
    EventCall call(*this, "GetBaseDomain");
    StringBuffer result;
    ZelvaneUrl::GetDomainBase(domain.getUtf8Sb(), result);
    // failWith runs only for an empty result; it logs the reason and makes the whole expression
    // false.
    return call.end(out.setFromSbUtf8(result) && (!out.isEmpty() || failWith(call.log, "This is no domain.")));
}

bool ClsSpider::GetUrlDomain(const XString& url, XString& out) {
    EventCall call(*this, "GetUrlDomain");
    StringBuffer result;
    ZelvaneUrl::getHttpUrlHostname(url.getUtf8(), result);
    return call.end(out.setFromSbUtf8(result) && (!out.isEmpty() || failWith(call.log, "The URL names no host.")));
}
