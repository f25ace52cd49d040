/*
 * Tests the crawler and the robots.txt rules it obeys. The rules are first checked alone, on small
 * texts and on damaged copies of them. Then a ScriptedServer serves a small site from a map, and
 * the spider has to sort its links into spidered, failed and outbound ones; the server's record
 * shows which pages were really requested. The order matters there: robots.txt is unavailable at
 * first, and nothing may be crawled until it can be read.
 */
#include <atomic>
#include <map>

#include "core/progress/ProgressEvent.h"
#include "http/spider/ClsSpider.h"
#include "http/spider/RobotsRules.h"
#include "RestClient.h"
#include "support/Mutations.h"

using std::string;

using namespace std::string_literals;

namespace {

bool allows(const string& robots, const string& path) {
    RobotsRules rules;
    rules.load(robots.data(), static_cast<unsigned int>(robots.size()), "Bot/1.0 (x)");
    return rules.allows(path.c_str());
}

// The Last-Modified header is there for the check of get_LastModDateStr.
string page(const string& html) {
    return response("200 OK", "Content-Type: text/html\r\nLast-Modified: Tue, 05 Mar 2024 07:08:09 GMT\r\n", html);
}

// The URLs of a list without the server's part.
string listOf(const Own<ClsSpider>& spider, bool (ClsSpider::*get)(int, XString&), const ScriptedServer& server) {
    string all;
    XString url;
    // The getter's false marks the end of the list. The start URL is the server's part itself, so
    // it shows up as an empty entry before a space.
    for (int i = 0; ((*spider).*get)(i, url); ++i) {
        url.replaceFirstOccuranceUtf8(server.url("").c_str(), "", false);
        all += string(url.getUtf8()) + " ";
    }
    return all;
}

}  // namespace

TEST(Robots, Rules) {
    // Among the rules covered: the longest match wins, so /a/b beats /a, and Allow wins a tie.
    // Groups for the same agent are joined and displace the one for *. Rules before the first
    // User-agent do not count, and an empty Disallow forbids nothing. A $ ties the pattern to the
    // path's end, so * must be able to pass the first .gif of /x.gif.gif. %7e equals ~, but %2f is
    // not a slash.
    const struct {
        const char *robots, *allowed, *forbidden;
    } cases[] = {
        {"User-agent: *\nDisallow: /a\nAllow: /a/b # why", "/a/bc", "/a/c"},
        {"user-agent: *\rdisallow: /\r\rUSER-AGENT: x\ruser-agent: bot\rdisallow: /b", "/a", "/b"},
        {"User-agent: bot\nDisallow: /a\nUser-agent: *\nDisallow: /b\nUser-agent: BOT\nDisallow: /c", "/b", "/c"},
        {"Disallow: /a\nUser-agent: bots\nDisallow: /a\nUser-agent: *\nDisallow:\nDisallow: /B", "/a", "/B"},
        {"User-agent: *\nDisallow: /a\nAllow: /a\nDisallow: /*.gif$", "/a", "/x.gif.gif"},
        {"User-agent: *\nDisallow: /*.gif$\nDisallow: /*?*id=", "/x.gif?a", "/x?a&id=1"},
        {"User-agent: *\nDisallow: /%7ea/é%2f", "/~a/%C3%A9/", "/~%61/%c3%a9%2F"},
        {"\xEF\xBB\xBFUser-agent: *\nDisallow: /\nAllow: /$", "/", "/a"},
    };
    for (const auto& test : cases) {
        EXPECT_TRUE(allows(test.robots, test.allowed)) << test.robots;
        EXPECT_FALSE(allows(test.robots, test.forbidden)) << test.robots;
    }
    // The s suffix keeps the zero byte and what follows it in the string.
    Mutations damaged(5000, "*$%:\n#\0\xFF"s);
    while (damaged.next()) {
        const auto& test = damaged.anyOf(cases);
        const string robots = damaged.copyOf(test.robots);
        // Whatever the damaged rules say, robots.txt itself stays allowed. The second call has no
        // expected result; it just has to return.
        ASSERT_TRUE(allows(robots, "/robots.txt"));
        allows(robots, test.forbidden);
    }
}

TEST(SpiderPeer, SortsTheLinksOfASite) {
    std::atomic<bool> robotsAreDown{true};
    const std::map<string, string> site = {
        {"/robots.txt", response("200 OK", "", "User-agent: zelvane\nDisallow: /private")},
        {"/", page("<title>A &amp; &eacute;</title><meta name=keywords content='k'><A\nHREF = moved#x>"
                   "<a href='/private/p'><a href=\"avoided\"><!-- > <a href=no> --><script>'<a href=no>'</script>"
                   "<a data-href=no href='mailto:a@b'><a href='//other.example/?a&amp;b'><a href=missing><a href=/>"
                   "<a href=toprivate>")},
        {"/toprivate", response("302 Found", "Location: /private/p\r\n")},
        {"/private/p", page("private")},
        {"/moved", response("301 Moved", "Location: /d/target\r\n")},
        {"/d/target", page("<base href='e/'><a href=../target><a href=file>")},
        {"/d/e/file", response("200 OK", "Content-Type: text/plain\r\n", "<a href=no>")}};
    ScriptedServer server(serving([&](const string& request) {
        // Cuts the path out of the request line, assuming a verb of three letters: "GET " takes up
        // the first four characters.
        const auto found = site.find(request.substr(4, request.find(" HTTP") - 4));
        return robotsAreDown ? response("503 Later") : found == site.end() ? response("404 No") : found->second;
    }));
    const Own<ClsSpider> spider;
    spider->AddAvoidPattern(x("*AVOID*"));
    spider->Initialize(x(server.url("")));
    // A 503 for robots.txt leaves the rules unknown, so the start page is not even requested.
    EXPECT_FALSE(spider->CrawlNext(nullptr));
    EXPECT_FALSE(has(server.received(), "GET / "));
    robotsAreDown = false;
    ASSERT_TRUE(spider->RecrawlLast(nullptr)) << spider.log();
    EXPECT_EQ(spider.text(&ClsSpider::get_LastHtmlTitle) + spider.text(&ClsSpider::get_LastHtmlKeywords), "A & ék");
    EXPECT_TRUE(has(spider.text(&ClsSpider::get_LastModDateStr), " Mar 2024 "));
    while (spider->get_NumUnspidered() > 0) spider->CrawlNext(nullptr);
    // A redirected page is listed under the URL it was found by, /moved. Its base e/ counts from
    // the target /d/target, which turns "file" into /d/e/file. Links in comments, scripts and
    // plain text are not followed, or they would appear among the failures.
    EXPECT_EQ(listOf(spider, &ClsSpider::GetSpideredUrl, server), " /moved /d/e/file ");
    // The redirect into the forbidden directory counts as a failure and is not followed. The
    // avoided link is missing here, so the pattern matched regardless of case.
    EXPECT_EQ(listOf(spider, &ClsSpider::GetFailedUrl, server), "/missing /toprivate ");
    EXPECT_FALSE(has(server.received(), "GET /private"));
    EXPECT_EQ(listOf(spider, &ClsSpider::GetOutboundLink, server), "http://other.example/?a&b ");

    struct Stop : ProgressEvent {
        void pevAbortCheck(bool& abort) override { abort = true; }
    } stop;
    spider->ClearSpideredUrls();
    spider->AddUnspidered(x(server.url("/#top")));
    spider->put_HeartbeatMs(1);
    EXPECT_FALSE(spider->CrawlNext(&stop));
    // An aborted page goes back to the list, without its fragment.
    EXPECT_EQ(listOf(spider, &ClsSpider::GetUnspideredUrl, server), "/ ");
    spider->put_WindDownCount(1);
    EXPECT_TRUE(spider->CrawlNext(nullptr));
    // With the wind-down count at 1 this page is the last, so its links are not added.
    EXPECT_TRUE(spider->get_NumUnspidered() == 0);
}
