#include "mail/imap/ImapClient.h"
#include "mail/imap/ImapScript.h"
#include "windows/sspi/ScriptedPackage.h"

namespace {

using P = ScriptedPackage;

TEST(ImapSspi, TheSystemLogsInWhoeverIsLoggedOn) {
    const struct {
        std::deque<int> statuses;
        const char *verdict, *lastLine, *user;
    } cases[] = {
        {{P::kGoOn, P::kDone}, "@ OK|", "TlRMTShBKQ==|", "NTLM_default"},
        {{P::kGoOn, P::kDone}, "* OK so|@ NO|", "TlRMTShBKQ==|", ""},
        {{P::kGoOn, P::kInvalidToken}, "@ BAD|", "*|", ""},
    };
    for (const auto& c : cases) {
        const P package(c.statuses);
        const ScriptedServer server(imapScript({"* OK hi|", "+|", "+ QQ==|", c.verdict}));
        const ImapClient client(server.port());
        client->put_AuthMethod(Text("NTLM"));
        ASSERT_TRUE(client.connect());
        EXPECT_EQ(client->Login(Text(""), Text(""), nullptr), *c.user != 0);
        EXPECT_EQ(client.text(&ClsImap::get_LoggedInUser), c.user);
        EXPECT_EQ(server.received(), lines("aaab AUTHENTICATE NTLM|TlRMTSgp|"s + c.lastLine));
        EXPECT_FALSE(client.said("TlRM"));
    }
}

}  // namespace
