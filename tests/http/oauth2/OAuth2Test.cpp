#include "crypto/hash/_zvHash.h"
#include "http/ClientSupport.h"
#include "http/oauth2/ClsOAuth2.h"
#include "http/ServiceHosts.h"

namespace {

string json(const string& body, const string& status = "200 OK") {
    return response(status, "Content-Type: application/json\r\n", body);
}
string paramOf(const string& text, const string& name) { return between("&" + text + "&", "&" + name + "=", "&"); }

struct Flow {
    explicit Flow(const std::vector<string>& answers = {})
        : provider([answers](Conversation& c) {
              if (!c.readHttpMessage().empty()) c.send(answers.at(static_cast<size_t>(c.number())));
          }) {
        oauth->put_AuthorizationEndpoint(X("https://id.test/google.com?p=1"));
        oauth->put_TokenEndpoint(X(provider.url("/token?p=1")));
        oauth->put_ClientId(X("app"));
        oauth->put_ClientSecret(X("sesame"));
    }
    void start() {
        X text;
        ASSERT_TRUE(oauth->StartAuth(text)) << lastErrorText(*oauth);
        url = text.str();
        port = std::stoi(between(url, "localhost%3A", "%2F"));
        grant = "code=secretcode&state=" + paramOf(url, "state");
    }
    // The page, once the flow has ended.
    string browse(const string& request) {
        const auto browser = Conversation::connectTo(port);
        browser->send(request);
        const string page = payloadOf(browser->readHttpMessage());
        EXPECT_TRUE(oauth->Monitor(nullptr));
        return page;
    }
    string redirect(const string& query) { return browse("GET /?" + query + " HTTP/1.1\r\nCookie: secret\r\n\r\n"); }
    string tokens() {
        return get(*oauth, &ClsOAuth2::get_AccessToken) + "," + get(*oauth, &ClsOAuth2::get_RefreshToken);
    }
    string info() { return get(*oauth, &ClsOAuth2::get_FailureInfo); }

    ScriptedServer provider;
    Ref<ClsOAuth2> oauth{ClsOAuth2::createNewCls()};
    string url, grant;
    int port = 0;
};

TEST(OAuth2, CodeFlowWithPkceThenRefresh) {
    Flow f({json(R"({"access_token":"secret1","refresh_token":"r1"})"), json(R"({"error":"busy"})", "503 No"),
            json(R"({"access_token":"a2","refresh_token":null})")});
    TempDir dir;
    f.oauth->put_DebugLogFilePath(X(dir.path("log")));
    f.oauth->put_CodeChallenge(true);
    f.oauth->put_Scope(X("a b"));
    f.start();
    EXPECT_EQ(between(f.url, "", "&redirect_uri"), "https://id.test/google.com?p=1&response_type=code&scope=a%20b");

    const auto silent = Conversation::connectTo(f.port), endless = Conversation::connectTo(f.port),
               icon = Conversation::connectTo(f.port);
    Conversation::connectTo(f.port)->send("GET /?half");
    endless->send(string(66000, 'x'));
    EXPECT_EQ(endless->readToEnd(), "");
    icon->send("GET /favicon.ico HTTP/1.1\r\n\r\n");
    EXPECT_TRUE(has(icon->readHttpMessage(), "image/x-icon"));
    EXPECT_TRUE(f.oauth->get_AuthFlowState() == 1);
    EXPECT_TRUE(has(f.redirect(f.grant), "Thank you"));
    EXPECT_TRUE(f.oauth->get_AuthFlowState() == 3) << f.info();
    EXPECT_EQ(f.tokens(), "secret1,r1") << f.info();
    EXPECT_FALSE(Conversation::connectTo(f.port));

    const string exchange = f.provider.received(0), form = payloadOf(exchange),
                 verifier = paramOf(form, "code_verifier");
    DataBuffer digest;
    StringBuffer challenge;
    _zvHash::doHash(verifier.data(), 43, _zvHash::idSha256, digest);
    digest.encodeDB("base64url", challenge);
    EXPECT_EQ(paramOf(f.url, "code_challenge"), string(challenge.getString(), 43));
    EXPECT_EQ(between(exchange, "", " HTTP"), "POST /token?p=1");
    EXPECT_EQ(form,
              "code=secretcode&client_id=app&client_secret=sesame&redirect_uri=" + paramOf(f.url, "redirect_uri") +
                  "&code_verifier=" + verifier + "&scope=&grant_type=authorization_code");
    const string shown = f.info() + TempDir::read(dir.path("log"));
    for (const string& hidden : {verifier, string("secretcode"), string("secret1"), string("sesame"), string("Cookie")})
        EXPECT_FALSE(has(shown, hidden)) << hidden;

    EXPECT_FALSE(f.oauth->RefreshAccessToken(nullptr));
    EXPECT_EQ(f.tokens(), "secret1,r1");
    EXPECT_TRUE(has(lastErrorText(*f.oauth), R"({"error":"busy"})"));
    EXPECT_TRUE(has(lastErrorText(*f.oauth), "cause: The server has refused the refresh: busy\n"));
    f.oauth->put_UseBasicAuth(true);
    f.oauth->put_ClientId(X("app:1"));
    f.oauth->put_ClientSecret(X("a+b %"));
    f.oauth->put_UncommonOptions(X("EXCHANGE_CODE_FOR_TOKEN_USING_GET,OAUTH2_REFRESH_NO_SCOPE"));
    EXPECT_TRUE(f.oauth->RefreshAccessToken(nullptr)) << lastErrorText(*f.oauth);
    EXPECT_EQ(f.tokens(), "a2,r1") << lastErrorText(*f.oauth);
    EXPECT_EQ(payloadOf(f.provider.received(1)),
              "refresh_token=r1&scope=&grant_type=refresh_token&client_id=app&client_secret=sesame");
    EXPECT_EQ(between(f.provider.received(2), "", " HTTP"), "GET /token?p=1&refresh_token=r1&grant_type=refresh_token");
    EXPECT_EQ(fieldOf(f.provider.received(2), "Authorization"), "Basic YXBwJTNBMTphJTJCYiUyMCUyNQ==");
}

TEST(OAuth2, AnswersOfTheTokenEndpoint) {
    const struct {
        string answer;
        int state;
        const char* tokens;
    } cases[] = {
        {json(R"({"data":{"access_token":"a","refresh_token":"r"}})", "201 OK"), 3, "a,r"},
        {response("200 OK", "Content-Type: text/plain\r\n", "access_token=a%2B&refresh_token=r"), 3, "a+,r"},
        {json(R"({"authed_user":{"Token":"a"}})"), 3, ","},
        {json(R"({"error":"bad token"})"), 5, ","},
        {json("{}"), 5, ","},
        {json(R"({"access_token":"a"})", "400 No"), 5, ","},
        {"HTTP/1.1 200 OK\r\nContent-Length: 99\r\n\r\n{\"access_token\":\"a\"", 5, ","},
    };
    for (const auto& c : cases) {
        Flow f({c.answer});
        f.start();
        f.browse("POST / HTTP/1.1\r\ncontent-length: " + std::to_string(f.grant.size()) + "\r\n\r\n" + f.grant);
        EXPECT_EQ(f.oauth->get_AuthFlowState(), c.state) << c.answer << f.info();
        EXPECT_EQ(f.tokens(), c.tokens);
        EXPECT_FALSE(has(f.info(), "secretcode") || has(f.info(), "sesame"));
    }
}

TEST(OAuth2, ProvidersWithOtherRequests) {
    const struct {
        ServiceHosts::Service service;
        string exchange, refresh;
    } cases[] = {
        {ServiceHosts::kJsonExchange,
         R"({"grant_type":"authorization_code","client_id":"app","client_secret":"sesame","code":"secretcode"})",
         R"({"grant_type":"refresh_token","client_id":"app","client_secret":"sesame","refresh_token":"r"})"},
        {ServiceHosts::kBasicExchange, "code=secretcode&redirect_uri=*&scope=&grant_type=authorization_code",
         "refresh_token=r&scope=&grant_type=refresh_token&client_id=app&client_secret=sesame"},
        {ServiceHosts::kBasicRefresh,
         "code=secretcode&client_id=app&client_secret=sesame&redirect_uri=*&scope=&grant_type=authorization_code",
         "refresh_token=r&scope=&grant_type=refresh_token"},
        {ServiceHosts::kExchangeWithoutScope,
         "code=secretcode&client_id=app&client_secret=sesame&redirect_uri=*&grant_type=authorization_code",
         "refresh_token=r&scope=&grant_type=refresh_token&client_id=app&client_secret=sesame"},
        {ServiceHosts::kRefreshWithScope,
         "code=secretcode&client_id=app&client_secret=sesame&redirect_uri=*&scope=&grant_type=authorization_code",
         "refresh_token=r&scope=a%20b&grant_type=refresh_token&client_id=app&client_secret=sesame"},
    };
    for (const auto& c : cases) {
        ServiceHosts::replace(c.service, "127.0.0.1");
        const string granted = json(R"({"access_token":"a","refresh_token":"r"})");
        Flow f({granted, granted});
        f.oauth->put_Scope(X("a b"));
        f.start();
        f.redirect(f.grant);
        EXPECT_TRUE(f.oauth->RefreshAccessToken(nullptr)) << lastErrorText(*f.oauth);
        ServiceHosts::replace(c.service, nullptr);
        EXPECT_TRUE(X(payloadOf(f.provider.received(0))).getUtf8Sb().matches(c.exchange.c_str(), true))
            << f.provider.received(0);
        EXPECT_EQ(payloadOf(f.provider.received(1)), c.refresh);
    }
}

TEST(OAuth2, DeniedCancelledAndAbandoned) {
    Flow f;
    f.start();
    const string oldGrant = f.grant;
    f.oauth->put_ListenPort(f.port);
    f.start();
    EXPECT_TRUE(has(f.redirect(oldGrant), "not have access"));
    EXPECT_TRUE(f.oauth->get_AuthFlowState() == 4);
    f.start();
    X error;
    f.redirect("error=access_denied&error_description=Not+to%20you&state=" + paramOf(f.url, "state"));
    EXPECT_TRUE(has(f.info(), "error: access_denied\r\nerror_description: Not to you")) << f.info();
    EXPECT_TRUE(f.oauth->get_AuthFlowState() == 4);
    EXPECT_TRUE(f.oauth->GetRedirectRequestParam(X("error"), error));
    EXPECT_EQ(error.str(), "access_denied");
    f.start();
    EXPECT_TRUE(f.oauth->Cancel());
    EXPECT_TRUE(f.oauth->Monitor(nullptr));
    EXPECT_TRUE(f.oauth->get_AuthFlowState() == 5);
    EXPECT_EQ(f.info(), "Application cancelled the OAuth2 authorization.");
    EXPECT_EQ(f.provider.connectionCount(), 0);

    f.start();
    const auto waiting = Conversation::connectTo(f.port);
    f.oauth.reset();
    EXPECT_EQ(waiting->readToEnd(), "");
}

}  // namespace
