#include "http/oauth2/ClsOAuth2.h"
#include "http/TlsFront.h"
#include "net/socket/ClsSocket.h"
#include "support/Command.h"

TEST(SlowOAuth2Peer, SecretsGoOnlyToAVerifiedEndpointOrTheGivenConnection) {
    ScriptedServer back(ScriptedServer::httpResponses({response("200 OK", "", R"({"access_token":"a"})")}));
    const TlsFront front(back);
    const Ref<ClsOAuth2> oauth(ClsOAuth2::createNewCls());
    oauth->put_TokenEndpoint(X(front.url("/token")));
    EXPECT_FALSE(oauth->RefreshAccessToken(nullptr));
    EXPECT_EQ(back.connectionCount(), 0);
    const Ref<ClsSocket> socket(ClsSocket::createNewCls());
    socket->put_RequireSslCertVerify(false);
    EXPECT_TRUE(oauth->UseConnection(*socket)) << lastErrorText(*oauth);
    EXPECT_TRUE(oauth->RefreshAccessToken(nullptr)) << lastErrorText(*oauth);

    X url;
    ASSERT_TRUE(oauth->StartAuth(url));
    const string port = between(url.str(), "localhost%3A", "%2F");
    const string browser = "curl -s --noproxy '*' -o /dev/null 'http://127.0.0.",
                 rest = ":" + port + "/?code=c&state=" + between(url.str(), "&state=", "") + "'";
    EXPECT_NE(runCommand(browser + "2" + rest), 0);  // it doesn't listen at every address
    EXPECT_EQ(runCommand(browser + "1" + rest), 0);
    EXPECT_TRUE(oauth->Monitor(nullptr)) << get(*oauth, &ClsOAuth2::get_FailureInfo);
    EXPECT_TRUE(oauth->get_AuthFlowState() == 3) << get(*oauth, &ClsOAuth2::get_FailureInfo);
}
