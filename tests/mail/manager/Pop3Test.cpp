/*
 * Tests the POP3 side of the manager against scripted servers, which can refuse, stall, break off
 * or send nonsense where a real one wouldn't, and then the loading of mbox files, which needs no
 * server. A script is built from a map of commands to answers, and the tests compare the commands
 * that the server received with those expected. What they guard above all is deletion: a message
 * may be deleted only after it has come in whole, and no password may go out when TLS was asked
 * for and failed.
 */
#include <map>
#include <sstream>

#include "core/progress/ProgressEvent.h"
#include "mail/manager/ManagerTest.h"
#include "peers/ScriptedServer.h"

namespace {

using Answers = std::map<std::string, std::string>;

// Each command gets its answer, or else a plain one. An answer with "…" in it breaks the connection off.
ScriptedServer::Script answering(Answers answers) {
    // The map is captured by value, as the script runs after this function has returned. An empty
    // line from readLine ends the loop. Keys are whole commands without their line end, such as
    // "RETR 1".
    return [answers](Conversation& c) {
        c.send("+OK hi\r\n");
        for (std::string line; !(line = c.readLine()).empty();) {
            const auto found = answers.find(line.substr(0, line.find('\r')));
            const std::string answer = found != answers.end() ? found->second : has(line, "RETR") ? "-ERR|" : "+OK|";
            c.send(lines(answer));
            if (has(answer, "…")) return;
        }
    };
}

// A message for each letter, which is its UIDL and its subject. What `answers` has goes first.
ScriptedServer::Script mailbox(const std::string& letters, Answers answers = {}) {
    // insert leaves keys alone that are there already, so a test can replace the answer to one
    // command and keep an otherwise sound mailbox.
    std::string sizes, uidls;
    for (size_t i = 0; i < letters.size(); i++) {
        const std::string number = std::to_string(i + 1);
        sizes += number + " 20|";
        uidls += number + " " + letters[i] + "|";
        answers.insert({"RETR " + number, "+OK|Subject: "s + letters[i] + "||text|.|"});
    }
    answers.insert({{"STAT", "+OK " + std::to_string(letters.size()) + " 99|"},
                    {"LIST", "+OK|" + sizes + ".|"},
                    {"UIDL", "+OK|" + uidls + ".|"}});
    return answering(answers);
}

const std::string kBegin = "AUTH CRAM-MD5|USER u|PASS p|STAT|LIST|UIDL|";

TEST(Pop3, TransferGoesOnByUidlInANewSession) {
    // The first connection breaks inside message 2. In the second session the numbers have
    // changed: x is 1, c is 2, a is 3 and b is 4. Without a QUIT the deletion of a didn't take
    // effect, so it is repeated as DELE 3 but a isn't fetched again; b and c follow by UIDL, and
    // the new x is left alone.
    ScriptedServer server({mailbox("abc", {{"RETR 2", "+OK|Subj…"}}), mailbox("xcab")});
    EXPECT_EQ(subjectsOf(managerFor(server.port(), "u", "p")->TransferMail(nullptr)), "a,b,c,");
    EXPECT_EQ(server.receivedInAll(0), lines(kBegin + "RETR 1|DELE 1|RETR 2|"));
    EXPECT_EQ(server.receivedInAll(1),
              lines("AUTH CRAM-MD5|USER u|PASS p|LIST|UIDL|DELE 3|RETR 4|DELE 4|RETR 2|DELE 2|QUIT|"));
}

TEST(Pop3, OnlyWhatHasComeIsDeleted) {
    // In order: without UIDLs the transfer goes by number; a break then ends it, and what has come
    // is kept; a break in the first message gives null; an empty message counts, and a lost QUIT
    // doesn't spoil the result; UIDL lines with impossible numbers are passed over, and a refused
    // DELE ends the transfer.
    const struct {
        Answers answers;
        std::string subjects, sent;
    } cases[] = {
        {{{"UIDL", "-ERR|"}}, "a,b,", "RETR 1|DELE 1|RETR 2|DELE 2|QUIT|"},
        {{{"UIDL", "-ERR|"}, {"RETR 2", "+OK|Subject: b||…|"}}, "a,", "RETR 1|DELE 1|RETR 2|"},
        {{{"RETR 1", "+OK|Subject: a||…|"}}, "(null)", "RETR 1|"},
        {{{"RETR 1", "+OK|.|"}, {"QUIT", "…"}}, ",b,", "RETR 1|DELE 1|RETR 2|DELE 2|QUIT|"},
        {{{"UIDL", "+OK|2000000000 x|-1 y|1 a|2 b|.|"}, {"DELE 1", "-ERR|"}}, "a,", "RETR 1|DELE 1|"},
    };
    for (const auto& c : cases) {
        ScriptedServer server(mailbox("ab", c.answers));
        EXPECT_EQ(subjectsOf(managerFor(server.port(), "u", "p")->TransferMail(nullptr)), c.subjects);
        EXPECT_EQ(server.receivedInAll(), lines(kBegin + c.sent));
    }
}

TEST(Pop3, ShortMessagesCountToo) {
    struct Listener : ProgressEvent {
        // Three messages of about 3000 bytes stand at 33, 67 and 100 percent when they are done.
        // An abort from 20 on therefore leaves one message, from 40 on two, and a limit of 100
        // never aborts.
        void pevPercentDone(int percent, bool& abort) override { abort = percent >= abortAt && percent < 100; }
        int abortAt = 100;
    };
    const std::string text(3000, 'x');
    Answers answers = {{"LIST", "+OK|1 3000|2 3000|3 3000|.|"}};
    for (const char* number : {"1", "2", "3"})
        answers["RETR "s + number] = "+OK|Subject: "s + number + "||" + text + "|.|";
    for (const auto& [abortAt, subjects] : {std::pair{20, "1,"}, {40, "1,2,"}, {100, "1,2,3,"}}) {
        const ScriptedServer server(mailbox("abc", answers));
        Listener listener;
        listener.abortAt = abortAt;
        EXPECT_EQ(subjectsOf(managerFor(server.port(), "u", "p")->CopyMail(&listener)), subjects) << abortAt;
    }
}

TEST(Pop3, ARefusalHasTheSentenceThatProgramsLookFor) {
    const ScriptedServer server(mailbox("a", {{"UIDL", "-ERR|"}}));
    const Ref<Manager> manager = managerFor(server.port(), "u", "p");
    EXPECT_EQ(joined(manager->GetUidls(nullptr)), "(null)");
    EXPECT_TRUE(has(lastErrorText(*manager), "Non-success POP3 response status line."));
    EXPECT_EQ(subjectsOf(manager->CopyMail(nullptr)), "a,");
    EXPECT_TRUE(has(lastErrorText(*manager), "UIDL is not supported, continuing onward...")) << lastErrorText(*manager);
}

TEST(Pop3, ADeletionIsNotForgottenWithItsConnection) {
    ScriptedServer server({mailbox("ab", {{"NOOP", "+OK|…"}}), mailbox("ab")});
    const Ref<Manager> manager = managerFor(server.port(), "u", "p");
    ASSERT_TRUE(manager->Pop3BeginSession(nullptr));
    ASSERT_TRUE(manager->DeleteByMsgnum(1, nullptr));
    manager->Pop3Noop(nullptr);
    // The count opens a new session, in which both messages are there. The first Pop3EndSession
    // must fail to report the lost deletion, and the second succeeds because it has been reported.
    // The deletion isn't repeated by number, as numbers may mean other messages in a new session.
    EXPECT_EQ(manager->GetMailboxCount(nullptr), 2);
    EXPECT_FALSE(manager->Pop3EndSession(nullptr));
    EXPECT_TRUE(manager->Pop3EndSession(nullptr));
    EXPECT_FALSE(has(server.receivedInAll(1), "DELE"));
}

TEST(SlowPop3, AStallEndsTheSessionWithoutDeleting) {
    // The answer lacks the closing dot and the connection stays open, so only the read timeout can
    // end the wait.
    ScriptedServer server(mailbox("a", {{"RETR 1", "+OK|Subject: a|"}}));
    const Ref<Manager> manager = managerFor(server.port(), "u", "p");
    ASSERT_EQ(manager->GetSizeByUidl(Text("x"), nullptr), 0);
    EXPECT_TRUE(has(lastErrorText(*manager), "Failed to lookup message number."));
    manager->put_ReadTimeout(1);
    EXPECT_EQ(joined(manager->TransferMultipleMime(*arrayOf({"a"}), nullptr)), "(null)");
    EXPECT_FALSE(has(server.receivedInAll(), "DELE"));
    EXPECT_FALSE(has(server.receivedInAll(), "QUIT"));
}

TEST(Pop3, NoPasswordWithoutTheTlsThatWasAskedFor) {
    // A refusal, a go-ahead followed by something that is no handshake, and a go-ahead with more
    // plain text behind it. In none of them may the login go on unencrypted.
    for (const char* answer : {"-ERR|", "+OK|…no handshake|", "+OK|+OK…|"}) {
        ScriptedServer server(answering({{"CAPA", "+OK|IMPLEMENTATION Inc.|.|"}, {"STLS", answer}}));
        const Ref<Manager> manager = managerFor(server.port(), "u", "p");
        manager->put_Pop3Stls(true);
        EXPECT_FALSE(manager->Pop3BeginSession(nullptr));
        EXPECT_EQ(has(lastErrorText(*manager), "Failed to get STLS response"), *answer == '-') << answer;
        EXPECT_TRUE(has(server.receivedInAll(), "STLS"));
        EXPECT_FALSE(has(server.receivedInAll(), "USER"));
    }
}

TEST(Pop3, ThePasswordIsHiddenWhereTheServerCanDoThat) {
    for (const std::string verdict : {"+OK", "-ERR"}) {
        // The expected digest is a key of the map, and any other line would get a plain +OK. So it
        // is the -ERR round that proves the digest right: only then does the refusal come and PASS
        // follow.
        ScriptedServer server(
            answering({{"AUTH CRAM-MD5", "+ PDE4OTYuNjk3MTcwOTUyQHBvc3RvZmZpY2UucmVzdG9uLm1jaS5uZXQ+|"},
                       {"dGltIGI5MTNhNjAyYzdlZGE3YTQ5NWI0ZTZlNzMzNGQzODkw", verdict + "|"}}));
        const Ref<Manager> manager = managerFor(server.port(), "tim", "tanstaaftanstaaf");
        EXPECT_TRUE(manager->Pop3BeginSession(nullptr));
        EXPECT_EQ(has(server.received(), "PASS"), verdict == "-ERR");  // it has only hashes, perhaps
        EXPECT_FALSE(has(allLogsOf(manager), "dGltIGI5MTNh"));
    }
}

TEST(Pop3, NoLineEndInANameAndNoSecretInALog) {
    // The first connection is for the name with a line end, which must stop the login before USER.
    // The second answers an SPA login and then the raw command.
    ScriptedServer server({answering({}), ScriptedServer::lines({
                                              "+OK\r\n",
                                              "+ \r\n",
                                              "+ TlRMTVNTUAACAAAAAAAAACgAAAABggAAU3J2Tm9uY2UAAAAAAAAAAA==\r\n",
                                              "+OK\r\n",
                                              "+OK\r\n",
                                          })});
    EXPECT_FALSE(managerFor(server.port(), "u\r\nDELE 1", "p")->Pop3BeginSession(nullptr));
    EXPECT_EQ(server.receivedInAll(), lines("AUTH CRAM-MD5|"));
    const Ref<Manager> manager = managerFor(server.port(), "u", "p");
    manager->put_Pop3SPA(true);
    XString answer;
    EXPECT_TRUE(manager->Pop3SendRawCommand(Text("pass sesame"), Text(""), answer, nullptr));
    for (const char* secret : {"TlRMTVNTUAADAAAA", "sesame"})
        EXPECT_TRUE(has(server.received(1), secret) && !has(allLogsOf(manager), secret));
}

TEST(SlowPop3, DamagedAnswersDoNoHarm) {
    std::vector<ScriptedServer::Script> scripts;
    forMutationsOf(
        "2 40/1 20|2 4000000000/1 a|2 b/Subject: a|X-UIDL: b||..|...",
        [&](const std::string& text) {
            // The text holds the answers to four commands, parted by '/'. If damage removes a '/',
            // the later commands get empty answers.
            std::istringstream stream(text);
            Answers answers;
            for (const std::string command : {"STAT", "LIST", "UIDL", "RETR 1"}) {
                std::string answer;
                std::getline(stream, answer, '/');
                answers[command] = command == "STAT" ? "+OK " + answer + "|" : "+OK|" + answer + "|.|";
            }
            scripts.push_back(mailbox("ab", answers));
        },
        300);
    ScriptedServer server(scripts);
    // A transfer may connect again and so use up more than one script, hence the count of
    // connections. The assertion inside keeps the loop from running forever when no connection is
    // made.
    while (server.connectionCount() < static_cast<int>(scripts.size())) {
        const int before = server.connectionCount();
        subjectsOf(managerFor(server.port(), "u", "p")->TransferMail(nullptr));
        ASSERT_GT(server.connectionCount(), before);
    }
}

TEST(MailManager, LoadsAnMboxWithAnyLineEnds) {
    const TempDir dir;
    const Ref<Manager> manager = managerFor(1);
    manager->put_Filter(Text("subject != \"b\""));
    for (const char* end : {"\n", "\r\n", "\r"}) {
        const std::string path =
            dir.write("box", lines("From x|Subject: a|ZVX-Bcc: y@x.test||>From me||From x@x.test|Subject: b||"
                                   "From |Subject: c",
                                   end));
        EXPECT_EQ(subjectsOf(manager->LoadMbx(Text(path))), "a,c,");
        const Ref<ClsEmailBundle> bundle(manager->LoadMbx(Text(path)));
        const std::string first = mimeOf(Ref<ClsEmail>(bundle->GetEmail(0)));
        EXPECT_TRUE(has(first, "\r\n>From me\r\n")) << first;
        EXPECT_FALSE(has(first, "y@x.test")) << first;
    }
}

TEST(MailManager, SentencesEndNoMessageOfAnMbox) {
    const TempDir dir;
    const Ref<Manager> manager = managerFor(1);
    // Each divider is paired with each sentence, and the message is written twice. A count other
    // than 2 means that a divider was missed or that a line of the text starting with "From" was
    // taken for one.
    for (const std::string divider :
         {"|From |", "|From - Mon Dec 28 04:00:00 2026|", "From - Mon Dec 28 04:00:00 2026|",
          "From a@b.c Mon Dec  7 04:00 CET 2026|", "From a@b.c Mon, 7 Dec 2026 04:00:00 +0100|",
          "|From a@b.c Mon Dec  7 04:00:00 2026|>From d@e.f Mon Dec  7 03:59:00 2026|",
          "From a@b.c Mon Dec  7 04:00:00 2026|From d@e.f Mon Dec  7 03:59:00 2026|",
          "|From |From - Mon Dec 07 03:59:00 2026|", "From joe Mo  7 Dez 04:00:00 2026|"}) {
        for (const std::string sentence :
             {"a||From here on|it is quiet.|", "a|From: b|", "a|From us|Note: b|", "From now on:||b|",
              "a|From 2026 on|Note: b|", "a|From 10:30 +0100 on|Note: b|",
              "a|From 10:30 in 2026|Note: b|From 11:30 in 2026|", "a|From 10:30 in 2026 ask a@b.c|Note: b|"}) {
            const std::string message = divider + "X: y||" + sentence;
            const Ref<ClsEmailBundle> bundle(manager->LoadMbx(Text(dir.write("box", lines(message + message, "\n")))));
            ASSERT_EQ(bundle->get_MessageCount(), 2) << message;
            for (int i = 0; i < 2; i++)
                EXPECT_EQ(got(Ref<ClsEmail>(bundle->GetEmail(i)), &ClsEmail::get_Body), lines(sentence));
        }
    }
    EXPECT_EQ(manager->LoadMbx(Text(dir.write("text", "no mailbox\n"))), nullptr);
}

}  // namespace
