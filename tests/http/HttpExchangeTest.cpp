/*
 * Exercises whole exchanges between a client and scripted servers: redirects, early answers,
 * charsets, pooled connections, aborts and progress. Handlers either echo the request, so that
 * client.body shows what was sent, or hold the connection in a state that the client has to get
 * out of. The last test needs no server: it feeds damaged response headers through parsing,
 * cookies, login and redirect, and checks the request built from them.
 */
#include <deque>

#include "core/log/LogNull.h"
#include "core/progress/ProgressMonitor.h"
#include "http/signing/HttpDigestMd5.h"
#include "support/Mutations.h"
#include "TestClient.h"

using std::string;
using namespace std::string_literals;

TEST(HttpRedirectPeer, TheQueryOfALocationStaysAsTheServerWroteIt) {
    ScriptedServer server(serving([](const string& request) {
        return has(request, "/first") ? response("307 Go", "Location: /next?q=a+b&list=1,2\r\n")
                                      : response("200 OK", "", request);
    }));
    TestClient client;
    EXPECT_TRUE(client.send("POST", server.url("/first"))) << client.body;
    // The + and the comma must not be encoded again, and a 307 repeats the POST as a POST.
    EXPECT_TRUE(has(client.body, "POST /next?q=a+b&list=1,2 ")) << client.body;
}

// It may have no end.
TEST(HttpRedirectPeer, ThePageOfARedirectIsNotAwaited) {
    ScriptedServer server([](Conversation& c) {
        if (!has(c.readHttpMessage(), "/from")) return void(c.send(response("200 OK", "", "there")));
        c.send("HTTP/1.1 302 Go\r\nLocation: /to\r\nConnection: close\r\n\r\npage");
        // Holds the connection open until the client closes it. The page has no length, so a
        // client that read it to the end would wait here for good.
        c.readToEnd();
    });
    TestClient client;
    client.control.ReadTimeoutMs = 0;
    EXPECT_TRUE(client.get(server.url("/from")));
    EXPECT_EQ(client.body, "there");
    EXPECT_TRUE(client.send("PUT", server.url("/from")));
    EXPECT_EQ(client.body, "there");
}

// The first leg of an NTLM login is such a request, and the next one needs its connection.
TEST(HttpRequestPeer, AnExpectationWithoutABodyKeepsTheConnection) {
    ScriptedServer server(echo());
    TestClient client;
    client.request.setHeaderFieldUtf8("Expect", "100-continue", false, client.mlog());
    EXPECT_TRUE(client.send("PUT", server.url()));
    EXPECT_TRUE(client.send("PUT", server.url()));
    EXPECT_EQ(server.connectionCount(), 1);
}

TEST(HttpRequestPeer, AnEarlyAnswerIsTheResult) {
    for (const char* framing : {"Content-Length: 2\r\n", "Connection: close\r\n"}) {
        ScriptedServer server([&](Conversation& c) {
            c.readUntil("\r\n\r\n");
            c.send(string("HTTP/1.1 413 Too Large\r\n") + framing + "\r\nno");
            c.read(100000);
            c.reset();
        });
        TestClient client;
        // At 30 MiB the body is still being sent when the answer and then the reset arrive, so the
        // client has to keep the answer although its sending fails.
        client.request.reqData.altBody.resize(30 << 20);
        // Without a length nothing says that its body is whole.
        EXPECT_EQ(client.send("PUT", server.url()), has(framing, "Length")) << client.logText();
        EXPECT_EQ(client.status(), 413);
        EXPECT_EQ(client.body, "no");
    }
}

TEST(HttpRequestModel, ParametersInAnUnknownCharsetStayUtf8) {
    for (const char* charset : {"", "no-such-charset"}) {
        _zvHttpRequest request;
        request.put_Charset(charset);
        request.addRequestDataUtf8("a", "é");
        StringBuffer text;
        request.getUrlEncodedParams(text);
        EXPECT_STREQ(text.getString(), "a=%C3%A9") << charset;
    }
    LogNull log;
    _zvHttpRequest request;
    EXPECT_TRUE(request.loadBodyFromString(XString("é"), "no-such-charset", log));
    EXPECT_TRUE(request.reqData.altBody.equals2("é", 2));
}

TEST(HttpRequestPeer, NoLetterOfAFormOrABodyIsLost) {
    ScriptedServer server(echo());
    const string form = "application/x-www-form-urlencoded", plain = "Content-Type: text/plain; charset=utf-8\r\n\r\n";
    // "Zoë" fits windows-1252 and goes out as the single byte EB. "Зоя" doesn't, so the form
    // changes to UTF-8 and says so in its type. A name alone is enough for that: with "имя" even
    // the ë that would fit becomes %C3%AB. In multipart data the charset is declared in the part
    // instead.
    const struct {
        string type, name, value, expected;
    } cases[] = {
        {form, "a", "Zoë", "Content-Type: " + form + "\r\n"},
        {form, "a", "Zoë", "\r\n\r\na=Zo%EB"},
        {form, "a", "Зоя", "Content-Type: " + form + "; charset=utf-8\r\n"},
        {form + ";charset=windows-1252", "имя", "ë", "Content-Type: " + form + "; charset=utf-8\r\n"},
        {form, "имя", "ë", "\r\n\r\n%D0%B8%D0%BC%D1%8F=%C3%AB"},
        {"multipart/form-data", "a", "Zoë", "; name=\"a\"\r\n\r\nZo\xEB\r\n"},
        {"multipart/form-data", "имя", "Зоя", "; name=\"имя\"\r\n" + plain + "Зоя\r\n"},
        {"text/plain", "a", "Зоя", "\r\n\r\nЗоя"},
    };
    for (const auto& c : cases) {
        TestClient client;
        client.request.put_Charset("windows-1252");
        client.request.contentType.setString(c.type.c_str());
        client.request.addRequestDataUtf8(c.name.c_str(), c.value.c_str());
        EXPECT_TRUE(client.send("POST", server.url())) << c.expected << client.body;
        EXPECT_TRUE(has(client.body, c.expected)) << c.expected << client.body;
    }
    TestClient client;
    client.request.put_Charset("");
    client.request.contentType.setString("multipart/form-data");
    client.request.addRequestDataUtf8("a", "Зоя");
    EXPECT_TRUE(client.send("POST", server.url())) << client.body;
    EXPECT_TRUE(has(client.body, "\r\n\r\nЗоя\r\n")) << client.body;
    client.request.removeAllParams();
    client.request.put_Charset("windows-1252");
    // With this set, the Cyrillic text that went out as UTF-8 in the table above is refused, since
    // windows-1252 can't hold it.
    client.request.put_SendCharset(true);
    client.request.contentType.setString("text/plain");
    client.request.addRequestDataUtf8("a", "Зоя");
    EXPECT_FALSE(client.send("POST", server.url()));
    client.request.contentType.setString(form.c_str());
    // A form isn't sent in UTF-16; it falls back to UTF-8, where the first letter is D0 97.
    client.request.put_Charset("utf-16");
    EXPECT_TRUE(client.send("POST", server.url())) << client.body;
    EXPECT_TRUE(has(client.body, "; charset=utf-8\r\n")) << client.body;
    EXPECT_TRUE(has(client.body, "\r\n\r\na=%D0%97")) << client.body;
}

TEST(HttpPoolPeer, EvictsTheLeastRecentlyUsedAndNeverServesTlsInTheClear) {
    // A deque builds the servers in place and doesn't move them as it grows.
    std::deque<ScriptedServer> servers;
    for (int i = 0; i < 3; ++i) servers.emplace_back(echo());
    TestClient client;
    client.pool.setMaxConnections(2);
    // With room for two, the visit to 2 evicts 1, because 0 was used since. The last visit to 1
    // needs a new connection, hence the counts 1 and 2.
    for (const int i : {0, 1, 0, 2, 0, 1}) ASSERT_TRUE(client.get(servers[i].url()));
    EXPECT_EQ(servers[0].connectionCount(), 1);
    EXPECT_EQ(servers[1].connectionCount(), 2);
    // A plain connection to server 0 is still pooled, but https must not use it. The server can't
    // do a TLS handshake, so the short timeout keeps the failure quick.
    client.control.ReadTimeoutMs = 20;
    EXPECT_FALSE(client.get("https://" + servers[0].address() + "/secret"));
    EXPECT_FALSE(has(servers[0].received(), "secret"));
}

TEST(HttpProgressPeer, AnEndlessResponseCanBeStopped) {
    for (const char* framing :
         {"Content-Length: 99999999999\r\n\r\n", "Transfer-Encoding: chunked\r\n\r\nFFFFFFFFF\r\n", "\r\n"}) {
        // Declared before the server, whose script uses it from another thread: the server is
        // destroyed first. The script aborts in mid-body and then sends until the client has
        // closed the connection.
        TestClient client;
        ScriptedServer server([&](Conversation& c) {
            c.readHttpMessage();
            c.send(string("HTTP/1.1 404 No\r\nConnection: close\r\n") + framing + string(300000, 'a'));
            client.put_AbortCurrent(true);
            while (c.send(string(100000, 'a'))) {
            }
        });
        const TempDir dir;
        EXPECT_FALSE(client.download(server.url(), dir.path("f"))) << framing;
    }
}

TEST(HttpProgressPeer, PercentFollowsTheBodyThatItIsAbout) {
    struct Listener : ProgressEvent {
        void pevPercentDone(int percent, bool&) override { (isReceiving ? received : sent) = percent; }
        void pevHttpBeginReceive() override { isReceiving = true; }
        bool isReceiving = false;
        int sent = 0, received = 0;
    };
    ScriptedServer server(echo());
    for (const bool onReceive : {false, true}) {
        Listener listener;
        ProgressMonitor monitor(&listener, 0, 100, 0);
        TestClient client;
        client.monitor = &monitor;
        client.control.percentDoneOnReceive = onReceive;
        client.request.reqData.altBody.resize(1 << 20);
        ASSERT_TRUE(client.send("PUT", server.url()));
        // The flag picks one direction for the percentages. The other one must report nothing, so
        // its count stays 0.
        EXPECT_EQ(listener.sent, onReceive ? 0 : 99);
        EXPECT_EQ(listener.received, onReceive ? 100 : 0);
    }
}

TEST(HttpResponse, MutatedHeadersNeverAddALineToTheNextRequest) {
    const string good =
        "HTTP/1.1 401 No\r\nSet-Cookie: a=\"b;c\"; Path=/; Max-Age=9; Domain=h.test\r\nContent-Length: 1, 1\r\n"
        "Location: //h/a b\r\nWWW-Authenticate: Digest realm=\"r\\\"\",\r\n nonce=n, qop=\"auth,x\"\r\n\r\n";
    // The s suffix keeps the bytes behind \0, which would end a plain C string.
    Mutations damaged(4000, "\r\n\0 ;=\"\\,<\xFF:"s);
    LogNull log;
    while (damaged.next()) {
        const string header = damaged.copyOf(good);
        DataBuffer bytes;
        bytes.append(header.data(), static_cast<unsigned int>(header.size()));
        HttpResult result;
        if (!result.responseHeader.setRhFromDb(bytes, log)) continue;
        HttpControl control;
        control.CookieDir.setString("memory");
        HttpConnectionRc::checkSaveCookies(result, "h.test", control, log, nullptr);
        StringBuffer challenge, answer, location, next, request;
        result.responseHeader.getHeaderFieldUtf8("WWW-Authenticate", challenge);
        HttpDigestMd5::calculateResponseHdr("u", "p", "GET", "/", challenge.getString(), answer, log);
        UrlObject url;
        if (!result.getRedirectUrl("http://h.test/", location, next, log) || !url.loadUrlUtf8(next.getString(), log))
            url.loadUrlUtf8("http://h.test/", log);
        // A damaged Location may have changed the host; the cookies were saved for h.test, so only
        // this host lets them into the request.
        url.m_host.setString("h.test");
        if (!HttpRequestBuilder::buildQuickRequest(url, "GET", control, _clsTls(), answer.getString(), nullptr, request,
                                                   log, nullptr))
            continue;
        // Five line ends belong to the bare request, and a Cookie field and an answer to the login
        // add one each. Any more would come from a line break smuggled in by the damaged header.
        const unsigned int lines = 5 + request.containsSubstring("\nCookie:") + (answer.getSize() > 0);
        ASSERT_EQ(request.countCharOccurances('\n'), lines) << request.getString();
        ASSERT_EQ(request.countCharOccurances('\r'), lines) << request.getString();
    }
}
