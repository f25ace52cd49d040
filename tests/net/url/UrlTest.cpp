#include "core/log/LogNull.h"
#include "net/NetTest.h"
#include "net/url/PublicSuffixes.h"
#include "net/url/UrlObject.h"
#include "net/url/ZelvaneUrl.h"
#include "support/Mutations.h"

static std::string pieces(const char* url) {
    UrlObject parts;
    LogNull log;
    if (!parts.loadUrlUtf8(url, log)) return "refused";
    return text(parts.m_login) + "|" + text(parts.m_password) + "|" + text(parts.m_host) + "|" +
           std::to_string(parts.m_port) + (parts.m_isTls ? "s|" : "|") + text(parts.m_path) + "|" +
           text(parts.m_query) + "|" + text(parts.m_fragment);
}

TEST(Url, IsTakenApart) {
    const std::pair<const char*, const char*> cases[] = {
        {"HTTPS://Www.A.test:8443/a/b?x=1&y=2#top", "||www.a.test|8443s|/a/b|x=1&y=2|top"},
        {" a.test ", "||a.test|80|/||"},
        {"https://a.test?q=/x:1", "||a.test|443s|/|q=/x:1|"},
        {"http://a.test#f", "||a.test|80|/||f"},
        {"wss://a.test/", "||a.test|443|/||"},
        {"httpserver.test/x", "||httpserver.test|80|/x||"},
        {"http://a.test/login#next=/a?b=c", "||a.test|80|/login||next=/a?b=c"},
        {"http://a.test/?a=1#!/b#c&d", "||a.test|80|/|a=1|!/b#c&d"},
        {"http://a:8080/", "||a|8080|/||"},
        {"a:8080", "||a|8080|/||"},
        {"c:/x", "refused"},
        {"http://j%40x:p%2Fw%3a+%@a.test/%41", "j@x|p/w:+%|a.test|80|/%41||"},
        {"http://a%2Db%2Etest/", "||a-b.test|80|/||"},
        {"http://a%2Db%2Etest%2F.evil.test/", "refused"},
        {"http://a.test a.test/c", "refused"},
        {"no url", "refused"},
        {"http://a.test&x=1", "refused"},
        {"http://a\\b.test/", "refused"},
        {"https:\\/\\/a.test\\/x", "refused"},
        {"https://a.test\\/x", "||a.test|443s|/x||"},
        {"http://a..test/", "refused"},
        {"http:/a.test/x", "refused"},
        {"https//a.test/x", "refused"},
        {"http://https://a.test/x", "refused"},
        {"http:8080/x", "||http|8080|/x||"},
        {"sftp://u:p@a.test/x", "u|p|a.test|80|/x||"},
        {"http://a.test/x:9/y", "||a.test|80|/x:9/y||"},
        {"http://[fe80::1%eth0]:8080/", "||fe80::1|8080|/||"},
        {"https://[::1]", "||::1|443s|/||"},
        {"https://[::1", "refused"},
        {"https://[::1]x", "refused"},
        {"https://[x]", "refused"},
        {"http://user:p@w@a.test", "user|p@w|a.test|80|/||"},
        {"http://user@a.test/", "user||a.test|80|/||"},
        {"http://good.test?@evil.test/", "||good.test|80|/|@evil.test/|"},
        {"http://good.test#@evil.test/", "||good.test|80|/||@evil.test/"},
        {"http://a.test/a b\r\nX: 1\x7f", "||a.test|80|/a%20b%0D%0AX:%201%7F||"},
        {"http://a.test:4294967376/", "refused"},
        {"http://a.test:65535/", "||a.test|65535|/||"},
        {"http://a.test:65536/", "refused"},
        {"http://a.test:0/", "refused"},
        {"http://a.test:80x/", "refused"},
        {"http://a.test:/", "||a.test|80|/||"},
        {"mailto:a@b.test", "refused"},
        {"user:pw@a.test", "user|pw|a.test|80|/||"},
        {"file:///c:/x", "refused"},
        {"http:///x", "refused"},
        {nullptr, "refused"},
    };
    for (const auto& [url, expected] : cases) EXPECT_EQ(pieces(url), expected) << url;
}

TEST(Url, KeepsNoCredentialsInItsText) {
    UrlObject parts;
    LogNull log;
    for (const char* login : {"user:pw", "token", ":p%40w", "a@b:c"}) {
        ASSERT_TRUE(parts.loadUrlUtf8(("http://" + std::string(login) + "@a.test/p?q@").c_str(), log));
        EXPECT_EQ(text(parts.m_url), "http://a.test/p?q@");
    }
}

TEST(Url, ReferencesAreResolved) {
    const char* const base = "https://h.test:443/a/b.html?old#f";
    const struct {
        const char *base, *reference, *expected;
    } cases[] = {
        {base, " c.html ", "https://h.test/a/c.html"},
        {base, "../c.html", "https://h.test/c.html"},
        {base, "../../../c", "https://h.test/c"},
        {base, "..", "https://h.test/"},
        {base, "x/y/..", "https://h.test/a/x/"},
        {base, "/x/.?q", "https://h.test/x/?q"},
        {base, "./x/././y/../z", "https://h.test/a/x/z"},
        {base, "/c?u=/x/../y", "https://h.test/c?u=/x/../y"},
        {base, "?new", "https://h.test/a/b.html?new"},
        {base, "#g", "https://h.test/a/b.html?old#g"},
        {base, "//other.test/x/../y", "https://other.test/y"},
        {base, "HTTP://o.test/../x", "HTTP://o.test/../x"},
        {base, "", base},
        {"", "x", "x"},
        {"http://[::1]:81", "x", "http://[::1]:81/x"},
    };
    for (const auto& c : cases) {
        StringBuffer out("old");
        ZelvaneUrl::CombineUrl(c.base, c.reference, out);
        EXPECT_EQ(text(out), c.expected) << c.reference;
    }
}

TEST(Url, NormalForms) {
    StringBuffer out;
    ZelvaneUrl::normalizeUrl("https://u:p@H.test:443/a/../b?q=/../#f", out);
    EXPECT_EQ(text(out), "https://h.test/b?q=/../");
    EXPECT_TRUE(ZelvaneUrl::getOAuthBaseStringUri("HTTP://[::1]:443/R%20x \xC3\xBC?q=1", out));
    EXPECT_EQ(text(out), "http://[::1]:443/R%20x%20%C3%BC");
    EXPECT_TRUE(ZelvaneUrl::getOAuthBaseStringUri("http://H.test?q=1", out));
    EXPECT_EQ(text(out), "http://h.test/");
    EXPECT_FALSE(ZelvaneUrl::getOAuthBaseStringUri("ftp://h.test/", out));
    ZelvaneSocket::canonicalize2("https://u:p@127.0.0.1:80/Index.html?q#f", out);
    EXPECT_EQ(text(out), "https://127.0.0.1/?q");
}

TEST(Url, BaseDomains) {
    const std::pair<const char*, const char*> cases[] = {
        {"a.b.com", "b.com"},     {"x.a.co.uk", "a.co.uk"}, {"x.a.gov.au", "a.gov.au"},     {"x.a.bj.cn", "a.bj.cn"},
        {"x.a.co.com", "co.com"}, {"x.a.b.de", "b.de"},     {"www.a.ca.us", "a.ca.us"},     {"x.a.big.us", "big.us"},
        {"single", "single"},     {"co.uk", "co.uk"},       {"192.168.0.1", "192.168.0.1"}, {" a.b.org?x ", "b.org"},
    };
    for (const auto& [host, expected] : cases) {
        StringBuffer out;
        ZelvaneUrl::GetDomainBase(host, out);
        EXPECT_EQ(text(out), expected);
    }
    for (const char* valid : {"a.uk", "a.com", "a.nato"}) EXPECT_TRUE(ZelvaneUrl::IsValidDomain(valid)) << valid;
    for (const char* invalid : {"a.UK", "uk", "a.", "a.com edu"}) EXPECT_FALSE(ZelvaneUrl::IsValidDomain(invalid));
}

TEST(Url, PublicSuffixes) {
    for (const char* name : {"com", "co.uk", "co.uk.", "github.io"}) EXPECT_TRUE(isPublicSuffix(name)) << name;
    for (const char* name : {"a.com", "a.co.uk", "a.co.uk."}) EXPECT_FALSE(isPublicSuffix(name)) << name;
}

TEST(Url, MutatedOnesNeverBreakARequestLine) {
    LogNull log;
    Mutations(20000).of({"https://user:pw@[::1]:8443/a/./b/../c?x=1&y=2#top"}, [&](const std::string& url) {
        UrlObject parts;
        StringBuffer out, target;
        ZelvaneUrl::CombineUrl(url.c_str(), url.c_str() + url.size() / 2, out);
        ZelvaneUrl::normalizeUrl(url.c_str(), out);
        ZelvaneUrl::BaseDomainFromUrl(url.c_str(), out);
        if (!parts.loadUrlUtf8(url.c_str(), log)) return;
        parts.appendHost(target);
        parts.getPathWithExtra(target);
        ASSERT_FALSE(target.containsCharInRange(1, ' ')) << url;
    });
}
