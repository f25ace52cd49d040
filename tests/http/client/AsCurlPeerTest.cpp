// What a server gets from us, beside what it gets from curl in the same case.
#include <functional>
#include <mutex>
#include <thread>

#include "http/client/ClsHttpRequest.h"
#include "http/ClientSupport.h"
#include "support/Command.h"

namespace {

// Keeps what arrives, a line for each request, while the function makes the answers.
class Recorder {
  public:
    explicit Recorder(std::function<string(const string& request)> answer)
        : m_server(serving([this, answer](const string& request) {
              const std::lock_guard<std::mutex> lock(m_mutex);
              const string cookie = has(request, "\nCookie: ") ? " " + fieldOf(request, "Cookie") : "";
              m_seen += request.substr(0, request.find(" HTTP/")) + cookie + " " + payloadOf(request) + "\n";
              return answer(request);
          })) {}

    string seen() {
        const std::lock_guard<std::mutex> lock(m_mutex);
        return std::exchange(m_seen, "");
    }
    // One run for a list of options, "next" between those for different URLs.
    string seenFromCurl(const string& options) {
        const TempDir dir;
        runCommand("curl -sgL --noproxy '*' -K " + dir.write("options", options));
        return seen();
    }
    string address() const { return m_server.address(); }
    string url(const string& path) const { return m_server.url(path); }
    int port() const { return m_server.port(); }

  private:
    std::mutex m_mutex;
    string m_seen;
    ScriptedServer m_server;
};

string moved(const string& status, const string& location) {
    return response(status + " Go", "Location: " + location + "\r\n");
}

TEST(AsCurlPeer, UrlsArriveAsTheyWereWritten) {
    const std::vector<string> paths = {"/app;jsessionid=1", "/a&b=c,d+e!$'()*:@~", "/?q=a+b;c=1,2&d[]=%2B%2F/?:@!$()*",
                                       "/100%?p=50%&%zz",   "/login#next=/a?b=c",  "/?a=1#!/b#c&d=e"};
    Recorder recorder([&](const string& request) {
        const size_t at = request.find(" /from");
        return at == request.npos ? response("200 OK") : moved("307", paths.at(request.at(at + 6) - '0'));
    });
    TempDir dir;
    ClsHttp http;
    const X file(dir.write("f", ""));
    X text;
    Bytes bytes;
    ClsHttpRequest form;
    const std::pair<const char*, std::function<void(const X& url)>> members[] = {
        {"GET", [&](const X& url) { http.QuickGet(url, bytes, nullptr); }},
        {"DELETE", [&](const X& url) { http.QuickDeleteStr(url, text, nullptr); }},
        {"GET", [&](const X& url) { http.Download(url, X(dir.path("d")), nullptr); }},
        {"POST", [&](const X& url) { bodyOf(http.PostJson(url, X(), nullptr)); }},
        {"POST", [&](const X& url) { bodyOf(http.PostXml(url, X(), X("utf-8"), nullptr)); }},
        {"PUT", [&](const X& url) { http.PutText(url, X(), X("utf-8"), X(), false, false, text, nullptr); }},
        {"PUT", [&](const X& url) { bodyOf(http.PBinary(X("PUT"), url, bytes, X(), false, false, nullptr)); }},
        {"PUT", [&](const X& url) { bodyOf(http.PFile(X("PUT"), url, file, X(), false, false, nullptr)); }},
        {"POST", [&](const X& url) { bodyOf(http.PostUrlEncoded(url, form, nullptr)); }},
        {"GET",
         [&](const X& url) {
             ClsHttpRequest request;
             request.SetFromUrl(url, true);
             bodyOf(http.SynchronousRequest(X("127.0.0.1"), recorder.port(), false, request, nullptr));
         }},
    };
    std::vector<string> urls;
    string options;
    for (size_t i = 0; i < paths.size(); ++i)
        urls.insert(urls.end(), {recorder.url(paths[i]), recorder.url("/from" + std::to_string(i))});
    for (const string& url : urls) options += "url = " + url + "\n";
    const string expected = recorder.seenFromCurl(options);
    EXPECT_TRUE(has(expected, "GET /app;jsessionid=1 \nGET /from0 \nGET /app;jsessionid=1 \n")) << expected;
    for (const auto& [verb, call] : members) {
        for (const string& url : urls) call(X(url));
        StringBuffer same(expected.c_str());
        same.replaceAllOccurances("GET /", (string(verb) + " /").c_str());
        same.replaceAllOccurances("[]", "%5B%5D");  // Java's servers refuse brackets
        EXPECT_EQ(recorder.seen(), same.getString());
    }
}

TEST(AsCurlPeer, FilesThatSayTheyAreEmptyArriveWhole) {
    Recorder recorder(
        [](const string& request) { return has(request, " /to ") ? response("200 OK") : moved("307", "/to"); });
    const string content = TempDir::read("/proc/version");
    const TempDir dir;
    const string pipe = dir.path("pipe");
    ASSERT_EQ(runCommand("mkfifo " + pipe), 0);
    const auto whileFed = [&](const string& path, auto call) {
        std::thread writer([&] {
            if (path == pipe) runCommand("timeout 20 sh -c 'cat /proc/version > " + pipe + "'");
        });
        EXPECT_EQ(bodyOf(call()), "");
        writer.join();
    };
    for (const string& path : {string("/proc/version"), pipe}) {
        ClsHttp http;
        whileFed(path,
                 [&] { return http.PFile(X("PUT"), X(recorder.url("/from")), X(path), X(), false, false, nullptr); });
        EXPECT_EQ(recorder.seen(), "PUT /from " + content + "\nPUT /to " + content + "\n");

        ClsHttpRequest form;
        form.UseUpload();
        form.put_Path(X("/from"));
        form.AddFileForUpload(X("f"), X(path));
        whileFed(path, [&] { return http.SynchronousRequest(X("127.0.0.1"), recorder.port(), false, form, nullptr); });
        EXPECT_TRUE(has(between(recorder.seen(), "POST /to ", ""), "\r\n\r\n" + content + "\r\n--"));
    }
}

TEST(AsCurlPeer, UserInformationIsTheLogin) {
    ScriptedServer server(echo());
    string theirs;
    X text;
    for (const string login : {"j%40x:p%2Fw%3A+%25", "token"}) {
        const string url = "http://" + login + "@" + server.address() + "/";
        ClsHttp http;
        http.put_BasicAuth(true);
        ASSERT_TRUE(http.QuickGetStr(X(url), text, nullptr));
        runCommand("curl -s --noproxy '*' " + url, &theirs);
        EXPECT_EQ(fieldOf(text.str(), "Authorization"), fieldOf(theirs, "Authorization")) << login;
        EXPECT_TRUE(has(theirs, "Basic ")) << theirs;
    }
}

TEST(AsCurlPeer, RedirectsKeepOrChangeTheVerb) {
    Recorder recorder([](const string& request) {
        return has(request, " /to ") ? response("200 OK") : moved(between(request, " /", " "), "/to");
    });
    TempDir dir;
    ClsHttp http;
    X text;
    const Bytes body("body");
    const auto post = [&](const X& url) { http.PostBinary(url, body, X(), false, false, text, nullptr); };
    const auto put = [&](const X& url) { http.PutBinary(url, body, X(), false, false, text, nullptr); };
    const string file = dir.write("f", "body");
    string options;
    for (const string status : {"301", "302", "303", "307", "308"}) {
        const X from(recorder.url("/" + status));
        const auto add = [&](const string& data) {
            options += data + "\nlocation\npost301\nnoproxy = *\nurl = " + from.str() + "\nnext\n";
        };
        add("data = body");
        add("data = \"\"");
        add("header = Expect:\nupload-file = " + file);
        post(from);
        bodyOf(http.QuickRequest(X("POST"), from, nullptr));
        put(from);
        if (status == "303") continue;  // there curl would repeat what "request" says
        add("request = DELETE");
        http.QuickDeleteStr(from, text, nullptr);
    }
    const string ours = recorder.seen();
    EXPECT_EQ(ours, recorder.seenFromCurl(options));
    http.QuickDeleteStr(X(recorder.url("/303")), text, nullptr);
    EXPECT_EQ(recorder.seen(), "DELETE /303 \nGET /to \n");
    http.put_RedirectVerb(X(""));
    post(X(recorder.url("/302")));
    EXPECT_EQ(recorder.seen(), "POST /302 body\nPOST /to body\n");
}

TEST(AsCurlPeer, CookiesGoWhereTheyBelong) {
    const struct {
        const char *url, *cookie = "";
    } visits[] = {
        {"www.one.test/", "a=1"},
        {"www.one.test/x"},
        {"b.www.one.test/"},
        {"one.test/"},
        {"www.two.test/", "a=1; Domain=.www.two.test"},
        {"b.www.two.test/"},
        {"two.test/"},
        {"www.three.test/", "a=1; Domain=three.test"},
        {"three.test/"},
        {"b.three.test/"},
        {"badthree.test/"},
        {"x.ac.uk/", "a=1; Domain=ac.uk"},
        {"x.ac.uk/"},
        {"y.ac.uk/"},
        {"me.github.io/", "a=1; Domain=github.io"},
        {"me.github.io/"},
        {"you.github.io/"},
        {"path.test/", "a=1; Path=/hoge"},
        {"path.test/hoge"},
        {"path.test/hoge?q"},
        {"path.test/hoge/x"},
        {"path.test/hogege"},
        {"out.test/", "a=1; Path=/"},
        {"out.test/", "a=; Max-Age=0"},
        {"out.test/"},
        {"again.test/", "a=1"},
        {"again.test/", "a=2; Path=/"},
        {"again.test/"},
        {"paths.test/", "sid=site; Path=/"},
        {"paths.test/", "sid=app; Path=/app"},
        {"paths.test/app/x"},
    };
    size_t next = 0;
    Recorder proxy([&](const string&) {
        const string cookie = visits[next++ % std::size(visits)].cookie;
        return response("200 OK", cookie.empty() ? "" : "Set-Cookie: " + cookie + "\r\n");
    });
    string options = "cookie = \"\"\nproxy = " + proxy.address() + "\nnoproxy = \"\"\n";
    for (const auto& visit : visits) options += string("url = ") + visit.url + "\n";
    const string expected = proxy.seenFromCurl(options);
    EXPECT_TRUE(has(expected, "GET http://www.one.test/x a=1 \n")) << expected;
    TempDir dir;
    for (const string& place : {string("memory"), dir.dir()}) {
        ClsHttp http;
        X text;
        http.setProxyHostnameAndPort(proxy.address().c_str());
        http.put_CookieDir(X(place));
        for (const auto& visit : visits) http.QuickGetStr(X(visit.url), text, nullptr);
        EXPECT_EQ(proxy.seen(), expected);
    }
}

}  // namespace
