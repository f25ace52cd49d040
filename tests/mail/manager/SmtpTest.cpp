/*
 * Tests the SMTP side of the manager: the parts that need no connection directly, the rest against
 * scripted servers. A script is a string of replies, and the tests compare the commands received,
 * the failure reason, the status and the logs with what is expected. Through these run a few
 * rules: a message that isn't complete never gets its end mark, a password neither goes out
 * without the TLS that was asked for nor shows up in a log, and nothing from an address, a setting
 * or a received mail turns into a command or a recipient.
 */
#include <algorithm>
#include <functional>
#include <sstream>

#include "core/log/LogNull.h"
#include "core/progress/ProgressEvent.h"
#include "core/streams/OutputDataBuffer.h"
#include "mail/manager/ManagerTest.h"
#include "mail/smtp/SmtpConnImpl.h"
#include "mail/smtp/SmtpDataWriter.h"
#include "peers/ScriptedServer.h"
#include "support/Command.h"
#include "support/Zone.h"

namespace {

// Replies, parted by '/': the first at once, each further one after a command, or after the message that 354 asks for.
// The connection is closed after the line that the last one leaves unanswered.
ScriptedServer::Script replies(const std::string& all) {
    // Reads one line per reply, so replies and commands stay in step even if the client sends
    // several commands at once. Since '/' parts the replies, none can contain one; a '|' inside a
    // reply makes it one of several lines.
    return [all](Conversation& c) {
        std::istringstream stream(all);
        for (std::string reply; std::getline(stream, reply, '/');) {
            c.send(lines(reply + "|"));
            c.readUntil(reply.rfind("354", 0) == 0 ? "\r\n.\r\n" : "\n");
        }
    };
}

// The replies to MAIL, RCPT, DATA and the message itself; kEnvelope has the first three of these
// commands.
const std::string kAccepts = "250 ok/250 ok/354 go/250 taken";
const std::string kEnvelope = "MAIL FROM:<a@x.test>|RCPT TO:<b@x.test>|DATA|";

TEST(SmtpData, NothingPassesForItsEndHoweverItIsCut) {
    const std::string filler(70000, 'x');
    // A dot after any kind of line end is doubled, and that line end becomes CRLF. Other line ends
    // stay as they are: in "a\nb\rc\r\n\n." only the last \n changes, as it alone stands right
    // before a dot. So no receiver can take such a dot for the end of the message, whichever line
    // ends it goes by.
    const std::pair<std::string, std::string> cases[] = {
        {".a\r\n.\r\n..b.\r\n", "..a\r\n..\r\n...b.\r\n"},
        {"a\n.\nb", "a\r\n..\nb"},
        {"a\r.\rb", "a\r\n..\rb"},
        {"a\n.\r\n.", "a\r\n..\r\n.."},
        {"a\nb\rc\r\n\n.", "a\nb\rc\r\n\r\n.."},
        {filler + "\n." + filler + "\r\n.", filler + "\r\n.." + filler + "\r\n.."},
    };
    LogNull log;
    _zvIoParams io;
    for (const auto& [message, expected] : cases) {
        // Small steps put CR, LF and dot into different calls, so the writer has to remember how
        // the last piece ended. With 70001 the first piece of the long message is the filler and
        // its \n, and the dot opens the next one. The largest step passes each message whole.
        for (size_t step : {1, 2, 3, 70001, 1000000}) {
            DataBuffer out;
            OutputDataBuffer sink(&out);
            SmtpDataWriter writer(sink);
            for (size_t at = 0; at < message.size(); at += step)
                writer.writeBytes(&message[at], static_cast<unsigned int>(std::min(step, message.size() - at)), io,
                                  log);
            ASSERT_TRUE(writer.finish("END", io, log));
            EXPECT_TRUE(stringOf(out) == expected + "END") << message.substr(0, 20) << " by " << step;
        }
    }
}

TEST(Smtp, GreetsWithAHostName) {
    // Single characters that a host name can't have are dropped. Where too little sense would be
    // left, as with the multi-byte names, a hyphen at the end or an empty name, it is "localhost".
    for (const auto& [computer, expected] : {std::pair{"mail-1.Example.com", "mail-1.Example.com"},
                                             {"my_pc", "mypc"},
                                             {"B\xFC"
                                              "ro7",
                                              "Bro7"},
                                             {"\x83\x86\x81[\x83U\x81[-PC", "localhost"},  // in code page 932
                                             {"\xD6\xD0\xCE\xC4-PC", "localhost"},
                                             {"PC-", "localhost"},
                                             {"", "localhost"}}) {
        StringBuffer name(computer);
        SmtpConnImpl::makeHeloName(name);
        EXPECT_STREQ(name.getString(), expected);
    }
}

TEST(Smtp, EachReplyHasItsConsequence) {
    // `sent` is what follows the first EHLO. An orderly refusal, such as 550 to MAIL, is followed
    // by RSET and QUIT. After a reply that doesn't fit, such as 354 to MAIL or to a DATA without
    // valid recipients, the client just leaves, since an end mark could deliver an empty message.
    // 421 and a lost connection allow no QUIT either. The huge reply line must be given up, not
    // collected without limit.
    const struct {
        std::string replies, reason, sent;
    } cases[] = {
        {"500 what/250 hi/" + kAccepts, "Success", "HELO me|" + kEnvelope + "hi|.|QUIT|"},
        {"250-hi|250 STARTTLS/454 no/250 hi/" + kAccepts, "Success", "STARTTLS|EHLO me|" + kEnvelope + "hi|.|QUIT|"},
        {"250 hi/550 no/250 ok", "FromFailure", "MAIL FROM:<a@x.test>|RSET|QUIT|"},
        {"250 hi/354 go", "DataFailure", "MAIL FROM:<a@x.test>|"},
        {"250-hi|250 PIPELINING/250 ok/550 no/354 go", "NoValidRecipients", kEnvelope},
        {"250 hi/250 ok/250 ok/554 no/250 ok", "DataFailure", kEnvelope + "RSET|QUIT|"},
        {"250 hi/250 ok/250 ok/354 go/421 bye", "DataFailure", kEnvelope + "hi|.|"},
        {"250 hi/250 ok/250 ok/354 go", "ConnectionLost", kEnvelope + "hi|.|"},
        {"250 hi/nonsense", "Failed", "MAIL FROM:<a@x.test>|"},
        {"250-" + std::string(2000000, 'x'), "ConnectionLost", ""},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.replies.substr(0, 80));
        ScriptedServer server(replies("220 hi/" + c.replies));
        {
            // The manager is destroyed at the end of this block, so that its QUIT has gone out
            // before the received commands are compared.
            const Ref<Manager> manager = managerFor(server.port());
            EXPECT_EQ(sendMime(manager), c.reason == "Success");
            EXPECT_EQ(failReason(manager), c.reason);
            EXPECT_EQ(joined(manager->GetSentToEmailAddrs()), c.reason == "Success" ? "b@x.test," : "");
        }
        EXPECT_EQ(server.receivedInAll(), lines("EHLO me|" + c.sent));
        EXPECT_EQ(server.connectionCount(), 1);  // never a second copy
    }
}

TEST(Smtp, WhatRecipientsAreRefusedForIsTheStatusAndTheCause) {
    const std::string noTls = "250-hi|250 STARTTLS/454 no/250 hi/250 ok/", pipelines = "250-hi|250 PIPELINING/250 ok/";
    const struct {
        std::string replies;
        bool allOrNone;
        int status;
        std::string cause;
    } cases[] = {
        {pipelines + "450 later/450 later/554 no/250 ok", false, 450, "b@x.test: 450 later"},
        {pipelines + "550 no/451 later/503 what/250 ok", false, 451, "b@x.test: 550 no"},
        {noTls + "550 no/551 no/250 ok", false, 551, "b@x.test: 550 no"},
        {noTls + "450 later/250 ok/250 ok", true, 450, "b@x.test: 450 later"},
        {noTls + "450 later/250 ok/354 go/250 taken", false, 250, ""},
    };
    for (const auto& c : cases) {
        const ScriptedServer server(replies("220 hi/" + c.replies));
        const Ref<Manager> manager = managerFor(server.port());
        manager->put_AllOrNone(c.allOrNone);
        EXPECT_EQ(sendMime(manager, "b@x.test, c@x.test"), c.status == 250);
        EXPECT_EQ(manager->get_LastSmtpStatus(), c.status) << c.replies;
        EXPECT_TRUE(c.cause.empty() || has(lastErrorText(*manager), "cause: The server has refused " + c.cause))
            << lastErrorText(*manager);
    }
}

TEST(SlowSmtp, OneMoreTryBeforeTheMessageHasGone) {
    // The 421 answers RCPT, when no part of the message has been sent, so a new connection can't
    // cause a second copy. There is one further try and no more: two scripts, two connections,
    // also when both fail.
    const std::string closes = "220 hi/250 hi/250 ok/421 bye";
    for (const auto& [first, second] : {std::pair{closes, closes},
                                        {closes, "220 hi/250 hi/" + kAccepts},
                                        {"220 hi/250 hi", "220 hi/250 hi/" + kAccepts}}) {
        ScriptedServer server({replies(first), replies(second)});
        const Ref<Manager> manager = managerFor(server.port());
        EXPECT_EQ(sendMime(manager), second != closes);
        EXPECT_EQ(joined(manager->GetBadEmailAddrs()), second != closes ? "" : "b@x.test,");
        EXPECT_EQ(server.connectionCount(), 2);
    }
}

TEST(Smtp, ARefusalInTheMiddleOfAMessageIsHeard) {
    // The server reads 10000 of 50 million bytes, replies and resets the connection. The client is
    // still writing then, and must look for the reply instead of reporting only that its writing
    // failed.
    const ScriptedServer server([](Conversation& c) {
        ScriptedServer::lines({"220 hi\r\n", "250 hi\r\n", "250 ok\r\n", "250 ok\r\n", "354 go\r\n"})(c);
        c.read(10000);
        c.send("552 too large\r\n");
        c.reset();
    });
    const Ref<Manager> manager = managerFor(server.port());
    EXPECT_FALSE(sendMime(manager, "b@x.test", std::string(50000000, 'x')));
    EXPECT_TRUE(failReason(manager) == "DataFailure");
    EXPECT_TRUE(manager->get_LastSmtpStatus() == 552);
}

TEST(Smtp, AnAbortedMessageGetsNoEnd) {
    struct Listener : ProgressEvent {
        void pevPercentDone(int percent, bool& abort) override { abort = (last = percent) >= abortAt; }
        int last = 0, abortAt = 0;
    };
    // 101 is never reached, so that round runs to the end and sees 100. In the other the
    // connection must be closed without the end mark, or the server would accept half a message as
    // a whole one.
    for (int abortAt : {50, 101}) {
        ScriptedServer server(replies("220 hi/250 hi/" + kAccepts));
        const Ref<Manager> manager = managerFor(server.port());
        Listener listener;
        listener.abortAt = abortAt;
        manager->SendMimeBytes(Text("a@x.test"), Text("b@x.test"), Bytes(std::string(1000000, 'x')), &listener);
        EXPECT_EQ(failReason(manager), abortAt == 50 ? "Aborted" : "Success");
        EXPECT_EQ(listener.last == 100, abortAt != 50);
        manager->CloseSmtpConnection(nullptr);
        EXPECT_EQ(has(server.receivedInAll(), "\r\n.\r\n"), abortAt != 50);
    }
}

TEST(Smtp, NoPasswordWithoutTheTlsThatWasAskedFor) {
    // Two refusals, a reply that is none, a go-ahead without a handshake, and a go-ahead with a
    // further plain line behind it. That line must not pass for the answer to an EHLO under TLS.
    for (const char* answer : {"502 what", "454 later", "nonsense", "220 go/no handshake", "220 go|250 AUTH LOGIN"}) {
        ScriptedServer server(ScriptedServer::lines(
            {"220 hi\r\n", lines("250-hi|250 AUTH LOGIN|"), lines(replacedAll(answer, "/", "|") + "|")}));
        const Ref<Manager> manager = managerFor(server.port(), "user", "pw");
        manager->put_StartTLS(true);
        EXPECT_FALSE(sendMime(manager)) << answer;
        const bool isRefusal = *answer == '4' || *answer == '5';
        EXPECT_FALSE(has(server.receivedInAll(), "AUTH")) << answer;
        EXPECT_FALSE(has(server.receivedInAll(), "MAIL")) << answer;
        EXPECT_EQ(has(lastErrorText(*manager), "cause: This server doesn't offer STARTTLS"), isRefusal) << answer;
        EXPECT_EQ(has(lastErrorText(*manager), "Non-success STARTTLS response."), isRefusal) << answer;
    }
}

TEST(Smtp, LoginsThatNoPeerOffers) {
    // The first three show the order: CRAM-MD5 is tried first wherever it stands in the list, and
    // after a refusal comes LOGIN or PLAIN. With XOAUTH2 the 334 carries an error, which the
    // client has to answer with an empty line to get the final 535. In the last case 250 comes
    // where the prompt for the password is due, so QUIT is sent in place of the password.
    const struct {
        std::string replies, token, reason, sent;
    } cases[] = {
        {"LOGIN CRAM-MD5 PLAIN/334 PDE4OTYuNjk3MTcwOTUyQHBvc3RvZmZpY2UucmVzdG9uLm1jaS5uZXQ+/235 ok", "", "Success",
         "AUTH CRAM-MD5|dGltIGI5MTNhNjAyYzdlZGE3YTQ5NWI0ZTZlNzMzNGQzODkw|"},
        {"CRAM-MD5 LOGIN/334 PDE4Pg==/535 no/334 name/334 password/235 ok", "", "Success", "|AUTH LOGIN|dGlt|"},
        {"PLAIN CRAM-MD5/504 no/235 ok", "", "Success", "AUTH CRAM-MD5|AUTH PLAIN "},
        {"NTLM/334 go/334 TlRMTVNTUAACAAAAAAAAACgAAAABggAAU3J2Tm9uY2UAAAAAAAAAAA==/235 ok", "", "Success",
         "|TlRMTVNTUAADAAAA"},
        {"XOAUTH2/334 e30=/535 no", "t", "AuthFailure", "AUTH XOAUTH2 dXNlcj10aW0BYXV0aD1CZWFyZXIgdAEB||"},
        {"LOGIN/334 name/250 what", "", "AuthFailure", "AUTH LOGIN|dGlt|QUIT"},
    };
    for (const auto& c : cases) {
        ScriptedServer server(replies("220 hi/250-hi|250 AUTH " + c.replies));
        const Ref<Manager> manager = managerFor(server.port(), "tim", "tanstaaftanstaaf");
        manager->put_OAuth2AccessToken(Text(c.token));
        manager->OpenSmtpConnection(nullptr);
        EXPECT_EQ(failReason(manager), c.reason) << c.replies;
        // The same dialogue again for VerifySmtpLogin, which must come to the same result as
        // opening a connection.
        const ScriptedServer again(replies("220 hi/250-hi|250 AUTH " + c.replies));
        const Ref<Manager> other = managerFor(again.port(), "tim", "tanstaaftanstaaf");
        other->put_OAuth2AccessToken(Text(c.token));
        EXPECT_EQ(other->VerifySmtpLogin(nullptr), c.reason == "Success");
        EXPECT_EQ(failReason(other), c.reason);
        for (const char* secret : {"tanstaaf", "dGltIGI5", "TlRMTVNTUAADAAAA", "dXNlcj10"})
            EXPECT_FALSE(has(allLogsOf(manager), secret));
        manager->CloseSmtpConnection(nullptr);
        EXPECT_TRUE(has(server.receivedInAll(), lines(c.sent))) << server.receivedInAll();
    }
}

TEST(Smtp, AServerWithoutLoginsGetsTheMessageWithAWarning) {
    // The replies are for two messages over one connection. The second send makes no new EHLO, yet
    // it has to repeat the warning.
    ScriptedServer server(replies("220 hi/250 hi/" + kAccepts + "/" + kAccepts));
    const Ref<Manager> manager = managerFor(server.port(), "tim", "tanstaaftanstaaf");
    for (int i = 0; i < 2; i++) {
        EXPECT_TRUE(sendMime(manager));
        EXPECT_TRUE(has(lastErrorText(*manager), "warning: There was no login")) << i;
    }
}

TEST(Smtp, AnEmailWithoutFromIsSentWithAWarningAndMimeWithout) {
    ScriptedServer server(replies("220 hi/250 hi/" + kAccepts + "/" + kAccepts));
    const Ref<Manager> manager = managerFor(server.port());
    EXPECT_TRUE(manager->SendEmail(*loaded(lines("To: b@x.test||hi|")), nullptr));
    EXPECT_TRUE(has(lastErrorText(*manager), "Success.\n    warning: The e-mail has no From"))
        << lastErrorText(*manager);
    EXPECT_TRUE(manager->SendMimeBytes(Text(""), Text("b@x.test"), Bytes("hi"), nullptr));
    EXPECT_FALSE(has(lastErrorText(*manager), "warning: ")) << lastErrorText(*manager);
}

TEST(Smtp, ProgramsTellMissingRecipientsFromBadOnes) {
    // Nothing listens for this manager, so the sentences must come from checks made before
    // connecting. The second pair looks at the log of the same failure: the header is quoted
    // there, with the password field masked.
    for (const auto& [recipients, sentence] :
         {std::pair{"", "No SMTP recipients.."},
          {"", "Aborting before any SMTP communications.\n    MIME_header: x-smtpPassword: ***\nSubject: s\n"},
          {"<>", "No valid SMTP recipients"}}) {
        const Ref<Manager> manager = managerFor(1);
        EXPECT_FALSE(sendMime(manager, recipients, "x-smtpPassword: c2VjcmV0\nSubject: s\n\nhi"));
        EXPECT_TRUE(has(lastErrorText(*manager), sentence)) << lastErrorText(*manager);
    }
}

TEST(Smtp, WithoutAutoFixBothKindsOfTlsStayOn) {
    ScriptedServer server(replies("220 hi"));
    const Ref<Manager> manager = managerFor(server.port());
    manager->put_AutoFix(false);
    manager->put_SmtpSsl(true);
    manager->put_StartTLS(true);
    EXPECT_FALSE(manager->SmtpConnect(nullptr));
    EXPECT_TRUE(manager->get_SmtpSsl());
    EXPECT_TRUE(manager->get_StartTLS());
    // SmtpSsl wins over StartTLS when both are on: the client opens with a handshake and doesn't
    // wait for the greeting.
    EXPECT_EQ(server.receivedInAll().substr(0, 1), "\x16");  // a TLS handshake
}

TEST(Smtp, UnknownLoginMethodsLeaveTheChoiceToTheServersList) {
    // The two prompts in the script fit LOGIN, the first method in the server's list. None of
    // these values may be taken for a demand that can't be met.
    for (const char* method : {"AUTO", "AUTH=PLAIN", "CRAM-MD5 GSSAPI", "DIGEST-MD5"}) {
        ScriptedServer server(replies("220 hi/250-hi|250 AUTH LOGIN PLAIN/334 name/334 password/235 ok"));
        const Ref<Manager> manager = managerFor(server.port(), "tim", "tanstaaftanstaaf");
        manager->put_SmtpAuthMethod(Text(method));
        EXPECT_TRUE(manager->VerifySmtpLogin(nullptr)) << method;
    }
}

TEST(Smtp, NoSettingOrAddressBecomesACommand) {
    const TempDir dir;
    ScriptedServer server(replies("220 hi/250-hi|250 DSN/" + kAccepts));
    const Ref<Manager> manager = managerFor(server.port());
    // Line ends are dropped from RET and NOTIFY. ENVID is encoded instead, so "a b\r\n=" becomes
    // a+20b+0D+0A+3D. A sender address with a line end fails the whole call, while a bad address
    // in a list is reported and the others get the message.
    manager->put_DsnRet(Text("HDRS\r\nX"));
    manager->put_DsnEnvid(Text("a b\r\n="));
    manager->put_DsnNotify(Text("FAILURE, DELAY\n"));
    EXPECT_FALSE(manager->SendMime(Text("a@x.test>\r\nRSET"), Text("b@x.test"), Text("hi"), nullptr));
    const std::string list = dir.write("list", Text("c@x.test> X=<y\nb@Bücher.test\n").getAnsi());
    EXPECT_TRUE(manager->SendMimeToList(Text("a@x.test"), Text(list), Text("hi"), nullptr));
    EXPECT_EQ(joined(manager->GetBadEmailAddrs()), "c@x.test> X=<y,");
    EXPECT_TRUE(has(allLogsOf(manager), "warning: These recipients don't get the message: c@x.test> X=<y"));
    EXPECT_EQ(server.received(), lines("EHLO me|MAIL FROM:<a@x.test> RET=HDRSX ENVID=a+20b+0D+0A+3D|"
                                       "RCPT TO:<b@xn--bcher-kva.test> NOTIFY=FAILURE,DELAY|DATA|hi|.|"));
}

TEST(Smtp, AKeptEmailIsDatedWhenItIsSentUnlessItsDateWasGiven) {
    static constexpr char kDate[] = "Date";
    // The zone tells which clock made the date: +0300 when the e-mail was created, -0500 when it
    // was rendered. A generated date is renewed, in a clone too. It stays if the e-mail was loaded
    // from MIME, if the field was set by hand, even to the same value, or if AutoGenMessageId is
    // off. A removed date isn't put back.
    const std::tuple<const char*, std::function<void(Ref<ClsEmail>&, Manager&)>> cases[] = {
        {"-0500", [](auto&, Manager&) {}},
        {"-0500", [](auto& email, Manager&) { email = Ref<ClsEmail>(email->Clone()); }},
        {"+0300", [](auto&, Manager& manager) { manager.put_AutoGenMessageId(false); }},
        {"+0300", [](auto& email, Manager&) { email = loaded(mimeOf(email)); }},
        {"+0300",
         [](auto& email, Manager&) {
             email->AddHeaderField(Text(kDate), Text(got(email, &ClsEmail::GetHeaderField, Text(kDate))));
         }},
        {"(false)", [](auto& email, Manager&) { email->RemoveHeaderField(Text(kDate)); }},
    };
    for (const auto& [zone, change] : cases) {
        Ref<ClsEmail> email;
        const Ref<Manager> manager = managerFor(0);
        {
            // In a TZ string the sign is the other way round, so XXX-3 is three hours ahead of UTC
            // and XXX5 five hours behind. The block ends the first zone before the second begins.
            const Zone then("XXX-3");
            email = newEmail();
        }
        const Zone now("XXX5");
        change(email, *manager);
        DataBuffer mime;
        EXPECT_TRUE(manager->RenderToMimeBytes(*email, mime));
        const std::string date = got(loaded(stringOf(mime)), &ClsEmail::GetHeaderField, Text(kDate));
        // Takes what follows the last space. "(false)" has no space, so rfind gives npos, npos + 1
        // is 0, and the whole string is compared.
        EXPECT_EQ(date.substr(date.rfind(' ') + 1), zone);
    }
}

// Whoever sends a mail may write the library's own fields into it, also inside a signature.
TEST(Smtp, NoFieldOfAReceivedMailSteersSending) {
    const TempDir dir;
    const std::string list = dir.write("list", "c@x.test\n"), address = "From: a@x.test|To: b@x.test|Subject: s|",
                      fields = "ZVX-FileDistList: " + list + "|zvx-bcc: c@x.test|ZVX-Bounce-Address: c@x.test|",
                      mime = lines(address + fields + "|hi|");
    const TestCert& cert = TestCa::shared().rsaLeaf();
    dir.write("inner", lines(fields + "Content-Type: text/plain||hi|"));
    std::string signedMime;
    // With -nodetach the content is packed into the signature, so the fields come to light only
    // when the library unpacks it.
    ASSERT_EQ(runCommand("openssl cms -sign -nodetach -in " + dir.path("inner") + " -signer " + cert.certFile +
                             " -inkey " + cert.keyFile,
                         &signedMime),
              0);
    const Ref<ClsEmail> own = loaded(mime);
    own->put_FileDistList(Text(list));
    own->put_BounceAddress(Text("d@x.test"));
    const std::string xml = got(own, &ClsEmail::GetXml);

    const std::function<ClsEmail*(Manager&)> loaders[] = {
        [&](Manager& m) { return m.LoadEml(Text(dir.write("a.eml", mime))); },
        [&](Manager& m) { return m.LoadEml(Text(dir.write("b.eml", lines(address) + signedMime))); },
        [&](Manager& m) { return m.LoadMime(Text(mime)); },
        [&](Manager&) { return loaded(mime).release(); },
        [&](Manager& m) { return m.LoadXmlEmailString(Text(xml)); },
    };
    for (const auto& load : loaders) {
        ScriptedServer server(replies("220 hi/250 hi/" + kAccepts));
        const Ref<Manager> manager = managerFor(server.port());
        const Ref<ClsEmail> email(load(*manager));
        ASSERT_TRUE(email) << lastErrorText(*manager);
        ASSERT_TRUE(manager->SendEmail(*email, nullptr)) << lastErrorText(*manager);
        // The last loader reads the library's own XML, where bounce address and list were set by
        // the program and must count. The comparison of addresses works because the loop takes its
        // elements by reference.
        const bool isOwn = &load == std::end(loaders) - 1;
        EXPECT_TRUE(has(server.received(), lines(isOwn ? "FROM:<d@x.test>|RCPT TO:<c@x.test>|DATA|"
                                                       : "FROM:<a@x.test>|RCPT TO:<b@x.test>|DATA|")))
            << server.received();
    }
}

TEST(Smtp, EightBitTextGoesOnlyWhereItArrives) {
    const std::string header = lines(
                          "From: a@x.test|To: b@x.test|MIME-Version: 1.0|Content-Type: text/plain; charset=utf-8|"
                          "Content-Transfer-Encoding: 8bit||"),
                      tooLong(999, 'x');
    // Without the 8BITMIME offer the text becomes quoted-printable. It does so in spite of the
    // offer when a line is longer than the 998 characters that mail allows, as with 999 x here.
    const std::tuple<const char*, std::string, const char*> cases[] = {
        {"250 8BITMIME", "für", "\r\nfür\r\n"},
        {"250 SIZE 9", "für", "\r\nf=C3=BCr\r\n"},
        {"250 8BITMIME", "für" + tooLong, "\r\nf=C3=BCrx"},
    };
    for (const auto& [offer, text, sent] : cases) {
        ScriptedServer server(replies("220 hi/250-hi|"s + offer + "/" + kAccepts));
        EXPECT_TRUE(managerFor(server.port())->SendEmail(*loaded(header + text + "\r\n"), nullptr));
        EXPECT_TRUE(has(server.received(), sent)) << server.received();
    }
    // Encoding a signed part anew would break its signature. The "=" in the text would show it, as
    // quoted-printable turns it into =3D.
    const std::string signedPart = lines("|Content-Type: text/html; charset=utf-8||<b id=1>x</b>|");
    ScriptedServer server(replies("220 hi/250 hi/"s + kAccepts));
    const Ref<ClsEmail> email =
        loaded(lines("From: a@x.test|To: b@x.test|Content-Type: multipart/signed; boundary=b||--b") + signedPart +
               lines("--b|Content-Type: application/pgp-signature||x|--b--|"));
    EXPECT_TRUE(managerFor(server.port())->SendEmail(*email, nullptr));
    EXPECT_TRUE(has(server.received(), signedPart)) << server.received();
}

TEST(Smtp, AutoFixNeverTakesTlsAway) {
    // Port 25 turns TLS from the start into STARTTLS, and port 465 does the reverse. On 2525 with
    // both on, STARTTLS remains. With both off nothing is turned on, not even on 587.
    const struct {
        int port;
        bool ssl, startTls, sslAfter, startTlsAfter;
    } cases[] = {{25, true, false, false, true},
                 {465, false, true, true, false},
                 {2525, true, true, false, true},
                 {587, false, false, false, false}};
    for (const auto& c : cases) {
        const Ref<Manager> manager = managerFor(c.port);
        manager->put_SmtpSsl(c.ssl);
        manager->put_StartTLS(c.startTls);
        LogNull log;
        manager->autoFixSmtpSettings(log);
        manager->chooseOneKindOfSmtpTls();
        EXPECT_EQ(std::pair(manager->get_SmtpSsl(), manager->get_StartTLS()), std::pair(c.sslAfter, c.startTlsAfter));
    }
}

TEST(SlowSmtp, DamagedRepliesDoNoHarm) {
    std::vector<ScriptedServer::Script> scripts;
    forMutationsOf(
        lines("220 hi|250-hi|250-PIPELINING|250-DSN|250 AUTH=CRAM-MD5 NTLM|334 go|"
              "334 TlRMTVNTUAACAAAAAAAAACgAAAABggAAU3J2Tm9uY2UAAAAAAAAAAA==|235 ok|"),
        [&](const std::string& text) { scripts.push_back(ScriptedServer::lines({text})); }, 500);
    ScriptedServer server(scripts);
    const Ref<Manager> manager = managerFor(server.port(), "user", "pw");
    while (server.connectionCount() < static_cast<int>(scripts.size())) {
        manager->OpenSmtpConnection(nullptr);
        // ConnectFailed would mean that no script is used up any more, and the loop would never
        // end. Disposing of the connection afterwards makes the next pass open a new one.
        ASSERT_NE(failReason(manager), "ConnectFailed");
        manager->dotNetDispose();
    }
}

}  // namespace
