// What a server gets from us, beside what it gets from curl in the same case.
#include <functional>
#include <mutex>

#include "http/client/ClsHttpRequest.h"
#include "http/ClientSupport.h"
#include "support/Command.h"

namespace {

// Keeps what arrives. The first request of a call gets the answer, if one is given, and all others status 200.
class Recorder {
  public:
    string seenDuring(const string& answer, const std::function<void()>& call) {
        {
            const std::lock_guard<std::mutex> lock(m_mutex);
            m_answer = answer.empty() ? kOk : answer;
            m_seen.clear();
        }
        call();
        const std::lock_guard<std::mutex> lock(m_mutex);
        return m_seen;
    }
    string seenFromCurl(const string& answer, const string& arguments) {
        return seenDuring(answer, [&] { runCommand("curl -sgL --noproxy '*' " + arguments); });
    }
    string url(const string& path) const { return m_server.url(path); }

  private:
    string take(const string& request) {
        const std::lock_guard<std::mutex> lock(m_mutex);
        m_seen += request.substr(0, request.find(" HTTP/")) + " " + payloadOf(request) + "\n";
        return std::exchange(m_answer, kOk);
    }

    const string kOk = response("200 OK");
    std::mutex m_mutex;
    string m_answer, m_seen;
    ScriptedServer m_server{serving([this](const string& request) { return take(request); })};
};

string moved(int status, const string& location) {
    return response(std::to_string(status) + " Go", "Location: " + location + "\r\n");
}

TEST(AsCurlPeer, UrlsArriveAsTheyWereWritten) {
    Recorder recorder;
    TempDir dir;
    ClsHttp http;
    const X file(dir.write("f", ""));
    X text;
    Bytes bytes;
    ClsHttpRequest form;
    const std::pair<const char*, std::function<void(const X& url)>> members[] = {
        {"QuickGet", [&](const X& url) { http.QuickGet(url, bytes, nullptr); }},
        {"QuickDeleteStr", [&](const X& url) { http.QuickDeleteStr(url, text, nullptr); }},
        {"Download", [&](const X& url) { http.Download(url, X(dir.path("d")), nullptr); }},
        {"PostJson", [&](const X& url) { bodyOf(http.PostJson(url, X(), nullptr)); }},
        {"PostXml", [&](const X& url) { bodyOf(http.PostXml(url, X(), X("utf-8"), nullptr)); }},
        {"PutText", [&](const X& url) { http.PutText(url, X(), X("utf-8"), X(), false, false, text, nullptr); }},
        {"PBinary", [&](const X& url) { bodyOf(http.PBinary(X("PUT"), url, bytes, X(), false, false, nullptr)); }},
        {"PFile", [&](const X& url) { bodyOf(http.PFile(X("PUT"), url, file, X(), false, false, nullptr)); }},
        {"SynchronousRequest",
         [&](const X& url) {
             ClsHttpRequest request;
             request.SetFromUrl(url, true);
             const string address = recorder.url("");
             bodyOf(http.SynchronousRequest(X("127.0.0.1"), std::stoi(address.substr(address.rfind(':') + 1)), false,
                                            request, nullptr));
         }},
        {"PostUrlEncoded", [&](const X& url) { bodyOf(http.PostUrlEncoded(url, form, nullptr)); }},
    };
    const auto lastTarget = [](const string& seen) { return between(seen.substr(seen.rfind(" /")), " ", " "); };
    for (const string path : {"/app;jsessionid=1", "/a&b=c,d+e!$'()*:@~", "/?q=a+b;c=1,2&d[]=%2B%2f/?:@!$()*",
                              "/100%?p=50%&%zz", "/login#next=/a?b=c", "/?a=1#!/b#c&d=e"}) {
        const X url(recorder.url(path)), from(recorder.url("/from"));
        const string expected = lastTarget(recorder.seenFromCurl("", "-K " + dir.write("curl", "url = " + url.str())));
        EXPECT_EQ(lastTarget(recorder.seenFromCurl(moved(307, path), from.str())), expected);
        for (const auto& [name, call] : members) {
            EXPECT_EQ(lastTarget(recorder.seenDuring("", [&, &c = call] { c(url); })), expected) << name;
            EXPECT_EQ(lastTarget(recorder.seenDuring(moved(307, path), [&, &c = call] { c(from); })), expected) << name;
        }
    }
}

TEST(AsCurlPeer, RedirectsKeepOrChangeTheVerb) {
    Recorder recorder;
    TempDir dir;
    ClsHttp http;
    const X from(recorder.url("/from"));
    X text;
    const Bytes body("body");
    const struct {
        string curl;
        std::function<void()> call;
    } rows[] = {
        {"-d body", [&] { http.PostBinary(from, body, X(), false, false, text, nullptr); }},
        {"-H Expect: -T " + dir.write("f", "body"),
         [&] { http.PutBinary(from, body, X(), false, false, text, nullptr); }},
        {"-X DELETE", [&] { http.QuickDeleteStr(from, text, nullptr); }},
        {"-d ''", [&] { bodyOf(http.QuickRequest(X("POST"), from, nullptr)); }},
    };
    for (const int status : {301, 302, 303, 307, 308}) {
        for (const auto& row : rows) {
            const string answer = moved(status, "/to");
            string expected = recorder.seenFromCurl(answer, row.curl + " " + from.str());
            // There curl repeats whatever -X says.
            if (status == 303 && row.curl == "-X DELETE") expected = "DELETE /from \nGET /to \n";
            EXPECT_EQ(recorder.seenDuring(answer, row.call), expected) << status;
        }
    }
    http.put_RedirectVerb(X("GET"));
    EXPECT_EQ(recorder.seenDuring(moved(302, "/to"), rows[1].call), "PUT /from body\nGET /to \n");
    http.put_RedirectVerb(X(""));
    EXPECT_EQ(recorder.seenDuring(moved(302, "/to"), rows[0].call), "POST /from body\nPOST /to body\n");
}

// Each row is a session: the URLs that are fetched, with the cookies that come from there.
TEST(AsCurlPeer, CookiesGoWhereTheyBelong) {
    struct Visit {
        const char *url, *cookie = "";
    };
    const std::vector<Visit> sessions[] = {
        {{"www.example.com/", "a=1"}, {"www.example.com/x"}, {"b.www.example.com/"}, {"example.com/"}},
        {{"www.example.com/", "a=1; Domain=.www.example.com"}, {"b.www.example.com/"}, {"example.com/"}},
        {{"www.example.com/", "a=1; Domain=example.com"}, {"example.com/"}, {"b.example.com/"}, {"badexample.com/"}},
        {{"x.ac.uk/", "a=1; Domain=ac.uk"}, {"x.ac.uk/"}, {"y.ac.uk/"}},
        {{"me.github.io/", "a=1; Domain=github.io"}, {"me.github.io/"}, {"you.github.io/"}},
        {{"h.test/", "a=1; Path=/hoge"}, {"h.test/hoge"}, {"h.test/hoge?q"}, {"h.test/hoge/x"}, {"h.test/hogege"}},
        {{"h.test/", "a=1; Path=/"}, {"h.test/", "a=; Max-Age=0"}, {"h.test/"}},
        {{"h.test/", "a=1"}, {"h.test/", "a=2; Path=/"}, {"h.test/"}},
    };
    std::mutex mutex;
    std::vector<Visit> visits;
    string seen;
    ScriptedServer proxy(serving([&](const string& request) {
        const std::lock_guard<std::mutex> lock(mutex);
        const string cookie = visits.at(0).cookie;
        visits.erase(visits.begin());
        seen += between(request, "http://", " ") +
                (has(request, "\nCookie: ") ? " " + fieldOf(request, "Cookie") : "") + "\n";
        return response("200 OK", cookie.empty() ? "" : "Set-Cookie: " + cookie + "\r\n");
    }));
    for (const std::vector<Visit>& session : sessions) {
        const auto seenDuring = [&](const std::function<void()>& fetchAll) {
            visits = session;
            seen.clear();
            fetchAll();
            return seen;
        };
        string urls;
        for (const Visit& visit : session) urls += string(" '") + visit.url + "'";
        const string expected = seenDuring([&] { runCommand("curl -s -b '' -x " + proxy.address() + urls); });
        TempDir dir;
        for (const string& place : {string("memory"), dir.dir()}) {
            ClsHttp http;
            X text;
            http.setProxyHostnameAndPort(proxy.address().c_str());
            http.put_CookieDir(X(place));
            EXPECT_EQ(seenDuring([&] {
                          for (const Visit& visit : session) http.QuickGetStr(X(visit.url), text, nullptr);
                      }),
                      expected);
        }
    }
}

}  // namespace
