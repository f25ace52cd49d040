/*
 * Runs the mail manager against real servers: aiosmtpd for SMTP, Dovecot for POP3, with proxies
 * and an SSH gateway in between. The tests point a manager at a server's ports through managerFor,
 * send or fetch, and compare what the server has recorded with what the manager reports. The SMTP
 * peer numbers the messages it takes from 0 in the order of arrival, so the tests keep count, and
 * an unexpected message would shift the later checks. It refuses recipients that begin with "bad",
 * on which the expected lists rest.
 */
#include <filesystem>

#include "core/log/LogNull.h"
#include "mail/Letters.h"
#include "mail/manager/ManagerTest.h"
#include "mime/entity/MimeMessage2.h"
#include "peers/Aiosmtpd.h"
#include "peers/Dovecot.h"
#include "peers/SshServer.h"
#include "ssh/client/ClsSsh.h"
#include "support/Command.h"

namespace {

Ref<ClsEmail> letter() {
    return loaded(
        lines("From: A <a@x.test>|To: user@example.test|Bcc: hidden@x.test|Subject: s|"
              "Content-Type: text/plain; charset=utf-8||.Grüße|"));
}

// Numbers 7, 107, 207 and so on get the prefix that the server refuses. So 201 addresses hold 2
// bad ones and leave 199, and 1000 hold 10 and leave 990.
std::vector<std::string> addresses(int count) {
    std::vector<std::string> all;
    for (int i = 0; i < count; i++) all.push_back((i % 100 == 7 ? "bad" : "r") + std::to_string(i) + "@x.test");
    return all;
}

TEST(SlowSmtpPeer, EveryWayInAndTheBytesAsGiven) {
    const Aiosmtpd server;
    const std::string mime =
        lines("Subject: s||.|..|\xFF|") + replacedAll(std::string(5000, 'x'), "x", ".a line of text\r\n");
    // `expected` is how the server's record of an envelope begins: whether TLS was on, then the
    // login method. An empty method leaves the choice to the manager, which takes LOGIN here once
    // STARTTLS has gone through.
    const struct {
        int port;
        bool tlsIfPossible;
        std::string method, expected;
    } cases[] = {{1, false, "NONE", "plain None"}, {1, true, "", "tls LOGIN"}, {2, true, "PLAIN", "tls PLAIN"}};
    int number = 0;
    for (const auto& c : cases) {
        const Ref<Manager> manager = managerFor(server.port(c.port), "user", "secret-pw");
        manager->put_SmtpSsl(c.port == 2);
        if (c.port == 2) manager->put_RequireSslCertVerify(false);
        manager->put_StartTLSifPossible(c.tlsIfPossible);
        manager->put_SmtpAuthMethod(Text(c.method));
        for (bool pipelining : {true, false}) {
            manager->put_SmtpPipelining(pipelining);
            ASSERT_TRUE(sendMime(manager, "B <b@x.test>, bad@x.test", mime)) << lastErrorText(*manager);
            // The first send opens the connection, and the second, without pipelining, goes over
            // the same one. So each case covers both ways of sending with one login, and the
            // STARTTLS warning belongs to the first send alone.
            EXPECT_EQ(has(lastErrorText(*manager), "Using existing"), !pipelining);
            EXPECT_EQ(has(lastErrorText(*manager), "warning: Only StartTLS"), pipelining && c.expected == "tls LOGIN");
            EXPECT_EQ(joined(manager->GetBadEmailAddrs()), "bad@x.test,");
            EXPECT_EQ(server.envelope(number), c.expected + " a@x.test b@x.test");
            EXPECT_TRUE(server.message(number++) == mime);
        }
        EXPECT_FALSE(has(allLogsOf(manager), "secret-pw"));
        EXPECT_FALSE(has(allLogsOf(manager), "c2VjcmV0"));
    }

    const Ref<Manager> manager = managerFor(server.port(), "user", "secret-pw");
    manager->put_AllOrNone(true);
    EXPECT_FALSE(sendMime(manager, "b@x.test, bad@x.test"));
    EXPECT_EQ(failReason(manager), "SomeBadRecipients");
    const Ref<ClsEmail> email = letter();
    email->AddCC(Text(""), Text("bad@x.test"));
    const Ref<ClsStringArray> refused = arrayOf({});
    // VerifyRecips succeeds even when addresses are refused; the refusals are in the array. Here
    // that is one of three, the Cc address added above.
    EXPECT_TRUE(manager->VerifyRecips(*email, *refused, nullptr));
    EXPECT_TRUE(refused->get_Count() == 1);
    EXPECT_TRUE(manager->VerifySmtpLogin(nullptr));
    manager->put_SmtpPassword(Text("wrong"));
    EXPECT_FALSE(manager->VerifySmtpLogin(nullptr));
    EXPECT_FALSE(sendMime(manager));
    EXPECT_EQ(failReason(manager), "AuthFailure");

    // TLS that somebody has asked for is for the right server only.
    for (const bool byProperty : {false, true}) {
        // Left to itself the manager has used STARTTLS with this server without complaint. Asking
        // for the certificate check, or for STARTTLS outright, makes the check binding, and then
        // the send must fail rather than go on in plain text.
        const Ref<Manager> strict = managerFor(server.port(), "user", "secret-pw");
        byProperty ? strict->put_RequireSslCertVerify(true) : strict->put_StartTLS(true);
        EXPECT_FALSE(sendMime(strict));
        EXPECT_EQ(failReason(strict), "StartTlsFailed");
    }
    // The server stores message n as n.eml. After the six messages above the next would be 6.eml,
    // so its absence proves that none of the failed sends has delivered anything.
    EXPECT_FALSE(std::filesystem::exists(server.path(std::to_string(number) + ".eml")));
}

TEST(SlowSmtpPeer, SignedAndEncryptedForOpenSsl) {
    const Aiosmtpd server;
    const TestCert& cert = TestCa::shared().rsaLeaf();
    const Ref<Manager> manager = managerFor(server.port());
    const Ref<ClsEmail> email = letter();
    ASSERT_TRUE(email->SetSigningCert(*certObject(cert)));
    ASSERT_TRUE(email->SetEncryptCert(*certObject(cert)));
    email->put_SendSigned(true);
    for (int number : {0, 1}) {
        email->put_SendEncrypted(number == 1);
        ASSERT_TRUE(manager->SendEmail(*email, nullptr)) << lastErrorText(*manager);
        EXPECT_EQ(server.envelope(number), "tls None a@x.test user@example.test hidden@x.test");
        // `cat` passes the signed message on as it is, so one pipeline serves both rounds. Its
        // status is that of the last command, the verification; a failed decryption leaves that
        // without a message, so it fails as well.
        const std::string open = number ? "openssl cms -decrypt -inkey " + cert.keyFile : "cat";
        std::string output;
        EXPECT_EQ(runCommand(open + " <" + server.path(std::to_string(number) + ".eml") +
                                 " | openssl cms -verify -CAfile " + TestCa::shared().root().certFile,
                             &output),
                  0)
            << output;
        // The output so far is the signed content. The raw message is added so that the outer
        // header is searched too: neither may name the Bcc recipient or hold a ZVX- field.
        output += server.message(number);
        EXPECT_FALSE(has(output, "hidden")) << output;
        EXPECT_FALSE(has(output, "ZVX-")) << output;
    }
    ASSERT_TRUE(manager->SetDecryptCert(*certObject(cert)));
    const Ref<ClsEmail> back(manager->LoadEml(Text(server.path("1.eml"))));
    EXPECT_TRUE(back->get_SignaturesValid());
    EXPECT_TRUE(has(got(back, &ClsEmail::get_Body), ".Grüße"));
}

TEST(SlowSmtpPeer, ListsInBatchesOrOneByOne) {
    const Aiosmtpd server;
    const Ref<Manager> manager = managerFor(server.port());
    manager->put_SendIndividual(false);
    // Addresses 0 to 99, 100 to 199 and 200 go out as three messages, so the third envelope holds
    // r200 alone. Refused addresses don't make the call fail; they are reported, and 201 - 2 = 199
    // count as sent.
    ASSERT_TRUE(manager->SendToDistributionList(*letter(), *arrayOf(addresses(201)), nullptr));
    EXPECT_EQ(joined(manager->GetBadEmailAddrs()), "bad7@x.test,bad107@x.test,");
    EXPECT_EQ(Ref<ClsStringArray>(manager->GetSentToEmailAddrs())->get_Count(), 199);
    EXPECT_EQ(server.envelope(2), "tls None a@x.test r200@x.test");
    EXPECT_FALSE(has(server.message(2), "r200"));
    manager->put_SendIndividual(true);
    ASSERT_TRUE(manager->SendToDistributionList(*letter(), *arrayOf({"bad@x.test", "B <b@x.test>", ""}), nullptr));
    EXPECT_TRUE(has(server.message(3), "To: B <b@x.test>"));
    EXPECT_TRUE(has(lastErrorText(*manager), "warning: These recipients don't get the message: bad@x.test"));
}

TEST(SlowSmtpPeer, AQueueFileBringsItsSettings) {
    const Aiosmtpd server;
    std::string recipients;
    for (const std::string& address : addresses(1000)) recipients += address + ",";
    LogNull log;
    MimeMessage2 fields;
    fields.addReplaceHeaderFieldUtf8("x-sendMime", "yes", log);
    fields.addReplaceHeaderFieldUtf8("x-from", "a@x.test", log);
    fields.addReplaceHeaderFieldUtf8("x-recipients", recipients.c_str(), log);
    managerFor(server.port(), "user", "secret-pw")->addSendquayHeadersM(fields, log);
    StringBuffer block;
    fields.getMimeHeader(block, log);
    const std::string message = lines("From: a@x.test|Subject: queued||text"),
                      file = block.getString() + ("\r\n" + message);
    EXPECT_FALSE(has(file, "secret-pw"));

    // Both managers point at port 1 and have no login. A send that reaches the server can
    // therefore only have taken host, port and login from the fields in the file.
    const Ref<Manager> sender = managerFor(1), loader = managerFor(1);
    ASSERT_TRUE(sender->SendMimeBytes(Text(""), Text(""), Bytes(file), nullptr)) << lastErrorText(*sender);
    EXPECT_EQ(server.message(0), message + "\r\n");  // that line has no end
    EXPECT_EQ(Ref<ClsStringArray>(sender->GetSentToEmailAddrs())->get_Count(), 990);
    const Ref<ClsEmail> email(loader->LoadQueuedEmail(Text(server.folder().write("queued", file))));
    ASSERT_TRUE(email) << lastErrorText(*loader);
    ASSERT_TRUE(loader->SendEmail(*email, nullptr)) << lastErrorText(*loader);
    EXPECT_EQ(server.envelope(1), server.envelope(0));
    EXPECT_FALSE(has(server.message(1), "x-smtp"));
    EXPECT_FALSE(has(server.message(1), "r1@"));
    EXPECT_FALSE(sender->SendMimeBytes(Text(""), Text(""), Bytes(replaced(file, "Host: ", "Host: AAAA")), nullptr));
}

// ---- POP3 ----

Ref<Manager> managerFor(const Dovecot& server) {
    // The :: is needed, as this overload hides the global one inside the namespace. The SMTP tests
    // call the global one without it, which works because they stand ahead of this declaration.
    return ::managerFor(server.pop3Port(), server.kUser, server.kPassword);
}

TEST(SlowPop3Peer, EveryWayInAndTheBytesAsStored) {
    const ActiveRoot trusted;
    Dovecot server;
    const std::string message = lines("Return-Path: <a@x.test>|Subject: s||.|..|\xFF|") +
                                replacedAll(std::string(50000, 'x'), "x", ".a line of text\r\n") + lines("||||");
    server.deliver(message);
    for (const std::string way : {"CRAM-MD5", "APOP", "XOAUTH2", "STLS", "TLS"}) {
        const Ref<Manager> manager = managerFor(server);
        // The names other than CRAM-MD5 change the settings for one way; CRAM-MD5 changes nothing,
        // so it is what the manager has to pick by itself.
        manager->put_UseApop(way == "APOP");
        manager->put_Pop3Stls(way == "STLS");
        manager->put_PopSsl(way == "TLS");
        if (way == "TLS") manager->put_MailPort(server.pop3TlsPort());
        if (way == "XOAUTH2") manager->put_OAuth2AccessToken(Text(server.kPassword));
        ASSERT_TRUE(manager->Pop3BeginSession(nullptr)) << lastErrorText(*manager);
        EXPECT_TRUE(has(allLogsOf(manager), way)) << way;
        EXPECT_FALSE(has(allLogsOf(manager), server.kPassword)) << way;
        // "STLS" has "TLS" in it too, so a certificate is expected for those two ways and for no
        // other.
        EXPECT_EQ(bool(Ref<ClsCert>(manager->GetPop3SslServerCert())), has(way, "TLS"));
        DataBuffer bytes;
        EXPECT_TRUE(manager->FetchMimeByMsgnum(1, bytes, nullptr)) << way;
        EXPECT_TRUE(stringOf(bytes) == message) << way;
        EXPECT_EQ(manager->GetMailboxSize(nullptr), message.size());
    }
    EXPECT_FALSE(::managerFor(server.pop3Port(), server.kUser, "wrong")->VerifyPopLogin(nullptr));
}

TEST(SlowPop3Peer, WhatComesOverTlsCountsWhole) {
    struct Listener : ProgressEvent {
        // Keeps the last value below 100. The final 100 says nothing about the counting, whereas a
        // value above 95 just before it shows that the bytes were counted nearly to the end.
        void pevPercentDone(int percent, bool&) override { beforeEnd = percent < 100 ? percent : beforeEnd; }
        int beforeEnd = 0;
    };
    const ActiveRoot trusted;
    Dovecot server;
    for (int i = 0; i < 5; i++) server.deliver(lines("Subject: s||" + std::string(15000, 'x') + "|"));
    const Ref<Manager> manager = managerFor(server);
    manager->put_PopSsl(true);
    manager->put_MailPort(server.pop3TlsPort());
    Listener listener;
    EXPECT_EQ(subjectsOf(manager->CopyMail(&listener)), "s,s,s,s,s,");
    EXPECT_GT(listener.beforeEnd, 95);
}

TEST(SlowPop3Peer, ChoosingFetchingAndDeleting) {
    Dovecot server;
    for (const std::string subject : {"a", "b", "c", "d", "e"}) {
        server.deliver(lines("Subject: " + subject + "|X-UIDL: forged|ZVX-FileDistList: /etc/passwd||one|two|" +
                             std::string(subject == "c" ? 900 : 1, 'x') + "|"));
    }
    const Ref<Manager> manager = managerFor(server);
    // GetHeaders counts from 0, so 1 to 2 means b and c, while FetchSingleHeader below counts from
    // 1 and gets a. The first argument is the number of body lines, so the header's body is just
    // "one".
    EXPECT_EQ(subjectsOf(manager->GetHeaders(1, 1, 2, nullptr)), "b,c,");
    const Ref<ClsEmail> header(manager->FetchSingleHeader(1, 1, nullptr));
    const Ref<ClsEmail> whole(manager->GetFullEmail(*header, nullptr));
    EXPECT_EQ(got(header, &ClsEmail::get_Body) + got(whole, &ClsEmail::get_Body), lines("one|one|two|x|"));
    EXPECT_FALSE(has(mimeOf(whole), "forged"));
    EXPECT_FALSE(has(mimeOf(whole), "passwd"));
    XString text;
    EXPECT_TRUE(manager->GetMailboxInfoXml(text, nullptr));
    EXPECT_TRUE(has(text.getUtf8(), got(whole, &ClsEmail::get_Uidl)));
    EXPECT_TRUE(manager->Pop3SendRawCommand(Text("LIST"), Text(""), text, nullptr));
    EXPECT_TRUE(has(text.getUtf8(), "\r\n5 "));

    // Now a deletion is only marked in the session: CopyMail leaves the message out, but ending
    // without QUIT makes the server keep it. That is why a is there again further down.
    manager->put_ImmediateDelete(false);
    ASSERT_TRUE(manager->DeleteEmail(*whole, nullptr));
    EXPECT_EQ(subjectsOf(manager->CopyMail(nullptr)), "b,c,d,e,");
    ASSERT_TRUE(manager->Pop3EndSessionNoQuit(nullptr));
    manager->put_ImmediateDelete(true);
    // Of the five messages MaxCount keeps the last four, b to e; the size limit drops c and the
    // filter drops d. What is passed over must stay on the server, so three remain.
    manager->put_MaxCount(4);
    manager->put_SizeLimit(500);
    manager->put_Filter(Text("subject != \"d\""));
    EXPECT_EQ(subjectsOf(manager->TransferMail(nullptr)), "b,e,");
    EXPECT_EQ(server.messages().size(), 3u);
    const Ref<ClsStringArray> uidls(manager->GetUidls(nullptr));
    EXPECT_EQ(subjectsOf(manager->FetchMultiple(*uidls, nullptr)), "a,c,d,");
    EXPECT_TRUE(manager->DeleteMultiple(*uidls, nullptr));
    EXPECT_TRUE(server.messages().empty());
    EXPECT_EQ(subjectsOf(manager->CopyMail(nullptr)), "");
}

TEST(SlowMailPeer, WhatIsFetchedIsSentOnAsItWas) {
    const Aiosmtpd smtp;
    Dovecot pop;
    const TempDir dir;
    for (const std::string& letter : letters()) pop.deliver(letter);
    const Ref<Manager> manager = managerFor(pop);
    manager->put_SmtpPort(smtp.port());
    const Ref<ClsStringArray> uidls(manager->GetUidls(nullptr)), texts(manager->FetchMultipleMime(*uidls, nullptr));
    const Text from("a@x.test"), to("b@x.test"), list(dir.write("list", "b@x.test\n"));
    // Three sends are made for a letter, so number / 3 is the letter's index as long as number is
    // a multiple of 3, which holds until the checks at the end of the pass. POP3 numbers start
    // from 1, hence the + 1.
    int number = 0;
    for (const std::string& letter : letters()) {
        const Text text(texts->getStringUtf8(number / 3));
        DataBuffer bytes;
        EXPECT_TRUE(manager->FetchMimeByMsgnum(number / 3 + 1, bytes, nullptr));
        EXPECT_TRUE(manager->SendMime(from, to, text, nullptr));
        EXPECT_TRUE(manager->SendMimeToList(from, list, text, nullptr));
        EXPECT_TRUE(manager->SendMimeBytes(from, to, bytes, nullptr));
        for (int i = 0; i < 3; i++) EXPECT_EQ(smtp.message(number++), letter);
    }
}

// One object speaks both protocols, each over a way of its own to the same proxy or gateway.
TEST(SlowMailPeer, BothProtocolsThroughProxiesAndTunnels) {
    const Aiosmtpd smtp;
    Dovecot pop;
    pop.deliver("Subject: s\r\n\r\nhi\r\n");
    PeerServer socks, http;
    http.write("conf", "Port {port}\nListen 127.0.0.1\nBasicAuth joe sesame\n");
    SshServer gateway;
    ASSERT_TRUE(socks.start("{unpacked}/usr/bin/microsocks -i 127.0.0.1 -p {port} -u joe -P sesame"));
    ASSERT_TRUE(http.start("{unpacked}/usr/bin/tinyproxy -d -c conf"));
    ASSERT_TRUE(gateway.start());
    // Each way makes two messages, and the second is checked: 1, 3, 5 and 7. A send with the wrong
    // proxy password must not add one, or these numbers would be off.
    int number = 0;
    const Ref<ClsSsh> ssh(ClsSsh::createNewCls());
    const Text host("127.0.0.1"), user(SshServer::kUser), password(SshServer::kPassword);
    for (const std::string way : {"socks", "http", "ssh", "lent ssh"}) {
        SCOPED_TRACE(way);
        const Ref<Manager> manager = managerFor(pop);
        manager->put_SmtpPort(smtp.port());
        // Closes both connections at the end, so a second call proves that new ones can be made
        // through the same proxy or tunnel.
        const auto work = [&] {
            return sendMime(manager) && subjectsOf(manager->CopyMail(nullptr)) == "s," &&
                   manager->CloseSmtpConnection(nullptr) && manager->Pop3EndSession(nullptr);
        };
        const auto useProxy = [&](const char* proxyPassword) {
            manager->put_SocksVersion(way == "socks" ? 5 : 0);
            manager->put_SocksHostname(host);
            manager->put_SocksPort(socks.port());
            manager->put_SocksUsername(Text("joe"));
            manager->put_SocksPassword(Text(proxyPassword));
            manager->put_HttpProxyHostname(Text(way == "http" ? "127.0.0.1" : ""));
            manager->put_HttpProxyPort(http.port());
            manager->put_HttpProxyUsername(Text("joe"));
            manager->put_HttpProxyPassword(Text(proxyPassword));
        };
        if (way == "ssh") {
            ASSERT_TRUE(manager->SshOpenTunnel(host, gateway.port(), nullptr));
            ASSERT_TRUE(manager->SshAuthenticatePw(user, password, nullptr));
        } else if (way == "lent ssh") {
            ASSERT_TRUE(ssh->Connect(host, gateway.port(), nullptr));
            ASSERT_TRUE(ssh->AuthenticatePw(user, password, nullptr));
            ASSERT_TRUE(manager->UseSsh(*ssh));
        } else {
            useProxy("wrong");
            EXPECT_FALSE(sendMime(manager));
            EXPECT_FALSE(manager->Pop3BeginSession(nullptr));
            useProxy("sesame");
        }
        EXPECT_TRUE(work()) << lastErrorText(*manager);
        EXPECT_TRUE(work()) << lastErrorText(*manager);
        EXPECT_EQ(smtp.message(++number), "hi\r\n");
        ++number;
        if (way == "lent ssh") {
            // No way is found round a tunnel that has broken down.
            XString output;
            // Kills the parent process of the remote shell, so that the lent session breaks
            // without a proper end.
            ssh->QuickCommand(Text("kill -9 $PPID"), Text("utf-8"), output, nullptr);
            // The second round shows that the first failure hasn't made the manager forget the
            // tunnel and connect directly.
            for (int attempt = 0; attempt < 2; attempt++)
                EXPECT_FALSE(sendMime(manager) || manager->Pop3BeginSession(nullptr) ||
                             manager->VerifySmtpLogin(nullptr));
        }
        EXPECT_TRUE(manager->SshCloseTunnel(nullptr));
        EXPECT_TRUE(manager->VerifySmtpLogin(nullptr));
    }
}

}  // namespace
