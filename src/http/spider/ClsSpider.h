/*
 * Holds the state of a crawl between calls: the settings and patterns, the lists of URLs, the
 * robots rules by origin and the last page. Four of the lists count their URLs in one shared set,
 * so asking one of them whether a page is known answers for all four, while outbound links have a
 * set to themselves. The public getters of the lists go through two private helpers, sizeOf and
 * getUrl. The simple settings are atomics that are read and written without a lock.
 */
#pragma once

#include "core/time/ZelvaneSysTime.h"
#include "http/client/_clsHttp.h"
#include "http/spider/UrlList.h"

class ProgressEvent;
class RobotsRules;

// Crawls one web site, a page at each call, and obeys its robots.txt. The site is the host Domain, with or without
// "www.", at any port. A URL is fetched once while it stands in one of the lists of unspidered, spidered and failed
// ones.
class ClsSpider : public _clsHttp {
  public:
    static ClsSpider* createNewCls();
    ~ClsSpider() override;
    void dotNetDispose() override;

    // ---- Settings. Patterns match the whole URL, in any case. ----
    bool get_AvoidHttps() const { return m_avoidHttps; }
    void put_AvoidHttps(bool on) { m_avoidHttps = on; }
    bool get_ChopAtQuery() const { return m_chopAtQuery; }
    void put_ChopAtQuery(bool on) { m_chopAtQuery = on; }
    int get_WindDownCount() const { return m_windDownCount; }
    void put_WindDownCount(int n) { m_windDownCount = n; }
    void get_CacheDir(XString& out) const { copyText(m_cacheDir, out); }
    void put_CacheDir(const XString& dir);
    // RobotsRules::load picks the rules for one user agent, so rules that were loaded under one
    // name need not fit another.
    void put_UserAgent(const XString& value) override;
    void AddAvoidPattern(const XString& pattern) { addPattern(m_avoidPatterns, pattern); }
    void AddAvoidOutboundLinkPattern(const XString& pattern) { addPattern(m_avoidOutboundPatterns, pattern); }
    void AddMustMatchPattern(const XString& pattern) { addPattern(m_mustMatchPatterns, pattern); }
    int get_NumAvoidPatterns() const;
    bool GetAvoidPattern(int index, XString& out);

    // ---- Crawling ----
    void Initialize(const XString& urlOrDomain);  // keeps the patterns
    void get_Domain(XString& out) const;
    void AddUnspidered(const XString& url);  // whatever the patterns say
    bool CrawlNext(ProgressEvent* event);
    bool RecrawlLast(ProgressEvent* event);
    bool FetchRobotsText(XString& out, ProgressEvent* event);
    void SleepMs(int ms);

    // ---- The lists ----
    int get_NumUnspidered() const { return sizeOf(m_unspidered); }
    int get_NumSpidered() const { return sizeOf(m_spidered); }
    int get_NumFailed() const { return sizeOf(m_failed); }
    int get_NumOutboundLinks() const { return sizeOf(m_outbound); }
    // These four pass their own public name down, so that one helper can tell which call it
    // serves.
    bool GetUnspideredUrl(int index, XString& out) { return getUrl("GetUnspideredUrl", m_unspidered, index, out); }
    bool GetSpideredUrl(int index, XString& out) { return getUrl("GetSpideredUrl", m_spidered, index, out); }
    bool GetFailedUrl(int index, XString& out) { return getUrl("GetFailedUrl", m_failed, index, out); }
    bool GetOutboundLink(int index, XString& out) { return getUrl("GetOutboundLink", m_outbound, index, out); }
    void SkipUnspidered(int index);
    void ClearSpideredUrls();
    void ClearFailedUrls();
    void ClearOutboundLinks();

    // ---- The last page ----
    void get_LastUrl(XString& out) const { copyText(m_lastUrl, out); }
    bool get_LastFromCache() const { return m_lastFromCache; }
    void get_LastHtml(XString& out) const { copyText(m_lastHtml, out); }
    void get_LastHtmlTitle(XString& out) const;
    void get_LastHtmlDescription(XString& out) const;
    void get_LastHtmlKeywords(XString& out) const;
    void get_LastModDate(ZelvaneSysTime& out) const;
    void get_LastModDateStr(XString& out) const;

    // ---- Helpers ----
    bool CanonicalizeUrl(const XString& url, XString& out);  // asks the DNS
    bool GetBaseDomain(const XString& domain, XString& out);
    bool GetUrlDomain(const XString& url, XString& out);

  private:
    struct OriginRules;
    struct RobotsGuard;
    // kAllowed is 0, so a verdict must be compared by name; used as a bool it would read the wrong
    // way round.
    enum Verdict { kAllowed, kForbidden, kUnknown };

    ClsSpider();
    void addPattern(ExtPtrArraySb& patterns, const XString& pattern);
    int sizeOf(const UrlList& list) const;
    bool getUrl(const char* methodName, const UrlList& list, int index, XString& out);
    void describe(void (*find)(const XString&, XString&), XString& out) const;
    void clearLists();
    void forgetLastPage();

    bool fetchRobots(const HttpOrigin& origin, DataBuffer& body, HttpResult& result, ProgressMonitor& monitor,
                     LogBase& log);
    const RobotsRules* rulesOf(const HttpOrigin& origin, ProgressMonitor& monitor, LogBase& log);
    Verdict askRobots(const char* url, ProgressMonitor& monitor, LogBase& log);
    bool crawl(ProgressEvent* event, LogBase& log);
    bool fetchPage(const char* url, DataBuffer& body, ProgressMonitor& monitor, LogBase& log);
    bool crawlFirst(bool mayFetch, ProgressMonitor& monitor, LogBase& log);
    // takePage and takeLink get their buffer by non-const reference, so a caller can't count on
    // its content afterwards.
    void takePage(DataBuffer& body, LogBase& log);
    bool isOnSite(const char* url) const;
    void takeLink(StringBuffer& url);

    // Atomic because the inline getters and setters take no lock and may be called from another
    // thread during a crawl.
    std::atomic<bool> m_avoidHttps{false};
    std::atomic<bool> m_chopAtQuery{false};
    std::atomic<int> m_windDownCount{0};
    XString m_cacheDir;
    ExtPtrArraySb m_avoidPatterns;
    ExtPtrArraySb m_avoidOutboundPatterns;
    ExtPtrArraySb m_mustMatchPatterns;

    StringBuffer m_domain;
    // Both sets must be declared before the lists. Members are initialized in the order of
    // declaration, and the lists copy these pointers in their initializers, so a set moved below
    // them would reach them as an uninitialized pointer.
    StringSeen* const m_knownPages;  // these two are owned
    StringSeen* const m_knownOutbound;
    UrlList m_unspidered{m_knownPages};
    UrlList m_spidered{m_knownPages};
    // No public method reads this list, but it counts in the shared set, so a page that was
    // reached through a redirect is known under its final URL too.
    UrlList m_redirectTargets{m_knownPages};  // of the spidered ones
    UrlList m_failed{m_knownPages};
    // Counted apart from the pages, so that noting an outbound link doesn't make its URL look like
    // a page that was already met.
    UrlList m_outbound{m_knownOutbound};
    // Kept by origin because a robots.txt speaks for one scheme, host and port, and the site may
    // span several ports.
    ExtPtrArray m_robots;  // OriginRules
    int m_numFetched = 0;

    XString m_lastUrl;
    XString m_lastHtml;
    ZelvaneSysTime m_lastModified;
    std::atomic<bool> m_lastFromCache{false};
};
