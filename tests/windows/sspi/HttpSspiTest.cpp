#include <regex>

#include "core/codings/ContentCoding.h"
#include "http/TestClient.h"
#include "windows/sspi/ScriptedPackage.h"

namespace {

using P = ScriptedPackage;

std::string challenge(const std::string& value) { return response("401 No", "WWW-Authenticate: " + value + "\r\n"); }

// The tokens of all requests, decoded, and a "+" for each body.
std::string tokensIn(const std::string& requests) {
    const std::regex interesting("Authorization: \\w+ (\\S+)|the body");
    std::string all;
    for (std::sregex_iterator at(requests.begin(), requests.end(), interesting); at != std::sregex_iterator(); ++at) {
        StringBuffer token;
        ContentCoding::appendBase64(token, at->str(1).c_str());
        all += at->length(1) ? token.getString() : "+";
    }
    return all;
}

TEST(HttpSspi, ChallengesAreAnsweredUntilThePackageIsDone) {
    const std::string ok = response("200 OK"), both = "Basic\r\nWWW-Authenticate: ";
    const struct {
        const char *login, *password;
        std::deque<int> statuses;
        std::vector<std::string> responses;
        const char *user, *tokens;
        int status;
    } cases[] = {
        {"",
         "x",
         {P::kGoOn, P::kDone},
         {challenge("NTLM"), challenge(both + "NTLM QQ=="), ok},
         "logged on",
         "+NTLM()NTLM(A)+",
         200},
        {"",
         "x",
         {P::kGoOn, P::kGoOn, P::kGoOn},
         {challenge("NTLM"), challenge("NTLM QQ=="), challenge("NTLM QQ==")},
         "logged on",
         "+NTLM()NTLM(A)+",
         401},
        {"default",
         "default",
         {P::kDone, P::kDone},
         {challenge("Kerberos"), challenge("Kerberos QQ==")},
         "logged on",
         "+Kerberos()+",
         401},
        {"Default",
         "default",
         {P::kGoOn},
         {challenge(both + "Negotiate"), ok},
         "D\\Default:default",
         "+Negotiate()+",
         200},
        {"bob",
         "пароль",
         {P::kGoOn, P::kCompleteAndGoOn, P::kDone},
         {challenge("Negotiate"), challenge("Negotiate QQ=="), challenge("Negotiate Qg=="), ok},
         "D\\bob:пароль",
         "+Negotiate()+Negotiate(A)!+Negotiate(B)+",
         200},
        {"",
         "x",
         {P::kGoOn, P::kDone},
         {challenge("Negotiate"), challenge("Negotiate")},
         "logged on",
         "+Negotiate()+",
         401},
        {"",
         "x",
         {P::kGoOn, P::kInvalidToken},
         {challenge("NTLM"), challenge("NTLM QQ==")},
         "logged on",
         "+NTLM()",
         401},
        {"", "", {P::kGoOn}, {challenge("NTLM")}, "", "+", 401},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        const ScriptedPackage package(c.statuses);
        const ScriptedServer server(ScriptedServer::httpResponses(c.responses));
        TestClient client;
        client.logIn(c.login, c.password);
        client.control.LoginDomain.setFromUtf8("D");
        client.request.setAltBody("the body");
        client.send("POST", server.url());
        EXPECT_EQ(client.status(), c.status);
        EXPECT_EQ(tokensIn(server.received()), c.tokens);
        EXPECT_EQ(package.user, c.user);
        EXPECT_EQ(package.target, *c.user ? "HTTP/127.0.0.1" : "");
    }
}

TEST(HttpSspi, NoRedirectReachesTheLoggedOnUser) {
    const ScriptedPackage package({P::kGoOn, P::kGoOn, P::kGoOn, P::kGoOn});
    const ScriptedServer other(serving([](const std::string&) { return challenge("Negotiate"); }));
    for (const std::string& target :
         {other.url(), "http://default:default@" + other.address(), "http://:x@" + other.address()}) {
        const ScriptedServer home(ScriptedServer::httpResponses(
            {challenge("Negotiate"), response("302 Found", "Location: " + target + "\r\n")}));
        TestClient client;
        client.logIn("", "x");
        client.get(home.url());
        EXPECT_EQ(client.status(), 401);
        EXPECT_EQ(tokensIn(home.received()), "Negotiate()");
        EXPECT_EQ(tokensIn(other.received(other.connectionCount() - 1)), "") << target;
    }
}

}  // namespace
