#include <mutex>

#include "core/platform/Psdk.h"
#include "http/signing/_zvAwsS3.h"
#include "TestClient.h"
#include "xml/ClsXml.h"

using std::string;

TEST(HttpLoginPeer, AUrlsLoginServesItsOriginAndStaysOutOfLogs) {
    ScriptedServer own(echo()), other(echo());
    TempDir dir;
    TestClient client;
    client.control.AuthMethod.setString("basic");
    client.pool.sessionLogFilename.setFromUtf8(dir.path("log").c_str());
    ASSERT_TRUE(client.get("http://joe:sesame@" + own.address() + "/"));
    EXPECT_TRUE(has(client.body, "Authorization: Basic am9lOnNlc2FtZQ==\r\n"));
    EXPECT_TRUE(client.get(other.url()));
    EXPECT_FALSE(has(client.body, "Authorization"));
    EXPECT_FALSE(has(client.logText(), "sesame") || has(client.logText(), "am9l"));
    const string session = TempDir::read(dir.path("log"));
    const string sent = session.substr(0, session.find("---- Received"));
    EXPECT_TRUE(has(sent, "Authorization: Basic ***\r\n")) << sent;
    EXPECT_FALSE(has(sent, "am9l")) << sent;
}

TEST(HttpLoginPeer, BasicIsNotOfferedInTheClear) {
    ScriptedServer server(
        serving([](const string&) { return response("401 No", "WWW-Authenticate: Basic realm=\"r\"\r\n"); }));
    TestClient client;
    client.logIn("joe", "sesame");
    EXPECT_TRUE(client.get(server.url()));
    EXPECT_TRUE(client.send("PUT", server.url()));
    EXPECT_EQ(client.status(), 401);
    EXPECT_FALSE(has(server.received(), "Authorization"));
    EXPECT_TRUE(has(client.logText(), "Set the BasicAuth property"));
    TestClient willing;
    willing.logIn("joe", "wrong");
    willing.control.AuthMethod.setString("basic");
    EXPECT_TRUE(willing.get(server.url())) << willing.logText();
    EXPECT_TRUE(has(willing.logText(), "The server wants a valid login: Basic")) << willing.logText();
}

// Refuses all logins, and notes their schemes, "-" for none.
struct Refusal {
    Refusal(const string& status, const string& asks, const string& answer)
        : server(serving([this, status, asks, answer](const string& request) {
              const size_t login = request.find("\n" + answer + ": ");
              const std::lock_guard<std::mutex> lock(mutex);
              seen += (login == request.npos ? "-" : request.substr(login + answer.size() + 3, 5)) + "|";
              return response(status, asks + "\r\n");
          })) {}
    string schemes() {
        const std::lock_guard<std::mutex> lock(mutex);
        return seen;
    }

    std::mutex mutex;
    string seen;
    ScriptedServer server;
};

TEST(HttpLoginPeer, TakesTheStrongestChallengeThatIsSetUp) {
    const struct {
        string challenges;
        const char *method, *schemes;
    } cases[] = {
        {R"(Basic realm="a, Digest b", charset="UTF-8", Digest realm="r", nonce="n")", "", "-|Diges|"},
        {"Negotiate, Basic realm = r,NTLM\r\nWWW-Authenticate: digest nonce=n", "", "-|Diges|"},
        {"Digest nonce=n, algorithm=SHA-256, Negotiate, NTLM", "", "-|NTLM |"},
        {"Digest nonce=n, NTLM", "ntlm", "-|NTLM |"},
        {"NTLM", "digest", "-|NTLM |"},
        {"Basic realm=r", "digest", "-|"},
    };
    for (const auto& c : cases) {
        Refusal refusal("401 No", "WWW-Authenticate: " + c.challenges, "Authorization");
        TestClient client;
        client.logIn("joe", "sesame");
        client.control.AuthMethod.setString(c.method);
        EXPECT_TRUE(client.get(refusal.server.url()));
        EXPECT_EQ(client.status(), 401);
        EXPECT_EQ(refusal.schemes(), c.schemes) << c.challenges;
    }
}

TEST(HttpLoginPeer, ProxiesGetTheMethodThatIsSetOrTheStrongest) {
    const struct {
        const char *method, *url, *schemes;
    } cases[] = {
        {"", "http://far.test/", "-|Diges|"},        {"digest", "http://far.test/", "-|Diges|"},
        {"basic", "http://far.test/", "Basic|"},     {"", "https://far.test/", "-|Diges|"},
        {"Digest", "https://far.test/", "-|Diges|"}, {"Basic", "https://far.test/", "Basic|"},
        {"any", "http://far.test/", "-|Diges|"},     {"any", "https://far.test/", "-|Diges|"},
    };
    for (const auto& c : cases) {
        Refusal refusal("407 No", R"(Proxy-Authenticate: Basic realm="a, b", Digest realm="r", nonce=n, qop=auth)",
                        "Proxy-Authorization");
        TestClient client;
        client.setProxyHostnameAndPort(refusal.server.address().c_str());
        client.put_ProxyAuthMethod(XString(c.method));
        client.put_ProxyLogin(XString("joe"));
        client.put_ProxyPassword(XString("sesame"));
        client.get(c.url);
        EXPECT_EQ(client.status(), 407);
        EXPECT_EQ(refusal.schemes(), c.schemes) << c.method << c.url;
    }
    ScriptedServer proxy(serving([&](const string& request) {
        return has(request, "Proxy-Authorization: Digest")
                   ? response("200 OK", "", request)
                   : response("407 No", "Proxy-Authenticate: Digest nonce=n, qop=auth\r\n");
    }));
    TestClient client;
    client.setProxyHostnameAndPort(proxy.address().c_str());
    client.put_ProxyLogin(XString("joe"));
    for (const char* count : {"nc=00000001", "nc=00000002"})
        EXPECT_TRUE(client.get("http://far.test/a") && has(client.body, count)) << client.body;
    EXPECT_TRUE(has(client.body, "uri=\"http://far.test/a\""));
    EXPECT_EQ(proxy.connectionCount(), 1);
}

TEST(HttpLoginPeer, AProxyMayCloseBeforeItHasSaidAll) {
    ScriptedServer proxy({ScriptedServer::httpResponses({"HTTP/1.0 407 No\r\nProxy-Authenticate: Basic realm=\"r\"\r\n"
                                                         "Content-Length: 9\r\nConnection: close\r\n\r\npage"}),
                          ScriptedServer::httpResponses({response("200 OK", "", "in")})});
    TestClient client;
    client.setProxyHostnameAndPort(proxy.address().c_str());
    client.put_ProxyLogin(XString("joe"));
    client.put_ProxyPassword(XString("sesame"));
    client.request.setAltBody("order");
    EXPECT_TRUE(client.send("POST", "http://far.test/")) << client.logText();
    EXPECT_EQ(client.body, "in");
    EXPECT_TRUE(has(proxy.received(1), "\nProxy-Authorization: Basic ")) << proxy.received(1);
}

TEST(HttpRequestPeer, ARefusedExpectationSparesTheBody) {
    ScriptedServer server([](Conversation& c) {
        c.readUntil("\r\n\r\n");
        c.send(response("417 No", "", "why"));
        c.readToEnd();
    });
    TestClient client;
    client.request.setAltBody("the body");
    client.request.setHeaderFieldUtf8("Expect", "100-continue", false, client.mlog());
    EXPECT_TRUE(client.send("PUT", server.url()));
    EXPECT_EQ(client.status(), 417);
    EXPECT_EQ(client.body, "why");
    EXPECT_FALSE(has(server.receivedInAll(), "the body"));
}

TEST(HttpRequestPeer, ASilentServerGetsTheBodySoon) {
    ScriptedServer server(echo());
    TestClient client;
    client.control.ReadTimeoutMs = 0;
    client.request.setAltBody("the body");
    client.request.setHeaderFieldUtf8("Expect", "100-continue", false, client.mlog());
    EXPECT_TRUE(client.send("PUT", server.url()));
    EXPECT_TRUE(has(client.body, "the body"));
}

TEST(HttpText, CharsetsOfResponses) {
    const char* const rows[][3] = {
        {"text/plain", "\x80", "\xE2\x82\xAC"},
        {"text/plain", "Zo\xC3\xAB", "Zo\xC3\xAB"},
        {"text/html", "<p>Zo\xC3\xAB", "<p>Zo\xC3\xAB"},
        {"application/json", "\xC3\xA9", "\xC3\xA9"},
        {"text/plain; charset=koi8-r", "\xC1", "\xD0\xB0"},
        {"text/html", "<meta charset=koi8-r>\xC1", "<meta charset=koi8-r>\xD0\xB0"},
        {"application/json; charset=iso-8859-1", "J\xF6rg", "J\xC3\xB6rg"},
        {"application/json", "J\xF6rg", "J\xC3\xB6rg"},
        {"text/html; charset=iso-8859-1", "\x84\xFC\x80\x81\x93", "„ü€\xC2\x81“"},
        {"text/xml; charset=iso-8859-1", "<a>\x80</a>", "<a>\xC2\x80</a>"},
        {"text/plain; charset=us-ascii", "\x80", "€"},
        {"text/plain", "%PDF-1.4 \xFC", "%PDF-1.4 \xFC"},
        {"application/rss+xml", "<?xml version='1.0' encoding='koi8-r'?>\xC1",
         "<?xml version='1.0' encoding='koi8-r'?>\xD0\xB0"},
        {"application/octet-stream", "\xF6\x81", "\xC3\xB6\xC2\x81"},
        {"text/plain; charset=nonesuch", "\xF6", "\xC3\xB6"},
        {"application/json; charset=utf-8", "\xC3\xB6\xC3\xA4\xF6 \xC3\xBC\xC3\xB6",
         "\xC3\xB6\xC3\xA4\xEF\xBF\xBD \xC3\xBC\xC3\xB6"},
        {"text/plain", "\xFF\xFE\x30\x04", "\xD0\xB0"},
        {"text/html; charset=utf-8", "\xFF\xFE\x30\x04", "\xD0\xB0"},
        {"text/plain; charset=koi8-r", "\xEF\xBB\xBF\xC3\xA9", "\xEF\xBB\xBF\xC3\xA9"},
    };
    TestClient client;
    for (const auto& [type, bytes, expected] : rows) {
        HttpResult result;
        result.responseHeader.setRhFromStr(response("200 OK", "Content-Type: " + string(type) + "\r\n").c_str(),
                                           client.mlog());
        DataBuffer body;
        body.appendStr(bytes);
        XString text;
        HttpConnectionRc::cvRespBodyToUf8_careful(body, result, text, client.mlog());
        EXPECT_STREQ(text.getUtf8(), expected) << type;
    }
}

TEST(HttpRequestModel, SurvivesItsXmlForm) {
    TestClient client;
    _zvHttpRequest copy;
    client.request.setFromFullUrlUtf8("http://h/p?a=%20&b=%3C", false, true, client.mlog());
    client.request.setHeaderFieldUtf8("X-A", "=?utf-8?Q?kept?=", false, client.mlog());
    ClsXml xml;
    client.request.toXml(xml);
    copy.fromXml(xml, client.mlog());
    StringBuffer params, field;
    copy.getUrlEncodedParams(params);
    copy.getHeaderFieldUtf8("x-a", field);
    EXPECT_STREQ(params.getString(), "a=%20&b=%3C");
    EXPECT_STREQ(field.getString(), "=?utf-8?Q?kept?=");
    EXPECT_STREQ(copy.path.getString(), "/p");
}

TEST(HttpOptions, MimicryLeavesTheApplicationsFields) {
    TestClient client;
    XString value;
    client.put_UserAgent(XString("mine"));
    client.put_MimicFireFox(true);
    client.put_MimicIE(true);
    EXPECT_FALSE(client.get_MimicFireFox() || client.control.requestHeaders.hasField("Upgrade-Insecure-Requests"));
    EXPECT_TRUE(client.control.requestHeaders.hasField("Accept-Language"));
    client.put_MimicIE(false);
    client.control.requestHeaders.getMimeHeader(value.getUtf8Sb_rw(), nullptr, 0, false, client.mlog());
    EXPECT_STREQ(value.getUtf8(), "Accept: */*\r\nUser-Agent: mine");
}

TEST(HttpSigning, ThePublishedVersion4Value) {
    TestClient client;
    _zvAwsS3 aws;
    aws.secretKey = "wJalrXUtnFEMI/K7MDENG/bPxRfiCYEXAMPLEKEY";
    MimeHeader header;
    header.addMimeField("Host", "examplebucket.s3.amazonaws.com", false, client.mlog());
    header.m_control.m_httpHeader = true;
    StringBuffer hash, value;
    // The clock may pass a second between the two readings.
    for (int i = 0; i < 100 && !header.hasFieldWithValueIgnoreCaseUtf8("x-amz-date", "20130524T000000Z"); ++i) {
        client.mlog().amzClockSkew = static_cast<int>(Psdk::getCurrentUnixTime() - 1369353600);
        ASSERT_TRUE(
            aws.awsAuthHeaderV4("get", "/", "prefix=J&max-keys=2", header, nullptr, 0, hash, value, client.mlog()));
    }
    EXPECT_TRUE(value.endsWith("=34b48302e7b5fa45bde8084f4b7868a86f0a534bc59db6670ed5711ef69dc6f7"));
}
