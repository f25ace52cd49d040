#include <algorithm>
#include <regex>

#include "core/codings/ContentCoding.h"
#include "mail/imap/ImapClient.h"
#include "mail/imap/ImapScript.h"
#include "mail/manager/ManagerTest.h"
#include "peers/ScriptedServer.h"
#include "windows/sspi/ScriptedPackage.h"

namespace {

using P = ScriptedPackage;

// The lines from the first of a login on, with tokens decoded.
std::string loginIn(const std::string& received) {
    std::istringstream lines(received.substr(std::min(received.find("AUTH"), received.size())));
    std::string all;
    for (std::string line; std::getline(lines, line, '\r'); lines.ignore()) {
        StringBuffer token;
        ContentCoding::appendBase64(token, line.c_str());
        all += (std::regex_match(line, std::regex("([\\w+/=]{4})+")) ? token.getString() : line) + "|";
    }
    return all;
}

TEST(SmtpSspi, OnlyTheServersLastWordMakesALogin) {
    const std::string go = "334 \r\n", asks = "334 QQ==\r\n", yes = "235 ok\r\n", no = "535 no\r\n";
    const struct {
        const char *offered, *name, *missing;
        std::deque<int> statuses;
        std::vector<std::string> replies;
        bool ok;
        const char *user, *said;
    } cases[] = {
        {"NTLM", "default", "", {P::kGoOn, P::kDone}, {go, asks, yes}, true, "logged on", "AUTH NTLM|NTLM()|NTLM(A)|"},
        {"NTLM",
         " default",
         "",
         {P::kGoOn, P::kDone},
         {go, asks, no},
         false,
         "\\ default:default",
         "AUTH NTLM|NTLM()|NTLM(A)|"},
        {"MSN",
         "bob",
         "",
         {P::kGoOn, P::kGoOn, P::kDone},
         {go, asks, asks, yes},
         true,
         "\\bob:default",
         "AUTH MSN|MSN()|MSN(A)|MSN(A)|"},
        {"NTLM", "default", "", {P::kDone}, {go}, false, "logged on", "AUTH NTLM|NTLM()|"},
        {"NTLM",
         "default",
         "",
         {P::kGoOn, P::kInvalidToken},
         {go, asks, no},
         false,
         "logged on",
         "AUTH NTLM|NTLM()|*|"},
        {"NTLM", "default", "", {P::kGoOn, P::kDenied}, {go, asks, no}, false, "logged on", "AUTH NTLM|NTLM()||"},
        {"NTLM", "default", "NTLM", {}, {go, go, yes}, true, "", "AUTH LOGIN|default|default|"},
        {"MSN", "bob", "MSN", {}, {go, go, yes}, true, "", "AUTH LOGIN|bob|default|"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        ScriptedPackage package(c.statuses);
        package.missing = c.missing;
        const ScriptedServer server([&](Conversation& client) {
            client.send("220 hi\r\n");
            client.readLine();
            client.send("250-hi\r\n250 AUTH "s + c.offered + "\r\n");
            for (const std::string& reply : c.replies) client.readLine(), client.send(reply);
            if (c.replies.size() == 1) client.readLine();
        });
        const Ref<Manager> manager = managerFor(server.port(), c.name, "default");
        ASSERT_TRUE(manager->SmtpConnect(nullptr));
        EXPECT_EQ(manager->SmtpAuthenticate(nullptr), c.ok) << allLogsOf(manager);
        EXPECT_EQ(loginIn(server.received()), c.said);
        EXPECT_EQ(package.user, c.user);
        EXPECT_EQ(allLogsOf(manager).find("TlRMTShBKQ"), std::string::npos);  // the last token
    }
}

TEST(ImapSspi, ServesAnEmptyOrDefaultLogin) {
    const struct {
        const char *name, *missing;
        int lastStatus;
        std::vector<std::string> replies;
        const char *user, *said, *loggedIn;
    } cases[] = {
        {"",
         "",
         P::kDone,
         {"* OK|", "+ |", "+ QQ==|", "* CAPABILITY X|@ OK|"},
         "logged on",
         "AUTHENTICATE NTLM|NTLM()|NTLM(A)|",
         "NTLM_default"},
        {"Default",
         "",
         P::kDone,
         {"* OK|", "+ |", "+ QQ==|", "* OK not yet|@ NO|"},
         "\\Default:default",
         "AUTHENTICATE NTLM|NTLM()|NTLM(A)|",
         ""},
        {"",
         "",
         P::kInvalidToken,
         {"* OK|", "+ |", "+ QQ==|", "@ BAD|"},
         "logged on",
         "AUTHENTICATE NTLM|NTLM()|*|",
         ""},
        {"default", "NTLM", P::kDone, {"* OK|", "@ OK|"}, "", "", ""},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        ScriptedPackage package({P::kGoOn, c.lastStatus});
        package.missing = c.missing;
        const ScriptedServer server(imapScript(c.replies));
        const ImapClient imap(server.port());
        imap->put_AuthMethod(Text("NTLM"));
        ASSERT_TRUE(imap.connect());
        EXPECT_EQ(imap->Login(Text(c.name), Text("default"), nullptr), *c.loggedIn != 0);
        EXPECT_EQ(imap.text(&ClsImap::get_LoggedInUser), c.loggedIn);
        EXPECT_EQ(loginIn(server.received()), c.said);
        EXPECT_EQ(package.user, c.user);
    }
}

}  // namespace
